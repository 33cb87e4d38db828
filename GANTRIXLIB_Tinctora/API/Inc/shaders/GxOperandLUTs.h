#pragma once

#include "foundation/GxIndex.h"

namespace Tinctora {

class CGx3DLUT;

/** The LUT files that the operator strings of one engine name. Each is loaded at its first use, and again once its file
 *  has changed. One that is deleted stays in use. */
class CGxOperandLUTs {
public:
    CGxOperandLUTs();
    ~CGxOperandLUTs();

    /// Null for a file that is missing or does not load; `exists` tells which. The LUT stays until DropReplaced.
    const CGx3DLUT* poGet(const CGxString& path, bool& exists);
    /// Before a render, when nobody uses one.
    void DropReplaced();

private:
    CGxDeletingIndex<CGx3DLUT, 1> mLUTs;
};

} // namespace Tinctora
