#include "Brastel/GOPStream.h"

#include "Pakrill/FrameDecoder.h"
#include "Pakrill/PictureHoles.h"
#include "Pakrill/StartCodes.h"
#include "zelcore/Utility.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

/// Pictures that may lie between one and its turn to be shown. More than streams use; too few would lose pictures.
constexpr int kReorderDepth = 4;
/// In a row, and all before the picture that is stored ahead of them. Twice what encoders allow.
constexpr size_t kMostBPictures = 32;
/// A picture that hasn't come after so many others, and one for each thread, never comes.
constexpr size_t kLongestDelay = kMostBPictures + kReorderDepth;
constexpr int kMostThreads = 16;

constexpr uint8_t kMPEG4Picture = 0xb6, kMPEG2Picture = 0x00, kMPEG2Group = 0xb8;
constexpr size_t kStartCodeSize = 3;

/// The kind of unit that holds a stream's parameters, in the bits of the mask.
struct SequenceHeaderUnit {
    AVCodecID codec;
    uint8_t mask, kind;
};
constexpr SequenceHeaderUnit kSequenceHeaderUnits[] = {
    {AV_CODEC_ID_H264, Pakrill::kH264UnitMask, Pakrill::kH264SequenceParameterSet},
    {AV_CODEC_ID_HEVC, 0x7e, 33 << 1},
    {AV_CODEC_ID_MPEG2VIDEO, 0xff, 0xb3},
    {AV_CODEC_ID_MPEG4, 0xf0, 0x20},
};

/// In these codecs each picture names its parameters by a number, and they may stand anywhere before it.
bool AreParametersNumbered(AVCodecID codec) { return codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_HEVC; }
bool HoldsNumberedParameters(uint8_t unit, AVCodecID codec) {
    constexpr int kH264Sets[] = {Pakrill::kH264SequenceParameterSet, 8, 13}, kHEVCSets[] = {32, 33, 34};
    return codec == AV_CODEC_ID_H264 ? std::ranges::count(kH264Sets, unit & Pakrill::kH264UnitMask) > 0
                                     : std::ranges::count(kHEVCSets, unit >> 1 & 0x3f) > 0;
}
bool EndsSequenceHeader(uint8_t unit, AVCodecID codec) {
    return codec == AV_CODEC_ID_MPEG2VIDEO ? unit == kMPEG2Picture || unit == kMPEG2Group : unit == kMPEG4Picture;
}

/// A unit of proxy files holds many pictures, each with its headers before it.
void SplitMPEG4(std::span<const uint8_t> unit, std::vector<std::span<const uint8_t>>& pictures) {
    size_t start = 0;
    bool hasPicture = false;
    for (size_t at = Pakrill::FindNextUnit(unit, 0); at < unit.size(); at = Pakrill::FindNextUnit(unit, at)) {
        if (hasPicture) {
            pictures.push_back(unit.subspan(start, at - kStartCodeSize - start));
            start = at - kStartCodeSize;
        }
        hasPicture = unit[at] == kMPEG4Picture;
    }
    pictures.push_back(unit.subspan(start));
}

} // namespace

bool HoldsSequenceHeader(std::span<const uint8_t> unit, AVCodecID codec) {
    const auto* kind = std::ranges::find(kSequenceHeaderUnits, codec, &SequenceHeaderUnit::codec);
    return kind != std::end(kSequenceHeaderUnits) && Pakrill::FindUnit(unit, kind->mask, kind->kind) < unit.size();
}

std::vector<std::span<const uint8_t>> FindPictures(const SegmentedMemoryBuffer& buffer, AVCodecID codec) {
    if (codec != AV_CODEC_ID_MPEG4) return buffer.GetUnits();
    std::vector<std::span<const uint8_t>> pictures;
    for (const auto unit : buffer.GetUnits()) SplitMPEG4(unit, pictures);
    return pictures;
}

bool bufstream::Open(AVCodecID codec, int64_t mostPixels) {
    if (mContext && mContext->codec_id == codec && mContext->max_pixels == mostPixels) return true;
    mContext.reset();
    mKnowsParameters = false;
    const AVCodec* decoder = avcodec_find_decoder(codec);
    ffmpeg::Owned<AVCodecContext> context(avcodec_alloc_context3(decoder));
    if (!decoder || !context) return false;
    // Two groups or more share the processors.
    context->thread_count = std::min<int>(zelcore::utility::CPUCount() / 2 + 1, kMostThreads);
    context->has_b_frames = kReorderDepth;
    context->log_level_offset = Pakrill::kSilent;
    context->max_pixels = mostPixels;
    // By itself this decoder drops whole pictures too, when the GOP ends soon after its first one. See
    // ArePicturesWhole.
    if (codec == AV_CODEC_ID_H264) context->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    context->flags |= AV_CODEC_FLAG_UNALIGNED; // else pictures keep what their stream crops on the left
    Pakrill::WatchForHoles(*context);
    if (avcodec_open2(context.get(), decoder, nullptr) < 0) return false;
    mContext = std::move(context);
    return true;
}

void bufstream::SetSequenceHeader(std::span<const uint8_t> streamStart, AVCodecID codec) {
    mHeader.clear();
    const bool areNumbered = AreParametersNumbered(codec);
    for (size_t at = Pakrill::FindNextUnit(streamStart, 0), next; at < streamStart.size(); at = next) {
        next = Pakrill::FindNextUnit(streamStart, at);
        if (!areNumbered && EndsSequenceHeader(streamStart[at], codec)) break;
        if (areNumbered && !HoldsNumberedParameters(streamStart[at], codec)) continue;
        const auto begin = streamStart.begin() + static_cast<ptrdiff_t>(at - kStartCodeSize);
        const size_t end = next < streamStart.size() ? next - kStartCodeSize : next;
        mHeader.insert(mHeader.end(), begin, streamStart.begin() + static_cast<ptrdiff_t>(end));
    }
}

bool bufstream::HasSequenceHeader(AVCodecID codec) const {
    const bool isSameCodec = mContext && mContext->codec_id == codec;
    return (isSameCodec && mKnowsParameters) || HoldsSequenceHeader(mHeader, codec) ||
           (!mPictures.empty() && HoldsSequenceHeader(mPictures.front(), codec));
}

void bufstream::Rewind() {
    if (mContext && mNext > 0) avcodec_flush_buffers(mContext.get());
    mEarly.clear();
    mNext = 0;
    mHasBegun = false;
    mIsDrained = false;
    mArePicturesWhole = false;
}

ffmpeg::Owned<AVFrame> bufstream::Decode(size_t number) {
    if (!mContext) return nullptr;
    mEarly.erase(mEarly.begin(), mEarly.lower_bound(number));
    const size_t latest = number + kLongestDelay + mContext->thread_count;
    // No more than is needed: the caller writes this picture while the decoder's threads work on the next ones.
    while (!mEarly.contains(number) && (Receive() || (mNext <= latest && Feed()))) {
    }
    auto found = mEarly.extract(number);
    return found ? std::move(found.mapped()) : nullptr;
}

/// Gives the decoder its next picture, or the end of them. False when it had that before.
bool bufstream::Feed() {
    if (mIsDrained) return false;
    if (mNext >= mPictures.size()) {
        mIsDrained = true;
        avcodec_send_packet(mContext.get(), nullptr);
        return true;
    }
    const std::span<const uint8_t> picture = Pakrill::CutAtLostBytes(mPictures[mNext], mContext->codec_id);
    if (picture.empty()) { // which the decoder would take for the end
        ++mNext;
        return true;
    }
    // Some groups repeat only a part of the numbered ones. What they bring themselves replaces what stands before it.
    const bool isHeaderUsed = !std::exchange(mHasBegun, true) && (AreParametersNumbered(mContext->codec_id) ||
                                                                  !HoldsSequenceHeader(picture, mContext->codec_id));
    const std::span<const uint8_t> header =
        isHeaderUsed ? std::span<const uint8_t>(mHeader) : std::span<const uint8_t>();
    if (!mPacket) mPacket.reset(av_packet_alloc());
    if (!mPacket || av_new_packet(mPacket.get(), static_cast<int>(header.size() + picture.size())) < 0) return false;
    std::ranges::copy(header, mPacket->data);
    std::ranges::copy(picture, mPacket->data + header.size());
    mPacket->pts = static_cast<int64_t>(mNext++);
    // A damaged picture is missing later on; those behind it may be whole.
    avcodec_send_packet(mContext.get(), mPacket.get());
    av_packet_unref(mPacket.get());
    return true;
}

/** Pictures that are shown before the first one of the GOP refer to pictures of the GOP before. Other decoders keep
 * them back themselves. */
bool bufstream::ArePicturesWhole(const AVFrame& frame, size_t number) {
    if (mContext->codec_id != AV_CODEC_ID_H264 || number == 0 || !(frame.flags & AV_FRAME_FLAG_CORRUPT)) {
        mArePicturesWhole = true;
    }
    return mArePicturesWhole;
}

/// Takes one picture from the decoder, which may be a damaged one. False when it has none.
bool bufstream::Receive() {
    ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    if (!frame) return false;
    const int result = avcodec_receive_frame(mContext.get(), frame.get());
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return false;
    if (result < 0 || Pakrill::HasHoles(*frame)) return true;
    mKnowsParameters = true;
    const auto number = static_cast<size_t>(frame->pts);
    if (!ArePicturesWhole(*frame, number)) return true;
    frame->format = Pakrill::GetPlainFormat(frame->format);
    mEarly[number] = std::move(frame);
    return true;
}
