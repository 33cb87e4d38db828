/*
 * Keeps one block of a clip's audio as interleaved floats and hands it out channel by channel.
 * TransferFromAudioBuffer serves the part of a request that the block covers; for the rest
 * TransferToAudioBuffer loads another block, out of the host's cache if it is there, else through
 * the read callback and ConvertSamples. The block lies either in a buffer of the host or in
 * mFloatBlock, and GetSampleBuffer hides which. Channel counts and sample width must come first,
 * since SetBufferSize and SetSampleFormat compute from them.
 */
#include "Audio/AudioHandler.h"

#include "Audio/AudioSampleKernels.h"
#include "zelcore/Debug.h"
#include "zelcore/Guid.h"
#include "zelcore/Profiler.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

namespace {

// ReleaseCachedBuffer goes on only while the marker reads kAlive.
constexpr uint32_t kAlive = 0x41754864, kDestroyed = 0;

constexpr uint32_t kAudioPixelFormat = 0x64756140; ///< marks a host buffer that holds no picture

struct FormatRow {
    AudioHandler::SampleFormat format;
    uint32_t bytes;
    // A reference, so the table shares the entry points of AudioSampleKernels.cpp instead of
    // copying them.
    AudioKernels::EntryPoint<AudioKernels::ConvertFunction>& convert;
};

// A format without a row here, such as kUnconverted, is turned into silence by ConvertSamples.
constexpr FormatRow kFormats[] = {
    {AudioHandler::kSigned8, 1, AudioKernels::ConvertS8ToFloat},
    {AudioHandler::kUnsigned8, 1, AudioKernels::ConvertU8ToFloat},
    {AudioHandler::kSigned16, 2, AudioKernels::ConvertS16ToFloat},
    {AudioHandler::kSigned24, 3, AudioKernels::ConvertS24ToFloat},
    {AudioHandler::kSigned32, 4, AudioKernels::ConvertS32ToFloat},
    {AudioHandler::kFloat, 4, AudioKernels::CopyFloat},
    {AudioHandler::kDouble, 8, AudioKernels::ConvertDoubleToFloat},
    {AudioHandler::kSigned16BigEndian, 2, AudioKernels::ConvertS16BEToFloat},
    {AudioHandler::kSigned24BigEndian, 3, AudioKernels::ConvertS24BEToFloat},
    {AudioHandler::kSigned32BigEndian, 4, AudioKernels::ConvertS32BEToFloat},
    {AudioHandler::kFloatBigEndian, 4, AudioKernels::ConvertFloatBEToFloat},
};

/// By number of channels.
constexpr AudioKernels::EntryPoint<AudioKernels::DeinterleaveFunction>* kWholeFrames[] = {nullptr,
                                                                                          &AudioKernels::Deinterleave1,
                                                                                          &AudioKernels::Deinterleave2,
                                                                                          nullptr,
                                                                                          &AudioKernels::Deinterleave4,
                                                                                          nullptr,
                                                                                          &AudioKernels::Deinterleave6,
                                                                                          nullptr,
                                                                                          &AudioKernels::Deinterleave8};
/// Of 1, 2, 4 and 8 channels, for frames of any width.
constexpr AudioKernels::EntryPoint<AudioKernels::DeinterleaveStridedFunction>* kGroups[] = {
    &AudioKernels::Deinterleave1Strided, &AudioKernels::Deinterleave2Strided, &AudioKernels::Deinterleave4Strided,
    &AudioKernels::Deinterleave8Strided};

/// The format of samples of a kind in 1, 2, 3, 4 and 8 bytes.
struct KindRow {
    AudioHandler::SampleKind kind;
    AudioHandler::SampleFormat formats[5];
};

// kNo makes SetSampleFormat keep the format it had, while kOther is accepted as a format that
// cannot be converted.
constexpr auto kNo = AudioHandler::kUnsupported, kOther = AudioHandler::kUnconverted;
// A single byte has no byte order, yet the kinds differ there: kInteger takes it as unsigned,
// kIntegerBigEndian and kIntegerSigned8 as signed.
constexpr KindRow kKinds[] = {
    {AudioHandler::kInteger,
     {AudioHandler::kUnsigned8, AudioHandler::kSigned16, AudioHandler::kSigned24, AudioHandler::kSigned32, kNo}},
    {AudioHandler::kFloatingPoint, {kNo, kNo, kNo, AudioHandler::kFloat, AudioHandler::kDouble}},
    {AudioHandler::kOther, {kOther, kOther, kOther, kOther, kOther}},
    {AudioHandler::kIntegerBigEndian,
     {AudioHandler::kSigned8, AudioHandler::kSigned16BigEndian, AudioHandler::kSigned24BigEndian,
      AudioHandler::kSigned32BigEndian, kNo}},
    {AudioHandler::kFloatingPointBigEndian, {kNo, kNo, kNo, AudioHandler::kFloatBigEndian, kNo}},
    {AudioHandler::kIntegerSigned8,
     {AudioHandler::kSigned8, AudioHandler::kSigned16, AudioHandler::kSigned24, AudioHandler::kSigned32, kNo}},
};

// The place of a width in kSizes is its column in KindRow::formats, so both must keep the same
// order: an integer of 3 bytes is found at 2 and gives kSigned24.
AudioHandler::SampleFormat FindFormat(uint32_t kind, uint32_t bytesPerSample) {
    constexpr uint32_t kSizes[] = {1, 2, 3, 4, 8};
    const auto* size = std::ranges::find(kSizes, bytesPerSample);
    const auto* row = std::ranges::find(kKinds, kind, &KindRow::kind);
    return size == std::end(kSizes) || row == std::end(kKinds) ? kNo : row->formats[size - kSizes];
}

} // namespace

AudioHandler::AudioHandler() : mValidityMarker(kAlive) {}

// The buffer has to go before the marker changes, or ReleaseCachedBuffer would abort.
AudioHandler::~AudioHandler() {
    ReleaseCachedBuffer();
    mValidityMarker = kDestroyed;
}

// ---- Set-up

void AudioHandler::SetChannelCounts(uint32_t source, uint32_t destination) {
    // Drops an earlier mapping: until a mask or a selection sets a new one, channels go across by
    // number.
    mSourceChannels = source;
    mDestinationChannels = destination;
    mChannelMap.assign(destination, -1);
    mMappingActive = false;
}

void AudioHandler::SetBufferSize(int32_t bytes) {
    // Many clips are described and few are heard: the memory comes with the first read.
    ReleaseBlock();
    mRawBlockSize = std::max(bytes, 0);
    // Only whole frames count: 10,000 bytes of stereo in 3-byte samples make 10,000 / 6 = 1666
    // frames, or 3332 samples. Without channels or a sample width the block has no frames.
    const uint64_t frameSize = uint64_t{mSourceChannels} * mBytesPerSample;
    mFramesHeld = frameSize ? static_cast<uint32_t>(mRawBlockSize / frameSize) : 0;
    mSamplesPerBlock = mFramesHeld * mSourceChannels;
    mBlockStart = kNoBlock;
    mRunningPosition = -1;
}

// The result tells what was found, even if it is kUnsupported and the former format stays.
uint32_t AudioHandler::SetSampleFormat(uint32_t kind) {
    const SampleFormat format = FindFormat(kind, mBytesPerSample);
    if (format != kUnsupported) mSampleFormat = format;
    return format;
}

// `clipIdentifier` needs as many readable bytes as mClipIdentifier has, as no terminator is looked
// for. The suites are kept as pointers and must stay usable until the handler is destroyed.
void AudioHandler::SetCacheContext(const host::QPixSuite* qpix, const host::QPixCreator2Suite* creator,
                                   const host::QPixCacheSuite* cache, const char* clipIdentifier, int32_t stream) {
    mQPixSuite = qpix;
    mCreatorSuite = creator;
    mCacheSuite = cache;
    std::memcpy(mClipIdentifier, clipIdentifier, sizeof(mClipIdentifier));
    mStream = stream;
    mCachingEnabled = true;
}

// Returns the first channel that does not take the source channel of its own number, or the number
// of channels if there is none. Set bits take the source channels in turn: with 3 source and 4
// destination channels, mask 11 (binary 1011) maps to 0, 1, -1, 2 and returns 2.
uint64_t AudioHandler::SetChannelMask(int32_t mask) {
    constexpr size_t kMaskedChannels = 6;
    const size_t count = mChannelMap.size();
    if (mask == 0) {
        for (size_t i = 0; i < count; ++i) mChannelMap[i] = static_cast<int32_t>(i);
        return count;
    }
    std::ranges::fill(mChannelMap, -1);
    // Channels beyond the low six bits, or for which no source is left, keep -1 and become silent.
    for (uint32_t i = 0, next = 0; i < std::min(count, kMaskedChannels) && next < mSourceChannels; ++i)
        if (mask >> i & 1) mChannelMap[i] = static_cast<int32_t>(next++);
    for (size_t i = 0; i < count; ++i) {
        if (mChannelMap[i] == static_cast<int32_t>(i)) continue;
        mMappingActive = true;
        return i;
    }
    return count;
}

// Overrides the destination count of SetChannelCounts. A channel that the source does not have
// gives silence when the block is copied.
void AudioHandler::SelectMonoChannel(uint32_t source) {
    mDestinationChannels = 1;
    mChannelMap = {static_cast<int32_t>(source)};
    mMappingActive = true;
}

void AudioHandler::SelectChannelPair(uint32_t first) {
    mDestinationChannels = 2;
    mChannelMap = {static_cast<int32_t>(first), static_cast<int32_t>(first + 1)};
    mMappingActive = true;
}

// ---- Reading

bool AudioHandler::GetReadPosition(int64_t requested, int64_t& start) {
    // The result is true just for a continuous read from 0, which starts the run over. Other
    // continuous reads ignore `requested`, and a negative request means the running position in
    // either mode.
    const bool isContinuous = mReadMode & kReadContinuously;
    if (isContinuous && requested == 0) {
        start = mRunningPosition = 0;
        return true;
    }
    start = isContinuous || requested < 0 ? mRunningPosition : requested;
    return false;
}

// True when the request reaches the end, even if it fits exactly: of 1000 frames, 100 from 900
// stay 100 and give true, 300 from 900 shrink to 100, and a request from 1200 becomes 0.
bool AudioHandler::ClampToDuration(uint32_t& count, int64_t start) const {
    const int64_t available = mDuration - start;
    if (count < available) return false;
    count = static_cast<uint32_t>(std::max<int64_t>(available, 0));
    return true;
}

// Moves `start`, `count` and `offset` past what it copied, so that they describe the rest of the
// request. With 512 frames held from 1000, a request for 100 from 1500 gets 12 and leaves 88 from
// 1512. If `start` lies outside the block, nothing changes.
void AudioHandler::TransferFromAudioBuffer(float* const* channels, int64_t& start, uint32_t& count, uint32_t& offset) {
    ZEL_PROFILE("AudioHandler::TransferFromAudioBuffer", 1);
    if (!mBlockValid || start < mBlockStart || start - mBlockStart >= mFramesHeld) return;
    const auto skipped = static_cast<uint32_t>(start - mBlockStart);
    const uint32_t frames = std::min(count, mFramesHeld - skipped);
    const float* block = GetSampleBuffer(true);
    if (!block) {
        // Without the pixels the block is of no use and has to be loaded again.
        mBlockValid = false;
        return;
    }
    const float* source = block + uint64_t{skipped} * mSourceChannels;
    if (mMappingActive)
        CopyMappedChannels(channels, source, frames, offset);
    else
        CopyAllChannels(channels, source, frames, offset);
    start += frames;
    count -= frames;
    offset += frames;
    // Either the request has all it wants, or the block has no more for it.
    if (mBlockLeavesNoTrace) mBlockValid = false;
}

void AudioHandler::CopyMappedChannels(float* const* channels, const float* source, uint32_t frames,
                                      uint32_t offset) const {
    // The stride is in bytes, 24 for six channels, while `source` moves in floats.
    const uint32_t stride = mSourceChannels * sizeof(float);
    for (uint32_t channel = 0; channel < mDestinationChannels; ++channel) {
        const int32_t from = mChannelMap[channel];
        if (from >= 0 && from < static_cast<int64_t>(mSourceChannels))
            AudioKernels::Deinterleave1Strided(channels + channel, source + from, frames, stride, offset);
        else
            std::fill_n(channels[channel] + offset, frames, 0.f);
    }
}

void AudioHandler::CopyAllChannels(float* const* channels, const float* source, uint32_t frames,
                                   uint32_t offset) const {
    // Destination channels that the source lacks are silenced; source channels beyond the
    // destination are passed over.
    const uint32_t common = std::min(mSourceChannels, mDestinationChannels);
    for (uint32_t channel = common; channel < mDestinationChannels; ++channel)
        std::fill_n(channels[channel] + offset, frames, 0.f);

    // These kernels take no stride, so they fit only when no source channel is left out.
    if (common == mSourceChannels && common < std::size(kWholeFrames) && kWholeFrames[common]) {
        (*kWholeFrames[common])(channels, source, frames, offset);
        return;
    }
    const uint32_t stride = mSourceChannels * sizeof(float);
    for (uint32_t channel = 0; channel < common;) {
        // Takes the largest group that fits, at most 8 channels: for seven, bit_width gives 3, 2
        // and 1, and they go as 4, 2 and 1.
        const size_t group = std::min<size_t>(std::bit_width(common - channel), std::size(kGroups)) - 1;
        (*kGroups[group])(channels + channel, source + channel, frames, stride, offset);
        channel += 1u << group;
    }
}

// Returns 0 with a valid block, kBusy during another refill, kEndOfStream if nothing was read, or
// else the error of the callback.
int32_t AudioHandler::TransferToAudioBuffer(int64_t start, void* context) {
    ZEL_PROFILE("AudioHandler::TransferToAudioBuffer", 1);
    // The callback is given this handler; a refill started from there would overwrite the block
    // that is being filled.
    if (mRefilling) return kBusy;
    mBlockStart = start;
    // Apart from a cache hit, the early returns below leave it so, and a failed refill is never
    // copied out.
    mBlockValid = false;
    if (FetchBlockFromCache(start)) return 0;
    PrepareBlockBuffer();

    // Lowers the flag on each way out, also when the callback throws; otherwise later refills
    // would all be refused.
    struct Refill {
        explicit Refill(bool& flag) : mFlag(flag) { mFlag = true; }
        ~Refill() { mFlag = false; }
        bool& mFlag;
    };
    const uint32_t wanted = GetFramesPerBlock();
    uint32_t read = 0;
    mRawBlock.resize(mRawBlockSize);
    {
        const Refill refill(mRefilling);
        const int32_t result = mReadCallback(context, *this, start, wanted, mRawBlock.data(), read);
        // kLeavesNoTrace counts as success, but its block serves one request and stays out of the
        // cache.
        mBlockLeavesNoTrace = result == kLeavesNoTrace;
        if (result != 0 && !mBlockLeavesNoTrace) return result;
    }
    // A callback that reports more frames than it was asked for must not drive the conversion past
    // the block.
    mFramesHeld = std::min(read, wanted);
    if (mFramesHeld == 0) return kEndOfStream;

    float* block = GetSampleBuffer(false);
    // GetSampleBuffer has just turned caching off, so PrepareBlockBuffer now settles on
    // mFloatBlock. The raw samples are still there and need no second read.
    if (!block) {
        PrepareBlockBuffer();
        block = mFloatBlock.data();
    }
    ConvertSamples(block, mFramesHeld * mSourceChannels);
    mBlockValid = true;
    StoreBlockInCache(start);
    return 0;
}

void AudioHandler::ReleaseBlock() {
    ReleaseCachedBuffer();
    // ReleaseCachedBuffer has emptied it, so its memory can be given back.
    mFloatBlock.shrink_to_fit();
    mRawBlock.clear();
    mRawBlock.shrink_to_fit();
    mBlockValid = false;
}

void AudioHandler::ConvertSamples(float* destination, uint32_t count) const {
    const auto* row = std::ranges::find(kFormats, mSampleFormat, &FormatRow::format);
    // A kernel would misread mRawBlock if its width were not mBytesPerSample, so silence takes its
    // place.
    if (row == std::end(kFormats) || row->bytes != mBytesPerSample)
        std::fill_n(destination, count, 0.f);
    else
        row->convert(destination, mRawBlock.data(), count);
}

// The capacity of a block, whereas mFramesHeld may be lower at the end of a clip.
uint32_t AudioHandler::GetFramesPerBlock() const { return mSourceChannels ? mSamplesPerBlock / mSourceChannels : 0; }

// ---- The host's cache

bool AudioHandler::IsCacheUsable() const {
    // With more destination than source channels, blocks stay in mFloatBlock.
    return mCachingEnabled && mQPixSuite && mCreatorSuite && mCacheSuite && mDestinationChannels <= mSourceChannels;
}

// The channel mapping is not part of the key, because blocks hold the source's channels before
// they are mapped. The block size is, since blocks of two sizes can begin at the same frame.
std::string AudioHandler::MakeCacheKey(int64_t blockStart) const {
    using namespace zelcore::utility;
    constexpr std::string_view kPurpose = "AudioHandler Cached Normalized AudioBuffer";
    HashValueMixerState state;
    UpdateHashState(state, kPurpose.data(), kPurpose.size());
    UpdateHashState(state, &blockStart, sizeof(blockStart));
    UpdateHashState(state, &mSamplesPerBlock, sizeof(mSamplesPerBlock));
    UpdateHashState(state, mClipIdentifier, sizeof(mClipIdentifier));
    UpdateHashState(state, &mStream, sizeof(mStream));
    return GetHashResult(state).AsUTF8String();
}

void AudioHandler::ReleaseCachedBuffer() {
    if (mValidityMarker != kAlive) {
        zelcore::debug::ReportFailedCondition("AudioHandler", __LINE__, "AudioHandler::ReleaseCachedBuffer",
                                              "mValidityMarker == kAlive", "used after its destruction");
        std::abort();
    }
    if (mHostBuffer && mQPixSuite) mQPixSuite->Dispose(mHostBuffer);
    mHostBuffer = nullptr;
    mFloatBlock.clear();
}

// When the host gives no pixels, caching stays off until SetCacheContext is called again.
float* AudioHandler::GetSampleBuffer(bool readOnly) {
    if (!mHostBuffer) return mFloatBlock.data();
    void* pixels = nullptr;
    const int32_t access = readOnly ? host::kReadOnly : host::kReadWrite;
    if (mQPixSuite->GetPixels(mHostBuffer, access, &pixels) == 0 && pixels) return static_cast<float*>(pixels);
    mCachingEnabled = false;
    return nullptr;
}

// Makes room for a full block, however little the read will bring. If the host refuses a buffer,
// mFloatBlock serves and the block is just not cached.
void AudioHandler::PrepareBlockBuffer() {
    ReleaseCachedBuffer();
    const uint64_t bytes = uint64_t{mSamplesPerBlock} * sizeof(float);
    if (IsCacheUsable() &&
        mCreatorSuite->NewCustomFrame(&mHostBuffer, host::kReadWrite, kAudioPixelFormat, 1, 1, 1, 1, bytes) != 0)
        mHostBuffer = nullptr;
    if (!mHostBuffer) mFloatBlock.resize(mSamplesPerBlock);
}

// Short blocks are kept out, because FetchBlockFromCache has no length to go by and takes what it
// finds as full.
bool AudioHandler::StoreBlockInCache(int64_t blockStart) {
    const bool isToKeep = mBlockValid && !mBlockLeavesNoTrace && mFramesHeld == GetFramesPerBlock();
    if (!IsCacheUsable() || !mHostBuffer || !isToKeep) return false;
    return mCacheSuite->AddByKey(MakeCacheKey(blockStart).c_str(), mHostBuffer) == 0;
}

bool AudioHandler::FetchBlockFromCache(int64_t blockStart) {
    if (!IsCacheUsable()) return false;
    // The old block is gone even if the search fails, so a miss must be followed by
    // PrepareBlockBuffer.
    ReleaseCachedBuffer();
    if (mCacheSuite->FindByKey(MakeCacheKey(blockStart).c_str(), &mHostBuffer) != 0) mHostBuffer = nullptr;
    if (!mHostBuffer) return false;
    mBlockStart = blockStart;
    mFramesHeld = GetFramesPerBlock();
    mBlockValid = true;
    // Left set by an earlier block, it would make TransferFromAudioBuffer drop this one after its
    // first use.
    mBlockLeavesNoTrace = false;
    return true;
}
