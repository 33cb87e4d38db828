#pragma once

#include "Readers/TrackPacketReader.h"
#include "mxf/Forward.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/** Reads the track of ancillary-data packets (SMPTE ST 436) of a clip, through a file handle of its own. The packets
 * come whole; what they hold is the caller's business. */
class ANCPacketReader final : public TrackPacketReader {
public:
    using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

    /** A reader of `track`, which belongs to the essence container with this number in the file. Null when the track
     *  has no number or rate. Throws `IOError` when the file cannot be opened. */
    static std::unique_ptr<ANCPacketReader> Create(std::shared_ptr<MediaFileDescriptor> file,
                                                   uint32_t essenceContainerIndex,
                                                   const MSDK::Pro::Metadata::Structural::Track* track);
    /// The first reader that passes the test, of those for the file's essence containers. Null when none does.
    static std::unique_ptr<ANCPacketReader> Find(const std::shared_ptr<MediaFileDescriptor>& file,
                                                 const std::function<bool(ANCPacketReader&)>& isWanted);

    /** Reads an edit unit, or with a negative number the next one that has ancillary data. False when the record then
     *  has no packet. */
    bool ReadNextPacket(ElementEditUnit& record, int64_t editUnit);
    /// Back to the first edit unit.
    void Reset() { mElementReader->reset(); }
    /// Edit units to read.
    int64_t GetDuration() const { return mDuration; }
    MSDK::Pro::Types::Rational GetEditRate() const { return mEditRate; }

private:
    ANCPacketReader() = default;
    bool Initialize(const MediaFileDescriptor& file, uint32_t essenceContainerIndex,
                    const MSDK::Pro::Metadata::Structural::Track* track);

    MSDK::Pro::Types::Rational mEditRate;
    int64_t mDuration = 0;
};

} // namespace Zarquin
