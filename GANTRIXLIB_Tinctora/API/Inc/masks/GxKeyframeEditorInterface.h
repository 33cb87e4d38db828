#pragma once

#include "foundation/GxUndoableObject.h"

#include <cstdint>

/// Whoever shows an animated object to the user.
class IGxKeyframeEditor {
public:
    /// The change hook: the object was edited.
    virtual void OnChanged() = 0;

protected:
    ~IGxKeyframeEditor() = default;
};

/// Carries key times to another clock and back. Both ways must keep their order.
class IGxTimeMapping {
public:
    virtual double fMapTime(double time) const = 0;
    virtual double fMapTimeBack(double time) const = 0;

    double fMap(double time, bool forward) const { return forward ? fMapTime(time) : fMapTimeBack(time); }

protected:
    ~IGxTimeMapping() = default;
};

/// What a keyframe editor is told about a key.
namespace GxKeyKind {
inline constexpr uint32_t kInterpolated = 0;
inline constexpr uint32_t kHeld = 1; ///< the value before it holds up to the key, and jumps there
inline constexpr uint32_t kPointSetStart = 2;
inline constexpr uint32_t kOutsideSelection = 3;
inline constexpr uint32_t kPointSetStartWithSelection = 4;
} // namespace GxKeyKind

/// An object with keys, as its editor sees it: a mask, a floating window, an animated grading.
class CGxKeyframeEditorInterface : public CGxUndoableObject {
public:
    virtual bool bIsAnimated() const = 0;
    /// `kind` may get one of `GxKeyKind`; only masks tell it for the first key.
    virtual double fGetFirstKeyTime(uint32_t& kind) const = 0;
    /// The first key later than `time`. Without one it answers `time - 1` and leaves `kind` alone.
    virtual double fGetNextKeyTime(double time, uint32_t& kind) const = 0;
    virtual void DeleteKey(double time) = 0;
    virtual void MoveKey(double from, double to) = 0;

    /// The editor is not owned, and may be null.
    virtual void SetEditor(IGxKeyframeEditor* editor) { mEditor = editor; }
    virtual IGxKeyframeEditor* poGetEditor() const { return mEditor; }
    /// Tells the listeners of such objects, where there are any.
    virtual void NotifyChanged() {}

protected:
    void CallEditor() const {
        if (mEditor) mEditor->OnChanged();
    }

private:
    IGxKeyframeEditor* mEditor = nullptr;
};
