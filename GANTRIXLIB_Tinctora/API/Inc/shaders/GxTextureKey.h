#pragma once

#include "cpu_context/GxTextureUnit.h"
#include "foundation/GxIndex.h"
#include "foundation/GxString.h"

#include <cstdint>

/// "/1D", "/2D", "/3D" or "/RECT" for one of `GxTextureTarget`; else null.
const char* GxTextureTargetSuffix(unsigned nTarget);

/// What an index of textures knows one by: its key with the suffix of its target, "grade.cube/3D".
CGxString sGxGetTextureIndexKey(const CGxString& sKey, unsigned nTarget);

/** Keeps a texture in an index for as long as it lives, unless a newer one of the same key takes its place.
 *  The index must outlive it. */
template <class Texture>
class CGxTextureIndexEntry {
public:
    CGxTextureIndexEntry() = default;
    CGxTextureIndexEntry(const CGxTextureIndexEntry&) = delete;
    CGxTextureIndexEntry& operator=(const CGxTextureIndexEntry&) = delete;
    ~CGxTextureIndexEntry() {
        if (mIndex && mIndex->poFind(mIndexKey) == mTexture) mIndex->bSet(mIndexKey, nullptr);
    }

    /// Once at most.
    void Enter(CGxIndex<Texture, 0>& index, Texture* texture) {
        mIndexKey = sGxGetTextureIndexKey(texture->sGetKey(), texture->nGetTarget());
        mTexture = texture;
        mIndex = &index;
        index.bSet(mIndexKey, texture);
    }

private:
    CGxIndex<Texture, 0>* mIndex = nullptr;
    const Texture* mTexture = nullptr;
    CGxString mIndexKey;
};
