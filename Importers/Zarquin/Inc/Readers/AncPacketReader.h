#pragma once

#include "Readers/CustomPacketReader.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Forward.h"
#include "mxf/Types.h"

#include <cstdint>
#include <memory>

namespace Zarquin {

class MediaFileDescriptor;

/** Reads the track of ancillary-data packets (SMPTE ST 436) of a clip, through a file descriptor of its own. The
 *  packets come whole; what they hold is the caller's business. */
class ANCPacketReader final : public CustomPacketReader {
public:
    using ElementEditUnit = MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit;

    /** A reader of `track`, which belongs to the essence container with this number in the file. Null when the track
     *  has no number or rate, or the file cannot be opened. */
    static std::unique_ptr<ANCPacketReader> Create(std::shared_ptr<MediaFileDescriptor> file,
                                                   uint32_t essenceContainerIndex,
                                                   const MSDK::Pro::Metadata::Structural::Track* track);
    ~ANCPacketReader() override;

    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override;
    /** Reads an edit unit, or with a negative number the next one, and opens the file again when it was closed. False
     *  when the record then has no packet. */
    bool ReadNextPacket(ElementEditUnit& record, int64_t editUnit);
    /// Back to the first edit unit. False when the file cannot be read.
    bool Reset();
    /// Edit units to read.
    int64_t GetDuration() const { return mDuration; }
    MSDK::Pro::Types::Rational GetEditRate() const { return mEditRate; }

private:
    ANCPacketReader() = default;
    bool Initialize(std::shared_ptr<MediaFileDescriptor> file, uint32_t essenceContainerIndex,
                    const MSDK::Pro::Metadata::Structural::Track* track);
    bool EnsureFileIsOpen();

    std::shared_ptr<MediaFileDescriptor> mFile;
    std::unique_ptr<MSDK::Pro::MXFIO::ElementReader> mElementReader;
    MSDK::Pro::Types::Rational mEditRate;
    int64_t mDuration = 0;
};

} // namespace Zarquin
