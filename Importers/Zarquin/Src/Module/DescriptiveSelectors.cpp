/*
 * Answers the host's questions about the importer and its clip: file type, analysis text, pixel
 * formats, frame sizes, timecode, colour and the format to decode to. The handlers take what they
 * need from the first video file and from the essence descriptor of the playback state, fill the
 * host's record and return a host code. Several are called with an index, and the code then tells
 * the host whether the list goes on or has ended. Text passes through CopyUTF8, which fits it to
 * the fixed buffers of the records.
 */
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/PixelFormatBitDepth.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "Pakrill/DNx.h"
#include "Quorbit/Quorbit.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

using zelcore::string::UTF16ToUTF8String;

namespace {

/// Copies what fits, up to the start of a character, and ends it with a zero.
void CopyUTF8(std::string_view text, char* buffer, size_t capacity) {
    // The capacity must be at least 1, for the closing zero. With capacity 4, two letters followed
    // by a two-byte character are first cut to 3 bytes; byte 3 lies inside that character, so the
    // length falls to 2 and the two letters remain.
    size_t length = std::min(text.size(), capacity - 1);
    const auto isInsideCharacter = [&](size_t i) { return i < text.size() && (text[i] & 0xC0) == 0x80; };
    while (length > 0 && isInsideCharacter(length)) --length;
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
}

/// A description kind of the host: colours by their codes.
constexpr uint32_t kColorCodes = 3;

/// Log curves of cameras, in the host's own codes.
bool IsHDRTransfer(uint32_t transfer) {
    constexpr uint32_t kTransfers[] = {1000, 1001, 1010, 1020, 1021, 1022};
    return std::ranges::find(kTransfers, transfer) != std::end(kTransfers);
}

// The two tables code the range differently. For the source table it is a flag, 1 for full and 0
// for legal; for the other one 0 means unspecified, 1 full and 2 legal, and just colour-managed
// DNx gets a definite value. The second range is set for the source table alone, to 1 when the
// pixels are not YCbCr.
void DescribeRange(const EssenceDescriptor& essence, Zarquin::ColorTable table, host::ColorSpaceEntry& color) {
    using namespace zelmediatypes::PixelAttribute;
    constexpr uint32_t kUnspecified = 0, kFull = 1, kLegal = 2;
    const uint32_t format = zelmediatypes::LookupPropertiesForName(essence.mPixelFormat);
    const bool isManagedDNx = essence.mCodec == "dnhd"_codec && QB::ColorSpaceUtils::IsDNxColorManaged();
    const bool isFullRange = isManagedDNx ? essence.IsFullRange(false) : !(format & kVideoRange);
    if (table == Zarquin::ColorTable::source) {
        color.range = isFullRange;
        color.secondRange = !(format & kYCbCr);
    } else {
        color.range = !isManagedDNx ? kUnspecified : isFullRange ? kFull : kLegal;
    }
}

// Builds an entry from the essence itself, for clips that bring no list of colour spaces.
host::ColorSpaceEntry DescribeColor(const EssenceDescriptor& essence, Zarquin::ColorTable table) {
    constexpr uint32_t kBT709 = 1;
    host::ColorSpaceEntry color{};
    essence.GetColorDescription(color.primaries, color.transfer, color.matrix);
    color.bitsPerChannel = GetPixelFormatBitDepth(QB::SDKToBEPixelFormat(essence.mPixelFormat));
    DescribeRange(essence, table, color);
    color.isHDR = IsHDRTransfer(color.transfer);
    // A log curve without a stated matrix gets matrix 1, so transfer 1000 with an unspecified
    // matrix is reported with BT.709. A matrix that the essence does state is kept.
    if (color.isHDR && color.matrix == kColorUnspecified) color.matrix = kBT709;
    return color;
}

/// The pixel format in which a DNxHR clip is decoded at a reduced size; 0 for the clip's own.
uint32_t ChooseReducedFormat(int32_t compressionID) {
    if (Pakrill::IsDNxHR_444(compressionID)) return "bgrx"_format;
    return Pakrill::IsDNxHR_HQX(compressionID) ? "uyv7"_format : 0;
}

} // namespace

// There is one format, at index 0; any other index tells the host that the list has ended.
int32_t Zarquin::OnGetIndFormat(int32_t index, host::FormatRecord& record) {
    constexpr uint32_t kFormatFlags = 0xC008;
    if (index != 0) return host::kIndexPastEnd;
    record.fileType = "MXFF"_codec;
    record.flags = kFormatFlags;
    const auto name = zelcore::config::Localizer::Get().Lookup("$$$/Halvorn/Importers/Zarquin/Name=MXF");
    CopyUTF8(UTF16ToUTF8String(name), record.name, sizeof(record.name));
    constexpr char kExtensions[] = "mxf\0"; // and the zero that ends the text ends the list
    // Copies 5 bytes: three letters, the zero written in the literal and the one the compiler
    // adds.
    std::memcpy(record.extensions, kExtensions, sizeof(kExtensions));
    return host::kNoError;
}

int32_t Zarquin::OnGetAnalysis(host::AnalysisRecord& record) {
    zelcore::threads::ScopedLock lock(mMutex, "OnGetAnalysis");
    // Without a description the host's text buffer is left as it was, and this counts as success.
    if (mWrapperDescription.empty()) return host::kNoError;
    const auto caption = zelcore::config::Localizer::Get().Lookup(
        "$$$/Halvorn/Importers/Zarquin/kResAnalysisDetailscaption=^nMXF File details:^n");
    CopyUTF8(UTF16ToUTF8String(caption + mWrapperDescription), record.text, host::kAnalysisTextCapacity);
    return host::kNoError;
}

// Index 0 is the clip's own format, followed by the other decode formats without repeats. An own
// format A with decode formats A, B and B gives the list A, B, so index 2 is past the end. Without
// an essence the record holds the invalid format and the call still succeeds.
int32_t Zarquin::OnGetNativePixelFormat(int32_t index, host::NativeFormatRecord& record) {
    record.pixelFormat = kInvalidPixelFormat;
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    if (!essence) return host::kNoError;

    std::vector<VmPixelFormat> formats = {essence->mPixelFormat};
    for (const DecodeFormat& format : essence->mDecodeFormats)
        if (std::ranges::find(formats, format.pixelFormat) == formats.end()) formats.push_back(format.pixelFormat);
    if (index < 0 || static_cast<size_t>(index) >= formats.size()) return host::kIndexPastEnd;
    record.pixelFormat = formats[index];
    return host::kNoError;
}

// Lists the sizes available in the pixel format that the host names in the record, the clip's full
// size ahead of the reduced ones.
int32_t Zarquin::OnGetFrameSize(host::FrameSizeRecord& record) {
    const auto file = GetFirstVideoFile();
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    if (!file || !essence) return host::kFailed;

    const auto format = file->mVideoFormat.Get();
    std::vector<DecodeFormat> sizes = {
        {static_cast<int32_t>(format->mWidth), static_cast<int32_t>(format->mHeight), essence->mPixelFormat}};
    sizes.insert(sizes.end(), essence->mDecodeFormats.begin(), essence->mDecodeFormats.end());
    const uint32_t wanted = record.pixelFormat;
    std::erase_if(sizes, [&](const DecodeFormat& size) { return size.pixelFormat != wanted; });
    if (record.index >= sizes.size()) return host::kAskForNextSize;
    record.width = sizes[record.index].width;
    record.height = sizes[record.index].height;
    // The last size is reported with kNoError, earlier ones with a request to ask again. With
    // 3840x2160 and 1920x1080 in the same format, index 0 asks for another call and index 1 ends
    // the list.
    return record.index + 1 == sizes.size() ? host::kNoError : host::kAskForNextSize;
}

int32_t Zarquin::OnGetTimeInfo(host::TimeInfoRecord& record) {
    const auto file = GetFirstVideoFile();
    const auto start = file ? file->mWideStringPair.Get() : nullptr;
    // Without a start timecode the record stays untouched, tape name included.
    if (!start || start->mTimecode.empty()) return host::kNoTimecode;

    record.rateNum = start->mTimecodeRateNum;
    record.rateDen = start->mTimecodeRateDen;
    CopyUTF8(UTF16ToUTF8String(start->mTimecode), record.startTimecode, sizeof(record.startTimecode));
    const std::string tapeName = UTF16ToUTF8String(start->mTapeName);
    CopyUTF8(tapeName, record.tapeName, sizeof(record.tapeName));
    CopyUTF8(tapeName, record.alternateTapeName, sizeof(record.alternateTapeName));
    // A zero denominator marks the alternate rate as unset. A rate that the record already carries
    // is kept.
    if (record.alternateRateDen == 0) {
        record.alternateRateNum = record.rateNum;
        record.alternateRateDen = record.rateDen;
    }
    return host::kNoError;
}

int32_t Zarquin::OnGetColorDescription(int32_t index, host::ColorSpaceRecord& record, ColorTable table) {
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    if (!GetFirstVideoFile() || !essence || !essence->IsColorManaged()) return host::kNoColorDescription;

    const auto& known = table == ColorTable::source ? essence->mSourceColorSpaces : essence->mWorkingColorSpaces;
    // An empty list counts as one entry, so index 0 yields a description derived from the essence
    // and index 1 is refused. With three listed spaces, 0 to 2 are valid.
    if (index < 0 || static_cast<size_t>(index) >= std::max<size_t>(known.size(), 1)) return host::kNoColorDescription;
    record.color = known.empty() ? DescribeColor(*essence, table) : known[index];
    record.kind = kColorCodes;
    return host::kNoError;
}

// ProRes is left to its helper, and codecs other than DNx succeed with the record unchanged. DNx
// answers with the clip's own format unless a reduced decode is both asked for and enabled.
int32_t Zarquin::OnSelectDecodeFormat(host::ClipFrameDescriptorRecord& record) {
    constexpr int32_t kHighQuality = 3;
    constexpr uint32_t kFullSizeOnly = 1;
    const auto file = GetFirstVideoFile();
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    if (!file || !essence) return host::kFailed;

    const auto format = file->mVideoFormat.Get();
    const auto width = static_cast<int32_t>(format->mWidth), height = static_cast<int32_t>(format->mHeight);
    if (IsProResCodec(essence->mCodec))
        return ProResPixelFormatHelper::SelectClipFrameDescriptor(essence->mProResFormats, record, width, height);
    if (essence->mCodec != "dnhd"_codec) return host::kNoError;

    record.answerFormat = essence->mPixelFormat;
    // Both dimensions must differ from the clip's. For a 3840x2160 clip, 1920x1080 at quality 2
    // counts as reduced unless the mode demands full size, while 1920x2160 does not.
    const bool isReduced = record.requestedWidth != width && record.requestedHeight != height &&
                           record.quality < kHighQuality && record.mode != kFullSizeOnly;
    if (!isReduced || !zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.DNx.EnableDecimation"))
        return host::kNoError;
    // A zero from ChooseReducedFormat leaves the clip's own format, set above, in place.
    if (const uint32_t reduced = ChooseReducedFormat(static_cast<int32_t>(format->mDNxCompressionID)))
        record.answerFormat = reduced;
    return host::kNoError;
}

} // namespace Zarquin
