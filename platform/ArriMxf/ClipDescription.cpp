/*
 * Gathers what the header metadata tells of a clip, and the camera's settings from the metadata of
 * a frame. ClipDescription::Read turns each packet with a key in kSets into a LocalSet and gives
 * it to the function beside that key. The sets may come in any order, so the raw and texture parts
 * wait in the clip until Complete attaches them to the picture. Complete also describes the
 * picture by the frame header when there is no raw part, and must run after the last Read.
 */
#include "ArriMxf/ClipDescription.h"

#include "ArriImageSdk/FrameHeader.h"
#include "mxf/Exceptions.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>

namespace ArriMxf {

using namespace MSDK::Pro;
using Types::UniversalLabel;
using Picture = arrimxf_picture_descriptor_t;

namespace {

/// The maker's labels end in zeros.
constexpr UniversalLabel Padded(std::string_view dotted) {
    // The labels are written without their last zeros: kFilterLayout names 14 bytes and gets two
    // zeros to make a full label.
    const UniversalLabel start(dotted);
    std::array<uint8_t, UniversalLabel::kSize> bytes{};
    std::copy_n(start.data(), start.size(), bytes.begin());
    return UniversalLabel(std::span<const uint8_t>(bytes));
}

// Items with dynamic tags
constexpr UniversalLabel kFilterLayout = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.01.01.01");
constexpr UniversalLabel kCalibration = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.01.01.02");
constexpr UniversalLabel kProcessingModel = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.01.01");
constexpr UniversalLabel kColorimetricDataSet = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.01.02");
constexpr UniversalLabel kFlip = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.01.03");
constexpr UniversalLabel kFlop = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.01.04");
constexpr UniversalLabel kTemporalProcessing = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.02.02");
constexpr UniversalLabel kNoiseReductionMode = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.03.01");
constexpr UniversalLabel kSharpness = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.03.02");
constexpr UniversalLabel kDetail = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.03.03");
constexpr UniversalLabel kNoiseReductionStrength = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.03.04");
constexpr UniversalLabel kTextureData = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.04.01");
constexpr UniversalLabel kFrameHeader = Padded("06.0e.2b.34.01.01.01.0d.0f.01.04.01.01.01.01");

// In the data element of a frame
constexpr KLV::Key kFrameCaptureSet = Padded("06.0e.2b.34.02.01.01.01.0e.17.01.02.0e");
constexpr UniversalLabel kExposureIndex = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.0e.03");
constexpr UniversalLabel kColorTemperature = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.0e.05");
constexpr UniversalLabel kTint = Padded("06.0e.2b.34.01.01.01.0e.0e.17.01.02.0e.06");

/// Items whose tags are the same in all files.
enum Tag : uint16_t {
    kSampleRate = 0x3001,
    kContainerDuration = 0x3002,
    kPictureEssenceCoding = 0x3201,
    kStoredHeight = 0x3202,
    kStoredWidth = 0x3203,
    kSampledHeight = 0x3204,
    kSampledWidth = 0x3205,
    kSampledXOffset = 0x3206,
    kSampledYOffset = 0x3207,
    kDisplayHeight = 0x3208,
    kDisplayWidth = 0x3209,
    kDisplayXOffset = 0x320a,
    kDisplayYOffset = 0x320b,
    kAspectRatio = 0x320e,
    kTransferCharacteristic = 0x3210,
    kImageStartOffset = 0x3213,
    kImageEndOffset = 0x3214,
    kColorPrimaries = 0x3219,
    kIndexSID = 0x3f06,
    kBodySID = 0x3f07,
};

/// The value of an item. Every getter answers nothing when the item is missing or has not the size of the type.
struct Item {
    // Empty when the item is missing; an item of length 0 is an empty vector instead.
    std::optional<std::vector<uint8_t>> bytes;
    // Needed for the frame header, whose place in the file is handed out later.
    uint64_t offset = 0; ///< in the file

    /// Unsigned and big-endian, of any length, when T can hold it.
    template <class T>
    std::optional<T> Number() const {
        if (!bytes || bytes->empty()) return {};
        uint64_t number = 0;
        for (const uint8_t byte : *bytes) {
            // Tested before the shift, so that the next byte still fits into T. As uint8_t, the
            // bytes 00 05 give 5, but 01 00 give nothing. For int64_t this also refuses eight
            // bytes of ff, which would be -1.
            if (number > uint64_t{std::numeric_limits<T>::max()} >> 8) return {};
            number = number << 8 | byte;
        }
        return static_cast<T>(number);
    }
    std::optional<float> Float() const {
        // The size is checked first, and four bytes always fit into a uint32_t, so the inner
        // optional is never empty here.
        return HasSize(sizeof(float)) ? std::optional(std::bit_cast<float>(*Number<uint32_t>())) : std::nullopt;
    }
    UniversalLabel Label(const UniversalLabel& otherwise = {}) const {
        return HasSize(UniversalLabel::kSize) ? UniversalLabel(std::span(*bytes)) : otherwise;
    }
    Types::Rational Ratio() const {
        // The numerator is in the upper half: 00 00 00 18 00 00 00 01 is 24/1. The 1 that stands
        // for a missing item splits into 0/1.
        const uint64_t both = HasSize(Types::Rational::kSize) ? *Number<uint64_t>() : 1;
        return {static_cast<int32_t>(both >> 32), static_cast<int32_t>(both)};
    }
    bool HasSize(size_t size) const { return bytes && bytes->size() == size; }
};

// The items of one set by their tags. It keeps a reference to the primer pack, which must outlive
// it; Read uses each set only for the length of one call.
class LocalSet {
public:
    LocalSet(KLV::Value& value, const Packs::PrimerPack& primer) : mPrimer(primer) {
        while (!value.endOfStream()) {
            const KLV::ItemHeader header = KLV::readItemHeader(value);
            // Taken behind the item's header and before its bytes are read, so it is where the
            // value itself begins.
            const uint64_t offset = value.absoluteOffset();
            // Of two items with the same tag the first stays.
            mItems.try_emplace(header.tag, Item{DataIO::readBytes(value, header.length), offset});
        }
    }

    Item operator[](Tag tag) const {
        // Gives a copy, and an empty Item for a missing tag, so that a getter can be called on the
        // result without a check.
        const auto found = mItems.find(tag);
        return found == mItems.end() ? Item{} : found->second;
    }
    Item operator[](const UniversalLabel& label) const {
        // The file chooses these tags itself, and its primer pack tells which tag stands for the
        // label. A label that the primer does not list counts as a missing item.
        const std::optional<Types::LocalTag> tag = mPrimer.find(label);
        return tag ? (*this)[Tag{tag->value()}] : Item{};
    }
    uint32_t Word(Tag tag, uint32_t otherwise = 0) const { return (*this)[tag].Number<uint32_t>().value_or(otherwise); }

private:
    const Packs::PrimerPack& mPrimer;
    std::map<uint32_t, Item> mItems;
};

// ---- The sets of the header metadata

void ReadPictureDescriptor(const LocalSet& set, ClipDescription& clip) {
    // Our own choice for files that name no colours.
    constexpr UniversalLabel kAWG3 = Padded("06.0e.2b.34.04.01.01.0d.0e.17.01.02.03.01");
    constexpr UniversalLabel kLogC3 = Padded("06.0e.2b.34.04.01.01.0d.0e.17.01.02.04.01");
    // Starts afresh, so nothing of an earlier descriptor remains. The raw and texture parts are
    // kept in the clip, not here, and survive this.
    Picture& picture = clip.picture.emplace();
    picture.storedWidth = set.Word(kStoredWidth);
    picture.storedHeight = set.Word(kStoredHeight);
    picture.sampledXOffset = set.Word(kSampledXOffset);
    picture.sampledYOffset = set.Word(kSampledYOffset);
    // A missing sampled size falls back to the stored one, and a missing display size to the
    // sampled one, so the three must be read in this order. With nothing but a stored width of
    // 4000, all three are 4000.
    picture.sampledWidth = set.Word(kSampledWidth, picture.storedWidth);
    picture.sampledHeight = set.Word(kSampledHeight, picture.storedHeight);
    picture.displayXOffset = set.Word(kDisplayXOffset);
    picture.displayYOffset = set.Word(kDisplayYOffset);
    picture.displayWidth = set.Word(kDisplayWidth, picture.sampledWidth);
    picture.displayHeight = set.Word(kDisplayHeight, picture.sampledHeight);
    picture.aspectRatio = set[kAspectRatio].Ratio();
    picture.pictureEssenceCoding = set[kPictureEssenceCoding].Label();
    picture.colorPrimaries = set[kColorPrimaries].Label(kAWG3);
    picture.transferCharacteristic = set[kTransferCharacteristic].Label(kLogC3);
    clip.editRate = set[kSampleRate].Ratio();
    // A duration of -1 does not pass Number and becomes 0, like a missing one.
    clip.duration = set[kContainerDuration].Number<int64_t>().value_or(0);
    clip.imageStartOffset = set.Word(kImageStartOffset);
    clip.imageEndOffset = set.Word(kImageEndOffset);
}

void ReadContainerData(const LocalSet& set, ClipDescription& clip) {
    // The first set with a body SID other than 0 decides, also across several calls of Read. Both
    // numbers thus come from the same set.
    if (clip.bodySID != 0) return;
    clip.bodySID = set.Word(kBodySID);
    clip.indexSID = set.Word(kIndexSID);
}

void ReadRawPart(const LocalSet& set, ClipDescription& clip) {
    // Flip and flop stay empty when the file does not give them, which is not the same as 0.
    clip.raw = {set[kFilterLayout].Label(),   set[kProcessingModel].Label(), set[kColorimetricDataSet].Label(),
                set[kFlip].Number<uint8_t>(), set[kFlop].Number<uint8_t>(),  set[kCalibration].bytes};
}

/// Both generations: each has its own items.
void ReadTexture(const LocalSet& set, ClipDescription& clip) {
    // A missing strength stays empty, while the other missing items become 0, false or an empty
    // vector.
    clip.texture = {set[kTemporalProcessing].Number<uint8_t>().value_or(0) != 0,
                    set[kNoiseReductionMode].Number<uint8_t>().value_or(0),
                    set[kNoiseReductionStrength].Float(),
                    set[kSharpness].Float().value_or(0),
                    set[kDetail].Float().value_or(0),
                    set[kTextureData].bytes.value_or(std::vector<uint8_t>())};
}

void ReadFrameHeaderSet(const LocalSet& set, ClipDescription& clip) {
    const Item header = set[kFrameHeader];
    // A set without the item leaves a header found earlier as it is.
    if (!header.bytes) return;
    // The bytes are only kept here; Complete finds out whether they are a header that can be used.
    clip.frameHeader = *header.bytes;
    clip.frameHeaderSpan = {header.offset, header.bytes->size()};
}

// Ties the key of a set to the function that reads it. Packets with other keys are passed over.
// Where two keys share a function, the items that one kind of set lacks fall back to their
// defaults.
constexpr struct {
    KLV::Key key;
    void (*read)(const LocalSet&, ClipDescription&);
} kSets[] = {
    {Padded("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.27"), ReadPictureDescriptor},
    {Padded("06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01"), ReadPictureDescriptor},
    {Padded("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.23"), ReadContainerData},
    {Padded("06.0e.2b.34.02.53.01.01.0e.17.01.01.01"), ReadRawPart},
    {Padded("06.0e.2b.34.02.53.01.01.0e.17.01.02.03"), ReadTexture},
    {Padded("06.0e.2b.34.02.53.01.01.0e.17.01.02.04"), ReadTexture},
    {Padded("06.0e.2b.34.02.13.01.0d.0f.01.04.02.01.01.01"), ReadFrameHeaderSet},
};

// ---- The frame header of the older container

using FrameHeader = ArriRawMeta::ArriFileHeaderV3;

std::optional<FrameHeader> ParseFrameHeader(std::span<const uint8_t> bytes) {
    FrameHeader header;
    // Bytes behind the header are allowed, fewer than the header are not.
    if (bytes.size() < sizeof header) return {};
    // Copied rather than cast, as the bytes may lie at an address that does not suit the struct.
    std::memcpy(&header, bytes.data(), sizeof header);
    // The fields are used just as they lie in memory, so a header with another byte order mark is
    // refused.
    if (std::string_view(header.signature, 4) != "ARRI" || header.byteOrder != FrameHeader::kByteOrder) return {};
    return header;
}

UniversalLabel FindLayout(const FrameHeader& header) {
    constexpr std::pair<std::string_view, std::string_view> kLayouts[] = {
        {"GRBG", "06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.01"},
        {"GBRG", "06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.02"},
        {"BGGR", "06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.03"},
        {"RGGB", "06.0e.2b.34.04.01.01.0d.0e.17.01.01.01.04"},
    };
    // The layout in place 1 goes before the one in place 0, which counts only when the four
    // letters in place 1 are not in the table. If neither is known, the label is empty.
    for (const int place : {1, 0})
        for (const auto& [letters, label] : kLayouts)
            if (letters == std::string_view(header.layout[place], 4)) return Padded(label);
    return {};
}

UniversalLabel FindCoding(uint32_t dataType) {
    constexpr std::pair<uint32_t, std::string_view> kCodings[] = {
        {FrameHeader::k12Bit, "06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.01"},
        {FrameHeader::k12BitReverse, "06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.02"},
        {FrameHeader::k13Bit, "06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.03"},
    };
    for (const auto& [type, label] : kCodings)
        if (type == dataType) return UniversalLabel(label);
    // An unknown data type leaves the coding empty and does not make the clip fail.
    return {};
}

void DescribeByFrameHeader(const FrameHeader& header, Picture& picture) {
    // Replaces the sizes of the picture descriptor: the whole stored area counts as sampled, and
    // the active area is what is displayed.
    picture.storedWidth = picture.sampledWidth = header.storedWidth;
    picture.storedHeight = picture.sampledHeight = header.storedHeight;
    picture.sampledXOffset = picture.sampledYOffset = 0;
    picture.displayXOffset = header.activeLeft;
    picture.displayYOffset = header.activeTop;
    picture.displayWidth = header.activeWidth;
    picture.displayHeight = header.activeHeight;
    picture.pictureEssenceCoding = FindCoding(header.dataType);
    // Makes a new raw part in which only the layout is known. The texture below is likewise set to
    // its defaults.
    picture.raw.emplace().colorFilterArrayLayout = FindLayout(header);
    picture.texture.emplace();

    // Rounding the squeeze to whole hundredths removes its binary error and gives whole numbers. A
    // squeeze of 1.3 on an active area of 2000 x 1000 becomes 260000/100000 before it is
    // normalised.
    const double width = std::round(100.0 * header.squeeze) * header.activeWidth, height = 100.0 * header.activeHeight;
    // Put as a negation so that a squeeze that is not a number also ends here. The limits keep the
    // casts within 32 bits; otherwise the ratio of the descriptor stays.
    if (!(width > 0 && width < INT32_MAX && height > 0 && height < INT32_MAX)) return;
    picture.aspectRatio = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
    picture.aspectRatio.normalise();
}

/// Hands out the packets that fill `source`.
template <class Visit>
void ForEachPacket(DataIO::BoundedDataSource& source, Visit visit) {
    while (!source.endOfStream()) {
        const KLV::Header header = KLV::readHeader(source);
        // Each packet is visited before the next header is read, so damage further on does not
        // undo what was already taken.
        visit(header.key, DataIO::readBytes(source, header.valueLength));
    }
}

} // namespace

void ClipDescription::Read(MXFIO::Partition& partition) {
    // Begins empty for each partition, because the tags that a primer gives out hold only within
    // its own partition.
    Packs::PrimerPack primer;
    partition.forEachMetadataPacket([&](KLV::Packet& packet) {
        try {
            // The first primer pack with entries is kept. Sets that come before it find no items
            // with dynamic tags.
            if (Packs::isPrimerPack(packet.key()) && primer.entries().empty()) primer = Packs::PrimerPack(packet);
            for (const auto& [key, read] : kSets)
                if (key == packet.key()) read(LocalSet(packet.value(), primer), *this);
        } catch (const Exceptions::IOError&) {
            // A failed read is no damaged set: it has to reach the caller as a read error, not
            // pass as a clip that merely lacks something.
            throw;
        } catch (const Exceptions::BaseException&) {
            // The clip then lacks what the set would have told.
        }
    });
}

void ClipDescription::Complete() {
    const std::optional<FrameHeader> header = ParseFrameHeader(frameHeader);
    // Done even without a picture, so that arrimxf_get_cp_metadata_offset never points to bytes
    // that are no frame header.
    if (!header) frameHeaderSpan = {};
    if (!picture) return;
    // Overwrites the picture's own parts, so the frame header, which fills them in anew, can only
    // follow.
    picture->raw = raw;
    picture->texture = texture;
    // A raw part from the file's own sets goes before the frame header, which then does not change
    // the picture.
    if (header && !raw) DescribeByFrameHeader(*header, *picture);
}

bool ReadShotFromFrameHeader(std::span<const uint8_t> bytes, arrimxf_dyn_metadata_t& shot) {
    const std::optional<FrameHeader> header = ParseFrameHeader(bytes);
    // Nothing has been written to `shot` at this point.
    if (!header) return false;
    shot.exposureIndex = header->exposureIndex;
    // A value that does not fit becomes 0; a plain cast would turn 71136 into a believable 5600.
    shot.colorTemperature = header->kelvin <= UINT16_MAX ? static_cast<uint16_t>(header->kelvin) : 0;
    shot.tint = header->tint;
    return true;
}

void ReadShotFromDataElement(std::span<const uint8_t> element, arrimxf_dyn_metadata_t& shot) {
    // The items carry full keys here, not local tags, so no primer pack is needed. One of a wrong
    // size or too large a value sets its field to 0.
    const auto readItem = [&](const KLV::Key& key, std::vector<uint8_t> bytes) {
        const Item item{std::move(bytes)};
        if (sameLabel(key.label(), kExposureIndex)) shot.exposureIndex = item.Number<uint32_t>().value_or(0);
        if (sameLabel(key.label(), kColorTemperature)) shot.colorTemperature = item.Number<uint16_t>().value_or(0);
        if (sameLabel(key.label(), kTint)) shot.tint = item.Float().value_or(0);
    };
    DataIO::Memory::MemoryDataSource sets(element.data(), element.size());
    // Two levels: the element is a row of sets, and the frame capture set is itself a row of
    // items. Other sets are stepped over. Damage throws out of both loops, and the fields filled
    // by then keep their values.
    ForEachPacket(sets, [&](const KLV::Key& key, const std::vector<uint8_t>& set) {
        DataIO::Memory::MemoryDataSource items(set.data(), set.size());
        if (key == kFrameCaptureSet) ForEachPacket(items, readItem);
    });
}

} // namespace ArriMxf
