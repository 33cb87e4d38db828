/*
 * Prepares a media file's camera raw decoding: it creates the ARRI context and clip reader,
 * measures the size of an ARRI frame and hands colour settings to and fro. The clip reader is
 * replaced when the file has grown, and the settings are taken from whichever reader is current.
 * Methods that change the shared members hold the descriptor's mutex.
 */
#include "CameraRaw/ArriDeviceRegistry.h"
#include "CameraRaw/ArriMxfClipReader.h"
#include "CameraRaw/ArriRawInitialize.h"
#include "CameraRaw/RDControlColor.h"
#include "CameraRaw/SourceSettings.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

#include <cstring>

namespace Zarquin {

using MSDK::Pro::KLV::Packet;
using MSDK::Pro::MXFIO::Partition;
using zelcore::threads::ScopedLock;

namespace {

/// Some writers put this much more into the first frame than into all others.
constexpr uint64_t kFirstFrameSurplus = 512;

// Starts over from the beginning of the partition. The answer is the first packet of a frame, or
// null when the partition ends without one, and the partition is then ready to give the packet
// behind it.
std::unique_ptr<Packet> FindFrameStart(Partition& partition) {
    partition.rewind();
    std::unique_ptr<Packet> packet = partition.nextBodyKLV();
    while (packet && !IsArriFrameStartKey(packet.get())) packet = partition.nextBodyKLV();
    return packet;
}

/// Bytes from the first frame's start to the second one's, or to the end of the partition.
uint64_t MeasureFrame(Partition& partition, std::unique_ptr<Packet> packet) {
    const uint64_t firstLength = packet->length();
    uint64_t size = 0;
    do {
        size += packet->klvLength();
        packet = partition.nextBodyKLV();
    } while (packet && !IsArriFrameStartKey(packet.get()));
    // Sizes include keys and length fields, but the surplus shows in the value lengths. If the
    // first frame's packet holds 1512 bytes and the second one's 1000, the difference is exactly
    // 512 and is taken off. Without a second frame there is nothing to compare, and the sum stays.
    return packet && firstLength == packet->length() + kFirstFrameSurplus ? size - kFirstFrameSurplus : size;
}

} // namespace

void MediaFileDescriptor::CreateArriRawContext() {
    ScopedLock lock(*mMutex, "CreateArriRawContext");
    if (mArriRawAllocator && mArriRawInitialize) return;
    mArriRawAllocator.Set(std::make_shared<ArriRaw::ArriRawAllocator>());
    ArriDeviceRegistry::GetInstance().Enumerate();
    mArriRawInitialize.Set(std::make_shared<ArriRaw::ArriRawInitialize>());
}

void MediaFileDescriptor::SetArriRawEditUnitByteCount() {
    ScopedLock lock(*mMutex, "SetArriRawEditUnitByteCount");
    try {
        const auto reader = mReader.Get();
        for (Partition* partition = reader->headerPartition(); partition;) {
            // Steps on before looking, so the search begins behind the header partition. The first
            // partition with a frame start decides. If there is none, or a read throws, the byte
            // count keeps its former value.
            partition = reader->nextPartition(*partition);
            std::unique_ptr<Packet> start = partition ? FindFrameStart(*partition) : nullptr;
            if (!start) continue;
            mEditUnitByteCount = static_cast<uint32_t>(MeasureFrame(*partition, std::move(start)));
            return;
        }
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during SetArriRawEditUnitByteCount(): " << exception.what());
    }
}

bool MediaFileDescriptor::CreateArriMxfClipReader() {
    ScopedLock lock(*mMutex, "CreateArriMxfClipReader");
    const bool isOpen = GetArriMxfFile() != nullptr;
    // The reader serves as long as it covers the size noted for the file. One opened at 10 MB is
    // replaced once the stamp says 12 MB.
    if (isOpen && mArriClipReader->GetFileSize() >= mStamp.mSize) return true;
    try {
        auto clipReader = std::make_shared<ArriRaw::DataIO::ArriMxfClipReader>(mFilePath);
        // In a file that has grown, requests go on with the old reader until the new one is ready for them.
        if (clipReader->Initialize() && (!isOpen || clipReader->LoadDefaultDevelopmentSettings()))
            mArriClipReader.Set(std::move(clipReader));
    } catch (const std::exception&) {
        ZEL_TRACE("Zarquin", 6, "Unable to open file.");
    }
    // Asks for any open file, not for the new one: after a failed replacement the old reader still
    // makes this true.
    return GetArriMxfFile() != nullptr;
}

std::shared_ptr<arrimxf_file_t> MediaFileDescriptor::GetArriMxfFile() const {
    const auto clipReader = mArriClipReader.Get();
    return clipReader ? clipReader->GetFileHandle() : nullptr;
}

ArriRawSourceSettings MediaFileDescriptor::GetArriRawSourceSettings() {
    ScopedLock lock(*mMutex, "GetArriRawSourceSettings");
    // The copy in the member is brought up to date at each call, and it is what callers get while
    // there is no clip reader.
    if (const auto clipReader = mArriClipReader.Get()) mArriRawSourceSettings = clipReader->GetDevelopmentSettings();
    return mArriRawSourceSettings;
}

bool MediaFileDescriptor::ResetArriRawSettingsFromFile() {
    ScopedLock lock(*mMutex, "ResetArriRawSettingsFromFile");
    const auto clipReader = mArriClipReader.Get();
    return clipReader && clipReader->LoadDefaultDevelopmentSettings();
}

bool MediaFileDescriptor::ApplySonyRawColorSpace(std::span<const uint8_t> settings) {
    if (!IsSourceSettingsFor(settings, host::kSonyRawSettingsCode, host::kSonyRawSettingsSize)) return false;
    uint32_t gammaMode;
    std::memcpy(&gammaMode, settings.data() + host::kSourceSettingsHeaderSize, sizeof(gammaMode));
    ScopedLock lock(*mMutex, "ApplySonyRawColorSpace");
    const auto color = mSonyRawColor.Get();
    // Works only after LocateSonyRawColorMetadata has stored a colour object. Modes 2 and 3 set
    // the second argument, which agrees with the rule for modes above 1 used there.
    return color && color->SetGammaAndGamut(gammaMode, gammaMode == 2 || gammaMode == 3);
}

} // namespace Zarquin
