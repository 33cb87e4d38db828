#pragma once

// Corrections of one step.

enum { kGainGain };
GX_INLINE Pixel Gain(Site s) { return Input(s, 0, 0) * Parameter(s, kGainGain); }
