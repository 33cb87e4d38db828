#pragma once

#include "Readers/AsyncReads.h"
#include "Readers/CustomElementReader.h"
#include "mxf/Klv.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace Zarquin {

/** Reads edit units of a constant size through the host's asynchronous file reader. The layout of an edit unit is
 *  measured once and holds for all. */
class CustomAsyncReader : public CustomElementReader {
public:
    /// Only the video reader gives packets: the record stays as it is.
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;

protected:
    /** Throws InvalidIndexSegment when the header partition has no index table with a constant edit-unit size and a
     *  list of its elements. */
    CustomAsyncReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader);

    /// A packet of the first edit unit. All others have the same at the same place.
    struct Element {
        MSDK::Pro::KLV::Key key;
        uint8_t lengthFieldSize;
        uint32_t offset; ///< in the edit unit
        uint32_t length; ///< of the value

        uint32_t GetEnd() const { return offset + MSDK::Pro::KLV::Key::kSize + lengthFieldSize + length; }
    };

    /// Where an edit unit has this element in the file.
    uint64_t GetPlace(uint64_t editUnit, const Element& element) const;
    /// The value of the element's packet at an offset of the file, out of the bytes that were read. Empty when
    /// something else stands there, or not all of it: the essence has ended.
    static std::span<const uint8_t> FindValue(const FileBytes& read, uint64_t offset, const Element& element);

    std::optional<Element> mPicture;
    std::vector<Element> mSounds;
    std::shared_ptr<HSX::AsyncFileReader> mFileReader;

private:
    void MeasureEditUnit();

    uint64_t mEditUnitByteCount = 0;
    uint64_t mFirstIsLongerBy = 0; ///< bytes of parameter sets in the first picture, beyond that size
    uint64_t mBodyOffset = 0;      ///< of edit unit 0 in the file
};

class CustomAsyncVideoReader final : public CustomAsyncReader {
public:
    CustomAsyncVideoReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader)
        : CustomAsyncReader(std::move(reader), std::move(fileReader)) {}
    void nextEditUnit(uint64_t hint, ElementEditUnit& out) override;
    /// False when the first edit unit has no picture of its own.
    bool HasElements() const { return mPicture.has_value(); }
};

class CustomAsyncAudioReader final : public CustomAsyncReader {
public:
    CustomAsyncAudioReader(std::shared_ptr<CustomReader> reader, std::shared_ptr<HSX::AsyncFileReader> fileReader)
        : CustomAsyncReader(std::move(reader), std::move(fileReader)) {}

    /** Reads sample frames from the edit unit that `seek` named, `sampleOffset` frames into it, and interleaves those
     *  of all sound elements. `blockSize` is the size in bytes of one element's sample frame. Fewer come at the end of
     *  the essence. Answers 0, or -1 with no samples when a read failed. */
    int32_t FetchAudio(uint32_t sampleCount, uint32_t blockSize, uint64_t sampleOffset, uint8_t* destination,
                       uint32_t& samplesRead);
    bool HasElements() const { return !mSounds.empty(); }
    uint32_t GetSoundElementCount() const { return static_cast<uint32_t>(mSounds.size()); }

private:
    /// The sound of the next edit units, each from its first sound element on. None when a read failed.
    std::optional<std::vector<FileBytes>> ReadEditUnits(uint64_t count);
    /** Interleaves at most `limit` sample frames of one edit unit behind the first `skip`, which then counts those that
     *  remain to be skipped. Answers how many it copied; none behind the end of the essence. */
    std::optional<uint32_t> CopyEditUnit(const FileBytes& read, uint32_t blockSize, uint64_t& skip, uint32_t limit,
                                         uint8_t* destination) const;
};

} // namespace Zarquin
