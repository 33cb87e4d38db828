#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "host/QPix.h"
#include "zelcore/Memory.h"
#include "zelcore/PropList.h"
#include "zelmediatypes/ColorSpace.h"
#include "zelmediatypes/PixelFormat.h"

namespace Pakrill {

/// Four characters, the first in the most significant byte: 'dnhd', 'avci', 'apch' ...
using CodecType = uint32_t;
constexpr CodecType MakeCodecType(const char (&name)[5]) {
    CodecType type = 0;
    for (int i = 0; i < 4; ++i) type = type << 8 | static_cast<uint8_t>(name[i]);
    return type;
}
/// 0 to 2 hardware, 4 and 5 software.
using CodecVendor = uint32_t;
/// 0 is success.
using CodecErrorType = int32_t;

inline constexpr CodecErrorType kCodecNoError = 0;
inline constexpr CodecErrorType kCodecFailed = 1;         ///< the data can't be decoded
inline constexpr CodecErrorType kCodecNotOpen = 2;        ///< no session, or one that failed to open
inline constexpr CodecErrorType kCodecBadDestination = 3; ///< no such picture format or size
inline constexpr CodecErrorType kCodecException = 4;

/// Settings that travel with one frame to its decoder and to the frame cache.
struct LifetimeManagedPerFrameSettings {
    std::shared_ptr<zelcore::allocator::RecycledMemory> mData;
    std::shared_ptr<void> mRawDecodeParams;
    uint64_t mFlags = 0; ///< the low byte counts
};

#pragma pack(push, 1)
/// The same settings as the decode operations take them. Owns nothing.
struct DecoderFrameBlock {
    const void* mData;
    uint32_t mDataSize;
    uint32_t mReserved;
    void* mRawDecodeParams;
    uint8_t mFlags;
    VmSDKGuid mColorSpace;
    uint8_t mReservedEnd[7];
};
#pragma pack(pop)
static_assert(offsetof(DecoderFrameBlock, mDataSize) == 8 && offsetof(DecoderFrameBlock, mRawDecodeParams) == 16 &&
              offsetof(DecoderFrameBlock, mFlags) == 24 && offsetof(DecoderFrameBlock, mColorSpace) == 25 &&
              sizeof(DecoderFrameBlock) == 48);

/** Decodes the frames of one stream, each into a picture of any size and format.
 *
 *  Order of calls: SetPrivateData when WantsPrivateData, Open, any number of decodes, Close. Open may come again at
 *  any time, for another stream of the codec; only it reads the parameter bytes. One thread at a time. */
class DecompressorBase {
public:
    /// Gets the result and the picture, on a thread of the library. The picture belongs to whoever asked for it.
    using Callback = std::function<void(CodecErrorType, QPix**)>;

    virtual ~DecompressorBase();

    /// True when the parameter sets of the stream are of use, as bytes with start codes.
    virtual bool WantsPrivateData() const;
    virtual void SetPrivateData(std::shared_ptr<zelcore::allocator::RecycledMemory> data);

    /// `width` and `height` are those of the compressed frame, `params` come from one of the functions below.
    virtual CodecErrorType Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                                const std::vector<uint8_t>& params, const zelcore::proplist::PropList& properties) = 0;

    /** Decodes one frame into `*holder`, or into a new picture of this size and format when `*holder` is null.
     *  When the result isn't 0 `*holder` stays what it was. `block` may be null. */
    virtual CodecErrorType Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                                  zelmediatypes::PixelFormat format, QPixHandle* holder,
                                  const DecoderFrameBlock* block) = 0;

    /** The same without waiting. 0: the callback comes once; otherwise it never comes.
     *  The data are copied; the picture in the holder is kept alive until the callback has returned. */
    virtual CodecErrorType DecodeAsync(Callback callback, const void* data, uint64_t size, uint32_t width,
                                       uint32_t height, zelmediatypes::PixelFormat format, QPixHandle* holder,
                                       const DecoderFrameBlock* block);

    /** The same for several frames at once, one callback each, in order. Frames with a null picture, or with none left
     * in the list, are only there for others that refer to them: their callback gets null. Buffers and pictures are
     * kept alive until their callback has returned. */
    virtual CodecErrorType DecodeList(Callback callback,
                                      const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& buffers,
                                      uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                                      const std::vector<QPixHandle>& pictures, const DecoderFrameBlock* block);

    /// Before frames that don't continue the ones before.
    virtual void Reset();
    /// Ends the session. Frames that still wait for their turn come back as failed.
    virtual void Close();
};

namespace CodecFactory {

/** `out` stays empty when no decoder serves the codec; the result is then not 0.
 *  Vendors of hardware have none, unless the entry "Pakrill.SessionsInSoftware" of the debug database is true: then
 *  'avc ', 'avci', 'hevc' and 'hvci' get a slow session without hardware, for trying its callers. */
CodecErrorType MakeDecompressor(CodecType codec, std::shared_ptr<DecompressorBase>& out, CodecVendor vendor);
bool IsDecompressorAvailable(CodecType codec, CodecVendor vendor);

/// From now on `make` makes the decompressors of this codec and vendor: for hardware, which this library has none of,
/// and for tests. An empty function ends that.
void SetMaker(CodecType codec, CodecVendor vendor, std::function<std::shared_ptr<DecompressorBase>()> make);

} // namespace CodecFactory

/// Parameter bytes for opening a 'dnhd' session; `alphaType` is 0 or, for old files with alpha, 3.
std::vector<uint8_t> MakeDNxHDCodecParams(zelmediatypes::PixelFormat format, int32_t compressionID, uint32_t threads,
                                          uint32_t alphaType);
/// Parameter bytes for opening an 'avci', 'hvci' or 'mp2i' session.
std::vector<uint8_t> MakeMainConceptIntraCodecParams(uint32_t importerID);

} // namespace Pakrill
