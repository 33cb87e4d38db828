#include "MetadataUtilities.h"

#include "HSX/Paths.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

namespace MXFUtils {

std::u16string SplitPath(const std::u16string& path, const std::u16string& name) {
    using HSX::PathUtils;
    const std::string extension = zelcore::utility::FileUtils::GetPathExtension(path, true);
    return PathUtils::MakeFullPath(PathUtils::GetDrivePart(path), PathUtils::GetDirectoryPart(path), name,
                                   zelcore::string::Std8ToUTF16String(extension));
}

int32_t ParseInteger(const std::u16string& text) {
    zelcore::UTF16StringStream stream(text);
    int32_t number = 0;
    stream >> number;
    return stream ? number : 0;
}

} // namespace MXFUtils
