/*
 * Locates raw frames of one size by arithmetic instead of a table entry per frame.
 * MakeConstantFrameIndex measures the first stored element, derives the distance between frames
 * from it, and fills the index from which GetFrame then answers.
 */
#include "Codecs/RawFrameIndex.h"

#include "Codecs/IEssenceDescriptorSupport.h"
#include "mxf/IndexTables.h"

#include <algorithm>

namespace Zarquin {

ConstantFrameIndex::ConstantFrameIndex(int64_t frameCount, uint64_t frameSize, uint64_t frameStride,
                                       uint64_t firstFramePosition, uint64_t firstIsLongerBy)
    : mFrameCount(frameCount),
      mFrameSize(frameSize),
      mFrameStride(frameStride),
      mFirstFramePosition(firstFramePosition),
      mFirstIsLongerBy(firstIsLongerBy) {}

bool ConstantFrameIndex::GetFrame(int64_t frame, uint64_t& size, uint64_t& position, uint32_t& flags) const {
    if (frame < 0 || frame >= mFrameCount) return false;
    size = mFrameSize + (frame == 0 ? mFirstIsLongerBy : 0);
    // The extra bytes belong to frame 0 and push each later one back. With a stride of 1000, a
    // first position of 500 and 20 extra bytes, frame 0 lies at 500 and frame 2 at 2520.
    position = static_cast<uint64_t>(frame) * mFrameStride + mFirstFramePosition + (frame > 0 ? mFirstIsLongerBy : 0);
    flags = mFlags;
    return true;
}

std::shared_ptr<ConstantFrameIndex> MakeConstantFrameIndex(IEssenceDescriptorSupport* support, int64_t& duration,
                                                           int64_t frameSize, bool hasParameterSets) {
    uint64_t storedSize = 0, position = 0;
    if (!support || frameSize <= 0 || !support->GetFrameInfo(0, storedSize, position)) return {};

    const auto size = static_cast<uint64_t>(frameSize);
    const auto framesInElement = static_cast<int64_t>(storedSize / size);
    uint64_t stride = size;
    // Several frames in the first element lie back to back, and duration is cut to what it holds:
    // 10500 bytes at 1000 each give at most 10.
    if (duration < 2 || framesInElement >= 2) {
        duration = std::min(duration, framesInElement);
        if (duration < 1) return {};
    } else {
        // Here each frame has its own element, and a partition break between them would spoil the
        // even spacing.
        stride = support->GetEditUnitByteCount();
        if (stride == 0 || !support->IsEssenceInOnePartition()) return {};
    }
    using MSDK::Pro::IndexTables::kParameterSetBytes;
    const bool isFirstLonger = hasParameterSets && storedSize % size == kParameterSetBytes;
    return std::make_shared<ConstantFrameIndex>(duration, size, stride, position,
                                                isFirstLonger ? kParameterSetBytes : 0);
}

} // namespace Zarquin
