#include "masks/GxFloatingWindow.h"

#include "services/GxXMLFile.h"

#include <algorithm>
#include <cmath>
#include <new>

namespace {

constexpr const char* kEyeNames[] = {"lefteye", "righteye"};
constexpr struct {
    const char* name;
    const char* olderName;
} kCornerNames[] = {{"topleft", "left"}, {"bottomleft", "top"}, {"topright", "right"}, {"bottomright", "bottom"}};

constexpr uint32_t kUndoBytesOfWindow = 776;
constexpr double kFlattestSine = 1e-6;

} // namespace

CGxFloatingWindow::CGxFloatingWindow() : mName("*fwindow" + CGxString(nGetObjectId())) {
    AddClassId<CGxFloatingWindow>();
    for (CGxAnimation& curve : mCurves) curve.nSetKey(0, 0, 0);
}

CGxFloatingWindow::CGxFloatingWindow(const CGxFloatingWindow& other) : CGxFloatingWindow() { CopyFrom(other); }

void CGxFloatingWindow::CopyFrom(const CGxFloatingWindow& other) {
    mTime = other.mTime;
    mCurves = other.mCurves;
    SetEditor(other.poGetEditor());
}

CGxUndoData* CGxFloatingWindow::poGetUndoData() {
    try {
        return new CGxFloatingWindow(*this);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void CGxFloatingWindow::poSetUndoData(CGxUndoData* data) {
    const auto* snapshot = poGxCast<CGxFloatingWindow>(data);
    if (!snapshot) return;
    IGxKeyframeEditor* const editor = poGetEditor(); // that of the snapshot may be gone
    CopyFrom(*snapshot);
    SetEditor(editor);
}

uint32_t CGxFloatingWindow::nGetUndoSize() const {
    uint32_t keys = 0;
    for (const CGxAnimation& curve : mCurves) keys += curve.nGetKeyCount();
    return keys * CGxAnimation::kUndoBytesPerKey + kUndoBytesOfWindow;
}

bool CGxFloatingWindow::bIsActive() const {
    return bIsAnimated() || std::any_of(mCurves.begin(), mCurves.end(), [](const CGxAnimation& curve) {
               return curve.nGetKeyCount() > 0 && curve.GetKeys()[0].fValue > kGxKeyTolerance;
           });
}

void CGxFloatingWindow::GetEdges(const int32_t size[2], double edges[4], double factors[2], uint32_t eye) const {
    const CGxAnimation* curves = &mCurves[eye == kLeftEye ? 0 : uint32_t(kCurvesPerEye)];
    for (uint32_t corner = 0; corner < kCurvesPerEye; ++corner) {
        const double percent = curves[corner].fEvaluate(mTime);
        edges[corner] = (corner < kTopRight ? percent : 100 - percent) * size[0] * 0.01 - 0.5;
    }
    for (int side = 0; side < 2; ++side) {
        const double sine = std::sin(std::atan2(size[1], edges[2 * side] - edges[2 * side + 1]));
        factors[side] = sine > kFlattestSine ? 1 / sine : 0;
    }
}

void CGxFloatingWindow::SetTime(double time) {
    if (std::abs(time - mTime) >= kGxKeyTolerance) mTime = time;
}

void CGxFloatingWindow::SetValue(uint32_t index, double value) {
    CGxAnimation& curve = mCurves.at(index);
    const CGxAnimation::SKey* key = curve.pGetKeyAt(mTime);
    curve.nSetKey(value, mTime, key ? key->nFlag : 0);
}

bool CGxFloatingWindow::bGetKeyValue(double& value) const {
    const auto keys = mCurves[0].GetKeys();
    const int index = mCurves[0].nFindKey(mTime, CGxAnimation::kAtOrBefore);
    if (index < 0 || (size_t(index) + 1 < keys.size() && keys[index + 1].nFlag)) return false;
    value = keys[index].fValue;
    return true;
}

double CGxFloatingWindow::fGetFirstKeyTime(uint32_t&) const {
    return mCurves[0].nGetKeyCount() > 0 ? mCurves[0].GetKeys()[0].fTime : DBL_MAX;
}

double CGxFloatingWindow::fGetNextKeyTime(double time, uint32_t& kind) const {
    const CGxAnimation::SKey* key = mCurves[0].pGetKeyAfter(time);
    if (!key) return time - 1;
    kind = key->nFlag ? GxKeyKind::kInterpolated : GxKeyKind::kHeld;
    return key->fTime;
}

void CGxFloatingWindow::DeleteKey(double time) {
    if (!bIsAnimated() || !mCurves[0].pGetKeyAt(time)) return;
    for (CGxAnimation& curve : mCurves) curve.DeleteKeyAt(time);
}

void CGxFloatingWindow::MoveKey(double from, double to) {
    if (!mCurves[0].pGetKeyAt(from)) return;
    for (CGxAnimation& curve : mCurves) curve.MoveKeyAt(from, to);
}

void CGxFloatingWindow::ToggleKey() {
    if (const CGxAnimation::SKey* key = mCurves[0].pGetKeyAt(mTime)) {
        const uint8_t flag = !key->nFlag;
        for (CGxAnimation& curve : mCurves) curve.SetKeyFlagAt(mTime, flag);
    } else {
        for (CGxAnimation& curve : mCurves) curve.nSetKey(curve.fEvaluate(mTime), mTime, 0);
    }
    CallEditor();
}

void CGxFloatingWindow::DeleteKeyAtCurrentTime() {
    if (!bIsAnimated()) return;
    DeleteKey(mTime);
    CallEditor();
}

void CGxFloatingWindow::RemoveAnimation() {
    uint32_t kind;
    const double start = fGetFirstKeyTime(kind);
    for (CGxAnimation& curve : mCurves) {
        const double value = curve.fEvaluate(mTime);
        curve.RemoveAllKeys();
        curve.nSetKey(value, start, 0);
    }
    CallEditor();
}

void CGxFloatingWindow::ShiftKeyTimes(double offset) {
    for (CGxAnimation& curve : mCurves) curve.ShiftTimes(offset);
}

void CGxFloatingWindow::WriteXML(CGxString& out, uint32_t indent) const {
    const CGxString blanks(' ', indent);
    const CGxAnimation* curve = mCurves.data();
    CGxString text;
    for (const char* eye : kEyeNames) {
        out += blanks + "<" + eye + ">\n";
        for (const auto& corner : kCornerNames) {
            (curve++)->Format(text);
            out += CGxString::sXMLElement(corner.name, indent + 2, text);
        }
        out += blanks + "</" + eye + ">\n";
    }
}

bool CGxFloatingWindow::bReadEye(CGxXMLFile& reader, uint32_t eye) {
    bool allParsed = true;
    while (reader.bReadChild()) {
        for (uint32_t corner = 0; corner < kCurvesPerEye; ++corner)
            if (reader.bIsTag(kCornerNames[corner].name) || reader.bIsTag(kCornerNames[corner].olderName))
                allParsed &= CGxAnimation::bParseKeyed(reader.ValueView(), {&mCurves[eye * kCurvesPerEye + corner], 1});
        reader.bSkipElement();
    }
    return allParsed;
}

Tinctora::CGxRef<CGxFloatingWindow> CGxFloatingWindow::bReadXML(CGxXMLFile& reader, bool straightEdges) {
    auto window = Tinctora::CGxRef<CGxFloatingWindow>::Adopt(new CGxFloatingWindow);
    bool allParsed = true;
    while (reader.bReadChild()) {
        if (reader.bIsTag(kEyeNames[kLeftEye]))
            allParsed &= window->bReadEye(reader, kLeftEye);
        else if (reader.bIsTag(kEyeNames[kRightEye]))
            allParsed &= window->bReadEye(reader, kRightEye);
        else
            reader.bSkipElement();
    }
    if (!allParsed) return nullptr;
    if (straightEdges)
        for (uint32_t top = 0; top < kCurveCount; top += 2) window->mCurves[top + 1] = window->mCurves[top];
    return window;
}
