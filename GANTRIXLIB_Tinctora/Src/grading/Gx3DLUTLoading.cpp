/*
 * Fills a LUT from a file or from bytes in memory. bLoadFile asks the cache first and otherwise
 * reads the file and hands its bytes to bLoadFromMemory, which lets the known forms try them in
 * turn and then lengthens short rows. A failed load leaves the LUT without table, path or shaper.
 */
#include "grading/Gx3DLUT.h"

#include "grading/GxColorTransformation.h"
#include "grading/GxLUTCache.h"
#include "grading/GxLUTForms.h"
#include "grading/GxTextScanner.h"
#include "services/GxError.h"
#include "services/GxFile.h"
#include "services/GxGlobalSettings.h"
#include "services/GxHeapBuffer.h"
#include "services/GxPaths.h"

namespace Tinctora {

using namespace GxLUTForms;

namespace {

// This comes to 209715200 bytes, or 200 MiB.
constexpr uint64_t kLargestFile = 200 << 20;
constexpr uint32_t kCurveSamples = 1024;

struct SForm {
    EResult (*read)(CGx3DLUT&, std::string_view, SRequest);
    bool isText;
};
// The order counts: the first form that loads the bytes or declares them failed ends the search,
// and later ones never see them.
constexpr SForm kForms[] = {{ReadFloatBlob, false}, {ReadPackedCube, false},   {ReadLook, true},
                            {ReadKeywords, true},   {ReadCommentedCube, true}, {ReadIntegerGrid, true}};

// The setting is read before the argument is looked at, so it gets its default entry even when
// upsampling was asked for.
bool bUpsamples(bool isAskedFor) {
    CGxStorage* const settings = CGxGlobalSettings::poGetInstance()->poGetUserSettings();
    return settings->bGetOrAddBool("ColorTransforms.AlwaysUpsampleToPoT", false) || isAskedFor;
}

/// Answers false, for the failures to return.
bool bMakeEmpty(CGx3DLUT& lut) {
    lut.Clear();
    lut.SetShaper(nullptr);
    return false;
}

} // namespace

bool CGx3DLUT::bLoadFile(const CGxString& path, bool upsample, int32_t kind, bool curveFallback) {
    const CGxString found = bGxIsAbsolutePath(path) ? path : CGxGlobalSettings::poGetInstance()->sFindLUT(path, "");
    // Taken before the content is read, so a file that changes in the meantime does not get its
    // newer stamp attached to older content.
    mFileStamp = SGxFileStamp::Read(found);
    const SGxLUTLoad load = {found, mFileStamp, bUpsamples(upsample), kind, curveFallback};
    CGxFile file;
    if (!file.bOpen(found, CGxFile::kRead, CGxFile::kOpenExisting, /*bUnbuffered=*/true) || !file.bGetFileTimes())
        return bMakeEmpty(*this);
    mTime = file.tGetModificationTime();
    if (CGxLUTCache::Get().bShareLoaded(*this, load)) {
        mFilePath = found;
        return true;
    }

    CGxHeapBuffer content;
    if (!content.bReadFromFile(file, 0, CGxHeapBuffer::kWholeFile, 0, kLargestFile)) return bMakeEmpty(*this);
    file.Close();
    GxSplitPath(found, nullptr, nullptr, &mName, nullptr);
    if (!bLoadFromMemory(content.pGetData(), content.nGetSize(), load.upsample, kind, curveFallback)) return false;
    // The path can be set only after parsing, which empties the LUT and its path with it.
    mFilePath = found;
    CGxLUTCache::Get().AddLoaded(*this, load);
    return true;
}

bool CGx3DLUT::bLoadFromMemory(const void* data, size_t size, bool upsample, int32_t kind, bool curveFallback) {
    return (bParse(data, size, upsample, kind, curveFallback) && bUpsample1D()) || bMakeEmpty(*this);
}

// Between attempts the LUT is emptied, so that no form starts from what an earlier one left
// behind. Running out of memory counts as a failed load.
bool CGx3DLUT::bParse(const void* data, size_t size, bool upsample, int32_t kind, bool curveFallback) try {
    const SRequest request = {bUpsamples(upsample), kind};
    const std::string_view bytes(static_cast<const char*>(data), size);
    bMakeEmpty(*this);
    for (const SForm& form : kForms) {
        const EResult result = form.read(*this, form.isText ? GxWithoutByteOrderMark(bytes) : bytes, request);
        if (result == EResult::kLoaded) return true;
        bMakeEmpty(*this);
        if (result == EResult::kFailed) return false;
    }
    // A curve file yields a row, so it is not tried when the request rules rows out.
    return curveFallback && request.bAccepts(/*is3D=*/false) && bLoadCurveFile(bytes);
} catch (const std::bad_alloc&) {
    return bMakeEmpty(*this);
}

bool CGx3DLUT::bLoadCurveFile(std::string_view text) {
    bMakeEmpty(*this);
    CGxColorTransformation transformation;
    std::unique_ptr<CGxError> ignored;
    if (!transformation.bLoad(text, ignored, /*tryLUT=*/false, /*fromMemory=*/true) ||
        !bSetSize(kCurveSamples, /*is3D=*/false) || !transformation.Sample(mTable.get(), kCurveSamples))
        return bMakeEmpty(*this);
    // Sampling has filled the front of the table with three floats per entry. They are spread to
    // four in place, with an alpha of 1.
    ExpandRGBToRGBA(mTable.get(), mTable.get(), kCurveSamples, 1);
    return true;
}

} // namespace Tinctora
