/*
 * Gives a raw clip its block of source settings in the host's file record, and reports the
 * mastering data of PQ clips. WriteSourceSettings keeps a block of the current version and
 * converts any other, taking over old values where it can and otherwise those of the clip's files.
 * The blocks live in the host's memory, so they are allocated and released through its memory
 * functions.
 */
#include "Clips/ParentMediaContainer.h"
#include "Codecs/IEssenceDescriptorSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostSuiteCache.h"
#include "Module/UsageReporting.h"
#include "Module/Zarquin.h"
#include "zelcore/Strings.h"

#include <cstring>
#include <span>

namespace Zarquin {
namespace {

// A block of fewer than four bytes reads as version 0, so an empty one needs no case of its own.
uint32_t ReadVersion(std::span<const uint8_t> block) {
    uint32_t version = 0;
    if (block.size() >= sizeof(version)) std::memcpy(&version, block.data(), sizeof(version));
    return version;
}

host::SourceSettingsRecord MakeSonyRawSettings(std::span<const uint8_t> old, const MediaFileDescriptor& first,
                                               const MediaFileDescriptor& last) {
    constexpr uint32_t kFirstVersion = 1;
    host::SourceSettingsRecord record{
        host::kSourceSettingsVersion, host::kSonyRawSettingsCode, host::kSonyRawSettingsSize, {}};
    // Blocks of version 1 take the gamma mode of the first segment, others that of the last. The
    // two can differ only when the clip has several segments.
    const uint32_t gammaMode = (ReadVersion(old) == kFirstVersion ? first : last).mSonyRawGammaMode;
    std::memcpy(record.payload, &gammaMode, sizeof(gammaMode));
    return record;
}

host::SourceSettingsRecord MakeArriRawSettings(std::span<const uint8_t> old, MediaFileDescriptor& last) {
    host::SourceSettingsRecord record{
        host::kSourceSettingsVersion, host::kArriRawSettingsCode, host::kArriRawSettingsSize, {}};
    // Anything after the header counts as settings the user already has and is carried over. A
    // block with a bare header, or none, gets the settings of the last file.
    const ArriRawSourceSettings settings = old.size() > host::kSourceSettingsHeaderSize
                                               ? ReadArriRawSourceSettings(old.subspan(host::kSourceSettingsHeaderSize))
                                               : last.GetArriRawSourceSettings();
    std::memcpy(record.payload, &settings, sizeof(settings));
    return record;
}

} // namespace

void Zarquin::ReportHDRMasteringData(const host::FileAccessRecord& access) {
    bool isPQ = false;
    float primaries[6] = {}, whitePoint[2] = {};
    if (!mSupport->GetHDRMasteringData(isPQ, primaries, whitePoint) || !isPQ) return;
    // The array holds red, blue, green, while the text below lists red, green, blue; the names
    // keep the pairs apart.
    const auto& [redX, redY, blueX, blueY, greenX, greenY] = primaries;
    zelcore::UTF16StringStream text;
    text << "PQ;RedPrimary=" << redX << "," << redY << ";GreenPrimary=" << greenX << "," << greenY
         << ";BluePrimary=" << blueX << "," << blueY << ";WhitePoint=" << whitePoint[0] << "," << whitePoint[1];
    ReportUsageDetails(GetSuiteProvider(*mStdParms), text.str(), access.path);
}

// Expects a container with at least one segment. Clips that are neither Sony raw nor ARRI leave
// the record untouched.
void Zarquin::WriteSourceSettings(host::FileInformationRecord& record) {
    const auto first = GetFirstVideoFile(), last = mContainer->mSegments.back()->GetVideoFileDescriptor();
    const bool isSonyRaw = static_cast<bool>(first->mSonyRawColor);
    if (!isSonyRaw && !first->GetArriMxfFile()) return;

    const host::MemoryFunctions& memory = *mStdParms->suites->memory;
    void* const oldBlock = record.privateData;
    const std::span old(static_cast<const uint8_t*>(oldBlock), memory.SizeOf(oldBlock));
    if (ReadVersion(old) != host::kSourceSettingsVersion) {
        const host::SourceSettingsRecord settings =
            isSonyRaw ? MakeSonyRawSettings(old, *first, *last) : MakeArriRawSettings(old, *last);
        // Just the header and the used payload are stored, not the whole record, so the block's
        // size tells how much is valid.
        const size_t size = host::kSourceSettingsHeaderSize + settings.payloadSize;
        void* const block = memory.Allocate(size);
        // Thrown before the record is changed, so it still holds its old block.
        if (!block) throw std::bad_alloc();
        std::memcpy(block, &settings, size);
        record.privateData = block;
        // Released after the new block is in the record. The span old points into this memory and
        // must not be read from here on.
        if (!old.empty()) memory.Release(oldBlock);
    }
    // Also set when the block was already current.
    record.sourceSettingsKey.Set(isSonyRaw ? u"KW.QVRA Zarquin.SourceSettings" : u"KW.QVRA ARRIRAW MXF.SourceSettings");
}

} // namespace Zarquin
