#include "Audio/AudioHandler.h"
#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/ReadWatch.h"
#include "Module/Zarquin.h"
#include "Sorvane/Sorvane.h"
#include "zelcore/Memory.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

int32_t Zarquin::ReadAudioFiles(void* context, const AudioHandler& handler, int64_t start, uint32_t frames,
                                uint8_t* buffer, uint32_t& framesRead) {
    framesRead = 0;
    if (!context) return host::kFailed;
    uint32_t count = static_cast<uint32_t>(std::clamp<int64_t>(handler.mDuration - start, 0, frames));
    const auto clip = static_cast<Zarquin*>(context)->GetPlaybackState().mContainer;
    const auto segment = clip->GetSegmentForAudioPosition(start);
    clip->ReleaseSoundFilesExcept(segment);

    // The next segment begins where this one should end, whatever else its files hold.
    if (segment) count = static_cast<uint32_t>(std::clamp<int64_t>(segment->GetSoundLength() - start, 0, count));

    struct SoundFile {
        std::shared_ptr<MediaFileDescriptor> file;
        bool isOpen;
    };
    std::vector<SoundFile> files;
    for (int32_t i = 0; auto file = segment ? segment->GetFileDescriptor(i) : nullptr; ++i) {
        const HSX::ReadWatch reads;
        const bool isOpen = file->OpenFile(false);
        if (!isOpen && reads.HasSeenFailure()) return host::kFailed; // it may open the next time
        files.emplace_back(std::move(file), isOpen);
    }
    // Where one is gone its channels are silent.
    if (!files.empty() && std::ranges::none_of(files, &SoundFile::isOpen)) return host::kFailed;
    // A recorder writes all of them at once: one that alone lacks its end was cut off, and the others play on.
    const bool isGrowing =
        std::ranges::all_of(files, [](const auto& sound) { return !sound.isOpen || sound.file->IsGrowing(); });

    const uint64_t width = uint64_t{handler.mSourceChannels} * handler.mBytesPerSample;
    uint64_t column = 0;
    bool hasSilence = false;
    for (const auto& [file, isOpen] : files) {
        const auto info = file->mTrackAudioInfo.Get();
        const uint64_t fileWidth = uint64_t{info->GetBytesPerSample()} * info->mNumChannels;
        const bool isTooWide = column + fileWidth > width; // only a later segment may have more channels than the first
        const bool isOfOtherClip =
            info->GetBytesPerSample() != handler.mBytesPerSample || (isTooWide && clip->mSegments.size() == 1);
        // It was replaced and is being described again: in the old layout its samples would be noise.
        if (fileWidth > 0 && isOfOtherClip) return host::kFailed;
        if (fileWidth == 0 || isTooWide) break;
        const auto ownCount = static_cast<uint32_t>(std::clamp<int64_t>(info->mDurationInSamples - start, 0, count));

        const bool isWhole = fileWidth == width;
        zelcore::allocator::RecycledMemory scratch;
        if (!isWhole) scratch.Allocate(fileWidth * count);
        uint8_t* const target = isWhole ? buffer : scratch.GetData();
        int32_t read = 0;
        const int32_t result =
            isOpen ? file->ReadAudioData(start, ownCount, target, read) : MediaFileDescriptor::kSilenceInserted;
        hasSilence |= result == MediaFileDescriptor::kSilenceInserted;
        if (result != host::kNoError && result != MediaFileDescriptor::kSilenceInserted) return result;
        const auto got = static_cast<uint32_t>(read);
        const bool isCutOff = got < ownCount;
        if (isOpen && (isGrowing || (isWhole && isCutOff))) {
            count = std::min(count, got); // the rest may come yet
        } else {
            std::memset(target + fileWidth * got, 0, fileWidth * (count - got));
            hasSilence |= isCutOff;
        }
        if (!isWhole) SV_InterleaveAudioData(scratch.GetData(), buffer + column, fileWidth, width, count);
        column += fileWidth;
    }
    // A later segment may have fewer files than the first.
    for (uint32_t frame = 0; column < width && frame < count; ++frame)
        std::memset(buffer + frame * width + column, 0, width - column);
    framesRead = count;
    return hasSilence ? AudioHandler::kLeavesNoTrace : host::kNoError;
}

} // namespace Zarquin
