#pragma once

#include "graphics_manager/QRMColorSpaceList.h"
#include "tables/QRMColorSpaceInterface.h"

namespace KUB_T_MT {

/// What the values of a colour mean.
class CQRMColorSpace : public TWrapper<QRMColorSpaceInterface> {
    using I = QRMColorSpaceInterface;

public:
    using TWrapper::TWrapper;

    /// Empty for a colour space without a list.
    CQRMColorSpaceList GetCsList() const { return WrapOrEmpty<CQRMColorSpaceList>(CallOwn(I::GetCsList)); }

    /// Empty for a colour space without one.
    CQRMColorSpaceList GetNChannelCsList() const {
        return WrapOrEmpty<CQRMColorSpaceList>(CallOwn(I::GetNChannelCsList, kOut));
    }
    bool HasNChannelCsList() const { return CallOwn(I::GetNChannelCsList, kOut); }
};

} // namespace KUB_T_MT
