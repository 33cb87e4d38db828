/*
 * Reads a halftone's parameters back from the graphics manager. Each getter lets the manager fill
 * zeroed locals, ignores the error, and then overwrites the caller's objects, so a failed call
 * leaves no stale values in them. The threshold types share one template that differs in the
 * number of leading integers.
 */
#include "graphics_manager/QRMHalftone.h"

namespace KUB_T_MT {

U32 CQRMHalftone::GetInfo() const {
    U32 info = 0;
    IgnoreError(InvokeOwn(I::GetInfo, &info));
    return info;
}

// `flag` must not be null, since it is written even when the call fails.
void CQRMHalftone::GetParametersType1(Word a, Word b, CQRMFunction& spot, bool* flag, CQRMFunction& transfer,
                                      Word x6) const {
    Handle spotHandle = nullptr, transferHandle = nullptr;
    Flag answer = 0;
    IgnoreError(InvokeOwn(I::GetParametersType1, a, b, &spotHandle, &answer, &transferHandle, x6));
    spot = CQRMFunction(spotHandle);
    transfer = CQRMFunction(transferHandle);
    *flag = answer;
}

void CQRMHalftone::GetParametersType5(CQRMHalftone& halftone, CQRMHalftoneList& list) const {
    Handle halftoneHandle = nullptr, listHandle = nullptr;
    IgnoreError(InvokeOwn(I::GetParametersType5, &halftoneHandle, &listHandle));
    // `halftone` may be this wrapper, and hold the last reference to the owner of the list.
    list = {listHandle, kCounted};
    halftone = {halftoneHandle, kCounted};
}

// `valueCount` must equal the number of integers ahead of the stream in `Params`: 2 for types 6
// and 10, 4 for type 16.
template <size_t valueCount, class Params>
void CQRMHalftone::GetThresholdParameters(auto method, Params& params, CQRMFunction& transfer, Word x3) const {
    Handle stream = nullptr, function = nullptr;
    const auto ask = [&](auto... values) {
        IgnoreError(InvokeOwn(method, &values..., &stream, &function, x3));
        return Params{values..., stream ? CKUBPositionableStream(stream) : CKUBPositionableStream::NewMemoryStream()};
    };
    // The array only supplies zeros: two of them become two parameters of `ask`, whose addresses
    // the manager gets and which then fill `first` and `second`.
    params = std::apply(ask, std::array<U32, valueCount>{});
    transfer = CQRMFunction(function);
}

void CQRMHalftone::GetParametersType6(QRMHalftoneType6Params& params, CQRMFunction& transfer, Word x3) const {
    GetThresholdParameters<2>(I::GetParametersType6, params, transfer, x3);
}

void CQRMHalftone::GetParametersType10(QRMHalftoneType10Params& params, CQRMFunction& transfer, Word x3) const {
    GetThresholdParameters<2>(I::GetParametersType10, params, transfer, x3);
}

void CQRMHalftone::GetParametersType16(QRMHalftoneType16Params& params, CQRMFunction& transfer, Word x3) const {
    GetThresholdParameters<4>(I::GetParametersType16, params, transfer, x3);
}

} // namespace KUB_T_MT
