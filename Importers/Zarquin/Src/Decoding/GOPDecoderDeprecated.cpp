/*
 * Reads the compressed pictures of one group of pictures from an MXF file and registers their
 * frames as in flight. ReadGOP first asks mGroup whether the frame needs reading at all, then
 * takes the file lock and lets either ReadPictures or ReadGOPForProxy fill mCompressedData and
 * mPictures. ReadPictures finds the end of the group with GroupWalk, fed from the index table
 * where that covers the unit. TakeOnPictures then registers the other frames that came along.
 * DecodeGOP works on these two members, so it has to run after a successful read; a failed read
 * ends the frames through CompleteFrames instead.
 */
#include "Decoding/GOPDecoderDeprecated.h"

#include "Codecs/EssenceDescriptor.h"
#include "Decoding/GOPFrameTransfer.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "MetadataLookups.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;
using MSDK::Pro::Exceptions::BaseException;
using MSDK::Pro::IndexTables::IndexEntry;
using zelcore::threads::ScopedLock;

namespace {

constexpr int32_t kSegmentSize = 16 * 1024 * 1024, kProxySegmentSize = 384000;
/// Where reading ends when the wanted frame does not turn up, and in streams that have nothing but key frames.
constexpr size_t kMostPictures = 24, kMostKeyFrames = 12;

// kIntra is the absence of both flags, so predictions are compared with == after masking. A
// picture with both flags equals neither kIntra nor kForward.
constexpr uint8_t kIntra = 0, kForward = IndexEntry::kForwardPrediction, kBackward = IndexEntry::kBackwardPrediction;

zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.GOPDecoderDeprecated");

/// Proxy files have no frame index. Each of their edit units holds some groups of pictures, so many at each frame rate.
struct ProxyChunk {
    int32_t rateNumerator, rateDenominator;
    // Both count in pictures and groups, so their product is the number of pictures in one edit
    // unit of the file.
    int64_t groupLength, groups;
};
// The chunks hold 48, 50 and 60 pictures, which is about two seconds at each of the rates.
constexpr ProxyChunk kProxyChunks[] = {{24000, 1001, 12, 4}, {25, 1, 10, 5}, {30000, 1001, 10, 6}};

/// Null for other rates.
const ProxyChunk* FindProxyChunk(const MSDK::Pro::Types::Rational& rate) {
    // Multiplying crosswise compares the fractions exactly, reduced or not: 50/2 matches 25/1
    // because 25 * 2 == 1 * 50. The 64-bit products cannot overflow.
    const auto* chunk = std::ranges::find_if(kProxyChunks, [&](const ProxyChunk& each) {
        return int64_t{each.rateNumerator} * rate.denominator() == int64_t{each.rateDenominator} * rate.numerator();
    });
    // A rate of 0/0 would make both products 0 and match the first entry, hence the check of the
    // numerator.
    return rate.numerator() > 0 && chunk != std::end(kProxyChunks) ? chunk : nullptr;
}

/** Follows the pictures from a key frame on, in stored order.
 *
 *  A group goes on behind the next key frame: the pictures stored there that are shown before it need both. */
class GroupWalk {
public:
    // Has to be called once for each stored picture, in order and also for those that are then
    // left out, since mIndex counts the calls.
    void Advance(uint8_t flags, int8_t keyFrameOffset) {
        // Read before mPrediction is overwritten: it still describes the picture before this one.
        const bool followsKeyFrame = mPrediction == kIntra;
        mPrediction = flags & (kForward | kBackward);
        const bool isKeyFrame = mPrediction == kIntra || keyFrameOffset == 0;
        ++mIndex;
        // Set once, when the count reaches 2; later key frames leave it alone. It is the distance
        // from the start in stored pictures.
        if (isKeyFrame && ++mKeyFrames == 2) mSecondKeyFrame = mIndex;
        // Counts pictures with forward prediction alone. IsLeading uses it to tell I B B P, where
        // the B pictures come before any such picture, from I P B B, where they do not.
        mForwardPictures += mPrediction == kForward;
        mHasOnlyKeyFrames = mSecondKeyFrame == 1 && isKeyFrame && followsKeyFrame;
    }

    uint8_t GetPrediction() const { return mPrediction; }
    // 0 until a second key frame has been met.
    int64_t GetSecondKeyFrame() const { return mSecondKeyFrame; }
    bool IsAtSecondKeyFrame() const { return mKeyFrames == 2 && mIndex == mSecondKeyFrame; }
    bool HasOnlyKeyFrames() const { return mHasOnlyKeyFrames; }
    /// The picture belongs to a later group.
    bool IsBehindGroup() const { return mKeyFrames > 2 || (mKeyFrames == 2 && mPrediction == kForward); }
    bool IsBidirectional() const { return mPrediction & kBackward; }
    /// The picture is shown before the first key frame. `isBackwardEnough`: also when it needs no other one.
    bool IsLeading(bool isBackwardEnough) const {
        // Forward prediction in a leading picture points to the group before, which a walk from
        // this key frame does not have.
        const bool isOfOtherGroup = (mPrediction & kForward) || isBackwardEnough;
        return mKeyFrames < 2 && mForwardPictures == 0 && (mPrediction & kBackward) && isOfOtherGroup;
    }

private:
    uint8_t mPrediction = 0;
    // The index starts at -1 so that the first call to Advance makes it 0.
    int64_t mIndex = -1, mSecondKeyFrame = 0;
    int mKeyFrames = 0, mForwardPictures = 0;
    bool mHasOnlyKeyFrames = false;
};

/// No picture that is shown before this key frame refers to it.
bool IsFollowedByForwardPicture(IndexTable& index, int64_t position) {
    // The segment is looked up first because the next position may lie beyond the index. Masking
    // both flags keeps a bidirectional picture from passing as a forward one.
    return index.FindSegment(position + 1) &&
           (index.GetIndexEntryForPosition(position + 1).flags() & (kForward | kBackward)) == kForward;
}

} // namespace

// Members are initialised in the order of their declaration, and the arguments of mGroup read
// mMediaFileDescriptor and mHostFrames, so these must stay declared before it. The parameters
// themselves have been moved from by then.
GOPDecoderDeprecated::GOPDecoderDeprecated(std::shared_ptr<EssenceDescriptor> essence,
                                           std::shared_ptr<MediaFileDescriptor> file, FrameSize size,
                                           Importer::HostFrames hostFrames, bool synchronousOrigin)
    : mEssenceDescriptor(std::move(essence)),
      mMediaFileDescriptor(std::move(file)),
      mFrameSize(size),
      mHostFrames(std::move(hostFrames)),
      mSynchronousOrigin(synchronousOrigin),
      mGroup(mMediaFileDescriptor->GetGroupsInFlight(), {0, size.mWidth, size.mHeight, mHostFrames.GetIdentifier()},
             synchronousOrigin, [this](int64_t frame) { return IsFrameCached(frame); }) {}

// Frames that are still in flight are ended here too, for instance when the group was read but not
// decoded.
GOPDecoderDeprecated::~GOPDecoderDeprecated() { CompleteFrames(); }

// ---- Reading

int32_t GOPDecoderDeprecated::ReadGOP(int64_t frame, bool leaveOut) {
    ZEL_PROFILE("Zarquin::ReadGOP", 6);
    const zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "ReadFromDisk", frame);
    ZEL_TRACE("Zarquin", 8, "ReadGOP request for frame " << frame);
    mRequestedFrame = frame;
    // Nobody should wait for the file because of a frame that needs no reading.
    if (const auto answer = mGroup.FindElsewhere(frame)) return *answer;

    // Held from TakeOn until the read is over. The lock order is the file first, then the group.
    ScopedLock fileLock(*mMediaFileDescriptor->mMutex, "GOPDecoderDeprecated::ReadGOP");
    int32_t result = mGroup.TakeOn(frame);
    if (result != host::kNoError) return result;
    try {
        mMediaFileDescriptor->OpenFile(false); // requests that run on when the clip is quieted come to their end
        const bool isProxy = mEssenceDescriptor->mStreamFlags & EssenceDescriptor::kProxy;
        result = isProxy ? ReadGOPForProxy(frame) : ReadPictures(frame, leaveOut);
        // The other frames are registered only after a successful read, when mPictures is known.
        if (result == host::kNoError) result = TakeOnPictures();
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during ReadGOP(): " << exception.what());
        result = host::kOperationFailed;
    }
    // Released before ReportReadError, which leads to CompleteFrames, whose reports may read the
    // file themselves.
    fileLock.Unlock();
    if (result == host::kNothingToDo)
        ZEL_TRACE("Zarquin", 8,
                  "ReadGOP (frame " << frame << ") : Canceled an entire gop decode during the disk read phase.");
    else if (result != host::kNoError)
        ReportReadError(frame);
    return result;
}

// Three numberings meet here: the stored position, the display position and the frame, which is
// the display position less the origin. With an origin of 2, frame 10 is looked up at display
// position 12.
int32_t GOPDecoderDeprecated::ReadPictures(int64_t frame, bool leaveOut) {
    const auto index = mMediaFileDescriptor->GetIndexTable();
    auto* reader = mMediaFileDescriptor->GetVideoElementReader();
    if (!index || !reader) return host::kOperationFailed;
    const int64_t origin = mMediaFileDescriptor->GetPictureOrigin(*mEssenceDescriptor);
    const bool isOldMatroxFile = mEssenceDescriptor->mIsOldMatroxFile;
    const bool hasLeadIn =
        LeadIn::IsNeeded(*mMediaFileDescriptor, *mEssenceDescriptor) && frame + origin < index->GetDisplayPosition(0);
    // A frame that is shown before the first stored picture has no key frame to start from, so
    // reading begins at 0 behind the lead-in.
    const int64_t start = hasLeadIn ? 0 : FindStartPosition(*index, frame + origin, isOldMatroxFile);
    const int64_t earliest = index->GetEarliestPresentationFrame(start) - origin;

    {
        ZEL_PROFILE("Zarquin::ReadGOP::Seek", 8);
        if (start < 0 || !reader->seekEditUnit(start)) return host::kOperationFailed;
    }
    mCompressedData.SetBlockSize(kSegmentSize);
    // The lead-in must come first in the buffer, as DecodePictures decodes it before the pictures.
    if (hasLeadIn) mLeadIn.Read(*mMediaFileDescriptor, mCompressedData);
    GroupWalk walk;
    const auto isComplete = [&] {
        // Asked only behind the group, so the limits do not cut a group short. In a stream of key
        // frames alone, reading stops at the 13th unit once 12 pictures are stored. Otherwise a
        // frame near enough is sufficient: with earliest 100 and the second key frame at distance
        // 12, requests up to 112 need nothing more.
        if (walk.HasOnlyKeyFrames()) return mPictures.size() >= kMostKeyFrames;
        return mPictures.size() >= kMostPictures || frame <= walk.GetSecondKeyFrame() + earliest ||
               std::ranges::find(mPictures, frame, &Picture::frame) != mPictures.end();
    };
    EditUnitWalk units(*reader, start);
    for (int64_t position = start;; ++position) {
        const ElementEditUnit unit = units.Next();
        const bool isIndexed = index->FindSegment(position) != nullptr;
        // Without a packet and an index entry the stream is over. A unit that the index knows but
        // that has no packet goes on as a failed picture below.
        if (!unit.packet && !isIndexed) break;
        ZEL_TRACE("Zarquin", 7, DescribeEditUnit(unit));
        if (mGroup.IsGivenUp()) return host::kNothingToDo;
        // The table also knows units that cannot be read, and that the distance is 0 again 256 behind the key frame.
        if (isIndexed) {
            const IndexEntry entry = index->GetIndexEntryForPosition(position);
            walk.Advance(entry.flags(), entry.keyFrameOffset());
        } else {
            walk.Advance(unit.flags, unit.keyFrameOffset);
        }
        // The second key frame is kept if pictures shown before it may follow, since those need
        // it. If a forward picture follows, it already belongs to the next group.
        const bool isBehindGroup =
            walk.IsBehindGroup() || (walk.IsAtSecondKeyFrame() && IsFollowedByForwardPicture(*index, position));
        if (isBehindGroup && isComplete()) break;

        // In a closed group the leading pictures refer to nothing before the key frame, so they
        // can be decoded and are kept.
        const bool isClosed = mEssenceDescriptor->IsHEVC() && unit.closedGOP;
        if (leaveOut && !isClosed && !hasLeadIn && walk.IsLeading(isOldMatroxFile && start > 0)) continue;
        const int32_t result = unit.packet ? AppendEditUnit(*unit.packet, mCompressedData) : host::kOperationFailed;
        if (result == host::kNoError) {
            // Only pictures whose data was appended get an entry, because DecodePictures queues
            // one picture from the buffer for each.
            mPictures.push_back({position, index->GetDisplayPosition(position) - origin, walk.GetPrediction()});
        } else if (mPictures.empty()) {
            return result;
        } else if (!walk.IsBidirectional()) {
            break; // those behind it refer to it
        }
    }
    return mPictures.empty() ? host::kOperationFailed : host::kNoError;
}

int32_t GOPDecoderDeprecated::ReadGOPForProxy(int64_t frame) {
    ZEL_PROFILE("Zarquin::ReadGOPForProxy", 6);
    ZEL_TRACE("Zarquin", 8, "ReadGOPForProxy request for frame " << frame);
    const auto track = mMediaFileDescriptor->GetPictureTrack();
    const auto* rate = track ? track->editRate() : nullptr;
    const ProxyChunk* layout = rate ? FindProxyChunk(*rate) : nullptr;
    const auto storage = mMediaFileDescriptor->GetContentStorageReader(
        MXFUtils::GetFirstEssenceContainerIndex(mMediaFileDescriptor->GetPreface().get()));
    // Checked before the start is computed: integer division rounds towards zero, so a slightly
    // negative frame would land in the first chunk.
    if (!layout || frame < 0 || !storage) return host::kOperationFailed;

    const int64_t origin = mMediaFileDescriptor->GetPictureOrigin(*mEssenceDescriptor);
    // Rounds down to the start of a chunk. At 25/1 a chunk has 50 pictures, so position 120 gives
    // start 100.
    const int64_t chunkLength = layout->groupLength * layout->groups,
                  start = (frame + origin) / chunkLength * chunkLength;
    const auto reader = storage->elementReader(GetTrackName(*track), 0, -1, {rate->numerator(), rate->denominator()});
    if (!reader || !reader->seekEditUnit(start)) return host::kOperationFailed;
    ElementEditUnit chunk;
    reader->nextEditUnit(0, chunk);
    if (!chunk.packet || chunk.packet->length() == 0) return host::kOperationFailed;
    ZEL_TRACE("Zarquin", 9, DescribeEditUnit(chunk));
    if (mGroup.IsGivenUp()) return host::kNothingToDo;

    mCompressedData.SetBlockSize(kProxySegmentSize);
    const int32_t result = AppendEditUnit(*chunk.packet, mCompressedData);
    if (result != host::kNoError) return result;
    // The last chunk may be shorter: with origin 0, duration 130 and start 100, the end is 130
    // instead of 150.
    const int64_t end = std::min(start + chunkLength, origin + mMediaFileDescriptor->mVideoFormat->mDuration);
    // The prediction follows from the position alone. With groups of 10, picture 100 is intra, 101
    // to 109 are forward and 110 is intra again.
    for (int64_t next = start; next < end; ++next)
        mPictures.push_back({next, next - origin, next % layout->groupLength == 0 ? kIntra : kForward});
    return host::kNoError;
}

// ---- Frames in flight

int32_t GOPDecoderDeprecated::TakeOnPictures() {
    // Pictures before the origin have negative frames. They stay in mPictures, as others may refer
    // to them, but are not registered.
    std::vector<int64_t> frames;
    for (const Picture& picture : mPictures)
        if (picture.frame >= 0) frames.push_back(picture.frame);
    return mGroup.TakeOnOthers(frames);
}

// As long as mDecodedFrames is empty no substitute can be found, so the frames that are missing
// count as lost.
void GOPDecoderDeprecated::ReportReadError(int64_t frame) {
    ZEL_TRACE("Zarquin", 6, "Read error encountered at frame " << frame);
    CompleteFrames();
}

// Only passes the request on to mGroup, which the loops for reading and decoding consult between
// pictures.
void GOPDecoderDeprecated::CancelFrameInGOP(int64_t frame) {
    ZEL_TRACE("Zarquin", 8, "Frame " << frame << " cancel request");
    mGroup.Cancel(frame);
}

} // namespace Zarquin
