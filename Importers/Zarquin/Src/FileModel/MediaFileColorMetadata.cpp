/*
 * Finds out how a file's colours are meant, from three places: the capture gamma of the picture
 * descriptor, an XML document in the partition before the footer, and the data element in the
 * first edit unit of Sony RAW files. The Locate methods read the file under the mutex and store
 * what they find in shared holders. The HDR getters only look into these holders, so they answer
 * false until LocateGlobalHDRData has succeeded. Exceptions of the MXF library are traced and end
 * as a plain false.
 */
#include "FileModel/MediaFileDescriptor.h"

#include "CameraRaw/RDControlColor.h"
#include "CustomFileDataSource.h"
#include "DOMUtils.h"
#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "MetadataLookups.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <xercesc/dom/DOM.hpp>

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using Exceptions::BaseException;
using Types::UniversalLabel;
using zelcore::threads::ScopedLock;

namespace {

constexpr UniversalLabel kHLG{"06.0e.2b.34.04.01.01.0d.04.01.01.01.01.0b.00.00"};

/// Behind the header metadata of Sony's files.
constexpr uint64_t kSonySetsStart = 32768;
constexpr UniversalLabel kSonySet{"06.0e.2b.34.01.01.01.09.0e.0e.01.01.11.01.01.00"};

// ---- What a Sony RAW camera notes with each frame

using ItemValue = uint16_t;

// One row of the tables below: an item with this tag is handed to `apply`. The lambdas there
// capture nothing, so they convert to plain function pointers and the tables can be constants.
struct SonyRawItem {
    uint16_t tag;
    bool isCounted; ///< only frames with several of these have colour metadata
    void (*apply)(RDControlColor&, ItemValue);
};

constexpr SonyRawItem kGainItems[] = {
    {0x810B, true, [](RDControlColor& color, ItemValue value) { color.SetGainBase(value); }},
    {0x810E, false, [](RDControlColor& color, ItemValue value) { color.SetWhiteBalance(value, 0); }},
    {0x8115, true, [](RDControlColor& color, ItemValue value) { color.SetGainValue(value); }},
};
constexpr SonyRawItem kColorItems[] = {
    {0xE105, true, [](RDControlColor& color, ItemValue value) { color.SetBlackLevel(value); }},
    {0xE107, true, [](RDControlColor& color, ItemValue value) { color.SetWhiteLevel(value); }},
};
constexpr uint16_t kTransferLabelTag = 0xE111;
constexpr uint16_t kColorSpaceTag = 0xE000;

// Says which items to look for in which kind of set. The tags for transfer and colour space labels
// are heeded only where `hasLabels` is true.
constexpr struct SonyRawSet {
    bool (*isOfKind)(const KLV::Packet*);
    std::span<const SonyRawItem> items;
    bool hasLabels;
} kSonyRawSets[] = {
    {IsCameraUnitMetadataSetKey, kGainItems, false},
    {IsUserDefinedAcquisitionMetadataSetKey, kColorItems, true},
};
// The tables have four counted items, two in each, so a frame usually has to carry both kinds of
// set. The count goes by occurrences: an item that comes twice counts twice.
constexpr uint32_t kFewestItems = 4;

// Modes 0 and 1 are set without the gamut flag, 2 and 3 with it. The default applies to a missing
// transfer label as well as to one that the table does not know.
constexpr uint32_t kLastModeWithoutGamut = 1;
constexpr uint32_t kDefaultGammaMode = 3;
constexpr struct {
    UniversalLabel label;
    uint32_t gammaMode;
} kTransferLabels[] = {
    {UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.01.02.00.00"), 0},
    {UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.01.04.00.00"), 0},
    {UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.01.05.00.00"), 0},
    {UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.01.01.00.00"), 0},
    {UniversalLabel("06.0e.2b.34.04.01.01.01.04.01.01.01.01.03.00.00"), 0},
    {UniversalLabel("06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.05.08"), 1},
    {UniversalLabel("06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.06.04"), 2},
    {UniversalLabel("06.0e.2b.34.04.01.01.06.0e.06.04.01.01.01.06.05"), 3},
};

/// Their place is the code of the colour space.
constexpr UniversalLabel kColorSpaces[] = {
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.00.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.01.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.02.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.03.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.04.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.05.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.06.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.09.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.0c.f0.c0.11.81"),
};
constexpr UniversalLabel kColorSpacePrefix{"96.69.08.00.46.78.03.1c"};
/// The camera's other sets, which say nothing of the colour space.
constexpr UniversalLabel kOtherSetPrefixes[] = {
    UniversalLabel("96.69.08.00.46.78.03.1c.20.54.00.07.f0.c0.11.81"),
    UniversalLabel("96.69.08.00.46.78.03.1c.20.4f"),
};

struct SonyRawColor {
    RDControlColor color;
    uint32_t countedItems = 0;
    UniversalLabel transferLabel;
    std::vector<UniversalLabel> colorSpaces; ///< each of the camera's sets names itself by that tag
};

// Takes one item of a set into `out`. Unknown tags, and items longer than their kind allows,
// change nothing there.
void ReadSonyRawItem(KLV::LocalElement& item, const SonyRawSet& set, SonyRawColor& out) {
    const uint16_t tag = item.tag().value();
    const auto known = std::ranges::find(set.items, tag, &SonyRawItem::tag);
    // The length is tested before the read, as the buffer has room for two bytes only.
    if (known != set.items.end() && item.length() <= sizeof(ItemValue)) {
        uint8_t bytes[sizeof(ItemValue)] = {};
        item.value().read(bytes, item.length());
        // The high byte comes first in the file: 0x01 0x90 becomes 0x0190, which is 400.
        known->apply(out.color, static_cast<ItemValue>(bytes[0] << 8 | bytes[1]));
        out.countedItems += known->isCounted;
    } else if (set.hasLabels && item.length() <= UniversalLabel::kCapacity) {
        if (tag == kTransferLabelTag) out.transferLabel = UniversalLabel(item.value());
        if (tag == kColorSpaceTag) out.colorSpaces.emplace_back(item.value());
    }
}

// The element's value is itself a row of packets, so it gets a reader of its own over the bytes in
// memory. Packets of other kinds are passed over.
SonyRawColor ReadSonyRawColor(std::span<const uint8_t> element) {
    SonyRawColor result;
    DataIO::Memory::MemoryDataSource source(element.data(), element.size());
    KLV::Reader reader(source);
    while (!source.endOfStream()) {
        const auto packet = reader.nextKLV();
        const auto set =
            std::ranges::find_if(kSonyRawSets, [&](const SonyRawSet& kind) { return kind.isOfKind(packet.get()); });
        while (set != std::end(kSonyRawSets) && !packet->value().endOfStream()) {
            KLV::LocalElement item(packet->value());
            ReadSonyRawItem(item, *set, result);
        }
        // Leaves the source at the start of the next packet, whether the set was read or not.
        // Otherwise the next key would be looked for in the middle of this value.
        packet->value().discard();
    }
    return result;
}

// A label shorter than the prefix gives spans of different lengths, which are never equal. So it
// does not count as a match, and nothing is read behind its end.
bool BeginsWith(const UniversalLabel& label, const UniversalLabel& prefix) {
    return std::ranges::equal(std::span(label.data(), std::min(label.size(), prefix.size())),
                              std::span(prefix.data(), prefix.size()));
}

// Only an exact match writes `code`, so the caller's value survives unknown labels. The code is
// the place in the table and not a byte of the label: the entry with 02 in its twelfth byte gives
// 2, but the one with 09 gives 7 and the one with 0c gives 8.
void FindColorSpaceCode(const UniversalLabel& colorSpace, uint32_t& code) {
    const auto known = std::ranges::find(kColorSpaces, colorSpace);
    const auto isPrefix = [&](const UniversalLabel& prefix) { return BeginsWith(colorSpace, prefix); };
    if (known != std::end(kColorSpaces))
        code = static_cast<uint32_t>(known - std::begin(kColorSpaces));
    else if (isPrefix(kColorSpacePrefix) && std::ranges::none_of(kOtherSetPrefixes, isPrefix))
        ZEL_TRACE("Zarquin", 6, "Ignonre metadata set that is not defined in the Sony specification ");
}

/// Longer than any metadata by far. Damaged files name any length.
constexpr uint64_t kLongestMetadata = 32 << 20;

/// Empty for a packet that is too long.
std::vector<uint8_t> ReadMetadata(KLV::Packet& packet) {
    // Tested before any memory is taken for the value. The limit is 32 * 2^20, or 33554432 bytes,
    // and a packet of exactly that length is still read.
    if (packet.length() > kLongestMetadata) return {};
    return DataIO::readBytes(packet.value(), packet.length());
}

/// The data element of the first edit unit; empty when it has none.
std::vector<uint8_t> ReadFirstDataElement(MXFIO::Partition& partition) {
    partition.rewind();
    uint32_t pictures = 0;
    while (const auto packet = partition.nextBodyKLV()) {
        if (IsANCDataElement(packet.get())) return ReadMetadata(*packet);
        // The data element may stand before or behind the picture of its edit unit, so one picture
        // is let through. A second picture means that the next edit unit has begun, and its data
        // would belong to another frame.
        if (IsPictureElementKey(packet.get()) && ++pictures > 1) break;
    }
    return {};
}

// ---- HDR mastering data

/// The XML document in the partition before the footer; empty when that holds something else.
std::vector<uint8_t> ReadGenericStream(MXFIO::Reader& reader) {
    constexpr size_t kPartitionKind = 13, kPartitionStatus = 14;
    constexpr uint8_t kBody = 0x03, kGenericStream = 0x11;
    MXFIO::Partition* const footer = reader.footerPartition();
    MXFIO::Partition* const partition = footer ? reader.previousPartition(*footer) : nullptr;
    // The partition pack's own key tells the kind, so the body is not touched unless both bytes
    // fit.
    if (!partition || partition->packKey()[kPartitionKind] != kBody ||
        partition->packKey()[kPartitionStatus] != kGenericStream)
        return {};
    partition->rewind();
    auto packet = partition->nextBodyKLV();
    while (packet && KLV::isFill(packet->key())) packet = partition->nextBodyKLV();
    return packet ? ReadMetadata(*packet) : std::vector<uint8_t>();
}

/// From "0.68,0.32". Without a comma both stay as they are.
void ReadChromaticity(const DOMUtils::DOMNode* parent, const char16_t* name, float* xy) {
    std::u16string text;
    DOMUtils::GetChildText(parent, name, text);
    const size_t comma = text.find(u',');
    // Returning here leaves the defaults of the caller's structure in force. With a comma both
    // values are written, and a half that is no number becomes 0.
    if (comma == text.npos) return;
    xy[0] = ParseFloat(text.substr(0, comma));
    xy[1] = ParseFloat(text.substr(comma + 1));
}

// Answers null unless the whole path down to the primaries exists. White point and encoding are
// optional. `document` has to stay alive to the end, since the nodes belong to it.
std::shared_ptr<const HDRMasterData> ParseHDRMasterData(std::span<const uint8_t> xml) {
    const auto document = DOMUtils::ParseMemory(xml.data(), xml.size());
    const DOMUtils::DOMNode* element = document ? document->getDocumentElement() : nullptr;
    // Goes down one level for each name. A missing level makes `element` null, and this null is
    // passed on through the remaining steps instead of being tested at each.
    for (const char16_t* name : {u"PluginNode", u"DolbyEDR", u"Characteristics", u"MasteringDisplay"})
        element = DOMUtils::FindChildElement(element, name);
    const DOMUtils::DOMNode* const primaries = DOMUtils::FindChildElement(element, u"Primaries");
    if (!primaries) return nullptr;

    auto data = std::make_shared<HDRMasterData>();
    // The order in the array is red, blue, green, with x before y: blue takes places 2 and 3,
    // green 4 and 5. GetHDRPrimaries copies it unchanged, so its callers depend on this order.
    ReadChromaticity(primaries, u"Red", &data->mPrimaries[0]);
    ReadChromaticity(primaries, u"Blue", &data->mPrimaries[2]);
    ReadChromaticity(primaries, u"Green", &data->mPrimaries[4]);
    ReadChromaticity(element, u"WhitePoint", data->mWhitePoint);
    std::u16string encoding;
    DOMUtils::GetChildText(element, u"Encoding", encoding);
    data->mIsPQ = encoding == u"PQ";
    return data;
}

} // namespace

// The descriptor is examined once and the answer kept. The debug flag comes before that and is not
// kept, so while it is set the answer is false, and the stored one counts again afterwards.
bool MediaFileDescriptor::IsHLG() {
    if (zelcore::debug::DebugDatabase::Instance().GetFlag("Zarquin.DisableHLGDetection")) return false;
    ScopedLock lock(*mMutex, "IsHLG");
    if (mHLGChecked) return mIsHLG;
    // Set before the attempt, so a file whose metadata throws is not examined again at each call.
    mHLGChecked = true;
    try {
        const auto preface = GetPreface();
        // `picture` and `gamma` point into the metadata, which is why `preface` is held until the
        // comparison is done.
        const auto* picture = FindPictureDescriptor(MXFUtils::GetFirstEssenceContainerData(preface.get()));
        const UniversalLabel* gamma = picture ? picture->captureGamma() : nullptr;
        mIsHLG = gamma && *gamma == kHLG;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during IsHLGEncoding(): " << exception.what());
    } catch (const std::exception&) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught an unknown exception during IsHLGEncoding() : ");
    }
    return mIsHLG;
}

bool MediaFileDescriptor::LocateGlobalHDRData() {
    std::vector<uint8_t> xml;
    try {
        ScopedLock lock(*mMutex, "LocateGlobalHDRData");
        // The lock covers only the reading. The XML is parsed after it is released, so other users
        // of the file need not wait for that.
        if (const auto reader = mReader.Get()) xml = ReadGenericStream(*reader);
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during LocateGlobalHDRData(): " << exception.what());
    }
    const auto data = xml.empty() ? nullptr : ParseHDRMasterData(xml);
    // Earlier data stay when this attempt finds nothing. The answer speaks only of this attempt.
    if (data) mHDRMasterData.Set(data);
    return data != nullptr;
}

bool MediaFileDescriptor::IsPQ() const {
    // The copied pointer keeps the data alive even if another thread stores new ones in the
    // meantime. The two getters below do the same and leave the caller's array untouched when they
    // answer false.
    const auto data = mHDRMasterData.Get();
    return data && data->mIsPQ;
}

bool MediaFileDescriptor::GetHDRPrimaries(float (&primaries)[6]) const {
    const auto data = mHDRMasterData.Get();
    if (data) std::ranges::copy(data->mPrimaries, primaries);
    return data != nullptr;
}

bool MediaFileDescriptor::GetHDRWhitePoint(float (&whitePoint)[2]) const {
    const auto data = mHDRMasterData.Get();
    if (data) std::ranges::copy(data->mWhitePoint, whitePoint);
    return data != nullptr;
}

// Looks for one packet between a fixed offset and the body of the next partition. `bytes` is
// written only when the packet is found, and is empty if that is too long for ReadMetadata.
bool MediaFileDescriptor::ReadSonyRawMetadataSet(std::string& bytes) {
    ScopedLock lock(*mMutex, "ReadSonyRawMetadataSet");
    const auto reader = mReader.Get();
    try {
        const MXFIO::Partition* const header = reader ? reader->headerPartition() : nullptr;
        const MXFIO::Partition* const next = header ? reader->nextPartition(*header) : nullptr;
        if (!next) return false;
        // Moves the file's shared data source, so the mutex must be held for the whole walk. Other
        // reads through it would change the position between two packets.
        mDataSource->seek(kSonySetsStart);
        KLV::Reader packets(*mDataSource);
        // The next partition bounds the search, so a file without this set is not read to its end.
        while (mDataSource->absoluteOffset() < next->bodyAbsoluteOffset()) {
            const auto packet = packets.nextKLV();
            if (packet->key().label() == kSonySet) {
                const std::vector<uint8_t> value = ReadMetadata(*packet);
                bytes.assign(value.begin(), value.end());
                return true;
            }
            packet->value().discard();
        }
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during ReadSonyRawMetadataSet(): " << exception.what());
    }
    return false;
}

// Once the colour object is stored, later calls answer true at once and do not write `code`. A
// caller that needs the code has to keep it from the first call.
bool MediaFileDescriptor::LocateSonyRawColorMetadata(uint32_t& code) {
    if (mSonyRawColor) return true;
    ScopedLock lock(*mMutex, "LocateSonyRawColorMetadata");
    const auto reader = mReader.Get();
    try {
        MXFIO::Partition* partition = reader ? reader->headerPartition() : nullptr;
        // A body SID of 0 means that the header partition carries no essence, so the first frame
        // is looked for in the one behind it.
        if (partition && partition->pack().bodySID() == 0) partition = reader->nextPartition(*partition);
        if (!partition) return false;
        SonyRawColor found = ReadSonyRawColor(ReadFirstDataElement(*partition));
        // If several labels are known, the last one decides. This runs before the count is tested,
        // so `code` can be set even though the answer is false.
        for (const UniversalLabel& colorSpace : found.colorSpaces) FindColorSpaceCode(colorSpace, code);
        if (found.countedItems < kFewestItems) return false;

        const auto transfer = std::ranges::find_if(
            kTransferLabels, [&](const auto& known) { return known.label == found.transferLabel; });
        // The label decides the mode, and through it the gamut flag: a label listed with 1 gives
        // mode 1 without the flag, an unknown one gives mode 3 with it.
        const uint32_t mode = transfer == std::end(kTransferLabels) ? kDefaultGammaMode : transfer->gammaMode;
        found.color.SetGammaAndGamut(mode, mode > kLastModeWithoutGamut);
        mSonyRawGammaMode = found.color.GetGammaMode();
        // The object is complete before it goes into the holder, so whoever takes it from there
        // finds the levels, the gain and the gamma already set.
        mSonyRawColor.Set(std::make_shared<RDControlColor>(found.color));
        return true;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 6,
                  "Zarquin caught the following exception during LocateSonyRawColorMetadata(): " << exception.what());
    }
    return false;
}

} // namespace Zarquin
