/*
 * Stands in for an opened clip, so that analysis can run without a maker's file. MakeClip writes a
 * small MXF file to get genuine header metadata, while the frame, sizes and vendor data come from
 * public fields that a test may change between calls. Coding prepares the options for MakeClip,
 * and Describe runs the search over the descriptor prototypes, which calls back into the fake for
 * what it needs.
 */
#include "importer/Codecs/FakeClip.h"

#include "CameraRaw/ArriRawPictureEssenceDescriptor.h"
#include "FileModel/ColorLabelCodes.h"
#include "importer/support/HeaderMetadata.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"

#include <algorithm>
#include <cstring>

namespace test_support {

using namespace MSDK::Pro;

// Only frame 0 exists. A set storedSize replaces the true size, which lets a test claim more or
// fewer bytes than firstFrame holds. A size of 0 makes the call fail.
bool FakeClip::GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) {
    size = storedSize.value_or(firstFrame.size());
    offset = 0;
    return frame == 0 && size > 0;
}

bool FakeClip::RawMediaRead(void* buffer, uint64_t size, int64_t offset) {
    // Checking the offset first keeps the subtraction from wrapping round, and comparing with the
    // remainder avoids an overflow in offset + size. A negative offset turns into a huge unsigned
    // number and is refused.
    if (static_cast<uint64_t>(offset) > firstFrame.size() || size > firstFrame.size() - offset) return false;
    std::memcpy(buffer, firstFrame.data() + offset, size);
    return true;
}

std::unique_ptr<KLV::Packet> FakeClip::ReadDataTrackPacket(int64_t editUnit) {
    if (editUnit != 0 || dataPacket.empty()) return {};
    constexpr KLV::Key kDataElement{"06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01"};
    return std::make_unique<KLV::Packet>(
        kDataElement, 4, dataPacket.size(),
        std::make_shared<DataIO::Memory::MemoryDataSource>(dataPacket.data(), dataPacket.size()));
}

// Succeeds even when no descriptor was set, so the caller has to check the pointer.
bool FakeClip::GetArriPartitionObject(std::shared_ptr<ArriRawPictureEssenceDescriptor>& out) {
    out = arriDescriptor;
    return true;
}

bool FakeClip::ReadSonyRawMetadataSet(std::string& bytes) {
    bytes = vendorMetadata;
    return !bytes.empty();
}

// The flag and the result agree, and the primaries are left alone when none are set. The last
// array is not written in either case.
bool FakeClip::GetHDRMasteringData(bool& pq, float (&primaries)[6], float (&)[2]) {
    pq = masteringPrimaries.has_value();
    if (pq) std::ranges::copy(*masteringPrimaries, primaries);
    return pq;
}

bool FakeClip::LocateSonyRawColorMetadata(uint32_t& code) {
    if (sonyCameraType) code = *sonyCameraType;
    return sonyCameraType.has_value();
}

bool FakeClip::SetStoredOption(uint32_t value) {
    storedOption = value;
    return true;
}

std::shared_ptr<FakeClip> OpenFfmpegClip(const std::string& path) {
    auto clip = std::make_shared<FakeClip>();
    clip->metadata = ReadHeaderMetadata(path);
    // A file without packets makes at(0) throw, so the test stops here and not later on an empty
    // frame.
    clip->firstFrame = ReadFfmpegStream(path, 1).packets.at(0);
    return clip;
}

std::shared_ptr<FakeClip> MakeClip(const mxf_testing::ClipOptions& options, std::vector<uint8_t> firstFrame) {
    const TemporaryFolder folder;
    // The file carries a picture element of one byte. The frame that the analysis reads is
    // firstFrame, so the two need not match in size.
    mxf_testing::WriteOP1a(folder / "clip.mxf", {mxf_testing::Bytes(1)}, {}, options);
    auto clip = std::make_shared<FakeClip>();
    clip->metadata = ReadHeaderMetadata(folder / "clip.mxf");
    clip->firstFrame = std::move(firstFrame);
    return clip;
}

mxf_testing::ClipOptions Coding(const char* label, std::function<void(mxf_testing::Set&)> picture,
                                const char16_t* company, const char* descriptor) {
    mxf_testing::ClipOptions options;
    options.pictureCoding = Types::UniversalLabel(label);
    options.company = company;
    options.pictureDescriptor = descriptor;
    // Without a picture function adjust stays unset and the caller may assign its own; assigning
    // one later drops the picture changes. The descriptor name is kept as a bare pointer, so it
    // must live until the file is written.
    if (picture)
        options.adjust = [picture = std::move(picture), descriptor](mxf_testing::Metadata& metadata) {
            picture(metadata[descriptor]);
        };
    return options;
}

std::vector<uint8_t> SonyAcquisitionMetadata(const std::map<uint16_t, const char*>& labels) {
    using mxf_testing::operator+;
    mxf_testing::Bytes items;
    for (const auto& [tag, label] : labels) {
        const Types::UniversalLabel parsed(label);
        items = items + mxf_testing::Item(tag, {parsed.data(), parsed.data() + parsed.size()});
    }
    // This set comes first with three filler bytes, so a reader has to step over it to find the
    // labels in the second.
    constexpr KLV::Key kOtherSet{"06.0e.2b.34.02.53.01.01.0c.02.01.01.01.01.00.00"};
    constexpr KLV::Key kAcquisitionSet{"06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00"};
    return mxf_testing::Packet(kOtherSet, {1, 2, 3}) + mxf_testing::Packet(kAcquisitionSet, items);
}

std::shared_ptr<Zarquin::EssenceDescriptor> Describe(const std::shared_ptr<FakeClip>& clip) {
    const host::StandardParameters parameters{};
    return Describe(clip, Zarquin::CreateEssenceDescriptorPrototypes(&parameters));
}

std::shared_ptr<Zarquin::EssenceDescriptor> Describe(const std::shared_ptr<FakeClip>& clip,
                                                     const Zarquin::EssenceDescriptorList& prototypes) {
    // Runs on each call and before the search, so a test need not prepare the label maps itself.
    Zarquin::InitColorLabelMaps();
    // The search needs somewhere to put the record and bodySID, but both are dropped; tests see
    // just the descriptor, or null if no prototype takes the clip.
    host::VideoInformationRecord record{};
    uint32_t bodySID = 0;
    return Zarquin::FindEssenceDescriptor(prototypes, clip->metadata, record, bodySID, clip);
}

} // namespace test_support
