/*
 * Brings a decoded frame into the memory, format and size that the host asks for. Write lets Scale
 * produce planes that the row converter can read, at the target's size, then DescribeSource tells
 * how their codes are meant, and SV::ConvertPicture fills the target. Scale leaves range and
 * Y'CbCr matrix alone; they are settled in the last step from the tags of the original frame,
 * because the scaled copy doesn't carry them. mScaler and mScaled are kept from call to call.
 */
#include "Pakrill/PictureWriter.h"

#include "Sorvane/RowConverter.h"
#include "zelmediatypes/PixelFormat.h"
#include "zelmediatypes/PlaneLayout.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <utility>

namespace Pakrill {
namespace {

using namespace zelmediatypes::PixelAttribute;
using SV::ColorModel;

/// Below this many lines a stream without a matrix is standard definition.
constexpr int kLargestRec601Height = 576;

// True when at least one bit of `flag` is set, so several flags can be asked for at once.
bool HasFlag(const AVPixFmtDescriptor& format, uint64_t flag) { return format.flags & flag; }

bool HasHalfHeightChroma(const AVPixFmtDescriptor& format) { return format.log2_chroma_h == 1; }

/// Whether each channel lies in a plane of its own, as whole samples, with no fewer chroma samples than 4:2:0 has.
bool IsDecodedFormat(const AVPixFmtDescriptor& format) {
    // NV12 and its kind fail here: both chroma components share plane 1.
    const bool isPlanar = HasFlag(format, AV_PIX_FMT_FLAG_PLANAR) && format.nb_components >= 3 &&
                          format.comp[1].plane != format.comp[2].plane;
    // Samples must be little-endian integers that begin at the lowest bit.
    const bool isWhole = !HasFlag(format, AV_PIX_FMT_FLAG_BE | AV_PIX_FMT_FLAG_FLOAT) && format.comp[0].shift == 0;
    const bool isSubsampled = HasHalfHeightChroma(format);
    // In shifts of width and height, 4:2:0 is 1, 1 and 4:2:2 is 1, 0. 4:1:1 fails with a width
    // shift of 2, 4:4:0 with 0, 1. 4:2:0 with alpha is refused too and becomes 4:4:4 with alpha.
    return isPlanar && isWhole && format.log2_chroma_w <= 1 && format.log2_chroma_h <= format.log2_chroma_w &&
           !(isSubsampled && HasFlag(format, AV_PIX_FMT_FLAG_ALPHA));
}

/// The format nearest to `format` that the row converter reads.
AVPixelFormat FindDecodedFormat(AVPixelFormat format) {
    const AVPixFmtDescriptor& description = *av_pix_fmt_desc_get(format);
    if (IsDecodedFormat(description)) return format;
    const bool hasAlpha = HasFlag(description, AV_PIX_FMT_FLAG_ALPHA), isDeep = description.comp[0].depth > 8;
    // XYZ12 and PAL8 don't carry the RGB flag, so they are named here.
    if (HasFlag(description, AV_PIX_FMT_FLAG_RGB) || format == AV_PIX_FMT_XYZ12LE || format == AV_PIX_FMT_PAL8) {
        if (isDeep) return hasAlpha ? AV_PIX_FMT_GBRAP16LE : AV_PIX_FMT_GBRP16LE;
        return hasAlpha ? AV_PIX_FMT_GBRAP : AV_PIX_FMT_GBRP;
    }
    // Full chroma resolution, so none is lost on the way: NV12 becomes YUV444P, and P010 with its
    // 10 bits YUV444P16LE.
    if (isDeep) return hasAlpha ? AV_PIX_FMT_YUVA444P16LE : AV_PIX_FMT_YUV444P16LE;
    return hasAlpha ? AV_PIX_FMT_YUVA444P : AV_PIX_FMT_YUV444P;
}

ColorModel FindColorModel(const AVFrame& frame, const ColorRules& rules) {
    switch (frame.colorspace) {
    case AVCOL_SPC_BT709:
        return ColorModel::YCbCr709;
    case AVCOL_SPC_BT470BG:
    case AVCOL_SPC_SMPTE170M:
        return ColorModel::YCbCr601;
    case AVCOL_SPC_BT2020_NCL:
    case AVCOL_SPC_BT2020_CL:
        return ColorModel::YCbCr2020;
    default:
        break;
    }
    // Given attributes replace the guess by height altogether: without any, 576 lines mean Rec.
    // 601 and 720 mean Rec. 709, but attributes of 0 mean Rec. 709 at 480 lines too.
    const uint32_t attributes =
        rules.mCodeAttributes.value_or(frame.height <= kLargestRec601Height ? uint32_t{kRec601} : 0);
    if (attributes & kRec2020) return ColorModel::YCbCr2020;
    return attributes & kRec601 ? ColorModel::YCbCr601 : ColorModel::YCbCr709;
}

bool IsVideoRange(const AVFrame& frame, const ColorRules& rules) {
    // Full range wins over mInterpretAsLegalRange when both are set.
    if (rules.mDecodeToFullRange) return false;
    if (frame.color_range == AVCOL_RANGE_UNSPECIFIED) return rules.mCodeAttributes.value_or(kVideoRange) & kVideoRange;
    return frame.color_range != AVCOL_RANGE_JPEG || rules.mInterpretAsLegalRange;
}

/// How the row converter has to read `picture`, which `original` became, so that `target` gets the right codes.
SV::ChannelFormat DescribeSource(const AVFrame& picture, const AVFrame& original, uint32_t targetAttributes,
                                 const SV::ChannelFormat& target, const ColorRules& rules) {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format));
    SV::DecodedFormat decoded;
    decoded.bits = format.comp[0].depth;
    decoded.hasAlpha = HasFlag(format, AV_PIX_FMT_FLAG_ALPHA);
    // Range, matrix and chroma rows matter to Y'CbCr alone.
    if (HasFlag(format, AV_PIX_FMT_FLAG_RGB)) return DescribeChannels(decoded);

    // Integer Y'CbCr going to integer Y'CbCr is described with the target's own matrix and range,
    // whatever the stream says. Both sides then agree, and the codes change in nothing but depth.
    const bool staysCode = target.model != ColorModel::RGB && target.sampleType != SV::kFloatSample;
    decoded.model = target.model != ColorModel::RGB ? target.model : FindColorModel(original, rules);
    decoded.videoRange = staysCode ? (targetAttributes & kVideoRange) != 0 : IsVideoRange(original, rules);
    decoded.hasHalfWidthChroma = format.log2_chroma_w == 1;
    if (HasHalfHeightChroma(format)) {
        // Where rows are scaled, the fields are mixed.
        const bool hasFields = ffmpeg::IsInterlaced(original) && picture.height == original.height;
        const auto own = hasFields ? SV::ChromaRows::FieldPairs : SV::ChromaRows::Pairs;
        // A target that has paired chroma rows itself decides the pairing, so that its rows match
        // those of the source.
        decoded.chromaRows = target.chromaRows != SV::ChromaRows::Single ? target.chromaRows : own;
    }
    return DescribeChannels(decoded);
}

SV::Planes<const uint8_t> GetPlanes(const AVFrame& picture, const SV::ChannelFormat& format) {
    constexpr int kGBR[] = {2, 0, 1, 3}; // where red, green, blue and alpha lie
    const uint8_t* starts[SV::kMaximumChannels];
    int strides[SV::kMaximumChannels];
    for (int channel = 0; channel < format.planes; ++channel) {
        // FFmpeg's planar RGB stores green, blue, red, alpha: channel 0, red, is in plane 2.
        // Y'CbCr channels lie in order.
        const int plane = format.model == ColorModel::RGB ? kGBR[channel] : channel;
        starts[channel] = picture.data[plane];
        strides[channel] = picture.linesize[plane];
    }
    return {starts, strides, format.planes};
}

} // namespace

ColorRules ReadColorRules(const zelcore::proplist::PropList& properties) {
    ColorRules rules;
    properties.GetValue("DecoderParameter_DecodeToFullRange", rules.mDecodeToFullRange);
    properties.GetValue("DecodeParameter_InterpretClipAsLegalRange", rules.mInterpretAsLegalRange);
    // Set only when the property exists, since an absent value and a value of 0 lead to different
    // matrices and ranges.
    if (int32_t attributes = 0; properties.GetValue("DecoderParameter_CodeAttributes", attributes))
        rules.mCodeAttributes = static_cast<uint32_t>(attributes);
    return rules;
}

PictureTarget GetPictureTarget(const host::Picture& picture) {
    PictureTarget target;
    // The upper half of the 64-bit pixel format is its attribute word.
    target.mAttributes = static_cast<uint32_t>(picture.pixelFormat >> 32);
    target.mWidth = picture.bounds.right - picture.bounds.left;
    target.mHeight = picture.bounds.bottom - picture.bounds.top;
    const auto layout = zelmediatypes::GetPlaneLayout(target.mAttributes, target.mWidth, target.mHeight);
    for (int plane = 0; plane < layout.planes; ++plane) {
        target.mPlanes[plane] = picture.pixels.get() + layout.offset[plane];
        // A single plane may have padded rows, which the host's rowBytes accounts for. Several
        // planes follow the computed layout, at offsets from the start of the pixels.
        target.mStrides[plane] = layout.planes == 1 ? picture.rowBytes : layout.rowBytes[plane];
    }
    return target;
}

bool PictureWriter::Write(const AVFrame& frame, const PictureTarget& target, const ColorRules& rules) {
    const auto targetFormat = SV::DescribeChannels(target.mAttributes);
    if (!targetFormat || target.mWidth < 1 || target.mHeight < 1) return false;
    // Size comes first: ConvertPicture gets one width and height for both sides.
    const AVFrame* picture =
        Scale(frame, FindDecodedFormat(static_cast<AVPixelFormat>(frame.format)), target.mWidth, target.mHeight);
    if (!picture) return false;

    // Takes both frames: the scaled one for its sample layout, the original for its colour tags
    // and fields.
    const SV::ChannelFormat sourceFormat = DescribeSource(*picture, frame, target.mAttributes, *targetFormat, rules);
    const SV::Planes<const uint8_t> source = GetPlanes(*picture, sourceFormat);
    const SV::Planes<uint8_t> planes(target.mPlanes, target.mStrides, targetFormat->planes);
    SV::ConvertPicture(sourceFormat, source, *targetFormat, planes, target.mWidth, target.mHeight);
    return true;
}

/// `frame` itself when it is of this format and size.
const AVFrame* PictureWriter::Scale(const AVFrame& frame, AVPixelFormat format, int width, int height) {
    // No copy is made here, so the result lives no longer than the caller's frame.
    if (frame.format == format && frame.width == width && frame.height == height) return &frame;
    // The buffer is reused while format and size stay the same; the next scaled frame overwrites
    // it.
    if (!mScaled || mScaled->format != format || mScaled->width != width || mScaled->height != height) {
        mScaled.reset(av_frame_alloc());
        if (!mScaled) return nullptr;
        mScaled->format = format;
        mScaled->width = width;
        mScaled->height = height;
        if (av_frame_get_buffer(mScaled.get(), 0) < 0) return nullptr;
    }
    // sws_getCachedContext either returns the old context or frees it and makes a new one. The
    // owner has to let go first, or it would free the context a second time.
    mScaler.reset(sws_getCachedContext(mScaler.release(), frame.width, frame.height,
                                       static_cast<AVPixelFormat>(frame.format), width, height, format,
                                       SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr, nullptr, nullptr));
    if (!mScaler) return nullptr;
    // The same range on both sides: codes are only scaled.
    const int* matrix = sws_getCoefficients(SWS_CS_DEFAULT);
    // Brightness 0, and 1 << 16 is 1.0 in 16.16 fixed point for contrast and saturation.
    sws_setColorspaceDetails(mScaler.get(), matrix, 0, matrix, 0, 0, 1 << 16, 1 << 16);
    const int rows =
        sws_scale(mScaler.get(), frame.data, frame.linesize, 0, frame.height, mScaled->data, mScaled->linesize);
    return rows == height ? mScaled.get() : nullptr;
}

} // namespace Pakrill
