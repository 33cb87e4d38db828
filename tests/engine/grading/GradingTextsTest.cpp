/*
 * Checks the text forms of gradings, animation keys, looks, colour decisions and framings, largely
 * by writing an object, reading it back and comparing the two texts. EditedGrading builds the
 * object that several tests start from, TextOf and TextOfKeys write it, and ReadGrading and
 * ReadKeys read it through an Element that already stands behind the root tag. Ask hands a
 * document to Python's XML parser, so that what was written is also judged by a reader other than
 * the engine's. Further tests feed in cut-off or senseless texts and compare framing results with
 * sizes worked out by hand.
 */
#include "GradingTesting.h"
#include "LUTTesting.h"

#include "grading/GxFraming.h"
#include "services/GxStorageXMLFile.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <cstring>

namespace GradingTextsTest {
using namespace grading_testing;

namespace {

/// The default layers with two changes, then a layer with a moving mask and one that is linked to it.
CGxRef<Grading> EditedGrading() {
    // The layers made here have fixed places that the tests count on: the default grading fills 0
    // to 26, the Primary layer becomes 27 and the linked fxEmboss layer 28. The placeholder at 29
    // is not written, which is why the tests find 29 shader elements and not 30.
    auto grading = Grading::poCreateDefaultGrading(3);
    grading->poGetWritableLayer(2)->SetString("LUT", "Day \"1\".cube", "");
    grading->poGetWritableLayer(23)->poGetShadingMask()->GetVignette().fFeather = 12.5;
    auto primary = std::make_unique<Layer>("Primary", "a<b\"c&");
    primary->SetDouble("gain.r", 1.234567, "1");
    // These values differ in how they are spelled in the text: gain.r comes out as gain.X with six
    // digits, gamma as D1 and Pivot, whose default starts with N, as N0.4. GrayOut and the name
    // with a blank, which could not be an XML tag, are left out.
    primary->SetDouble("gamma", 1, "1.0");
    primary->SetDouble("Pivot", 0.4, "N0.0");
    primary->SetDouble("GrayOut", 1, "0");
    primary->SetDouble("no tag", 1, "0");
    primary->SetOpacity(0.3f);
    primary->SetMaskMode(2);
    primary->SetShadingMask(MovingMask().poGet());
    grading->SetSelectedLayer(grading->nAppendLayer(std::move(primary)));
    grading->poGetLayer(grading->nAppendLayer(std::make_unique<Layer>("fxEmboss")))->SetLinked(true);
    grading->SetLayerVisible(27, false);
    grading->nAppendLayer(std::make_unique<Layer>("__VmColorPlaceholder"));
    return grading;
}

template <class Object>
CGxString TextOf(const Object& object) {
    CGxString text;
    object.WriteXML(text, 0);
    return text;
}

CGxRef<Grading> ReadGrading(const CGxString& text) {
    Element reader(text);
    return Grading::poReadGradingXML(reader);
}

// The question is Python code that sees the parsed document as `root` and prints what it finds;
// show() gives an element as tag=text without outer blanks. The output keeps the line break of
// print, so expected strings have to end in one.
std::string Ask(const std::string& question, const CGxString& document) {
    return test_support::Python("import sys, xml.etree.ElementTree as E\nroot = E.fromstring(sys.stdin.read())\n"
                                "def show(e): return e.tag + '=' + (e.text or '').strip()\n" +
                                    question,
                                document.pcGetText());
}

TEST(GradingText, ComesBackAsItWasWritten) {
    EXPECT_EQ(TextOf(*Grading::poCreateDefaultGrading(3)), "");
    const CGxString text = TextOf(*EditedGrading());
    EXPECT_EQ(
        Ask("layers = root.findall('shader')\nprint(root.tag, show(root[0]), len(layers), *map(show, layers[27]))\n"
            "print(*sorted(map(show, layers[27].find('parameters'))), show(layers[23].find('shadermask/feather')))",
            text),
        "Grading selectedlayer=\"27\" 29 name=\"Primary\" customname=\"a<b\"c&\" visible=\"0\" lockedvisible=\"0\" "
        "opacity=\"0.300000011920929\" mask=\"2\" vectormask=\"0\" linked=\"0\" shadermask= parameters=\n"
        "Pivot=\"N0.4\" gain.X=\"1.23457\" gamma=\"D1\" feather=\"12.5\"\n");
    const auto read = ReadGrading(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(TextOf(*read), text);
    EXPECT_EQ(read->poGetLayer(2)->poGetValue("LUT")->sGetString(), "Day \"1\".cube");
    EXPECT_EQ(read->poGetLayer(27)->GetData().sCustomName, "a<b\"c&");
    EXPECT_TRUE(read->bHasAnimatedMask());
    EXPECT_EQ(read->poGetLayer(28)->poGetShadingMask(), read->poGetLayer(27)->poGetShadingMask());
}

TEST(GradingText, TravelsInASettingsFile) {
    CGxString file;
    const auto grading = EditedGrading();
    // Both files get the address of the same string while it is still empty, so bLoad can only
    // find what bSave put there, and the && below keeps that order. The factory is registered
    // under the root tag that a grading writes.
    CGxStorageXMLFile saved(&file, "values", false), loaded(&file, "values", false);
    saved.RegisterXMLObject("Shot.Grading", grading->Clone());
    loaded.RegisterFactory("Grading", grading.poGet());
    ASSERT_TRUE(saved.bSave(true) && loaded.bLoad());
    ASSERT_TRUE(loaded.poFindXMLObject("Shot.Grading"));
    EXPECT_EQ(TextOf(*loaded.poFindXMLObject("Shot.Grading")), TextOf(*grading));
}

TEST(GradingText, IsReadWithoutWhatMakesNoSense) {
    const auto read = ReadGrading(
        "<g><SelectedLayer>99</SelectedLayer><time>5</time><new><base></base></new>"
        "<shader><name>gantrix.colorspace</name></shader><shader><mask>1</mask></shader>"
        "<shader><NAME>__GroupBegin</NAME><linked>on</linked><visible>maybe</visible><mask>3</mask><opacity>x</opacity>"
        "<shadermask><contour><point><inner>1,2</inner></point><point><inner>?</inner></point></contour></shadermask>"
        "</shader></g>");
    ASSERT_TRUE(read);
    ASSERT_EQ(read->nGetLayerCount(), 2u);
    // This layer must equal one fresh from its constructor, so none of the senseless values for
    // visibility, mask, opacity and contour may leave a trace in it.
    EXPECT_TRUE(Layer::bIsEqual(read->poGetLayer(0)->GetData(), Layer(kGxGroupBegin).GetData()));
    EXPECT_EQ(read->poGetLayer(1)->GetData().sCustomName, "Untitled");
    EXPECT_TRUE(read->nGetSelectedLayer() == 0 && read->dKeyTime == 0);
    for (const char* text : {"<g></g>", "<g><base></base></g>", "<g><shader></shader></g>"})
        EXPECT_FALSE(ReadGrading(text)) << text;
}

CGxString TextOfKeys(const CGxGradingAnimation& animation) {
    CGxString text = "<keys>\n";
    animation.WriteAnimationXML(text, 2);
    return text + "</keys>";
}

bool ReadKeys(CGxGradingAnimation& animation, const CGxString& text, std::unique_ptr<CGxError>& error) {
    for (Element reader(text); reader.bReadChild();)
        if (reader.bIsTag("keyframe") ? !animation.bReadKeyframeXML(reader, error) : !reader.bSkipElement())
            return false;
    return true;
}

TEST(GradingText, HoldsTheKeysOfAnAnimation) {
    CGxGradingAnimation animation(EditedGrading()), read;
    animation.GetData().SetTime(2.5);
    animation.ToggleKey();
    animation.GetData().poGetLeftKey()->dEaseIn = 0.25;
    const CGxString text = TextOfKeys(animation);
    std::unique_ptr<CGxError> error;
    ASSERT_TRUE(ReadKeys(read, text, error) && ReadKeys(read, text, error)) << "keys replace those at their times";
    EXPECT_EQ(TextOfKeys(read), text);

    // Held keys show from the same frame on as before, whatever the last digit of their times has become.
    for (const double rate : {24.0, 30.0, 30000 / 1001.0})
        for (int frame = 1; frame < 60'000; frame += frame < 200 ? 1 : 997) {
            CGxGradingAnimation held, loaded;
            held.GetData().SetTime(frame / rate);
            held.ToggleKey();
            held.ToggleKey();
            ASSERT_TRUE(ReadKeys(loaded, TextOfKeys(held), error));
            // The key's own frame is reached once from the later frame and once from the earlier
            // one. The key index is 1 from the held key on and 0 before it, where the animation's
            // first key still counts, hence the comparison with a truth value.
            for (const int shown : {frame + 1, frame, frame - 1, frame}) {
                loaded.GetData().SetTime(shown / rate);
                ASSERT_EQ(loaded.GetData().nGetKeyIndex(), shown >= frame) << shown << " / " << rate;
            }
        }

    const struct : IGxTimeMapping {
        double fMapTime(double time) const override { return 2 * time + 1; }
        double fMapTimeBack(double time) const override { return (time - 1) / 2; }
    } mapping;
    // Times are doubled and moved by one on their way into the text: the key at 2.5 is written as
    // 2 * 2.5 + 1 = 6, and the mask's own keys at 2 and 6 become 5 and 13. The keys themselves
    // keep their times.
    animation.SetTimeMapping(&mapping);
    EXPECT_EQ(Ask("print(*[e.tag for e in root], *map(show, root[2][:5]), "
                  "show(root[2].findall('shader')[27].find('.//inner')))",
                  TextOfKeys(animation)),
              "name keyframe keyframe time=\"6\" tween=\"1\" easein=\"0.25\" easeout=\"1\" selectedlayer=\"27\" "
              "inner=\"linear,value:0,0@5;5,5@13\"\n");
    animation.SetTimeMapping(nullptr);
    EXPECT_EQ(TextOfKeys(animation), text);

    EXPECT_FALSE(ReadKeys(read, "<k>\n <keyframe></keyframe></k>", error));
    EXPECT_TRUE(error->sGetText() == "Empty <keyframe> tag in grading definition" && error->nGetLine() == 2 &&
                error->nGetColumn() == 22);
    EXPECT_FALSE(ReadKeys(read, "<k><keyframe><base></base></keyframe></k>", error));
    EXPECT_EQ(error->sGetText(), "Backwards compatibility with older GXCPs is currently not implemented.");
    // A key without a tween element is tweened, and an ease of 3.5 is cut to 1. The key at time 1
    // takes index 1, between the two that were read before and outlived both failures.
    ASSERT_TRUE(ReadKeys(read, "<k><keyframe><time>1</time><easein>3.5</easein></keyframe></k>", error));
    EXPECT_TRUE(read.GetData().nGetKeyCount() == 3 && read.GetData().poGetKey(1)->bTween &&
                read.GetData().poGetKey(1)->dEaseIn == 1);
}

TEST(GradingText, MakesALookWithATable) {
    std::vector<float> baked;
    for (const auto& entry : lut_testing::Entries(lut_testing::Mixed, 3, lut_testing::Order::RedFastest))
        baked.insert(baked.end(), entry.begin(), entry.end());
    const auto grading = EditedGrading();
    grading->nAppendLayer(std::make_unique<Layer>("GANTRIX.ColorSpace"));
    CGxString text = "before", again;
    grading->WriteLookText(text, Vignette(7).poGet(), 3, baked.data());
    EXPECT_EQ(Ask("print(*[e.tag for e in root], show(root[0][27].find('shadermask/midpoint')), show(root[1][0]),\n"
                  "      [len(line) for line in root[1][1].text.split()][-3:])",
                  text),
              "shaders LUT midpoint=\"7\" size=\"3\" [64, 64, 9]\n");
    CGx3DLUT lut;
    ASSERT_TRUE(lut_testing::Load(lut, text.pcGetText()));
    EXPECT_LT(lut_testing::LargestError(lut_testing::Through(lut), lut_testing::Mixed), 1e-6);

    Grading read, withoutColorSpace;
    uint32_t size = 0;
    // The last argument decides whether the colour space layer is kept, so the second grading has
    // one layer less. `size` receives the edge length of the table, which the rewriting below
    // hands on together with the same floats.
    ASSERT_TRUE(read.bReadLookXML(text, size, true) && withoutColorSpace.bReadLookXML(text, size, false));
    EXPECT_EQ(withoutColorSpace.nGetLayerCount(), read.nGetLayerCount() - 1);
    read.WriteLookText(again, nullptr, size, baked.data());
    EXPECT_EQ(again, text);
    Grading().WriteLookText(again, Vignette().poGet(), 3, nullptr);
    EXPECT_EQ(again, "<?xml version=\"1.0\" ?>\n<look>\n  <shaders>\n  </shaders>\n</look>\n");
}

TEST(GradingText, OfALookGivesItsFirstMaskToAllLayers) {
    Grading read;
    uint32_t size = 0;
    const CGxString layer = "<shader><name>a</name></shader>";
    for (const CGxString& text :
         {CGxString(), CGxString("<look></look>"), "<look><shaders>" + layer + "<base></base></shaders></look>"})
        EXPECT_FALSE(read.bReadLookXML(text, size, false)) << text.View();
    // Neither the layer in the ASC section nor the grading1d element counts, so two layers remain.
    // Of the two masks the first, with midpoint 7, goes to the layers, and the second layer is
    // linked.
    ASSERT_TRUE(read.bReadLookXML("<look><mask><midpoint>7</midpoint></mask><mask><midpoint>8</midpoint></mask><ASC>" +
                                      layer + "</ASC><shaders><grading1d>1</grading1d>" + layer + layer +
                                      "</shaders></look>",
                                  size, false));
    ASSERT_EQ(read.nGetLayerCount(), 2u);
    EXPECT_TRUE(read.poGetLayer(1)->GetData().bLinked);
    EXPECT_EQ(read.poGetLayer(1)->poGetShadingMask()->GetVignette().fMidpoint, 7);
}

TEST(GradingText, ThatIsCutOffFailsAndChangesNothing) {
    const auto grading = EditedGrading();
    grading->RemoveColorGroup();
    grading->RemoveLayer(1);
    grading->SetLayerVisible(0, true);
    const CGxString element = TextOf(*grading), keys = TextOfKeys(CGxGradingAnimation(grading));
    CGxString look;
    grading->WriteLookText(look, nullptr, 0, nullptr);
    Grading untouched;
    CGxGradingAnimation animation;
    uint32_t size = 0;
    std::unique_ptr<CGxError> error;
    for (unsigned length = 1; length < element.nGetLength() - 1; ++length)
        EXPECT_THROW(ReadGrading(element.sMid(0, length)), CGxXMLParseError);
    // Stopping before the first end tag of a keyframe keeps every prefix inside the first key. A
    // longer one could hold a whole key, which the animation would be right to take.
    for (int length = 1; length < keys.nFind("</keyframe>"); length += 3)
        EXPECT_THROW(ReadKeys(animation, keys.sMid(0, length), error), CGxXMLParseError);
    // The look ends in a line break, so a text shortened by that alone would still be complete;
    // hence the limit. Unlike the reader of a plain grading, this one reports a cut-off text by
    // returning false and not by throwing.
    for (unsigned length = 1; length < look.nGetLength() - 1; ++length)
        EXPECT_FALSE(untouched.bReadLookXML(look.sMid(0, length), size, true));
    EXPECT_EQ(untouched.nGetLayerCount() + animation.GetData().poGetKey(0)->nGetLayerCount(), 0u);
}

CGxString NumbersOf(const Layer& layer) {
    CGxString numbers;
    for (const char* name : {"slope", "offset", "power"})
        for (const char* component : {".x", ".y", ".z"})
            numbers += CGxString(layer.poGetValue(name + CGxString(component))->dGetDouble(9), 9, false, true) + " ";
    return numbers + CGxString(layer.poGetValue("saturation")->dGetDouble(9), 9, false, true) + "\n";
}

TEST(ColorDecision, GivesTheNumbersOfItsFirstCorrection) {
    const CGxString list = R"(<?xml version="1.0" encoding="UTF-8"?>
<ColorDecisionList xmlns="urn:ASC:CDL:v1.01"><ColorDecision>
  <ColorCorrection id="A001 C002">
    <!-- by hand: log -> video -->
    <InputDescription/>
    <SOPNode>
      <Description>"Day 1", warmer</Description>
      <Slope>1.2345678 0.9	1.1</Slope>
      <Offset>
        -0.01 2e-2
        +0.03
      </Offset>
      <Power>1.0 1.25 .8</Power>
    </SOPNode>
    <SatNode><Saturation> 0.85
    </Saturation></SatNode>
  </ColorCorrection></ColorDecision><ColorDecision>
  <ColorCorrection><SatNode><Saturation>2</Saturation></SatNode></ColorCorrection>
</ColorDecision></ColorDecisionList>)";
    // The search ignores the namespace and stops at the first match in the document, hence the
    // first correction. Nine digits show whether the values stayed doubles: as a float, 1.2345678
    // would come out as 1.23456776.
    const std::string expected = Ask("print(*['%.9g' % float(x) for tag in ('Slope', 'Offset', 'Power', 'Saturation')\n"
                                     "        for x in root.find('.//{*}' + tag).text.split()])",
                                     list);
    const test_support::TemporaryFolder folder;
    for (const CGxString& source : {list, lut_testing::Write(folder / "a.CDL", list.pcGetText()),
                                    lut_testing::Write(folder / "a.cc", list.pcGetText())}) {
        const auto layer = Layer::poImportCDL(source);
        ASSERT_TRUE(layer && layer->bIsShader("ASC-Combined"));
        EXPECT_EQ(NumbersOf(*layer), expected.c_str());
    }
    // Components that are missing or are no numbers fall back to the neutral value of their place:
    // 1 for slope, power and saturation, 0 for offset. The unreadable x still takes up its place,
    // so the 2 after it stays the second offset.
    EXPECT_EQ(NumbersOf(*Layer::poImportCDL(
                  "<ColorCorrection><SOPNode><Slope>1.2 0.9</Slope><Offset>x 2</Offset></SOPNode></ColorCorrection>")),
              "1.2 0.9 1 0 2 0 1 1 1 1\n");
    EXPECT_TRUE(Layer::poImportCDL("<ColorCorrection id=\"a\"></ColorCorrection>")->bIsNeutral(false));
    for (const char* bad :
         {"", "\\missing.cc", "</ColorCorrection><ColorCorrection>", "<ColorCorrection><a></b></ColorCorrection>"})
        EXPECT_FALSE(Layer::poImportCDL(bad)) << bad;
}

CGxRef<CGxFraming> ReadFraming(const CGxString& text, std::unique_ptr<CGxError>& error) {
    Element reader(text);
    return CGxFraming::poReadXML(reader, error);
}

// The children come after the enable element, so another enable among them overrides the first, as
// one of the fitting cases does. The reason for a failure is dropped here.
CGxRef<CGxFraming> Framing(const CGxString& children) {
    std::unique_ptr<CGxError> error;
    return ReadFraming("<framing><enable>1</enable>" + children + "</framing>", error);
}

TEST(Framing, CutsScalesAndStretches) {
    using Size = CGxFraming::Size;
    // Of 1000 by 500 the crop leaves 600 by 400, and W300 then halves the width alone, which gives
    // 300 by 400.
    const auto framing =
        Framing("<crop>l100 r300 b100</crop><resample>W300</resample><pixelaspect>2,-1</pixelaspect><outputsize>W50% "
                "H10</outputsize>");
    const GxVector2 given = {3, 1};
    CGx2DTransformation own, disabled, withAspect, ofNothing;
    framing->BuildTransformation({1000, 500}, own, nullptr);
    CGx2DTransformation expected;
    // Half the difference of opposite cuts brings the centre of the remaining picture back to the
    // middle: (300 - 100) / 2 = 100 for the width and 100 / 2 = 50 for the height. The scale is
    // the resampling factor times the pixel aspect, whose -1 mirrors the height.
    expected.Translate({100, 50});
    expected.Scale({0.5 * 2, -1});
    EXPECT_EQ(std::memcmp(&own.forward, &expected.forward, sizeof own.forward), 0);
    EXPECT_EQ(framing->GetResampledSize({1000, 500}), (Size{300, 400}));
    EXPECT_EQ(framing->GetPixelAspectSize({301, 600}, nullptr), (Size{602, 600}));
    EXPECT_EQ(framing->GetOutputSize({1000, 500}), (Size{500, 10}));
    // The resampling factor is the target width over the source width, which does not exist for an
    // empty picture; the transformation has to stay the identity then.
    Framing("<resample>W300</resample>")->BuildTransformation({0, 0}, ofNothing, nullptr);
    EXPECT_TRUE(ofNothing.isIdentity && Framing("<outputfit>1</outputfit><crop></crop>")->bIsIdentity() &&
                !framing->bIsIdentity());

    const Snapshot enabled = SnapshotOf(*framing);
    framing->isEnabled = false;
    framing->BuildTransformation({1000, 500}, disabled, nullptr);
    framing->BuildTransformation({1000, 500}, withAspect, &given);
    EXPECT_TRUE(disabled.isIdentity && withAspect.scale == given);
    EXPECT_EQ(framing->GetOutputSize(framing->GetPixelAspectSize(framing->GetResampledSize({7, 5}), nullptr)),
              (Size{7, 5}));
    framing->poSetUndoData(enabled.poGet());
    EXPECT_TRUE(framing->isEnabled);
}

TEST(Framing, FitsIntoTheOutput) {
    // Content of 960 by 600 sits in the middle of a 1920 by 1080 canvas, so it starts at (1920 -
    // 960) / 2 = 480 and (1080 - 600) / 2 = 240. Fit 1 takes the smaller of 1280 / 1920 and 1024 /
    // 1080, fit 2 the larger, and fit 3 each for its own axis. The window is the output as seen
    // from the canvas and may reach beyond it: (720 - 1024) / 2 = -152. Far edges are start plus
    // rounded size: 228 + 569 = 797, though 840 * 1024 / 1080 is 796.4.
    const struct {
        const char* children;
        GxVector2 scale;
        CGxRect content, canvas, window;
    } cases[] = {
        {"", {1, 1}, {480, 240, 1440, 840}, {0, 0, 1920, 1080}, {320, 28, 1600, 1052}},
        {"<outputfit>1</outputfit>", {2 / 3.0, 2 / 3.0}, {320, 160, 960, 560}, {0, 0, 1280, 720}, {0, -152, 1280, 872}},
        {"<outputfit>2</outputfit>",
         {1024 / 1080.0, 1024 / 1080.0},
         {455, 228, 1365, 797},
         {0, 0, 1820, 1024},
         {270, 0, 1550, 1024}},
        {"<outputfit>3</outputfit>",
         {2 / 3.0, 1024 / 1080.0},
         {320, 228, 960, 797},
         {0, 0, 1280, 1024},
         {0, 0, 1280, 1024}},
        {"<outputfit>1</outputfit><enable>no</enable>",
         {1, 1},
         {320, 228, 960, 797},
         {0, 0, 1280, 1024},
         {0, 0, 1280, 1024}},
    };
    for (const auto& row : cases) {
        const auto framing = Framing(row.children);
        CGxRect content, canvas, window;
        framing->GetOutputRects({960, 600}, {1920, 1080}, {1280, 1024}, content, canvas, window);
        EXPECT_TRUE(content == row.content && canvas == row.canvas && window == row.window) << row.children;
        // Disabled framing has the rectangles of fit 3 but a scale of 1. An empty canvas gives 1
        // as well, as there is nothing to divide by.
        EXPECT_EQ(framing->GetOutputScale({1920, 1080}, {1280, 1024}), row.scale);
        EXPECT_EQ(framing->GetOutputScale({0, 0}, {1280, 1024}), (GxVector2{1, 1}));
    }
}

TEST(Framing, ComesBackFromItsTextOrNamesTheBadValue) {
    std::unique_ptr<CGxError> error;
    const CGxString full =
        TextOf(*Framing("<crop>16:9</crop><resample>fit W50% H50%</resample><pixelaspect>1.5,1</pixelaspect>"
                        "<outputfit>2</outputfit><outputsize>1920 1080</outputsize><other>1</other>"));
    for (const CGxString& text : {full, TextOf(CGxFraming())}) EXPECT_EQ(TextOf(*ReadFraming(text, error)), text);
    EXPECT_EQ(Ask("print(root.tag, *[e.tag for e in root], show(root[3]), show(root[4]))", full),
              "framing enable crop resample pixelaspect outputfit outputsize pixelaspect=\"1.5,1\" outputfit=\"2\"\n");
    for (const auto& [child, what] : {std::pair("enable", "enable value"),
                                      {"crop", "crop definition"},
                                      {"resample", "resample definition"},
                                      {"pixelaspect", "pixel aspect ratio"},
                                      {"outputfit", "output fit value"},
                                      {"outputsize", "output size definition"}}) {
        // `child` is a plain pointer, so it is compared through a CGxString to get at the
        // characters and not the address. The output fit is a number and gets one beyond the fits
        // tried above.
        EXPECT_FALSE(ReadFraming(
            "<f>" + CGxString::sXMLElement(child, 0, child == CGxString("outputfit") ? "4" : "?") + "</f>", error));
        EXPECT_EQ(error->sGetText(), "Invalid " + CGxString(what) + " in <framing> section");
    }
}

} // namespace
} // namespace GradingTextsTest
