#pragma once

#include "Module/CaptionPackets.h"
#include "Readers/AncPacketReader.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace Zarquin {

class ParentMediaContainer;

/** Reads the ancillary data of a clip that has captions, edit unit by edit unit, through all pieces of a split
 *  recording. Positions count edit units from the first picture that is shown. It serves one thread at a time, and
 *  lives on when the clip is closed. */
class CaptionScan {
public:
    /// Null when no piece seems to have captions, judged by a look at some hundred places of the clip.
    static std::unique_ptr<CaptionScan> Begin(std::shared_ptr<const ParentMediaContainer> clip);

    /** The next edit unit with ancillary data. `kNoMoreCaptions` behind the last one; `kFailed` when the next piece
     *  cannot be opened, which another call tries again. */
    int32_t ReadNext(std::vector<ANCPacket>& packets);
    /// Of the edit unit that was read last.
    int64_t GetPosition() const { return mPosition; }
    /// Edit units of the clip.
    int64_t GetDuration() const { return mDuration; }
    MSDK::Pro::Types::Rational GetEditRate() const { return mEditRate; }

private:
    CaptionScan() = default;
    /// Leaves the reader empty for a piece without ancillary data. False when the file cannot be opened.
    bool OpenPiece();

    std::shared_ptr<const ParentMediaContainer> mClip;
    int64_t mDuration = 0;
    size_t mPiece = 0;                        ///< that is read, or comes next
    std::unique_ptr<ANCPacketReader> mReader; ///< of that piece, once it is open
    int64_t mPosition = 0;
    MSDK::Pro::Types::Rational mEditRate;
};

} // namespace Zarquin
