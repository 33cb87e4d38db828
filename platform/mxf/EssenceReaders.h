#pragma once

#include "mxf/Partitions.h"

#include <chrono>

namespace MSDK::Pro {

namespace Metadata::Structural {
class EssenceContainerData;
class MaterialPackage;
class Preface;
} // namespace Metadata::Structural

/** Essence, one edit unit at a time. One thread at a time uses the readers of one file: they share its position. */
namespace MXFIO {

class ElementReader;
class WalkedUnits;

/** Makes the readers of tracks that only a profile calls essence. */
class CustomElementReaderFactory {
public:
    virtual ~CustomElementReaderFactory() = default;
    virtual void MakeElementReader(std::unique_ptr<ElementReader>& out, uint32_t trackNumber, int32_t rateNumerator,
                                   int32_t rateDenominator) = 0;
};

/** What is known about a file beside what it says itself, as of one that is still being written.
 *
 *  An operation that answers `unknown` leaves its out value alone; the readers then ask the file. Where the essence
 *  begins and how long it is they find out for themselves, whatever the profile answers. */
class ContentStorageProfile {
public:
    enum KnowledgeStatus { unknown = 0, assumed = 1, known = 2 };

    virtual ~ContentStorageProfile() = default;
    virtual KnowledgeStatus editUnitByteCount(uint64_t bodySID, uint64_t* count) { return unknown; }
    /// In edit units.
    virtual KnowledgeStatus duration(uint64_t bodySID, int64_t* duration) { return unknown; }
    virtual KnowledgeStatus firstEditUnit(uint64_t bodySID, int64_t* editUnit) { return unknown; }
    virtual KnowledgeStatus indexStartPosition(uint64_t bodySID, int64_t* position) { return unknown; }
    /// May be null. It belongs to the profile.
    virtual CustomElementReaderFactory* customElementReaderFactory() { return nullptr; }
    /// Whether a track with this data definition has essence.
    virtual KnowledgeStatus isEssenceDataDefinition(const Types::UniversalLabel& definition, bool* isEssence) const;
    /// True: without an index, the distance of the first two edit units holds for all.
    virtual KnowledgeStatus constantEditUnitSize(uint64_t bodySID, bool* constant) { return unknown; }
};

/** All essence elements behind one material package, in the order of the file. */
class EssenceReader {
public:
    /** One element of one edit unit. As constructed it is empty: there is no packet. */
    struct ElementEditUnit {
        std::unique_ptr<KLV::Packet> packet;
        uint64_t editUnitFromStart = 0;
        uint16_t temporalReference = 0;
        int8_t keyFrameOffset = 0;
        int8_t temporalOffset = 0;
        /// Of the index entry.
        uint8_t flags = 0x80;
        bool randomAccess = true;
        bool preload = false;
        bool closedGOP = false;
        uint32_t preEditUnits = 0;
        uint32_t postEditUnits = 0;
        Types::Rational editRate;
        Types::Rational position;

        void reset() { *this = {}; }
        /// Moves the packet and copies the rest.
        void handOverTo(ElementEditUnit& other);
    };

    /** The flags tell where it pays to look for partitions; the reader checks for itself. The profile may be null. */
    EssenceReader(std::shared_ptr<Reader> reader, const Metadata::Structural::Preface& preface,
                  const Metadata::Structural::MaterialPackage& package, bool useRIP, bool useFooter,
                  std::shared_ptr<ContentStorageProfile> profile);
    ~EssenceReader();

    void setContentStorageProfile(std::shared_ptr<ContentStorageProfile> profile);
    /// The only mode is 0.
    void setIndexTableHandlingMode(int mode);

    /// To the edit unit that is shown at this time; false when there is none.
    bool seek(const Templates::Rational<int64_t>& seconds);
    /// Leaves the record empty at the end. The hint has no effect.
    void nextElementEditUnit(uint64_t hint, ElementEditUnit& out);

    /// In seconds.
    Templates::Rational<int64_t> duration() const;
    Templates::Rational<int64_t> position() const;
    uint32_t essenceTrackCount() const;
    uint32_t essenceTrackID(uint32_t i) const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

/** The essence of one track. Readers for special files derive from it and override what they need. */
class ElementReader {
public:
    virtual ~ElementReader() = default;
    virtual uint32_t trackNumber() const { return 0; }
    virtual uint32_t bodySID() const { return 0; }
    virtual uint32_t indexSID() const { return 0; }
    virtual Types::Rational editRate() const { return {1, 1}; }
    virtual int64_t duration() const { return 0; }
    virtual int64_t position() const { return 0; }
    virtual bool isSeekable() const { return true; }
    virtual bool isClipWrapped() const { return false; }
    /** Hands out the edit unit at which the reader stands and goes to the next one. At the end the record is empty.
     *  The hint has no effect. */
    virtual void nextEditUnit(uint64_t hint, EssenceReader::ElementEditUnit& out) = 0;
    /// Back to the first edit unit.
    virtual void reset() {}
    /// False beyond the end; a read then hands out nothing.
    virtual bool seek(uint64_t editUnit) { return false; }
    virtual bool hasMore() const { return true; }
    virtual bool seekEditUnit(uint64_t editUnit) { return seek(editUnit); }
    virtual uint64_t editUnitSize() const { return 0; }
    virtual uint64_t editUnitsRead() const { return 0; }
    virtual void release() {}
};

/** The essence of one container. It keeps the partitions and index segments that its element readers needed so far, so
 *  that another element reader costs no further look into the file. */
class ContentStorageReader {
public:
    /** Copies what it needs from the metadata. The flags tell where it pays to look for partitions; the reader checks
     *  for itself. The profile may be null. `walked` is for files without their end: whoever reads the file later, or
     *  beside this reader, goes on with it. */
    ContentStorageReader(std::shared_ptr<Reader> reader, const Metadata::Structural::EssenceContainerData& container,
                         bool hasRIP, bool hasFooter, std::shared_ptr<ContentStorageProfile> profile,
                         std::shared_ptr<WalkedUnits> walked = nullptr);
    ~ContentStorageReader();

    /** The reader of one track: the one with this track number, else the one with this track ID, else, for 0, the only
     *  essence track. Null when there is no such track. It may outlive the content-storage reader.
     *
     *  `rate` is the one in which the element reader counts edit units; it starts at `first` and ends after `count` of
     *  them, or with the essence for -1.
     *
     *  Sound wrapped in one element for the whole clip comes as that one element; pictures and data so wrapped are cut
     *  by the index. */
    std::unique_ptr<ElementReader> elementReader(uint32_t track, int64_t first, int64_t count,
                                                 const Templates::Rational<int32_t>& rate);

    /** Edit units in the file, also those that no index tells. The last one may lack elements, or a part of one. When
     *  to look for them takes longer than `most`, the next call goes on, and the answer is none, or those found so far
     *  in a file that was counted before. */
    std::optional<uint64_t> countEditUnits(std::chrono::milliseconds most);

private:
    struct State;
    std::shared_ptr<State> mState;
};

} // namespace MXFIO
} // namespace MSDK::Pro
