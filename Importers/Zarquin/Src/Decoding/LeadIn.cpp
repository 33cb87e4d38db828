/*
 * Feeds the decoder the last group of the piece before, for pictures at the start of a piece that
 * refer back across the join. Read puts these units into the buffer and counts them, Decode runs
 * them through the decoder, and GetOwnUnits leaves them out. Both rely on the count from the
 * front, so Read must come before the piece's own units are appended. A lead-in that breaks off is
 * still decoded as far as it goes, but PictureReferences is told of the loss.
 */
#include "Decoding/LeadIn.h"

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Decoding/GOPFrameTransfer.h"
#include "Decoding/PictureReferences.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

// If the first stored picture is shown at 2 while the piece begins at 0, pictures 0 and 1 lead it
// and may need the group before.
bool LeadIn::IsNeeded(const MediaFileDescriptor& file, const EssenceDescriptor& essence) {
    const auto index = file.GetIndexTable();
    if (!index || file.mPieceBefore.expired()) return false;
    const int64_t firstShown = file.mStartPosition + file.GetPictureOrigin(essence) - file.mVideoFormat->mLeadingFrames;
    return index->GetDisplayPosition(0) > firstShown;
}

void LeadIn::Read(const MediaFileDescriptor& file, SegmentedMemoryBuffer& buffer) {
    // Set first, so that each early return below leaves the lead-in marked as incomplete.
    mIsWhole = false;
    const auto before = file.mPieceBefore.lock();
    const auto index = before ? before->GetIndexTable() : nullptr;
    if (!index) return;
    const zelcore::threads::ScopedLock lock(*before->mMutex, "LeadIn::Read");
    try {
        const int64_t end = index->GetStoredDuration();
        const int64_t keyFrame = index->GetKeyFrameForPosition(before->mStartPosition + end - 1, false, false);
        MSDK::Pro::MXFIO::ElementReader* reader = nullptr;
        // Opens the file and fetches the reader anew on each try, since the first one may have
        // been refused.
        const auto seek = [&] {
            reader = before->OpenFile(false) ? before->GetVideoElementReader() : nullptr;
            return reader && reader->seekEditUnit(keyFrame);
        };
        if (keyFrame < 0 || !ReadTwiceIfRefused(seek)) return;
        const int64_t shownKeyFrame = index->GetDisplayPosition(keyFrame);
        EditUnitWalk units(*reader, keyFrame);
        for (int64_t position = keyFrame; position < end; ++position) {
            const auto unit = units.Next();
            // Those that are shown before the key frame need yet another group, and none behind it needs them. Where
            // the piece lacks a picture, the index has no place for its last one.
            const int64_t shown = index->GetDisplayPosition(position);
            if (shown >= 0 && shown < shownKeyFrame) continue;
            if (!unit.packet || AppendEditUnit(*unit.packet, buffer) != host::kNoError) return;
            // Counts only what was appended; a skipped unit must not shift the border to the
            // piece's own units.
            ++mUnits;
        }
        mIsWhole = true;
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during LeadIn::Read(): " << exception.what());
    }
}

// With 12 units in the buffer and 5 of them lead-in, the last 7 are returned.
std::vector<std::span<const uint8_t>> LeadIn::GetOwnUnits(const SegmentedMemoryBuffer& buffer) const {
    const auto units = buffer.GetUnits();
    return {units.begin() + mUnits, units.end()};
}

void LeadIn::Decode(MainConceptDecoder& decoder, PictureReferences& references) const {
    bool isWhole = mIsWhole;
    for (size_t i = 0; i < mUnits; ++i) {
        int32_t temporalReference = 0, startsGroup = 0;
        // The &= does not cut short: after a failure the remaining units are still queued, which
        // keeps the decoder in step with the buffer. The two outputs are of no use here.
        isWhole &= decoder.QueueNextPicture(temporalReference, startsGroup);
    }
    if (!isWhole) references.LoseGroupBefore();
}

} // namespace Zarquin
