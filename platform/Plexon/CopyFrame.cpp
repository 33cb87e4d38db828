/*
 * Copies a frame into another through a device's queue. `Describe` turns both frames into a
 * `Side`, and `Plan` works out the colour conversion. Equal layouts without a conversion need just
 * a copy of the block; otherwise the program "CopyFrame" runs over the area. A side in the host's
 * memory gets a device block for the time of the call, written before the launch if needed and
 * read back afterwards if it is the destination.
 */
#include "Plexon/GPUVideoFrames.h"
#include "Truvane/ConvertFrame.h"
#include "Zorvik/DeviceMemory.h"
#include "Zorvik/Launch.h"

#include <algorithm>
#include <cstring>

namespace PX::GPUFrameManipulators {
namespace {

using QB::ColorTags::TransferCharacteristic;

// The program "CopyFrame" has the same enumerations and records.
enum Samples : int32_t { kRGBAFloat, kRGBAHalf, kBGRAFloat, kBGRA16, kBGRA8 };
// A curve reaches the program as its index here, so kPQ is 2, and the order must match the
// program's.
constexpr TransferCharacteristic kCurves[] = {TransferCharacteristic::kLinear, TransferCharacteristic::kBT709,
                                              TransferCharacteristic::kPQ, TransferCharacteristic::kHLG,
                                              TransferCharacteristic::kACEScct};

// Equality decides whether a plain copy will do. "BGra" and "BGrx" differ in `hasAlpha` alone, and
// still go through the program.
struct Layout {
    Samples samples;
    int32_t pitch; ///< pixels
    int32_t hasAlpha;

    bool operator==(const Layout&) const = default;
};

struct Conversion {
    int32_t isNeeded = false, decode = 0, encode = 0;
    float exponent = TRV::ColorConversion::kRec709Exponent, scale = 1, matrix[3][3] = {};
};

struct KnownFormat {
    char name[5];
    Samples samples;
    bool hasAlpha;
};

constexpr KnownFormat kFormats[] = {
    {"@CDA", kRGBAFloat, true}, {"@CDX", kRGBAFloat, false}, {"@CDa", kRGBAHalf, true}, {"@CDx", kRGBAHalf, false},
    {"BGra", kBGRAFloat, true}, {"BGrx", kBGRAFloat, false}, {"Bgra", kBGRA16, true},   {"Bgrx", kBGRA16, false},
    {"bgra", kBGRA8, true},     {"bgrx", kBGRA8, false},
};

/// The source or the destination.
struct Side {
    Layout layout;
    uint64_t size;    ///< from the first pixel to the last
    void* hostPixels; ///< null for a device's frame
    ZV::DeviceRef device = {};
    void* block = nullptr;
};

std::optional<Side> Describe(const VideoFrameRef& frame) {
    const auto pixels = frame.Query<IVideoFrame2DPixelMemoryAccess>();
    if (!pixels) return std::nullopt;
    const auto* format = std::ranges::find(kFormats, VmPixelFormat(frame->GetPixelFormat()),
                                           [](const KnownFormat& each) { return MakePixelFormatName(each.name); });
    if (format == std::end(kFormats)) return std::nullopt;

    const zelmediatypes::Rect bounds = frame->GetBounds();
    const int32_t pitch = pixels->GetRowBytes() / pixels->GetBytesPerPixel();
    // Also turns away rows stored bottom-up, whose negative row bytes give a negative pitch.
    if (pitch < bounds.GetWidth()) return std::nullopt;
    // The last row counts without its gap, behind which the memory may end. With 100 x 10 pixels
    // of 4 bytes and a pitch of 128 that is (128 * 9 + 100) * 4 = 5008 bytes, not 5120.
    const uint64_t size = (uint64_t(pitch) * (bounds.GetHeight() - 1) + bounds.GetWidth()) * pixels->GetBytesPerPixel();
    Side side{{format->samples, pitch, format->hasAlpha}, size, pixels->GetPixels()};
    // A frame with this interface must offer ICompletionEventVideoFrame too. For others `device`
    // and `block` stay null, by which `CopyFrame` knows the host's side.
    if (const auto memory = frame.Query<IGPUVideoFrameMemoryAccess>()) {
        side.device = frame.Query<ICompletionEventVideoFrame>()->GetDevice();
        side.block = memory->GetDeviceMemory();
    }
    return side;
}

// Gives a default Conversion when the colours can stay, and nothing when TRV::PlanConversion finds
// no way, which makes `CopyFrame` fail.
std::optional<Conversion> Plan(const zelmediatypes::color::ColorSpace& from, const zelmediatypes::color::ColorSpace& to,
                               const zelmediatypes::color::ColorManagementSettings& settings) {
    if (from.empty() || to.empty() || (from.primaries == to.primaries && from.transfer == to.transfer))
        return Conversion();
    const std::optional<TRV::ColorConversion> plan = TRV::PlanConversion(from, to, settings);
    if (!plan) return std::nullopt;
    const auto indexOf = [](TransferCharacteristic curve) {
        return int32_t(std::ranges::find(kCurves, curve) - kCurves);
    };
    Conversion conversion{
        .isNeeded = true, .decode = indexOf(plan->mDecode), .encode = indexOf(plan->mEncode), .scale = plan->mScale};
    std::memcpy(conversion.matrix, plan->mMatrix, sizeof(conversion.matrix));
    return conversion;
}

} // namespace

int32_t CopyFrame(const VideoFrameRef& destination, const VideoFrameRef& source, int32_t,
                  const zelmediatypes::color::ColorManagementSettings& settings) {
    std::optional<Side> from = Describe(source), to = Describe(destination);
    if (!from || !to) return host::kOperationFailed;
    const int32_t width = source->GetBounds().GetWidth(), height = source->GetBounds().GetHeight();
    // Null when both frames lie with the host; this is refused below, as are frames of two
    // devices.
    const ZV::DeviceRef device = from->device ? from->device : to->device;
    const std::optional<Conversion> conversion = Plan(source->GetColorSpace(), destination->GetColorSpace(), settings);
    if (!device || (to->device && to->device != device) || !conversion ||
        destination->GetBounds().GetWidth() != width || destination->GetBounds().GetHeight() != height)
        return host::kOperationFailed;

    ZV::DeviceQueue& queue = *device->GetQueue();
    // Width and height are equal by now, so equal layouts mean equal sizes and `to->size` holds
    // for both. A frame copied onto itself needs no work.
    if (from->layout == to->layout && !conversion->isNeeded)
        return from->block == to->block ? host::kNoError : queue.Copy(from->block, to->block, to->size, nullptr, false);

    // A host's frame passes as it is through a block of its own, which is read back whole. So the gaps between its rows
    // go there first: they may be another picture's pixels.
    std::shared_ptr<void> passage;
    // One side at most is without a device here. Once its `block` is set, the launch treats it
    // like any other.
    if (Side* const onHost = !from->device ? &*from : !to->device ? &*to : nullptr) {
        passage = ZV::AllocateDeviceMemory(device, onHost->size);
        if (!passage) return host::kNoBuffer;
        onHost->block = passage.get();
        // A source is needed in any case. A destination without gaps is overwritten whole, so its
        // upload is spared; at width 100 and pitch 128, 28 pixels after a row would otherwise come
        // back undefined.
        if (onHost == &*from || onHost->layout.pitch != width)
            if (const int32_t result = queue.Write(onHost->hostPixels, onHost->block, 0, onHost->size); result < 0)
                return result;
    }
    const int32_t result = ZV::LaunchOverArea(device, "CopyFrame", "CopyFrame", width, height, from->block,
                                              from->layout, to->block, to->layout, width, height, *conversion);
    // `passage` owns the block until the function returns, and so beyond this read.
    return result < 0 || to->device ? result : queue.Read(to->block, 0, to->hostPixels, to->size);
}

} // namespace PX::GPUFrameManipulators
