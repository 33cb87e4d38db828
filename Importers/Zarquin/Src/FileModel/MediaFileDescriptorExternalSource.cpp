/*
 * Serves a descriptor whose audio lies in a plain external file. Opening only checks that the path
 * exists; the first read creates the element reader, later reads share it under the mutex, and
 * closing drops it.
 */
#include "FileModel/MediaFileDescriptorExternalSource.h"

#include "Readers/ExternalSourceElementReader.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

using zelcore::threads::ScopedLock;

bool MediaFileDescriptorExternalSource::OpenFile(bool) {
    return mIsOpen = zelcore::utility::FileUtils::FileOrDirExists(mFilePath);
}

bool MediaFileDescriptorExternalSource::CloseFile() {
    // Waits for a read that is under way on another thread, since that read uses the reader which
    // is dropped here.
    ScopedLock lock(*mMutex, "MediaFileDescriptorExternalSource::CloseFile");
    mAudioElementReader.reset();
    return true;
}

int32_t MediaFileDescriptorExternalSource::ReadAudioData(int64_t start, uint32_t count, uint8_t* buffer,
                                                         int32_t& samplesRead) {
    samplesRead = 0;
    if (count == 0) return host::kNoError;
    ScopedLock lock(*mMutex, "MediaFileDescriptorExternalSource::ReadAudioData");
    try {
        const auto audio = mTrackAudioInfo.Get();
        // One frame holds a sample of each channel: 3 bytes and 2 channels make 6. An unknown
        // layout gives 0 and reads nothing, without an error.
        const uint32_t frameSize = audio->GetBytesPerSample() * audio->mNumChannels;
        if (frameSize == 0) return host::kNoError;
        // The reader keeps the frame size of its first use until CloseFile() drops it.
        if (!mAudioElementReader)
            mAudioElementReader = std::make_unique<ExternalAudioEssenceReader>(mFilePath, frameSize);
        if (!mAudioElementReader->seek(start + audio->GetEarliestOrigin())) return host::kAudioReadFailed;
        samplesRead = static_cast<int32_t>(ReadAudioDataIntoBuffer(*mAudioElementReader, count, frameSize, 0, buffer));
        return host::kNoError;
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during MediaFileDescriptorExternalSource::ReadAudioData(): "
                      << exception.what());
        samplesRead = 0;
        return host::kAudioReadFailed;
    }
}

} // namespace Zarquin
