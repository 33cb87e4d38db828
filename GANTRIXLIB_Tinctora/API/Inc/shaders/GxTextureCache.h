#pragma once

#include "foundation/GxSharedObject.h"
#include "shaders/GxTextureKey.h"

namespace Tinctora {

/** The texture of a file: the one in an engine's index while the file is the same, else a new one, which enters the
 *  index for as long as somebody holds it. A target of 0 takes a cube or a row. `more` goes to the constructor.
 *  Null when the file does not load. */
template <class Texture, class... More>
CGxRef<Texture> poGxShareTexture(CGxIndex<Texture, 0>& index, const CGxString& path, uint32_t target,
                                 const More&... more) {
    for (const uint32_t wanted : {target ? target : GxTextureTarget::k3D, target ? target : GxTextureTarget::k1D}) {
        // The index ignores case, and paths don't.
        Texture* const known = index.poFind(sGxGetTextureIndexKey(path, wanted));
        if (known && known->sGetKey() == path && known->GetFileStamp() == SGxFileStamp::Read(path))
            return known->nGetTarget() == wanted ? CGxRef<Texture>::Share(known) : nullptr;
    }
    const auto texture = CGxRef<Texture>::Adopt(new Texture(index, path, target, more...));
    return texture->nGetSize() != 0 ? texture : nullptr;
}

} // namespace Tinctora
