#pragma once

#include <source_location>
#include <stdexcept>
#include <string_view>

namespace zelcore::utility {

/// An error of the host's libraries. `what` is the text for the user.
class Error : public std::runtime_error {
public:
    Error(std::string_view keyAndDefault, int level);
    int GetLevel() const { return mLevel; }

private:
    int mLevel;
};

struct InputContractViolation : Error {
    InputContractViolation();
};

struct InvalidTypeConversion : Error {
    InvalidTypeConversion();
};

/// Unless it `holds`: reports the broken `condition` as a failed assertion, and throws InputContractViolation.
void RequireInput(bool holds, const char* condition, std::source_location where = std::source_location::current());

} // namespace zelcore::utility
