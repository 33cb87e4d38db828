/*
 * Reads ARRIRAW pictures and their metadata from an MXF file through the camera maker's library,
 * which gets its bytes from ArriRawReadCallback and so from mClipFile. Open checks the file;
 * Initialize also reads the duration that limits frame requests. The file may be closed between
 * reads: ReopenFile brings it back and reads the clip anew if its stamp has changed. mMutex guards
 * this state and has to be recursive, since methods that hold it call others that take it.
 */
#include "CameraRaw/ArriMxfClipReader.h"

#include "ArriMxf/ArriMxf.h"
#include "CameraRaw/ArriRawClipMetadata.h"
#include "CameraRaw/ArriRawColorSpaces.h"
#include "CameraRaw/MetaPath.h"
#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "zelcore/Strings.h"
#include "zelcore/Trace.h"

#include <stdexcept>
#include <utility>

namespace ArriRaw::DataIO {

using namespace ArriImageSdk;
using namespace Metadata::Structural;
using zelcore::threads::ScopedLock;
namespace Names = Metadata::Structural::Properties;

namespace {

/// More than any camera writes. Damaged files name any length.
constexpr uint64_t kLargestFrame = 64 << 20, kLargestMetadata = 4 << 20;

bool IsKnown(arrimxf_variant_t variant) {
    return variant == ARRIMXF_VARIANT_FRAME_HEADER || variant == ARRIMXF_VARIANT_SMPTE;
}

// Anything but Rec. 709 and AWG4, a missing entry included, is taken as LogC3.
uint32_t ChooseColorSpace(const Metadata::MetaElement& clip) {
    const Metadata::MetaElement* colors = clip.subElement(Elements::colorSpace());
    const std::optional<std::string> primaries =
        colors ? colors->get<std::string>(Names::colorPrimaries()) : std::nullopt;
    if (primaries == ColorPrimaries::rec709()) return kRec709ColorSpace;
    return primaries == ColorPrimaries::awg4() ? kLogC4ColorSpace : kLogC3ColorSpace;
}

} // namespace

// Throws if the file cannot be opened. The library comes in later, with Open or Initialize.
ArriMxfClipReader::ArriMxfClipReader(std::u16string path)
    : mPath(std::move(path)),
      mStamp(HSX::FileStamp::Read(mPath)),
      mClipFile(ArriClipFile::make(HSX::ToSystemPath(mPath), false)) {}

bool ArriMxfClipReader::Open() {
    ScopedLock lock(mMutex, "ArriMxfClipReader::Open");
    mFile.Set(ReopenFile() ? OpenWithLibrary() : nullptr);
    return static_cast<bool>(mFile);
}

std::shared_ptr<arrimxf_file_t> ArriMxfClipReader::OpenWithLibrary() {
    // The library keeps `this` for its callbacks, so the reader must not move or go away while the
    // handle is in use.
    const arrimxf_callbacks_t callbacks{ArriRawReadCallback, {}, this, nullptr};
    int32_t result = ARRIMXF_OK;
    // Owned from the start, so the early returns below close the handle.
    std::shared_ptr<arrimxf_file_t> file(arrimxf_open(&callbacks, 0, &result), arrimxf_close);
    // The outcome of the recovery replaces the first result and is judged like a normal opening.
    if (arrimxf_recovery_t report{}; result == ARRIMXF_NEEDS_RECOVERY)
        result = arrimxf_attempt_recovery(file.get(), &report);
    if (result != ARRIMXF_OK) {
        ZEL_TRACE("Zarquin", 6,
                  "Error code " << result << " while opening mxf file " << zelcore::string::UTF16ToUTF8String(mPath));
        return nullptr;
    }
    arrimxf_video_t video{};
    arrimxf_audio_t audio{};
    if (arrimxf_get_essence_types(file.get(), &video, &audio) != ARRIMXF_OK) return nullptr;
    if (video != ARRIMXF_VIDEO_RAW && video != ARRIMXF_VIDEO_HDE) return nullptr;
    // Decides in ChooseBlockSize whether blocks get room to spare.
    mIsHde = video == ARRIMXF_VIDEO_HDE;
    return file;
}

bool ArriMxfClipReader::Initialize() {
    ScopedLock lock(mMutex, "ArriMxfClipReader::Initialize");
    if (ReopenFile() && ReadClip()) return true;
    mFile.Set({});
    return false;
}

// Missing metadata is no failure here, since GetClipMetadata tries again to build it.
bool ArriMxfClipReader::ReadClip() {
    auto file = OpenWithLibrary();
    if (!file || arrimxf_get_duration(file.get(), &mDuration) != ARRIMXF_OK) return false;
    mFile.Set(std::move(file)); // requests that look for it meanwhile have the old one
    mClipMetadata = nullptr;
    BuildClipMetadata();
    return true;
}

// Only the file is closed. The library's handle, the metadata and the settings stay, and the next
// read opens the file again.
void ArriMxfClipReader::CloseFile() {
    ScopedLock lock(mMutex, "ArriMxfClipReader::CloseFile");
    mClipFile->Close();
}

bool ArriMxfClipReader::ReopenFile() {
    if (mClipFile->IsOpen()) return true;
    // Taken before the file is opened: if the file is replaced in between, the stamps differ at
    // the next reopening and the clip is read again.
    const HSX::FileStamp stamp = HSX::FileStamp::Read(mPath);
    try {
        mClipFile = ArriClipFile::make(HSX::ToSystemPath(mPath), false);
    } catch (const std::runtime_error&) {
        return false;
    }
    // With an equal stamp the library's handle goes on working, as its callback reaches the new
    // mClipFile through the reader. The stamp is stored before ReadClip because calls nested there
    // can come back here after a failed read has closed the file; they find it equal and do not
    // start over.
    if (std::exchange(mStamp, stamp) == stamp || !mFile) return true;
    const HSX::ReadWatch reads;
    const bool isClip = ReadClip();
    // A changed file gets its own defaults in place of the former settings.
    if (isClip) LoadDefaultDevelopmentSettings();
    if (isClip && !reads.HasSeenFailure()) return true;
    mStamp = {}; // the next read tries again
    // Left open, the file would make the next ReopenFile return true at once, without reading the
    // clip.
    mClipFile->Close();
    return false;
}

uint64_t ArriMxfClipReader::GetFileSize() const {
    ScopedLock lock(mMutex, "ArriMxfClipReader::GetFileSize");
    return static_cast<uint64_t>(mClipFile->Size());
}

// Returns the number of bytes read, fewer at the end of the file, or -1. It does not reopen the
// file; methods that call the library do so beforehand.
int64_t ArriMxfClipReader::ArriRawReadCallback(const arrimxf_buffer_t* buffer, uint64_t offsetInBuffer,
                                               const arrimxf_position_t* position, uint64_t count, void* user) {
    if (!buffer || !position || !user) return -1;
    auto& reader = *static_cast<ArriMxfClipReader*>(user);
    ScopedLock lock(reader.mMutex, "MediaFileDescriptor::ArriRawReadCallback");
    if (!reader.mClipFile->Seek(position->offset, position->fromEnd != 0)) return -1;
    return reader.mClipFile->Read(buffer->data + offsetInBuffer, count);
}

// A short read counts as failure. Callers hold the lock.
bool ArriMxfClipReader::ReadAt(uint64_t offset, void* bytes, uint64_t size) {
    return mClipFile->Seek(static_cast<int64_t>(offset)) && mClipFile->Read(bytes, size) == static_cast<int64_t>(size);
}

// ---- Metadata

void ArriMxfClipReader::BuildClipMetadata() {
    // mClipMetadata is set only at the very end, so a failure on the way leaves it as it was.
    const HSX::ReadWatch reads;
    arrimxf_variant_t ofClip{}, ofFrames{};
    arrimxf_picture_descriptor_t picture;
    if (!mFile || arrimxf_metadata_variants_get(mFile.Get().get(), &ofClip, &ofFrames) != ARRIMXF_OK ||
        !IsKnown(ofClip) || !IsKnown(ofFrames) ||
        arrimxf_picture_essence_descriptor_get(mFile.Get().get(), &picture) != ARRIMXF_OK)
        return;
    Metadata::MetaElementPtr track = makeArriRawPictureTrackDescriptor(picture);
    if (!track) return;

    // The values of the first frame stand for the whole clip.
    const arrimxf_dyn_metadata_t first = ReadArriRawDynamicMetadata(0);
    const MetaPath element = FindElementConstraint(track);
    SetProperty(element, Names::exposureIndex(), first.exposureIndex);
    SetProperty(element, Names::colorTemperature(), first.colorTemperature);
    SetProperty(element, Names::ndFilterIndex(), first.ndFilterIndex);
    SetProperty(element, Names::tint(), first.tint);
    // ReadArriRawDynamicMetadata does not report failure in its result, so the watch keeps values
    // that come from a failed read out of mClipMetadata.
    if (!reads.HasSeenFailure()) mClipMetadata = std::move(track);
}

// Hands out a copy, so callers can change theirs without touching the reader's. Null if the
// metadata cannot be built.
Metadata::MetaElementPtr ArriMxfClipReader::GetClipMetadata() {
    ScopedLock lock(mMutex, "ArriMxfClipReader::GetClipMetadata");
    ReopenFile();
    if (!mClipMetadata) BuildClipMetadata();
    return mClipMetadata ? mClipMetadata->clone() : nullptr;
}

// If the metadata cannot be located or read, all values are zero and just a trace tells why.
arrimxf_dyn_metadata_t ArriMxfClipReader::ReadArriRawDynamicMetadata(uint64_t frame) {
    ScopedLock lock(mMutex, "MediaFileDescriptor::ReadArriRawDynamicMetadata");
    arrimxf_dyn_metadata_t metadata{};
    ReopenFile();
    uint64_t offset = 0, size = 0;
    const int32_t result =
        mFile ? arrimxf_get_cp_metadata_offset(mFile.Get().get(), frame, &offset, &size) : ARRIMXF_NOT_FOUND;
    if (result != ARRIMXF_OK) {
        ZEL_TRACE("Zarquin", 6, "arrimxf_get_cp_offset failed with " << result);
        return metadata;
    }
    // A size over the limit gives an empty buffer, which the next check sees as a mismatch, so a
    // damaged length allocates nothing.
    std::vector<uint8_t> bytes(size <= kLargestMetadata ? size : 0);
    if (bytes.size() != size || !ReadAt(offset, bytes.data(), size))
        ZEL_TRACE("Zarquin", 6, "Error while reading arri dynamic metadata");
    else if (arrimxf_dyn_metadata(mFile.Get().get(), bytes.data(), size, &metadata) != ARRIMXF_OK)
        ZEL_TRACE("Zarquin", 7, "arrimxf_dyn_metadata failed in fetching dynamicmetadata");
    return metadata;
}

// ---- Frames

bool ArriMxfClipReader::ArriRawReadSample(uint64_t frame, const AllocatorPtr& allocator, BlockPtr& block,
                                          Transform::SamplePtr& sample, bool makeSample) {
    // Keeps an earlier frame from passing for this one. After a failed read `block` may hold an
    // unfinished frame, so the return value decides.
    block.reset();
    sample.reset();
    ScopedLock lock(mMutex, "ArriMxfClipReader::ArriRawReadSample");
    // ReopenFile comes first, because it can replace both mFile and the duration that `frame` is
    // checked against.
    if (!ReopenFile() || !mFile || frame >= mDuration || !allocator) return false;
    const HSX::ReadWatch reads;
    Metadata::MetaElementPtr capture = makeArriRawFrameCaptureSet(ReadArriRawDynamicMetadata(frame), mSampleDuration);
    // The watch also covers the metadata read above, which has no error result of its own.
    if (!ReadPicture(frame, *allocator, block) || reads.HasSeenFailure()) return false;
    // When a sample is made the block is handed over to it, so callers who want the bare block
    // pass false.
    return !makeSample || Transform::makeSample(frame, mSampleDuration, std::move(capture), std::move(block), sample);
}

bool ArriMxfClipReader::ReadPicture(uint64_t frame, Platform::IMemoryAllocator& allocator, BlockPtr& block) {
    uint64_t offset = 0, size = 0;
    // An empty frame or one over 64 MiB is refused before memory is asked for.
    if (arrimxf_get_video_frame_span(mFile.Get().get(), frame, &offset, &size) != ARRIMXF_OK || size == 0 ||
        size > kLargestFrame) {
        ZEL_TRACE("Zarquin", 7, "Error getting mxf frame");
        return false;
    }
    allocator.allocate(ChooseBlockSize(size), block);
    // The block may be larger than the frame, so `size`, not the block's own size, says how much
    // to read.
    return block && ReadAt(offset, block->data(), size);
}

uint64_t ArriMxfClipReader::ChooseBlockSize(uint64_t frameSize) {
    if (!mIsHde) return frameSize;
    // HDE frames vary in size: a block that fitted one should fit the next.
    constexpr uint64_t kStep = 1 << 20;
    // Adds a quarter and rounds up to whole MiB: a frame of 10,000,000 bytes becomes 12,500,000
    // and then 12 MiB, or 12,582,912. The size never shrinks, so later frames up to it ask for
    // equal blocks.
    if (frameSize > mHdeBufferSize) mHdeBufferSize = (frameSize + frameSize / 4 + kStep - 1) / kStep * kStep;
    return mHdeBufferSize;
}

bool ArriMxfClipReader::ReadSample(uint64_t frame, const AllocatorPtr& allocator, Transform::SamplePtr& sample) {
    BlockPtr block;
    return ArriRawReadSample(frame, allocator, block, sample, true);
}

bool ArriMxfClipReader::ReadFrameBuffer(uint64_t frame, const AllocatorPtr& allocator, BlockPtr& block) {
    Transform::SamplePtr sample;
    return ArriRawReadSample(frame, allocator, block, sample, false);
}

int ArriMxfClipReader::GetSampleDurationNumerator() const {
    ScopedLock lock(mMutex, "ArriMxfClipReader::GetSampleDuration");
    return static_cast<int>(mSampleDuration.numerator());
}

int ArriMxfClipReader::GetSampleDurationDenominator() const {
    ScopedLock lock(mMutex, "ArriMxfClipReader::GetSampleDuration");
    return static_cast<int>(mSampleDuration.denominator());
}

// ---- Settings

std::optional<Metadata::Reflect::MetaDescriptor::NumericRange> ArriMxfClipReader::ReadExposureIndexRange() {
    namespace Decoder = Transform::ArriRawDecoder;
    // A copy, which the factory can take over without emptying mClipMetadata.
    Metadata::MetaElementPtr clip = GetClipMetadata();
    if (!clip) return std::nullopt;
    const Transform::FactoryPtr factory = Decoder::makeFactory();
    // Absent metadata gives an empty result, but metadata that the decoder rejects, or a missing
    // range further down, throws.
    if (const Result result = factory->setMetadata(std::move(clip)); !result) throw Error(result.msg());
    const MetaPath parameters = FindElementConstraint(
        Metadata::makeMetaElement(Decoder::Elements::arriRawDecoderParameters()), factory->parameterDescriptor());
    const auto& constraint =
        *FindSubElementConstraint(parameters, Decoder::Properties::exposureIndexOverride()).mConstraint;
    if (!constraint.numericRange)
        throw Error("Meta descriptor for tag '" + std::string(constraint.tag) +
                    "' does not have 'NumericRange' constraint.");
    return constraint.numericRange;
}

bool ArriMxfClipReader::LoadDefaultDevelopmentSettings() {
    ScopedLock lock(mMutex, "ArriMxfClipReader::LoadDefaultDevelopmentSettings");
    // A range implies that mClipMetadata exists, which the lines below rely on; the lock keeps it
    // in place. Without a range the former settings stay.
    const auto range = ReadExposureIndexRange();
    if (!range) return false;
    mSettings = {};
    mSettings.mRecordVersion = Zarquin::kArriRawSettingsVersion;
    mSettings.mColorSpace = ChooseColorSpace(*mClipMetadata);
    // Here and below, a value that the clip does not name becomes 0.
    mSettings.mExposureIndex = mClipMetadata->get<uint32_t>(Names::exposureIndex()).value_or(0);
    mSettings.mTint = mClipMetadata->get<float>(Names::tint()).value_or(0);
    mSettings.mWhiteBalance = mClipMetadata->get<uint32_t>(Names::colorTemperature()).value_or(0);
    mSettings.mExposureIndexMin = range->lower;
    mSettings.mExposureIndexMax = range->upper;
    mSettings.mRec709Only = mSettings.mColorSpace == kRec709ColorSpace;
    return true;
}

Zarquin::ArriRawSourceSettings ArriMxfClipReader::GetDevelopmentSettings() const {
    ScopedLock lock(mMutex, "ArriMxfClipReader::GetDevelopmentSettings");
    return mSettings;
}

} // namespace ArriRaw::DataIO
