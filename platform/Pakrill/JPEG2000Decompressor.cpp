/*
 * Turns a JPEG 2000 sample into a frame whose pixel format and colours follow the clip's
 * properties. ReadProperties sets the field type, the component order and the PQ matrix that the
 * later steps consult. DecodeFrame decodes one codestream whole or has WeaveFields join two, then
 * relabels the frame's format. WritePicture goes straight to the base class, or by way of a float
 * picture when mFromPQ is set. mWoven carries a woven frame from the one to the other.
 */
#include "Pakrill/JPEG2000Decompressor.h"

#include "Pakrill/PictureWriter.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/ColorSpaces.h"
#include "Sorvane/Sorvane.h"
#include "Truvane/Primaries.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <iterator>
#include <utility>

namespace Pakrill {
namespace {

enum FieldType { kProgressive = 0, kUpperFirst = 1, kLowerFirst = 2 };

/// Begins every codestream: start marker, then the marker of the picture's size.
constexpr uint8_t kCodestreamStart[] = {0xff, 0x4f, 0xff, 0x51};

/// The place of the first codestream at or behind `from`, the size of the data when there is none.
size_t FindCodestream(std::span<const uint8_t> data, size_t from) {
    const auto start = data.begin() + static_cast<ptrdiff_t>(std::min(from, data.size()));
    // With two codestreams of 1000 bytes, `from` 0 gives 0, 1 gives 1000 and 1001 gives 2000, the
    // size.
    return std::search(start, data.end(), std::begin(kCodestreamStart), std::end(kCodestreamStart)) - data.begin();
}

/// The colour of each component, the first in the lowest byte: blue 0, green 1, red 2, alpha 3.
struct ComponentOrder {
    int32_t mOrder;
    AVPixelFormat mFormat, mDeepFormat;
};
// Read from the lowest byte up: 0x000102 is 2, 1, 0, so red, green, blue; 0x00010203 is 3, 2, 1,
// 0, so alpha, red, green, blue.
constexpr ComponentOrder kComponentOrders[] = {
    {0x000102, AV_PIX_FMT_RGB24, AV_PIX_FMT_RGB48LE},   {0x020100, AV_PIX_FMT_BGR24, AV_PIX_FMT_BGR48LE},
    {0x03000102, AV_PIX_FMT_RGBA, AV_PIX_FMT_RGBA64LE}, {0x03020100, AV_PIX_FMT_BGRA, AV_PIX_FMT_BGRA64LE},
    {0x00010203, AV_PIX_FMT_ARGB, AV_PIX_FMT_RGBA64LE}, {0x02010003, AV_PIX_FMT_ABGR, AV_PIX_FMT_BGRA64LE},
};

/// Brings the nits of a PQ picture to the signal's range, as for every other HDR source.
constexpr double kLightScale = 1.0 / 300;

/// From the picture's three channels to ITU-R BT.2020.
std::array<float, 9> MakeMatrixToRec2020(const TRV::Matrix3& toXYZ) {
    constexpr TRV::Matrix3 kXYZToRec2020{
        {{1.7166512, -0.3556708, -0.2533663}, {-0.6666844, 1.6164812, 0.0157685}, {0.0176399, -0.0427706, 0.9421031}}};
    using TRV::operator*;
    const TRV::Matrix3 toRec2020 = kXYZToRec2020 * toXYZ;
    std::array<float, 9> matrix{};
    // Row by row: i = 5 is row 1, column 2. The scale is folded into the matrix, so light of 300
    // comes out as 1.0 without another pass over the pixels.
    for (int i = 0; i < 9; ++i) matrix[i] = static_cast<float>(toRec2020[i / 3][i % 3] * kLightScale);
    return matrix;
}

TRV::Matrix3 GetMatrixToXYZ(const zelcore::proplist::PropList& properties) {
    constexpr const char* kKeys[3][2] = {{"KakaduColorPrimaries_RedX", "KakaduColorPrimaries_RedY"},
                                         {"KakaduColorPrimaries_GreenX", "KakaduColorPrimaries_GreenY"},
                                         {"KakaduColorPrimaries_BlueX", "KakaduColorPrimaries_BlueY"}};
    float chromaticities[3][2] = {{0.708f, 0.292f}, {0.170f, 0.797f}, {0.131f, 0.046f}}; // BT.2020
    TRV::Chromaticity primaries[3];
    for (int i = 0; i < 3; ++i) {
        auto& [x, y] = chromaticities[i];
        properties.GetValue(kKeys[i][0], x);
        properties.GetValue(kKeys[i][1], y);
        // Going from chromaticities to XYZ divides by y, so a y of 0 must not get through.
        primaries[i] = {x, std::max(y, 0.001f)};
    }
    return TRV::GetMatrixToXYZ(primaries);
}

// Fills every other row of `frame`, from `firstRow` on: with firstRow 1, row 3 of the field lands
// in row 7. Both need the same format and width, and `frame` twice the height.
void CopyField(const AVFrame& field, int firstRow, AVFrame& frame) {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(field.format));
    for (int plane = 0; plane < av_pix_fmt_count_planes(static_cast<AVPixelFormat>(field.format)); ++plane) {
        // Planes 1 and 2 may have fewer rows; an alpha plane, number 3, has them all.
        const int shift = plane == 1 || plane == 2 ? format.log2_chroma_h : 0;
        const int bytes = av_image_get_linesize(static_cast<AVPixelFormat>(field.format), field.width, plane);
        av_image_copy_plane(frame.data[plane] + static_cast<ptrdiff_t>(firstRow) * frame.linesize[plane],
                            2 * frame.linesize[plane], field.data[plane], field.linesize[plane], bytes,
                            AV_CEIL_RSHIFT(field.height, shift));
    }
}

} // namespace

void JPEG2000Decompressor::ReadProperties(const zelcore::proplist::PropList& properties, FrameDecoder::Settings&) {
    mFieldType = mComponentOrder = 0;
    properties.GetValue("KakaduFieldType", mFieldType);
    properties.GetValue("KakaduComponentOrder", mComponentOrder);
    int32_t colorSpace = 0;
    properties.GetValue("KakaduColorspace", colorSpace);
    mIsXYZ = colorSpace == 1;
    bool isPQ = false;
    properties.GetValue("KakaduConvertFromPQ", isPQ);
    constexpr TRV::Matrix3 kXYZ{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    // Whether this holds a matrix is what the other methods take as the sign of a PQ picture, so
    // one from earlier properties must go.
    mFromPQ.reset();
    // XYZ components need no primaries: the identity leaves just the step from XYZ to BT.2020.
    if (isPQ) mFromPQ = MakeMatrixToRec2020(mIsXYZ ? kXYZ : GetMatrixToXYZ(properties));
}

AVFrame* JPEG2000Decompressor::DecodeFrame(const void* data, uint64_t size) {
    const std::span bytes(static_cast<const uint8_t*>(data), size);
    const size_t first = FindCodestream(bytes, 0);
    if (first == size) return nullptr; // the decoder would answer with an older picture
    // One byte on, or the search would find the first codestream again. An interlaced clip whose
    // sample has a single codestream gets `size` here and is decoded whole.
    const size_t second = mFieldType == kProgressive ? size : FindCodestream(bytes, first + 1);
    AVFrame* frame = second >= size ? mDecoder.Decode(data, size) : WeaveFields(bytes, second);
    if (!frame) return nullptr;
    // Changes the label and moves no samples, so the new format must have the layout of the old.
    frame->format = FindNamedFormat(static_cast<AVPixelFormat>(frame->format));
    // FindColorModel in PictureWriter.cpp reads this as the BT.2020 matrix; an unspecified one
    // would be guessed from code attributes or height. A matrix that the stream names stays.
    if (mFromPQ && frame->colorspace == AVCOL_SPC_UNSPECIFIED) frame->colorspace = AVCOL_SPC_BT2020_NCL;
    return frame;
}

AVFrame* JPEG2000Decompressor::WeaveFields(std::span<const uint8_t> data, size_t second) {
    const AVFrame* field = mDecoder.Decode(data.data(), second);
    if (!field) return nullptr;
    mWoven.reset(av_frame_alloc());
    if (!mWoven) return nullptr;
    mWoven->format = field->format;
    mWoven->width = field->width;
    mWoven->height = 2 * field->height;
    if (av_frame_copy_props(mWoven.get(), field) < 0 || av_frame_get_buffer(mWoven.get(), 0) < 0) return nullptr;
    // DescribeSource in PictureWriter.cpp pairs the rows of 4:2:0 chroma by field for frames
    // marked so.
    ffmpeg::MarkInterlaced(*mWoven);

    // The first codestream is the field shown first. With kLowerFirst it takes rows 1, 3, 5, and
    // the second, at 1 - firstRow, takes 0, 2, 4.
    const int firstRow = mFieldType == kLowerFirst ? 1 : 0;
    // Copied before the next call of the decoder, so that the first field need not outlive it.
    CopyField(*field, firstRow, *mWoven);
    field = mDecoder.Decode(data.data() + second, data.size() - second);
    const bool isAlike = field && field->format == mWoven->format && field->width == mWoven->width &&
                         2 * field->height == mWoven->height;
    // CopyField trusts the sizes: a second field larger than the first would be written past the
    // end of mWoven.
    if (!isAlike) return nullptr;
    CopyField(*field, 1 - firstRow, *mWoven);
    return mWoven.get();
}

/// Codestreams often don't tell which colours their components are; the file does.
AVPixelFormat JPEG2000Decompressor::FindNamedFormat(AVPixelFormat decoded) const {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(decoded);
    const bool isThreeDeep = decoded == AV_PIX_FMT_RGB48LE || decoded == AV_PIX_FMT_XYZ12LE;
    // The scaler converts XYZ12 to RGB by itself. With a PQ matrix, which already starts from XYZ,
    // that would happen twice, so such a picture goes on under an RGB label.
    if (isThreeDeep && mIsXYZ && !mFromPQ) return AV_PIX_FMT_XYZ12LE;
    const bool isColor = isThreeDeep || (format.flags & AV_PIX_FMT_FLAG_RGB && format.nb_components >= 3);
    const auto* order = std::ranges::find(kComponentOrders, mComponentOrder, &ComponentOrder::mOrder);
    if (!isColor) return decoded;
    // An order of 0, the default, matches no entry. Three deep components then count as RGB, even
    // if the decoder called them XYZ.
    if (order == std::end(kComponentOrders)) return isThreeDeep ? AV_PIX_FMT_RGB48LE : decoded;
    const AVPixelFormat named = isThreeDeep || format.comp[0].depth > 8 ? order->mDeepFormat : order->mFormat;
    // An order with alpha doesn't fit three components: 0x03000102 on RGB24 would read four bytes
    // for each pixel of three, so the decoded format stays.
    return av_pix_fmt_desc_get(named)->nb_components == format.nb_components ? named : decoded;
}

bool JPEG2000Decompressor::WritePicture(const AVFrame& frame, const host::Picture& picture) {
    // `frame` may be the very frame that mWoven owned, so this local has to live until the
    // function returns.
    const auto woven = std::move(mWoven); // as large as the picture, and needed no longer
    if (!mFromPQ) return IntraDecompressor::WritePicture(frame, picture);
    const zelmediatypes::PixelFormat floats = QB::SDKToBEPixelFormat(MakePixelFormatName("BGra"));
    const int width = picture.bounds.right - picture.bounds.left, height = picture.bounds.bottom - picture.bounds.top;
    const host::Picture light = host::AllocatePicture(floats, width, height);
    // Here the floats still carry the PQ curve; the loop below makes them linear.
    if (!IntraDecompressor::WritePicture(frame, light)) return false;
    const SV::PQColorSpace curve(false, false);
    for (int row = 0; row < height; ++row) {
        auto* pixels = reinterpret_cast<float*>(light.pixels.get() + static_cast<ptrdiff_t>(row) * light.rowBytes);
        // Works in place, row by row. The matrix handed in decides the resulting primaries, here
        // BT.2020.
        curve.ConvertPixelsToRec709(pixels, pixels, width, false, mFromPQ->data());
    }
    constexpr int32_t kConverted = 0;
    return SV_Convert(light.pixels.get(), light.rowBytes, SV_ZELPixelFormatToSVPixelFormat(floats),
                      picture.pixels.get(), picture.rowBytes, SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat),
                      width, height, 4) == kConverted;
}

} // namespace Pakrill
