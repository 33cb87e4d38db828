/*
 * Tells the host about one video piece of a clip: its codec, the shape of its picture, the frames
 * that can be shown, its name and its timecode. The descriptor found from the partition metadata
 * fills the host's record and the format, and for some codecs the index then corrects or completes
 * them. The first piece sets the importer's own descriptor and later pieces are measured against
 * it, so piece 0 has to come first.
 */
#include "Clips/CanonXFCardFiles.h"
#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Codecs/EssenceDescriptorSelection.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/ReadWatch.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "Module/EssenceDescriptorSupport.h"
#include "Module/StartTimecode.h"
#include "Module/UsageReporting.h"
#include "Module/Zarquin.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"

#include <charconv>
#include <numeric>

namespace Zarquin {
namespace {

/// The default when the key is absent, 0 when its text is no number.
float GetDebugFloat(const zelcore::debug::DebugDatabase& database, const char* key, float defaultValue) {
    const std::string text = database.GetEntry(key, {});
    if (text.empty()) return defaultValue;
    // from_chars leaves the value alone when it fails, so this 0 is what unreadable text gives.
    float value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

/// Reading the whole index of a file so long would keep the user waiting.
bool IsLong(int64_t duration, const MSDK::Pro::Types::Rational& editRate) {
    constexpr float kDefaultHours = 2;
    if (editRate.numerator() == 0) return false;
    // The cast comes first so that the product cannot overflow an integer and the divisions keep
    // their remainders. 216000 frames at 30000/1001 make 2.002 hours and exceed the default of 2,
    // while 180000 frames at 25/1 make exactly 2 and do not.
    const double hours = static_cast<double>(duration) * editRate.denominator() / editRate.numerator() / 3600;
    return hours > GetDebugFloat(zelcore::debug::DebugDatabase::Instance(), "Zarquin.SpeculativeIndexingModeThreshold",
                                 kDefaultHours);
}

/// Where the codec left open whether the picture has alpha, the pixel format tells.
void SettleAlpha(host::VideoInformationRecord& video, VmPixelFormat pixelFormat) {
    using namespace zelmediatypes::PixelAttribute;
    constexpr uint8_t kUnknown = 5, kHasAlpha = 1;
    const uint32_t alpha = zelmediatypes::LookupPropertiesForName(pixelFormat) >> kAlphaShift & kAlphaMask;
    if (alpha == kAlphaNone || alpha == kAlphaUnused || video.alpha != kUnknown) return;
    video.alpha = kHasAlpha;
    video.alphaDetail = 0;
}

/// Square pixels where the file does not tell.
void ReducePixelAspect(host::VideoInformationRecord& video) {
    const uint32_t numerator = video.pixelAspectNum, denominator = video.pixelAspectDen;
    const bool isKnown = numerator != 0 && denominator != 0;
    // The divisor is 0 when both numbers are, so the divisions below are done only for a known
    // aspect. 1440/1080 has the divisor 360 and becomes 4/3.
    const uint32_t divisor = std::gcd(numerator, denominator);
    video.pixelAspectNum = isKnown ? numerator / divisor : 1;
    video.pixelAspectDen = isKnown ? denominator / divisor : 1;
}

void CopyPicture(const EssenceDescriptor& essence, const host::VideoInformationRecord& video, VideoFormatInfo& format) {
    format.mWidth = video.width;
    format.mHeight = video.height;
    format.mPixelAspectNum = video.pixelAspectNum;
    format.mPixelAspectDen = video.pixelAspectDen;
    format.mFieldOrder = video.fieldType;
    format.mFrameRateNum = essence.mEditRate.numerator();
    format.mFrameRateDen = essence.mEditRate.denominator();
    format.mBitRate = essence.mBitRate;
    format.mCodec = essence.mCodec;
    essence.mDecoderParameters.GetValue("DNxHDCompressionID", format.mDNxCompressionID);
    format.mAvcBitstreamType = essence.mAvcBitstreamType;
    format.mAvcBitrateClass = essence.mAvcBitrateClass;
    format.mRawFrameIndex = essence.mRawFrameIndex;
    format.mLongGOP = essence.IsLongGop();
}

/** Makes the index that the pictures need, and answers how many of them it shows of those that the metadata promise.
 *  Only the first piece of a clip has no pictures before it that its first ones could refer to. */
int64_t IndexFrames(MediaFileDescriptor& file, uint32_t bodySID, EssenceDescriptor& essence, bool isFirstPiece) {
    constexpr int64_t kLeadingBFrames = 2;
    try {
        file.BeginGrowingFileMonitoring();
    } catch (const MSDK::Pro::Exceptions::BaseException&) {
        // Without the list of its partitions the file can still be read as far as it goes now.
    }
    int64_t duration = essence.mDuration;
    file.InitializeIndexTable(bodySID, IsLong(duration, essence.mEditRate) || file.IsGrowing(), essence.mCodec);
    const auto index = file.GetIndexTable();
    // Changes the descriptor itself, from which the caller later takes the leading frames for the
    // timecode and the origin for further pieces. An origin that is already set is kept.
    if (isFirstPiece && essence.mTrackOrigin == 0 && index->HasLeadingBFrames()) {
        essence.mTrackOrigin = essence.mLeadingFrames = kLeadingBFrames;
        if (duration != 0) duration -= kLeadingBFrames;
    }
    // The leading frames are left out here as well, so that like is compared with like. With two
    // of them, 100 promised and 60 indexed pictures become 98 and 58, and 58 is returned. When the
    // metadata promise 0 the index decides alone, and when the index is empty the promised number
    // stays.
    const int64_t indexed = index->GetDuration() - essence.mTrackOrigin;
    return indexed > 0 && (duration < 1 || indexed < duration) ? indexed : duration;
}

// The index serves only to find the largest edit unit and is released at once. The codec is taken
// from the format, so CopyPicture must have run before.
void MeasureEditUnits(MediaFileDescriptor& file, uint32_t bodySID, VideoFormatInfo& format) {
    file.InitializeIndexTable(bodySID, true, format.mCodec);
    file.GetIndexTable()->GetMaxEditUnitSize(&format.mVariableEditUnits, &format.mMaxEditUnitSize);
    file.ReleaseIndexTable();
}

} // namespace

int32_t Zarquin::GetVideoSourceInfo(size_t segment, host::FileInformationRecord& record, VideoFormatInfo& format,
                                    WideStringPair& startTimecode) {
    const auto file = mContainer->mSegments[segment]->GetVideoFileDescriptor();
    const bool isFirst = segment == 0;
    if (!file || !file->OpenFile(false)) return host::kCannotOpenFile;
    if (isFirst) record.path.Set(file->mFilePath);
    const auto support = isFirst ? mSupport : std::make_shared<EssenceDescriptorSupport>(mContainer, segment);
    uint32_t bodySID = 0;
    const HSX::ReadWatch reads;
    const auto metadata = file->GetPartitionMetadata();
    const auto oldIndex = file->GetIndexTable();
    // Noted before the indexing, which may fill the table. If frames have turned up by then, the
    // whole method runs again. That call finds them here, so it does not repeat itself in turn.
    const bool hadNoFrames = oldIndex && oldIndex->GetDuration() == 0;
    const auto essence =
        FindEssenceDescriptor(CreateEssenceDescriptorPrototypes(mStdParms), metadata, record.video, bodySID, support);
    // Asked before the missing descriptor, so that a failed read is not reported as an unknown
    // codec.
    if (reads.HasSeenFailure()) return host::kCannotOpenFile;
    if (!essence) return host::kUnknownCodec;

    SettleAlpha(record.video, essence->mPixelFormat);
    ReducePixelAspect(record.video);
    record.hasVideo = 1;
    record.descriptorCode = essence->mHostFileInfoCode;
    // The format is cleared so that nothing of an earlier call stays in it, but mOPKind was put
    // there by the caller and must survive.
    const uint32_t pattern = format.mOPKind;
    format = {};
    format.mOPKind = pattern;
    CopyPicture(*essence, record.video, format);
    record.frameRateNum = format.mFrameRateNum;
    record.frameRateDen = format.mFrameRateDen;

    if (record.dropGrowingStatus) file->ResetMediaFileStatus();
    int64_t duration = essence->mDuration;
    // Long groups are indexed unless they are a proxy, and their duration then comes from
    // IndexFrames. For kAvcIntra with a footer just the edit unit sizes are measured. In the other
    // cases the duration of the metadata stands.
    if (format.mLongGOP && !(essence->mStreamFlags & EssenceDescriptor::kProxy)) {
        duration = IndexFrames(*file, bodySID, *essence, isFirst);
        // The codec looks at the first frame, which the index of a file that had just begun didn't know.
        if (hadNoFrames && file->GetIndexTable()->GetDuration() != 0)
            return GetVideoSourceInfo(segment, record, format, startTimecode);
        // Nothing tells where the pictures lie, and nothing will. Other pieces of a split recording still play.
        const bool isWhole = mContainer->mSegments.size() == 1 && file->HasFooter();
        if (isWhole && file->GetIndexTable()->GetDuration() == 0) return host::kCannotOpenFile;
    } else if (essence->mStreamFlags & EssenceDescriptor::kAvcIntra && file->HasFooter()) {
        MeasureEditUnits(*file, bodySID, format);
    }
    // Covers the reads of the indexing too, and stands before SetEssenceDescriptor so that a first
    // piece with failed reads does not replace the importer's descriptor.
    if (reads.HasSeenFailure()) return host::kCannotOpenFile;
    if (isFirst) SetEssenceDescriptor(essence);
    format.mLeadingFrames = mEssenceDescriptor->mLeadingFrames;
    // The origin of a further piece is told relative to the first one. If the first has origin 2
    // and 2 leading frames, a piece with origin 12 gets 12 + 2 - 2 = 12. If the first has origin 5
    // and no leading frames, a piece with origin 5 gets 0.
    if (!isFirst)
        format.mFurtherOrigin = essence->mTrackOrigin + format.mLeadingFrames - mEssenceDescriptor->mTrackOrigin;
    if (const auto index = file->GetIndexTable(); index && index->IsSpeculativeIndex()) return host::kCannotOpenFile;

    format.mDuration = duration;
    record.videoDuration = duration;
    record.video.isColorManaged = essence->IsColorManaged();

    const auto* preface = MSDK::Pro::Metadata::Structural::findPreface(metadata);
    GetMaterialPackageNameAndUID(preface, format.mClipName, format.mPackageUID);
    // The name of the P2 clip wins over the one from a Canon card path, and both replace the name
    // of the package.
    if (!essence->mP2ClipName.empty())
        format.mClipName = essence->mP2ClipName;
    else if (IsCanonXFCardPath(file->mFilePath))
        format.mClipName = GetCanonXFClipName(file->mFilePath);
    GetStartTimecode(startTimecode, metadata, format.mFrameRateNum, format.mFrameRateDen, essence->mLeadingFrames);

    const host::BasicSuite* basicSuite = GetSuiteProvider(*mStdParms);
    if (!essence->mChromaSubsampling.empty()) ReportUsageKey(basicSuite, essence->mChromaSubsampling, file->mFilePath);
    ReportUsageText(basicSuite, DescribeDecoder(essence->mHardwareVendor, essence->mUseHardwareDecode),
                    file->mFilePath);
    return host::kNoError;
}

// The rate, the ticks per frame and the wrapper description are derived from the descriptor, so
// they have to change together with it. The container gets the same descriptor.
void Zarquin::SetEssenceDescriptor(const std::shared_ptr<EssenceDescriptor>& essence) {
    const int32_t numerator = essence->mEditRate.numerator(), denominator = essence->mEditRate.denominator();
    mEditRate = {numerator, denominator};
    mTicksPerFrame = GetTicksPerFrame(numerator, denominator);
    mWrapperDescription = essence->GetWrapperDescription();
    mEssenceDescriptor = essence;
    mContainer->mEssenceDescriptor.Set(essence);
}

} // namespace Zarquin
