/*
 * Builds the base exception, which copies its text and file name, so `file` must not be null;
 * UTF-16 text is converted first.
 */
#include "mxf/Exceptions.h"

#include "mxf/Types.h"

namespace MSDK::Pro::Exceptions {

BaseException::BaseException(std::string text, const char* file, int line)
    : mText(std::move(text)), mFile(file), mLine(line) {}

BaseException::BaseException(std::u16string_view text, const char* file, int line)
    : BaseException(Utils::wstringToString(text), file, line) {}

} // namespace MSDK::Pro::Exceptions
