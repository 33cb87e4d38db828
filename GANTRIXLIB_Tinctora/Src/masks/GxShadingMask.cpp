/*
 * Manages a mask as a whole: its data block, its shape for a frame, its raster edges and its keys.
 * The contours live in a counted CData block that undo snapshots share, so an edit calls
 * MakeDataUnique before it changes anything and looks up contours afterwards. For a frame,
 * UpdateShape draws presets and vignettes into the first contour and refines the contours, after
 * which rows can be scanned. Key edits go to the active contour and end with NotifyChanged.
 */
#include "masks/GxShadingMask.h"

#include "masks/GxMaskContour.h"
#include "masks/GxTypedNotify.h"

#include <algorithm>
#include <new>

namespace Tinctora {
namespace {

constexpr uint32_t kReservedContours = 128;
constexpr uint32_t kUndoBytesOfMask = 272;

bool bIsNear(double a, double b) { return std::abs(a - b) <= kGxKeyTolerance; }

} // namespace

CGxShadingMask::CData::CData() {
    AddClassId<CData>();
    Reserve(kReservedContours);
    Add(poActiveContour = new CContour);
}

// Delegating first means that the destructor runs if copying a contour throws, which frees those
// copied so far. The contour made by the default constructor has to go before the copies come in.
CGxShadingMask::CData::CData(const CData& other) : CData() {
    poActiveContour = nullptr;
    DeleteAll();
    Reserve(std::max(kReservedContours, other.nGetCount()));
    sName = other.sName;
    for (const CContour* contour : other) Add(new CContour(*contour));
    // The active contour is found by its index, as the pointer of the other block means nothing
    // here.
    poActiveContour = poGetAt(other.nFind(other.poActiveContour));
}

CGxShadingMask::CData::~CData() { DeleteAll(); }

// Counts the room for the pointers, not the contours behind them: 128 pointers of 8 bytes make
// 1024.
uint32_t CGxShadingMask::CData::nGetUndoSize() const { return sizeof(CContour*) * nGetCapacity(); }

CGxShadingMask::CGxShadingMask(uint32_t kind, CGxRef<CData> data)
    : mName("*mask" + CGxString(nGetObjectId())), mData(std::move(data)), mKind(kind) {
    AddClassId<CGxShadingMask>();
}

CGxShadingMask::CGxShadingMask(uint32_t kind) : CGxShadingMask(kind, CGxRef<CData>::Adopt(new CData)) {}

// Copies the contours deeply. The copy gets a name from its own object id, and since mBuilt isn't
// taken over, a vignette is drawn anew at the next UpdateShape.
CGxShadingMask::CGxShadingMask(const CGxShadingMask& other)
    : CGxShadingMask(other.mKind, CGxRef<CData>::Adopt(new CData(*other.mData))) {
    mReferenceSize = other.mReferenceSize;
    mVignette = other.mVignette;
}

IGxXMLObject* CGxShadingMask::Clone() const {
    // Callers get null instead of an exception when memory runs out.
    try {
        return new CGxShadingMask(*this);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void CGxShadingMask::AdoptData(CGxRef<CData> data) {
    mData = std::move(data);
    mBuilt.reset(); // it told of the contour of the other block
    // Hands the current editor to the contours of the new block, which haven't met it.
    SetEditor(poGetEditor());
}

void CGxShadingMask::MakeDataUnique() {
    // With a single owner there is nothing to protect and no copy is made. Otherwise pointers to
    // contours taken before this call still lead into the old, shared block.
    if (mData->nGetRefCount() > 1) AdoptData(CGxRef<CData>::Adopt(new CData(*mData)));
}

// A snapshot is just one more reference to the block, so it costs no copy until the next edit. The
// caller owns that reference.
CGxUndoData* CGxShadingMask::poGetUndoData() { return CGxRef<CData>(mData).poDetach(); }

void CGxShadingMask::poSetUndoData(CGxUndoData* data) {
    // The snapshot stays shared with the undo system, so the next edit copies it first. Data of
    // another class is ignored.
    if (CData* snapshot = poGxCast<CData>(data)) AdoptData(CGxRef<CData>::Share(snapshot));
}

uint32_t CGxShadingMask::nGetUndoSize() const {
    return mData->nGetUndoSize() + mName.nGetCapacity() + kUndoBytesOfMask;
}

void CGxShadingMask::Reset() {
    AdoptData(CGxRef<CData>::Adopt(new CData));
    // Zero means not yet known; the next UpdateShape puts in the frame size.
    mReferenceSize = {};
    CallEditor();
}

void CGxShadingMask::SetStoredName(const CGxString& name) {
    MakeDataUnique();
    mData->sName = name;
}

void CGxShadingMask::SetEditor(IGxKeyframeEditor* editor) {
    CGxKeyframeEditorInterface::SetEditor(editor);
    for (CContour* contour : *mData) contour->SetEditor(editor);
}

void CGxShadingMask::NotifyChanged() { GxGetMaskDistributor().BroadcastChanged(this); }

bool CGxShadingMask::bIsEmpty() const {
    // A preset or vignette counts as filled even before its contour is drawn.
    return mKind == kFree && std::all_of(mData->begin(), mData->end(), std::mem_fn(&CContour::bIsEmpty));
}

void CGxShadingMask::SetActiveContour(uint32_t index) {
    if (mData->poGetAt(index) == mData->poActiveContour) return;
    MakeDataUnique();
    if (mData->poActiveContour) mData->poActiveContour->DeselectInnerPoints();
    // Looked up again by index, because MakeDataUnique may have replaced the contours.
    mData->poActiveContour = mData->poGetAt(index);
}

void CGxShadingMask::SnapToContour(CGx2Vector& result, CGx2Vector query, double maxDistance, uint32_t side) {
    // The caller gets its own point back when there is no active contour.
    result = query;
    int index;
    double parameter;
    if (mData->poActiveContour) mData->poActiveContour->bSnap(result, query, maxDistance, side, index, parameter);
}

void CGxShadingMask::UpdateVignette(CContour& contour, CGx2Vector size) {
    // Skips the redraw while size and parameters are those of the last one. AdoptData clears
    // mBuilt, as a new block may hold a different contour.
    if (mBuilt && mBuilt->size == size && bIsNear(mBuilt->parameters.fMidpoint, mVignette.fMidpoint) &&
        bIsNear(mBuilt->parameters.fRoundness, mVignette.fRoundness) &&
        bIsNear(mBuilt->parameters.fFeather, mVignette.fFeather))
        return;
    // A vignette is drawn in the pixels of the present frame, so its reference size follows the
    // frame.
    mReferenceSize = size;
    contour.MakeShape(kVignette, size, mVignette);
    mBuilt = SBuiltVignette{mVignette, size};
}

void CGxShadingMask::UpdateShape(uint32_t width, uint32_t height) {
    const CGx2Vector size{double(width), double(height)};
    if (mReferenceSize.x <= kGxKeyTolerance || mReferenceSize.y <= kGxKeyTolerance) mReferenceSize = size;
    CContour* first = mData->poGetAt(0);
    if (first && mKind == kVignette) {
        UpdateVignette(*first, size);
    } else if (first && mKind != kFree) {
        first->MakeShape(mKind, mReferenceSize);
        // A preset is drawn once, in its reference frame, and is an ordinary contour from then on.
        // A vignette keeps its kind and is redrawn when the frame changes.
        mKind = kFree;
    }
    // Its reference frame may have been a thumbnail.
    const CGx2Vector pixel = mReferenceSize / size;
    for (CContour* contour : *mData) contour->RefineFor(std::min(pixel.x, pixel.y));
}

CGx2Vector CGxShadingMask::PrepareForFrame(const GxPoint& frameSize) {
    UpdateShape(std::max(frameSize[0], 0), std::max(frameSize[1], 0));
    // The scale from reference to frame coordinates, valid after UpdateShape has settled the
    // reference size: 1920 / 192 = 10.
    return CGx2Vector{double(frameSize[0]), double(frameSize[1])} / mReferenceSize;
}

void CGxShadingMask::SetFrameRect(const CGxRect& frame, bool allocateTables) {
    const uint32_t width = std::max(frame.nGetWidth(), 0), height = std::max(frame.nGetHeight(), 0);
    UpdateShape(width, height);
    for (CContour* contour : *mData) contour->UpdateGeometry();
    if (!allocateTables) return;
    // Row r owns the records from rowOffsets[r] up to rowOffsets[r + 1], hence one entry more than
    // there are rows.
    mEdgeTable.rowOffsets.assign(size_t(height) + 1, 0);
    mEdgeTable.records.clear();
    mEdgeTable.records.reserve(2 * size_t(height));
    mEdgeTable.nFrameWidth = width;
    mEdgeTable.nFrameHeight = height;
}

void CGxShadingMask::BuildRasterEdges(double y, double x0, double x1, uint32_t width, uint32_t row, float* output,
                                      bool collect) {
    // Rows beyond the table are ignored, and so is collecting before SetFrameRect has allocated
    // it.
    if (collect && size_t(row) + 1 >= mEdgeTable.rowOffsets.size()) return;
    for (CContour* contour : *mData) {
        contour->ScanRow(y, x0, x1, width, row, output, collect);
        if (collect) contour->nAppendEdges(mEdgeTable.records);
    }
    if (!collect) return;
    // Records are simply appended, so rows must come in order from 0 without gaps. Two records in
    // row 0 and three in row 1 give the offsets 0, 2, 5.
    mEdgeTable.rowOffsets[row + 1] = uint32_t(mEdgeTable.records.size());
    if (row == 0) {
        mEdgeTable.fStartX = x0;
        mEdgeTable.fEndX = x1;
    }
}

void CGxShadingMask::SetTime(double time) {
    for (CContour* contour : *mData) contour->SetTime(time);
}

void CGxShadingMask::ShiftKeyTimes(double offset, bool skipStatic) {
    for (CContour* contour : *mData) contour->ShiftKeyTimes(offset, skipStatic);
}

void CGxShadingMask::RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool skipStatic) {
    for (CContour* contour : *mData) contour->RemapKeyTimes(mapping, forward, skipStatic);
}

bool CGxShadingMask::bIsAnimated() const {
    return std::any_of(mData->begin(), mData->end(), std::mem_fn(&CContour::bIsAnimated));
}

double CGxShadingMask::fGetFirstKeyTime(uint32_t& kind) const {
    const CContour* active = mData->poActiveContour;
    // With points selected, the contour is told to look at the selection. DBL_MAX stands for no
    // key.
    return active ? active->fGetFirstKeyTime(active->GetEditSet().bHasSelection, kind) : DBL_MAX;
}

double CGxShadingMask::fGetNextKeyTime(double time, uint32_t& kind) const {
    const CContour* active = mData->poActiveContour;
    // A time before the one asked about stands for no next key.
    return active ? active->fGetNextKeyTime(time, active->GetEditSet().bHasSelection, kind) : time - 1;
}

void CGxShadingMask::DeleteKey(double time) {
    if (!mData->poActiveContour) return;
    MakeDataUnique();
    // Taken after MakeDataUnique; an earlier reference would change the snapshot instead.
    CContour& active = *mData->poActiveContour;
    active.DeleteKey(time, active.GetEditSet().bHasSelection);
    NotifyChanged();
}

void CGxShadingMask::MoveKey(double from, double to) {
    if (!mData->poActiveContour) return;
    MakeDataUnique();
    CContour& active = *mData->poActiveContour;
    active.MoveKey(from, to, active.GetEditSet().bHasSelection);
    NotifyChanged();
}

} // namespace Tinctora
