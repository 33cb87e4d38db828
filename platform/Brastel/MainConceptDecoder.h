#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <vector>

class SegmentedMemoryBuffer;

/// The decoding state of one stream: reference pictures, threads, parameter sets. Lent out by a DecoderPool.
class bufstream;

/** Stream objects that stay alive from one GOP to the next, under a key of their owner's choice.
 *  An object is free as soon as nobody but the pool holds it. Each has threads and pictures of its own, so only those
 *  that were used last are kept. Any thread may call. */
class DecoderPool {
public:
    /// Free ones of all keys.
    static constexpr ptrdiff_t kMostFree = 16;

    /// A free object of this key, or empty. Whoever gave it back can't take it back any more.
    std::shared_ptr<bufstream> BorrowInstance(int32_t key);
    /// Keeps an object, which the caller goes on using.
    void AddInstance(std::shared_ptr<bufstream> stream, int32_t key);
    /// Forgets the objects of this key; those in use end with their last user.
    void Purge(int32_t key);
    /// The same, also for those that are added from now on, until the key is woken.
    void Quiet(int32_t key);
    void Wake(int32_t key);
    /** Drops a user's hold on an object, with everything that it did to it visible to the next borrower. Answers the
     *  object that there is no room for any more: it ends with the answer, and its threads have to stop first. */
    std::shared_ptr<bufstream> GiveBack(std::shared_ptr<bufstream> stream);
    /// One that was given back, as it was left; empty when it is gone or somebody else got it.
    std::shared_ptr<bufstream> TakeBack(const std::weak_ptr<bufstream>& stream);

private:
    struct Instance {
        int32_t key;
        std::shared_ptr<bufstream> stream;

        bool IsFree() const { return stream.use_count() == 1; }
    };

    std::mutex mMutex;
    std::vector<Instance> mInstances; ///< the one that was given back last at the end
    std::set<int32_t> mQuietKeys;
};

/** Decodes the pictures of one GOP, one for each unit of a compressed buffer and in the order of the units.
 *
 *  Order of calls: SetCompressedBuffer, FlushCache, FindSequenceHeader, ProcessSequenceHeader, then for each unit
 *  QueueNextPicture and, once for each wanted size, SetDestinationBuffer, SetDestinationWidthHeight and
 *  TransferCurrentPicture. One thread at a time. */
class MainConceptDecoder {
public:
    struct Parameters {
        int32_t mPoolKey = 0;
        int32_t mChromaFormat = 0;
        int32_t mVideoFormat = 0;
        int32_t mFrameWidth = 0;
        int32_t mFrameHeight = 0;
        int32_t mReserved = 0;
        int32_t mRendererPixelFormat = 0; ///< the renderer's code of the format that pictures are written in
        uint16_t mFlag = 1;
    };

    MainConceptDecoder(std::shared_ptr<bufstream> stream, Parameters& parameters);
    MainConceptDecoder(const MainConceptDecoder&) = delete;
    MainConceptDecoder& operator=(const MainConceptDecoder&) = delete;
    virtual ~MainConceptDecoder();

    /// True when the first unit has the stream's parameters, or an earlier GOP of this stream had them.
    virtual bool FindSequenceHeader();
    /// Gets the decoder ready; false when it can't be opened.
    virtual bool ProcessSequenceHeader();

    /** Decodes the picture of the next unit. False when it can't be had: damaged, or it refers to pictures before the
     *  buffer; the call after that goes on with the unit behind it.
     *  For MPEG-2 `temporalReference` is the picture's place among those of its group, and `flag` is 1 when a group
     *  starts with it; both are 0 for the other codecs. */
    virtual bool QueueNextPicture(int32_t& temporalReference, int32_t& flag);

    /// Writes the current picture, scaled to the destination's size; false without a picture or destination.
    virtual bool TransferCurrentPicture();

    /// QueueNextPicture and TransferCurrentPicture in one.
    virtual bool GetNextPicture(int32_t& temporalReference, int32_t& flag);

    /// No effect: pictures are always written in the format of the parameters.
    virtual void SetChromaFormat(int32_t chromaFormat);
    /// No effect.
    void SetUseFrameSpoofing(bool use);

    /// The buffer must outlive its decoding.
    void SetCompressedBuffer(SegmentedMemoryBuffer* buffer);
    /// Back to the first unit, with no reference pictures.
    void FlushCache();
    /// Parameters for groups without their own: the start of their stream, or of another one of the same kind.
    void SetSPSData(std::span<const uint8_t> streamStart);

    /// One plane, or as many as the format has, with the bytes from one row to the next.
    void SetDestinationBuffer(void* const* planes, const int32_t* strides);
    void SetDestinationWidthHeight(int32_t width, int32_t height);

    /** Until it is taken back, the pool may give the decoding state to others or drop it, and nothing else may be
     * called. Both may be called again, and answer false when the state is gone: this object can't go on then.
     * `surplus` may get one that the pool has no room for. */
    bool Lend(std::shared_ptr<bufstream>& surplus);
    bool TakeBack();

    /** Rows that a destination should have at least; 0: as many as are wanted.
     *  The entry "Brastel.DecodeBufferHeight" of the debug database. */
    int32_t GetDecodeBufferHeight() const;

    static DecoderPool& sDecoderPool;
    static void PurgePoolByID(uint32_t importerID);

protected:
    enum class Codec { H264, HEVC, MPEG2, MPEG4 };
    void SetCodec(Codec codec);

private:
    struct State;

    /// Neither a buffer's bytes nor the decoder's pictures outlive their GOP, nor what was lent to a stream.
    void ClearStream();

    std::shared_ptr<bufstream> mStream; ///< empty while it is lent
    std::weak_ptr<bufstream> mLentStream;
    std::unique_ptr<State> mState;
};

class H264Decoder : public MainConceptDecoder {
public:
    H264Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters);
    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters);
};

class HEVCDecoder : public MainConceptDecoder {
public:
    HEVCDecoder(std::shared_ptr<bufstream> stream, Parameters& parameters);
    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters);

    bool mFlag = false; ///< no effect
};

class MPEG2Decoder : public MainConceptDecoder {
public:
    MPEG2Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters);
    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters);
};

class MPEG4Decoder : public MainConceptDecoder {
public:
    MPEG4Decoder(std::shared_ptr<bufstream> stream, Parameters& parameters);
    static std::shared_ptr<bufstream> CreateDecoder(const Parameters& parameters);
};

/// Marks the time in which a decoder is borrowed or made. No effect.
struct MainConceptDecoderPoolAllocPending {
    explicit MainConceptDecoderPoolAllocPending(DecoderPool&) {}
};
