#pragma once

#include "HSX/File.h"
#include "mxf/DataSources.h"
#include "mxf/EssenceReaders.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Zarquin {

/** Reads bare essence from a file of its own, in pieces of a fixed size, and hands each out as a packet like that of an
 *  MXF file. One thread at a time. A piece that cannot be read gives an empty record. */
class CustomExternalElementReader : public MSDK::Pro::MXFIO::ElementReader {
public:
    using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

    /// Throws IOError when the file cannot be opened.
    explicit CustomExternalElementReader(const std::u16string& path);
    ~CustomExternalElementReader() override;
    /// The frame or sample frame that the next read begins with. Always true.
    bool seek(uint64_t position) override;

protected:
    /// Up to `size` bytes from an offset of the file; null when they cannot be read.
    std::shared_ptr<MSDK::Pro::DataIO::BoundedDataSource> Read(uint64_t offset, uint32_t size);

    std::u16string mPath;
    uint64_t mPosition = 0;
    HSX::File mFile;
};

/// Gives 65,536 sample frames at a time, fewer at the end of the file, and goes on behind them.
class ExternalAudioEssenceReader final : public CustomExternalElementReader {
public:
    ExternalAudioEssenceReader(const std::u16string& path, uint32_t sampleFrameSize);
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    uint32_t mSampleFrameSize; ///< bytes
};

/// Gives one frame, the same again until `seek` names another.
class ExternalVideoEssenceReader final : public CustomExternalElementReader {
public:
    ExternalVideoEssenceReader(const std::u16string& path, uint64_t frameSize);
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

private:
    uint64_t mFrameSize; ///< bytes
};

} // namespace Zarquin
