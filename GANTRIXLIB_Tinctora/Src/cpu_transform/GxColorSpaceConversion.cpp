/*
 * Converts a frame's pixels in place from one colour space to another and then tags the frame with
 * the new one. GxConvertFrameColorSpace checks the format and picks a path: frames the host can
 * read are converted in one call, while the others pass row by row through a buffer of floats.
 * Both paths end in SConversion::nRun, where a negative result means failure. GxConvertRowToLinear
 * uses the same call for a single row.
 */
#include "cpu_transform/GxColorSpaceConversion.h"

#include "Truvane/ConvertFrame.h"
#include "frame_buffers/GxComplexFrameBuffer.h"

#include <utility>
#include <vector>

namespace Tinctora {
namespace {

using zelmediatypes::color::ColorManagementSettings;
using zelmediatypes::color::ColorSpace;

constexpr ptrdiff_t kFloatPixelBytes = 4 * sizeof(float);

struct SConversion {
    ColorSpace from, to;
    // Held by reference, so the settings must outlive the conversion.
    const ColorManagementSettings& settings;

    // Format and stride are the same on both sides, which lets callers pass one buffer as source
    // and destination.
    int nRun(const void* source, void* destination, uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
             ptrdiff_t stride) const {
        return TRV::ConvertFrame(source, destination, int32_t(width), int32_t(height), from, format, stride, to, format,
                                 stride, settings);
    }
};

/// The host's 16 bits have their white at 32767, and it knows neither red first nor big-endian samples.
bool bHostCanRead(const SGxFrameBufferFormat& format) {
    if (format.nChannelOrder == GxFormat::kOrderRGB) return false;
    return format.nPrecision == GxFormat::k8Bit || (format.nPrecision == GxFormat::kFloat && !format.bBigEndian);
}

int nConvertDirectly(CGxComplexFrameBuffer& frame, const SConversion& conversion) {
    // Whatever is not 8-bit here is float, since bHostCanRead has turned 16-bit frames away.
    const auto format = frame.GetFormat().nPrecision == GxFormat::k8Bit ? TRV::kBGRA8 : TRV::kBGRAFloat;
    void* pixels = frame.pvGetWritableData();
    return conversion.nRun(pixels, pixels, frame.nGetWidth(), frame.nGetHeight(), format, frame.nGetLineStride());
}

int nConvertThroughFloats(CGxComplexFrameBuffer& frame, const SConversion& conversion) {
    const uint32_t width = frame.nGetWidth();
    std::vector<float> row(size_t{4} * width);
    // The frame gives red first and the host wants blue first; swapping twice restores the order,
    // so one helper serves both ways.
    const auto swapRedAndBlue = [&] {
        for (size_t i = 0; i < row.size(); i += 4) std::swap(row[i], row[i + 2]);
    };

    for (uint32_t y = 0; y < frame.nGetHeight(); ++y) {
        frame.ReadPixelsFloat(y, 0, width, row.data());
        swapRedAndBlue();
        // What fails does so in the first row, before anything is written.
        const int result = conversion.nRun(row.data(), row.data(), width, 1, TRV::kBGRAFloat, width * kFloatPixelBytes);
        if (result < 0) return result;
        swapRedAndBlue();
        // The frame truncates to 8 bits, where the host rounds.
        if (frame.GetFormat().nPrecision == GxFormat::k8Bit)
            for (float& sample : row) sample += 0.5f / 255;
        // With half a step added, an 8-bit sample of 100.7/255 becomes 101.2/255 and is stored as
        // 101, not 100.
        frame.WritePixelsFloat(y, 0, width, row.data());
    }
    return 0;
}

} // namespace

bool bGxColorSpacesDiffer(const VmSDKGuid& a, const VmSDKGuid& b) {
    // Compares the spaces the identifiers map to, so two different identifiers can still count as
    // equal.
    return !TRV::AreColorSpacesEquivalent(QB::VmSDKColorSpaceIDtoZELColorSpace(a),
                                          QB::VmSDKColorSpaceIDtoZELColorSpace(b), TRV::kAnyPixelFormat,
                                          TRV::kAnyPixelFormat, QB::ColorTags::kMatchPrimariesAndTransfer);
}

int GxConvertFrameColorSpace(CGxComplexFrameBuffer& frame, const VmSDKGuid& from, const VmSDKGuid& to,
                             const ColorManagementSettings& settings) {
    const SGxFrameBufferFormat format = frame.GetFormat();
    const bool precisionFits = format.nPrecision == GxFormat::k8Bit || format.nPrecision == GxFormat::k16Bit ||
                               format.nPrecision == GxFormat::kFloat;
    if (format.nType != GxFormat::kRGBA || !precisionFits) return kGxUnsupportedFrameFormat;
    if (!frame.pvGetWritableData()) return TRV::kUnsupportedConversion;

    const SConversion conversion{QB::VmSDKColorSpaceIDtoZELColorSpace(from), QB::VmSDKColorSpaceIDtoZELColorSpace(to),
                                 settings};
    const int result =
        bHostCanRead(format) ? nConvertDirectly(frame, conversion) : nConvertThroughFloats(frame, conversion);
    // Tagged only after success, so that a failed conversion leaves the old tag in place.
    if (result >= 0) frame.SetColorSpaceID(to);
    return result;
}

void GxConvertRowToLinear(const void* first, void* second, unsigned count, const SGxColorSpaceHolder* holder) {
    // Without a colour space the second row is left as it was.
    if (!holder || !holder->poColorSpace) return;
    const ColorSpace& space = *holder->poColorSpace;
    const ColorManagementSettings defaults;
    const SConversion conversion{space, TRV::ZELColorSpaceToEquivalentLinearColorSpace(space), defaults};
    conversion.nRun(first, second, count, 1, TRV::kBGRAFloat, count * kFloatPixelBytes);
}

} // namespace Tinctora
