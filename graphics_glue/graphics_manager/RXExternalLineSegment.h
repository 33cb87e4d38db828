#pragma once

#include "component_layer/Callback.h"
#include "graphics_manager/QRMConstDictionary.h"
#include "graphics_manager/QRMPaint.h"
#include "graphics_manager/QRMPort.h"
#include "graphics_manager/RXClientProcTable.h"
#include "graphics_manager/RXLineMgr.h"
#include "graphics_manager/RXLineSegment.h"
#include "graphics_manager/RXLineSegmentList.h"

namespace KUB_T_MT {

/** A segment of the program's own in the manager's pipeline: a port in front of a next segment.
 *
 *  The manager calls it on any thread. What an operation throws is reported to the component layer, and the manager
 * gets 0 in place of its result. Of a result that is lent, the segment must keep a reference. */
class CRXExternalLineSegment {
public:
    explicit CRXExternalLineSegment(CRXLineSegment next = {}) : mNextSegment(std::move(next)) {}
    virtual ~CRXExternalLineSegment() = default;

    /// The manager's questions for the overprint, the colour server and the alpha server go straight to this.
    const CRXLineSegment& GetNextSegment() const { return mNextSegment; }

    // As a segment

    /// The result is handed over.
    virtual CRXLineSegment Clone() = 0;
    virtual Word SetNextSegment(CRXLineSegment next) = 0;
    virtual bool OverridesMethod(U32 method) = 0;
    /// The result is only lent.
    virtual CRXLineSegment GetNextSegmentForMethod(U32 method) = 0;
    virtual Word Initialize(CRXLineSegment segment, CRXLineSegmentList list, CRXLineMgr manager, CQRMPort port) = 0;

    // As a port

    virtual Word NewPath(Word a, Word b, Word c) = 0;
    virtual Word MoveTo(float x, float y) = 0;
    virtual Word RMoveTo(float dx, float dy) = 0;
    virtual Word LineTo(float x, float y) = 0;
    virtual Word CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) = 0;
    virtual Word CurveToV(float x2, float y2, float x3, float y3) = 0;
    virtual Word ClosePath(Word a, Word b, Word c) = 0;
    virtual Word Rect(float x, float y, float width, float height) = 0;
    virtual Word Clip(Word a, Word b, Word c) = 0;
    virtual Word EOClip(Word a, Word b, Word c) = 0;
    virtual Word ClipPath(Word a, Word b, Word c) = 0;
    virtual Word PortOperation20(Word a, Word b, bool c, bool d) = 0;
    virtual Word PortOperation21(Word a, Word b, Word c) = 0;
    virtual Word SetAlpha(Word alpha, bool b) = 0;
    virtual Word SetAlphaServer(const CQRMPaint& paint, bool alwaysTrue, Word c) = 0;
    virtual Word RemoveAlphaServer(Word a, Word b, Word c) = 0;
    virtual Word StartTransparencyGroup(bool a, Word b, Word c) = 0;
    virtual Word EndTransparencyGroup(Word a, Word b, Word c) = 0;
    virtual Word SetOverPrint(Word a, Word b, Word c) = 0;
    virtual Word SetBlendingMode(Word a, Word b, Word c) = 0;
    virtual Word GSave(Word a, Word b, Word c) = 0;
    virtual Word GRestore(Word a, Word b, Word c) = 0;
    virtual Word Translate(float dx, float dy) = 0;
    virtual Word Scale(float x, float y) = 0;
    virtual Word Concat(Word a, Word b, Word c) = 0;
    virtual Word Rotate(float angle) = 0;
    virtual Word SetLineWidth(float width) = 0;
    virtual Word SetLineDash(Word a, Word b, Word c) = 0;
    virtual Word SetLineCap(Word a, Word b, Word c) = 0;
    virtual Word SetLineJoin(Word a, Word b, Word c) = 0;
    virtual Word SetMiterLimit(float limit) = 0;
    virtual Word SetStrokeAdjust(bool adjust) = 0;
    virtual Word SetColorServer(const CQRMPaint& paint, bool alwaysTrue, Word c) = 0;
    virtual Word FillPath(Word a, Word b, Word c) = 0;
    virtual Word Fill(Word a, Word b, Word c) = 0;
    virtual Word EOFill(Word a, Word b, Word c) = 0;
    virtual Word StrokePath(Word a, Word b, Word c) = 0;
    virtual Word Stroke(Word a, Word b, Word c) = 0;
    virtual Word Image(Word a, Word b, Word c) = 0;
    virtual Word BeginGroup(Word a, Word b, Word c) = 0;
    virtual Word Show(Word a, Word b, Word c) = 0;
    virtual Word EndGroup(Word a, Word b, Word c) = 0;
    virtual Word ShowNoList(Word a, Word b, Word c) = 0;
    virtual Word TextClip(Word a, Word b, Word c) = 0;
    virtual Word TextClipNoList(Word a, Word b, Word c) = 0;
    virtual Word ShadingFill(Word a, Word b, Word c) = 0;
    virtual Word SetColorConvertOptions(const CQRMConstDictionary& options) = 0;
    /// The result is only lent.
    virtual CQRMConstDictionary GetColorConvertOptions() = 0;
    virtual Word SetOverPrintMode(bool mode) = 0;
    virtual Word SetRenderIntent(Word a, Word b, Word c) = 0;

protected:
    CRXLineSegment mNextSegment;
};

/// The procs through which the manager reaches a `CRXExternalLineSegment`.
RXClientPortTable& FillClientPortTable(RXClientPortTable& table);

/// What a proc of a segment does that has outputs instead of a result: it runs `body`, and reports what that throws.
template <class Body>
Word RunReporting(Body body) {
    GuardReporting(body);
    return 0;
}

} // namespace KUB_T_MT
