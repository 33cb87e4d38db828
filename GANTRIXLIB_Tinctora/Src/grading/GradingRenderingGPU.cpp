// This calls upward, into the GPU engine.

#include "gpu_compositing/GxZVCompositingEngine.h"
#include "grading/Grading.h"
#include "shaders/GxSimpleCompDataProvider.h"

namespace Tinctora {

bool CGrading::bRenderGPU(CGxZVCompositingEngine& engine, zelcore::classref::InterfaceRef<QB::IVideoFrame>* frame,
                          double time, int32_t sequenceId, double pixelSize) const {
    // The provider is given the input frame under the same name that the operator text starts
    // with.
    CGxSimpleCompDataProvider provider;
    CGxString operators = "frame";
    provider.bSetVideoFrame(operators, frame);
    BuildOperatorString(operators, provider, time);
    // The result is held back because the bad textures are noted after the engine has run, for a
    // failed render as well as a good one.
    const bool rendered = engine.bRender(operators, &provider, frame, sequenceId, pixelSize, mVersion);
    NoteBadTextures(operators, provider, time);
    return rendered;
}

} // namespace Tinctora
