/*
 * Turns frames and script variables into what a kernel launch takes: pointers, sizes, image
 * descriptors, bound textures and parameter blocks. SGxDeviceFrame copies these facts out of a
 * frame once, and the launches read them from there. bGxFade shows the whole path: bind the
 * sources, upload the parameters, run the kernel on the target.
 */
#include "gpu_compositing/DeviceFrame.h"

#include "gpu_compositing/GxDeviceAssets.h"
#include "gpu_compositing/GxDeviceMemory.h"
#include "services/GxScriptParser.h"
#include "shaders/GxZVTexture.h"

namespace Tinctora {

SGxDeviceFrame::SGxDeviceFrame(const PX::VideoFrameRef& frame)
    : pPixels(GetGPUVideoFrameMemoryAccess(frame)),
      nWidth(frame->GetBounds().GetWidth()),
      nHeight(frame->GetBounds().GetHeight()),
      nRowBytes(frame.Query<PX::IVideoFrame2DPixelMemoryAccess>()->GetRowBytes()),
      format(frame->GetPixelFormat()) {}

bool SGxDeviceFrame::bGoesWith(const SGxDeviceFrame& target) const {
    // A format with 0 bytes per pixel is one that the device code has no layout for.
    return ZV::GetDeviceBytesPerPixel(format) != 0 && ZV::GetDeviceBytesPerPixel(target.format) != 0 &&
           nWidth == target.nWidth && nHeight == target.nHeight;
}

ZV::ImageDescriptor SGxDeviceFrame::Describe(EGxImageSlot eSlot) const {
    return GxDescribeImage(pPixels, nWidth, nHeight, nRowBytes, format, eSlot);
}

bool SGxDeviceFrame::bBind(ZV::Texture& texture, const ZV::DeviceRef& device, const char* sModule,
                           const char* sName) const {
    // Point filtering hands the kernel stored pixels without blending neighbours, and clamping
    // repeats the edge for coordinates outside the frame.
    return bGxLoadAndBindZVTexture(&texture, device, sModule, sName, pPixels, nRowBytes, nWidth, nHeight, 0,
                                   ZV::kAddressClamp, ZV::kFilterPoint, format, false);
}

PX::VideoFrameRef GxCreateFrameLike(const ZV::DeviceRef& device, const PX::VideoFrameRef& model,
                                    bool bHardwareResident) {
    const zelmediatypes::Rect bounds = model->GetBounds();
    PX::VideoFrameRef frame;
    PX::CreateGPUVideoFrame(frame, device, model->GetPixelFormat(), bounds.GetWidth(), bounds.GetHeight(),
                            model->GetPixelAspectRatio(), QB::FieldType::progressive, {}, model->GetColorSpace(), 0, 0,
                            0, {}, {}, bHardwareResident);
    return frame;
}

bool bGxFade(const ZV::DeviceRef& device, const SGxDeviceFrame& target, const SGxDeviceFrame& from,
             const SGxDeviceFrame& to, const GxArgument::Vector& amounts) {
    constexpr char kModule[] = "COMPOP_FADE";
    ZV::Texture first, second;
    // The names must match the textures of the module. The second bind is skipped when the first
    // fails.
    if (!from.bBind(first, device, kModule, "texture0_RECT") || !to.bBind(second, device, kModule, "texture1_RECT"))
        return false;
    const std::shared_ptr<void> block = pvGxUploadParameters(device, &amounts, 1);
    // The block is held in a local until the launch call has returned. Mind the argument order:
    // the second texture comes before the target and the first one after the block.
    return block &&
           nGxRunKernel<GxLayout::TwoImages>(device, kModule, "ShaderKernel_COMPOP_FADE", target.nWidth, target.nHeight,
                                             second, target.pPixels, block, first, target.nGetPitch(), target.format,
                                             target.nWidth, target.nHeight) >= 0;
}

GxArgument::Vector GxReadVector(const CGxScriptParser* poParser, std::string_view sName) {
    GxArgument::Vector vector{};
    char acComponent[64];
    // Two characters stay free for the dot and the component letter, so a name is cut after 62
    // characters.
    const size_t nLength = sName.copy(acComponent, sizeof(acComponent) - 2);
    acComponent[nLength] = '.';
    for (size_t i = 0; poParser && i < vector.size(); ++i) {
        // For "overlayData" the four lookups are "overlayData.x", "overlayData.y", "overlayData.z"
        // and "overlayData.w". Only the last character changes between them.
        acComponent[nLength + 1] = "xyzw"[i];
        vector[i] = static_cast<float>(poParser->fGetVariable({acComponent, nLength + 2}, 0));
    }
    return vector;
}

std::shared_ptr<void> pvGxUploadVariables(const ZV::DeviceRef& device, const CGxScriptParser* poParser,
                                          std::string_view sNames) {
    std::array<GxArgument::Vector, 16> block;
    size_t nCount = 0;
    for (size_t nBegin = 0, nEnd = 0; nBegin < sNames.size(); nBegin = nEnd + 1) {
        // The last name has no blank after it; find then returns npos and the minimum takes the
        // end of the text. Two blanks in a row would yield an empty name that still takes up a
        // vector.
        nEnd = std::min(sNames.find(' ', nBegin), sNames.size());
        // The vectors follow the order of the names, which must therefore match the kernel's
        // parameter layout. A 17th name makes at() throw std::out_of_range.
        block.at(nCount++) = GxReadVector(poParser, sNames.substr(nBegin, nEnd - nBegin));
    }
    return pvGxUploadParameters(device, block.data(), nCount);
}

} // namespace Tinctora
