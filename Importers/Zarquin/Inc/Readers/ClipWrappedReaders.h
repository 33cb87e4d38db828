#pragma once

#include "Readers/CustomElementReader.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

/** Finds edit units without an index, in files whose edit units all have the size of the first ones. That size, and
 *  where the sound lies in it, is measured once. Without essence to measure every read gives an empty record. */
class CustomClipWrappedElementReader : public CustomElementReader {
protected:
    explicit CustomClipWrappedElementReader(std::shared_ptr<CustomReader> reader);

    uint64_t mEditUnitSize = 0;                        ///< of the second edit unit and all behind it
    uint64_t mSoundOffset = 0;                         ///< of sound element 0, from the start of the essence
    uint64_t mSoundStride = 0;                         ///< from one sound element to the next
    MSDK::Pro::MXFIO::Partition* mPartition = nullptr; ///< holds the essence; the file's reader owns it
    uint32_t mBodySID = 0;
    bool mFirstEditUnitIsLarger = false; ///< by 512 bytes, which its picture has more

private:
    MSDK::Pro::MXFIO::Partition* FindEssencePartition();
    void Measure();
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
