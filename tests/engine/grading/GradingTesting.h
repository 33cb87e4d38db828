#pragma once

#include "grading/GxGradingAnimation.h"
#include "masks/GxShadingMask.h"
#include "masks/GxTypedNotify.h"
#include "services/GxError.h"
#include "services/GxXMLFile.h"

#include <gtest/gtest.h>

namespace grading_testing {

using namespace Tinctora;
using Layer = CGxShaderParamStorage;
using Grading = CGxGradingParamStorage;
using Snapshot = CGxRef<CGxUndoData>;

inline Snapshot SnapshotOf(CGxUndoableObject& object) { return Snapshot::Adopt(object.poGetUndoData()); }

/// A reader behind the first start tag of the text.
struct Element : CGxXMLFile {
    explicit Element(const CGxString& text) {
        bOpen(text, false);
        bReadChild();
    }
};

inline CGxRef<CGxShadingMask> Vignette(double midpoint = 50) {
    auto mask = CGxRef<CGxShadingMask>::Adopt(new CGxShadingMask(CGxShadingMask::kVignette));
    mask->GetVignette().fMidpoint = midpoint;
    return mask;
}

/// A triangle of which one point has keys at the times 2 and 6.
inline CGxRef<CGxShadingMask> MovingMask() {
    Element reader("<m><name>\"a &quot;b&quot;\"</name><contour><point><inner>linear,value:0,0@2;5,5@6</inner></point>"
                   "<point><inner>linear,value:90,0@0</inner></point><point><inner>linear,value:0,70@0</inner></"
                   "point></contour></m>");
    std::unique_ptr<CGxError> error;
    return CGxShadingMask::poReadXML(reader, error);
}

/// Writes down what a distributor tells while it lives: "c" for a change and "d" for an end.
class Listener : CGxTypedNotify {
public:
    Listener(CGxTypedNotifyDistributor& distributor, const CGxRunTimeTypeInfo* object)
        : mDistributor(distributor), mObject(object) {
        distributor.AddListener(this);
    }
    ~Listener() override { mDistributor.RemoveListener(this); }
    std::string heard;

private:
    void OnObjectChanged(CGxRunTimeTypeInfo* object) override { heard += object == mObject ? "c" : ""; }
    void OnObjectDestroyed(CGxRunTimeTypeInfo* object) override { heard += object == mObject ? "d" : ""; }
    CGxTypedNotifyDistributor& mDistributor;
    const CGxRunTimeTypeInfo* mObject;
};

} // namespace grading_testing
