#pragma once

#include "Readers/CustomElementReader.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace Zarquin {

/** Finds edit units without an index, in files whose edit units all have the size of the first ones. That size, and
 *  where the sound lies in it, is measured once. Without essence to measure every read gives an empty record. */
class CustomClipWrappedElementReader : public CustomElementReader {
public:
    /** Whether the next few edit units, and some later ones, lie where that size lets them begin. What is not written
     *  yet counts as if. */
    bool HasEqualEditUnits();

protected:
    explicit CustomClipWrappedElementReader(std::shared_ptr<CustomReader> reader);

    using Read = std::unique_ptr<MSDK::Pro::KLV::Packet> (*)(MSDK::Pro::MXFIO::Partition&);
    /// What `read` finds at a place of the essence stream. Null when there is nothing.
    std::unique_ptr<MSDK::Pro::KLV::Packet> ReadAt(uint64_t streamOffset, Read read);
    std::unique_ptr<MSDK::Pro::KLV::Packet> FindPicture(uint64_t editUnit);

    uint64_t mEditUnitSize = 0;          ///< of the second edit unit and all behind it
    uint32_t mSoundElements = 0;         ///< in each edit unit
    uint64_t mSoundOffset = 0;           ///< of the first one, from the start of the essence
    uint64_t mSoundStride = 0;           ///< from one sound element to the next
    bool mFirstEditUnitIsLarger = false; ///< by the parameter sets before its picture

private:
    void Measure(MSDK::Pro::MXFIO::Partition& partition);
    /// False when the file has no further partition that begins at or before that place.
    bool FindPartitionsUpTo(uint64_t streamOffset);

    /// Those of the essence that were found so far, in order; the file's reader owns them.
    std::vector<MSDK::Pro::MXFIO::Partition*> mPartitions;
};

class CustomClipWrappedVideoElementReader final : public CustomClipWrappedElementReader {
public:
    explicit CustomClipWrappedVideoElementReader(std::shared_ptr<CustomReader> reader)
        : CustomClipWrappedElementReader(std::move(reader)) {}
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
};

class CustomClipWrappedAudioElementReader final : public CustomClipWrappedElementReader,
                                                  public CustomAudioElementReader {
public:
    explicit CustomClipWrappedAudioElementReader(std::shared_ptr<CustomReader> reader)
        : CustomClipWrappedElementReader(std::move(reader)) {}
    /// An exception of the MXF library ends in the trace, and the record is empty.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
};

} // namespace Zarquin
