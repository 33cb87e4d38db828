#pragma once

#include "Readers/IndexBasedReaders.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

/// Reads frames that lie at a constant distance from each other, behind whatever precedes the first one.
class RawFrameElementReader : public CustomElementReader {
public:
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

protected:
    using FrameTest = bool (*)(const MSDK::Pro::KLV::Packet*);

    /// `editUnitByteCount`: the distance. `searchAllPartitions`: go on where the first partition has no essence.
    RawFrameElementReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount, FrameTest isFrame,
                          bool searchAllPartitions);

private:
    void FindFirstFrame(bool searchAllPartitions);

    MSDK::Pro::MXFIO::Partition* mPartition = nullptr; ///< holds the frames; the file's reader owns it
    uint32_t mEditUnitByteCount;
    uint64_t mFirstFrameOffset = 0; ///< from the start of the partition's essence
    FrameTest mIsFrame;
};

class ArriRawReader final : public RawFrameElementReader {
public:
    ArriRawReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount);
};

class SonyRAWReader final : public RawFrameElementReader {
public:
    SonyRAWReader(std::shared_ptr<CustomReader> reader, uint32_t editUnitByteCount);
};

/// Cuts pictures that lie in one packet for the whole clip into edit units, by the file's frame index.
class AvidXDCAMReader final : public CustomIndexBasedElementReader {
public:
    AvidXDCAMReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<IndexTable> indexTable);
    /// Past the end the record stays as it was.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    MSDK::Pro::MXFIO::Partition* mPartition = nullptr; ///< the file's reader owns it
};

} // namespace Zarquin
