// Grading documents as data: parameters, presets, texts, and what they hand to an engine.

#include "DocumentTesting.h"

#include "grading/GxBuiltInLUTs.h"
#include "grading/GxCameraLook.h"
#include "grading/GxEngineSetup.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"
#include "shaders/GxShaderManager.h"
#include "shaders/GxSimpleCompDataProvider.h"
#include "support/Python.h"
#include "support/TestClips.h"

#include <cstring>

namespace DocumentTest {
namespace {

using namespace document_testing;
using lut_testing::CGx3DLUT;

// Two tests raise the cache limit of the LUTs; setting it back to 0 after each test keeps one
// test's tables from answering for another's files.
class Documents : public Files {
protected:
    void TearDown() override { CGx3DLUT::SetCacheLimit(0); }
};

// A match at the very start gives position 0, so the comparison has to include it.
bool Holds(const CGxString& text, std::string_view part) { return text.nFind(part) >= 0; }

/// What the getter of its kind answers, as `Set` takes it.
std::string Get(const CGrading& document, uint32_t index) {
    CGxString text;
    double v[3];
    CGxAnimation curve;
    switch (CGrading::nGetParameterKind(index)) {
    case kSwitch:
        text.SetBool(document.bGetBoolParameter(index));
        break;
    case kNumber:
        text.Format("%g", document.dGetParameter(index));
        break;
    case kText:
        text = document.sGetStringParameter(index);
        break;
    case kWheel:
    case kTintGains:
    case kHLS:
        // The three numbers land side by side in `v`, as SetDoubleTriple expects them.
        document.GetVectorParameter(index, v, v + 1, v + 2);
        text.SetDoubleTriple(v);
        break;
    // The kinds left over are the curves. Format puts a prefix that ends in a colon before the
    // keys, and it is cut off so that "0@0;1@1" remains.
    default:
        document.nGetCurveParameter(index, curve);
        curve.Format(text);
        text.CutLeft(text.nFindChar(':') + 1);
    }
    return text.pcGetText();
}

/// Between the preset's two conversions: shader names, each with its opacity unless that is 1.
std::string PresetOf(const Grading& key) {
    // Only the layers between the two conversions are listed. Names are cut to eight characters,
    // so "ASC-Combined" reads "ASC-Comb" and "__GroupEnd" reads "__GroupE"; an opacity of 0.5 adds
    // "@50". Without a closing conversion the answer is "none", even if some layers were
    // collected.
    std::string layers;
    bool inside = false;
    for (const Layer* layer : key.GetLayers()) {
        const Layer::CShaderData& data = layer->GetData();
        if (data.sCustomName == "Gamma 2.4 to linear") return layers;
        if (inside) layers += data.sShaderName.sMid(0, 8).pcGetText();
        if (inside) layers += data.fOpacity == 1 ? " " : "@" + std::to_string(std::lround(data.fOpacity * 100)) + " ";
        // This comes after the layer was listed, so the opening conversion itself stays out of the
        // result.
        inside |= data.sCustomName == "Linear to Gamma 2.4";
    }
    return "none";
}

TEST_F(Documents, EveryParameterHasAPlaceOfItsOwnInEveryKeyAndInTheText) {
    Settings settings;
    for (uint32_t index = 0; index < kHasExtraLayers; ++index) {
        const std::string n = std::to_string(index);
        const EKind kind = CGrading::nGetParameterKind(index);
        const bool isVisibility = CGrading::sGetParameterName(index) == "__Visible";
        // The chain relies on the order of EKind: once switches, numbers and texts are sorted out,
        // the kinds up to kHLS are vectors and those above are curves.
        settings.emplace_back(index, kind == kSwitch   ? (isVisibility ? "0" : "1")
                                     : kind == kNumber ? n + ".5"
                                     : kind == kText   ? Cube(n + ".cube")
                                     : kind <= kHLS    ? n + ",0.25,-2"
                                                       : "0@0;0.25@0.1;" + n + "@0.5;1@1");
    }
    CGrading document;
    // The second key exists before the values are set, so each edit has to reach both keys.
    AddKey(document, 10);
    Set(document, settings);

    const auto loaded = Read(document.GetSaveText());
    // With its first key deleted, this copy can answer only from the key at 10, which proves that
    // the values were written there too. The key is removed behind the document's back, hence the
    // NotifyChanged.
    CGrading later(document);
    later.GetAnimation().DeleteKey(0);
    later.NotifyChanged();
    ASSERT_TRUE(loaded);
    // Saving and reading keep the GUID, while the edited copy must have another one.
    EXPECT_EQ(loaded->GetGuid().GetValue(), document.GetGuid().GetValue());
    EXPECT_NE(later.GetGuid().GetValue(), document.GetGuid().GetValue());
    for (const CGrading* each : {&document, loaded.get(), &later})
        for (const auto& [index, value] : settings) EXPECT_EQ(Get(*each, index), value) << index;
}

TEST_F(Documents, UnsetParametersAndOtherNumbersAnswerTheirDefaults) {
    const Settings answers = {
        {kSaturation, "0"},    {kKeyByHue, "0"},       {kHighlightTint, "1,1,1"},           {kWheelsShadows, "0,0,0"},
        {kPreset, ""},         {kRedCurve, "0@0;1@1"}, {kHueSatCurve, "1@-2;1@-1;1@2;1@3"}, {kCount, "0"},
        {kHasExtraLayers, "0"}};
    CGrading document;
    // These two can be asked for but not set: writing them must neither change an answer nor
    // create a layer.
    Set(document, {{kCount, "5"}, {kHasExtraLayers, "1"}});
    for (const auto& [index, value] : answers) EXPECT_EQ(Get(document, index), value) << index;
    EXPECT_EQ(KeyOf(document).nGetLayerCount(), 0u);

    // The three-key curve is not kept, and the getter goes on answering the default with its keys
    // from -2 to 3. The other values are neutral ones, which bIsNeutral confirms below.
    Set(document, {{kHueSatCurve, "0@0;1@0.5;0@1"}, {kSaturation, "100"}, {kDiffWhite, "400"}, {kKeyRange, "1,1,1"}});
    EXPECT_EQ(Get(document, kHueSatCurve), "1@-2;1@-1;1@2;1@3");
    // Two texts are joined here, not added: "50" for the midpoint and "1" for the visible look.
    EXPECT_EQ(Get(document, kMidpoint) + Get(document, kLookVisible), "501");
    Set(document, {{kHueSatCurve, "0@0;0@1"}});
    EXPECT_TRUE(document.bIsNeutral(CGrading::kAllKeys));

    // Consecutive pointers collect the five limits in one array, so a single comparison checks
    // their values and their order.
    double limits[5];
    CGrading::GetParameterLimits(kKeyBlur, limits, limits + 1, limits + 2, limits + 3, limits + 4);
    EXPECT_EQ(std::vector(limits, limits + 5), std::vector<double>({0, 0, 0, 30, 1000}));
}

// The colour parameters live in a group of 27 layers, and the correction behind them has index 27.
// The group counts only if it is complete.
TEST_F(Documents, AnIncompleteColourGroupGoesAtTheFirstEditAndNotBefore) {
    const auto document = Document({{kExposure, "2"}});
    AddCorrection(*document, 0, 0.5);
    KeyOf(*document).RemoveLayer(23); // the vignette
    document->NotifyChanged();
    // With 26 of its 27 layers left, the group no longer answers for the exposure. Asking does not
    // clean up: those 26 and the correction still make 27 layers.
    EXPECT_EQ(document->dGetParameter(kExposure), 0);
    EXPECT_EQ(KeyOf(*document).nGetLayerCount(), 27u);

    // The first edit drops the remains and puts in a whole group, so 27 layers and the correction
    // make 28. The old exposure does not come back: "011" is exposure 0, vignette 1 and the extra
    // layer still there.
    document->SetParameter(kVignette, 1);
    EXPECT_EQ(KeyOf(*document).nGetLayerCount(), 28u);
    EXPECT_EQ(Get(*document, kExposure) + Get(*document, kVignette) + Get(*document, kHasExtraLayers), "011");
}

TEST_F(Documents, UndoTakesEveryKindOfEditBack) {
    const auto document = Document({{kExposure, "1"}});
    AddCorrection(*document, 0, 0.5);
    const CGxString before = document->GetDocumentText();
    // Taken before the edits, together with the text and the undo size that the later states are
    // compared with.
    const Snapshot snapshot = SnapshotOf(document->GetAnimation());
    const uint32_t size = document->GetAnimation().nGetUndoSize();
    Set(*document,
        {{kExposure, "2"}, {kMidpoint, "10"}, {kCustomOn, "0"}, {kPreset, Cube("a.cube", lut_testing::Bent, 17)}});
    EXPECT_NE(document->GetDocumentText(), before);
    // The table has 17 points on each axis, thus 4913 entries, and the undo size must grow by more
    // than that number.
    EXPECT_GT(document->GetAnimation().nGetUndoSize(), size + 17 * 17 * 17) << "a snapshot would keep the table";

    // Undo data goes straight into the animation, so the document has to be told before it is
    // asked again.
    document->GetAnimation().poSetUndoData(snapshot.poGet());
    document->NotifyChanged();
    EXPECT_EQ(document->GetDocumentText(), before);
    // Layer 27 is the correction, which kCustomOn had switched off; its active state has to return
    // along with the values.
    EXPECT_TRUE(KeyOf(*document).poGetLayer(27)->GetData().bActive);

    // The same snapshot is put back in each round, so restoring must not use it up. The HDR state
    // has to come back with it as well.
    for (int again = 0; again < 2; ++again) {
        document->SetHDR(true);
        EXPECT_TRUE(document->bIsHDR() && document->GetDocumentText() != before);
        document->GetAnimation().poSetUndoData(snapshot.poGet());
        document->NotifyChanged();
        EXPECT_TRUE(!document->bIsHDR() && document->GetDocumentText() == before);
    }
}

// The switch kCustomOn decides whether extra layers are active. A layer that comes from elsewhere
// must take the state of the document it enters and not bring its old one along.
TEST_F(Documents, LayersThatComeInObeyTheSwitchOfTheirNewDocument) {
    const auto off = Document({{kExposure, "1"}}), on = Document({{kExposure, "1"}}), bare = Document({});
    AddCorrection(*off, 0, 0.5);
    off->SetBoolParameter(kCustomOn, false);
    // Selecting layer 27 marks just the correction, so poCopyMarkedLayers hands over this one
    // layer, which is inactive at that point.
    KeyOf(*off).SetSelectedLayer(27);
    for (const auto& other : {on.get(), bare.get()}) {
        Grading& key = KeyOf(*other);
        key.InsertLayers(key.nGetLayerCount(), *KeyOf(*off).poCopyMarkedLayers(), "", /*merge=*/false,
                         /*keepMarks=*/false);
        other->NotifyChanged();
    }
    // A layer added while the switch is off must come out inactive, too.
    AddCorrection(*off, 0, 0.5);
    // The last layer is the one that came in. It is active where the switch is on and where no
    // colour group exists, inactive where the switch is off, and a trip through the text must not
    // change that.
    for (const auto& [document, isActive] : {std::pair(on.get(), true), {bare.get(), true}, {off.get(), false}}) {
        const auto loaded = Read(document->GetDocumentText());
        for (const CGrading* shown : {document, loaded.get()})
            EXPECT_EQ(KeyOf(*shown).GetLayers().poGetAt(KeyOf(*shown).nGetLayerCount() - 1)->GetData().bActive,
                      isActive);
    }
}

TEST_F(Documents, QuestionsAtATimeAskTheKeysThatShowThen) {
    CGrading document;
    EXPECT_EQ(document.nGetLUTState(), 0u);
    // With the key at 0 this makes three keys, of which only the last gets a layer.
    for (const double time : {10, 20}) AddKey(document, time);
    auto blur = std::make_unique<Layer>("fxEmboss");
    blur->SetVectorMaskMode(1);
    KeyOf(document, 2).nAppendLayer(std::move(blur));
    // Time 5 lies between two empty keys, so the emboss layer at 20 must not count. Time 15 lies
    // between the keys at 10 and 20, where the last one already shows, and kAllKeys includes it at
    // any rate.
    for (const auto& [time, showsLast] : {std::pair{5.0, false}, {15.0, true}, {CGrading::kAllKeys, true}}) {
        EXPECT_EQ(document.bIsNeutral(time), !showsLast);
        EXPECT_EQ(document.bHasOnlyPointShaders(time), !showsLast);
        EXPECT_EQ(document.bHasVectorMask(time), showsLast);
    }
    // A document without layers gives 0 and one with layers but no LUT gives 1; the LUT preset in
    // the factory test gives 2.
    EXPECT_EQ(document.nGetLUTState(), 1u);
}

// A strength above 100 is made of two copies: 150 is the preset in full and once more at 50, 200
// is twice in full. Up to 100 a single copy carries the strength as its opacity. The result must
// not depend on whether strength or preset was set first.
TEST_F(Documents, StrengthDoublesAndHalvesAPresetWithoutLosingALayer) {
    const std::string cube = Cube("a.cube"), look = File("b.look", kLook);
    // A look of several layers is enclosed in a group, so that one opacity can hold for all of
    // them together.
    const std::string two = "ASC-Comb ASC-Comb ", group = "__GroupB " + two + "__GroupE";
    // A look that is already a group by itself, with a single correction inside.
    const std::string marked = "<shader><name>__GroupBegin</name></shader><shader><name>ASC-Combined</name></shader>"
                               "<shader><name>__GroupEnd</name></shader>";
    const std::string twoGroups = File("two.look", "<look><shaders>" + marked + marked + "</shaders></look>");
    // The last closing tag is cut off and written again behind an opacity, which so belongs to the
    // end of the group.
    const std::string faint = File("faint.look", "<look><shaders>" + marked.substr(0, marked.rfind("</shader>")) +
                                                     "<opacity>0.5</opacity></shader></shaders></look>");
    const std::string one = "__GroupB ASC-Comb __GroupE ";
    // A full copy may stand without a group if the strength came first, as in the seventh case,
    // but it gets one as soon as 80 has to apply to it. Two groups need an outer one around them.
    // A group with an opacity of its own gets an outer one too, so that 50 and 80 both survive.
    // The last two cases replace the preset and remove it.
    const std::pair<Settings, std::string> cases[] = {
        {{{kPreset, cube}, {kIntensity, "150"}}, "LUT LUT@50 "},
        {{{kIntensity, "150"}, {kPreset, cube}}, "LUT LUT@50 "},
        {{{kIntensity, "30"}, {kPreset, cube}, {kIntensity, "150"}, {kIntensity, "200"}}, "LUT LUT "},
        {{{kPreset, cube}, {kIntensity, "150"}, {kIntensity, "80"}}, "LUT@80 "},
        {{{kPreset, look}, {kIntensity, "150"}}, group + " " + group + "@50 "},
        {{{kPreset, look}, {kIntensity, "150"}, {kIntensity, "80"}}, group + "@80 "},
        {{{kIntensity, "150"}, {kPreset, look}}, two + group + "@50 "},
        {{{kIntensity, "150"}, {kPreset, look}, {kIntensity, "80"}}, group + "@80 "},
        {{{kPreset, twoGroups}, {kIntensity, "80"}}, "__GroupB " + one + one + "__GroupE@80 "},
        {{{kPreset, faint}, {kIntensity, "80"}}, "__GroupB __GroupB ASC-Comb __GroupE@50 __GroupE@80 "},
        {{{kPreset, look}, {kPreset, File("c.cdl", kCDL)}}, "ASC-Comb "},
        {{{kPreset, look}, {kPreset, ""}, {kIntensity, "150"}}, "none"},
    };
    for (const auto& [settings, layers] : cases) {
        CGrading document;
        AddKey(document, 1);
        Set(document, settings);
        // The settings have to arrive in both keys alike.
        for (const uint32_t key : {0, 1}) EXPECT_EQ(PresetOf(KeyOf(document, key)), layers);
    }
}

TEST_F(Documents, ThePanelLeavesTheUsersSelectionAlone) {
    const auto document = Document({});
    // The second key starts as a copy of the first and then gets two more corrections. Index 1 is
    // a correction with slope 0.75 in both keys, and it alone is selected.
    for (const uint32_t key : {0, 1}) {
        if (key == 1) AddKey(*document, 10);
        for (const double slope : {0.5, 0.75}) AddCorrection(*document, key, slope);
        KeyOf(*document, key).SetSelectedLayer(1);
    }
    // These edits put panel layers in and take them out again, so the mark has to stay with its
    // layer and not with an index.
    for (const Setting& edit : Settings{{kTemp, "1"}, {kPreset, Cube("a.cube")}, {kIntensity, "150"}, {kPreset, ""}}) {
        Set(*document, {edit});
        document->NotifyChanged();
        for (const uint32_t key : {0, 1}) {
            // Copying the marked layers shows what is selected: exactly one layer, known by its
            // slope.
            const auto copy = KeyOf(*document, key).poCopyMarkedLayers();
            ASSERT_EQ(copy->nGetLayerCount(), 1u) << edit.first << ", key " << key;
            EXPECT_EQ(copy->poGetLayer(0)->poGetValue("slope.x")->dGetDouble(0), 0.75);
        }
    }
}

TEST_F(Documents, AFileThatDoesNotReadChangesNothingHoweverOftenItIsAssigned) {
    const auto document = Document({{kLUT, File("a.cdl", kCDL)}, {kPreset, Cube("a.cube")}});
    const CGxString before = document->GetDocumentText();
    // The files fail in different ways: a wrong root, no contents, an unclosed element, a table
    // without entries and a missing file. The last path names a good table, but kExposure takes no
    // text.
    const Settings bad = {{kLUT, File("b.cdl", "<x/>")},       {kPreset, "noembed:" + File("b.cc", "")},
                          {kPreset, File("b.look", "<look>")}, {kPreset, File("b.cube", "LUT_3D_SIZE 9")},
                          {kPreset, "\\missing.cube"},         {kExposure, Cube("c.cube")}};
    // The second attempt must fail like the first; a path that was refused must not be remembered
    // as the current one.
    for (const auto& [index, path] : bad)
        for (int again = 0; again < 2; ++again)
            EXPECT_FALSE(document->bSetStringParameter(index, CGxString(path), true)) << path;
    EXPECT_EQ(document->GetDocumentText(), before);
}

TEST_F(Documents, AFileOfTheSameNameCountsOnlyWithExactPaths) {
    const auto document = Document({{kBasicVisible, "0"}, {kLUT, File("a.cdl", kCDL)}});
    // Choosing a file does not make its section visible, so the correction has no effect yet.
    EXPECT_TRUE(document->bIsNeutral(0)); // the section stays off
    // The test writes no file at this path, and the assignment is still accepted for kLUT. The
    // values of the CDL have to leave the layer with it, hence no "slope" in the text.
    Set(*document, {{kLUT, "\\x\\a.cube"}});
    EXPECT_FALSE(Holds(document->GetDocumentText(), "slope"));
    // Without exact paths the same file name counts as the same file: the call succeeds and the
    // old folder stays. With exact paths the new folder is taken over.
    for (const bool exact : {false, true}) {
        EXPECT_TRUE(document->bSetStringParameter(kLUT, "\\y\\a.cube", exact));
        EXPECT_EQ(Get(*document, kLUT), exact ? "\\y\\a.cube" : "\\x\\a.cube");
    }
}

TEST_F(Documents, FactoriesMakeThePresetOrTheKey) {
    const std::string cube = lut_testing::CubeFile(lut_testing::Bent, 3);
    // A table from memory needs no path to become a preset.
    const auto unnamed = CGrading::poCreateFromLUTData(cube.data(), uint32_t(cube.size()), "");
    EXPECT_EQ(PresetOf(KeyOf(*unnamed)), "LUT ");
    EXPECT_EQ(unnamed->nGetLUTState(), 2u);
    // A LUT without a file behind it can come back only through the store.
    Store store;
    EXPECT_EQ(Read(unnamed->GetSaveText(&store), &store)->nGetLUTState(), 2u);
    EXPECT_EQ(PresetOf(KeyOf(*CGrading::poCreateFromCDL(kCDL))), "ASC-Comb ");

    SGxGUID space = {.Data1 = 7}, read;
    EXPECT_FALSE(unnamed->bGetLookColorSpace(read));
    unnamed->SetLookColorSpace(space);
    EXPECT_TRUE(unnamed->bGetLookColorSpace(read) && read == space);
    // At 150 the preset consists of two copies. Going back to 100 leaves one of them, and
    // whichever it is must carry the colour space that was set in between.
    unnamed->SetParameter(kIntensity, 150);
    space.Data1 = 8;
    unnamed->SetLookColorSpace(space);
    unnamed->SetParameter(kIntensity, 100);
    EXPECT_TRUE(unnamed->bGetLookColorSpace(read) && read == space);

    // Starts as true, so the false expected below has to be written by the call.
    bool isKey = true;
    // A look that is just a list of layers becomes the preset with or without a path, and its two
    // layers take the strength as a group.
    for (const char* path : {"\\a.look", ""}) {
        const auto look = CGrading::poCreateFromLookText(kLook, path, &isKey);
        look->SetParameter(kIntensity, 80);
        EXPECT_EQ(PresetOf(KeyOf(*look)), "__GroupB ASC-Comb ASC-Comb __GroupE@80 ") << path;
        EXPECT_FALSE(isKey);
    }
    // The look text of a document describes a whole key, so it comes back as the key itself, with
    // HDR and tint, and not as a preset.
    const auto whole = CGrading::poCreateFromLookText(Document({{kTint, "9"}}, 3, true)->sGetLookText(0), "", &isKey);
    EXPECT_TRUE(isKey && whole->bIsHDR() && whole->dGetParameter(kTint) == 9);

    EXPECT_FALSE(CGrading::poCreateFromLUTData("x", 1, "") || CGrading::poCreateFromCDL("x") ||
                 CGrading::poCreateFromLookText("<look>", ""));
}

TEST_F(Documents, ATextEditorsByteOrderMarkIsPassedOver) {
    // The three bytes of the UTF-8 mark, which must be skipped both in a document and in a look
    // file.
    const std::string mark = "\xEF\xBB\xBF";
    const auto loaded = Read(mark + Document({{kTint, "9"}})->GetSaveText().pcGetText());
    EXPECT_TRUE(loaded && loaded->dGetParameter(kTint) == 9);
    EXPECT_TRUE(CGrading().bSetStringParameter(kPreset, CGxString(File("a.look", mark + kLook)), true));
}

TEST_F(Documents, AnOlderDocumentBecomesItsOwnPresetOnce) {
    CGrading document;
    AddCorrection(document, 0, 0.5);
    // Without the property there is nothing to convert, however many layers the key has.
    EXPECT_FALSE(document.bUpgradeLoadedPreset());
    document.GetProperties().AddValue(std::make_unique<CGxValue>("LoadedFromPath", "\\a\\b.look"));
    // Goes through the text, so the property has to survive saving and reading.
    const auto loaded = Read(document.GetSaveText());
    // The stored path becomes the preset's, and the existing layer moves into the preset's group.
    // The property is used up by this, which is why the second call answers false.
    EXPECT_TRUE(loaded->bUpgradeLoadedPreset());
    EXPECT_FALSE(loaded->bUpgradeLoadedPreset());
    EXPECT_EQ(Get(*loaded, kPreset) + PresetOf(KeyOf(*loaded)), "\\a\\b.look__GroupB ASC-Comb __GroupE ");
    EXPECT_EQ(loaded->GetProperties().nGetCount(), 0u);
}

TEST_F(Documents, TheBlockHoldsWhatTheTextRefersTo) {
    const auto document = Document({{kLUT, Cube("a.cube", lut_testing::Mixed, 2)}, {kPreset, Cube("b.cube")}});
    Store store;
    const CGxString text = document->GetSaveText(&store);
    CGxString block;
    // Python's input() takes a single line, so the block travels as hexadecimal digits in the
    // first one and the XML follows.
    block.SetBinary(store.block.data(), unsigned(store.block.size()), true);
    // Python takes the block apart independently of the engine. Each entry is a digest of 16
    // bytes, a little-endian size and the table: a header of 40 bytes and 12 bytes per entry, so 5
    // points give 40 + 12 * 125 = 1540. The digest must match the text's hash and the order must
    // be that of the text. The sampled float belongs to the last entry along the first axis. The
    // final 0 shows that no bytes are left over.
    EXPECT_EQ(test_support::Python(R"(
import struct, sys, xml.etree.ElementTree as ET
block, root = bytes.fromhex(input()), ET.fromstring(sys.stdin.read())
print(*[child.tag for child in root])
for lut in root.findall('embeddedlut'):
    digest, size, magic, points = struct.unpack_from('<16sI4sI', block)
    print(digest.hex().upper() == lut.findtext('hash'), lut.findtext('filename')[-6:], magic.decode(), points,
          size == 40 + 12 * points ** 3, '%.1f' % struct.unpack_from('<f', block, 60 + 12 * (points - 1)))
    block = block[20 + size:]
print(len(block)))",
                                   (block + "\n" + text).pcGetText()),
              "guid version name keyframe embeddedlut embeddedlut properties\n"
              "True b.cube ZTX3 5 True 0.7\nTrue a.cube ZTX3 2 True 0.7\n0\n");
}

TEST_F(Documents, TheStoreGetsABlockWheneverItsOwnWouldNotDo) {
    const std::string first = Cube("a.cube");
    const auto document = Document({{kPreset, first}});
    Store store;
    // Answers how many blocks the store has received so far. On the way it checks that text and
    // block together bring back a LUT exactly when a preset is set.
    const auto blocksAfter = [&](const Settings& settings) {
        Set(*document, settings);
        EXPECT_EQ(Read(document->GetSaveText(&store), &store)->GetLUTs().bIsEmpty(), Get(*document, kPreset).empty());
        return store.handed;
    };
    EXPECT_EQ(blocksAfter({}), 1);
    // The exposure changes the text but no table, so the block at hand still does.
    EXPECT_EQ(blocksAfter({{kExposure, "1"}}), 1);
    // Losing the last LUT counts as a change as well: the store gets an empty block in place of
    // the old one.
    EXPECT_EQ(blocksAfter({{kPreset, ""}}), 2);
    EXPECT_TRUE(store.block.empty());
    EXPECT_EQ(blocksAfter({{kPreset, first}}), 3);
    // The same table under another name leads to a new block. The angle brackets in the name also
    // have to survive the XML.
    EXPECT_EQ(blocksAfter({{kPreset, Cube("the same <table>.cube")}}), 4);

    const CGxString referring = document->GetSaveText(&store);
    Store second;
    // Saving to two stores in turn must not confuse them: the second gets its block once, the
    // first none at all, and the text is the same for both.
    for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(document->GetSaveText(&second), referring);
        EXPECT_EQ(document->GetSaveText(&store), referring);
        EXPECT_TRUE(second.block == store.block && second.handed == 1 && store.handed == 4);
    }
    // Without a store the tables are written into the text itself.
    EXPECT_TRUE(Holds(document->GetSaveText(), "<lut>"));
    // A copy and a document read from the self-contained text must both be able to fill a store
    // that has nothing yet.
    for (const auto& other : {std::make_unique<CGrading>(*document), Read(document->GetSaveText())}) {
        Store empty;
        other->SyncLUTs(&empty);
        EXPECT_EQ(empty.block, store.block);
    }
    // The cache can stand in for the block; without either, the layer still names its file.
    CGx3DLUT::SetCacheLimit(1 << 20);
    // One byte too few makes the table unusable. This has to be tried before the whole block is
    // read, since that read fills the cache and the table would then come from there.
    Store cut = store;
    cut.block.pop_back();
    EXPECT_TRUE(Read(referring, &cut)->GetLUTs().bIsEmpty());
    // The document is dropped at once; the read is there to put the table into the cache for the
    // next line.
    Read(referring, &store);
    EXPECT_EQ(Read(referring)->GetLUTs().nGetCount(), 1u);
}

TEST_F(Documents, AFileIsReadOnceForAllLayersThatNameIt) {
    const std::string cube = Cube("a.cube");
    const auto document = Document({{kLUT, cube}, {kPreset, cube}});
    AddKey(*document, 5);
    Store store;
    // The text refers to the store, but the reader gets none, so SyncLUTs has to fetch the tables
    // from the file.
    const auto withoutTables = Read(document->GetDocumentText(&store));
    withoutTables->SyncLUTs();
    std::vector<const void*> tables;
    for (const uint32_t key : {0, 1})
        for (const Layer* layer : KeyOf(*withoutTables, key).GetLayers())
            if (const auto& lut = layer->GetData().readFile.poLUT) tables.push_back(lut->pfGetTable());
    // Two layers in each of two keys make four tables, and equal addresses prove that they are one
    // and the same. If none was loaded, at() throws.
    EXPECT_EQ(tables, std::vector(4, tables.at(0)));
}

TEST_F(Documents, OnlyTheSavedTextLosesWhatIsNotToBeEmbedded) {
    const std::string lut = Cube("a.cube"), preset = Cube("b.cube");
    // The prefix works in either spelling and is not part of the path that the getter answers.
    const auto document = Document({{kLUT, "NoEmbed:" + lut}, {kPreset, "noembed:" + preset}, {kExposure, "1"}});
    AddKey(*document, 5);
    Store store;
    // Neither the text nor the block may mention the files, in both keys. The rest, such as the
    // exposure, is still saved.
    EXPECT_FALSE(Holds(document->GetSaveText(&store), ".cube"));
    EXPECT_TRUE(store.block.empty());
    EXPECT_EQ(Read(document->GetSaveText())->dGetParameter(kExposure), 1);
    // Asked after saving, because leaving the LUTs out of the saved text must not take them from
    // the document. GetDocumentText still carries both.
    EXPECT_EQ(Get(*document, kLUT) + Get(*document, kPreset), lut + preset);
    EXPECT_EQ(Read(document->GetDocumentText())->GetLUTs().nGetCount(), 2u);
}

TEST_F(Documents, BuiltInLUTsAreFoundByNameAndByContentsAndNeverEmbedded) {
    const std::vector<SGxBuiltInLUTFile> files = GxMakeBuiltInLUTFiles();
    ASSERT_FALSE(files.empty());
    // Each file has to be found by its name, and the hash of its contents has to lead back to that
    // same name.
    for (const SGxBuiltInLUTFile& file : files) {
        CGx3DLUT lut;
        CGxString name;
        EXPECT_TRUE(lut.bLoadFile(file.sName, false) && bFindBuiltInLUT(lut.pGetHash(), &name) && name == file.sName);
    }
    const std::string name = "Technical_Legal_to_Full_10bit.cube";
    CGx3DLUT lut;
    lut.bLoadFile(CGxString(name), false);
    // The codes 64 and 940 become 0 and 1, and 502, halfway between them, becomes 0.5.
    const Color levels = lut_testing::Through(lut)({64 / 1023.0, 940 / 1023.0, 502 / 1023.0});
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(levels[c], (Color{0, 1, 0.5}[c]), 1e-6);

    const CGxString& text = files[0].sText;
    // The contents alone give a built-in table away: under the name "x" it is still not kept for
    // embedding.
    EXPECT_TRUE(CGrading::poCreateFromLUTData(text.pcGetText(), text.nGetLength(), "x")->GetLUTs().bIsEmpty());
    // The folders do not matter for a built-in name; both parameters end up with the bare file
    // name.
    const auto document = Document({{kLUT, "\\elsewhere\\" + name}, {kPreset, "\\opt\\Tinctora\\" + name}});
    EXPECT_EQ(Get(*document, kPreset), name);
    EXPECT_FALSE(Holds(document->GetSaveText(), "<lut>"));
    EXPECT_EQ(Get(*document, kLUT), name);
}

TEST_F(Documents, ADamagedTextLeavesTheDocumentAsItWas) {
    // Two equal layers, of which the second is expected to come out linked.
    const std::string key = "<keyframe><shader><name>Gain</name></shader><shader><name>Gain</name></shader></keyframe>";
    const std::string mask = "<mask><name>m</name><data><contour><point><inner>linear,value:0,0@0</inner></point>"
                             "</contour></data></mask>";
    const auto text = [](const std::string& children) { return "<Tinctora>" + children + "</Tinctora>"; };
    const auto document = Document({{kExposure, "1"}});
    const CGxString before = document->GetDocumentText();
    // In order: no text, no key, a wrong root, a missing end tag, an empty second key, the same
    // mask twice, two property lists, a LUT without data and a mask point without values.
    for (const std::string& bad :
         {std::string(), text(""), "<look>" + key + "</look>", "<Tinctora>" + key, text(key + "<keyframe></keyframe>"),
          text(key + mask + mask), text(key + "<properties></properties><properties></properties>"),
          text(key + "<lut><size>2</size></lut>"),
          text(key + "<mask><data><contour><point><inner>x</inner></point></contour></data></mask>")}) {
        // The damaged text is read once as a new document and once into the existing one, which
        // must keep its contents although parts of the text were fine.
        EXPECT_FALSE(Read(bad) || CGrading::poReadDocument(bad.data(), uint32_t(bad.size()), *document)) << bad;
        EXPECT_EQ(document->GetDocumentText(), before);
    }
    // An unknown element is passed over. Reading into a document returns that same document and
    // replaces what it held, so the exposure is gone; without a version in the text it is 1.
    const std::string good = text("<unknown><a>1</a></unknown>" + key + mask);
    ASSERT_EQ(CGrading::poReadDocument(good.data(), uint32_t(good.size()), *document), document.get());
    EXPECT_EQ(document->nGetVersion(), 1u);
    EXPECT_EQ(document->dGetParameter(kExposure), 0);
    EXPECT_TRUE(Holds(document->GetDocumentText(), "Gain") && KeyOf(*document).poGetLayer(1)->GetData().bLinked);
    // The mask stands beside the key and no layer names it, yet the layer has to find it.
    EXPECT_EQ(KeyOf(*document).poGetLayer(1)->poFindShadingMask()->sGetStoredName(), "m");
}

/// Two points on each axis: (r, g, b) becomes (0.25 + r, 0.25 + g / 2, 0.25 + b / 4).
std::string CameraLook() {
    // A big-endian header of 32 bytes and eight entries of three 16-bit numbers, blue running
    // fastest, 80 bytes in all. The expected red at full input follows as 400 / 800 * 2 + 0.25 =
    // 1.25.
    const CGxString digits(test_support::Python(R"(
import itertools, struct
data = b''.join(struct.pack('>3H', 400 * r, 200 * g, 100 * b) for r, g, b in itertools.product((0, 1), repeat=3))
print((struct.pack('>I4sIIffH6x', 32, b'ALOK', 0, 800, 2, 0.25, 2) + data).hex().upper(), end=''))"));
    std::string bytes(digits.nGetBinarySize(), 0);
    digits.bGetBinary(bytes.data(), unsigned(bytes.size()));
    return bytes;
}

TEST_F(Documents, ACameraLookIsReadThroughItsReference) {
    const std::string look = CameraLook();
    std::vector<uint8_t> binary;
    // The converted table takes 40 + 12 * 8 = 136 bytes for its two points per axis. One byte less
    // of input must be refused.
    EXPECT_TRUE(bConvertCameraLook(look.data(), uint32_t(look.size()), binary) && binary.size() == 136);
    EXPECT_FALSE(bConvertCameraLook(look.data(), uint32_t(look.size() - 1), binary));
    // Offsets 3 and 0 change the header length, 4 the first letter of the mark, and 24 and 25 the
    // two bytes of the point count. The values 1 and 3 at 25 mean one or three points instead of
    // two; 1 at 24 means 258.
    for (const auto& [at, byte] : {std::pair{3, 28}, {3, 33}, {0, 255}, {4, 0}, {25, 1}, {25, 3}, {24, 1}}) {
        std::string damaged = look;
        damaged[at] = char(byte);
        EXPECT_FALSE(CGrading::poCreateFromCameraLook(damaged.data(), uint32_t(damaged.size()))) << at;
    }

    // The offset skips the three dots that the file starts with.
    SGxLookReference record = {.nByteCount = uint32_t(look.size()), .nCacheId = 77, .nOffset = 3};
    const std::string path = File("clip", "..." + look);
    std::copy(path.begin(), path.end(), record.path);
    // The raw bytes of the record are passed off as a document's text; the reader has to recognise
    // them by themselves and their exact size.
    const auto read = [](const SGxLookReference& bytes, uint32_t size = SGxLookReference::kSize) {
        return Read({reinterpret_cast<const char*>(&bytes), size});
    };
    // Compares the table with the formula over its range, so axes in the wrong order would be
    // noticed.
    const auto isTheLook = [](const CGx3DLUT& lut) {
        return lut_testing::LargestError(lut_testing::Through(lut), [](Color in) {
                   return Color{0.25 + in[0], 0.25 + in[1] / 2, 0.25 + in[2] / 4};
               }) < 1e-6;
    };
    const auto lut = poLoadLookReferenceLUT(&record);
    EXPECT_TRUE(lut && isTheLook(*lut) && lut->sGetName() == "AMIRA LUT");
    EXPECT_FALSE(read(record, SGxLookReference::kSize - 1));

    // One record points a byte too early, and the others ask for too many bytes, start far behind
    // the end or hold a path without a terminator.
    SGxLookReference shifted = record, tooLong = record, farOut = record, endless = record;
    shifted.nOffset = 2, tooLong.nByteCount = UINT32_MAX, farOut.nOffset = UINT64_MAX;
    std::fill(std::begin(endless.path), std::end(endless.path), u'a');
    // Bytes that can be read but are no look give no document. A file that cannot be read gives a
    // document without layers instead.
    EXPECT_FALSE(read(shifted));
    for (const SGxLookReference& unreadable : {tooLong, farOut, endless}) {
        EXPECT_EQ(KeyOf(*read(unreadable)).nGetLayerCount(), 0u);
        EXPECT_FALSE(poLoadLookReferenceLUT(&unreadable));
    }
    CGx3DLUT::SetCacheLimit(1 << 20);
    // The files are removed after the first round, so the second can get the table only from the
    // cache.
    for (int fromCache = 0; fromCache < 2; ++fromCache, RemoveFiles()) {
        const auto document = read(record);
        ASSERT_EQ(document->GetLUTs().nGetCount(), 1u);
        EXPECT_TRUE(isTheLook(**document->GetLUTs().begin()));
    }
}

/// Its operators, with each grading as its count of active layers, and "g" behind that if one of them greys out.
std::string OperatorsOf(const CGrading& document, double time, const SGxEditingView& view = {}) {
    CGxSimpleCompDataProvider provider;
    CGxString operators = "frame";
    document.BuildOperatorString(operators, provider, time, view);
    std::string text;
    // Each token is taken off the front of the string, so an empty rest means that it was the last
    // and needs no separator behind it.
    for (CGxString token; operators.bExtractToken("|", token); text += operators.bIsEmpty() ? "" : "|") {
        // Only tokens that name a grading in the provider give a pointer; plain operators such as
        // "*push" give null and are copied as they are.
        const Grading* const grading = provider.poGetGradingStorage(token);
        int active = 0;
        for (uint32_t i = 0; grading && i < grading->nGetLayerCount(); ++i)
            active += grading->poGetLayer(i)->GetData().bActive;
        text += grading ? std::to_string(active) + (grading->bHasGrayOut() ? "g" : "") : token.pcGetText();
    }
    return text;
}

TEST_F(Documents, TheOperatorStringFollowsTheBlendAndTheEditorsView) {
    CGrading document;
    AddKey(document, 10);
    // The first key gets two layers and the second three, so the counts tell which key an operator
    // stands for.
    for (const uint32_t key : {0, 0, 1, 1, 1}) AddCorrection(document, key, 0.5);
    // Between the keys both gradings are rendered and then mixed, by 0.5 halfway. A time within a
    // few billionths of a key counts as that key, without a blend.
    EXPECT_EQ(OperatorsOf(document, 5), "frame|*push|2|*pop|3|*fade 0.5");
    EXPECT_EQ(OperatorsOf(document, 1e-9), "frame|2");
    EXPECT_EQ(OperatorsOf(document, 10 - 5e-9), "frame|3");

    document.SetParameter(kExposure, 1);
    // The 27 colour layers are the same in both keys, so they become one grading ahead of the
    // blend. Only the extra layers need the fade, 0.25 at 2.5 of 10.
    EXPECT_EQ(OperatorsOf(document, 2.5), "frame|27|*push|2|*pop|3|*fade 0.25");
    // Solo leaves one layer active. With bSoloThrough the 27 colour layers before it stay on as
    // well, which makes 28.
    EXPECT_EQ(OperatorsOf(document, 0, {.nSoloLayer = 2}), "frame|1");
    EXPECT_EQ(OperatorsOf(document, 0, {.nSoloLayer = 1, .bSoloThrough = true}), "frame|28");
    const Grading* const last = &KeyOf(document, 1);
    const Grading* followed = last;
    EXPECT_EQ(OperatorsOf(document, 5, {.poEdited = last, .nGrayOutLayer = 3, .nGrayOut = 1, .ppoFollowed = &followed}),
              "frame|27|*push|2|*pop|3g|*fade 0.5");
    // The grey goes to the grading made for the operators and never to the key itself, and the
    // followed pointer has moved away from the key.
    EXPECT_TRUE(followed != last && !last->bHasGrayOut());
    // Time 10 lies on the second key, which would show 27 + 3 layers; the view puts the first key
    // in its place, hence 27 + 2.
    EXPECT_EQ(OperatorsOf(document, 10, {last, &KeyOf(document, 0), last, 1, 1}), "frame|29g");
}

/// Each holds for a whole process.
TEST(EngineSetupDeathTest, OnlyTheFirstCallCounts) {
    // In this style the test program is started anew for the check, so no setup done by other
    // tests is in force.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto setUp = [] {
        const CGxString library = FromSystemPath(test_support::SourceFolder() + "/resources/Tinctora");
        // The long-path prefix has to be removed, or the folders compared below would not lie
        // within `library`.
        InitializeEngineFolders("\\\\?\\" + library, "", 0);
        InitializeEngineFolders("\\a", "\\b", 0);
        // The pointer is only handed on and compared here, so the address of some other object
        // will do.
        const host::BasicSuite* const suites = reinterpret_cast<const host::BasicSuite*>(&library);
        // A null pointer does not count as the first call and does not take back what an earlier
        // call set.
        for (const host::BasicSuite* given : {decltype(suites)(), suites, decltype(suites)()}) SetHostSuites(given);
        const bool holds = CGxShaderManager::poGetInstance()->poFindTemplate("LUT")->sPath.bIsSubPathOf(library) &&
                           CGxGlobalSettings::poGetInstance()->GetLUTFolders()[0].bIsSubPathOf(library) &&
                           pGetHostSuites() == suites;
        // The child process reports by its exit code, 0 if all three conditions hold.
        std::exit(!holds);
    };
    EXPECT_EXIT(setUp(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace DocumentTest
