/*
 * Develops raw pixels through the image engine: levels, gain, an optional matrix and a lookup
 * table, then the precision and channel order of the destination. The caller's memory serves
 * directly as engine planes where its layout allows. Otherwise the source is imported as floats,
 * and a result that has no plane to go to is exported or converted at the end. RunChain records
 * the steps first and then runs them together.
 */
#include "CameraRaw/RDControlColor.h"
#include "CameraRaw/SonyRawDevelopment.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "services/GxSharedBuffer.h"

#include <algorithm>

namespace Zarquin {
namespace {

using Buffer = CGxFastFrameBuffer;
using Plane = Tinctora::CGxRef<Buffer::Plane>;
using namespace GxPrecision;
using GxChannelOrder::kARGB;
using GxChannelOrder::kBGRA;

// One packed format: its four-character name, and the precision and channel order the engine must
// produce for it. Names with an x have no alpha, so their fourth channel is not filled.
struct EngineFormat {
    char name[5];
    uint32_t precision;
    bool hasAlpha;
    uint32_t channelOrder;
};
constexpr EngineFormat kFormats[] = {
    {"bgra", k8Bit, true, kBGRA},  {"bgrx", k8Bit, false, kBGRA},  //
    {"Bgra", k15Bit, true, kBGRA}, {"Bgrx", k15Bit, false, kBGRA}, //
    {"BGra", kFloat, true, kBGRA}, {"BGrx", kFloat, false, kBGRA}, //
    {"argb", k8Bit, true, kARGB},  {"xrgb", k8Bit, false, kARGB},  //
    {"Argb", k15Bit, true, kARGB}, {"Xrgb", k15Bit, false, kARGB}, //
    {"ARgb", kFloat, true, kARGB}, {"XRgb", kFloat, false, kARGB},
};

/// Null for a format that only the host's renderer makes.
const EngineFormat* FindFormat(VmPixelFormat name) {
    const auto found =
        std::ranges::find(kFormats, name, [](const EngineFormat& format) { return MakePixelFormatName(format.name); });
    return found == std::end(kFormats) ? nullptr : found;
}

bool Init(Buffer& buffer, const SonyRawPixels& pixels, uint32_t precision) {
    return buffer.bInit(pixels.width, pixels.height, false, precision, GxColorModel::kRGBA, GxChannelOrder::kRGBA);
}

/// The caller's memory as a plane; null unless it lies as the engine's own planes do.
Plane Wrap(void* memory, int32_t rowBytes, uint32_t precision, const SonyRawPixels& pixels) {
    // Widened before multiplying: 32768 rows of 65536 bytes make 2^31, one more than an int32_t
    // holds.
    const Plane plane = Plane::Adopt(new Buffer::Plane(memory, uint64_t{1} * pixels.height * rowBytes, 0));
    return Buffer::bCanUseBuffer(*plane, pixels.width, pixels.height, rowBytes, precision, false) ? plane : nullptr;
}

bool ImportAsFloats(Buffer& working, const SonyRawPixels& pixels) {
    constexpr uint32_t kFourComponents = 3;
    // A failed attempt to attach planes may have set the buffer up already, so it starts afresh.
    working.Reset();
    return Init(working, pixels, kFloat) && working.bAllocate() &&
           working.bImport({.nLayout = kFourComponents,
                            .nPrecision = k16Bit,
                            .pvData = pixels.source,
                            .nStride = static_cast<uint32_t>(pixels.sourceRowBytes)});
}

/// Levels, gain and matrix in one step, from a code to its place in the table; both count from 0 to 1.
bool RecordLight(Buffer& chain, float gain, const RDControlColor& color) {
    // The white and black levels must differ, and so must the ends of the level range. For
    // example, with black 512, white 4608, gain 1 and levels from 0 to 2, code 2560 is (2560 -
    // 512) / 4096 = 0.5 in light and 0.25 in the table. By the formula below, 2560 / 4096 / 2 =
    // 0.3125, and the offset of -0.0625 brings it to the same 0.25.
    const float perCode = gain / static_cast<float>(color.mWhiteLevel - color.mBlackLevel);
    const float span = color.mLevelMax - color.mLevelMin;
    const float scale = RDControlColor::kLastCode * perCode / span;
    const float offset = (-static_cast<float>(color.mBlackLevel) * perCode - color.mLevelMin) / span;
    // The last pair, 1 and 0, leaves the fourth channel unchanged.
    if (!color.mMatrixEnabled) return chain.bScaleAndOffset(scale, offset, scale, offset, scale, offset, 1, 0);

    CGx3x4Matrix matrix;
    for (int row = 0; row < 3; ++row) {
        // The matrix has to act on scaled and offset values, M(s * x + o). With rows that sum to 1
        // this equals s * M * x + o, so the scale goes into the coefficients and the offset stays
        // as it is.
        for (int column = 0; column < 3; ++column) matrix.m[row][column] = color.mMatrix[3 * row + column] * scale;
        matrix.m[row][3] = offset; // every row of the matrix sums to 1
    }
    return chain.bApplyColorMatrix(matrix, true);
}

/// Develops `working` into `target`, which may be the same, in one pass over the rows.
bool RunChain(Buffer& working, Buffer& target, uint32_t precision, const EngineFormat* format, float gain,
              const RDControlColor& color) {
    // The mask 8 is bit 3, the fourth channel. Alpha is filled with 1 before the channel order
    // changes, while it still is the fourth of RGBA.
    constexpr uint32_t kFourthChannel = 8, kAllProcessors = 0;
    working.SetDeferred(true);
    // The clone collects the steps, and bRunRecipes then applies them to working. The table is
    // applied to floats, so the target precision comes after it.
    const Buffer::Ptr chain = working.poClone(Buffer::kCloneShare);
    return chain && chain->bConvertPrecision(kFloat) && RecordLight(*chain, gain, color) &&
           chain->bApplyLUT(color.mLut, true) && chain->bConvertPrecision(precision) &&
           (!format || !format->hasAlpha || chain->bFillChannels(kFourthChannel, 0, 0, 0, 1)) &&
           chain->bSetChannelOrder(format ? format->channelOrder : kBGRA) &&
           working.bRunRecipes(target, chain->GetRecordedRecipes(), kAllProcessors);
}

/// The buffer still calls its order RGBA, so this changes only the precision.
bool Export(const Buffer& working, const EngineFormat& format, const SonyRawPixels& pixels) {
    constexpr uint32_t kFourComponents = 2;
    return working.bExport({.nPacking = kFourComponents,
                            .nPrecision = format.precision,
                            .pvData = pixels.destination,
                            .nStride = static_cast<uint32_t>(pixels.destinationRowBytes)});
}

} // namespace

Development DevelopSonyRawPixelsInEngine(const SonyRawPixels& pixels, float gainValue, float gainBase,
                                         const RDControlColor& color) {
    // Without a format there is neither a plane nor an export, and the result leaves as BGRA
    // floats through ConvertDevelopedPixels.
    const EngineFormat* format = FindFormat(pixels.destinationFormat);
    const Plane destination =
        format ? Wrap(pixels.destination, pixels.destinationRowBytes, format->precision, pixels) : nullptr;
    // Without a plane to write to, the result needs room as floats, and the source goes there first.
    const Plane source = destination ? Wrap(pixels.source, pixels.sourceRowBytes, k16Bit, pixels) : nullptr;
    const float gain = gainValue / gainBase;

    Buffer working;
    // When attached, working reads the caller's 16-bit source without a copy. If any of these
    // steps fails, the import below copies it instead.
    const bool isAttached = source && Init(working, pixels, k16Bit) && working.bAttachPlanes(source.poGet());
    if (!isAttached && !ImportAsFloats(working, pixels)) return Development::engineFailed;

    bool isDone = false;
    // Source and destination are the same memory and both were accepted as planes, so one buffer
    // serves as input and output.
    if (isAttached && pixels.destination == pixels.source) {
        isDone = RunChain(working, working, format->precision, format, gain, color);
    } else if (destination) {
        // Here working may be attached or imported; either way the result goes straight into the
        // caller's memory.
        Buffer target;
        isDone = Init(target, pixels, format->precision) && target.bAttachPlanes(destination.poGet()) &&
                 RunChain(working, target, format->precision, format, gain, color);
    } else if (RunChain(working, working, kFloat, format, gain, color)) {
        // The plain float result is handed over, and the converter's own outcome is returned.
        if (!format) return ConvertDevelopedPixels(working.pGetRow(0, 0), working.GetFormat().nGetLineStride(), pixels);
        isDone = Export(working, *format, pixels);
    }
    return isDone ? Development::done : Development::engineFailed;
}

} // namespace Zarquin
