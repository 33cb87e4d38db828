/*
 * Small helpers for paths, numbers, identifiers and the bytes of local sets. FindLocalTag steps
 * through a set item by item and leaves each length field to DecodeBERLength; both check sizes
 * before they read and answer false to malformed bytes.
 */
#include "MetadataUtilities.h"

#include "HSX/Paths.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Strings.h"

namespace MXFUtils {

// Puts the name in place of the file name, keeping the drive, directory and extension of the path.
std::u16string SplitPath(const std::u16string& path, const std::u16string& name) {
    using HSX::PathUtils;
    const std::string extension = zelcore::utility::FileUtils::GetPathExtension(path, true);
    return PathUtils::MakeFullPath(PathUtils::GetDrivePart(path), PathUtils::GetDirectoryPart(path), name,
                                   zelcore::string::Std8ToUTF16String(extension));
}

// Text that does not parse gives 0, just like a real zero; what follows the number is not checked.
int32_t ParseInteger(const std::u16string& text) {
    zelcore::UTF16StringStream stream(text);
    int32_t number = 0;
    stream >> number;
    return stream ? number : 0;
}

std::u16string UMIDToText(const MSDK::Pro::Types::UMID32& umid) {
    std::u16string text = umid.toString();
    std::erase(text, u'.');
    for (char16_t& character : text) character = zelcore::Locale::Default().ToUpper(character);
    return text;
}

// A first byte below 0x80 is the length itself; otherwise its low seven bits count the bytes that
// follow. 83 00 01 00 gives length 256 and field size 4. The outputs are written only on success.
bool DecodeBERLength(std::span<const uint8_t> bytes, uint32_t& fieldSize, uint64_t& length) {
    if (bytes.empty()) return false;
    if (bytes[0] < 0x80) {
        fieldSize = 1;
        length = bytes[0];
        return true;
    }
    const size_t count = bytes[0] & 0x7F;
    if (count == 0 || count >= bytes.size()) return false;
    uint64_t value = 0;
    for (const uint8_t byte : bytes.subspan(1, count)) {
        // The next shift would push these top bits out. Leading zero bytes pass, so a count above
        // eight can still be valid.
        if (value >> 56) return false;
        value = value << 8 | byte;
    }
    if (value >> 63) return false;
    fieldSize = static_cast<uint32_t>(count + 1);
    length = value;
    return true;
}

// The value is overwritten by each item on the way, so it is meaningful only when the result is
// true.
bool FindLocalTag(std::span<const uint8_t> set, uint16_t tag, std::span<const uint8_t>& value) {
    constexpr size_t kTagSize = 2;
    while (set.size() > kTagSize) {
        const uint16_t found = static_cast<uint16_t>(set[0] << 8 | set[1]);
        uint32_t fieldSize = 0;
        uint64_t length = 0;
        if (!DecodeBERLength(set.subspan(kTagSize), fieldSize, length)) return false;
        set = set.subspan(kTagSize + fieldSize);
        if (length > set.size()) return false;
        value = set.first(length);
        if (found == tag) return true;
        set = set.subspan(length);
    }
    return false;
}

} // namespace MXFUtils
