#pragma once

#include <cstdint>
#include <memory>
#include <string>

class ArriRawPictureEssenceDescriptor;

namespace MSDK::Pro::KLV {
class Packet;
}
namespace MSDK::Pro::Metadata {
class PartitionMetadata;
}

namespace Zarquin {

/** What the open clip tells the analysis of its codec.
 *
 *  Every operation but the last answers for the video file of one segment of the clip, and gives the answer named
 *  last in its comment when there is none. Any thread may call; the file locks itself. Hold the object by shared
 *  pointer: requests go on asking it after the host has deleted the importer instance. */
class IEssenceDescriptorSupport {
public:
    virtual ~IEssenceDescriptorSupport() = default;

    /// Size and byte position of a stored frame; false, with both 0, when it cannot be found.
    virtual bool GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) = 0;
    /// Reads `size` bytes at a position of the file; false when fewer arrive.
    virtual bool RawMediaRead(void* buffer, uint64_t size, int64_t offset) = 0;
    /// The packet of the ANC or VBI track at an edit unit; null without one.
    virtual std::unique_ptr<MSDK::Pro::KLV::Packet> ReadDataTrackPacket(int64_t editUnit) = 0;
    /// Another process still writes the file; false.
    virtual bool IsGrowing() = 0;
    /// Empty without a file.
    virtual std::u16string GetFilePath() = 0;
    /// Bytes of each edit unit; 0 when they vary.
    virtual uint32_t GetEditUnitByteCount() = 0;
    /// No partition pack stands between the edit units; false.
    virtual bool IsEssenceInOnePartition() = 0;
    /// The picture descriptor of an ARRIRAW file, empty for others. False, and `out` untouched, without a file.
    virtual bool GetArriPartitionObject(std::shared_ptr<ArriRawPictureEssenceDescriptor>& out) = 0;
    virtual void SetEditUnitByteCount(uint32_t bytes) = 0;
    /// The bytes of the camera's own set in the header of a Sony RAW file.
    virtual bool ReadSonyRawMetadataSet(std::string& bytes) = 0;
    /// Reads the HDR mastering data that the file carries before its footer, for GetHDRMasteringData.
    virtual bool LocateGlobalHDRData() = 0;
    /** True when the picture is PQ-encoded: then the primaries (red x, y, blue x, y, green x, y) and the white point
     *  are written. `pq` is written whenever there is a file. */
    virtual bool GetHDRMasteringData(bool& pq, float (&primaries)[6], float (&whitePoint)[2]) = 0;
    virtual bool IsHLG() = 0;
    /// True when the camera maker's library has the file open, now or already.
    virtual bool CreateArriMxfClipReader() = 0;
    /// Colour-space code of the ARRIRAW source settings; 2 (camera log).
    virtual uint32_t GetArriRawSourceSettings() = 0;
    /// Puts the ARRIRAW source settings back to what the camera recorded.
    virtual bool ResetArriRawSettingsFromFile() = 0;
    /// True for Sony RAW files with colour metadata; `code` is written when they name a colour space.
    virtual bool LocateSonyRawColorMetadata(uint32_t& code) = 0;
    virtual bool SetStoredOption(uint32_t value) = 0;
    /// Whether the metadata given, of any file, names a Dolby metadata track.
    virtual bool HasDolbyMetadata(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata) = 0;
};

} // namespace Zarquin
