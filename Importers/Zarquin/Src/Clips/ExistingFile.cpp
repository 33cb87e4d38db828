/*
 * Finds a file whose ending may be written in another case, by trying the ending as given, then in
 * capitals, then in small letters.
 */
#include "Clips/ExistingFile.h"

#include "zelcore/FileUtils.h"

#include <algorithm>

namespace Zarquin {

namespace {

/// Moves the ASCII letters from one alphabet to the other.
std::u16string ChangeCase(std::u16string_view text, char16_t from, char16_t to) {
    constexpr int kLetters = 26;
    std::u16string result(text);
    for (char16_t& c : result)
        if (c >= from && c < from + kLetters) c += to - from;
    return result;
}

} // namespace

std::u16string FindExistingFile(std::u16string_view start, std::u16string_view ending) {
    // Only the ending varies; the start must match as it is. For ".Mxf" the order is ".Mxf",
    // ".MXF", ".mxf", and the first that exists wins.
    for (const std::u16string& each :
         {std::u16string(ending), ChangeCase(ending, u'a', u'A'), ChangeCase(ending, u'A', u'a')})
        if (const std::u16string path = std::u16string(start) + each;
            zelcore::utility::FileUtils::FileOrDirExists(path))
            return path;
    return {};
}

} // namespace Zarquin
