/*
 * Checks the dictionary of MXF definitions in three ways: the names and types of picture elements,
 * the loading of damaged files, and the layering of one dictionary over another. The first and the
 * last use the shared definitions of the test library, while the damage test loads altered copies
 * of the dictionary file into an empty dictionary. Sets and elements are looked up by key, and the
 * tests compare the very objects returned.
 */
#include "mxf/Dictionary.h"

#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "mxf/testing/MxfFile.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace DictionaryTest {
using namespace MSDK::Pro;
using namespace MSDK::Pro::MetaMetadata;
namespace Keys = Metadata::Structural::StructuralMetadataKeys;

namespace {

std::string DictionaryFile() { return test_support::BuildFolder() + "/dictionaries/mxf_file.bin"; }

// Widens the path byte by byte, which gives the right name for ASCII paths only.
void Load(const std::string& path, Dictionary& dictionary) {
    Loading::BinaryLoader().load(std::u16string(path.begin(), path.end()), dictionary);
}

} // namespace

// Camera descriptors are filled by these names: a value whose element is called otherwise is lost without a trace.
TEST(Dictionary, KnowsTheElementsOfPicturesByTheirNames) {
    struct Case {
        const char16_t* name;
        int type;
    };
    // Names are compared exactly, spaces included: "Stored Height" has one and "DisplayHeight" has
    // none.
    constexpr Case kElements[] = {
        {u"PaddingBits", Types::Int16::kType},
        {u"SampledXOffset", Types::Int32::kType},
        {u"SampledYOffset", Types::Int32::kType},
        {u"DisplayXOffset", Types::Int32::kType},
        {u"DisplayYOffset", Types::Int32::kType},
        {u"DisplayF2Offset", Types::Int32::kType},
        {u"StoredF2Offset", Types::Int32::kType},
        {u"Sampled Height", Types::UInt32::kType},
        {u"SampledWidth", Types::UInt32::kType},
        {u"DisplayHeight", Types::UInt32::kType},
        {u"DisplayWidth", Types::UInt32::kType},
        {u"Stored Height", Types::UInt32::kType},
        {u"Stored Width", Types::UInt32::kType},
        {u"Component Depth", Types::UInt32::kType},
        {u"Image Start Offset", Types::UInt32::kType},
        {u"Image End Offset", Types::UInt32::kType},
        {u"Linked Track ID", Types::UInt32::kType},
        {u"Aspect Ratio", Types::Rational::kType},
        {u"SampleRate", Types::Rational::kType},
        {u"Container Duration", Types::Length::kType},
        {u"ScanningDirection", Types::Orientation::kType},
        {u"Picture Essence Coding", Types::UniversalLabel::kType},
        {u"Essence Container", Types::UniversalLabel::kType},
    };
    // Both descriptors fill one map, so a name may come from either. A name that neither has is
    // added by operator[] with type 0 and compared like the others.
    std::map<std::u16string, int> found;
    for (const KLV::Key& key : {Keys::cdciEssenceDescriptor, Keys::rgbaEssenceDescriptor})
        for (const auto& attribute : mxf_testing::Definitions()->findSet(key)->metaAttributes())
            found[attribute->element().property("name")] = attribute->element().dataType();
    for (const Case& element : kElements)
        EXPECT_EQ(found[element.name], element.type) << Utils::wstringToString(element.name);
}

TEST(Dictionary, RefusesDamagedFilesAndStaysAsItWas) {
    std::ifstream file(DictionaryFile(), std::ios::binary);
    const std::string whole(std::istreambuf_iterator<char>(file), {});
    std::string changed = whole;
    // One flipped bit leaves the length as it was, so this damage can be noticed by the content
    // alone.
    changed[whole.size() / 2] ^= 1;

    const test_support::TemporaryFolder folder;
    Dictionary dictionary;
    // Nothing at all, a mere beginning, one byte too few and one wrong bit. The same dictionary is
    // used throughout, so leftovers of one failed load would add up.
    for (const std::string& content :
         {std::string(), whole.substr(0, 11), whole.substr(0, whole.size() - 1), changed}) {
        // The temporary stream is closed at the end of this statement, so the content is on disk
        // before Load opens the file.
        std::ofstream(folder / "damaged.bin", std::ios::binary) << content;
        EXPECT_THROW(Load(folder / "damaged.bin", dictionary), Exceptions::InvalidFormat) << content.size();
    }
    // A file that cannot be opened is told apart from one with bad content by the type of the
    // exception.
    EXPECT_THROW(Load(folder / "missing.bin", dictionary), Exceptions::IOError);
    // A load that failed halfway must not leave the sets it had already read.
    EXPECT_FALSE(dictionary.findSet(Keys::preface));
}

TEST(Dictionary, KeepsTheDefinitionsOfOneFileFromTheOthers) {
    constexpr KLV::Key kCameraSet("06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01.00");
    constexpr Types::UniversalLabel kBayerPattern("06.0e.2b.34.01.01.01.0d.0f.01.05.03.04.01.01.00");
    const auto shared = mxf_testing::Definitions();
    // Lookups that find nothing in own go on to shared, while additions stay in own.
    Dictionary own(shared);

    const auto element = std::make_shared<MetaSimpleElement>(kBayerPattern, Types::UInt32::kType);
    const auto attribute = std::make_shared<MetaAttribute>(element, 0, nullptr, std::nullopt);
    const auto set = std::make_shared<MetaMetadataSet>(kCameraSet);
    set->addMetaAttribute(attribute);
    // Even the same attribute object is refused the second time, since its label is already taken
    // in the set.
    EXPECT_THROW(set->addMetaAttribute(attribute), Exceptions::UniversalLabelCollision);
    own.addSet(set);
    own.addElement(element);

    EXPECT_EQ(own.findSet(kCameraSet), set);
    EXPECT_EQ(own.findElement(kBayerPattern), element);
    EXPECT_FALSE(shared->findSet(kCameraSet));
    EXPECT_FALSE(shared->findElement(kBayerPattern));
    // The same object, not an equal one: own hands out the definition of the dictionary below it.
    EXPECT_EQ(own.findSet(Keys::preface), shared->findSet(Keys::preface));
    // The element was made without properties, and asking for one throws instead of giving an
    // empty name.
    EXPECT_THROW(element->property("name"), Exceptions::NotFound);
}
} // namespace DictionaryTest
