/*
 * Gives each pixel one set colour, or its input unchanged.
 */
#pragma once

enum { kFillColor };

GX_INLINE Pixel SolidFill(Site s) { return Parameter(s, kFillColor); }
GX_INLINE Pixel SourceCopy(Site s) { return Input(s, 0, 0); }
