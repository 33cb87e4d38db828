/*
 * Writes a picture as a Windows bitmap of 24 or 32 bits per pixel, with dropping the alpha channel
 * as its one option. bWrite settles the header from size and alpha, makes an eight-bit copy in BGR
 * order, and sends a header block and then batches of rows to the sink. The sink may thus hold
 * part of a file when the result is false. The fast frame buffer saves through the same path after
 * it has been turned into a complex one.
 */
#include "frame_buffers/GxBMPFileIO.h"

#include "frame_buffers/BitmapHeader.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxStorage.h"

#include <algorithm>
#include <cstring>

using Tinctora::CGxComplexFrameBuffer;

namespace {

/// So that the reader can leave the pixels where they lie.
constexpr uint32_t kPixelOffset = kGxAlignment;
/// Each write is a call of the system, so rows go out together.
constexpr uint64_t kBytesPerWrite = 4 << 20;

/// No converter makes three channels of one.
std::unique_ptr<CGxComplexFrameBuffer> CreateGreyCopy(const CGxComplexFrameBuffer& image) {
    const uint32_t nWidth = image.nGetWidth();
    auto copy = CGxComplexFrameBuffer::poCreate(nWidth, image.nGetHeight(),
                                                {GxFormat::kRGB, GxFormat::k8Bit, GxFormat::kOrderBGR});
    if (!copy) return nullptr;
    std::vector<float> rgba(size_t{4} * nWidth);
    for (uint32_t y = 0; y < image.nGetHeight(); ++y) {
        image.ReadPixelsFloat(y, 0, nWidth, rgba.data());
        uint8_t* pRow = copy->ppGetSharedRows()[y];
        for (size_t x = 0; x < nWidth; ++x) {
            // The comparison fails for NaN as well as for negative values, so both become 0 before
            // the cast. Adding a half rounds: 0.5 gives 127.5 + 0.5 = 128, and 1 gives 255.5,
            // which is cut to 255.
            const float fGrey = rgba[4 * x] > 0 ? std::min(rgba[4 * x], 1.0f) : 0;
            std::fill_n(pRow + 3 * x, 3, static_cast<uint8_t>(fGrey * UINT8_MAX + 0.5f));
        }
    }
    return copy;
}

bool WriteAll(CGxByteSink& sink, const void* pvBytes, uint64_t nCount) {
    return sink.nWrite(pvBytes, nCount) == nCount;
}

/// From the bottom up, with zeros for padding.
bool WriteRows(CGxByteSink& sink, const CGxComplexFrameBuffer& picture, const SGxBitmapHeader& header) {
    const uint64_t nStride = header.nGetStride();
    // At least one row goes out at a time, even when a single one exceeds kBytesPerWrite. A stride
    // of 3000 bytes gives 4194304 / 3000 = 1398 rows, or the whole picture if it has fewer.
    const uint64_t nRowsPerWrite = std::clamp<uint64_t>(kBytesPerWrite / nStride, 1, picture.nGetHeight());
    // The vector starts as zeros and the copies below stop at the row's own bytes, so the padding
    // stays zero from batch to batch.
    std::vector<uint8_t> rows(nRowsPerWrite * nStride);
    for (uint64_t nLeft = picture.nGetHeight(); nLeft > 0;) {
        const uint64_t nRows = std::min(nLeft, nRowsPerWrite);
        for (uint64_t i = 0; i < nRows; ++i)
            std::memcpy(&rows[i * nStride], picture.ppGetRows()[--nLeft], header.nGetRowBytes());
        if (!WriteAll(sink, rows.data(), nRows * nStride)) return false;
    }
    return true;
}

} // namespace

CGxString& CGxBMPFileIO::sGetFormatName(CGxString& out) const { return out = "Windows Bitmap"; }

CGxString& CGxBMPFileIO::sGetExtension(CGxString& out) const { return out = ".bmp"; }

bool CGxBMPFileIO::bCanWrite(const CGxString&, const CGxComplexFrameBuffer*, const CGxStorage*) const { return true; }

CGxString& CGxBMPFileIO::sGetOptionsMarkup(CGxString& out) const {
    out = "<p><tab><checkbox name=\"StripAlpha\" align=\"center\" default=\"0\"> ";
    out += sGxLocalize("$$$/BMPFilePreset/Options/Checkboxes/StripAlpha=Strip Alpha channel");
    out += "</p>";
    return out;
}

bool CGxBMPFileIO::bWrite(CGxByteSink& sink, const CGxComplexFrameBuffer* image, const CGxStorage* options) const {
    if (!image || !image->pvGetData()) return false;
    const bool bWithAlpha = image->bHasAlpha() && !(options && options->bGetBool("StripAlpha", false));
    SGxBitmapHeader header;
    header.nWidth = image->nGetWidth();
    header.nHeight = image->nGetHeight();
    header.nBitsPerPixel = bWithAlpha ? 32 : 24;
    const uint64_t nImageSize = header.nGetStride() * image->nGetHeight();
    // File size and image size are 32-bit fields of the header, so the sum must fit before it is
    // stored.
    if (nImageSize > UINT32_MAX - kPixelOffset) return false;
    header.nPixelOffset = kPixelOffset;
    header.nImageSize = nImageSize;
    header.nFileSize = kPixelOffset + nImageSize;

    const SGxFrameBufferFormat format(bWithAlpha ? GxFormat::kRGBA : GxFormat::kRGB, GxFormat::k8Bit,
                                      GxFormat::kOrderBGR);
    const auto picture = image->GetFormat().nType == GxFormat::kIntensity ? CreateGreyCopy(*image)
                                                                          : image->poCreateConvertedCopy(format);
    uint8_t start[kPixelOffset] = {};
    std::memcpy(start, &header, sizeof header);
    // A failed conversion is noticed here, before the first byte reaches the sink.
    return picture && WriteAll(sink, start, sizeof start) && WriteRows(sink, *picture, header);
}

bool CGxFastFrameBuffer::bSaveBMP(const CGxString& sPath) {
    const Ptr picture = poReplay();
    if (!picture) return false;
    auto image = picture->poCreateComplexFrameBuffer();
    // Converting works in place, and the planes may be this buffer's.
    if (!image && picture->bMakePlanesUnique()) image = picture->poCreateComplexFrameBuffer(true);
    return image && CGxBMPFileIO().bSave(sPath, image.get(), nullptr);
}
