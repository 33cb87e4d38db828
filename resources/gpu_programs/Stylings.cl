// Modules: fxSobelOperator, fxCrayonDrawing, fxOutline, fxEmboss, fxCopperplate, fxKuwaharaFilter5x5
// Modules: fxKuwaharaFilter7x7

#include "Layouts.h"

#include "cpu_kernels/formulas/Stylings.h"

GX_PROGRAM(fxSobelOperator, Image, SobelOperator)
GX_PROGRAM(fxCrayonDrawing, Image, CrayonDrawing)
GX_PROGRAM(fxOutline, Image, Outline)
GX_PROGRAM(fxEmboss, Image, Emboss)
GX_PROGRAM(fxCopperplate, Image, Copperplate)
GX_PROGRAM(fxKuwaharaFilter5x5, Image, Kuwahara5x5)
GX_PROGRAM(fxKuwaharaFilter7x7, Image, Kuwahara7x7)
