/*
 * Runs the same operators through the CPU compositing engine and the GPU one, and compares the two
 * pictures. Upload puts the scene's CPU frame on the device as the GPU engine's input,
 * RenderOnDevice renders it into result, and RenderAlike renders on both sides and sets output
 * against result. Device pictures are read back as four floats per pixel before they are compared.
 * After the scene's size or frame changes Upload has to run again, as Show does, or the engines
 * would start from different pictures.
 */
#pragma once

#include "../cpu_compositing/Scene.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "masks/GxShadingMask.h"
#include "support/DebugEntry.h"
#include "support/DeviceFrames.h"

namespace compositing_test {

using zelmediatypes::color::ColorSpace;

/// Tests of the GPU engine, which changes nothing unless the host has acceleration.
class Accelerated : public testing::Test {
    const test_support::DebugEntry mAcceleration{"QB::IsGPUAccelerationAvailable", "true"};
    const test_support::DebugEntry mColorManagement{"QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true"};
};

inline std::vector<float> Samples(const CGxComplexFrameBuffer& picture) {
    const uint32_t width = picture.nGetWidth();
    std::vector<float> rgba(size_t{4} * width * picture.nGetHeight());
    // Row y starts at float 4 * y * width: in a picture 8 wide, row 2 starts at 64.
    for (uint32_t y = 0; y < picture.nGetHeight(); ++y) picture.ReadPixelsFloat(y, 0, width, &rgba[4 * y * width]);
    return rgba;
}

inline Painter PainterOf(const PX::VideoFrameRef& frame) {
    // The frame is read back once, when the painter is made, not at each pixel. RenderAlike relies
    // on this to remember the input as it was before a render.
    return [rgba = test_support::ReadDeviceFrame(frame), width = frame->GetBounds().GetWidth()](int x, int y) {
        const float* const pixel = &rgba[4 * (y * width + x)];
        return Color{pixel[0], pixel[1], pixel[2], pixel[3]};
    };
}

// The local reference ends here, so the returned mask lives only as long as something else, such
// as the layer, holds it.
inline CGxShadingMask& SetVignette(CGxShaderParamStorage& layer, uint32_t mode) {
    const auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kVignette));
    layer.SetShadingMask(mask.poGet());
    layer.SetVectorMaskMode(mode);
    return *mask;
}

/// The CPU's scene, and a GPU engine that knows the same "frame" on a device.
struct TwoEngines : Scene {
    explicit TwoEngines(ZV::DeviceRef on = test_support::GetOpenCLDevice(),
                        const zelmediatypes::color::ColorManagementSettings& settings = {})
        : device(std::move(on)), gpu(settings) {
        provider.bSetVideoFrame("frame", &input);
        Upload();
    }

    void Upload(const ColorSpace& space = {}, zelmediatypes::PixelFormat format = ZV::kFloatPixels) {
        input = test_support::MakeDeviceFrame(device, size[0], size[1], Samples(*frame), format, space);
    }
    void Show(const Painter& paint, int width, int height) {
        size = {width, height};
        SetFrame(Paint(paint, width, height));
        // Filled with a marker colour, so that a CPU render that writes nothing does not pass for
        // a picture.
        output = Paint(Flat(kUntouched), width, height);
        Upload();
    }

    bool RenderOnDevice(const CGxString& operators = "frame|*look") {
        // The render is handed the input frame itself; RenderAlike checks that its pixels stay as
        // they were.
        result = input;
        return gpu.bRender(operators, &provider, &result, sequence, scale, version);
    }
    /// Whether the last render on the device gave that picture.
    testing::AssertionResult Gave(const Painter& expected, float tolerance = 1e-5f) const {
        return Shows(*Paint(PainterOf(result), size[0], size[1]), expected, tolerance);
    }
    testing::AssertionResult RenderAlike(const CGxString& operators = "frame|*look", float tolerance = 0.002f) {
        const Painter before = PainterOf(input);
        if (!Render(operators) || !RenderOnDevice(operators)) return testing::AssertionFailure() << "a render failed";
        if (!Shows(*Paint(before, size[0], size[1]), PainterOf(input), 0))
            return testing::AssertionFailure() << "the input was written";
        return Shows(*output, PainterOf(result), tolerance);
    }

    ZV::DeviceRef device;
    PX::VideoFrameRef input, result;
    CGxZVCompositingEngine gpu;
    int32_t sequence = CGxZVCompositingEngine::kNoSequence;
    // Read once, after the base is built; a later change of the grading's version does not reach
    // it.
    uint32_t version = grading->nAlgorithmVersion;
};

} // namespace compositing_test
