#pragma once

#include "graphics_manager/Factory.h"
#include "tables/QRMNewImageInterface.h"

namespace KUB_T_MT {

/// An image in the client's memory.
struct QRMImageRecord {
    int16_t bounds[4];
    Bytes pixels;
    U32 valueA;
    /// Bits 0, 1 and 3 are the colour family, bit 4 is a flag of the colour space, and the high byte is the encoding.
    U16 format;
    int16_t bitsPerPixel;
    Word valueC;
    /// With both of these the image is indexed.
    U32 paletteCount;
    const void* palette;
};

/// Makes images. The caller adopts a new handle; it is null when the interface is missing.
class CQRMNewImage {
    using I = QRMNewImageInterface;

public:
    static Handle NewAlloc(HandleArgument colorSpace, Word x2, U32 k3, U32 k4, U32 k5, Word x6, Word x7,
                           HandleArgument h8, Word x9) {
        return Create(I::NewAlloc, colorSpace, x2, k3, k4, k5, x6, x7, h8, x9);
    }
    static Handle NewImage(HandleArgument colorSpace, const Box* bounds, U32 bitsPerPixel,
                           const SharedBufferRef& pixels, U32 k5, U32 k6, Word x7, Word x8, HandleArgument h9,
                           Word x10) {
        return Create(I::NewImage, colorSpace, bounds, bitsPerPixel, pixels, k5, k6, x7, x8, h9, x10);
    }
    /// With a colour space from `profile`, or without one from the record's family. The pixels are used in place. Null
    /// for a family above 3.
    static Handle NewImage(const QRMImageRecord& record, HandleArgument profile, HandleArgument h3);
    static Handle NewImageProducer(HandleArgument h1, HandleArgument h2, Word x3, U32 k4, U32 k5, Word x6, Word x7,
                                   HandleArgument h8, Word x9) {
        return Create(I::NewImageProducer, h1, h2, x3, k4, k5, x6, x7, h8, x9);
    }
    static Handle NewDDB(Word x1, HandleArgument h2) { return Create(I::NewDDB, x1, h2); }
};

} // namespace KUB_T_MT
