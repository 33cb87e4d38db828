#pragma once

#include "foundation/GxCompactArray.h"
#include "foundation/GxString.h"
#include "foundation/GxUniqueObject.h"
#include "masks/Gx2Vector.h"
#include "masks/GxKeyframeEditorInterface.h"
#include "services/GxRect.h"
#include "services/GxXMLObject.h"

#include <array>
#include <memory>
#include <optional>
#include <vector>

class CGxError;
namespace zelcore::classref {
template <class T>
class InterfaceRef;
}
namespace QB {
class IVideoFrame;
}
namespace ZV {
class Device;
}

namespace Tinctora {

/** Limits a layer to a part of the picture: closed, animated contours with a feathered edge.
 *
 *  Coordinates are pixels of the reference frame, the first that the mask meets; y runs down. The contours lie in a
 *  block that undo snapshots share: call MakeDataUnique before editing one. SetTime and UpdateShape change the block in
 *  place. Holders release a mask, they don't delete it. One thread at a time, also for rendering. */
class CGxShadingMask : public CGxUniqueObject,
                       public CGxKeyframeEditorInterface,
                       public CGxUndoData,
                       public IGxXMLObject,
                       public IGxXMLObjectFactory {
public:
    class CPointPair; // GxMaskPoint.h
    class CContour;   // GxMaskContour.h

    /// The three presets become free contours when they are first built.
    enum EKind : uint32_t { kFree = 0, kSquare = 1, kCircle = 2, kFeatheredEllipse = 3, kVignette = 4 };
    /// Of a point or an outline: where the mask is fully on, and where it has faded out.
    enum ESide : uint32_t { kInner = 0, kOuter = 1, kBothSides = 2 };

    struct SVignette {
        double fMidpoint = 50; ///< its size, 0 to 100
        double fRoundness = 0; ///< -100 follows the frame's border, 0 is an ellipse of the frame's shape, 100 a circle
        double fFeather = 50;  ///< 0 to 100
    };

    /// Where a row of pixels meets an edge of a feather band.
    struct SCrossing {
        float x;
        float t; ///< 1 on the inner edge, 0 on the outer
        float fExponent;
        float fWeight;
        uint32_t nInner; ///< 1 on the inner edge
    };
    /// The stretch of a row that lies in one piece of a band.
    struct SEdgeRecord {
        SCrossing left;
        SCrossing right;
    };
    /// What BuildRasterEdges collects. Row r has the records from `rowOffsets[r]` up to `rowOffsets[r + 1]`.
    struct SEdgeTable {
        std::vector<SEdgeRecord> records;
        std::vector<uint32_t> rowOffsets;
        uint32_t nFrameWidth = 0;
        uint32_t nFrameHeight = 0;
        double fStartX = 0;
        double fEndX = 0;
    };

    /// The contours, which it owns. A copy is deep.
    class CData : public CGxCompactArray<CContour>, public CGxUndoData {
    public:
        /// With one empty contour, the active one.
        CData();
        CData(const CData& other);
        ~CData() override;
        uint32_t nGetUndoSize() const override;

        CGxString sName;
        CContour* poActiveContour = nullptr; ///< one of the array, or none
    };

    explicit CGxShadingMask(uint32_t kind = kFree);
    /// Has an id, a name and contours of its own, and no editor.
    CGxShadingMask(const CGxShadingMask& other);
    CGxShadingMask& operator=(const CGxShadingMask&) = delete;

    /// "*mask" and the object's id.
    const CGxString& sGetName() const { return mName; }
    /// The name that documents store.
    const CGxString& sGetStoredName() const { return mData->sName; }
    void SetStoredName(const CGxString& name);
    uint32_t nGetKind() const { return mKind; }
    /// Whether it is free and has no point. Such a mask covers no pixel.
    bool bIsEmpty() const;
    /// 0 until it is known.
    CGx2Vector GetReferenceSize() const { return mReferenceSize; }
    /// A change shows with the next UpdateShape.
    SVignette& GetVignette() { return mVignette; }
    const SVignette& GetVignette() const { return mVignette; }

    // The contours

    CData& GetData() { return *mData; }
    const CData& GetData() const { return *mData; }
    void MakeDataUnique();
    /// An index behind the last makes none active. The contour that was loses its selection of inner points.
    void SetActiveContour(uint32_t index);
    /// Back to one empty contour, without a reference size.
    void Reset();
    /// Builds a preset, or a vignette whose size or parameters have changed.
    void UpdateShape(uint32_t width, uint32_t height);
    /// The nearest place within `maxDistance` on that side of the active contour; else `query`.
    void SnapToContour(CGx2Vector& result, CGx2Vector query, double maxDistance, uint32_t side);

    // Time and keys. What a keyframe editor asks and changes concerns the active contour, and there the selection.

    void SetTime(double time);
    /// For every contour, in place and without telling anybody. `skipStatic` leaves contours alone that never change
    /// and are keyed at 0.
    void ShiftKeyTimes(double offset, bool skipStatic);
    void RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool skipStatic);

    bool bIsAnimated() const override;
    /// DBL_MAX without an active contour.
    double fGetFirstKeyTime(uint32_t& kind) const override;
    double fGetNextKeyTime(double time, uint32_t& kind) const override;
    void DeleteKey(double time) override;
    void MoveKey(double from, double to) override;
    void SetEditor(IGxKeyframeEditor* editor) override;
    /// Tells the listeners of GxGetMaskDistributor.
    void NotifyChanged() override;

    CGxUndoData* poGetUndoData() override;
    void poSetUndoData(CGxUndoData* data) override;
    uint32_t nGetUndoSize() const override;

    // Documents

    /// The element "Mask"; nothing for an empty one. A preset that has met no frame is written as in one of 1920 x
    /// 1080.
    void WriteXML(CGxString& out, uint32_t indent) const override;
    /// The children of an element that the caller writes at `indent`. Unless `animated`, only the present shape.
    void WriteXML(CGxString& out, uint32_t indent, bool animated) const;
    /** Reads up to the end of the open element. Null when that holds neither a contour nor a vignette. A damaged point
     *  is left out and reported in `error`, later ones nested in the first. The reader's faults pass. */
    static CGxRef<CGxShadingMask> poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);
    IGxXMLObject* poReadXML(CGxXMLFile& reader) override;
    IGxXMLObject* Clone() const override;
    using CGxSharedObject::Release;
    void Release() override { CGxSharedObject::Release(); }

    // Rendering

    /// Gets ready to scan a frame. With `allocateTables` it starts an empty edge table.
    void SetFrameRect(const CGxRect& frame, bool allocateTables);
    /** Scans the line `y` at `width` places from `x0` towards `x1`, into row `row` of `output`, which the caller fills
     *  first. One after the other the contours raise what is there to their coverage, or when negative lower it to what
     *  they leave.
     *  With `collect` it writes nothing, and adds the row to the edge table if that has such a row. */
    void BuildRasterEdges(double y, double x0, double x1, uint32_t width, uint32_t row, float* output, bool collect);
    const SEdgeTable& GetEdgeTable() const { return mEdgeTable; }

    /** Writes every pixel's weight into a device's frame, as rows of `width` floats. A pixel is a place of the mask
     * times `scale` plus `offset`. `halfResolution` is for a mask that is symmetric about the frame's centre: a quarter
     * is drawn, and mirrored. 0, or the negative result of the device. */
    int32_t nRasterizeOnGPU(const std::shared_ptr<ZV::Device>& device,
                            const zelcore::classref::InterfaceRef<QB::IVideoFrame>& frame, uint32_t width,
                            uint32_t height, CGx2Vector scale, CGx2Vector offset, bool halfResolution);

    /// These two need a current OpenGL context; the contour's operations of the same names tell what they draw.
    void DrawMaskGL(const CGxRect& destination, const CGxRect& source, const GxPoint& frameSize,
                    const std::array<CGxRect, 2>& textures, float depth, bool invert);
    void DrawOverlay(const CGxRect& screen, const CGxRect& image, const GxPoint& frameSize, bool onlyKeyed);

private:
    struct SBuiltVignette {
        SVignette parameters;
        CGx2Vector size;
    };

    CGxShadingMask(uint32_t kind, CGxRef<CData> data);
    void AdoptData(CGxRef<CData> data);
    void UpdateVignette(CContour& contour, CGx2Vector size);
    /// Brings the shape up to date, and answers the factors from the reference frame to this one.
    CGx2Vector PrepareForFrame(const GxPoint& frameSize);

    CGxString mName;
    CGxRef<CData> mData; ///< never null
    CGx2Vector mReferenceSize;
    uint32_t mKind;
    SVignette mVignette;
    std::optional<SBuiltVignette> mBuilt;
    SEdgeTable mEdgeTable;
};

} // namespace Tinctora
