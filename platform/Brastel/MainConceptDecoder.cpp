/*
 * Decodes the pictures of one compressed group after the other into planes of the caller, on
 * decoder streams that a pool shares out. FlushCache cuts the buffer into pictures,
 * ProcessSequenceHeader opens the decoder, QueueNextPicture decodes one picture in stored order
 * and TransferCurrentPicture writes it out. Between its groups a decoder can lend its stream to
 * the pool, where another one may borrow it for good. After Lend, mStream is null, so TakeBack has
 * to succeed before any call that decodes. The pool's list is guarded by one mutex, and streams
 * end outside of it.
 */
#include "Brastel/MainConceptDecoder.h"

#include "Brastel/GOPStream.h"
#include "Pakrill/FrameDecoder.h"
#include "Pakrill/PictureWriter.h"
#include "Pakrill/StartCodes.h"
#include "Sorvane/ChannelFormat.h"
#include "Sorvane/SvPixelFormat.h"
#include "zelcore/Debug.h"

#include <algorithm>
#include <iterator>

namespace {

/// Reads the first picture header of an MPEG-2 unit and whether a group header stands before it.
void ReadMPEG2Headers(std::span<const uint8_t> unit, int32_t& temporalReference, int32_t& startsGroup) {
    constexpr uint8_t kGroup = 0xb8, kPicture = 0x00;
    // Two bytes behind the kind must be readable. Without such a picture header, temporalReference
    // keeps what the caller put there.
    for (size_t at = Pakrill::FindNextUnit(unit, 0); at + 2 < unit.size(); at = Pakrill::FindNextUnit(unit, at)) {
        if (unit[at] == kGroup) startsGroup = 1;
        if (unit[at] != kPicture) continue;
        // Ten bits: the whole first byte and the top two of the second. 0x01 0x40 gives 1 << 2 | 1
        // = 5.
        temporalReference = unit[at + 1] << 2 | unit[at + 2] >> 6;
        return;
    }
}

} // namespace

std::shared_ptr<bufstream> DecoderPool::BorrowInstance(int32_t key) {
    const std::lock_guard lock(mMutex);
    const auto free =
        std::ranges::find_if(mInstances, [key](const Instance& each) { return each.key == key && each.IsFree(); });
    if (free == mInstances.end()) return nullptr;
    // The contents move to a new object, so weak pointers of whoever lent the old one expire, and
    // its TakeBack fails instead of sharing a decoder in use.
    return free->stream = std::make_shared<bufstream>(std::move(*free->stream)); // see TakeBack
}

void DecoderPool::AddInstance(std::shared_ptr<bufstream> stream, int32_t key) {
    const std::lock_guard lock(mMutex);
    // A stream under a quiet key belongs to its user alone. GiveBack won't find it later and hands
    // it straight back.
    if (!mQuietKeys.contains(key)) mInstances.push_back({key, std::move(stream)});
}

void DecoderPool::Purge(int32_t key) {
    std::vector<Instance> purged; // ends outside the lock: its threads have to stop first
    const std::lock_guard lock(mMutex);
    // Stable, because GiveBack relies on the order of those that stay.
    const auto others = std::stable_partition(mInstances.begin(), mInstances.end(),
                                              [key](const Instance& each) { return each.key != key; });
    purged.assign(std::move_iterator(others), std::move_iterator(mInstances.end()));
    mInstances.erase(others, mInstances.end());
}

void DecoderPool::Quiet(int32_t key) {
    {
        // The key goes in before the purge: a stream added in between would otherwise survive it.
        // The lock ends first, as Purge takes the same mutex.
        const std::lock_guard lock(mMutex);
        mQuietKeys.insert(key);
    }
    Purge(key);
}

void DecoderPool::Wake(int32_t key) {
    const std::lock_guard lock(mMutex);
    mQuietKeys.erase(key);
}

std::shared_ptr<bufstream> DecoderPool::GiveBack(std::shared_ptr<bufstream> stream) {
    const std::lock_guard lock(mMutex);
    const auto instance = std::ranges::find(mInstances, stream, &Instance::stream);
    if (instance == mInstances.end()) return stream; // it was purged
    // Moves it to the end, so the free one nearest the front has waited longest: A B C becomes B C
    // A when A comes back, and B is the first to go. From here on, the iterator points to another
    // entry.
    std::rotate(instance, instance + 1, mInstances.end());
    // The reference held here must go before the free ones are counted.
    stream.reset();
    if (std::ranges::count_if(mInstances, &Instance::IsFree) <= kMostFree) return nullptr;
    const auto oldest = std::ranges::find_if(mInstances, &Instance::IsFree);
    std::shared_ptr<bufstream> surplus = std::move(oldest->stream);
    mInstances.erase(oldest);
    // Handed out so that it ends in the caller, after the lock is released.
    return surplus;
}

std::shared_ptr<bufstream> DecoderPool::TakeBack(const std::weak_ptr<bufstream>& stream) {
    const std::lock_guard lock(mMutex);
    // Null when the stream was purged, dropped as surplus or borrowed by another. The lock keeps
    // BorrowInstance from choosing it at the same moment.
    return stream.lock();
}

struct MainConceptDecoder::State {
    Parameters mParameters;
    AVCodecID mCodec = AV_CODEC_ID_NONE;
    // Not owned. The stream's pictures point into its bytes, so it must outlive their decoding.
    SegmentedMemoryBuffer* mBuffer = nullptr;
    size_t mNext = 0; ///< the number of the picture to queue
    ffmpeg::Owned<AVFrame> mCurrent;
    Pakrill::PictureTarget mTarget;
    Pakrill::PictureWriter mWriter;
};

DecoderPool& MainConceptDecoder::sDecoderPool = *new DecoderPool; // groups are decoded until the process ends

MainConceptDecoder::MainConceptDecoder(std::shared_ptr<bufstream> stream, Parameters& parameters)
    : mStream(std::move(stream)), mState(std::make_unique<State>()) {
    mState->mParameters = parameters;
    mState->mTarget.mAttributes = SV::GetAttributes(parameters.mRendererPixelFormat);
    ClearStream(); // somebody may have lent it in the middle of a GOP
}

MainConceptDecoder::~MainConceptDecoder() {
    // Fetches a lent stream too. If that fails, there is nothing left to clear or give back.
    if (!TakeBack()) return;
    ClearStream();
    sDecoderPool.GiveBack(std::move(mStream));
}

// Drops all that belongs to one group or points into its buffer, but leaves the decoder open, so
// the next user with the same codec and size needn't open it again.
void MainConceptDecoder::ClearStream() {
    mStream->Rewind();
    mStream->SetPictures({});
    // An empty start just clears the stored header. The codec doesn't matter here, and in the
    // constructor it isn't set yet.
    mStream->SetSequenceHeader({}, mState->mCodec);
}

// Doesn't clear the stream: after a successful TakeBack, decoding goes on in the middle of the
// group. The caller decides when `surplus` ends. Another call while it is lent only tells whether
// it can still be had.
bool MainConceptDecoder::Lend(std::shared_ptr<bufstream>& surplus) {
    if (mStream) {
        const bufstream* const own = mStream.get();
        // Noted before GiveBack, since another thread may borrow the stream as soon as that
        // returns.
        mLentStream = mStream;
        surplus = sDecoderPool.GiveBack(std::move(mStream));
        if (surplus.get() == own) mLentStream.reset(); // it was purged
    }
    return !mLentStream.expired();
}

bool MainConceptDecoder::TakeBack() {
    if (!mStream) mStream = sDecoderPool.TakeBack(mLentStream);
    return mStream != nullptr;
}

void MainConceptDecoder::PurgePoolByID(uint32_t importerID) { sDecoderPool.Purge(static_cast<int32_t>(importerID)); }

void MainConceptDecoder::SetCodec(Codec codec) {
    // Indexed by the value of Codec, so both must keep the same order.
    constexpr AVCodecID kCodecs[] = {AV_CODEC_ID_H264, AV_CODEC_ID_HEVC, AV_CODEC_ID_MPEG2VIDEO, AV_CODEC_ID_MPEG4};
    mState->mCodec = kCodecs[static_cast<int>(codec)];
}

// Takes effect with the next FlushCache; until then the stream keeps the pictures of the buffer
// before.
void MainConceptDecoder::SetCompressedBuffer(SegmentedMemoryBuffer* buffer) { mState->mBuffer = buffer; }

// Needs the codec, which decides how units are cut into pictures. Rewind and mNext = 0 belong
// together, as the stream can't go back to a lower number without it.
void MainConceptDecoder::FlushCache() {
    mStream->Rewind();
    mStream->SetPictures(mState->mBuffer ? FindPictures(*mState->mBuffer, mState->mCodec)
                                         : std::vector<std::span<const uint8_t>>());
    mState->mNext = 0;
    mState->mCurrent.reset();
}

void MainConceptDecoder::SetSPSData(std::span<const uint8_t> streamStart) {
    mStream->SetSequenceHeader(streamStart, mState->mCodec);
}

// Looks at the first picture too, so FlushCache comes before it.
bool MainConceptDecoder::FindSequenceHeader() { return mStream->HasSequenceHeader(mState->mCodec); }

bool MainConceptDecoder::ProcessSequenceHeader() {
    const Parameters& clip = mState->mParameters;
    // The limit on pixels comes from the clip's size. Until this has succeeded once for a stream,
    // Decode gives null.
    return mStream->Open(mState->mCodec, Pakrill::GetMostPixels(clip.mFrameWidth, clip.mFrameHeight));
}

bool MainConceptDecoder::QueueNextPicture(int32_t& temporalReference, int32_t& flag) {
    temporalReference = flag = 0;
    mState->mCurrent.reset();
    if (mState->mNext >= mStream->GetPictures().size()) return false;
    // Counts on even if decoding fails, so one damaged picture doesn't block those behind it.
    // False therefore means either that or the end of the group.
    const size_t number = mState->mNext++;
    if (mState->mCodec == AV_CODEC_ID_MPEG2VIDEO) {
        ReadMPEG2Headers(mStream->GetPictures()[number], temporalReference, flag);
    }
    mState->mCurrent = mStream->Decode(number);
    return mState->mCurrent != nullptr;
}

bool MainConceptDecoder::TransferCurrentPicture() {
    if (!mState->mCurrent || !mState->mTarget.mPlanes[0]) return false;
    AVFrame& picture = *mState->mCurrent;
    if (mState->mCodec == AV_CODEC_ID_MPEG2VIDEO) Pakrill::HideTopLines(picture, mState->mParameters.mFrameHeight);
    Pakrill::CutOffSurplusRows(picture, mState->mParameters.mFrameHeight);
    return mState->mWriter.Write(picture, mState->mTarget, {});
}

bool MainConceptDecoder::GetNextPicture(int32_t& temporalReference, int32_t& flag) {
    // When only the transfer fails, the picture is used up all the same: the next call goes on to
    // the one after it.
    return QueueNextPicture(temporalReference, flag) && TransferCurrentPicture();
}

void MainConceptDecoder::SetChromaFormat(int32_t) {}
void MainConceptDecoder::SetUseFrameSpoofing(bool) {}

void MainConceptDecoder::SetDestinationBuffer(void* const* planes, const int32_t* strides) {
    // The pixel format given to the constructor sets how many entries are read from both arrays.
    // For a format that isn't known, the target stays as it was.
    const auto format = SV::DescribeChannels(mState->mTarget.mAttributes);
    for (int plane = 0; format && plane < format->planes; ++plane) {
        mState->mTarget.mPlanes[plane] = static_cast<uint8_t*>(planes[plane]);
        mState->mTarget.mStrides[plane] = strides[plane];
    }
}

void MainConceptDecoder::SetDestinationWidthHeight(int32_t width, int32_t height) {
    mState->mTarget.mWidth = width;
    mState->mTarget.mHeight = height;
}

int32_t MainConceptDecoder::GetDecodeBufferHeight() const {
    return zelcore::debug::DebugDatabase::Instance().GetInteger("Brastel.DecodeBufferHeight", 0);
}

H264Decoder::H264Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters)
    : MainConceptDecoder(std::move(stream), parameters) {
    // Runs after the base constructor, which has cleared the stream without a codec.
    SetCodec(Codec::H264);
}
HEVCDecoder::HEVCDecoder(std::shared_ptr<bufstream> stream, Parameters& parameters)
    : MainConceptDecoder(std::move(stream), parameters) {
    SetCodec(Codec::HEVC);
}
MPEG2Decoder::MPEG2Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters)
    : MainConceptDecoder(std::move(stream), parameters) {
    SetCodec(Codec::MPEG2);
}
MPEG4Decoder::MPEG4Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters)
    : MainConceptDecoder(std::move(stream), parameters) {
    SetCodec(Codec::MPEG4);
}

// The stream starts without an open decoder; ProcessSequenceHeader opens it, so the parameters
// aren't needed here.
std::shared_ptr<bufstream> H264Decoder::CreateDecoder(const Parameters&) { return std::make_shared<bufstream>(); }
std::shared_ptr<bufstream> HEVCDecoder::CreateDecoder(const Parameters&) { return std::make_shared<bufstream>(); }
std::shared_ptr<bufstream> MPEG2Decoder::CreateDecoder(const Parameters&) { return std::make_shared<bufstream>(); }
std::shared_ptr<bufstream> MPEG4Decoder::CreateDecoder(const Parameters&) { return std::make_shared<bufstream>(); }
