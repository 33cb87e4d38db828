#pragma once

#include "Codecs/EssenceDescriptor.h"
#include "Codecs/EssenceDescriptorSelection.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "mxf/testing/MxfTestWriter.h"

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace test_support {

/// A clip of which the codecs see the header metadata of a file, its first frame, and what a test gives it.
struct FakeClip final : Zarquin::IEssenceDescriptorSupport {
    std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata> metadata;
    std::u16string path{}; ///< need not exist
    std::vector<uint8_t> firstFrame{};
    std::optional<uint64_t> storedSize{}; ///< when frame 0 lies in a larger element
    uint32_t editUnitByteCount = 0;
    std::vector<uint8_t> dataPacket{}; ///< value of the data track's packet of edit unit 0
    std::string vendorMetadata{};
    bool isGrowing = false;
    bool isHLG = false;
    bool hasDolbyMetadata = false;
    std::optional<std::array<float, 6>> masteringPrimaries{};
    bool isArri = false;
    uint32_t arriColorSpace = 0;
    std::shared_ptr<ArriRawPictureEssenceDescriptor> arriDescriptor{};
    std::optional<uint32_t> sonyCameraType{};
    std::optional<uint32_t> storedOption{};

    bool GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) override;
    bool RawMediaRead(void* buffer, uint64_t size, int64_t offset) override;
    std::unique_ptr<MSDK::Pro::KLV::Packet> ReadDataTrackPacket(int64_t editUnit) override;
    bool IsGrowing() override { return isGrowing; }
    std::u16string GetFilePath() override { return path; }
    uint32_t GetEditUnitByteCount() override { return editUnitByteCount; }
    bool IsEssenceInOnePartition() override { return true; }
    bool GetArriPartitionObject(std::shared_ptr<ArriRawPictureEssenceDescriptor>& out) override;
    void SetEditUnitByteCount(uint32_t bytes) override { editUnitByteCount = bytes; }
    bool ReadSonyRawMetadataSet(std::string& bytes) override;
    bool LocateGlobalHDRData() override { return masteringPrimaries.has_value(); }
    bool GetHDRMasteringData(bool& pq, float (&primaries)[6], float (&whitePoint)[2]) override;
    bool IsHLG() override { return isHLG; }
    bool CreateArriMxfClipReader() override { return isArri; }
    uint32_t GetArriRawSourceSettings() override { return arriColorSpace; }
    bool ResetArriRawSettingsFromFile() override { return isArri; }
    bool LocateSonyRawColorMetadata(uint32_t& code) override;
    bool SetStoredOption(uint32_t value) override;
    bool HasDolbyMetadata(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>&) override {
        return hasDolbyMetadata;
    }
};

/// A file that ffmpeg wrote, with its first frame.
std::shared_ptr<FakeClip> OpenFfmpegClip(const std::string& path);
/// A clip with the header metadata that the test writer makes of the options.
std::shared_ptr<FakeClip> MakeClip(const mxf_testing::ClipOptions& options, std::vector<uint8_t> firstFrame = {0});
/// Options for a coding label. `picture` changes the picture descriptor, which is the set of that name.
mxf_testing::ClipOptions Coding(const char* label, std::function<void(mxf_testing::Set&)> picture = {},
                                const char16_t* company = u"Test", const char* descriptor = "CDCIEssenceDescriptor");
/// The value of a data packet in which a Sony camera notes its colours: labels by their local tags.
std::vector<uint8_t> SonyAcquisitionMetadata(const std::map<uint16_t, const char*>& labels);
constexpr const char* kSLog3Label = "06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.06.04";
constexpr uint16_t kCaptureGammaTag = 0x3210;

/// What the importer finds out about the clip; empty when no codec takes it.
std::shared_ptr<Zarquin::EssenceDescriptor> Describe(const std::shared_ptr<FakeClip>& clip);
std::shared_ptr<Zarquin::EssenceDescriptor> Describe(const std::shared_ptr<FakeClip>& clip,
                                                     const Zarquin::EssenceDescriptorList& prototypes);

} // namespace test_support
