#pragma once

#include "Readers/CustomElementReader.h"
#include "Readers/CustomPacketReader.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/// Reads the track of Dolby metadata of a file: one packet behind each picture.
class DolbyMetadataReader final : public CustomPacketReader {
public:
    /// Null when the file has no such track, or no picture. Throws Assertion for a file without material package.
    static std::unique_ptr<DolbyMetadataReader> Create(std::shared_ptr<MediaFileDescriptor> file);

    /// The track in the package of the file's first essence container, and that container. Null when there is none.
    static const MSDK::Pro::Metadata::Structural::Track*
    FindDolbyMetadataTrack(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata,
                           const MSDK::Pro::Metadata::Structural::EssenceContainerData** container = nullptr);

    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override;

private:
    DolbyMetadataReader() = default;
    bool Initialize(std::shared_ptr<MediaFileDescriptor> file);

    std::unique_ptr<MSDK::Pro::MXFIO::ContentStorageReader> mContentStorageReader;
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mElementReader;
};

/// Reads the packet behind each element of the picture, and gives it when it holds Dolby metadata.
class DolbyElementReader final : public CustomElementReader {
public:
    /// Throws Assertion for a file without material package. The preface belongs to the caller.
    DolbyElementReader(std::shared_ptr<CustomReader> reader, const MSDK::Pro::Metadata::Structural::Preface& preface,
                       uint32_t trackNumber, int32_t editRateNumerator, int32_t editRateDenominator);
    ~DolbyElementReader() override;

    /// Without Dolby metadata the record stays as it was.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
    bool seek(uint64_t editUnit) override;

private:
    std::shared_ptr<MSDK::Pro::MXFIO::EssenceReader> mEssenceReader;
    const MSDK::Pro::Metadata::Structural::Preface* mPreface;
    uint32_t mTrackNumber;
    int32_t mEditRateNumerator;
    int32_t mEditRateDenominator;
};

} // namespace Zarquin
