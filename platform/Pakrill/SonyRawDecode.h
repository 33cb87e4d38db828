#pragma once

#include "Pakrill/CodecFactory.h"
#include "Plexon/VideoFrames.h"
#include "zelcore/Guid.h"

/** The host's two ways to decode a Sony RAW frame. X-OCN has no public description, so here neither decodes it. */
namespace Pakrill {

/** The decompressor 'sraw'; CodecFactory makes it. It refuses every frame, and tells the user why, once for each clip.
 *
 *  For tests of what lies behind a decoder, the debug key "Pakrill.SonyRawUncompressed" makes it take frames that are
 *  nothing but sensor codes, four 16-bit words (R, G, B, X) for each pixel. It gives them as they are, at full or half
 *  size, in a picture that is called 'Bgrx'. Streams without "SonyRawCameraType" are still refused: nobody would
 *  develop their pictures. */
std::shared_ptr<DecompressorBase> MakeSonyRawDecompressor();

/// What a frame of CreateSonyRawVideoFrame takes through PX::IHardwareResidentVideoFrame.
struct SonyRawDecodeParams {
    uint32_t mImageWidth = 0, mImageHeight = 0; ///< of the compressed frame
    uint32_t mCameraType = 0;
    uint32_t mGammaMode = 0;
    zelcore::utility::Guid mDevelopmentID; ///< stands for the gamma mode, within this process
    std::shared_ptr<zelcore::allocator::RecycledMemory> mCompressedFrame;
    float mWhiteLevel = 0, mBlackLevel = 0;
    float mGainValue = 0, mGainBase = 0;
    uint8_t mMatrixEnabled = 0;
    std::array<float, 9> mMatrix{};
    const float* mLut = nullptr; ///< 65,536 entries, for the light from `mLevelMin` to `mLevelMax`
    std::array<uint64_t, 2> mReserved{};
    float mLevelMin = 0, mLevelMax = 0;
};
static_assert(offsetof(SonyRawDecodeParams, mCompressedFrame) == 32 && offsetof(SonyRawDecodeParams, mMatrix) == 68 &&
              offsetof(SonyRawDecodeParams, mLut) == 104 && offsetof(SonyRawDecodeParams, mLevelMin) == 128);

/// False unless a maker is set.
bool IsSonyRawGPUDecodeAvailable(const zelcore::utility::Guid& renderDevice);

/// A frame that a graphics processor decodes and develops. Negative, with `out` empty, unless a maker gives one.
int32_t CreateSonyRawVideoFrame(PX::VideoFrameRef& out, zelmediatypes::PixelFormat format, uint32_t width,
                                uint32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                const zelmediatypes::color::ColorSpace& colorSpace);

using SonyRawVideoFrameMaker =
    std::function<PX::VideoFrameRef(zelmediatypes::PixelFormat, uint32_t width, uint32_t height,
                                    zelmediatypes::PixelAspectRatio, const zelmediatypes::color::ColorSpace&)>;
/// For tests: stands for the graphics processor. An empty maker takes it away.
void SetSonyRawVideoFrameMaker(SonyRawVideoFrameMaker make);

} // namespace Pakrill
