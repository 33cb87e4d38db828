#pragma once

#include "SharedSlot.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Zarquin {

class MediaFileDescriptor;

/** One piece of a clip: a video file and the sound files that belong to it. Positions and lengths are edit units.
 *  Path, start and duration do not change once the clip is open; the files open and close. Sound files are added while
 *  other threads read: one thread at a time may add them. */
class MediaSegment {
public:
    using AudioFiles = std::vector<std::shared_ptr<MediaFileDescriptor>>; ///< entries may be empty

    MediaSegment() = default;
    MediaSegment(std::u16string path, int64_t start, int64_t duration);

    /// Opens the video file at the path and, when it was open before, the sound files. False without the video file.
    bool OpenFiles(const std::u16string& path);
    bool CloseFiles(); ///< always true
    /// Gives up the file handles and keeps the descriptors, which open again when they are read.
    void ReleaseFileHandles();

    void AddAudioFile(std::shared_ptr<MediaFileDescriptor> file);
    /// Empty before the first `OpenFiles`.
    std::shared_ptr<MediaFileDescriptor> GetVideoFileDescriptor() const { return mVideoFile; }
    /// The sound file with this number; the video file is number 0 of a segment without any. Empty out of range.
    std::shared_ptr<MediaFileDescriptor> GetFileDescriptor(int32_t index) const;
    int32_t GetFileCount() const;
    /// Sample frames of the longest sound file. The others end in silence.
    int64_t GetSoundLength() const;
    /// Appends the video file's path and those of the sound files.
    void GetFilePaths(std::vector<std::u16string>& paths) const;

    std::u16string mPath;  ///< of the video file
    int64_t mStart = 0;    ///< within the clip
    int64_t mDuration = 0; ///< 0 in a clip of one file, whose index tells its length
    std::shared_ptr<MediaFileDescriptor> mVideoFile;
    /// Replaced whole, never empty.
    SharedSlot<const AudioFiles> mAudioFiles{std::make_shared<const AudioFiles>()};

private:
    template <class Operation>
    void ForEachFile(Operation operation) const;
};

} // namespace Zarquin
