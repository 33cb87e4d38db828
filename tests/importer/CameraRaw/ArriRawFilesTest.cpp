/*
 * Writes small ARRIRAW clips in MXF and checks what the descriptor helpers, the clip reader and
 * the importer make of them. The first half works on metadata packets held in memory, and the
 * second half on a file in a temporary folder that a fixture owns. Most clip tests write a file,
 * often cut or damage it, then open it with a new reader, whose Initialize has to succeed before
 * frames and metadata are asked for. Frames are filled with different bytes, so a picture returned
 * for the wrong number is noticed.
 */
#include "ArriMxf/ArriMxf.h"
#include "CameraRaw/ArriMxfClipReader.h"
#include "CameraRaw/ArriRawElementVisitor.h"
#include "CameraRaw/ArriRawMetaDataHelper.h"
#include "HSX/File.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/FailingReads.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"
#include "zelcore/Trace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

namespace ArriRawFilesTest {
namespace {

using namespace mxf_testing;
using namespace MSDK::Pro;
using ArriRaw::DataIO::ArriMxfClipReader;
using Helper = ArriRawMetaDataHelper;
using mxf_testing::Metadata;
namespace Sdk = ArriImageSdk;

/// What is traced while it lives, without the carriage returns.
struct Traces {
    // The sink refers to this object and replaces the one set before, so a Traces must stay where
    // it was made and two must not live at once.
    Traces() {
        zelcore::debug::SetTraceSink([this](const char*, int, std::string_view line) { text += line; });
        for (const char* category : {"Zarquin", "MXFUtils"}) zelcore::debug::SetTraceLevel(category, 8);
    }
    // Silences both categories before the sink goes, so nothing more is sent to an object that is
    // being destroyed.
    ~Traces() {
        for (const char* category : {"Zarquin", "MXFUtils"}) zelcore::debug::SetTraceLevel(category, 0);
        zelcore::debug::SetTraceSink({});
    }
    // Returns what has been traced since the last call and empties the text, so each check sees
    // only its own lines.
    std::string Take() {
        std::erase(text, '\r');
        return std::exchange(text, {});
    }
    std::string text;
};

// ---- The picture descriptor

constexpr KLV::Key kOwnKey("06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01.00");
constexpr KLV::Key kGenericKey("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.27.00");
constexpr UniversalLabel kOwnPattern("06.0e.2b.34.01.01.01.0d.0f.01.05.03.04.01.01.00");
constexpr UniversalLabel kGenericPattern("06.0e.2b.34.01.01.01.0e.0e.17.01.01.01.01.00.00");
constexpr UniversalLabel kSomeCoding("06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.01");
namespace ULs = MSDK::Pro::Metadata::Structural::StructuralMetadataULs;

// The source points into `bytes` and the packet reads from the source, so the members must be
// declared in this order and the object must not be copied or moved. The value is said to begin 20
// bytes after 0x1c0, leaving room for a key of 16 bytes and a length of 4. That is why dumps give
// the packet's address as 0x1c0.
struct PacketInMemory {
    PacketInMemory(const KLV::Key& key, Bytes value)
        : bytes(std::move(value)),
          source(bytes.data(), bytes.size(), 0x1c0 + 20),
          packet(key, 4, bytes.size(), source) {}
    Bytes bytes;
    DataIO::Memory::MemoryDataSource source;
    KLV::Packet packet;
};

/// With a Preface that lists `container`, and a primer with these tags.
Helper::MetadataPtr MakeMetadata(const std::map<uint16_t, UniversalLabel>& tags, const UniversalLabel& container) {
    auto primer = std::make_unique<Packs::PrimerPack>();
    for (const auto& [tag, label] : tags) primer->add(tag, label);
    const auto metadata = std::make_shared<MSDK::Pro::Metadata::PartitionMetadata>(
        std::make_shared<MSDK::Pro::Metadata::PartitionDictionary>(Definitions(), std::move(primer)));
    // The list of containers is written as a batch: one entry, 16 bytes each, then the label
    // itself.
    PacketInMemory preface(KLV::Key("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.2f.00"),
                           Item(0x3b0a, Number(1, 4) + Number(16, 4) + ToBytes(container)));
    metadata->load(preface.packet);
    return metadata;
}

// Feeds one set of items through the definition, the metadata set and the descriptor, once for
// each key and container.
TEST(ArriRawDescriptor, ASetUnderEitherKeyFillsEveryField) {
    Bytes items = Item(0x8000, Number(3, 4)) + Item(0x3001, Number(24000, 4) + Number(1001, 4)) +
                  Item(0x3002, Number(77, 8)) + Item(0x3004, ToBytes(kOP1a)) + Item(0x3201, ToBytes(kSomeCoding)) +
                  Item(0x320e, Number(16, 4) + Number(9, 4)) + Item(0x3307, Number(-4, 2)) + Item(0x3405, {2});
    // Each of these holds its own tag.
    for (const uint16_t tag : {0x3202, 0x3203, 0x3204, 0x3205, 0x3206, 0x3207, 0x3208, 0x3209, 0x320a, 0x320b, 0x3213,
                               0x3214, 0x3216, 0x3217, 0x3301})
        items = items + Item(tag, Number(tag, 4));

    // All cases store kSomeCoding as the picture coding. The first two containers determine the
    // coding themselves and override it, while the third leaves the stored one in place.
    const struct {
        KLV::Key key;
        UniversalLabel pattern;
        const char *container, *coding;
    } cases[] = {
        {kOwnKey, kOwnPattern, "06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01.00",
         "06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.01.00"},
        {kGenericKey, kGenericPattern, "06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22.02.00",
         "06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.02.00"},
        {kGenericKey, kGenericPattern, "06.0e.2b.34.04.01.01.0a.0d.01.03.01.02.10.60.01",
         "06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01.01.01"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.container);
        // The primer gives the dynamic tag 0x8000 the pattern label that belongs to this key.
        // Without it the Bayer pattern item could not be recognized.
        const auto metadata = MakeMetadata({{0x8000, test.pattern}}, UniversalLabel(test.container));
        const auto definition = Helper::buildArriRawMetaMetadataSet(metadata, test.key);
        EXPECT_EQ(definition->metaAttributes().size(), 25u);
        // Under its own key the new definition is added to the dictionary. Under the generic key
        // the dictionary does not return it, so callers have to keep and pass on the one they
        // built.
        EXPECT_EQ(metadata->partitionDictionary()->dictionary()->findSet(test.key) == definition, test.key == kOwnKey);

        PacketInMemory packet(test.key, items);
        const auto set = MakeArriRawMetadataSet(packet.packet, definition, metadata, test.key);
        const auto d = MakeArriRawPictureEssenceDescriptor(set, definition, metadata, test.key);
        // An absent field becomes -1, which differs from every expected value, so the comparison
        // fails instead of dereferencing null.
        const auto number = [](const auto* value) { return value ? int64_t{value->value()} : -1; };
        EXPECT_EQ((std::vector<int64_t>{
                      number(d->storedHeight()), number(d->storedWidth()), number(d->sampledHeight()),
                      number(d->sampledWidth()), number(d->sampledXOffset()), number(d->sampledYOffset()),
                      number(d->displayHeight()), number(d->displayWidth()), number(d->displayXOffset()),
                      number(d->displayYOffset()), number(d->imageStartOffset()), number(d->imageEndOffset()),
                      number(d->storedF2Offset()), number(d->displayF2Offset()), d->componentDepth().value(),
                      number(d->containerDuration()), d->bayerPattern().value(), d->paddingBits().value(),
                      d->scanningDirection().value()}),
                  (std::vector<int64_t>{0x3202, 0x3203, 0x3204, 0x3205, 0x3206, 0x3207, 0x3208, 0x3209, 0x320a, 0x320b,
                                        0x3213, 0x3214, 0x3216, 0x3217, 0x3301, 77, 3, -4, 2}));
        ASSERT_TRUE(d->sampleRate() && d->aspectRatio() && d->essenceContainer() && d->pictureEssenceCoding());
        EXPECT_TRUE(*d->sampleRate() == Types::Rational(24000, 1001) && *d->aspectRatio() == Types::Rational(16, 9));
        EXPECT_TRUE(*d->essenceContainer() == kOP1a);
        EXPECT_EQ(Utils::wstringToString(d->pictureEssenceCoding()->toString()), test.coding);
    }
    // An empty primer has no label for the pattern, so the definition has one attribute less.
    EXPECT_EQ(Helper::buildArriRawMetaMetadataSet(MakeMetadata({}, kOP1a), KLV::Key(kOP1a))->metaAttributes().size(),
              24u);
}

TEST(ArriRawDescriptor, OnlyTheExactNameWithItsTypeIsStored) {
    const auto target = std::make_shared<ArriRawPictureEssenceDescriptor>(kOwnKey, nullptr, Helper::MetadataPtr());
    Traces traces;
    // Calls the visitor directly, whereas `apply` goes through the helper that takes an element
    // and a UTF-16 name. The trace of each call shows how far the value got.
    const auto visit = [&](const char* name, const Types::BaseType& value) {
        ArriRawElementVisitor visitor(target, name);
        value.accept(visitor);
        return traces.Take();
    };
    const auto apply = [&]<class T>(const char16_t* name, const T& value) {
        Helper::applyElementByName(target, MSDK::Pro::Metadata::SimpleElement(std::make_unique<T>(value)), name);
        return traces.Take();
    };
    // An aspect ratio has to be a rational, so this integer is traced but not stored.
    EXPECT_EQ(visit("Aspect Ratio", Types::UInt32(4096)), "<Name Aspect Ratio/>\n<UInt32 4096/>\n");
    EXPECT_EQ(visit("Sampled Width", Types::UInt32(1)), "<Name Sampled Width/>\n<UInt32 1/>\n");
    EXPECT_EQ(visit("Stored Width", Types::Timestamp()), "");
    EXPECT_EQ(apply(u"Stored Width", Types::Int32(5)), "");
    EXPECT_EQ(apply(u"Essence Container", kOP1a),
              "\t\t<UniversalLabel 06.0e.2b.34.04.01.01.01.0d.01.02.01.01.01.09.00/>\n");
    // Three of the five calls above traced their value, yet none stored it. A trace is therefore
    // no proof that a field was set.
    EXPECT_EQ(target->size(), 0u);

    // Name and type both match here, and the negative number keeps its sign.
    EXPECT_EQ(apply(u"PaddingBits", Types::Int16(-2)), "\t\t<Int16 -2/>\n");
    EXPECT_EQ(target->paddingBits().value(), -2);
}

TEST(ArriRawDescriptor, SetsAreDumpedFromTheirBytesAndFromTheirElements) {
    // 0x8001 leads to a label that is no property, so the dump can show the label but no name for
    // it.
    const auto metadata = MakeMetadata(
        {{0x3203, ULs::storedWidth}, {0x3202, ULs::storedHeight}, {0x320d, ULs::videoLineMap}, {0x8001, kOP1a}}, kOP1a);
    const auto definition = Helper::buildArriRawMetaMetadataSet(metadata, kOwnKey);
    const Bytes sound = Item(0x3203, Number(4096, 4)) + Item(0x320d, Number(1, 4) + Number(4, 4) + Number(21, 4));
    // Adds one kind of damage after another to two sound items: a height of 300 bytes, a known tag
    // without a name, a tag missing from the primer, and finally a header that promises 9 bytes
    // where the packet ends. The first three are reported and passed over. The last one ends the
    // dump.
    PacketInMemory damaged(kOwnKey, sound + Item(0x3202, Bytes(300)) + Item(0x8001, {1}) + Item(0x9999, {1}) +
                                        Bytes{0x32, 0x03, 0x00, 0x09});
    Traces traces;
    // Builds the expected text of one item. `middle` holds what varies: label, name and any
    // message about a failed load.
    const auto element = [](int number, const char* tag, const std::string& middle, const char* value) {
        const std::string name = "LocalElement [" + std::to_string(number) + "]>\n";
        return "<" + name + "\t<Tag>\n\t\t" + tag + " \n\t</Tag>\n" + middle + "\t<Value>\n\t\t<" + value +
               "/>\n\t</Value>\n</" + name;
    };
    const auto label = [](const UniversalLabel& ul) {
        return "\t<UL>\n\t\t" + Utils::wstringToString(ul.toString()) + "\n\t</UL>\n";
    };
    const auto name = [](const std::string& text) { return "\t<Name>\n\t\t" + text + "\n\t</Name>\n"; };
    const auto caught = [](const std::string& what) {
        return "ArriRawMetaDataHelper caught " + what + " exception during loadBaseType().\n";
    };

    Helper::displayMetadataSet(metadata, damaged.packet);
    // The 300 bytes appear as 0x12c. The item count goes on after each failure, which shows that
    // the items behind a bad one are still reached.
    EXPECT_EQ(traces.Take(),
              "0x1c0 06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01.00\n\n -- Display MetadataSet -- \n"
              "<Name: ARRIRAW Picture Essence Descriptor/>\n" +
                  element(0, "32.03 : (0x04)", label(ULs::storedWidth) + name("Stored Width"), "UInt32 4096") +
                  element(1, "32.0d : (0x0c)", label(ULs::videoLineMap) + name("VideoLineMap"), "Int32 21") +
                  element(2, "32.02 : (0x12c)",
                          label(ULs::storedHeight) + name("Stored Height") + caught("InvalidLength"), "Unknown ") +
                  element(3, "80.01 : (0x01)", label(kOP1a) + name("<Unknown>"), "Unknown ") +
                  element(4, "99.99 : (0x01)", caught("NotFoundInPrimer"), "Unknown ") +
                  "ArriRawMetaDataHelper caught Invalid Length.\n");

    PacketInMemory whole(kOwnKey, sound);
    // The elements are dumped with the name before the label, the other way round than from bytes.
    // An array is only mentioned here, while the dump from bytes printed its value 21.
    Helper::displayMetadataElements(metadata, *MakeArriRawMetadataSet(whole.packet, definition, metadata, kOwnKey));
    EXPECT_EQ(traces.Take(), "<Metadata Element[0]>\n" + name("Stored Width") + label(ULs::storedWidth) +
                                 "\t<SimpleElement>\n\t\t<UInt32 4096/>\n\t</SimpleElement>\n</Metadata Element[0]>\n"
                                 "<Metadata Element[1]>\n" +
                                 name("VideoLineMap") + label(ULs::videoLineMap) +
                                 "\t<ArrayElement/>\n</Metadata Element[1]>\n");

    PacketInMemory noSet(KLV::Key(kOP1a), sound);
    // The sixth byte of this key is 13 instead of 53, which in KLV stands for another coding of
    // the item lengths. The helper declines such a set instead of misreading it.
    PacketInMemory otherFields(KLV::Key("06.0e.2b.34.02.13.01.01.0c.01.01.01.01.01.01.00"), sound);
    Helper::displayMetadataSet(metadata, noSet.packet);
    Helper::displayLocalSet(metadata, otherFields.packet);
    Helper::displayElement(MSDK::Pro::Metadata::SimpleElement(nullptr));
    EXPECT_EQ(traces.Take(), "<MetadataSet not in dictionary>\n"
                             "ArriRawMetaDataHelper is unable to load these kind of KLV local sets. Skipping value.\n"
                             "\t<SimpleElement>\n\t\t<NULL>\n\t</SimpleElement>\n");
}

// ---- The clip reader

class ArriRawClip : public testing::Test {
protected:
    // Two 12-bit codes take 3 bytes, so 64 x 32 pixels take 3072.
    static constexpr size_t kFrameSize = 64 * 32 * 3 / 2;

    // Fills the six frames with 0xf0 to 0xf5, so any byte of a picture tells which frame it
    // belongs to.
    ArriRawClip() {
        Sdk::SharedPtr<Sdk::Platform::IComputeDevice> cpu;
        Sdk::deviceManager().device(Sdk::Platform::Cpu::platformId(), 0, cpu);
        cpu->makeHostAllocator(Sdk::Platform::kUploadMemory, mAllocator);
        for (uint8_t frame = 0; frame < 6; ++frame) mFrames.emplace_back(kFrameSize, 0xf0 + frame);
    }

    // The constructor throws when the file does not exist, so the clip has to be written first.
    std::unique_ptr<ArriMxfClipReader> MakeReader() const {
        return std::make_unique<ArriMxfClipReader>(HSX::FromSystemPath(mPath));
    }
    /// Empty when it cannot be read.
    Bytes Read(ArriMxfClipReader& reader, uint64_t frame) const {
        // Returns the whole block, which for HDE clips is larger than the frame inside it.
        ArriMxfClipReader::BlockPtr block;
        if (!reader.ReadFrameBuffer(frame, mAllocator, block)) return {};
        return {block->data(), block->data() + block->size()};
    }
    Bytes LoadFile() const {
        std::ifstream file(mPath, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void StoreFile(const Bytes& bytes) const {
        // The stream is a temporary and closes at the end of the statement, so a reader made next
        // sees all the bytes.
        std::ofstream(mPath, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }
    // Finds where a frame's picture begins by searching for its fill byte repeated over a whole
    // frame. A frame that is not there gives the size of the file.
    size_t FindFrame(size_t frame) const {
        const Bytes file = LoadFile();
        return std::ranges::search(file, mFrames[frame]).begin() - file.begin();
    }

    test_support::TemporaryFolder mFolder;
    const std::string mPath = mFolder / "clip.mxf";
    std::vector<Bytes> mFrames;
    ArriMxfClipReader::AllocatorPtr mAllocator;
};

// Checks the packer against the same bytes that the unpacking kernels are tested with, so writer
// and decoder agree on one outside example.
TEST(ArriRawTestClip, PacksThePublishedExample) {
    const uint16_t codes[] = {0x123, 0x456, 0x789, 0xabc, 0xdef, 0x012, 0x345, 0x678};
    EXPECT_EQ(PackArriRaw12(codes), (Bytes{0xab, 0x23, 0x61, 0x45, 0x2d, 0x01, 0x89, 0xc7, 0x45, 0x83, 0x67, 0xef}));
}

TEST_F(ArriRawClip, FramesAndTheirValuesAreThoseWritten) {
    // Varies where the index lies, whether there is one, how frames are spread over partitions and
    // what duration is claimed. All layouts must give the same six frames.
    const std::pair<const char*, ClipOptions> layouts[] = {
        {"index in the footer", {}},
        {"partitions", {.systemItem = true, .file = {.kagSize = 512}, .editUnitsPerPartition = 2}},
        {"one size", {.index = IndexPlace::header}},
        {"no index", {.index = IndexPlace::none, .editUnitsPerPartition = 4}},
        {"no duration", {.duration = -1}},
        {"too long a duration", {.duration = 9}},
    };
    for (const auto container : {ArriRawContainer::smpte, ArriRawContainer::older})
        for (auto [what, clip] : layouts) {
            SCOPED_TRACE(what + std::to_string(static_cast<int>(container)));
            clip.editRate = {24, 1};
            WriteArriRaw(mPath, mFrames,
                         {.container = container,
                          .shots = {{1280, 3200, -2.5f}, {400, 7000, 1}},
                          .imageStartOffset = 76,
                          .imageEndOffset = 4,
                          .sound = {{.channels = 2}},
                          .clip = clip});
            const auto reader = MakeReader();
            ASSERT_TRUE(reader->Initialize());
            // Starts with the last frame and jumps about, so frames have to be found without
            // reading the ones before them.
            for (const size_t frame : {5, 0, 3, 1, 2, 4}) EXPECT_EQ(Read(*reader, frame), mFrames[frame]) << frame;
            // The end follows from the frames that exist, even where the clip claims nine or gives
            // no duration.
            EXPECT_EQ(Read(*reader, 6), Bytes());

            Sdk::Transform::SamplePtr sample;
            ASSERT_TRUE(reader->ReadSample(4, mAllocator, sample));
            EXPECT_EQ(sample->block->data()[0], 0xf4);
            EXPECT_TRUE(sample->duration == Sdk::Types::Rational(1, 24));
            EXPECT_EQ(reader->GetSampleDurationDenominator(), 24);
            // Frame 4 belongs to the second shot. The newer container has metadata for each frame
            // and gives 400, while the older one gives the first shot's 1280 for it.
            EXPECT_EQ(sample->metadata->get<uint32_t>("exposureIndex"),
                      container == ArriRawContainer::older ? 1280u : 400u);

            ASSERT_TRUE(reader->LoadDefaultDevelopmentSettings());
            const Zarquin::ArriRawSourceSettings found = reader->GetDevelopmentSettings();
            // The defaults come from the first shot: exposure index 1280, tint -2.5 and 3200
            // kelvin.
            const Zarquin::ArriRawSourceSettings expected{11, 2, 0, 1280, -2.5, 3200, 160, 3200, 0, {}};
            // Compares the whole structure at once, so a difference in any field is noticed.
            EXPECT_EQ(std::memcmp(&found, &expected, sizeof found), 0);
        }
}

TEST_F(ArriRawClip, ThePictureIsDescribedInTheImageLibrarysTerms) {
    ArriRawOptions options{
        .packing = ArriRawPacking::reversed12, .display = {3, 1, 48, 30}, .squeeze = 2, .layout = "BGGR", .flop = true};
    // Reads `options` at the time of the call, so the changes made between calls take effect. The
    // metadata stay valid after the reader is gone. A clip that cannot be opened gives null.
    const auto describe = [&] {
        WriteArriRaw(mPath, mFrames, options);
        const auto reader = MakeReader();
        return reader->Initialize() ? reader->GetClipMetadata() : nullptr;
    };
    for (const auto container : {ArriRawContainer::older, ArriRawContainer::smpte}) {
        options.container = container;
        const auto clip = describe();
        ASSERT_TRUE(clip);
        const std::pair<const char*, uint32_t> numbers[] = {
            {"storedWidth", 64},   {"storedHeight", 32}, {"sampledWidth", 64},  {"displayXOffset", 3},
            {"displayYOffset", 1}, {"displayWidth", 48}, {"displayHeight", 30}, {"colorTemperature", 5600}};
        for (const auto& [name, number] : numbers) EXPECT_EQ(clip->get<uint32_t>(name), number) << name;
        // The ratio is that of the displayed part after the squeeze is undone: 48 * 2 / 30 = 16/5.
        EXPECT_TRUE(clip->get<Sdk::Types::Rational>("aspectRatio") == Sdk::Types::Rational(16, 5));
        EXPECT_EQ(clip->get<std::string>("colorFilterArrayLayout"), "BGGR");
        EXPECT_EQ(clip->get<std::string>("pictureEssenceCoding"), "ARRIRAW Uncompressed Picture Coding 12bit Reverse");
        EXPECT_EQ(clip->subElement("colorSpace")->get<std::string>("transferCurve"), "LogC3");
        // The values checked below are expected from the newer container only.
        if (container == ArriRawContainer::older) continue;
        EXPECT_EQ(clip->get<uint32_t>("flip"), 0u);
        EXPECT_EQ(clip->get<uint32_t>("flop"), 1u);
        EXPECT_EQ(clip->get<Bytes>("unitCalibrationData"), (Bytes{0xca, 0x11}));
        EXPECT_EQ(clip->subElement("textureGen1")->get<std::string>("noiseReductionMode"), "anr1");
        EXPECT_EQ(clip->subElement("textureGen1")->get<float>("imageDetail"), 0.25f);
    }
    // The loop ended with the newer container, and that choice still holds here. The third
    // generation keeps its texture data in textureGen2.
    options.generation = 3;
    // A layout that is not recognized leaves the property out, and the clip can still be
    // described.
    options.layout = "an unknown one";
    EXPECT_EQ(describe()->subElement("textureGen2")->get<Bytes>("textureData"), (Bytes{0x7e, 0x87}));
    EXPECT_FALSE(describe()->property("colorFilterArrayLayout"));
}

TEST_F(ArriRawClip, ThePrimariesChooseTheDefaultColorSpace) {
    // The last label is none of the three named ones. It falls back to color space 2 but keeps its
    // own white point.
    const struct {
        UniversalLabel primaries;
        uint32_t colorSpace;
        const char* whitePoint;
    } cases[] = {{arri::kAWG3, 2, "D65"},
                 {arri::kAWG4, 8, "D65"},
                 {arri::kRec709, 0, "D65"},
                 {UniversalLabel("06.0e.2b.34.04.01.01.0d.04.01.01.01.03.09.00.00"), 2, "D60"}};
    for (const auto& test : cases) {
        WriteArriRaw(mPath, mFrames, {.primaries = test.primaries});
        const auto reader = MakeReader();
        ASSERT_TRUE(reader->Initialize() && reader->LoadDefaultDevelopmentSettings());
        // The plus turns the value into an int so that a failure prints a number and not a
        // character.
        EXPECT_EQ(+reader->GetDevelopmentSettings().mColorSpace, test.colorSpace);
        EXPECT_EQ(reader->GetDevelopmentSettings().mRec709Only, test.colorSpace == 0);
        EXPECT_EQ(reader->GetClipMetadata()->subElement("colorSpace")->get<std::string>("whitePoint"), test.whitePoint);
    }
}

TEST_F(ArriRawClip, MissingMetadataCostNoFrame) {
    // Removes the texture set and writes no shots, which leaves the reader unable to describe the
    // clip.
    WriteArriRaw(mPath, mFrames,
                 {.shots = {}, .adjustSubDescriptors = [](Metadata& all, Set&, Set& texture) { all.Remove(texture); }});
    const auto reader = MakeReader();
    ASSERT_TRUE(reader->Initialize());
    EXPECT_FALSE(reader->GetClipMetadata());
    EXPECT_FALSE(reader->LoadDefaultDevelopmentSettings());
    // Frames are found without the description, so an undescribed clip can still be read. Only the
    // metadata, the default settings and the sample duration are missing.
    EXPECT_EQ(Read(*reader, 2), mFrames[2]);
    EXPECT_EQ(reader->GetSampleDurationNumerator(), 0);
}

// Sizes are rounded up to multiples of 2,097,152 bytes: 3,000,000 and 4,000,000 both need two
// steps, and 4,200,000 needs three. Frames of similar size therefore get blocks of equal size, and
// a block's size does not tell how long the coded frame is.
TEST_F(ArriRawClip, BlocksOfHdeFramesGrowInSteps) {
    WriteArriRaw(mPath, {Bytes(3'000'000), Bytes(4'000'000), Bytes(4'200'000)},
                 {.container = ArriRawContainer::smpteHde});
    const auto reader = MakeReader();
    ASSERT_TRUE(reader->Initialize());
    EXPECT_EQ(Read(*reader, 0).size(), 4'194'304u);
    EXPECT_EQ(Read(*reader, 1).size(), 4'194'304u);
    EXPECT_EQ(Read(*reader, 2).size(), 6'291'456u);
}

TEST_F(ArriRawClip, ACutClipKeepsItsWholeFrames) {
    // The cut removes an index that follows the frames, whereas one in the header survives and
    // still lists all six. Neither may mislead the reader.
    for (const IndexPlace index : {IndexPlace::following, IndexPlace::header}) {
        WriteArriRaw(mPath, mFrames, {.clip = {.index = index, .editUnitsPerPartition = 2}});
        const size_t firstFrame = FindFrame(0);
        // Ends the file one byte before frame 3 does. The frame counts as missing because a
        // partial picture is never returned.
        std::filesystem::resize_file(mPath, FindFrame(3) + kFrameSize - 1);
        auto reader = MakeReader();
        ASSERT_TRUE(reader->Initialize());
        EXPECT_EQ(Read(*reader, 2), mFrames[2]);
        EXPECT_EQ(Read(*reader, 3), Bytes());

        // Leaves ten bytes of the first frame. With no whole frame left the clip is refused, the
        // error is traced once and the file handle is given back.
        std::filesystem::resize_file(mPath, firstFrame + 10);
        Traces traces;
        reader = MakeReader();
        EXPECT_FALSE(reader->Initialize());
        EXPECT_FALSE(reader->GetFileHandle());
        EXPECT_EQ(traces.Take(), "Error code -15 while opening mxf file " + mPath + "\n");
    }
}

TEST_F(ArriRawClip, AFrameThatLostItsKeyDoesNotGetTheNextOnesPicture) {
    // Distances back from the picture's first byte: past a length of 9 bytes and the last four
    // bytes of the key to its item type, or past the length and all 16 bytes to the start of the
    // key.
    constexpr size_t kFromItemTypeToValue = 4 + 9, kFromKeyToValue = 16 + 9;
    const std::vector<SoundTrack> silent, loud{{.channels = 2}, {.channels = 1}};
    // Sound, shots and an index each put other packets or other hints between the frames, so every
    // combination is tried with the first, a middle and the last frame.
    for (const IndexPlace index : {IndexPlace::following, IndexPlace::none})
        for (const auto& sound : {silent, loud})
            for (const auto& shots : {std::vector<ArriRawShot>(), {ArriRawShot()}})
                for (const size_t lost : {0, 2, 5})
                    for (const size_t damage : {kFromItemTypeToValue, kFromKeyToValue}) {
                        if (lost == 0 && damage == kFromKeyToValue) continue; // no partition begins so
                        SCOPED_TRACE(testing::Message()
                                     << (index == IndexPlace::none ? "no index, " : "") << sound.size() << " sounds, "
                                     << shots.size() << " shots, frame " << lost << ", byte " << damage);
                        WriteArriRaw(mPath, mFrames, {.shots = shots, .sound = sound, .clip = {.index = index}});
                        Bytes file = LoadFile();
                        // With this byte changed the packet no longer counts as a picture. A
                        // reader that simply counted pictures would then give each later frame the
                        // number before its own.
                        file[FindFrame(lost) - damage] = 0x18;
                        StoreFile(file);
                        const auto reader = MakeReader();
                        ASSERT_TRUE(reader->Initialize());
                        // Only the damaged frame comes back empty. All the others keep their
                        // numbers, including those behind it.
                        for (size_t frame = 0; frame < mFrames.size(); ++frame)
                            EXPECT_EQ(Read(*reader, frame), frame == lost ? Bytes() : mFrames[frame]) << frame;
                    }
}

TEST_F(ArriRawClip, AClosedFileIsOpenedByTheNextReadAndReadAnewWhenItIsAnother) {
    WriteArriRaw(mPath, mFrames);
    const auto reader = MakeReader();
    ASSERT_TRUE(reader->Initialize());
    reader->CloseFile();
    // Closing must really release the file, so that others can move or replace it.
    EXPECT_EQ(test_support::CountOpenHandles(mPath), 0u);
    EXPECT_EQ(Read(*reader, 2), mFrames[2]);

    reader->CloseFile();
    // The new clip is reversed and one frame shorter, so frame 2 is now filled with 0xf3 instead
    // of 0xf2 and frame 5 no longer exists. Offsets kept from the old file would be noticed.
    std::vector<Bytes> others = mFrames;
    std::ranges::reverse(others);
    others.pop_back();
    // Written beside the clip and then renamed over it, so the path leads to a different file and
    // not to the old one with new contents.
    WriteArriRaw(mFolder / "other.mxf", others, {.shots = {{.exposureIndex = 200}}});
    std::filesystem::rename(mFolder / "other.mxf", mPath);
    {
        // Makes the first attempt to read the new file fail. HaveBegun proves that the failure was
        // met and that the empty result has no other cause.
        const test_support::FailingReads failing(2);
        EXPECT_EQ(Read(*reader, 2), Bytes());
        EXPECT_TRUE(failing.HaveBegun());
    }
    // The failed attempt must not be remembered: the next read starts again and finds the new
    // file.
    EXPECT_EQ(Read(*reader, 2), others[2]);
    EXPECT_EQ(Read(*reader, 5), Bytes());
    // The settings have been replaced as well, without a call to load the defaults.
    EXPECT_EQ(reader->GetDevelopmentSettings().mExposureIndex, 200u);
}

TEST_F(ArriRawClip, OtherFilesAreTurnedAwayAfterOneSmallRead) {
    // The company name alone does not make a clip ARRIRAW.
    WriteOP1a(mPath, {Bytes(100'000)}, {}, {.company = u"ARRI"});
    const auto reader = MakeReader();
    EXPECT_FALSE(reader->Open());
    EXPECT_FALSE(reader->GetFileHandle());

    // Stands between the library and the reader's callback and adds up the bytes asked for,
    // whether or not they are delivered.
    struct Counter {
        ArriMxfClipReader* reader;
        uint64_t bytes = 0;
    } counter{reader.get()};
    const auto read = [](const arrimxf_buffer_t* buffer, uint64_t at, const arrimxf_position_t* position,
                         uint64_t count, void* user) {
        static_cast<Counter*>(user)->bytes += count;
        return ArriMxfClipReader::ArriRawReadCallback(buffer, at, position, count, static_cast<Counter*>(user)->reader);
    };
    const arrimxf_callbacks_t callbacks{read, {}, &counter, nullptr};
    // Starts at -1 so that the 0 expected below must have been written by the library.
    int32_t result = -1;
    arrimxf_close(arrimxf_open(&callbacks, 0, &result));
    EXPECT_EQ(result, 0);
    // The frame is 100,000 bytes long, so this limit shows that the file is judged without reading
    // its picture.
    EXPECT_LE(counter.bytes, 1024u);

    Bytes last(20);
    const arrimxf_buffer_t buffer{last.size(), last.data()};
    // Places the read 16 bytes before the end of the file. Of the 18 bytes asked for only 16
    // exist, and they go to positions 2 to 17 of the buffer, so position 17 holds the file's last
    // byte.
    const arrimxf_position_t fromEnd{-16, 1};
    EXPECT_EQ(ArriMxfClipReader::ArriRawReadCallback(&buffer, 2, &fromEnd, 18, reader.get()), 16);
    EXPECT_EQ(last[17], LoadFile().back());
    EXPECT_THROW(ArriMxfClipReader(u"/no/such/file"), std::runtime_error);
}

// Any outcome is accepted for a damaged file, including a refusal, as long as nothing crashes and
// no block exceeds the file.
TEST_F(ArriRawClip, DamageAnywhereCrashesNothing) {
    const test_support::HostedImporter importer;
    // The fixed seed makes every run damage the same bytes, so a crash can be repeated.
    std::mt19937 random(1);
    for (const auto container : {ArriRawContainer::smpte, ArriRawContainer::older}) {
        // Frames of 8 x 4 pixels take only 48 bytes, so most hits fall on the file's structure and
        // not on pixels.
        WriteArriRaw(mPath, {Bytes(48), Bytes(48), Bytes(48)}, {.container = container, .width = 8, .height = 4});
        const Bytes sound = LoadFile();
        int opened = 0;
        for (int round = 0; round < 300; ++round) {
            Bytes file = sound;
            // About half of the hits write 0xff, which turns lengths and counts into very large or
            // negative numbers more often than random bytes would.
            for (int hit = 0; hit < 6; ++hit) file[random() % file.size()] = random() % 2 ? random() : 0xff;
            const std::string path = mFolder / (std::to_string(random()) + ".mxf"); // the importer caches by path
            StoreFile(file);
            const auto reader = MakeReader();
            if (!reader->Initialize()) continue;
            ++opened;
            reader->LoadDefaultDevelopmentSettings();
            // Also asks for frame 3, one past the end. The size limit shows that a damaged length
            // is not trusted when memory is allocated.
            for (uint64_t frame = 0; frame < 4; ++frame) EXPECT_LE(Read(*reader, frame).size(), file.size());
            std::filesystem::rename(mPath, path);
            test_support::HostedClip clip(importer, path);
            if (clip.Open() == 0) clip.Describe();
        }
        // Guards the test itself: if nearly all files were refused at once, the code behind
        // Initialize would hardly be exercised.
        EXPECT_GT(opened, 100);
    }
}

TEST_F(ArriRawClip, TheHostLearnsOfPicturesAndSound) {
    const test_support::HostedImporter importer;
    int number = 0;
    for (const auto container : {ArriRawContainer::smpte, ArriRawContainer::older})
        for (const IndexPlace index : {IndexPlace::following, IndexPlace::header, IndexPlace::none})
            for (const bool isCut : {false, true}) {
                SCOPED_TRACE(++number);
                WriteArriRaw(mPath, mFrames,
                             {.container = container, .sound = {{.channels = 2}}, .clip = {.index = index}});
                // Ends the file 100 bytes into frame 4, which leaves frames 0 to 3 whole.
                if (isCut) std::filesystem::resize_file(mPath, FindFrame(4) + 100);
                // Each round gets a name of its own, because the importer would otherwise answer
                // from what it remembers of an earlier clip.
                const std::string path = mFolder / (std::to_string(number) + ".mxf");
                std::filesystem::rename(mPath, path);

                const test_support::DescribedClip clip(importer, path);
                EXPECT_TRUE(clip.information->isArriRaw);
                EXPECT_EQ(+clip.information->videoDuration, isCut ? 4 : 6);
                const host::FrameFormat format = clip.GetOwnFormat();
                EXPECT_TRUE(format.width == 64 && format.height == 32);
                // The sound of these clips is read in sequence.
                const std::vector<float> sound = clip.ReadSound(0, 7'001);
                // Sample n of the first channel holds n / 32768, and its 7001 samples come first.
                EXPECT_EQ(sound[7'000], 7'000 / 32768.f);
                // The last value belongs to the second channel, which is 1000 higher than the
                // first: 7000 + 1000 = 8000.
                EXPECT_EQ(sound.back(), 8'000 / 32768.f);
            }
}

} // namespace
} // namespace ArriRawFilesTest
