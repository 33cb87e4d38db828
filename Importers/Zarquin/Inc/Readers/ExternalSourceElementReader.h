#pragma once

#include "HSX/File.h"
#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <string>

namespace Zarquin {

/** Reads bare essence from a file of its own, in pieces of a fixed size, and hands each out as a packet like that of an
 *  MXF file. Its offsets are those of the essence file. One thread at a time. A piece that cannot be read gives an
 * empty record. */
class CustomExternalElementReader : public MSDK::Pro::MXFIO::ElementReader {
public:
    using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

    /// Throws IOError when the file cannot be opened.
    explicit CustomExternalElementReader(const std::u16string& path);
    /// The frame or sample frame that the next read begins with. Always true.
    bool seek(uint64_t position) override {
        mPosition = position;
        return true;
    }

protected:
    /// Reads up to `size` bytes from the frame on at which the reader stands. False when the file cannot be read.
    bool Read(uint64_t frameSize, uint64_t size, const MSDK::Pro::KLV::Key& key, ElementEditUnit& out);

    uint64_t mPosition = 0;

private:
    HSX::File mFile;
};

/// Gives 65,536 sample frames at a time, fewer at the end of the file, and goes on behind them.
class ExternalAudioEssenceReader final : public CustomExternalElementReader {
public:
    /// `sampleFrameSize`: bytes.
    ExternalAudioEssenceReader(const std::u16string& path, uint32_t sampleFrameSize)
        : CustomExternalElementReader(path), mSampleFrameSize(sampleFrameSize) {}
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    uint32_t mSampleFrameSize;
};

/// Gives one frame, the same again until `seek` names another.
class ExternalVideoEssenceReader final : public CustomExternalElementReader {
public:
    /// `frameSize`: bytes.
    ExternalVideoEssenceReader(const std::u16string& path, uint64_t frameSize)
        : CustomExternalElementReader(path), mFrameSize(frameSize) {}
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    uint64_t mFrameSize;
};

} // namespace Zarquin
