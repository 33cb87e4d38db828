/*
 * Brings a picture from the recorded colours to Rec. 709 in place. Float pictures in the order B,
 * G, R are converted directly, while other formats pass through a temporary float picture of the
 * same size and are written back at the end. The rows are shared out as blocks of 16. If the
 * temporary picture cannot be allocated or filled, the original keeps its pixels.
 */
#include "ConvertFrameToRec709.h"

#include "Quorbit/Quorbit.h"
#include "Sorvane/ColorSpaces.h"
#include "Sorvane/Sorvane.h"
#include "host/QPix.h"
#include "zelcore/SharedWork.h"

#include <algorithm>

namespace Pakrill {
namespace {

// Floats, as the conversion wants them.
constexpr VmPixelFormat kBGRA = MakePixelFormatName("BGra"), kBGRX = MakePixelFormatName("BGrx");
constexpr VmPixelFormat kVUYA = MakePixelFormatName("vUYa");

/// Nits of the recorded light that become white.
constexpr float kPQWhite = 300, kRec2020White = 100, kHLGWhite = 203;

// The number of blocks is rounded up, and the inner loop stops at the height, so the last block
// may be short: 1080 rows make 68 blocks, of which the last has 8 rows. Blocks may run at the same
// time, so the operation must touch nothing but its own row.
template <class RowOperation>
void ForEachRow(const host::Picture& picture, RowOperation operation) {
    constexpr int kRows = 16;
    const int height = picture.bounds.GetHeight(), steps = (height + kRows - 1) / kRows;
    zelcore::threads::ShareWork(steps, steps, [&](int first, int end, int) {
        for (int y = first * kRows; y < std::min(end * kRows, height); ++y)
            operation(reinterpret_cast<float*>(picture.pixels.get() + static_cast<ptrdiff_t>(y) * picture.rowBytes),
                      picture.bounds.GetWidth());
    });
}

template <class ColorSpace>
void ConvertRows(const host::Picture& picture, const ColorSpace& from, float white) {
    // Diagonal, so it scales the three channels alike and mixes none of them; for pq the factor is
    // 1 / 300.
    const float matrix[9] = {1 / white, 0, 0, 0, 1 / white, 0, 0, 0, 1 / white};
    ForEachRow(picture, [&](float* row, int width) { from.ConvertPixelsToRec709(row, row, width, false, matrix); });
}

/// `picture` holds floats in the order B, G, R, A.
void ConvertPixels(const host::Picture& picture, HDRConversion from) {
    switch (from) {
    case HDRConversion::pq:
        return ConvertRows(picture, SV::PQColorSpace(), kPQWhite);
    case HDRConversion::rec2020:
        return ConvertRows(picture, SV::Rec2020ColorSpace(), kRec2020White);
    case HDRConversion::hlg:
        return ConvertRows(picture, SV::HLGColorSpace(), kHLGWhite);
    case HDRConversion::none:
        return;
    }
}

/// False when there is no way from the one format to the other.
bool Convert(const host::Picture& from, const host::Picture& to) {
    return SV_Convert(from.pixels.get(), from.rowBytes, SV_ZELPixelFormatToSVPixelFormat(from.pixelFormat),
                      to.pixels.get(), to.rowBytes, SV_ZELPixelFormatToSVPixelFormat(to.pixelFormat),
                      from.bounds.GetWidth(), from.bounds.GetHeight(), 4) == 0;
}

} // namespace

void ConvertFrameToRec709(QPixHandle handle, HDRConversion from) {
    const host::Picture& picture = host::GetPicture(handle);
    const auto name = static_cast<VmPixelFormat>(picture.pixelFormat);
    if (from == HDRConversion::none) return;
    if (name == kBGRA || name == kBGRX) return ConvertPixels(picture, from);

    // Conversions to R'G'B' know the matrix of Rec. 709 only, so these codes become floats first.
    const bool isYCbCr = picture.pixelFormat >> 32 & zelmediatypes::PixelAttribute::kYCbCr;
    host::Picture floats = host::AllocatePicture(QB::SDKToBEPixelFormat(isYCbCr ? kVUYA : kBGRA),
                                                 picture.bounds.GetWidth(), picture.bounds.GetHeight());
    if (!floats.pixels || !Convert(picture, floats)) return;
    if (isYCbCr) {
        // The Rec. 2020 matrix serves all three sources, since pq and hlg take this path too.
        ForEachRow(floats,
                   [](float* row, int width) { SV::Rec2020ColorSpace().ConvertPixelsFromYUVtoRGB(row, row, width); });
        // The rows now hold B, G, R, A although the picture was allocated as vUYa. The label has
        // to follow, because the conversion back reads its source format from it.
        floats.pixelFormat = QB::SDKToBEPixelFormat(kBGRA);
    }
    ConvertPixels(floats, from);
    Convert(floats, picture);
}

} // namespace Pakrill
