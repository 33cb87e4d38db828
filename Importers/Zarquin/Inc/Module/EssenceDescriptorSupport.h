#pragma once

#include "Codecs/IEssenceDescriptorSupport.h"

namespace Zarquin {

class MediaFileDescriptor;
class ParentMediaContainer;

/** Answers the codecs' questions from the files of one clip.
 *
 *  It does not keep the clip alive, because the clip keeps the codec that keeps this object: once the clip is gone,
 *  every answer is the one for a clip without a file. */
class EssenceDescriptorSupport final : public IEssenceDescriptorSupport {
public:
    /// `segment`: the number of the one that it answers for.
    explicit EssenceDescriptorSupport(std::weak_ptr<ParentMediaContainer> container, size_t segment = 0);

    bool GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) override;
    bool RawMediaRead(void* buffer, uint64_t size, int64_t offset) override;
    std::unique_ptr<MSDK::Pro::KLV::Packet> ReadDataTrackPacket(int64_t editUnit) override;
    bool IsGrowing() override;
    std::u16string GetFilePath() override;
    uint32_t GetEditUnitByteCount() override;
    bool IsEssenceInOnePartition() override;
    bool GetArriPartitionObject(std::shared_ptr<ArriRawPictureEssenceDescriptor>& out) override;
    void SetEditUnitByteCount(uint32_t bytes) override;
    bool ReadSonyRawMetadataSet(std::string& bytes) override;
    bool LocateGlobalHDRData() override;
    bool GetHDRMasteringData(bool& pq, float (&primaries)[6], float (&whitePoint)[2]) override;
    bool IsHLG() override;
    bool CreateArriMxfClipReader() override;
    uint32_t GetArriRawSourceSettings() override;
    bool ResetArriRawSettingsFromFile() override;
    bool LocateSonyRawColorMetadata(uint32_t& code) override;
    bool SetStoredOption(uint32_t value) override;
    bool HasDolbyMetadata(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata) override;

private:
    /// Empty when the clip is gone, has no such segment, or has no video file.
    std::shared_ptr<MediaFileDescriptor> GetVideoFile() const;

    std::weak_ptr<ParentMediaContainer> mContainer;
    size_t mSegment;
};

} // namespace Zarquin
