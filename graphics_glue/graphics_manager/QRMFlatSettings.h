/*
 * Creates, reads and changes the settings by which transparency is flattened. Each method is one
 * call on the wrapped object, and the object holds the values, so nothing is cached here. Getters
 * are const and setters are not, so a const wrapper can only be read. The events handler is the
 * one setting with code outside this header, because a table of callbacks has to be built for it.
 */
#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMFlatSettingsInterface.h"

namespace KUB_T_MT {

// A declaration is enough here, since only a pointer to the handler is passed.
class CQRMFlattenerEventsHandler;

/// How transparency is flattened. Without the interface, all but the empty wrapper throw its KSTException.
class CQRMFlatSettings : public TWrapper<QRMFlatSettingsInterface> {
    using I = QRMFlatSettingsInterface;

public:
    using TWrapper::TWrapper;
    CQRMFlatSettings(U32 k1, float f2, float f3, float f4, float f5, float f6, U32 k7)
        : TWrapper(Call(I::NewSettings, k1, f2, f3, f4, f5, f6, k7, kOut)) {}

    U16 GetFlatteningLevel() const { return CallOwn(I::GetFlatteningLevel, kOut); }
    U32 GetAdaptiveThreshold() const { return CallOwn(I::GetAdaptiveThreshold, kOut); }
    /// The last of the eight words that describe the handler.
    Word GetFlattenerEventsHandler() const {
        // The interface has eight outputs, so the first seven need somewhere to go even though
        // they are dropped.
        Word a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0;
        return CallOwn(I::GetFlattenerEventsHandler, &a, &b, &c, &d, &e, &f, &g, kOut);
    }

    void GetUseComplexRegions(bool* b1, Word x2, bool* b3) const {
        // The interface writes a Flag, not a bool, so the first answer goes through a local. Both
        // outputs are set only after the call, and keep their values if it throws.
        Flag first = 0;
        *b3 = CallOwn(I::GetUseComplexRegions, &first, x2, kOut);
        *b1 = first;
    }
    // Nothing is returned, so a result can reach the caller only through the words that are
    // passed.
    void GetTextOptions(Word a, Word b, Word c) const { CallOwn(I::GetTextOptions, a, b, c); }
    U32 GetPlanarMapOptions() const { return CallOwn(I::GetPlanarMapOptions, kOut); }
    U32 GetMaxImageSize() const { return CallOwn(I::GetMaxImageSize, kOut); }
    void GetMinimumStrokePath(Word output) const { CallOwn(I::GetMinimumStrokePath, output); }

    void SetUseComplexRegions(bool b1, Word x2, bool b3) { CallOwn(I::SetUseComplexRegions, b1, x2, b3); }
    // This is no mirror of GetFlatteningLevel: the getter gives one 16-bit value, while the setter
    // wants three words. The same holds for the planar map options, the image size and the
    // threshold, whose getters give one 32-bit value.
    void SetFlatteningLevel(Word a, Word b, Word c) { CallOwn(I::SetFlatteningLevel, a, b, c); }
    void SetTextOptions(Word a, Word b, Word c) { CallOwn(I::SetTextOptions, a, b, c); }
    void SetPlanarMapOptions(Word a, Word b, Word c) { CallOwn(I::SetPlanarMapOptions, a, b, c); }
    void SetMaxImageSize(Word a, Word b, Word c) { CallOwn(I::SetMaxImageSize, a, b, c); }
    void SetAdaptiveThreshold(Word a, Word b, Word c) { CallOwn(I::SetAdaptiveThreshold, a, b, c); }
    void SetMinimumStrokePath(Word a, Word b, Word c) { CallOwn(I::SetMinimumStrokePath, a, b, c); }
    /// The caller keeps the handler alive until another, or null, takes its place.
    void SetFlattenerEventsHandler(CQRMFlattenerEventsHandler* handler);
};

} // namespace KUB_T_MT
