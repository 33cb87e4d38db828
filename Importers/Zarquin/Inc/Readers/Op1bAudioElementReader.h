#pragma once

#include "Readers/CustomElementReader.h"

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace Zarquin {

/** Reads the sound of OP1b files, where each edit unit of a track has a partition of its own. The stream of a track is
 *  the base plus the number that `SetTrack` takes. */
class CustomOp1bAudioElementReader final : public CustomElementReader, public CustomAudioElementReader {
public:
    CustomOp1bAudioElementReader(std::shared_ptr<CustomReader> reader, uint32_t bodySIDBase)
        : CustomElementReader(std::move(reader)), mBodySIDBase(bodySIDBase) {}
    /// Behind the last edit unit the reader stays where it is.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    const std::vector<uint64_t>& GetPartitionOffsets(uint32_t bodySID);

    uint32_t mBodySIDBase;
    std::map<uint32_t, std::vector<uint64_t>> mPartitionOffsets; ///< by stream, as far as asked for
    uint32_t mListedPartitions = 0;                              ///< by the file when the offsets were taken
};

} // namespace Zarquin
