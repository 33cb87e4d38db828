#pragma once

#include <exception>
#include <string>
#include <string_view>

/** What ends the reading of a damaged or unfitting file. Callers trace `what()`, which is the text alone. */
namespace MSDK::Pro::Exceptions {

class BaseException : public std::exception {
public:
    explicit BaseException(std::string text, const char* file = "", int line = 0);
    explicit BaseException(std::u16string_view text, const char* file = "", int line = 0);

    const char* what() const noexcept override { return mText.c_str(); }
    const std::string& File() const { return mFile; }
    int Line() const { return mLine; }

private:
    std::string mText;
    std::string mFile;
    int mLine;
};

/// A file source or sink failed: the file is missing, unreadable or full.
struct IOError : BaseException {
    using BaseException::BaseException;
};
/// A value, header or entry goes on past the end of its bytes.
struct NotEnoughData : BaseException {
    using BaseException::BaseException;
};
/// The bytes are no MXF: a foreign key, an impossible length, a foreign dictionary file.
struct InvalidFormat : BaseException {
    using BaseException::BaseException;
};
/// An index-table segment that cannot be read, or an entry number outside of it.
struct InvalidIndexSegment : BaseException {
    using BaseException::BaseException;
};
/// An item is longer than its set, or its size does not fit its type.
struct InvalidLength : BaseException {
    using BaseException::BaseException;
};
/// The edit unit exists but holds no element of the wanted track.
struct KeyNotFound : BaseException {
    using BaseException::BaseException;
};
struct NotFound : BaseException {
    using BaseException::BaseException;
};
struct NotFoundInPrimer : BaseException {
    using BaseException::BaseException;
};
struct LocalTagNotFound : BaseException {
    using BaseException::BaseException;
};
struct InvalidLocalTag : BaseException {
    using BaseException::BaseException;
};
struct UniversalLabelCollision : BaseException {
    using BaseException::BaseException;
};
struct NoFactory : BaseException {
    using BaseException::BaseException;
};
/// Thrown by callers whose own expectation of a file failed.
struct Assertion : BaseException {
    using BaseException::BaseException;
};

} // namespace MSDK::Pro::Exceptions
