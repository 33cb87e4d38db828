/*
 * Packs a list of relative sound paths into bytes and reads it back, picks the listed files that
 * still exist beside a video, and parses an association record from JSON. Writer and reader must
 * take the same fields in the same order, since nothing in the bytes names them. Damaged bytes
 * make the reader return false, while malformed JSON makes the parser throw.
 */
#include "Module/AudioAssociationFile.h"

#include "HSX/File.h"
#include "HSX/Paths.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Json.h"

#include <cstring>
#include <optional>
#include <stdexcept>

namespace Zarquin {

using HSX::PathUtils;
using namespace zelcore::serialization;

namespace {

// The count of names, then the folder, each name and, if sound is missing, the state of the searched files: a length,
// that many bytes of UTF-8 and a zero.

void AppendNumber(std::vector<uint8_t>& bytes, size_t number) {
    // Lowest byte first and always four of them: 258 becomes 2, 1, 0, 0.
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<uint8_t>(number >> shift));
}

void AppendText(std::vector<uint8_t>& bytes, const std::u16string& path) {
    const std::string text = HSX::ToSystemPath(path);
    AppendNumber(bytes, text.size());
    bytes.insert(bytes.end(), text.begin(), text.end());
    bytes.push_back(0);
}

/// Takes what it reads off the start of the bytes.
std::optional<uint32_t> ReadNumber(std::span<const uint8_t>& bytes) {
    uint32_t number = 0;
    if (bytes.size() < sizeof(number)) return std::nullopt;
    std::memcpy(&number, bytes.data(), sizeof(number));
    bytes = bytes.subspan(sizeof(number));
    return number;
}

std::optional<std::u16string> ReadText(std::span<const uint8_t>& bytes) {
    const auto length = ReadNumber(bytes);
    // The length must be smaller than what is left, not equal to it, because the closing zero
    // follows the text: a length of 4 needs at least 5 more bytes.
    if (!length || *length >= bytes.size() || bytes[*length] != 0) return std::nullopt;
    const auto text = HSX::FromSystemPath({reinterpret_cast<const char*>(bytes.data()), *length});
    bytes = bytes.subspan(*length + 1);
    return text;
}

// A value of another type becomes empty text instead of an error.
std::u16string GetText(const Variant& value) { return value.is_string() ? GetAs<std::u16string>(value) : u""; }

} // namespace

std::vector<uint8_t> WriteAudioAssociationFile(const std::vector<std::u16string>& relativePaths,
                                               const std::u16string& searchedFiles) {
    std::vector<uint8_t> bytes;
    AppendNumber(bytes, relativePaths.size());
    // Only the first path's folder is stored, so all paths must share it. The reader joins folder
    // and name as they are, so the folder has to carry its own separator.
    if (!relativePaths.empty()) AppendText(bytes, PathUtils::GetDirectoryPart(relativePaths.front()));
    for (const std::u16string& path : relativePaths) AppendText(bytes, PathUtils::GetFullFilePart(path));
    if (!searchedFiles.empty()) AppendText(bytes, searchedFiles);
    return bytes;
}

bool ReadAudioAssociationFile(std::span<const uint8_t> bytes, std::vector<std::u16string>& relativePaths,
                              std::u16string* searchedFiles) {
    relativePaths.clear();
    const auto count = ReadNumber(bytes);
    if (!count) return false;
    const auto folder = *count > 0 ? ReadText(bytes) : std::u16string();
    // Nothing is reserved for the count, so a damaged, huge one just ends at the first name that
    // cannot be read. The names before it stay in the list although the result is false.
    for (uint32_t i = 0; i < *count; ++i) {
        const auto name = folder ? ReadText(bytes) : std::nullopt;
        if (!name) return false;
        relativePaths.push_back(*folder + *name);
    }
    // This text is optional: bytes that end after the names still succeed and give an empty
    // string.
    if (searchedFiles) *searchedFiles = ReadText(bytes).value_or(u"");
    return true;
}

bool KeepExistingAudioFiles(const std::vector<std::u16string>& relativePaths, const std::u16string& videoFolder,
                            std::vector<std::u16string>& paths) {
    paths.clear();
    for (const std::u16string& relative : relativePaths) {
        std::u16string path = PathUtils::CombinePaths(videoFolder, relative);
        if (zelcore::utility::FileUtils::FileOrDirExists(path)) paths.push_back(std::move(path));
    }
    // Fails only if files were listed and none is left. One found out of three is enough, and an
    // empty list succeeds with no paths.
    return !paths.empty() || relativePaths.empty();
}

AudioFileAssociation ParseAudioFileAssociation(std::u16string_view text) {
    const std::string utf8 = zelcore::string::UTF16ToUTF8String(text);
    const Variant parsed = JSONParse(utf8.data(), utf8.size());
    // A text that is just the JSON literal null ends here too.
    if (parsed.is_null()) throw std::runtime_error("JSON not well-formed");
    // Other writers put the record into an object of its own.
    constexpr const char* kWrapped = "SerializerWrappedObject";
    const Variant& object = ObjectHasProperty(parsed, kWrapped) ? GetVariantInObject(parsed, kWrapped) : parsed;
    if (!object.is_object()) throw std::bad_cast();

    AudioFileAssociation association;
    // A record without a version keeps the default one, but a version that is no integer is
    // refused.
    if (const Variant& version = GetVariantInObject(object, "mVersion"); ObjectHasProperty(object, "mVersion")) {
        if (!version.is_number_integer()) throw std::bad_cast();
        association.mVersion = static_cast<uint32_t>(version.get<int64_t>());
    }
    association.mVideoFileName = GetText(GetVariantInObject(object, "mVideoFileName"));
    if (const Variant& names = GetVariantInObject(object, "mAudioFileNames");
        ObjectHasProperty(object, "mAudioFileNames")) {
        if (!names.is_array()) throw std::bad_cast();
        for (const Variant& name : names) association.mAudioFileNames.insert(GetText(name));
    }
    return association;
}

} // namespace Zarquin
