#pragma once

#include "foundation/GxSharedObject.h"
#include "frame_buffers/FrameBufferCodes.h"
#include "pixel_kernels/KernelVariants.h"
#include "services/GxAlignedAlloc.h"
#include "services/GxMatrix.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

class CGxFrameBuffer;
class CGxPropertyList;
class CGxSimpleFrameBuffer;
class CGxString;
struct CGxRect;
struct SGxRenderQuality;

namespace Tinctora {
class CGxComplexFrameBuffer;
class CGxHeapBuffer;
class CGxSharedBuffer;
} // namespace Tinctora

/** The engine's working picture on the CPU: one to four planes whose rows start at multiples of 64 bytes (128 for
 *  floats), and operations that run chains of kernels over them. `FrameBufferCodes.h` has the codes of its format.
 *
 *  A buffer is empty, initialised (it has a format) or allocated (it has planes too). Operations on pixels need the
 *  last. Planes are shared with clones and other frame buffers, and written without a copy: every holder sees it.
 *
 *  While it is deferred, the operations marked "recorded" change the format but not the pixels, and keep their recipes,
 *  which `bRunRecipes` later runs in one pass. While recipes are pending, every other operation on pixels fails.
 *
 *  One thread uses a buffer at a time. Failure is false or null, also when there is no memory for pixels. */
class CGxFastFrameBuffer {
public:
    class COpRecipe;
    class CBatch;
    using RecipePtr = std::unique_ptr<COpRecipe>;
    using RecipeList = std::vector<COpRecipe>;
    using Ptr = std::unique_ptr<CGxFastFrameBuffer>;
    using Plane = Tinctora::CGxSharedBuffer;
    /// The 16 bytes in which kernels count.
    using Unit = std::array<uint8_t, kGxUnitBytes>;

    static constexpr uint32_t kMaxPlanes = 4;
    static constexpr uint32_t kMaxSide = 0xFFFFE;
    /// Of all planes together.
    static constexpr uint64_t kMaxBytes = 0x800000000;
    /// A plane does not keep memory alive that is much larger than itself.
    static constexpr double kMaxCapacityInPlanes = 1.333;
    /// As a last row: all that there are.
    static constexpr uint32_t kAllRows = 0xFFFFFFFF;

    enum class EState : uint32_t { kEmpty, kInitialised, kAllocated };

    struct SFormat {
        uint32_t nWidth = 0;
        uint32_t nHeight = 0;
        /// A plane for each channel, in canonical order. Else one plane with four slots in each pixel.
        bool bPlanar = false;
        uint32_t nPrecision = 0;
        uint32_t nColorModel = 0;
        /// Of planes it only says how they are to be interleaved.
        uint32_t nChannelOrder = 0;
        /// The bottom row comes first in memory. (The flag of this name in `CGxFrameBuffer` means the opposite.)
        bool bBottomUp = false;
        /// Pixels lie from right to left.
        bool bMirrored = false;

        /// Whether `bInit` takes it.
        bool bIsValid() const;
        uint32_t nGetChannelCount() const;
        uint32_t nGetPlaneCount() const;
        /// The channel bits that a plane holds; 0 behind the last plane.
        uint32_t nGetChannelMask(uint32_t nPlane) const;
        uint32_t nGetBytesPerComponent() const;
        /// In one plane.
        uint32_t nGetBytesPerPixel() const;
        /// Without padding.
        uint32_t nGetRowBytes() const;
        uint32_t nGetLineStride() const;
        uint64_t nGetPlaneSize() const;
        size_t nGetLineUnits() const { return nGetLineStride() / kGxUnitBytes; }
        size_t nGetPlaneUnits() const { return nGetPlaneSize() / kGxUnitBytes; }

        bool operator==(const SFormat&) const = default;
    };

    // Format and storage

    CGxFastFrameBuffer();
    /// As after `bInit`: empty when that fails.
    CGxFastFrameBuffer(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision, uint32_t nColorModel,
                       uint32_t nChannelOrder, bool bBottomUp = false, bool bMirrored = false);
    explicit CGxFastFrameBuffer(const SFormat& format);
    /// As after `bWrapFrameBuffer`, whatever that answers.
    explicit CGxFastFrameBuffer(const CGxFrameBuffer& source);
    ~CGxFastFrameBuffer();
    CGxFastFrameBuffer(const CGxFastFrameBuffer&) = delete;
    CGxFastFrameBuffer& operator=(const CGxFastFrameBuffer&) = delete;

    /// Gives it a format without pixels, after a `Reset` unless it is empty. A side of 0 or above `kMaxSide`, an
    /// unknown code, an order that does not fit the model, and an interleaved model of fewer than four channels change
    /// nothing. More than `kMaxBytes` leave it empty.
    bool bInit(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision, uint32_t nColorModel,
               uint32_t nChannelOrder, bool bBottomUp = false, bool bMirrored = false);
    bool bInit(const SFormat& format);
    /// Gives an initialised buffer planes, of no particular content.
    bool bAllocate();
    /// Gives an initialised buffer these planes, exactly as many as it needs, and adds a reference to each. Each must
    /// start at a multiple of 64, hold a plane, and have a capacity below 1.333 planes.
    bool bAttachPlanes(Plane* p0, Plane* p1 = nullptr, Plane* p2 = nullptr, Plane* p3 = nullptr);
    /// Whether memory with this stride can be a plane as it lies.
    static bool bCanUseBuffer(const Tinctora::CGxHeapBuffer& buffer, uint32_t nWidth, uint32_t nHeight,
                              uint32_t nLineStride, uint32_t nPrecision, bool bPlanar);
    /// Drops planes and recorded recipes. The format stays.
    void ReleaseBuffers();
    /// Makes it as a new, empty buffer is.
    void Reset();
    void Swap(CGxFastFrameBuffer& other);

    enum ECloneMode : uint32_t { kCloneFormat = 0, kCloneCopy = 1, kCloneShare = 2 };
    /// A buffer with this format, matrices, pattern, selection and recording, and with pixels as the mode says.
    Ptr poClone(uint32_t nMode) const;
    /// Gives this buffer another format, and new planes when asked; matrices, recording, and pattern and selection
    /// where they still apply, stay. Returns what it was before, with the old planes. Null, and nothing changes, on
    /// failure.
    Ptr poReformat(uint32_t nWidth, uint32_t nHeight, bool bPlanar, uint32_t nPrecision, uint32_t nColorModel,
                   uint32_t nChannelOrder, bool bBottomUp, bool bMirrored, bool bAllocatePlanes);
    Ptr poReformat(const SFormat& format, bool bAllocatePlanes);
    /// Gives it a copy of each plane that somebody else holds too.
    bool bMakePlanesUnique();
    /// Reads the same bytes in another format. It must have as many planes and channels, components of the same size
    /// and the same stride.
    bool bReinterpretFormat(uint32_t nWidth, bool bPlanar, uint32_t nPrecision, uint32_t nColorModel,
                            uint32_t nChannelOrder);

    EState eGetState() const { return mState; }
    /// While recipes are pending, the format that they will produce.
    const SFormat& GetFormat() const { return mFormat; }
    /// Allocated, and no recipe is pending: the planes are what the format says.
    bool bHoldsPixels() const { return mState == EState::kAllocated && !bHasPendingRecipes(); }
    bool bHasPlanes() const { return static_cast<bool>(mPlanes[0]); }
    /// Null behind the last plane. Whoever keeps it adds a reference.
    Plane* poGetPlane(uint32_t nPlane) const { return nPlane < kMaxPlanes ? mPlanes[nPlane].poGet() : nullptr; }
    /// A row as it lies in memory; null when there is no such plane.
    uint8_t* pGetRow(uint32_t nPlane, uint32_t nRow) const;
    /// That row of every plane.
    std::array<uint8_t*, kMaxPlanes> GetRows(uint32_t nRow) const;
    /// The first plane that holds one of these channel bits, or null.
    void* pvGetChannelData(uint32_t nChannels) const;
    /// Zeroes the odd rows of a plane, from `nFirst` up to and including `nLast`.
    void ClearOddRows(uint32_t nPlane, uint32_t nFirst, uint32_t nLast);

    // What travels with the pixels

    /// False for a model that is not raw.
    bool bSetBayerPattern(uint32_t nPattern);
    uint32_t nGetBayerPattern() const { return mBayerPattern; }
    /// The forward matrix takes R, G, B to Y, Cb, Cr, the inverse one back. Both start as the identity.
    void SetMatrix(const CGx3x4Matrix& matrix, bool bInverse) { (bInverse ? mInverseMatrix : mForwardMatrix) = matrix; }
    const CGx3x4Matrix& GetMatrix(bool bInverse) const { return bInverse ? mInverseMatrix : mForwardMatrix; }
    std::unique_ptr<CGx3x4Matrix> poCopyMatrix(bool bInverse) const;
    /// The channel bit that a change to a model of one channel keeps. False when the picture has no such channel.
    bool bSelectChannel(uint32_t nChannel);
    uint32_t nGetSelectedChannel() const { return mSelectedChannel; }
    /// 0 without a selection.
    uint32_t nGetSelectedPlane() const;

    // Recording and replaying

    /// Sets the flag, and replaces the recorded recipes by a copy of the list; null is an empty one. When that discards
    /// all pending recipes, the format goes back to that of the planes.
    void SetDeferred(bool bDeferred, const RecipeList* pRecipes = nullptr);
    bool bIsDeferred() const { return mDeferred; }
    const RecipeList& GetRecordedRecipes() const { return mRecipes; }
    bool bHasPendingRecipes() const;
    /// Runs recipes over this buffer's pixels into `destination`, which may be this buffer, in slices of rows on up to
    /// 32 threads (0: one for each processor). Both have one plane and the same height. A statistics recipe needs an
    /// empty `poResult`, which gets one row for each slice: 40 minima and 40 maxima.
    bool bRunRecipes(CGxFastFrameBuffer& destination, const RecipeList& recipes, uint32_t nThreads,
                     CGxFastFrameBuffer* poResult = nullptr) const;
    /// The picture that the pending recipes produce, in a new buffer that does not record; without any, one that shares
    /// the planes. Null when it is not allocated or they cannot be run.
    Ptr poReplay() const;

    // Other frame buffers

    /// Takes the format of a complex or simple buffer of one or four channels, and shares its memory when that lies as
    /// a plane does. Else false, and this buffer is initialised when the format could be taken.
    bool bWrapFrameBuffer(const CGxFrameBuffer& source);
    /// Fills an empty buffer from a complex or simple one: shares the memory where it can, else imports it.
    bool bCopyFromFrameBuffer(const CGxFrameBuffer& source);
    /// A complex buffer over the one plane, which has 8 or 16 bits, halves or floats. A mirrored picture, and an order
    /// other than RGBA and BGRA, give null, unless `bConvert` lets it change this buffer in place.
    std::unique_ptr<Tinctora::CGxComplexFrameBuffer> poCreateComplexFrameBuffer(bool bConvert = false);
    /// Of unmirrored 8-bit RGBA or BGRA. It shares the plane when the rows have no padding.
    std::unique_ptr<CGxSimpleFrameBuffer> poCreateSimpleFrameBuffer() const;
    /// Writes the picture, after its pending recipes, as a bitmap file.
    bool bSaveBMP(const CGxString& sPath);

    // Conversions

    /// Recorded. Integers widen by repeating their lowest bit and narrow by truncation; floats are limited and rounded
    /// to nearest. Components of another size get new planes.
    bool bConvertPrecision(uint32_t nPrecision);
    /// A model of three channels gains opaque alpha when it is interleaved; one of fewer cannot be.
    bool bSetPlanar(bool bPlanar);
    /// Recorded. Planes only take the code.
    bool bSetChannelOrder(uint32_t nChannelOrder);
    /// Recorded where it is a matrix. With `bKeepFloat`, a change that passes through floats ends in them.
    bool bSetColorModel(uint32_t nColorModel, bool bKeepFloat = false);
    /// All four together, in the cheapest order. When a step fails, those before it stay done.
    bool bConvertFormat(uint32_t nPrecision, uint32_t nColorModel, uint32_t nChannelOrder, bool bPlanar);
    /// Fills an initialised target of this size, in its format. Where that is this buffer's, it shares the planes
    /// unless `bUnshare`; with `bAllowFlagChange` it takes this buffer's `bBottomUp` in place of moving rows.
    bool bConvertInto(CGxFastFrameBuffer& target, bool bUnshare, bool bAllowFlagChange) const;
    /// Gives the pixels of 4:2:2 and 4:2:0 that hold no chroma that of their neighbours, as a change to another family
    /// does. Such a change reads only the chroma of even pixels, and of 4:2:0 in even rows: whatever moves pixels to
    /// other places calls this first. Nothing changes in other models.
    bool bFillChroma();

    // The caller's memory. It lies at any address, has any stride, and may end with its last pixel.

    struct SImportRecord {
        uint32_t nLayout = 0;    ///< 0 to 38
        uint32_t nPrecision = 0; ///< 0: the layout's own, or else the buffer's
        bool bByteSwapped = false;
        const void* pvTable = nullptr; ///< 65,536 entries that replace the unpacked components
        uint32_t nChannelOrder = 0;    ///< 0: the buffer's
        uint32_t nTargetChannel = 0;   ///< the channel bit of the plane to fill; 0 for a buffer of one plane
        const void* pvData = nullptr;
        uint32_t nStride = 0;
        uint32_t nRangeMode = 0;              ///< 0 none, 1 one pair of `afRanges`, 2 one for even and one for odd rows
        bool bHalfWidth = false;              ///< the rows hold subsampled chroma
        const void* const* ppvRows = nullptr; ///< the address of each row, in place of data and stride
        bool bBottomUp = false;               ///< the first row goes into the buffer's last
        uint32_t nSwapUnit = 0;               ///< bytes; 0: the layout's own
        uint32_t nTablePrecision = 0;
        /// Rows of the source, counted from `pvData`. For layout 7 they count the buffer's, two for each of the source.
        uint32_t nFirstRow = 0;
        uint32_t nLastRow = kAllRows;
        float afRanges[4] = {1, 1, 1, 1};
        uint16_t nUnpackOption = 0; ///< for `ptMakeLayoutRecipe16`
    };
    struct SExportRecord {
        /// 0: four slots as they are; 1: three, and 2: four, at `nPrecision`; 3: a word of three 10-bit components for
        /// each pixel; 4: all four slots in such words.
        uint32_t nPacking = 0;
        uint32_t nPrecision = 0; ///< 0: the buffer's
        bool bByteSwapped = false;
        void* pvData = nullptr; ///< where `nFirstRow` goes
        uint32_t nStride = 0;
        bool bBottomUp = false;
        uint32_t nSwapUnit = 0;     ///< bytes; 0: the packing's own
        uint32_t nChannelOrder = 0; ///< 1 to 24; anything else means RGBA
        uint32_t nFirstRow = 0;
        uint32_t nLastRow = kAllRows;
    };
    /// A record that is refused writes nothing. `FastImport.cpp` has the table of layouts. In some of them the last
    /// pixel needs samples that lie among those of the pixels behind it: these are read too, and a stride that has no
    /// room for them is refused, also beside a row table. A source row may overlap the row that it fills.
    bool bImport(const SImportRecord& record);
    /// Of one plane. The stride must hold a row.
    bool bExport(const SExportRecord& record) const;

    // Colour. All are recorded. Values are given by canonical channel, and bit k of a mask selects channel k.

    /// On the three colour channels. Other precisions pass through floats, and with `bFloatResult` end in them.
    bool bApplyColorMatrix(const CGx3x4Matrix& matrix, bool bFloatResult = false);
    /// Every colour channel becomes a x c0 + b x c1 + c x c2.
    bool bApplyChannelWeights(double dA, double dB, double dC, bool bFloatResult = false);
    /// These two take interleaved floats only. The power keeps the sign.
    bool bScaleAndOffset(float fScale0, float fOffset0, float fScale1, float fOffset1, float fScale2, float fOffset2,
                         float fScale3, float fOffset3);
    bool bApplyChannelPower(float fExponent0, float fExponent1, float fExponent2, float fExponent3);
    /// The table has 65,536 entries of the buffer's component type, and lives as long as a recording of it. Bytes and
    /// floats are looked up as 16-bit codes. `bColorOnly`, for interleaved floats with alpha last, writes alpha 0.
    bool bApplyLUT(const void* pvTable, bool bColorOnly = false);
    bool bFillChannels(uint32_t nMask, float fValue0, float fValue1, float fValue2, float fValue3);
    /// Zero colour, opaque alpha.
    bool bClear();
    bool bInvertChannels(uint32_t nMask);
    /// Interleaved only.
    bool bClampChannels(float fMin0, float fMax0, float fMin1, float fMax1, float fMin2, float fMax2, float fMin3,
                        float fMax3);
    Ptr poCreateClampedCopy(float fMin0, float fMax0, float fMin1, float fMax1, float fMin2, float fMax2, float fMin3,
                            float fMax3);
    /// The range of the finite values of interleaved floats or halves; with `bDirect`, of the first row of floats. When
    /// it is recorded it writes nothing here, but into the result buffer of `bRunRecipes`.
    bool bGetChannelRange(float* pfMin0, float* pfMax0, float* pfMin1, float* pfMax1, float* pfMin2, float* pfMax2,
                          bool bDirect = false);
    /// Floats become floor(x x scale + 0.5) / scale: steps, on the scale that they had.
    bool bQuantize(float fScale);
    /// No inverse of that: it maps the first two slots of floats to video levels, see `ptMakeIntToFloatRecipe`.
    bool bDequantize(float fScale);

    // Geometry

    enum EMirrorMode : uint32_t { kMirrorNone = 0, kMirrorFlag = 1, kMirrorPixels = 2, kMirrorPixelsAndFlag = 3 };
    enum EFilter : uint32_t { kFilterBox = 2, kFilterPoint = 3, kFilterLinear = 4, kFilterBlendedBoxes = 5 };

    /// Each axis toggles its flag, moves the pixels, or both, which leaves the picture as it is seen.
    bool bMirror(uint32_t nVerticalMode, uint32_t nHorizontalMode);
    /// Boxes alone reach only sizes a power of two apart. A change of width without boxes is recorded, and fails
    /// when the height changes too, or for subsampled chroma. Planes of floats or halves change their width only by
    /// points and boxes. With `bInner`, halves that had to become floats stay so. A failure changes nothing.
    bool bResize(uint32_t nWidth, uint32_t nHeight, uint32_t nShrinkFilter, uint32_t nEnlargeFilter = kFilterLinear,
                 bool bInner = false);
    /// `bConvertInto` for a target of any size.
    bool bResizeInto(uint32_t nShrinkFilter, uint32_t nEnlargeFilter, CGxFastFrameBuffer& target, bool bUnshare,
                     bool bAllowFlagChange) const;
    /// Crops around the centre, or adds an opaque black border.
    bool bResizeCanvas(uint32_t nWidth, uint32_t nHeight);
    /// Copies a rectangle to (x, y) of a target of this kind of pixels. An empty target takes the rectangle's size.
    /// Null means this buffer, and there what would land outside is left out. Rows count from the picture's top.
    bool bCopyRect(const CGxRect& rect, CGxFastFrameBuffer* poTarget, int32_t x, int32_t y);
    /// Cuts the same run of pixels into other rows; there must not be more of them.
    bool bReshape(uint32_t nWidth, uint32_t nHeight);

    // Mosaics

    /// Develops a raw buffer to RGB, with the white balance of `poMetadata`. Both pointers may be null.
    bool bDeBayer(const SGxRenderQuality* pQuality, const CGxPropertyList* poMetadata, bool bPlanarOutput,
                  bool bHalfSize, bool bNoArtifactRemoval);
    /// What `bDeBayer` does at draft quality: one pixel for each cell, doubled again unless `bHalfSize`.
    bool bDeBayerDraft(bool bPlanarOutput, bool bHalfSize);
    /// Makes a mosaic of planar RGB, or gives a raw buffer its pattern.
    bool bMosaic(uint32_t nPattern, bool bReuseGreenPlane, bool bAllowAlpha);

    // Questions about codes

    static uint32_t nGetLineStride(uint32_t nWidth, uint32_t nPrecision, bool bPlanar);
    /// The bytes of one plane; 0 for a side above `kMaxSide` or more than `kMaxBytes`.
    static uint64_t nGetImageSize(uint32_t nWidth, uint32_t nHeight, uint32_t nPrecision, bool bPlanar,
                                  uint32_t* pnLineStride = nullptr);
    static constexpr uint32_t nGetBytesPerComponent(uint32_t nPrecision) {
        return nPrecision == GxPrecision::k8Bit ? 1 : nPrecision == GxPrecision::kFloat ? 4 : 2;
    }
    /// 0 for floats and halves.
    static constexpr uint32_t nGetMaxValue(uint32_t nPrecision) { return (1u << GxPrecision::nBits(nPrecision)) - 1; }
    /// A unit of components that all have the value of opaque alpha.
    static Unit GetOpaqueUnit(uint32_t nPrecision);
    static uint32_t nGetChannelCount(uint32_t nColorModel);
    static uint32_t nGetColorFamily(uint32_t nColorModel) { return GxColorModel::Describe(nColorModel).nFamily; }
    static bool bIsRGBOrHLS(uint32_t nColorModel);
    /// Whether the order has a slot for each channel of the model, and no more.
    static bool bIsValidModelOrder(uint32_t nColorModel, uint32_t nChannelOrder);
    /// From a precision of `SGxFrameBufferFormat`, 0 when there is none; and back, 7 when there is none.
    static uint32_t nPrecisionFromFormatType(uint32_t nFormatPrecision);
    static uint32_t nFormatTypeFromPrecision(uint32_t nPrecision);
    /// Writes the channel of each slot, 0xFF for an absent one, and returns how many are present.
    static uint32_t nGetChannelPositions(uint32_t nChannelOrder, uint8_t anPositions[4]);
    /// The order whose first `nCount` slots hold these channels, and which has no more; or 0.
    static uint32_t nChannelOrderFromPositions(const uint8_t anPositions[4], uint32_t nCount);
    /// The permutation that takes pixels from one order to another; 0 when they differ in their number of slots.
    static uint32_t nGetChannelSwizzle(uint32_t nFromOrder, uint32_t nToOrder);
    /// The same order with the channels 0 to `nCount` - 1: missing ones are appended, the others close up.
    static uint32_t nAdaptChannelOrder(uint32_t nChannelOrder, uint32_t nCount);

    // Tables for processors that cannot convert halves, indexed by the code or by the bits of the half. Null without
    // memory. NaN counts as 0; halves are rounded with ties up, and denormal ones become 0.

    static CGxAlignedPtr<uint8_t[]> pbCreateHalfTo8BitTable();
    static CGxAlignedPtr<float[]> pfCreateHalfToFloatTable();
    static CGxAlignedPtr<uint16_t[]> pnCreateHalfToIntTable(uint32_t nPrecision);
    static CGxAlignedPtr<uint16_t[]> pnCreateIntToHalfTable(uint32_t nPrecision);
    static CGxAlignedPtr<uint16_t[]> pnCreate8BitToHalfTable();
    /// The half that those tables have for a value.
    static uint16_t nFloatToTableHalf(float fValue);
    static void Fill32(void* pvDestination, uint32_t nPattern, size_t nCount);

    // The builders of recipes. Each chooses its kernel's variant from the features enabled now, and gives null for a
    // request that has no kernel. Any thread may call them. "Planes" on a side means an array of row addresses; a step
    // that has them on one side only is called directly, never through a batch.

    /// A copy of the units and then of `nTailBytes` more.
    static RecipePtr ptMakeCopyOrFillRecipe(bool bSourceAligned, bool bDestinationAligned, uint32_t nTailBytes);
    /// A copy into two planes.
    static RecipePtr ptMakeFixedRecipe();
    /// (source AND mask) OR value; without a mask, a fill.
    static RecipePtr ptMakeMaskRecipe(const Unit& value, const Unit* pMask = nullptr);

    /// From one precision to another. The four factors, by slot, count only from integers to floats. Equal precisions
    /// give a copy for integers in 16 bits, else null.
    static RecipePtr ptMakeDepthConvertRecipe(uint32_t nFromPrecision, uint32_t nToPrecision,
                                              const float* pfScale = nullptr);
    /// Reverses the bytes of words: code 2 for 16 bits, 4 for 32, 5 for 64.
    static RecipePtr ptMakeDepthRecipe(uint32_t nSizeCode);
    /// Reorders the slots by a permutation from 2 to 24.
    static RecipePtr ptMakeSwizzleRecipe2(uint32_t nSwizzle, uint32_t nPrecision);
    /// One slot of each pixel.
    static RecipePtr ptMakeSwizzleRecipe(uint32_t nPrecision, uint32_t nSlot);
    /// Four planes into the four slots; it counts one plane. A fixed fourth is a single unit that is used again and
    /// again.
    static RecipePtr ptMakeShiftRecipe(uint32_t nPrecision, bool bFixedFourth);
    /// The first two, three or (for any other number) all four slots into planes.
    static RecipePtr ptMakeLayoutDepthRecipe(uint32_t nPrecision, uint32_t nPlanes);

    /// The three stages that unpack a layout of `bImport`. `nOption` is the offset of layout 8.
    static RecipePtr ptMakeLayoutRecipe16(uint32_t nLayout, uint16_t nOption);
    static RecipePtr ptMakeLayoutRecipe32(uint32_t nLayout, uint32_t nBytesPerComponent);
    static RecipePtr ptMakeLayoutRecipeDepth(uint32_t nLayout, uint32_t nPrecision);
    /// The packings 1, 3 and 4 of `bExport`.
    static RecipePtr ptMakeLayoutConvertRecipe(uint32_t nPacking, uint32_t nPrecision);

    /// Limits each channel to its range.
    static RecipePtr ptMakeChannelRangeRecipe(uint32_t nPrecision, uint32_t nChannelOrder, float fLow0, float fHigh0,
                                              float fLow1, float fHigh1, float fLow2, float fHigh2, float fLow3,
                                              float fHigh3);
    /// Floats: x x scale + offset.
    static RecipePtr ptMakeChannelRangeRecipeLayout(uint32_t nChannelOrder, float fScale0, float fOffset0,
                                                    float fScale1, float fOffset1, float fScale2, float fOffset2,
                                                    float fScale3, float fOffset3);
    /// Floats: the power of the magnitude, with the sign kept.
    static RecipePtr ptMakeChannelScaleRecipe(uint32_t nChannelOrder, float fExponent0, float fExponent1,
                                              float fExponent2, float fExponent3);
    /// Inverts the components whose bytes are set in `selection`. For halves it is the step for floats.
    static RecipePtr ptMakeBytePatternRecipe(uint32_t nPrecision, const Unit& selection);
    /// Looks 16-bit components up in the caller's table, whose entries have 1, 2 or 4 bytes. `bColorOnly`, with 4,
    /// writes 0 into the last slot.
    static RecipePtr ptMakeStepRecipe(const void* pvTable, uint32_t nEntryBytes, bool bColorOnly = false);
    /// Floats: a colour matrix of three rows of four, on pixels or on three planes. `bTwoRows` leaves out the first row
    /// and writes two planes.
    static RecipePtr ptMakeMatrixRecipe(const double adCoefficients[12], uint32_t nFromOrder, uint32_t nToOrder,
                                        bool bPlanar, bool bTwoRows = false);
    /// Floats: floor(x x scale + 0.5) / scale.
    static RecipePtr ptMakeFloatToIntRecipe(float fScale);
    /// Floats: the first two slots become 0.5 - (940 - round(4 x (224 x + 128))) / scale.
    static RecipePtr ptMakeIntToFloatRecipe(float fScale);
    /// 7: float planes of R, G, B to H, L, S. 11: to H and S. 1: 8-bit YCCK pixels to float RGBA.
    static RecipePtr ptMakeModeRecipe(uint32_t nMode);
    /// Fills slots 1 and 2 from two neighbours: in place those of the odd pixels, else from three planes, which are the
    /// rows above, below and itself.
    static RecipePtr ptMakeFlagRecipe(uint32_t nPrecision, bool bInPlace);
    /// Folds floats or halves into the 40 minima and 40 maxima at the destination.
    static RecipePtr ptMakeLayoutRecipe64(uint32_t nPrecision, uint64_t nUnused = 0);

    /// The weights of `ptMakeScaleRecipe` that count as exactly these fractions.
    static constexpr uint16_t kHalfWeight = 32767, kThreeQuarterWeight = 49151;
    /// Blends two planes, the second with `nWeight` / 65535.
    static RecipePtr ptMakeScaleRecipe(uint32_t nPrecision, uint16_t nWeight);
    /// Halves a row, or doubles one of `nWidth` pixels. It counts the source, and is called directly.
    static RecipePtr ptMakeExpandRecipe(uint32_t nPrecision, bool bSingleChannel, bool bUp, uint32_t nWidth);
    /// Resamples a row at the positions start + k x step, at most `nLimit`, all in 4096ths of a pixel.
    static RecipePtr ptMakeStrideGatherRecipe(uint32_t nPrecision, bool bSingleChannel, uint32_t nFilter,
                                              uint32_t nStart, uint32_t nStep, uint32_t nLimit, bool bMayOverRead);
    /// Exchanges two rows, or reverses one in place.
    static RecipePtr ptMakePackRecipe(uint32_t nPrecision, bool bSingleChannel, bool bRowSwap);
    /// Even components from the first of two planes, odd ones from the second.
    static RecipePtr ptMakeDepthRecipe2(uint32_t nPrecision);
    /// Two rows of a mosaic into three planes of half the width.
    static RecipePtr ptMakeDeBayerRecipe(uint32_t nPrecision);

private:
    using PlaneRef = Tinctora::CGxRef<Plane>;

    /// Whether an operation that can be recorded may go ahead.
    bool bCanRunOrRecord() const { return mDeferred ? mState == EState::kAllocated : bHoldsPixels(); }
    /// Appends a recipe. Call it before the format changes, and change that with `AdoptFormat`: the planes must stay.
    void Record(const COpRecipe& recipe);
    /// Records a recipe that keeps the size of its data, or runs it over all planes; a planar one gets them together.
    /// False for null.
    bool bApplyInPlace(const COpRecipe* pRecipe);
    /// The same for several that together keep the size, on the planes of the mask. False for none.
    bool bApplyChain(const RecipeList& recipes, uint32_t nPlaneMask = (1 << kMaxPlanes) - 1);
    /// The same for a recipe that takes floats, whatever the precision is.
    bool bApplyToFloats(RecipePtr recipe, bool bFloatResult);
    /// A change of model by a matrix or to HLS, in the planes that are there.
    bool bTransformInPlace(uint32_t nColorModel, bool bKeepFloat);
    /// A change of model that only keeps, drops or adds planes.
    bool bRearrangePlanes(uint32_t nColorModel);
    /// Takes the planes that the function gives to an initialised buffer of that format. Nothing changes when it fails.
    bool bBecome(const SFormat& format, bool (*pfnFill)(const CGxFastFrameBuffer& source, CGxFastFrameBuffer& target));
    /// Stores a format, and drops a pattern or a selection that does not apply to it. The planes are the caller's care.
    void AdoptFormat(const SFormat& format);
    /// Takes matrices, pattern and selection, as far as they apply.
    void CopyDescriptionFrom(const CGxFastFrameBuffer& other);
    /// The format that the planes have, also while recipes are pending.
    const SFormat& GetFormatOfPlanes() const;
    /// A plane for this format, of no particular content; null without memory.
    static PlaneRef NewPlane(const SFormat& format);
    /// The same, opaque for `GxChannel::kAlpha` and zero for any other channel.
    static PlaneRef NewFilledPlane(const SFormat& format, uint32_t nChannel);
    /// The same, with the bytes of `source`.
    static PlaneRef NewCopiedPlane(const SFormat& format, const Plane& source);

    std::array<PlaneRef, kMaxPlanes> mPlanes;
    EState mState = EState::kEmpty;
    SFormat mFormat;
    CGx3x4Matrix mForwardMatrix;
    CGx3x4Matrix mInverseMatrix;
    uint32_t mBayerPattern = GxBayerPattern::kNone;
    uint32_t mSelectedChannel = 0;
    bool mDeferred = false;
    RecipeList mRecipes;
    SFormat mRecordedFrom; ///< the format before the first of `mRecipes`
};

/** One step of work on rows: a kernel with its constants. Once it is built, any number of threads may run it. */
class CGxFastFrameBuffer::COpRecipe {
public:
    static constexpr uint32_t kSlotCount = 16;

    enum ECountMode : uint32_t {
        kOrdinary = 0,
        kStatistics = 1, ///< it writes no pixels, but folds them into a block at its destination
        kResampling = 2, ///< it changes the width; in a batch it counts the destination
    };

    COpRecipe() = default;
    explicit COpRecipe(GxStepKernel pfn, uint32_t nIn = 4, uint32_t nOut = 4)
        : pfnKernel(pfn), nInElements(nIn), nOutElements(nOut) {}
    /// What a builder starts with; null when there is no kernel.
    static RecipePtr ptCreate(GxStepKernel pfn, uint32_t nIn = 4, uint32_t nOut = 4);

    void Run(void* pDst, const void* pSrc, size_t nUnits) const { pfnKernel(pDst, pSrc, nUnits, pParams); }

    /// Slots are numbered modulo 16. The first two copy 16 and 32 bytes, the others repeat a value over the slot.
    void SetConst16(uint32_t nSlot, const void* pvBytes);
    void SetConst32(uint32_t nSlot, const void* pvBytes);
    void SetConstU16(uint32_t nSlot, uint16_t nValue);
    void SetConstU32(uint32_t nSlot, uint32_t nValue);
    void SetConstU64(uint32_t nSlot, uint64_t nValue);
    void SetConstFloat(uint32_t nSlot, float fValue);
    void SetConstPointer(uint32_t nSlot, const void* pv) { SetConstU64(nSlot, reinterpret_cast<uintptr_t>(pv)); }

    /// What so many units become, and what makes so many; both truncated.
    size_t nOutputCount(size_t nInput) const { return nOutElements * nInput / nInElements; }
    size_t nInputCount(size_t nOutput) const { return nInElements * nOutput / nOutElements; }
    /// The units of the fewest whole groups that hold so many bytes of input.
    size_t nUnitsForBytes(size_t nBytes) const;

    /// What the slots mean is between a kernel and its builder.
    alignas(kGxAlignment) uint8_t pParams[kSlotCount * kGxUnitBytes] = {};
    GxStepKernel pfnKernel = nullptr;
    /// A group: so many units of input make so many of output, in each plane.
    uint32_t nInElements = 4;
    uint32_t nOutElements = 4;
    bool bTail = false;          ///< a copy that adds single bytes
    bool bNoSource = false;      ///< it works on the destination alone
    bool bRowReversal = false;   ///< it reverses the row
    bool bPlanar = false;        ///< both sides are arrays of the addresses of planes
    bool bReadsExternal = false; ///< it reads a table, or the caller's memory
    bool bWritesCaller = false;  ///< it writes the caller's memory
    uint32_t nCountMode = kOrdinary;
};

inline bool CGxFastFrameBuffer::bHasPendingRecipes() const { return !mRecipes.empty(); }

/** A chain of up to 16 recipes that runs over rows, between buffers, the caller's memory and two temporary rows.
 *
 *  It works out how much each step has to do, and lets none pass the end of a row: where a step's groups do not fit, or
 *  it would overwrite what it has yet to read, the row takes a detour through scratch memory. It keeps copies of its
 *  recipes; the buffers must outlive it. */
class CGxFastFrameBuffer::CBatch {
public:
    static constexpr uint32_t kMaxSteps = 16;
    static constexpr uint32_t kAllPlanes = 15;

    /// What a step reads or writes.
    enum EKind : uint32_t {
        kDestination, ///< the caller's memory is only written
        kSource,
        kSecondSource,
        kResult, ///< slice i has row i, for all its rows
        kTemporaryA,
        kTemporaryB,
    };

    /// Valid when all hold pixels and agree in height, channel count and being planar, and the sources in width. Bit p
    /// of the mask selects plane p of a planar destination, unless a step is planar.
    CBatch(CGxFastFrameBuffer& destination, const CGxFastFrameBuffer& source,
           const CGxFastFrameBuffer* poSecondSource = nullptr, uint32_t nPlaneMask = kAllPlanes);
    /// From the first plane into the caller's memory, which starts with the first row that is processed.
    CBatch(void* pvMemory, const CGxFastFrameBuffer& source, uint64_t nStride);

    /// The batch becomes invalid unless the buffer holds pixels. It needs a row for each slice.
    void SetResultBuffer(CGxFastFrameBuffer& result);
    /// How many bytes of each row of the caller's memory are written. Without this, what the chain makes of the
    /// source's pixels, rounded up to a byte. Never more than the stride.
    void SetCallerRowBytes(uint64_t nBytes) { mCallerRowBytes = nBytes; }
    /// Each slice first registers its thread with the profiling manager.
    void SetProfiled(bool bProfiled) { mProfiled = bProfiled; }

    /// A step may be without recipe until `bComplete`. Returns whether the batch is still valid.
    bool bAddStep(EKind eOutput, EKind eInput, const COpRecipe* pRecipe);
    bool bAddStep(EKind eOutput, EKind eInput, const RecipePtr& pRecipe) {
        return bAddStep(eOutput, eInput, pRecipe.get());
    }
    /// A step without recipe from a buffer to the destination becomes a copy; any other goes, and its neighbours join.
    bool bComplete();
    /// Runs the rows from `nFirstRow` to before `nEndRow`, in up to `nThreads` slices, and returns when all are done.
    /// It may be called from a job of the CPU-bound executor. `bBottomUp` writes from the last row upwards. False
    /// before anything is written.
    bool bProcess(bool bBottomUp = false, uint32_t nThreads = 1, uint32_t nFirstRow = 0, uint32_t nEndRow = kAllRows);

    bool bIsValid() const { return mValid; }

private:
    struct SStep {
        EKind eOutput;
        EKind eInput;
        COpRecipe recipe; ///< without a kernel for none
    };
    class CRun;

    bool mValid = false;
    bool mProfiled = false;
    /// By kind.
    std::array<const CGxFastFrameBuffer*, kTemporaryA> mBuffers{};
    uint32_t mPlaneMask = kAllPlanes;
    uint8_t* mCallerMemory = nullptr;
    uint64_t mCallerStride = 0;
    uint64_t mCallerRowBytes = 0;
    std::vector<SStep> mSteps;
};
