#pragma once

#include "Brastel/GOPStream.h"
#include "Pakrill/CodecFactory.h"
#include "Pakrill/PictureWriter.h"
#include "zelcore/Threads.h"

#include <deque>
#include <mutex>

namespace Pakrill {

/** Stands in for a decoding session of graphics hardware, so that its callers can be tried without any.
 *
 *  It takes the units of an H.264 or HEVC stream in stored order and gives each picture as soon as its own unit is
 *  there. For that it decodes from the last but one group on, again and again: right, but slow. */
class SessionDecompressor : public DecompressorBase, public std::enable_shared_from_this<SessionDecompressor> {
public:
    explicit SessionDecompressor(AVCodecID codec) : mCodec(codec) {}

    /// `parameterSets` have start codes, and are of use for units without their own.
    CodecErrorType Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                        const std::vector<uint8_t>& parameterSets,
                        const zelcore::proplist::PropList& properties) override;
    /// Not offered: a session only works ahead.
    CodecErrorType Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                          zelmediatypes::PixelFormat format, QPixHandle* holder,
                          const DecoderFrameBlock* block) override;
    CodecErrorType DecodeList(Callback callback,
                              const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& buffers,
                              uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                              const std::vector<QPixHandle>& pictures, const DecoderFrameBlock* block) override;
    void Reset() override;
    void Close() override;

private:
    using Unit = std::shared_ptr<zelcore::allocator::RecycledMemory>;

    void Append(Unit unit);
    CodecErrorType DecodeLast(QPixHandle picture);

    const AVCodecID mCodec;
    std::mutex mMutex; ///< pictures are decoded on threads of their own
    std::shared_ptr<zelcore::threads::AsyncThreadedSubExecutor> mExecutor;
    bufstream mStream;
    bool mIsOpen = false;
    std::vector<Unit> mUnits;
    size_t mGroupStart = 0; ///< the unit with which the latest group begins
    PictureWriter mWriter;
    ColorRules mColorRules;
};

} // namespace Pakrill
