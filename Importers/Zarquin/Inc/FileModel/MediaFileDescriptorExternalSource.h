#pragma once

#include "FileModel/MediaFileDescriptor.h"

namespace Zarquin {

/** A sound file that is no MXF: plain samples, described by the metadata of the video file that names it. */
class MediaFileDescriptorExternalSource final : public MediaFileDescriptor {
public:
    using MediaFileDescriptor::MediaFileDescriptor;

    /// True when there is such a file.
    bool OpenFile(bool smallBlocks) override;
    bool CloseFile() override;
    /// Stays true after CloseFile: the next read opens the file by itself.
    bool IsOpen() const override { return mIsOpen; }
    int32_t ReadAudioData(int64_t start, uint32_t count, uint8_t* buffer, int32_t& samplesRead) override;

private:
    std::atomic<bool> mIsOpen = false;
};

} // namespace Zarquin
