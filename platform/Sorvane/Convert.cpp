/*
 * Converts a picture from one pixel format to another, and fills one with a colour by converting a
 * single row of it. SV_Convert describes both formats by their channels, decodes a DV source to
 * packed 4:2:2 first, and leaves the rows to ConvertPicture. Where it returns kUnknownFormat, it
 * has not written to the destination.
 */
#include "Quorbit/Quorbit.h"
#include "Sorvane/DVFrame.h"
#include "Sorvane/RowConverter.h"
#include "Sorvane/Sorvane.h"
#include "Sorvane/SvPixelFormat.h"

#include <algorithm>
#include <vector>

namespace {

using namespace SV;

constexpr int32_t kConverted = 0, kUnknownFormat = 2;

} // namespace

int32_t SV_Convert(const void* source, int32_t sourceRowBytes, int32_t sourceFormat, void* destination,
                   int32_t destinationRowBytes, int32_t destinationFormat, int32_t width, int32_t height, int32_t) {
    const auto targetChannels = DescribeChannels(GetAttributes(destinationFormat));
    if (!targetChannels) return kUnknownFormat;
    // Declared out here because source may point into its pixels until the conversion is done.
    DVPicture dv;
    if (const auto* dvFormat = zelmediatypes::FindDVFormatByProperties(GetAttributes(sourceFormat))) {
        if (width != dvFormat->width || height != dvFormat->height) return kUnknownFormat;
        dv = DecodeDVFrame(source, *dvFormat);
        // Nothing is left to convert, so the rows are copied one by one, as the two strides may
        // differ.
        if (dv.format == destinationFormat) {
            for (ptrdiff_t row = 0; row < height; ++row)
                std::copy_n(dv.pixels.data() + row * dv.rowBytes, dv.rowBytes,
                            static_cast<uint8_t*>(destination) + row * destinationRowBytes);
            return kConverted;
        }
        source = dv.pixels.data();
        sourceRowBytes = dv.rowBytes;
        sourceFormat = dv.format;
    }
    const auto sourceChannels = DescribeChannels(GetAttributes(sourceFormat));
    if (!sourceChannels) return kUnknownFormat;
    // An empty picture counts as converted, but only once both formats are known.
    if (width < 1 || height < 1) return kConverted;

    const Planes from(static_cast<const uint8_t*>(source), sourceRowBytes, sourceChannels->planes, height);
    const Planes to(static_cast<uint8_t*>(destination), destinationRowBytes, targetChannels->planes, height);
    ConvertPicture(*sourceChannels, from, *targetChannels, to, width, height);
    return kConverted;
}

void SV_FillWithColor(void* pixels, int32_t rowBytes, int32_t width, int32_t height, int32_t format,
                      const uint32_t* color, int32_t) {
    // 0xAARRGGBB is a pixel of "bgra", and a picture whose rows are 0 bytes apart shows one row everywhere.
    const std::vector<uint32_t> row(static_cast<size_t>(std::max(width, 0)), *color);
    const int32_t bgra = SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat(MakePixelFormatName("bgra")));
    // With a width below 1 SV_Convert returns before it reads the row, which is empty then.
    SV_Convert(row.data(), 0, bgra, pixels, rowBytes, format, width, height, 4);
}
