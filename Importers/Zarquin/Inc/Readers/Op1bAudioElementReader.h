#pragma once

#include "Readers/CustomElementReader.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

/** Reads the sound of OP1b files, where each edit unit of a track has a partition of its own. The stream of a track is
 *  the base plus the number that `SetTrack` takes. */
class CustomOp1bAudioElementReader final : public CustomElementReader, public CustomAudioElementReader {
public:
    CustomOp1bAudioElementReader(std::shared_ptr<CustomReader> reader, uint32_t bodySIDBase);
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    uint32_t mBodySIDBase;
};

} // namespace Zarquin
