#include "graphics_manager/QRMUtils.h"

namespace KUB_T_MT {

namespace {

constexpr U32 kUnansweredMode = 4;
constexpr U32 kGoodStatus = 0;
constexpr U32 kNoManagerStatus = 1;
constexpr U32 kUnansweredStatus = 255;

/// `ask` gets the places of mode and status. Gives the status.
template <class Ask>
U32 AskAboutGPU(U32& mode, U32* status, Ask ask) {
    U32 newStatus = kNoManagerStatus;
    if (StaticTable<QRMUtilsInterface>::Init()) {
        U32 newMode = kUnansweredMode;
        newStatus = kUnansweredStatus;
        ask(&newMode, &newStatus);
        mode = newMode;
    }
    if (status) *status = newStatus;
    return newStatus;
}

} // namespace

bool CQRMUtils::QRMGradientGetColorStop(Word gradient, U16 stop, Word x3, Word x4, CQRMColorSpace& colorSpace,
                                        Word x6) {
    Handle handle = colorSpace.GetHandle();
    if (!CallIfAvailable(I::QRMGradientGetColorStop, gradient, stop, x3, x4, &handle, x6)) return false;
    colorSpace = CQRMColorSpace(handle, kCounted);
    return true;
}

U32 CQRMUtils::CheckGPUCompatibility(Word a, U32 b, U32& mode, Word c, Word d, Word e, U32* status) {
    U32 answer = 0;
    AskAboutGPU(mode, status, [&](U32* newMode, U32* newStatus) {
        Call(I::CheckGPUCompatibility, &answer, a, b, newMode, c, d, e, newStatus);
    });
    return answer;
}

bool CQRMUtils::GetGPUInfo(Word a, U32 b, U32& mode, Word c, Word d, U32* status) {
    const auto ask = [&](U32* newMode, U32* newStatus) { Call(I::GetGPUInfo, a, b, newMode, c, d, newStatus); };
    return AskAboutGPU(mode, status, ask) == kGoodStatus;
}

} // namespace KUB_T_MT
