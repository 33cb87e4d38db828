// Modules: COMPOP_LUT3D, COMPOP_LUT3D_TetrahedralInterpolation, COMPOP_LUT1D3D
// Modules: COMPOP_LUT1D3D_TetrahedralInterpolation, fxTechnicolor3strip

#define GX_WITH_CUBE
#include "Layouts.h"

#include "cpu_kernels/formulas/ColorSpaces.h"
#include "cpu_kernels/formulas/Effects.h"

// The block's third parameter is the cube's size, which the image tells as well.
GX_INLINE Pixel TetrahedralLUT(Site s, bool shaper) {
    site->isTetrahedral = true;
    return ThroughLUT(s, true, shaper);
}
GX_INLINE Pixel TetrahedralLUT3D(Site s) { return TetrahedralLUT(s, false); }
GX_INLINE Pixel TetrahedralLUT1D3D(Site s) { return TetrahedralLUT(s, true); }

GX_PROGRAM(COMPOP_LUT3D, Cube, LUT3D)
GX_PROGRAM(COMPOP_LUT3D_TetrahedralInterpolation, Cube, TetrahedralLUT3D)
GX_PROGRAM(COMPOP_LUT1D3D, ShaperAndCube, LUT1D3D)
GX_PROGRAM(COMPOP_LUT1D3D_TetrahedralInterpolation, ShaperAndCube, TetrahedralLUT1D3D)
GX_PROGRAM(fxTechnicolor3strip, Cube, ThreeStrip)
