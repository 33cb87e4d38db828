#pragma once

#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <memory>
#include <utility>

namespace Zarquin {

class CustomReader;

/** Reads the essence of one track of an MXF file, an edit unit at a time, as a packet inside the caller's record.
 *  Afterwards a record without a packet means that there is nothing at that place. Exceptions of the MXF library pass
 *  to the caller. One thread at a time: the file's lock guards its readers. */
class CustomElementReader : public MSDK::Pro::MXFIO::ElementReader {
public:
    using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

    explicit CustomElementReader(std::shared_ptr<CustomReader> reader) : mReader(std::move(reader)) {}

    /// The edit unit that the next read gives, whether there is one or not. Always true.
    bool seek(uint64_t editUnit) override {
        mNextEditUnit = editUnit;
        return true;
    }

protected:
    std::shared_ptr<CustomReader> mReader;
    uint64_t mNextEditUnit = 0;
};

/** A reader of sound that serves all tracks of its file. */
class CustomAudioElementReader {
public:
    virtual ~CustomAudioElementReader() = default;
    /// The sound track that the following reads give: its place, or its element's number for a reader that says so.
    virtual void SetTrack(uint32_t track) { mTrack = track; }

protected:
    uint32_t mTrack = 0;
};

} // namespace Zarquin
