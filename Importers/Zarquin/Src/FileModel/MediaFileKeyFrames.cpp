/*
 * Finds the key frame at a display position or, failing that, the next or previous one, using the
 * clip's index table. LocateNearestIFrame checks the range and turns exceptions into false, while
 * FindKeyFrame does the search.
 */
#include "FileModel/MediaFileDescriptor.h"
#include "Index/IndexTable.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"

namespace Zarquin {

namespace {

bool FindKeyFrame(IndexTable& index, int64_t position, int64_t& keyFrame, bool forward) {
    // Index entries are in stored order, so the display position is converted first. An offset of
    // zero means that the picture is itself a key frame.
    if (index.GetIndexEntryForPosition(index.GetStoredPosition(position)).keyFrameOffset() == 0) {
        keyFrame = position;
        return true;
    }
    if (forward) return index.GetNextIFrame(position, keyFrame);
    // The key frame found going backward is converted back to display order; a negative result
    // means there is none.
    keyFrame = index.GetDisplayPosition(index.GetKeyFrameForPosition(position, false, false));
    return keyFrame >= 0;
}

} // namespace

bool MediaFileDescriptor::LocateNearestIFrame(int64_t position, int64_t& keyFrame, bool forward) {
    ZEL_TRACE("Zarquin", 8,
              "Entering LocateNearestIFrame for presentation frame = " << position << " inForward = " << forward);
    const auto index = GetIndexTable();
    try {
        // Positions count from mStartPosition: with a start of 10 and a duration of 100, the last
        // one is 109.
        return index && position < index->GetDuration() + mStartPosition &&
               FindKeyFrame(*index, position, keyFrame, forward);
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during LocateNearestIFrame(): " << exception.what());
    } catch (const std::exception&) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught an unknown exception during LocateNearestIFrame() ");
    }
    return false;
}

} // namespace Zarquin
