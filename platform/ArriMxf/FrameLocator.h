#pragma once

#include "ArriMxf/ClipDescription.h"
#include "mxf/EditUnits.h"

namespace ArriMxf {

/// Where the elements of each frame lie: by the file's index, or by a walk. Throws what reading a damaged file throws.
class FrameLocator {
public:
    /// The values of its elements, where they are whole.
    struct Frame {
        std::optional<Span> picture, metadata;
    };

    FrameLocator(std::shared_ptr<MSDK::Pro::MXFIO::Reader> reader, const ClipDescription& clip);

    /// False when the index does not lead to the last frame. `duration`: what the metadata say, if above 0.
    bool UseIndex(int64_t duration);
    /// Up to the first packet that is cut off, or whose length is damaged. A picture that only lost its key is counted.
    void Walk();

    uint64_t GetCount() const { return mCount; }
    Frame Find(uint64_t frame);

private:
    std::optional<MSDK::Pro::MXFIO::EditUnits::Element> ElementAt(uint64_t offset);
    std::optional<uint64_t> FindStart(uint64_t frame);
    Frame ReadElements(uint64_t start, uint64_t end);
    bool IsIndexedAndWhole(uint64_t frame);

    MSDK::Pro::MXFIO::EditUnits mUnits;
    std::vector<uint64_t> mWalked; ///< where the pictures begin; empty while the index serves
    uint64_t mCount = 0;
};

} // namespace ArriMxf
