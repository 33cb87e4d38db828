#pragma once

#include "Readers/CustomElementReader.h"
#include "Readers/TrackPacketReader.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/// Reads the track of Dolby metadata of a file: one packet behind each picture.
class DolbyMetadataReader final : public TrackPacketReader {
public:
    /** Null when the file has no such track, or no picture. Throws Assertion for a file without material package. The
     *  file must stay open while the reader is used. */
    static std::unique_ptr<DolbyMetadataReader> Create(std::shared_ptr<MediaFileDescriptor> file);

    /// The track in the package of the file's first essence container, and that container. Null when there is none.
    static const MSDK::Pro::Metadata::Structural::Track*
    FindDolbyMetadataTrack(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                           const MSDK::Pro::Metadata::Structural::EssenceContainerData** container = nullptr);

private:
    DolbyMetadataReader() = default;
    bool Initialize(MediaFileDescriptor& file);
};

/// Reads the packet behind each element of the picture, and gives it when it holds Dolby metadata.
class DolbyElementReader final : public CustomElementReader {
public:
    /// Throws Assertion for a file without material package.
    DolbyElementReader(std::shared_ptr<CustomReader> reader, const MSDK::Pro::Metadata::Structural::Preface& preface,
                       int32_t editRateNumerator, int32_t editRateDenominator);
    ~DolbyElementReader() override;

    /// Without Dolby metadata the record stays as it was.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
    bool seek(uint64_t editUnit) override;

private:
    std::unique_ptr<MSDK::Pro::MXFIO::EssenceReader> mEssenceReader;
    int32_t mEditRateNumerator;
    int32_t mEditRateDenominator;
};

} // namespace Zarquin
