#pragma once

#include "Pakrill/CodecFactory.h"
#include "Pakrill/FrameDecoder.h"
#include "Pakrill/PictureWriter.h"
#include "zelcore/Threads.h"

#include <mutex>

namespace Pakrill {

/// What tells one codec of single frames from another.
struct IntraCodec {
    CodecType mType;
    AVCodecID mDecoder;
    int mThreads;           ///< that work on one frame: only where that costs nothing when all processors have work
    bool mHasParameterSets; ///< which may lie outside the frames
    bool mTagsFlavour;      ///< the decoder asks which codec it was
    bool mHidesTopLines;    ///< a frame may begin with lines that are no picture
};

/** Decodes frames that stand alone, in software. */
class IntraDecompressor : public DecompressorBase, public std::enable_shared_from_this<IntraDecompressor> {
public:
    explicit IntraDecompressor(const IntraCodec& codec) : mCodec(codec) {}

    bool WantsPrivateData() const override { return mCodec.mHasParameterSets; }
    void SetPrivateData(std::shared_ptr<zelcore::allocator::RecycledMemory> data) override;
    CodecErrorType Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                        const std::vector<uint8_t>& params, const zelcore::proplist::PropList& properties) override;
    CodecErrorType Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                          zelmediatypes::PixelFormat format, QPixHandle* holder,
                          const DecoderFrameBlock* block) override;
    CodecErrorType DecodeAsync(Callback callback, const void* data, uint64_t size, uint32_t width, uint32_t height,
                               zelmediatypes::PixelFormat format, QPixHandle* holder,
                               const DecoderFrameBlock* block) override;
    CodecErrorType DecodeList(Callback callback,
                              const std::vector<std::shared_ptr<zelcore::allocator::RecycledMemory>>& buffers,
                              uint32_t width, uint32_t height, zelmediatypes::PixelFormat format,
                              const std::vector<QPixHandle>& pictures, const DecoderFrameBlock* block) override;
    void Close() override;

protected:
    /// What the codec itself takes from the properties.
    virtual void ReadProperties(const zelcore::proplist::PropList& properties, FrameDecoder::Settings& settings) {}
    virtual AVFrame* DecodeFrame(const void* data, uint64_t size) { return mDecoder.Decode(data, size); }
    virtual bool WritePicture(const AVFrame& frame, const host::Picture& picture);

    FrameDecoder mDecoder;

private:
    struct Job;
    CodecErrorType Post(Callback callback, std::vector<Job> jobs);
    void Run(const Job& job, const Callback& callback);
    std::vector<uint8_t> ChooseParameterSets(const zelcore::proplist::PropList& properties) const;

    const IntraCodec& mCodec;
    std::mutex mMutex; ///< jobs decode on threads of their own
    std::shared_ptr<zelcore::threads::AsyncThreadedSubExecutor> mExecutor;
    std::shared_ptr<zelcore::allocator::RecycledMemory> mPrivateData;
    PictureWriter mWriter;
    ColorRules mColorRules;
    int mHeight = 0; ///< of the stream
};

} // namespace Pakrill
