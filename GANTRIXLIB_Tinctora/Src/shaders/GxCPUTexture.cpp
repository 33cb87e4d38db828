/*
 * Loads a color lookup table from a file, or copies one from memory, and settles which texture
 * target it belongs to. The index-based class also enters each of its tables in the given index.
 */
#include "shaders/GxCPUTexture.h"

#include "shaders/TextureTargets.h"

namespace Tinctora {

CGxLUTTexture::CGxLUTTexture(const CGxString& sKey, unsigned nTarget) : mKey(sKey), mTarget(nTarget) {
    const bool takesAny = nTarget == GxTextureTarget::kNone;
    bLoadFile(sKey, false, takesAny ? kAnyKind : nGxGetLUTKindFor(nTarget));
    // With no target requested, every kind is accepted, so the target follows from what was
    // loaded.
    if (takesAny) mTarget = nGxGetTargetOf(*this);
}

CGxLUTTexture::CGxLUTTexture(const CGx3DLUT& source) : mTarget(nGxGetTargetOf(source)) {
    CopyFrom(source);
    SetName(source.sGetName());
}

CGxCPUTexture::CGxCPUTexture(CGxIndex<CGxCPUTexture, 0>& index, const CGxString& sKey, unsigned nTarget)
    : CGxLUTTexture(sKey, nTarget) {
    mEntry.Enter(index, this);
}

} // namespace Tinctora
