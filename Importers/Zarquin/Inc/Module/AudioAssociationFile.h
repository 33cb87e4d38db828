#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Zarquin {

/** The small file that remembers which sound files belong to a picture file. Its names all lie in one folder, which is
 *  relative to that of the picture file. An empty list remembers that there are none. When sound is missing,
 *  `searchedFiles` is the state of the files among which it was not found. */
std::vector<uint8_t> WriteAudioAssociationFile(const std::vector<std::u16string>& relativePaths,
                                               const std::u16string& searchedFiles = {});
/// False when the bytes are damaged.
bool ReadAudioAssociationFile(std::span<const uint8_t> bytes, std::vector<std::u16string>& relativePaths,
                              std::u16string* searchedFiles = nullptr);
/// Full paths of the files that still exist. True when there is one, or when none was remembered.
bool KeepExistingAudioFiles(const std::vector<std::u16string>& relativePaths, const std::u16string& videoFolder,
                            std::vector<std::u16string>& paths);

/// The same knowledge as the host hands it over.
struct AudioFileAssociation {
    uint32_t mTag = 0x4D414420; ///< "MAD "
    uint32_t mVersion = 0;
    std::u16string mVideoFileName;
    std::set<std::u16string> mAudioFileNames; ///< without folder: they lie beside the picture file
};
/// From JSON. Throws std::runtime_error for any other text, std::bad_cast when it holds something else.
AudioFileAssociation ParseAudioFileAssociation(std::u16string_view text);

} // namespace Zarquin
