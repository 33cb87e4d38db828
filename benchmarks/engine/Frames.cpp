/*
 * Builds the test frames and times work on them in such a way that both sides of a comparison pay
 * alike for memory. Operations run on clones that share the frame's planes, while yardsticks write
 * into a buffer that is either kept through the runs or allocated in each. Both go through
 * MeasureWithNewPages. CompareWithCopy chooses between the two kinds of buffer by checking whether
 * the operation left the result in another plane.
 */
#include "engine/Frames.h"

#include "Benchmark.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cstring>
#include <malloc.h>
#include <stdexcept>

namespace benchmark {
namespace {

using Fast = CGxFastFrameBuffer;
using Memory = CGxAlignedPtr<uint8_t[]>;

Memory Allocate(size_t bytes) { return Memory(static_cast<uint8_t*>(GxAlignedAlloc(bytes))); }

/// New memory is new to the process in every run, whatever the heap has left over from the one before.
double MeasureWithNewPages(const std::function<void()>& work) {
    return Measure([&] {
        work();
        // Trimming is part of the timed run on both sides. It can return only memory that is
        // already free, so the work has to drop its frames and buffers before it ends.
        malloc_trim(0);
    });
}

double MeasureWriting(size_t bytes, bool intoNewMemory, const std::function<void(uint8_t*)>& write) {
    const Memory old = Allocate(bytes);
    // The new buffer is a temporary that lives until write returns and is freed before the heap is
    // trimmed.
    return MeasureWithNewPages([&] { write(intoNewMemory ? Allocate(bytes).get() : old.get()); });
}

size_t BytesOf(const Fast& frame) { return frame.GetFormat().nGetPlaneSize() * frame.GetFormat().nGetPlaneCount(); }

} // namespace

Fast::Ptr MakeFrame(uint32_t precision, bool planar) {
    auto frame = std::make_unique<Fast>(kFrameWidth, kFrameHeight, false, GxPrecision::k8Bit, GxColorModel::kRGBA,
                                        GxChannelOrder::kRGBA);
    if (!frame->bAllocate()) throw std::bad_alloc();
    for (uint32_t y = 0; y < kFrameHeight; ++y) {
        uint8_t* row = frame->pGetRow(0, y);
        // The sum reaches 644 and wraps around in the byte. For i = 402 and y = 90 it is 6 + 10 +
        // 100 = 116.
        for (uint32_t i = 0; i < 4 * kFrameWidth; ++i) row[i] = i / 64 + y / 9 + i % 4 * 50;
    }
    // Converting only after the fill gives the same picture in whatever precision and layout is
    // asked for.
    if (!frame->bSetPlanar(planar) || !frame->bConvertPrecision(precision)) throw std::bad_alloc();
    return frame;
}

double MeasureCopy(size_t bytes, bool intoNewMemory) {
    const std::vector<uint8_t> source(bytes, 1);
    return MeasureWriting(bytes, intoNewMemory, [&](uint8_t* memory) { std::memcpy(memory, source.data(), bytes); });
}

double MeasureSwscale(const Fast& frame, AVPixelFormat from, AVPixelFormat to, bool intoNewMemory, int flags,
                      uint32_t width, uint32_t height) {
    const std::unique_ptr<SwsContext, decltype(&sws_freeContext)> context(
        sws_getContext(kFrameWidth, kFrameHeight, from, width, height, to, flags ? flags : SWS_POINT, nullptr, nullptr,
                       nullptr),
        sws_freeContext);
    if (!context) throw std::runtime_error("libswscale does not convert these formats");
    const int stride = frame.GetFormat().nGetLineStride(), sourceStrides[] = {stride, stride, stride, stride};
    return MeasureWriting(
        av_image_get_buffer_size(to, width, height, kGxAlignment), intoNewMemory, [&](uint8_t* memory) {
            uint8_t* planes[4];
            int strides[4];
            // The alignment must be the one used for the buffer size above, or the planes could
            // reach past the end of the buffer.
            av_image_fill_arrays(planes, strides, memory, to, width, height, kGxAlignment);
            sws_scale(context.get(), frame.GetRows(0).data(), sourceStrides, 0, kFrameHeight, planes, strides);
        });
}

double MeasureOnFrame(const Fast& frame, const FrameOperation& operation) {
    return MeasureWithNewPages([&] {
        if (!operation(*frame.poClone(Fast::kCloneShare))) throw std::runtime_error("the operation failed");
    });
}

void CompareWithCopy(const char* what, const Fast& frame, const FrameOperation& operation) {
    const double ours = MeasureOnFrame(frame, operation);
    const Fast::Ptr result = frame.poClone(Fast::kCloneShare);
    // One more run, outside the timing, because its result is needed for the size and the plane. A
    // failure would already have thrown in MeasureOnFrame.
    operation(*result);
    const bool intoNewMemory = result->poGetPlane(0) != frame.poGetPlane(0);
    // From 8 bits to floats, for example, this copies the 16 bytes a pixel of the result, not the
    // 4 of the source.
    PrintRow(what, ours, MeasureCopy(std::max(BytesOf(frame), BytesOf(*result)), intoNewMemory), "memcpy");
}

} // namespace benchmark
