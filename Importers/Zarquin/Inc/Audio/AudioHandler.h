#pragma once

#include "host/HostSuites.h"

#include <cstdint>
#include <string>
#include <vector>

/** Gives the sound of one stream as floats, an array for each channel.
 *
 *  It holds one block of the stream, read through a callback of its owner and converted once. With the host's cache at
 *  hand, full blocks stay there too and are found again without a read. Positions and counts are sample frames: one
 *  sample of every channel. One thread at a time.
 *
 *  Order of the set-up: `mReadMode`, `SetChannelCounts`, `mDuration`, `mBytesPerSample`, `SetBufferSize`, `SetMode`,
 *  `mReadCallback`, `SetSampleFormat`, `SetCacheContext`. */
class AudioHandler {
public:
    /** Reads up to `frames` interleaved raw frames from `start` on into `buffer`. Fewer mean the end of the stream. 0
     *  or `kLeavesNoTrace` on success; any other answer reaches the caller of `TransferToAudioBuffer`. */
    using ReadCallback = int32_t (*)(void* context, const AudioHandler& handler, int64_t start, uint32_t frames,
                                     uint8_t* buffer, uint32_t& framesRead);

    /// Layout of raw samples, little-endian unless it says otherwise.
    enum SampleFormat : uint32_t {
        kSigned8 = 1,
        kUnsigned8 = 2,
        kSigned16 = 3,
        kSigned24 = 4,
        kSigned32 = 5,
        kFloat = 6,
        kDouble = 7,
        kSigned16BigEndian = 8,
        kSigned24BigEndian = 9,
        kSigned32BigEndian = 10,
        kFloatBigEndian = 11,
        kUnconverted = 12,
        kUnsupported = 14,
    };
    /// What `SetSampleFormat` is told of the stream.
    enum SampleKind : uint32_t {
        kInteger = 0, ///< 8-bit samples are unsigned
        kFloatingPoint = 1,
        kOther = 2,
        kIntegerBigEndian = 3,
        kFloatingPointBigEndian = 4,
        kIntegerSigned8 = 5,
    };
    enum ReadMode : uint32_t { kReadAnywhere = 0, kReadContinuously = 1 };

    /// Answers of `TransferToAudioBuffer` of its own.
    static constexpr int32_t kBusy = 4;
    static constexpr int32_t kEndOfStream = 38;
    /// Answer of the callback: the frames are for this request only, the next one reads them again.
    static constexpr int32_t kLeavesNoTrace = 39;

    AudioHandler();
    ~AudioHandler();
    AudioHandler(const AudioHandler&) = delete;
    AudioHandler& operator=(const AudioHandler&) = delete;

    // ---- Set-up

    void SetChannelCounts(uint32_t source, uint32_t destination);
    /// Size of a block of raw samples.
    void SetBufferSize(int32_t bytes);
    void SetMode(uint32_t mode) { mMode = mode; }
    /// Answers the format for samples of `mBytesPerSample`; `kUnsupported` leaves the earlier one in place.
    uint32_t SetSampleFormat(uint32_t kind);
    /// Lets the host keep blocks. `clipIdentifier` is a text of 36 characters and a zero.
    void SetCacheContext(const host::QPixSuite* qpix, const host::QPixCreator2Suite* creator,
                         const host::QPixCacheSuite* cache, const char* clipIdentifier, int32_t stream);

    /** Gives the source channels to those destination channels whose bit is set, in order; the others are silent. With
     *  0 each channel takes its own. Answers the first channel that does not take its own, or the count of channels. */
    uint64_t SetChannelMask(int32_t mask);
    void SelectMonoChannel(uint32_t source);
    void SelectChannelPair(uint32_t first);

    // ---- Reading

    /** Where a read starts that asks for `requested`: there, or with a negative number where the last one ended.
     *  A continuous stream always goes on, but for a request of 0, which restarts it and answers true. */
    bool GetReadPosition(int64_t requested, int64_t& start);
    /// Shortens a read to the end of the stream. False when it ends before that.
    bool ClampToDuration(uint32_t& count, int64_t start) const;
    /// Copies what the block holds from `start` on to element `offset` of each channel's array, and moves all three on.
    void TransferFromAudioBuffer(float* const* channels, int64_t& start, uint32_t& count, uint32_t& offset);
    /** Fills the block from `start` on. Answers 0, `kEndOfStream` when there is nothing, `kBusy` inside the callback,
     *  or what the callback answered. After a failure the next call tries afresh. */
    int32_t TransferToAudioBuffer(int64_t start, void* context);
    /// Gives the block's memory back until the next read.
    void ReleaseBlock();

    // ---- The host's cache

    bool IsCacheUsable() const;
    std::string MakeCacheKey(int64_t blockStart) const;
    void ReleaseCachedBuffer();
    /** The block's floats. Null when the host does not give access to its memory: it then gets no more blocks, and the
     *  next refill uses memory of the handler's own. */
    float* GetSampleBuffer(bool readOnly);
    /// Makes room for a block, in the host's memory where that is possible.
    void PrepareBlockBuffer();
    /// Hands a full block to the cache. False for any other.
    bool StoreBlockInCache(int64_t blockStart);
    bool FetchBlockFromCache(int64_t blockStart);

    int64_t mDuration = -1;
    uint32_t mSourceChannels = 0;      ///< of the stream
    uint32_t mDestinationChannels = 0; ///< arrays of the host
    uint32_t mBytesPerSample = 2;      ///< of one raw sample
    uint32_t mSampleFormat = kSigned16;
    uint32_t mReadMode = 0xFFFFFFFF;
    int64_t mRunningPosition = -1; ///< where a read goes on; -1 at the end of the stream
    ReadCallback mReadCallback = nullptr;

private:
    uint32_t GetFramesPerBlock() const;
    /// Converts the first `count` raw samples of the block; silence for a format that is not converted.
    void ConvertSamples(float* destination, uint32_t count) const;
    void CopyMappedChannels(float* const* channels, const float* source, uint32_t frames, uint32_t offset) const;
    void CopyAllChannels(float* const* channels, const float* source, uint32_t frames, uint32_t offset) const;

    static constexpr int64_t kNoBlock = 0x7FFFFFFF;

    uint32_t mMode = 0xFFFFFFFF;
    uint32_t mFramesHeld = 0xFFFFFFFF;
    uint32_t mSamplesPerBlock = 0xFFFFFFFF;
    int64_t mBlockStart = -1;
    std::vector<int32_t> mChannelMap; ///< for each destination channel its source channel, or -1 for silence
    bool mMappingActive = false;
    std::vector<uint8_t> mRawBlock;
    size_t mRawBlockSize = 0;
    std::vector<float> mFloatBlock; ///< used where the host gives no buffer
    const host::QPixSuite* mQPixSuite = nullptr;
    const host::QPixCreator2Suite* mCreatorSuite = nullptr;
    const host::QPixCacheSuite* mCacheSuite = nullptr;
    QPixHandle mHostBuffer = nullptr;
    char mClipIdentifier[37] = {};
    bool mCachingEnabled = false;
    int32_t mStream = -1;
    bool mRefilling = false;
    bool mBlockValid = false;
    bool mBlockLeavesNoTrace = false;
    uint32_t mValidityMarker; ///< tells a live handler from a destroyed one
};
