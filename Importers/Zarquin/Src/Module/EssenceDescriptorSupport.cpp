/*
 * Gives access to the video file of one segment of a clip without keeping the clip alive. Calls
 * that need the file look it up anew through GetVideoFile, hold it for their own duration and
 * forward the request to it. When the container is gone, the segment does not exist or it has no
 * video file, they fall back to a neutral answer such as false, null, zero or an empty string.
 * Callers can therefore not tell a missing file from a negative answer.
 */
#include "Module/EssenceDescriptorSupport.h"

#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/GuardedFrameInfo.h"
#include "Readers/DolbyMetadataReader.h"
#include "mxf/Klv.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Trace.h"

namespace Zarquin {

// The segment index is not checked here but at each lookup, so the object may be made before the
// container has that segment.
EssenceDescriptorSupport::EssenceDescriptorSupport(std::weak_ptr<ParentMediaContainer> container, size_t segment)
    : mContainer(std::move(container)), mSegment(segment) {}

std::shared_ptr<MediaFileDescriptor> EssenceDescriptorSupport::GetVideoFile() const {
    // The lock keeps the container alive while its segments are read. The returned pointer then
    // holds the file on its own.
    const auto container = mContainer.lock();
    return container && mSegment < container->mSegments.size()
               ? container->mSegments[mSegment]->GetVideoFileDescriptor()
               : nullptr;
}

bool EssenceDescriptorSupport::GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) {
    ZEL_TRACE("Zarquin", 6, "Essence GetFrameInfo Frame " << frame);
    // Cleared before the lookup, so that a caller sees zeros rather than old values when there is
    // no file.
    size = offset = 0;
    const auto file = GetVideoFile();
    if (!file) return false;
    ZEL_TRACE("Zarquin", 6, "Essence GetFrameInfo checkpoint 1");
    int32_t retries = 0;
    // The guarded call reports its repeated attempts through retries, which serves the trace
    // alone; the result is isFound.
    const bool isFound = GetMOGFrameInfoGuarded(*file, frame, size, offset, retries);
    if (retries > 0)
        ZEL_TRACE("Zarquin", 6,
                  "Essence GetFrameInfo required retry!!!!!!!!!!! " << retries << " err "
                                                                    << (isFound ? host::kNoError : host::kFailed));
    ZEL_TRACE("Zarquin", 6, "Essence GetFrameInfo Size " << size);
    return isFound;
}

// Turns the file's result code into a bool, so the kind of error is lost to the caller.
bool EssenceDescriptorSupport::RawMediaRead(void* buffer, uint64_t size, int64_t offset) {
    const auto file = GetVideoFile();
    return file && file->RawMediaRead(buffer, size, offset) == host::kNoError;
}

// The caller owns the packet; null is returned when there is no file.
std::unique_ptr<MSDK::Pro::KLV::Packet> EssenceDescriptorSupport::ReadDataTrackPacket(int64_t editUnit) {
    const auto file = GetVideoFile();
    return file ? file->ReadDataTrackPacket(editUnit) : nullptr;
}

bool EssenceDescriptorSupport::IsGrowing() {
    const auto file = GetVideoFile();
    return file && file->IsGrowing();
}

std::u16string EssenceDescriptorSupport::GetFilePath() {
    const auto file = GetVideoFile();
    return file ? file->mFilePath : std::u16string();
}

// Zero also stands for a missing file, so a caller must not divide by the result unchecked.
uint32_t EssenceDescriptorSupport::GetEditUnitByteCount() {
    const auto file = GetVideoFile();
    return file ? file->mEditUnitByteCount.load() : 0;
}

bool EssenceDescriptorSupport::IsEssenceInOnePartition() {
    const auto file = GetVideoFile();
    return file && file->IsEssenceInOnePartition();
}

// True says that the file exists, not that it has a descriptor: out may then still be null.
// Without a file out keeps its former value.
bool EssenceDescriptorSupport::GetArriPartitionObject(std::shared_ptr<ArriRawPictureEssenceDescriptor>& out) {
    const auto file = GetVideoFile();
    if (file) out = file->mArriRawPictureEssenceDescriptor.Get();
    return file != nullptr;
}

// The value is stored in the file's descriptor, not in this object, so others that share the file
// see it too. Without a file it is dropped silently.
void EssenceDescriptorSupport::SetEditUnitByteCount(uint32_t bytes) {
    if (const auto file = GetVideoFile()) file->mEditUnitByteCount = bytes;
}

bool EssenceDescriptorSupport::ReadSonyRawMetadataSet(std::string& bytes) {
    const auto file = GetVideoFile();
    return file && file->ReadSonyRawMetadataSet(bytes);
}

bool EssenceDescriptorSupport::LocateGlobalHDRData() {
    const auto file = GetVideoFile();
    return file && file->LocateGlobalHDRData();
}

// Primaries and white point are written for PQ files alone, so they may be used just when the
// result is true. For a file that is not PQ, pq is set to false; without a file it is not touched.
bool EssenceDescriptorSupport::GetHDRMasteringData(bool& pq, float (&primaries)[6], float (&whitePoint)[2]) {
    const auto file = GetVideoFile();
    if (!file) return false;
    pq = file->IsPQ();
    if (!pq) return false;
    file->GetHDRPrimaries(primaries);
    file->GetHDRWhitePoint(whitePoint);
    return true;
}

bool EssenceDescriptorSupport::IsHLG() {
    const auto file = GetVideoFile();
    return file && file->IsHLG();
}

bool EssenceDescriptorSupport::CreateArriMxfClipReader() {
    const auto file = GetVideoFile();
    return file && file->CreateArriMxfClipReader();
}

// The fallback here is not zero but 2, the camera's log setting.
uint32_t EssenceDescriptorSupport::GetArriRawSourceSettings() {
    constexpr uint32_t kCameraLog = 2;
    const auto file = GetVideoFile();
    return file ? file->GetArriRawSourceSettings().mColorSpace : kCameraLog;
}

bool EssenceDescriptorSupport::ResetArriRawSettingsFromFile() {
    const auto file = GetVideoFile();
    return file && file->ResetArriRawSettingsFromFile();
}

// Without a file, code keeps the value that the caller gave it.
bool EssenceDescriptorSupport::LocateSonyRawColorMetadata(uint32_t& code) {
    const auto file = GetVideoFile();
    return file && file->LocateSonyRawColorMetadata(code);
}

bool EssenceDescriptorSupport::SetStoredOption(uint32_t value) {
    const auto file = GetVideoFile();
    return file && file->SetStoredOption(value);
}

// Judges by the metadata passed in alone, so it works even after the container is gone.
bool EssenceDescriptorSupport::HasDolbyMetadata(
    const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata) {
    return DolbyMetadataReader::FindDolbyMetadataTrack(metadata) != nullptr;
}

} // namespace Zarquin
