/*
 * Feeds one picture after the other to an FFmpeg parser, which reads its order count without
 * decoding, and turns that count into a number that keeps rising over the whole stream. The
 * parser, the highest count and the number of beginnings carry over from call to call, so pictures
 * must come in stored order.
 */
#include "Brastel/PictureOrder.h"

#include "Pakrill/FrameDecoder.h"
#include "host/FfmpegObjects.h"

#include <algorithm>
#include <climits>
#include <vector>

namespace {

struct CloseParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
};

} // namespace

struct PictureOrder::State {
    std::unique_ptr<AVCodecParserContext, CloseParser> mParser;
    ffmpeg::Owned<AVCodecContext> mContext;
    std::vector<uint8_t> mBytes;
    int mHighest = INT_MIN; ///< count of the pictures since it last began
    int64_t mBeginnings = 0;
};

PictureOrder::PictureOrder(bool isHEVC) : mState(std::make_unique<State>()) {
    const AVCodecID codec = isHEVC ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
    mState->mParser.reset(av_parser_init(codec));
    mState->mContext.reset(avcodec_alloc_context3(nullptr));
    if (mState->mParser) mState->mParser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
    if (!mState->mContext) return;
    mState->mContext->codec_id = codec;
    mState->mContext->log_level_offset = Pakrill::kSilent;
}

PictureOrder::~PictureOrder() = default;

std::optional<int64_t> PictureOrder::Read(std::span<const uint8_t> picture) {
    State& state = *mState;
    if (!state.mParser || !state.mContext || picture.empty()) return std::nullopt;
    state.mBytes.assign(picture.begin(), picture.end());
    // FFmpeg's parsers may read past the end of the data, so the copy ends with zeroed padding,
    // which the size passed on leaves out.
    state.mBytes.resize(picture.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    AVCodecParserContext& parser = *state.mParser;
    parser.output_picture_number = INT_MIN; // it stays where no header is found
    uint8_t* bytes = nullptr;
    int size = 0;
    av_parser_parse2(&parser, state.mContext.get(), &bytes, &size, state.mBytes.data(),
                     static_cast<int>(picture.size()), AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
    const int count = parser.output_picture_number;
    if (count == INT_MIN) return std::nullopt;

    // All that is stored before a key frame is shown before it. When it does not count on, the count begins anew.
    if (parser.key_frame == 1 && count <= state.mHighest) {
        // After a highest count of 48, a key frame with count 0 gives 1 << 32, above all numbers
        // before it. The first key frame never gets here, as INT_MIN is below its count.
        ++state.mBeginnings;
        state.mHighest = count;
    }
    // Counts rise and fall in stored order, such as 0, 8, 4, so the last one alone would not do
    // for the comparison.
    state.mHighest = std::max(state.mHighest, count);
    return (state.mBeginnings << 32) + count;
}
