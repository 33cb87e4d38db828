#pragma once

#include "masks/GxMaskPoint.h"
#include "masks/GxMaskTriangles.h"
#include "masks/GxTransformationWidget.h"

#include <functional>

namespace Tinctora {

/** One closed shape of a mask, over time.
 *
 *  Its life is cut into point sets, each with its own points. The set that holds at the contour's time is the edit set:
 *  its points are shown and edited, and an edit keys them at that time. Pointers to points and sets hold until the next
 *  operation that adds or removes some.
 *
 *  `selectedOnly` limits an operation to the points with a selected side. Without `setKeys` it changes only points that
 *  have a key at the time already, and does not call the editor. */
class CGxShadingMask::CContour {
public:
    enum ESelect : uint32_t { kReplace = 0, kAdd = 1, kRemove = 2, kToggle = 3 };

    /// Where the widget was for one selection.
    struct SWidgetPosition {
        std::vector<bool> selection; ///< for each point its inner and its outer side
        CGx2Vector centre;
        double fAngle = 0;
    };
    struct SPointSet {
        std::vector<CPointPair> points;
        double fStart = 0; ///< it holds from here to the start of the next
        bool bHasSelection = false;
        std::vector<SWidgetPosition> placements; ///< the latest first
    };

    /// A sample of the outline.
    struct SVertexPair {
        CGx2Vector inner;
        CGx2Vector outer;
        double t; ///< its place in its segment; 1 at a control point
        double fExponent;
        double fWeight;
        uint32_t nBandClass; ///< how the scan cuts up the band that ends here; 0 until it has met it
        bool bHasBand;
    };
    /// A piece of the interior.
    struct SPrimitive {
        enum EType : uint32_t { kTriangles = 4, kStrip = 5, kFan = 6 }; ///< as OpenGL numbers them
        void ForEachTriangle(const std::function<void(CGx2Vector, CGx2Vector, CGx2Vector)>& visit) const;

        uint32_t nType;
        std::vector<CGx2Vector> vertices;
    };

    /// Applies what the user does with the handles to the contour's points.
    class CWidget : public CGxTransformationWidget {
    public:
        explicit CWidget(CContour& contour) : CGxTransformationWidget(true, true, true), mContour(contour) {}
        CWidget(const CWidget& other, CContour& contour) : CGxTransformationWidget(other), mContour(contour) {}

        bool bIsActive() const override;
        void Translate(CGx2Vector delta, bool selectedOnly, bool setKeys) override;
        void Scale(CGx2Vector factors, bool selectedOnly, bool setKeys) override;
        void Shift(CGx2Vector amounts, bool selectedOnly, bool setKeys) override;
        void Rotate(double angle, bool selectedOnly, bool setKeys) override;
        void Adjust(double amount, bool selectedOnly, bool setKeys) override;

    private:
        CContour& mContour;
    };

    /// Positive, at time 0, with one empty set.
    CContour() = default;
    /// The copy has no editor.
    CContour(const CContour& other);
    CContour& operator=(const CContour&) = delete;
    virtual ~CContour() = default;

    void SetEditor(IGxKeyframeEditor* editor) { mEditor = editor; }
    /// A negative contour cuts out.
    bool bIsPositive() const { return mPositive; }
    void SetPositive(bool positive) { mPositive = positive; }
    bool bIsEmpty() const { return mSets.size() == 1 && mSets[0].points.empty(); }
    /// In the order of their starts; never none.
    const std::vector<SPointSet>& GetPointSets() const { return mSets; }
    const SPointSet& GetEditSet() const { return mSets[mEditSet]; }
    CWidget& GetWidget() { return mWidget; }
    uint32_t nGetMemoryUsage() const;

    // Whole shapes (GxMaskShapes.cpp)

    /// Adds the points of a preset to the edit set; those of a vignette replace what is there.
    void MakeShape(uint32_t kind, CGx2Vector size, const SVignette& vignette = SVignette());
    /// From the contour's time on, a preset or the points of another contour. Equal counts of points blend.
    void SetShape(uint32_t kind, CGx2Vector size);
    void CopyShape(const CContour& other);

    // Time, point sets and keys (GxMaskKeys.cpp)

    double fGetTime() const { return mTime; }
    void SetTime(double time);
    /// Starts an empty set at the contour's time. Later keys go to a set of their own, one unit on, or are lost when
    /// the next set starts by then. `keyFlag` gets the flag of the keys that were at that time.
    void BeginPointSet(uint8_t& keyFlag);
    /// Joins the edit set with those neighbours that have as many points, and flags the keys at the contour's time.
    void MergePointSets(uint8_t keyFlag);
    /// DBL_MAX when the edit set is the last.
    double fGetNextSetStart() const;

    bool bIsAnimated() const;
    double fGetFirstKeyTime(bool selectedOnly, uint32_t& kind) const;
    double fGetNextKeyTime(double time, bool selectedOnly, uint32_t& kind) const;
    /// Adds keys at the contour's time, or switches those that are there between held and interpolated.
    void ToggleKey(bool selectedOnly);
    /// Unless `selectedOnly`, the start of a set counts as a key: the set then starts at its next key, or goes.
    void DeleteKey(double time, bool selectedOnly);
    void DeleteKeyAtCurrentTime(bool selectedOnly);
    /// The key stays in its set, one unit away from the starts. Where they leave no room it does not move.
    void MoveKey(double from, double to, bool selectedOnly);
    /// Between sets with equally many points. `flag` is or-ed into the new keys.
    void CopyKey(double from, double to, uint8_t flag);
    /// Keeps the present shape: for the selected points with `keepSets`, else for all points and all time.
    void RemoveAnimation(bool keepSets);
    /// Drops the keys that move no inner curve by more than `tolerance`, if one set holds from `start` to `time`.
    void ReduceKeys(double start, double time, double tolerance);
    /// The starts of the sets move along. `skipStatic` leaves a contour alone whose points have no key but one at 0.
    void ShiftKeyTimes(double offset, bool skipStatic);
    void RemapKeyTimes(const IGxTimeMapping& mapping, bool forward, bool skipStatic);

    // Selecting (GxMaskSelection.cpp). A point exactly `maxDistance` away is too far.

    void SelectAll(bool selected);
    void DeselectInnerPoints();
    void SelectNearest(CGx2Vector position, double maxDistance, uint32_t mode, uint32_t side);
    void SelectInRect(CGx2Vector corner, CGx2Vector otherCorner, uint32_t mode, uint32_t side);
    bool bHitPoint(CGx2Vector position, double maxDistance, uint32_t side, bool selectedOnly) const;
    /// Takes the nearest handle of a tangent for MoveTangent.
    bool bGrabTangent(CGx2Vector position, double maxDistance, uint32_t side);
    /// Puts the widget where it last was for this selection, or with `recentre` upright into its middle.
    void UpdateSelection(bool recentre);
    bool bIsWidgetActive() const;

    // Moving points (GxMaskTransforms.cpp), about the widget's centre and along its axes

    void Translate(CGx2Vector delta, bool selectedOnly, bool setKeys);
    void Scale(CGx2Vector factors, bool selectedOnly, bool setKeys);
    void Shift(CGx2Vector amounts, bool selectedOnly, bool setKeys);
    void Rotate(double angle, bool selectedOnly, bool setKeys);
    /// Widens the feather by `distance`.
    void Adjust(double distance, bool selectedOnly, bool setKeys);
    /// The widget moves along.
    void MoveSelection(CGx2Vector delta, bool setKeys);
    void MoveTangent(CGx2Vector delta, bool setKeys);

    // Editing points (GxMaskEditing.cpp)

    /// On the outline when that is within `tolerance`, else behind the last point. The new point is the selection.
    void AddPoint(CGx2Vector position, double tolerance, uint32_t side);
    /// Behind the point at `index`, at the parameter `u` of its segment. The shape stays at every key of the two ends.
    CPointPair* poInsertPoint(uint32_t index, double u);
    /// A point of which only the outer side is selected loses its feather.
    void DeleteSelectedPoints(bool setKeys);
    /// For the selection; the second selects all first.
    void SetPointType(bool spline, bool smooth, bool setKeys);
    void SetAllPointTypes(bool spline, bool smooth, bool setKeys);
    void GetAverageFalloff(double& exponent, double& weight, bool& isMixed, bool selectedOnly) const;
    /// Moves all by as much as takes their mean to these values. It never calls the editor.
    void AdjustFalloff(double exponent, double weight, bool selectedOnly, bool setKeys);

    // The outline (GxMaskOutline.cpp), which each of these brings up to date

    void UpdateGeometry();
    /// From now on the outline is fine enough for frames with pixels of that size.
    void RefineFor(double pixel);
    /// Within half a pixel of the curves. The first point's sample comes last.
    const std::vector<SVertexPair>& GetOutline();
    /// Of the inner outline.
    void GetBounds(CGx2Vector& least, CGx2Vector& greatest);
    /** The nearest place on one side of the outline. `index` gets the point at which its segment starts, and
     * `parameter` its place there; either may be null. Beyond `maxDistance` they are `query`, -1 and 0. Fewer than
     * three samples give `query` and leave the others alone. */
    void NearestOutlinePoint(CGx2Vector& result, CGx2Vector query, double maxDistance, bool innerLine, int* index,
                             double* parameter);
    /// The same for either side, or the nearer of both. False when there is no hit.
    bool bSnap(CGx2Vector& result, CGx2Vector query, double maxDistance, uint32_t side, int& index, double& parameter);
    /// The interior of the inner outline, by the nonzero rule. Nothing on a machine without libGLU.
    const std::vector<SPrimitive>& Tessellate();
    double fGetArea();
    /// A random one.
    bool bFindInteriorPoint(CGx2Vector& point);

    // Rendering (GxMaskScan.cpp, GxMaskTriangles.cpp, GxMaskGL.cpp)

    /// Finds the edge records of a line, and unless `collect` writes its coverage. See the mask's BuildRasterEdges.
    void ScanRow(double y, double x0, double x1, uint32_t width, uint32_t row, float* output, bool collect);
    void ComputeRowCoverage(double x0, double x1, uint32_t width, float* output);
    /// Those of the last line, which ascend by their right ends. Answers how many; 0 when memory runs out.
    uint32_t nAppendEdges(std::vector<SEdgeRecord>& records) const;

    /// Whether triangles show what the scan does, within 0.02: not where the outline crosses itself, whose parts that
    /// it goes round twice they fill, nor where the feather's edges run apart, which they crease.
    bool bSuitsTriangles();
    /// Built again only for another raster or shape. The sign of the contour is not in them.
    const CGxMaskTriangles& BuildTriangleBins(uint32_t width, uint32_t height, CGx2Vector scale, CGx2Vector offset);
    int32_t nRasterizeOnGPU(const std::shared_ptr<ZV::Device>& device,
                            const zelcore::classref::InterfaceRef<QB::IVideoFrame>& frame, uint32_t width,
                            uint32_t height, CGx2Vector scale, CGx2Vector offset, bool halfResolution);

    /** Draws band and interior for a fragment program of the caller's: falloff exponent and weight in red and green,
     *  coverage in alpha and its complement in blue. `source`, in pixels of a frame that is `scale` times the reference
     *  frame, goes onto `destination` and onto the rectangles of the texture units 0 and 1. */
    void DrawMaskGL(const CGxRect& destination, const CGxRect& source, CGx2Vector scale,
                    const std::array<CGxRect, 2>& textures, float depth, bool invert);
    /// The outline, and for the active contour its points and widget. With `onlyKeyed`, points without a key are red.
    void DrawOverlay(const CGxRect& screen, const CGxRect& image, CGx2Vector scale, bool isActive, bool onlyKeyed);

    // Documents (GxMaskXML.cpp)

    void WriteXML(CGxString& out, uint32_t indent, bool animated) const;
    /// Null for an empty element.
    static std::unique_ptr<CContour> poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);

private:
    using SideEdit = std::function<void(CPointPair::SSide& side, bool isSpline)>;

    std::vector<CPointPair>& Points() { return mSets[mEditSet].points; }
    const std::vector<CPointPair>& Points() const { return mSets[mEditSet].points; }
    /// These go round the edit set.
    CPointPair& PointAfter(size_t index) { return Points()[(index + 1) % Points().size()]; }
    CPointPair& PointBefore(size_t index) { return Points()[(index + Points().size() - 1) % Points().size()]; }
    void CallEditor() const;
    /// At the contour's time. Before the first set, that set then starts there.
    void SetKeys(CPointPair& point);
    /// Keys a point that was edited.
    void Commit(CPointPair& point);
    void SelectionChanged(bool recentre = false);

    /// The last set that starts at or before `time`: null when there is none, but the first as an index.
    SPointSet* pFindSet(double time);
    size_t nGetSetAt(double time) const;
    SPointSet* pFindSetStartingAt(double time);
    void EvaluatePoints();
    /// After the sets have changed.
    void Reevaluate();
    /// After times have changed: the contour's, or all those of its keys.
    void FollowTime();
    bool bIsStatic() const;
    void DeleteSetStart(size_t index);
    void MoveSetStart(size_t index, double to);
    void StartSetFromText(double start);

    bool bTransform(const SideEdit& edit, bool selectedOnly, bool setKeys);
    void TransformAboutWidget(const std::function<CGx2Vector(CGx2Vector)>& map, bool movesCornerTangents,
                              bool selectedOnly, bool setKeys);
    void MakeSpline(size_t index);

    /// The end of the samples of the segment that starts at a point.
    size_t nGetSegmentEnd(size_t index) const;
    void UpdateOutlineFalloff();
    /// Of the inner outline. Edges that only touch don't count; coordinates beyond all numbers do.
    bool bHasCrossingEdges() const;
    bool bHasEvenFeather() const;

    IGxKeyframeEditor* mEditor = nullptr;
    double mTime = 0;
    bool mPositive = true;
    std::vector<SPointSet> mSets = std::vector<SPointSet>(1);
    size_t mEditSet = 0;
    bool mGrabbedInner = true;
    bool mGrabbedNext = true;
    CWidget mWidget{*this};

    double mFineness = 1; ///< the unit in which the outline's flatness is measured
    bool mGeometryValid = false;
    bool mTessellated = false;
    std::vector<SVertexPair> mOutline;
    CGx2Vector mLeast;
    CGx2Vector mGreatest;
    std::vector<SPrimitive> mPrimitives;
    uint32_t mCombinedVertices = 0; ///< those that the tessellator added where the outline crosses itself
    CGxMaskTriangles mTriangles;
    std::optional<bool> mSuitsTriangles;

    std::vector<SEdgeRecord> mEdges;
    /// Room for one row of the scan.
    std::vector<float> mRowPlaces;
    std::vector<float> mRowCoverage;
    std::vector<size_t> mRowBorders;
};

} // namespace Tinctora
