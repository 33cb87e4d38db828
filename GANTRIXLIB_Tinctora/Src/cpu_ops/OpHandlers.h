#pragma once

#include "cpu_context/GxCPUShaderContext.h"

/// All handlers as compiled for one instruction set, by slot.
struct SGxOpHandlers {
    GxOpHandler apfnOps[kGxOpCount];
};

extern const SGxOpHandlers kGxOpsSSE2, kGxOpsSSE3, kGxOpsSSSE3, kGxOpsSSE41;
extern const SGxOpHandlers kGxOpsAVX, kGxOpsFMA, kGxOpsFMA4, kGxOpsAVX2FMA;
