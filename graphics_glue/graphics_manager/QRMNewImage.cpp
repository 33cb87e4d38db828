#include "graphics_manager/QRMNewImage.h"

#include "graphics_manager/QRMColorSpace.h"
#include "graphics_manager/QRMNewColorSpace.h"

namespace KUB_T_MT {

namespace {

constexpr U32 kFamilyBits = 0x000B;
constexpr U32 kLastFamily = 3;
constexpr U32 kColorSpaceBit = 0x0010;
constexpr U32 kEncodingBits = 0xFF00;

/// The format's bit is the first of the flags. With it, a base colour space has those that text is drawn with.
Handle NewPlainColorSpace(U32 format, HandleArgument profile) {
    const bool flag = format & kColorSpaceBit;
    if (profile.GetHandle()) return CQRMNewColorSpace::NewCalColorSpace(profile, flag, false, false, false, false);
    return CQRMNewColorSpace::NewBaseColorSpace(format & kFamilyBits, flag, true, false, false, false);
}

} // namespace

Handle CQRMNewImage::NewImage(const QRMImageRecord& record, HandleArgument profile, HandleArgument h3) {
    const U32 family = record.format & kFamilyBits;
    if (family > kLastFamily) return nullptr;

    CQRMColorSpace colorSpace(NewPlainColorSpace(record.format, profile), kAdopted);
    U32 encoding = record.format & kEncodingBits;
    if (record.paletteCount && record.palette) {
        // The encoding is then that of the palette, and no longer of the pixels.
        const U32 components = family == 0 ? 1 : 4;
        colorSpace = {CQRMNewColorSpace::NewIndexedColorSpace(colorSpace, Word(record.palette), record.paletteCount,
                                                              components, std::exchange(encoding, 0)),
                      kAdopted};
    }

    const SharedBufferRef pixels =
        record.pixels ? SharedBufferRef(NewSharedBuffer(0, record.pixels), kAdopted) : SharedBufferRef();
    const Box bounds{record.bounds[0], record.bounds[1], record.bounds[2], record.bounds[3]};
    return NewImage(colorSpace, &bounds, record.bitsPerPixel, pixels, record.valueA, encoding, record.valueC, 0, h3, 0);
}

} // namespace KUB_T_MT
