#include "shaders/GxOperandLUTs.h"

#include "grading/Gx3DLUT.h"
#include "services/GxFileOperations.h"
#include "shaders/GxReplaceInIndex.h"

namespace Tinctora {

CGxOperandLUTs::CGxOperandLUTs() = default;
CGxOperandLUTs::~CGxOperandLUTs() = default;

const CGx3DLUT* CGxOperandLUTs::poGet(const CGxString& path, bool& exists) {
    const CGx3DLUT* const known = mLUTs.poFind(path);
    // Not by opening it: a file that may not be read is there, and fails to load.
    exists = known || bGxFileExists(path, /*bScan=*/true);
    if (known || !exists) return known;
    auto lut = std::make_unique<CGx3DLUT>();
    return lut->bLoadFile(path, /*upsample=*/false) ? &GxReplaceInIndex(mLUTs, path, std::move(lut)) : nullptr;
}

void CGxOperandLUTs::DropReplaced() {
    GxDeleteFromIndexIf(mLUTs, [](const CGx3DLUT& lut) { return lut.bIsReplaced(); });
}

} // namespace Tinctora
