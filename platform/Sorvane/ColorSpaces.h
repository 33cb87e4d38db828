#pragma once

/** Rows of float pixels in the order B, G, R, A brought to Rec. 709, as a display shows them.
 *
 *  A row becomes linear light in nits, is multiplied by `matrix` (3 x 3, rows R, G, B; its diagonal sets the white that
 *  the callers choose), changes from BT.2020 to BT.709 primaries, takes the BT.709 curve and is clipped to 0..1. Alpha
 *  stays. Source and destination may be the same row. The bool arguments change nothing. */
namespace SV {

class PQColorSpace { // SMPTE ST 2084
public:
    PQColorSpace(bool = false, bool = false);
    void ConvertPixelsToRec709(float* destination, const float* source, int width, bool, const float matrix[9]) const;
};

class HLGColorSpace { // ITU-R BT.2100 hybrid log-gamma on a display of 1000 nits
public:
    void ConvertPixelsToRec709(float* destination, const float* source, int width, bool, const float matrix[9]) const;
};

class Rec2020ColorSpace { // white at 100 nits
public:
    void ConvertPixelsToRec709(float* destination, const float* source, int width, bool, const float matrix[9]) const;
    /** V, U, Y, A to B, G, R, A with the BT.2020 matrix; luma 0..1, chroma -0.5..0.5. */
    void ConvertPixelsFromYUVtoRGB(float* destination, const float* source, int width) const;
};

class Rec709ColorSpace { // in Rec. 709 already: the curve is taken off and put on again around `matrix`
public:
    void ConvertPixelsToRec709(float* destination, const float* source, int width, bool, const float matrix[9]) const;
};

} // namespace SV
