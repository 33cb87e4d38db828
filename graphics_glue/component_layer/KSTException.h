#pragma once

#include <exception>

/// A failure of the glue itself, for which no error object of the component layer is made.
class KSTException : public std::exception {
public:
    /// The text is not copied.
    explicit KSTException(const char* message) : pszMessage(message) {}
    const char* what() const noexcept override { return pszMessage; }

private:
    const char* pszMessage;
};
