#include "Clips/ExistingFile.h"

#include "zelcore/FileUtils.h"

#include <algorithm>

namespace Zarquin {

std::u16string FindExistingFile(const std::u16string& path) {
    using zelcore::utility::FileUtils;
    const size_t extension = path.size() - FileUtils::GetPathExtension(path).size();
    const auto withExtensionIn = [&](char16_t from, char16_t to) {
        std::u16string other = path;
        std::transform(other.begin() + extension, other.end(), other.begin() + extension, [&](char16_t c) {
            return c >= from && c < from + 26 ? static_cast<char16_t>(c - from + to) : c;
        });
        return other;
    };
    for (const std::u16string& candidate : {path, withExtensionIn(u'a', u'A'), withExtensionIn(u'A', u'a')})
        if (FileUtils::FileOrDirExists(candidate)) return candidate;
    return {};
}

} // namespace Zarquin
