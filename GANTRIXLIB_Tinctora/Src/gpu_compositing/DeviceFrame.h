#pragma once

// What a launch needs of a frame and of a script.

#include "Plexon/GPUVideoFrames.h"
#include "gpu_compositing/GxKernelLaunch.h"

#include <string_view>

class CGxScriptParser;

namespace Tinctora {

/** Where the pixels of a device's frame lie. It does not keep the frame alive. */
struct SGxDeviceFrame {
    /// Throws the host's exception for an empty reference, and for a frame of the host.
    explicit SGxDeviceFrame(const PX::VideoFrameRef& frame);

    /// Whether kernels can work from this frame into `target`: both have formats of a device, and one size.
    bool bGoesWith(const SGxDeviceFrame& target) const;
    /// In pixels.
    uint32_t nGetPitch() const { return Describe(kGxImageRead).pitch; }
    ZV::ImageDescriptor Describe(EGxImageSlot eSlot) const;
    /// As the texture `sName` of a module, for a launch that writes another frame.
    bool bBind(ZV::Texture& texture, const ZV::DeviceRef& device, const char* sModule, const char* sName) const;

    void* pPixels;
    uint32_t nWidth, nHeight, nRowBytes;
    zelmediatypes::PixelFormat format;
};

/// With the size, format, aspect and colour space of `model`. Empty on failure.
PX::VideoFrameRef GxCreateFrameLike(const ZV::DeviceRef& device, const PX::VideoFrameRef& model,
                                    bool bHardwareResident);

/// Each channel of `target` lies so much of the way from `from` to `to`, which may have other sizes.
bool bGxFade(const ZV::DeviceRef& device, const SGxDeviceFrame& target, const SGxDeviceFrame& from,
             const SGxDeviceFrame& to, const GxArgument::Vector& amounts);

/// The four components of a variable; zeros for one that is unknown, and without a parser.
GxArgument::Vector GxReadVector(const CGxScriptParser* poParser, std::string_view sName);
/// The parameter block of the variables in `sNames`, which blanks separate: 16 at most. Empty on failure.
std::shared_ptr<void> pvGxUploadVariables(const ZV::DeviceRef& device, const CGxScriptParser* poParser,
                                          std::string_view sNames);

} // namespace Tinctora
