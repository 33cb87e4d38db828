/*
 * Finds the length of a clip in frames, either from its description or, as an estimate, from the
 * size of its first video file. The estimate answers 0 when it lacks a basis, and otherwise at
 * least 1.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "mxf/GenericContainer.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

int64_t Zarquin::GetClipDurationInFrames(const ParentMediaContainer& container) {
    const auto essence = container.mEssenceDescriptor.Get();
    if (container.mSegments.size() < 2) return essence ? essence->mDuration : 0;
    const bool countsFields = essence && essence->ScaleFrameCount(1) == 2;
    // A factor of 2 means that the container counts fields, so 500 becomes 250. Otherwise the
    // leading frames are taken off: 500 with 2 of them gives 498.
    return countsFields ? container.mDuration / 2 : container.mDuration - (essence ? essence->mLeadingFrames : 0);
}

int64_t Zarquin::EstimateFrameCount(const VideoFormatInfo& format) {
    constexpr int64_t kGrowingReserve = 5, kReserve = 1; // seconds
    const auto file = GetFirstVideoFile();
    if (!file || format.mFrameRateNum == 0 || format.mFrameRateDen == 0) return 0;
    const auto soundFile = mContainer->mSegments.front()->GetFileDescriptor(0);
    const int64_t bitRate = int64_t{soundFile ? soundFile->mTrackAudioInfo->mBitRate : 0} + format.mBitRate;
    uint64_t fileSize = 0;
    if (bitRate < 1 || !zelcore::utility::FileUtils::GetFileSize(file->mFilePath, fileSize)) return 0;

    const double frameRate = static_cast<double>(format.mFrameRateNum) / format.mFrameRateDen;
    uint64_t frameSize = file->mEditUnitByteCount;
    // Bits per second become bytes per frame: 50,000,000 at 25 frames per second give 250,000.
    if (frameSize == 0) frameSize = static_cast<uint64_t>(static_cast<double>(bitRate) / 8 / frameRate);

    const auto essence = mContainer->mEssenceDescriptor.Get();
    uint64_t start = essence ? essence->mFirstFramePosition : 0;
    // Where frames lie one by one, the distance of the first two is what counts. Not every codec looks for the first.
    uint64_t size = 0, first = 0, second = 0;
    if (file->GetEssenceContainerMapping() == MSDK::Pro::GenericContainer::frameWrapped &&
        file->GetFrameInfo(0, size, first) == host::kNoError && file->GetFrameInfo(1, size, second) == host::kNoError &&
        second > first) {
        frameSize = second - first;
        start = first;
    }
    // Keeps the division below from a zero divisor and the unsigned subtraction from wrapping
    // round.
    if (frameSize == 0 || fileSize < start + frameSize) return 0;

    const uint64_t editUnits = (fileSize - start) / frameSize;
    const auto frames = static_cast<int64_t>(editUnits / (essence ? essence->ScaleFrameCount(1) : 1));
    const int64_t reserve = file->IsGrowing() ? kGrowingReserve : kReserve;
    // With 1000 edit units, two to a frame, at 25 frames per second, 500 frames shrink to 475, or
    // to 375 while the file grows.
    return std::max<int64_t>(frames - reserve * static_cast<int64_t>(frameRate), 1);
}

} // namespace Zarquin
