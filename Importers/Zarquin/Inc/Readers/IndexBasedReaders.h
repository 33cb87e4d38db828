#pragma once

#include "Readers/CustomElementReader.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class IndexTable;

/// Finds pictures through the file's frame index.
class CustomIndexBasedElementReader : public CustomElementReader {
public:
    CustomIndexBasedElementReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<IndexTable> indexTable)
        : CustomElementReader(std::move(reader)), mIndexTable(std::move(indexTable)) {}
    /// The record's key-frame offset is the distance back to the key frame, without a sign.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

protected:
    std::shared_ptr<IndexTable> mIndexTable;
};

/// Finds sound elements through the file's frame index. A track goes by the number in the keys of its elements.
class CustomIndexBasedAudioElementReader final : public CustomIndexBasedElementReader, public CustomAudioElementReader {
public:
    using CustomIndexBasedElementReader::CustomIndexBasedElementReader;
    /// Past the end of the index only the record's packet is released.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
};

} // namespace Zarquin
