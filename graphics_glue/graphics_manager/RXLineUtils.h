#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMImage.h"
#include "graphics_manager/RXLineMgr.h"
#include "graphics_manager/RXLineSegment.h"
#include "tables/RXLineUtilsInterface.h"

namespace KUB_T_MT {

/// A record of which the graphics manager takes only the second word.
struct RXWordPair {
    Word first, second;
};

/// Makes the graphics manager's own segments. A missing interface throws its KSTException, and a null segment raises.
class CRXLineUtils {
    using I = RXLineUtilsInterface;

    template <class Signature, class... Arguments>
    static CRXLineSegment NewSegment(Method<I, Signature> method, const Arguments&... arguments) {
        return CRXLineSegment(Create(method, arguments...));
    }

public:
    static CRXLineSegment CreateAlphaStripSegment(HandleArgument h1, bool b2, bool b3, bool b4) {
        return NewSegment(I::CreateAlphaStripSegment, h1, b2, b3, b4);
    }
    static CRXLineSegment CreateColorConvCacheMUXSegment(ContainerRef h1) {
        return NewSegment(I::CreateColorConvCacheMUXSegment, h1);
    }
    static CRXLineSegment CreateDecodeNormalizeSegment() { return NewSegment(I::CreateDecodeNormalizeSegment); }
    static CRXLineSegment CreateEPSDecoderSegment(bool b1, bool b2, bool b3) {
        return NewSegment(I::CreateEPSDecoderSegment, b1, b2, b3);
    }
    static CRXLineSegment CreateEPSOnlyProcessingSegment(ContainerRef h1) {
        return NewSegment(I::CreateEPSOnlyProcessingSegment, h1);
    }
    static CRXLineSegment CreateForceOPMToZeroForCalCMYKSegment(HandleArgument h1, bool b2, bool b3) {
        return NewSegment(I::CreateForceOPMToZeroForCalCMYKSegment, h1, b2, b3);
    }
    static CRXLineSegment CreateGrayToKSegment(U32 k1, HandleArgument h2, bool b3, bool b4) {
        return NewSegment(I::CreateGrayToKSegment, k1, h2, b3, b4);
    }
    static CRXLineSegment CreateInkManageSegment(HandleArgument h1, HandleArgument h2, bool b3, bool b4) {
        return NewSegment(I::CreateInkManageSegment, h1, h2, b3, b4);
    }
    static CRXLineSegment CreateMTSegment() { return NewSegment(I::CreateMTSegment); }
    static CRXLineSegment CreateMUXTerminatorSegment() { return NewSegment(I::CreateMUXTerminatorSegment); }
    static CRXLineSegment CreatePatternCollectorSegment() { return NewSegment(I::CreatePatternCollectorSegment); }
    static CRXLineSegment CreatePatternDecoderSegment(bool b1, bool b2) {
        return NewSegment(I::CreatePatternDecoderSegment, b1, b2);
    }
    static CRXLineSegment CreateProcessConvSegment(HandleArgument h1, HandleArgument h2, bool b3, bool b4, bool b5,
                                                   bool b6, bool b7, bool b8, bool b9) {
        return NewSegment(I::CreateProcessConvSegment, h1, h2, b3, b4, b5, b6, b7, b8, b9);
    }
    static CRXLineSegment CreateProfileSwapPipe(HandleArgument h1, bool b2, bool b3) {
        return NewSegment(I::CreateProfileSwapPipe, h1, b2, b3);
    }
    static CRXLineSegment CreateSimOPSegment(HandleArgument h1, HandleArgument h2, bool b3, bool b4) {
        return NewSegment(I::CreateSimOPSegment, h1, h2, b3, b4);
    }
    static CRXLineSegment CreateSpotNormalizeSegment(HandleArgument h1, bool b2, bool b3, bool b4, bool b5) {
        return NewSegment(I::CreateSpotNormalizeSegment, h1, b2, b3, b4, b5);
    }
    static CRXLineSegment CreateStripOverprintSegment() { return NewSegment(I::CreateStripOverprintSegment); }
    static CRXLineSegment CreateType3FontUnrollSegment() { return NewSegment(I::CreateType3FontUnrollSegment); }
    static CRXLineSegment CreateWIPQSegment(HandleArgument h1, bool b2, bool b3, U32 k4, U32 k5) {
        return NewSegment(I::CreateWIPQSegment, h1, b2, b3, k4, k5);
    }
    static CRXLineSegment CreateImageDownsampleSegment(U64 x1) {
        constexpr U32 kFixedOption = 60;
        return NewSegment(I::CreateImageDownsampleSegment, x1, kFixedOption);
    }
    static CRXLineSegment CreateTagUntagSegment(HandleArgument h1, bool b2, bool b3, bool b4, bool b5, bool b6,
                                                const RXWordPair& record) {
        return NewSegment(I::CreateTagUntagSegment, h1, b2, b3, b4, b5, b6, record.second);
    }

    /// The port's manager, or else a new one. Empty when that cannot be made.
    static CRXLineMgr GetPipelineMgr(HandleArgument port) {
        const Handle manager = Call(I::GetPipelineMgr, port);
        return CRXLineMgr(manager ? manager : CallIfAvailable(RXLineMgrInterface::NewMgr));
    }
    /// Empty when the manager gives no image.
    static CQRMImage ResampleImage(HandleArgument image, U32 k2, U32 k3, U32 k4, bool b5, U32 k6) {
        return {Create(I::ResampleImage, image, k2, k3, k4, b5, k6), kCounted};
    }
};

} // namespace KUB_T_MT
