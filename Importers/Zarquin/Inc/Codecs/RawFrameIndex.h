#pragma once

#include <cstdint>
#include <memory>

namespace Zarquin {

class IEssenceDescriptorSupport;

/** Where each frame lies in essence that is read without an index table. Frames count from 0, positions are bytes
 *  from the start of the file. It never changes once made, so any thread may ask it. */
class IRawFrameIndex {
public:
    virtual ~IRawFrameIndex() = default;
    virtual int64_t GetFrameCount() const = 0;
    /// False, with the out values unchanged, when there is no such frame.
    virtual bool GetFrame(int64_t frame, uint64_t& size, uint64_t& position, uint32_t& flags) const = 0;
};

/// Frames of one size at one distance from each other. The first one may be longer, by so many bytes.
class ConstantFrameIndex final : public IRawFrameIndex {
public:
    ConstantFrameIndex(int64_t frameCount, uint64_t frameSize, uint64_t frameStride, uint64_t firstFramePosition,
                       uint64_t firstIsLongerBy = 0);

    int64_t GetFrameCount() const override { return mFrameCount; }
    bool GetFrame(int64_t frame, uint64_t& size, uint64_t& position, uint32_t& flags) const override;

private:
    int64_t mFrameCount;
    uint64_t mFrameSize;
    uint64_t mFrameStride;
    uint64_t mFirstFramePosition;
    uint64_t mFirstIsLongerBy;
    uint8_t mFlags = 0;
};

/** An index for `duration` frames of `frameSize` bytes. When the stored element of frame 0 holds several frames, they
 *  lie one behind the other and `duration` shrinks to what is there; else each has an edit unit of its own.
 *  `hasParameterSets`: the first frame may have them, and is longer then. Empty when the file does not say where its
 *  frames lie, or has partition packs between them. */
std::shared_ptr<ConstantFrameIndex> MakeConstantFrameIndex(IEssenceDescriptorSupport* support, int64_t& duration,
                                                           int64_t frameSize, bool hasParameterSets);

} // namespace Zarquin
