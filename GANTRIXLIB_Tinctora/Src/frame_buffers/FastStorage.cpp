/*
 * Manages the storage and description of a frame buffer through three states: empty, initialised
 * with a format, and allocated with planes. `bInit` sets the format, then `bAllocate` or
 * `bAttachPlanes` supplies the planes, and `ReleaseBuffers` goes back one state while `Reset`
 * empties everything. Planes are reference-counted, so clones can share them until
 * `bMakePlanesUnique` separates them. Recorded steps travel with clones and reformatted buffers,
 * which is why the format of the stored planes is looked up separately from the current one.
 */
#include "frame_buffers/GxFastFrameBuffer.h"

#include "frame_buffers/PixelMemory.h"
#include "pixel_kernels/MemoryKernels.h"

#include <algorithm>

using Ptr = CGxFastFrameBuffer::Ptr;
using SFormat = CGxFastFrameBuffer::SFormat;

namespace {

bool HoldsAligned(const Tinctora::CGxHeapBuffer& buffer, uint64_t bytes) {
    return buffer.pGetData() && buffer.nGetRoom() >= bytes &&
           reinterpret_cast<uintptr_t>(buffer.pGetData()) % kGxAlignment == 0;
}

// Besides being large enough and aligned, a plane must not waste too much memory. Were the factor
// 1.5, a plane of 1000 bytes would accept a capacity of at most 1499.
bool CanBePlane(const Tinctora::CGxHeapBuffer& buffer, uint64_t planeSize) {
    return HoldsAligned(buffer, planeSize) &&
           buffer.nGetCapacity() <
               static_cast<uint64_t>(CGxFastFrameBuffer::kMaxCapacityInPlanes * static_cast<double>(planeSize));
}

/// The first plane that holds one of the channels, or the number of planes.
uint32_t FindPlane(const SFormat& format, uint32_t channels) {
    // A mask of 0 matches no plane, so it too yields the number of planes. `HasChannel` relies on
    // this, and a selected channel of 0 therefore means that none is selected.
    uint32_t plane = 0;
    while (plane < format.nGetPlaneCount() && !(format.nGetChannelMask(plane) & channels)) ++plane;
    return plane;
}

bool HasChannel(const SFormat& format, uint32_t channel) {
    return FindPlane(format, channel) < format.nGetPlaneCount();
}

} // namespace

CGxFastFrameBuffer::CGxFastFrameBuffer() = default;

CGxFastFrameBuffer::CGxFastFrameBuffer(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision,
                                       uint32_t nColorModel, uint32_t nChannelOrder, bool bBottomUp, bool bMirrored) {
    // The result is dropped: after a refused format the buffer is simply still empty.
    bInit(nWidth, nHeight, bPlanar, nPrecision, nColorModel, nChannelOrder, bBottomUp, bMirrored);
}

CGxFastFrameBuffer::CGxFastFrameBuffer(const SFormat& format) { bInit(format); }

CGxFastFrameBuffer::~CGxFastFrameBuffer() = default;

bool CGxFastFrameBuffer::bInit(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision,
                               uint32_t nColorModel, uint32_t nChannelOrder, bool bBottomUp, bool bMirrored) {
    return bInit({nWidth, nHeight, bPlanar, nPrecision, nColorModel, nChannelOrder, bBottomUp, bMirrored});
}

bool CGxFastFrameBuffer::bInit(const SFormat& format) {
    // `Reset` replaces `mFormat`, so a reference to it would change before it is used below.
    const SFormat wanted = format; // it may be this buffer's own
    SFormat oneRow = wanted;
    // Validity is first tested with a single row. A format that fails here, or a height out of
    // range, is refused while the buffer still keeps its planes and description.
    oneRow.nHeight = 1;
    if (!oneRow.bIsValid() || wanted.nHeight == 0 || wanted.nHeight > kMaxSide) return false;

    if (mState != EState::kEmpty) Reset();
    // A format that is only invalid at its full height gets this far, so this failure leaves the
    // buffer empty rather than unchanged.
    if (!wanted.bIsValid()) return false;
    mFormat = mRecordedFrom = wanted;
    mState = EState::kInitialised;
    return true;
}

CGxFastFrameBuffer::PlaneRef CGxFastFrameBuffer::NewPlane(const SFormat& format) {
    return GxAllocatePixelMemory(format.nGetPlaneSize());
}

// Makes a plane for a channel that has no data yet: alpha becomes opaque, any other channel zero.
// Gives null when the allocation fails.
CGxFastFrameBuffer::PlaneRef CGxFastFrameBuffer::NewFilledPlane(const SFormat& format, uint32_t nChannel) {
    PlaneRef plane = NewPlane(format);
    const Unit value = nChannel == GxChannel::kAlpha ? GetOpaqueUnit(format.nPrecision) : Unit{};
    if (plane) ptMakeMaskRecipe(value)->Run(plane->pGetData(), nullptr, format.nGetPlaneUnits());
    return plane;
}

// Copies the plane as whole units, so both planes must have the size that the format implies.
CGxFastFrameBuffer::PlaneRef CGxFastFrameBuffer::NewCopiedPlane(const SFormat& format, const Plane& source) {
    PlaneRef plane = NewPlane(format);
    if (plane)
        ptMakeCopyOrFillRecipe(true, true, 0)->Run(plane->pGetData(), source.pGetData(), format.nGetPlaneUnits());
    return plane;
}

bool CGxFastFrameBuffer::bAllocate() {
    if (mState != EState::kInitialised) return false;
    // Planes are collected locally first. If a later one fails, the earlier ones are freed on
    // return and the buffer stays initialised.
    std::array<PlaneRef, kMaxPlanes> planes;
    for (uint32_t p = 0; p < mFormat.nGetPlaneCount(); ++p)
        if (!(planes[p] = NewPlane(mFormat))) return false;
    mPlanes = std::move(planes);
    mRecordedFrom = mFormat;
    mState = EState::kAllocated;
    return true;
}

bool CGxFastFrameBuffer::bAttachPlanes(Plane* p0, Plane* p1, Plane* p2, Plane* p3) {
    if (mState != EState::kInitialised) return false;
    Plane* const planes[kMaxPlanes] = {p0, p1, p2, p3};
    for (uint32_t p = 0; p < kMaxPlanes; ++p) {
        const bool bNeeded = p < mFormat.nGetPlaneCount();
        // Exactly the planes that the format needs must be given: with three planes, `p0` to `p2`
        // are required and `p3` must be null. All are checked before the first is taken, so a
        // refusal changes nothing.
        if (planes[p] ? !bNeeded || !CanBePlane(*planes[p], mFormat.nGetPlaneSize()) : bNeeded) return false;
    }
    for (uint32_t p = 0; p < kMaxPlanes; ++p) mPlanes[p] = PlaneRef::Share(planes[p]);
    mRecordedFrom = mFormat;
    mState = EState::kAllocated;
    return true;
}

// Tells whether one buffer can hold the whole image, all planes together. The caller's stride must
// equal the one computed here, since rows are found by that stride alone. Unlike `CanBePlane`, it
// sets no upper limit on the capacity.
bool CGxFastFrameBuffer::bCanUseBuffer(const Tinctora::CGxHeapBuffer& buffer, uint32_t nWidth, uint32_t nHeight,
                                       uint32_t nLineStride, uint32_t nPrecision, bool bPlanar) {
    uint32_t nOwnStride = 0;
    const uint64_t nSize = nGetImageSize(nWidth, nHeight, nPrecision, bPlanar, &nOwnStride);
    return nSize != 0 && nOwnStride == nLineStride && HoldsAligned(buffer, nSize);
}

void CGxFastFrameBuffer::ReleaseBuffers() {
    // The recorded steps belong to the pixels being let go, and must not be applied to planes
    // allocated later. The format stays, so `bAllocate` may follow directly.
    mRecipes.clear();
    mPlanes = {};
    if (mState == EState::kAllocated) mState = EState::kInitialised;
}

void CGxFastFrameBuffer::Reset() {
    // The old contents move into the local object and are released when it goes out of scope.
    CGxFastFrameBuffer empty;
    Swap(empty);
}

// Every member that makes up the state has to be listed here. One left out would survive `Reset`,
// and would stay with the wrong object in `poReformat`.
void CGxFastFrameBuffer::Swap(CGxFastFrameBuffer& other) {
    std::swap(mPlanes, other.mPlanes);
    std::swap(mState, other.mState);
    std::swap(mFormat, other.mFormat);
    std::swap(mForwardMatrix, other.mForwardMatrix);
    std::swap(mInverseMatrix, other.mInverseMatrix);
    std::swap(mBayerPattern, other.mBayerPattern);
    std::swap(mSelectedChannel, other.mSelectedChannel);
    std::swap(mDeferred, other.mDeferred);
    std::swap(mRecipes, other.mRecipes);
    std::swap(mRecordedFrom, other.mRecordedFrom);
}

// Keeps the description consistent with the new format: a Bayer pattern survives only for raw
// colour models, and a selected channel only if some plane still holds it.
void CGxFastFrameBuffer::AdoptFormat(const SFormat& format) {
    mFormat = format;
    if (!GxColorModel::bIsRaw(format.nColorModel)) mBayerPattern = GxBayerPattern::kNone;
    if (!HasChannel(format, mSelectedChannel)) mSelectedChannel = 0;
}

// The own format must be set before this call, because it decides whether the pattern and the
// selected channel can be taken over.
void CGxFastFrameBuffer::CopyDescriptionFrom(const CGxFastFrameBuffer& other) {
    mForwardMatrix = other.mForwardMatrix;
    mInverseMatrix = other.mInverseMatrix;
    bSetBayerPattern(other.mBayerPattern);
    mSelectedChannel = HasChannel(mFormat, other.mSelectedChannel) ? other.mSelectedChannel : 0;
}

Ptr CGxFastFrameBuffer::poClone(uint32_t nMode) const {
    Ptr clone = std::make_unique<CGxFastFrameBuffer>(mFormat);
    if (mState == EState::kEmpty) return clone;
    clone->CopyDescriptionFrom(*this);
    clone->mDeferred = mDeferred;
    clone->mRecipes = mRecipes;
    clone->mRecordedFrom = mRecordedFrom;
    // Any mode other than copy or share yields a clone with the description but without planes,
    // left in the initialised state.
    if (mState != EState::kAllocated || (nMode != kCloneCopy && nMode != kCloneShare)) return clone;

    // The planes may still be laid out in another format than `mFormat`, so they are counted and
    // copied by their stored one. The clone has the same recorded steps and start format, and so
    // reads them the same way.
    const SFormat& stored = GetFormatOfPlanes();
    for (uint32_t p = 0; p < stored.nGetPlaneCount(); ++p)
        if (!(clone->mPlanes[p] = nMode == kCloneShare ? mPlanes[p] : NewCopiedPlane(stored, *mPlanes[p])))
            return nullptr;
    clone->mState = EState::kAllocated;
    return clone;
}

Ptr CGxFastFrameBuffer::poReformat(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision,
                                   uint32_t nColorModel, uint32_t nChannelOrder, bool bBottomUp, bool bMirrored,
                                   bool bAllocatePlanes) {
    return poReformat({nWidth, nHeight, bPlanar, nPrecision, nColorModel, nChannelOrder, bBottomUp, bMirrored},
                      bAllocatePlanes);
}

// This object takes on the new format, and the returned one holds the former planes and
// description, ready to be converted from. The new buffer is completed before the swap, so on null
// this object is unchanged.
Ptr CGxFastFrameBuffer::poReformat(const SFormat& format, bool bAllocatePlanes) {
    Ptr other = std::make_unique<CGxFastFrameBuffer>();
    if (!other->bInit(format) || (bAllocatePlanes && !other->bAllocate())) return nullptr;
    other->CopyDescriptionFrom(*this);
    other->mDeferred = mDeferred;
    other->mRecipes = mRecipes;
    Swap(*other);
    return other;
}

bool CGxFastFrameBuffer::bMakePlanesUnique() {
    if (mState != EState::kAllocated) return false;
    for (PlaneRef& plane : mPlanes) {
        // A count of 1 means that nobody else holds the plane. With counts of 2, 1 and 2, only the
        // first and third are copied.
        if (!plane || plane->nGetRefCount() == 1) continue;
        PlaneRef copy = NewCopiedPlane(GetFormatOfPlanes(), *plane);
        // Planes already replaced stay replaced. Their pixels are the same, so the image is
        // intact, but the remaining ones may still be shared.
        if (!copy) return false;
        plane = std::move(copy);
    }
    return true;
}

// Changes only how the stored bytes are read, and moves none of them. Height and orientation stay.
// The width may differ as long as both widths are padded to the same line stride.
bool CGxFastFrameBuffer::bReinterpretFormat(uint32_t nWidth, bool bPlanar, uint32_t nPrecision, uint32_t nColorModel,
                                            uint32_t nChannelOrder) {
    const SFormat format = {nWidth,      mFormat.nHeight, bPlanar,           nPrecision,
                            nColorModel, nChannelOrder,   mFormat.bBottomUp, mFormat.bMirrored};
    const bool bSameBytes = format.nGetLineStride() == mFormat.nGetLineStride() &&
                            format.nGetPlaneCount() == mFormat.nGetPlaneCount() &&
                            format.nGetBytesPerComponent() == mFormat.nGetBytesPerComponent();
    if (!bHoldsPixels() || !format.bIsValid() || !bSameBytes) return false;
    if (format.nGetChannelCount() != mFormat.nGetChannelCount()) return false;
    AdoptFormat(format);
    return true;
}

uint8_t* CGxFastFrameBuffer::pGetRow(uint32_t nPlane, uint32_t nRow) const {
    Plane* plane = poGetPlane(nPlane);
    // The product needs 64 bits: row 70000 at a stride of 65536 starts at byte 4587520000, beyond
    // the 32-bit range. The row is not compared with the height, so callers must keep it in range.
    return plane ? plane->pGetData() + uint64_t{nRow} * GetFormatOfPlanes().nGetLineStride() : nullptr;
}

std::array<uint8_t*, CGxFastFrameBuffer::kMaxPlanes> CGxFastFrameBuffer::GetRows(uint32_t nRow) const {
    return {pGetRow(0, nRow), pGetRow(1, nRow), pGetRow(2, nRow), pGetRow(3, nRow)};
}

void* CGxFastFrameBuffer::pvGetChannelData(uint32_t nChannels) const {
    return pGetRow(FindPlane(mFormat, nChannels), 0);
}

void CGxFastFrameBuffer::ClearOddRows(uint32_t nPlane, uint32_t nFirst, uint32_t nLast) {
    if (!bHoldsPixels() || !poGetPlane(nPlane)) return;
    const RecipePtr clear = ptMakeMaskRecipe(Unit{});
    // Setting the lowest bit moves an even start to the next odd row, and `nLast` is included.
    // With 8 rows, a range of 2 to 20 clears rows 3, 5 and 7.
    for (uint32_t nRow = nFirst | 1; nRow <= std::min(nLast, mFormat.nHeight - 1); nRow += 2)
        clear->Run(pGetRow(nPlane, nRow), nullptr, mFormat.nGetLineUnits());
}

void CGxFastFrameBuffer::Fill32(void* pvDestination, uint32_t nPattern, size_t nCount) {
    GxFillWords(pvDestination, nPattern, nCount);
}

bool CGxFastFrameBuffer::bSetBayerPattern(uint32_t nPattern) {
    if (!GxColorModel::bIsRaw(mFormat.nColorModel)) return false;
    mBayerPattern = nPattern;
    return true;
}

// The caller owns the copy, which later changes to this buffer do not affect.
std::unique_ptr<CGx3x4Matrix> CGxFastFrameBuffer::poCopyMatrix(bool bInverse) const {
    return std::make_unique<CGx3x4Matrix>(GetMatrix(bInverse));
}

bool CGxFastFrameBuffer::bSelectChannel(uint32_t nChannel) {
    // A refusal keeps the earlier selection.
    if (!HasChannel(mFormat, nChannel)) return false;
    mSelectedChannel = nChannel;
    return true;
}

uint32_t CGxFastFrameBuffer::nGetSelectedPlane() const {
    // Without a selection, `FindPlane` would give the number of planes, which is no valid index,
    // so plane 0 stands in.
    return HasChannel(mFormat, mSelectedChannel) ? FindPlane(mFormat, mSelectedChannel) : 0;
}
