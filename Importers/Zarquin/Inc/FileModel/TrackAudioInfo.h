#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace Zarquin {

/// Where one sound track of a file is found again.
struct AudioTrackEntry {
    uint32_t mContainerIndex = 0; ///< of the EssenceContainerData in the Preface's content storage
    uint32_t mTrackIndex = 0;     ///< among the tracks of `mTrackKind`; in OP1b files bodies behind `mBodySID`
    uint32_t mTrackKind = 0;      ///< as FindTrackOfLinkedPackage takes it
    uint32_t mNumChannels = 0;
    /// When not 0, all samples lie in one run that starts at this byte of the file.
    uint64_t mDirectReadOffset = 0;
    int64_t mDirectReadSamples = 0; ///< sample frames in that run
    int64_t mOrigin = 0;            ///< sample frames that are stored before the first one that is heard
    uint32_t mElementNumber = 0;    ///< in the keys of its elements; writers count from 0 or from 1
};

enum class AudioCoding : uint32_t { pcm = 0, aes3 = 1, aLaw = 2 };

/** The sound of one media file. A sample frame is one sample of every channel. */
struct TrackAudioInfo {
    static constexpr uint32_t kCadenceLength = 5; ///< edit units

    uint32_t mNumChannels = 0;      ///< of all tracks together
    uint32_t mSampleRate = 0;       ///< whole Hz
    int64_t mDurationInSamples = 0; ///< sample frames, from the origin on
    uint32_t mBitsPerSample = 0;    ///< as delivered: 16, 24 or 32
    uint32_t mSampleType = 15;      ///< the host's code of the sample layout
    uint32_t mBitRate = 0;          ///< bits per second
    uint32_t mEditRateNum = 0, mEditRateDen = 1;
    int64_t mSamplesPerEditUnit = 1; ///< rounded down; 1: the whole clip is one edit unit
    std::vector<AudioTrackEntry> mTracks;
    uint64_t mOp1bSamplesPerEditUnit = 0; ///< sample frames in one OP1b element; 0 for other files
    uint32_t mBodySID = 0xFFFFFFFF;       ///< where an OP1b file keeps its sound
    std::u16string mPackageName;          ///< of the material package
    std::u16string mPackageUID;
    /** For edit units whose lengths repeat after five: the sample frames before each of the five, then those in all.
     *  Empty for others. */
    std::vector<uint32_t> mCadence;
    /** Writers differ in where they round when an edit unit holds no whole number of sample frames: edit unit n begins
     *  with the stored sample frame (n * mSampleRate * mEditRateDen + mRounding) / mEditRateNum. */
    uint32_t mRounding = 0;
    AudioCoding mCoding = AudioCoding::pcm;

    uint32_t GetBytesPerSample() const { return (mBitsPerSample + 7) / 8; }
    int64_t GetEarliestOrigin() const {
        return mTracks.empty() ? 0 : std::ranges::min(mTracks, {}, &AudioTrackEntry::mOrigin).mOrigin;
    }
    /// All tracks can be read in one walk.
    bool HasOneOrigin() const {
        return std::ranges::count(mTracks, GetEarliestOrigin(), &AudioTrackEntry::mOrigin) == std::ssize(mTracks);
    }
};

} // namespace Zarquin
