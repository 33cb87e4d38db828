/*
 * Turns backslashes into forward slashes and back, one character for one.
 */
#include "foundation/GxString.h"

#include <algorithm>

std::string ToSystemPath(std::string_view path) {
    std::string result(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

CGxString FromSystemPath(std::string_view path) {
    while (path.starts_with("//")) path.remove_prefix(1); // else it would become a network path
    // "//a/b" has become "/a/b" here and ends as "\a\b".
    CGxString result(path);
    result.nReplaceChar('/', '\\');
    return result;
}
