#include "Module/CaptionScan.h"

#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

namespace {

/// Between the edit units of the clip that are looked at for captions.
int64_t GetDistance(const ParentMediaContainer& clip) {
    int64_t duration = 0;
    for (const auto& piece : clip.mSegments) duration += clip.GetLength(*piece);
    return duration / kMostCaptionLooks + 1;
}

/// The piece's track in which captions were found; null when a look at some of its edit units shows none.
std::unique_ptr<ANCPacketReader> FindCaptions(const MediaSegment& piece, int64_t distance) {
    const auto file = piece.GetVideoFileDescriptor();
    auto reader =
        ANCPacketReader::Find(file, [&](ANCPacketReader& found) { return ScanForCaptions(found, *file, distance); });
    if (reader) reader->Reset();
    return reader;
}

} // namespace

std::unique_ptr<CaptionScan> CaptionScan::Begin(std::shared_ptr<const ParentMediaContainer> clip) {
    std::unique_ptr<CaptionScan> scan(new CaptionScan);
    const int64_t distance = GetDistance(*clip);
    for (const auto& piece : clip->mSegments) {
        auto reader = FindCaptions(*piece, distance);
        if (!reader) continue;
        const MediaSegment& last = *clip->mSegments.back();
        scan->mDuration = clip->GetFirstEditUnit(last) + clip->GetLength(last);
        scan->mEditRate = reader->GetEditRate();
        if (piece == clip->mSegments.front()) scan->mReader = std::move(reader);
        scan->mClip = std::move(clip);
        return scan;
    }
    return nullptr;
}

int32_t CaptionScan::ReadNext(std::vector<ANCPacket>& packets) {
    constexpr uint64_t kLongestElement = 4 << 20; // more than all lines of a picture could hold
    const auto& pieces = mClip->mSegments;
    ANCPacketReader::ElementEditUnit record;
    for (; mPiece < pieces.size(); ++mPiece, mReader.reset()) {
        if (!mReader && !OpenPiece()) return host::kFailed;
        if (!mReader || !mReader->ReadNextPacket(record, -1)) continue;
        mPosition = mClip->GetFirstEditUnit(*pieces[mPiece]) + static_cast<int64_t>(record.editUnitFromStart);
        // A file may be longer than the camera's list says. What is left over is not shown.
        if (mPiece + 1 < pieces.size() && mPosition >= mClip->GetFirstEditUnit(*pieces[mPiece + 1])) continue;
        auto& value = record.packet->value();
        ParseANCPackets(MSDK::Pro::DataIO::readBytes(value, std::min(value.totalLength(), kLongestElement)), packets);
        return host::kNoError;
    }
    return host::kNoMoreCaptions;
}

bool CaptionScan::OpenPiece() {
    const MediaSegment& piece = *mClip->mSegments[mPiece];
    try {
        mReader = FindCaptions(piece, 0);
        // They may lie between the edit units that were looked at.
        if (!mReader)
            mReader = ANCPacketReader::Find(piece.GetVideoFileDescriptor(), [](ANCPacketReader&) { return true; });
        return true;
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin.Captioning", 5, "The captions of the next piece cannot be read: " << exception.what());
        return false;
    }
}

} // namespace Zarquin
