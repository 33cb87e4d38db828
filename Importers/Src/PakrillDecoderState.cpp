/*
 * Decodes compressed frames of one stream into host pictures, or hands their bytes on undecoded. A
 * decode borrows a decompressor from the stream's pool, opens it for this stream if needed, and
 * keeps both it and the settings in a context that lives until the frame is finished, perhaps on
 * another thread. Finished pictures are converted where the stream asks for it and may go to the
 * host's cache. The decompressor returns to the pool when the last holder of the context lets go.
 * Pools belong to one stream or are shared by codec.
 */
#include "PakrillDecoderState.h"

#include "FourCCToText.h"
#include "HostFrames.h"
#include "Pakrill/CodecParams.h"
#include "Pakrill/DNx.h"
#include "Pakrill/PictureWriter.h"
#include "PakrillDecoderPool.h"
#include "Plexon/VideoFrames.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelmediatypes/PlaneLayout.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>

namespace Pakrill {
namespace {

using zelcore::debug::DebugDatabase;

constexpr CodecVendor kMainConcept = 4, kOtherSoftware = 5;

constexpr CodecType kDNxHD = MakeCodecType("dnhd"), kAVCIntra = MakeCodecType("avci"), kH264 = MakeCodecType("h264"),
                    kHEVCIntra = MakeCodecType("hvci"), kMPEG2Intra = MakeCodecType("mp2i"),
                    kSonyRaw = MakeCodecType("sraw");

/// Formats that only a decompressor on a graphics processor can make.
constexpr VmPixelFormat kGPUFormats[] = {
    MakePixelFormatName("@v26"), MakePixelFormatName("@y46"), MakePixelFormatName("@y47"), MakePixelFormatName("@y48"),
    MakePixelFormatName("@y49"), MakePixelFormatName("@PRB"), MakePixelFormatName("@PRb"),
};

zelcore::debug::TraceRecorderProvider gTraceRecorder("importer.pakrill.initdecompressor", 60);

/// The pools that all streams of a codec share.
class SharedPools {
public:
    static SharedPools& Instance() {
        static SharedPools pools;
        return pools;
    }
    // The first request for a codec makes its pool. Streams keep the pool they got, so after a
    // Release older streams go on with the old pool while new ones get another.
    std::shared_ptr<PakrillDecoderPool> Get(CodecType codec) {
        zelcore::threads::ScopedLock lock(mMutex);
        auto& pool = mPools[codec];
        if (!pool) pool = std::make_shared<PakrillDecoderPool>();
        return pool;
    }
    void Release() {
        std::map<CodecType, std::shared_ptr<PakrillDecoderPool>> released; // closes its decompressors behind the lock
        zelcore::threads::ScopedLock lock(mMutex);
        released.swap(mPools);
    }

private:
    zelcore::threads::RecursiveMutex mMutex;
    std::map<CodecType, std::shared_ptr<PakrillDecoderPool>> mPools;
};

/// The pools of single streams with open decompressors, the one used last at the end. Each has threads and pictures of
/// its own, and a host may show thousands of clips.
class OpenPools {
public:
    /// Streams hold it, for frames are decoded until the process ends.
    static std::shared_ptr<OpenPools> Instance() {
        static const auto pools = std::make_shared<OpenPools>();
        return pools;
    }
    // Moves the pool to the end of the list and drops expired ones. With 16 others in the list the
    // new entry makes 17, and the front one, unused for longest, closes its idle decompressors. It
    // stays usable and joins again at its next use.
    void NoteUse(const std::shared_ptr<PakrillDecoderPool>& pool) {
        constexpr size_t kMost = 16;
        std::shared_ptr<PakrillDecoderPool> surplus;
        {
            const std::lock_guard lock(mMutex);
            std::erase_if(mPools, [&](const auto& each) { return each.expired() || each.lock() == pool; });
            mPools.push_back(pool);
            if (mPools.size() <= kMost) return;
            surplus = mPools.front().lock();
            mPools.erase(mPools.begin());
        }
        if (surplus) surplus->CloseIdle();
    }

private:
    std::mutex mMutex;
    std::vector<std::weak_ptr<PakrillDecoderPool>> mPools;
};

// True means that DecodeFrame makes no picture beforehand and leaves that to the decompressor.
// Without acceleration these formats are treated like the others.
bool IsMadeByDecompressor(VmPixelFormat format) {
    return QB::IsGPUAccelerationAvailable() && std::ranges::find(kGPUFormats, format) != std::end(kGPUFormats);
}

/// Codes stay what they are in the stream, so the picture tells their meaning, whatever the name of its format says.
zelmediatypes::PixelFormat GetPictureFormat(const FrameToDecode& frame, const DecoderStateParameters& stream) {
    using namespace zelmediatypes::PixelAttribute;
    constexpr uint64_t kFields = uint64_t{kInterlacedChroma} << 32;
    auto format = QB::SDKToBEPixelFormat(frame.mPixelFormat);
    const auto codes = ReadColorRules(stream.mProperties).mCodeAttributes;
    const bool hasSharedChromaRows =
        zelmediatypes::GetPlaneLayout(static_cast<uint32_t>(format >> 32), 2, 2).planes > 1;
    if (hasSharedChromaRows && codes.value_or(0) & kInterlacedChroma) format |= kFields;
    if (frame.mSize.height != static_cast<int32_t>(stream.mHeight)) format &= ~kFields; // scaled rows mix them
    if (!codes) return format;
    // The same choice as for mConversion in DecodeFrameContext, and the two have to agree. A
    // picture that Finish is going to convert keeps only the range flag of the codes.
    const bool becomesRec709 = stream.mHDRConversion != HDRConversion::none && !frame.mKeepHDR;
    return zelmediatypes::WithCodeAttributes(format, becomesRec709 ? *codes & kVideoRange : *codes);
}

host::QPixReference MakePicture(const FrameToDecode& frame, const DecoderStateParameters& stream) {
    PX::VideoFrameRef picture;
    PX::CreateVideoFrame(picture, GetPictureFormat(frame, stream), frame.mSize.width, frame.mSize.height,
                         {stream.mPixelAspectNum, stream.mPixelAspectDen},
                         QB::VmSDKColorSpaceIDtoZELColorSpace(frame.mColorSpace));
    return host::QPixReference(PX::NewQPixFromVideoFrame(picture));
}

/// Exceptions of a decompressor count as failures.
template <class Operation>
CodecErrorType Run(Operation operation) {
    try {
        return operation();
    } catch (const std::exception& exception) {
        zelcore::logging::LogException(exception, "Pakrill::DecoderState::DecodeFrame");
    } catch (...) {
        ZEL_TRACE("PakrillDecoderState", 1, "Pakrill::DecoderState::DecodeFrame: unknown exception");
    }
    return kCodecException;
}

// What changes after construction is mBudget, which the pool touches under its mutex, and the
// atomic mIsQuiet; the other members are constant. What belongs to a single frame lives in
// DecodeFrameContext, so that frames can overlap.
class PrivateDecoderState final : public DecoderState {
public:
    PrivateDecoderState(const DecoderStateParameters& parameters, uint32_t importerID)
        : mParameters(parameters),
          mImporterID(importerID),
          mPool(parameters.mSharePool ? SharedPools::Instance().Get(parameters.mCodec)
                                      : std::make_shared<PakrillDecoderPool>()),
          mBudget{parameters.mDecoderLimit} {}

    bool IsValid() const {
        const bool isComplete = mImporterID != 0 && mParameters.mWidth != 0 && mParameters.mHeight != 0;
        return isComplete && (mParameters.mCodec != kDNxHD || GetIsValidCompressionID(mParameters.mCompressionID));
    }

    bool DecodeFrame(QPixHandle& out, const FrameToDecode& frame, bool passThrough, bool asynchronous,
                     WaitKey* waitKey) override;
    bool DecodeFrameAndDispose(const FrameToDecode& frame, bool passThrough) override;
    bool CancelWaitingDecode(const WaitKey& key) override { return mPool->CancelWaiting(key); }
    void Quiet() override {
        // Set before the closing. A decompressor given back earlier is found by CloseIdle, and one
        // given back later meets the flag in ReturnDecoder. In the other order one could slip in
        // between and stay open.
        mIsQuiet = true;
        mPool->CloseIdle(&mIdentifier);
    }
    void Wake() override { mIsQuiet = false; }

    zelcore::utility::Guid GetIdentifier() const override { return mIdentifier; }
    uint32_t GetImporterID() const override { return mImporterID; }
    const DecoderStateParameters& GetParameters() const override { return mParameters; }

private:
    class TemporaryDecoderBorrower;
    struct DecodeFrameContext;

    PakrillDecoderPool::Decompressor BorrowDecoder(WaitKey* waitKey);
    void ReturnDecoder(PakrillDecoderPool::Decompressor decompressor);
    PakrillDecoderPool::Decompressor MakeDecompressor();
    /// Opens it for this stream.
    void ConfigureDecompressor(PakrillDecoderPool::Decompressor& decompressor) const;
    std::vector<uint8_t> MakeCodecParams() const;
    static bool DecodeNow(QPixHandle& out, DecodeFrameContext& context, std::span<const uint8_t> bytes);
    static bool DecodeLater(const std::shared_ptr<DecodeFrameContext>& context, std::span<const uint8_t> bytes);
    bool HandThrough(QPixHandle& out, const FrameToDecode& frame) const;
    bool CopyUndecoded(const FrameToDecode& frame, const host::Picture& picture) const;

    const zelcore::utility::Guid mIdentifier = zelcore::utility::Guid::CreateUnique();
    const DecoderStateParameters mParameters;
    const uint32_t mImporterID;
    const std::shared_ptr<PakrillDecoderPool> mPool;
    const std::shared_ptr<OpenPools> mOpenPools = OpenPools::Instance();
    // Counted for this stream even when the pool is shared: two streams with a limit of 2 may
    // bring 4 decompressors into one pool, and each may then borrow any of them. It counts those
    // made, not those on loan, so a return does not lower it.
    PakrillDecoderPool::Budget mBudget;
    std::atomic<bool> mIsQuiet = false;
};

// ---- Decompressors

/// Holds a decompressor, when there is one, and gives it back. It keeps the state alive that the pool belongs to.
class PrivateDecoderState::TemporaryDecoderBorrower {
public:
    TemporaryDecoderBorrower(std::shared_ptr<PrivateDecoderState> state, WaitKey* waitKey)
        : mState(std::move(state)), mDecompressor(mState->BorrowDecoder(waitKey)) {}
    ~TemporaryDecoderBorrower() { mState->ReturnDecoder(std::move(mDecompressor)); }
    TemporaryDecoderBorrower(const TemporaryDecoderBorrower&) = delete;
    TemporaryDecoderBorrower& operator=(const TemporaryDecoderBorrower&) = delete;

    DecompressorBase* Get() const { return mDecompressor.object.get(); }

private:
    // Has to stay in front of mDecompressor, whose initializer borrows through it.
    const std::shared_ptr<PrivateDecoderState> mState;
    PakrillDecoderPool::Decompressor mDecompressor;
};

// May come back without an object, for instance when none could be made; ConfigureDecompressor
// then does nothing. Comparing the identifiers also catches decompressors that were closed or
// failed to open, for theirs is empty, and opens them again before they are used.
PakrillDecoderPool::Decompressor PrivateDecoderState::BorrowDecoder(WaitKey* waitKey) {
    bool mayMake = false;
    PakrillDecoderPool::Decompressor decompressor = mPool->Borrow(mBudget, waitKey, mayMake);
    if (mayMake) return MakeDecompressor();
    // A shared one may have served another stream.
    if (decompressor.openedFor != mIdentifier) ConfigureDecompressor(decompressor);
    return decompressor;
}

// The pool gets it first, for CloseIdle only reaches idle ones. A shared pool is not noted, since
// the limit on open pools is for those of single streams.
void PrivateDecoderState::ReturnDecoder(PakrillDecoderPool::Decompressor decompressor) {
    if (!decompressor.object) return;
    mPool->GiveBack(std::move(decompressor));
    // Asked behind that: a quiet that comes now finds it there.
    if (mIsQuiet) return mPool->CloseIdle(&mIdentifier);
    if (!mParameters.mSharePool) mOpenPools->NoteUse(mPool);
}

PakrillDecoderPool::Decompressor PrivateDecoderState::MakeDecompressor() {
    const CodecType codec = mParameters.mCodec;
    const bool isMainConcept = codec == kAVCIntra || codec == kH264 || codec == kHEVCIntra;
    PakrillDecoderPool::Decompressor decompressor;
    CodecFactory::MakeDecompressor(codec, decompressor.object, isMainConcept ? kMainConcept : kOtherSoftware);
    if (!decompressor.object) mPool->ReportNotMade(mBudget);
    ConfigureDecompressor(decompressor);
    return decompressor;
}

void PrivateDecoderState::ConfigureDecompressor(PakrillDecoderPool::Decompressor& decompressor) const {
    if (!decompressor.object) return;
    zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "InitializeDecompressor", mParameters.mCodec);
    // Also when there are none: a shared one may still have those of another stream.
    if (decompressor.object->WantsPrivateData()) decompressor.object->SetPrivateData(mParameters.mCodecPrivateData);
    const CodecErrorType result = decompressor.object->Open(mParameters.mWidth, mParameters.mHeight,
                                                            QB::SDKToBEPixelFormat(mParameters.mOutputPixelFormat),
                                                            MakeCodecParams(), mParameters.mProperties);
    // One that did not open fails to decode, and is opened again for the next frame.
    decompressor.openedFor = result == kCodecNoError ? mIdentifier : zelcore::utility::Guid();
}

// The DNxHD parameters depend on the stream's format and compression ID, those for the intra
// codecs and Sony raw on the importer alone. Other codecs, H.264 among them, get an empty list.
std::vector<uint8_t> PrivateDecoderState::MakeCodecParams() const {
    const CodecType codec = mParameters.mCodec;
    if (codec == kDNxHD) {
        constexpr int32_t kThreads = 4;
        constexpr uint32_t kLegacyAlpha = 3;
        const int32_t threads = DebugDatabase::Instance().GetInteger("Pakrill.DNxDecodeThreadsPerInstance", kThreads);
        bool hasLegacyAlpha = false;
        mParameters.mProperties.GetValue("DNxSourceContainsLegacyAlpha", hasLegacyAlpha);
        return MakeDNxHDCodecParams(QB::SDKToBEPixelFormat(mParameters.mOutputPixelFormat), mParameters.mCompressionID,
                                    threads, hasLegacyAlpha ? kLegacyAlpha : 0);
    }
    if (codec == kAVCIntra || codec == kHEVCIntra || codec == kMPEG2Intra)
        return MakeMainConceptIntraCodecParams(mImporterID);
    if (codec == kSonyRaw) return MakeSonyRawCodecParams(mImporterID);
    return {};
}

// ---- Frames

/// What a decode needs until its end, which may come on another thread.
struct PrivateDecoderState::DecodeFrameContext {
    DecodeFrameContext(const FrameToDecode& frame, const DecoderStateParameters& stream, uint32_t importerID,
                       std::shared_ptr<TemporaryDecoderBorrower> borrower)
        : mFrame(frame.mFrame),
          mTicks(frame.mFrame * stream.mTicksPerFrame),
          mFormat{static_cast<uint32_t>(frame.mSize.width), static_cast<uint32_t>(frame.mSize.height),
                  frame.mPixelFormat},
          mSettings(frame.mSettings),
          mConversion(frame.mKeepHDR ? HDRConversion::none : stream.mHDRConversion),
          mHostFrames(importerID, frame.mSettings.mData, frame.mColorSpace),
          mBorrower(std::move(borrower)) {
        // Taken from the context's own copy of the settings, not from the caller's frame, so that
        // the pointers in mBlock hold for as long as an asynchronous decode keeps the context.
        if (const auto& data = mSettings.mData) {
            mBlock.mData = data->GetData();
            mBlock.mDataSize = static_cast<uint32_t>(data->GetSize());
        }
        mBlock.mRawDecodeParams = mSettings.mRawDecodeParams.get();
        mBlock.mFlags = static_cast<uint8_t>(mSettings.mFlags);
        mBlock.mColorSpace = frame.mColorSpace;
        if (DebugDatabase::Instance().GetFlag("Pakrill.EnableTimer")) {
            mTimer = std::make_unique<zelcore::utility::Timer>();
            mTimer->Start();
        }
    }

    /// `picture` is null when the frame failed.
    void Finish(QPixHandle picture, bool addToCache) {
        if (mTimer) {
            mTimer->Stop();
            ZEL_TRACE("PakrillDecoderState", 1,
                      "Decode Time: " << mTimer->GetElapsedMilliseconds() << " ms, decode dimensions: " << mFormat.width
                                      << " x " << mFormat.height
                                      << ", pixel format: " << Zarquin::FourCCToText(mFormat.pixelFormat));
        }
        // A failed frame is reported at its ticks and goes no further. Otherwise the conversion
        // comes before Add, so that the cache gets the converted picture.
        if (!picture) return mHostFrames.ReportError(mTicks, mFormat);
        ConvertFrameToRec709(picture, mConversion);
        if (addToCache) mHostFrames.Add(picture, mFrame);
    }

    const int64_t mFrame, mTicks;
    const host::FrameFormat mFormat;
    const LifetimeManagedPerFrameSettings mSettings;
    const HDRConversion mConversion;
    const Importer::HostFrames mHostFrames;
    const std::shared_ptr<TemporaryDecoderBorrower> mBorrower;
    DecoderFrameBlock mBlock{}; ///< points into the settings
    std::unique_ptr<zelcore::utility::Timer> mTimer;
    host::QPixReference mPicture; ///< empty when the decompressor makes it
};

bool PrivateDecoderState::DecodeFrame(QPixHandle& out, const FrameToDecode& frame, bool passThrough, bool asynchronous,
                                      WaitKey* waitKey) {
    out = nullptr;
    // A copy, for the gaps are filled in here: an invalid format becomes the stream's output
    // format, an empty colour space becomes Rec. 709. What follows has to use `wanted`, not
    // `frame`.
    FrameToDecode wanted = frame;
    if (wanted.mPixelFormat == kInvalidPixelFormat) wanted.mPixelFormat = mParameters.mOutputPixelFormat;
    if (wanted.mColorSpace == VmSDKGuid()) wanted.mColorSpace = QB::kRec709SDKColorSpaceID;
    if (passThrough) return HandThrough(out, wanted);

    // May block until a decompressor is free. The picture is made after it, so that a waiting
    // request holds no picture memory.
    const auto borrower =
        std::make_shared<TemporaryDecoderBorrower>(std::static_pointer_cast<PrivateDecoderState>(SharedAs()), waitKey);
    if (!borrower->Get()) return true;
    const auto context = std::make_shared<DecodeFrameContext>(wanted, mParameters, mImporterID, borrower);
    if (!IsMadeByDecompressor(wanted.mPixelFormat)) {
        context->mPicture = MakePicture(wanted, mParameters);
        if (!context->mPicture) return false;
    }
    return asynchronous ? DecodeLater(context, wanted.mBytes) : DecodeNow(out, *context, wanted.mBytes);
}

// The handle starts as the picture made beforehand, or as null when the decompressor is to make
// one, and Decode gets its address. A failure is told by the answer alone; unlike DecodeLater this
// reports no error to the host.
bool PrivateDecoderState::DecodeNow(QPixHandle& out, DecodeFrameContext& context, std::span<const uint8_t> bytes) {
    QPixHandle picture = context.mPicture.get();
    const CodecErrorType result = Run([&] {
        return context.mBorrower->Get()->Decode(
            bytes.data(), bytes.size(), context.mFormat.width, context.mFormat.height,
            QB::SDKToBEPixelFormat(context.mFormat.pixelFormat), &picture, &context.mBlock);
    });
    if (result != kCodecNoError) return false;
    context.Finish(picture, !context.mPicture);
    // The caller owns the picture from here on. Without this the context would dispose of it at
    // its end and leave `out` dangling. When the decompressor made the picture, there is nothing
    // to release.
    context.mPicture.release();
    out = picture;
    return true;
}

bool PrivateDecoderState::DecodeLater(const std::shared_ptr<DecodeFrameContext>& context,
                                      std::span<const uint8_t> bytes) {
    // The callback holds the context, and with it the decompressor, the settings and this state,
    // until its last copy is gone. A stream with a pool of its own and a limit of 2 therefore has
    // at most 2 such decodes under way, and a third request waits in Borrow.
    const auto finish = [context](CodecErrorType error, QPixHandle picture) {
        // The decompressor's own pictures belong to us, and those that we gave it do anyway.
        if (!context->mPicture) context->mPicture.reset(picture);
        context->Finish(error == kCodecNoError ? picture : nullptr, true);
    };
    QPixHandle picture = context->mPicture.get();
    const CodecErrorType result = Run([&] {
        return context->mBorrower->Get()->DecodeAsync(
            finish, bytes.data(), bytes.size(), context->mFormat.width, context->mFormat.height,
            QB::SDKToBEPixelFormat(context->mFormat.pixelFormat), &picture, &context->mBlock);
    });
    // A decode that could not start is reported like a failed one. A picture made for it is
    // disposed of with the context.
    if (result != kCodecNoError) context->Finish(nullptr, false);
    return result == kCodecNoError;
}

// Both ways of delivery add the frame to the host's cache, so the handle is not needed. It is set
// only for a frame passed through, since DecodeLater hands none out. True does not mean that the
// decode succeeded, for its end may still be to come. Without a key the wait cannot be cancelled.
bool PrivateDecoderState::DecodeFrameAndDispose(const FrameToDecode& frame, bool passThrough) {
    QPixHandle picture = nullptr;
    const bool decoded = DecodeFrame(picture, frame, passThrough, true, nullptr);
    host::DisposeQPix(picture);
    return decoded;
}

bool PrivateDecoderState::HandThrough(QPixHandle& out, const FrameToDecode& frame) const {
    host::QPixReference picture = MakePicture(frame, mParameters);
    if (!picture || !CopyUndecoded(frame, host::GetPicture(picture.get()))) return false;
    Importer::HostFrames(mImporterID, frame.mSettings.mData, frame.mColorSpace).Add(picture.get(), frame.mFrame);
    out = picture.release();
    return true;
}

bool PrivateDecoderState::CopyUndecoded(const FrameToDecode& frame, const host::Picture& picture) const {
    const std::span<const uint8_t> bytes = frame.mBytes;
    if (frame.mPixelFormat == mParameters.mOutputPixelFormat) {
        // More bytes than the picture holds are refused; with fewer the rest is cleared. 1000
        // bytes in a picture of 1200 leave 200 zeros at the end.
        if (bytes.size() > picture.byteSize) return false;
        SV_CopyMemory(picture.pixels.get(), bytes.data(), bytes.size());
        std::memset(picture.pixels.get() + bytes.size(), 0, picture.byteSize - bytes.size());
        return true;
    }
    // Compressed bytes are no picture of another format: the host's renderer knows these frames.
    const zelmediatypes::PixelFormat own = QB::SDKToBEPixelFormat(mParameters.mOutputPixelFormat);
    // Filled in by the first condition and used by the next ones, so their order counts: the
    // conversion comes last, after the dimensions and the number of bytes have been checked.
    // Formats without fixed dimensions are refused.
    int32_t width = 0, height = 0;
    return zelmediatypes::FixedSizedFormatDimensions(own, width, height) && width == frame.mSize.width &&
           height == frame.mSize.height && bytes.size() >= zelmediatypes::PixelFormatSize(own, width, height) &&
           SV_Convert(bytes.data(), 0, SV_ZELPixelFormatToSVPixelFormat(own), picture.pixels.get(), picture.rowBytes,
                      SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat), width, height, 4) == 0;
}

} // namespace

// Held by a shared pointer from the start, for DecodeFrame asks the state for one to itself and
// gives it to the borrower. Null for parameters that IsValid turns down.
std::shared_ptr<DecoderState> DecoderState::Create(const DecoderStateParameters& parameters, uint32_t importerID) {
    auto state = std::make_shared<PrivateDecoderState>(parameters, importerID);
    return state->IsValid() ? state : nullptr;
}

bool DecoderState::CancelWaitingDecode(const WaitKey&) { return false; }

// Only forgets the pools. One that a stream still holds keeps its decompressors until the last
// holder lets go, and then closes the idle ones in its destructor.
void ReleasePooledDecoders() { SharedPools::Instance().Release(); }

} // namespace Pakrill
