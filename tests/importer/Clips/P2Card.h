#pragma once

#include <filesystem>
#include <string>
#include <vector>

/// P2 cards for tests: the folders of a card, and clips with real media.
namespace test_support {

struct P2Clip {
    std::filesystem::path card; ///< made when it is not there
    std::string name;
    std::string id;      ///< its GlobalClipID
    std::string content; ///< what else stands in the ClipContent of its XML file
};

/// Writes a picture file of 10 frames, two channels of sound, the XML file and an icon. Answers the picture's path.
std::u16string AddP2Clip(const P2Clip& clip);

/// Clips as the camera leaves them when it splits a recording, each of 10 frames. `content` is not used.
std::vector<std::u16string> AddP2Shot(const std::vector<P2Clip>& clips);

/// The media files of the clip as which a file opens.
std::vector<std::u16string> OpenClip(const std::u16string& path);

} // namespace test_support
