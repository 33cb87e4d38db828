#pragma once

#include "component_layer/Wrapper.h"
#include "tables/QRMFlatSettingsInterface.h"

namespace KUB_T_MT {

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
        Word a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0;
        return CallOwn(I::GetFlattenerEventsHandler, &a, &b, &c, &d, &e, &f, &g, kOut);
    }
};

} // namespace KUB_T_MT
