/*
 * Checks the grading classes in two ways. The table-driven tests set up a small storage, layer,
 * grading or animation and compare what it reports with expected rows. The random tests apply the
 * same edits to a real object and to a plain model that copies everything by value, and compare
 * the two after each step. Snapshots run through both kinds: the classes share data until one side
 * writes, so restoring an old snapshot shows whether an edit leaked into shared state. Edits to
 * the real object and to its model must stay paired and use the same random draws, or the
 * comparison loses its meaning.
 */
#include "GradingTesting.h"

#include <algorithm>
#include <map>
#include <random>

namespace GradingTest {
using namespace grading_testing;

namespace {

// Each edit runs on a fresh copy of the same storage. It must change the copy, leave the source's
// text untouched, and be reversible through a snapshot taken beforehand.
TEST(MetaData, IsSharedUntilOneWrites) {
    CGxMetaDataStorage first, defaults;
    first.SetDouble("Gamma", 1.2, "1");
    first.SetString("__my name", "a \"b\"; c=d", "");
    defaults.SetDouble("gain", 3, "2.5");
    const std::function<void(CGxMetaDataStorage&)> edits[] = {
        [](auto& storage) { storage.SetString("gamma", "x", ""); },
        [](auto& storage) { storage.RemoveValues("none;__*"); },
        [](auto& storage) { storage.poGetWritableValueAt(1)->SetInt(7); },
        [&](auto& storage) { EXPECT_EQ(storage.poGetWritableValue("gain", &defaults)->dGetDefault(), 2.5); },
        [](auto& storage) {
            // A lookup can write too: reading the missing "lift" leaves the variable at 4 but adds
            // an entry, which is why the expected count for this edit is 3. "GAMMA" finds the
            // existing "Gamma" whatever its case and yields 1.2.
            double absent = 4, present = 4;
            storage.GetDouble("lift", absent, "0");
            storage.GetDouble("GAMMA", present, "0");
            EXPECT_TRUE(absent == 4 && present == 1.2);
        }};
    // Value counts after each edit, starting from two. "gamma" overwrites "Gamma", so 2; the "__*"
    // pattern removes one, so 1; SetInt changes a value in place, so 2; the last two edits each
    // add one, so 3.
    const uint32_t counts[] = {2, 1, 2, 3, 3};
    const CGxString before = first.sToString();
    for (size_t i = 0; i < std::size(edits); ++i) {
        CGxMetaDataStorage second(first);
        const Snapshot snapshot = SnapshotOf(second);
        // Pointer equality, not value equality: the copy still hands out the very same value
        // object, so nothing has been duplicated before the edit.
        EXPECT_EQ(second.poGetValue("gamma"), first.poGetValue("Gamma"));
        edits[i](second);
        EXPECT_TRUE(second.sToString() != before && first.sToString() == before) << i;
        EXPECT_EQ(second.nGetValueCount(), counts[i]);
        second.poSetUndoData(snapshot.poGet());
        EXPECT_EQ(second.sToString(), before);
    }
    // In the text form a space in a name becomes $$_ and a quote inside a value becomes $$', while
    // "; " and "=" stay as they are between the quotes. The parser therefore must not split at a
    // semicolon inside quotes.
    EXPECT_NE(before.nFind("__my$$_name=\"a $$'b$$'; c=d\";"), -1);
    // Pieces without a name and value are skipped as long as some pair follows. Text made up of
    // such a piece alone gives no storage at all, as the last check shows.
    const auto parsed = CGxMetaDataStorage::poFromString(";no pair;\n" + before);
    EXPECT_EQ(parsed->poGetValue("__my name")->sGetString(), "a \"b\"; c=d");
    EXPECT_EQ(parsed->sToString(), before);
    EXPECT_FALSE(CGxMetaDataStorage::poFromString("no pair"));
}

// Component suffixes are stored under one spelling: H and r become X, l becomes Y, S becomes Z and
// a becomes W. An unknown letter, a name with nothing before the dot and a name without a dot stay
// unchanged.
TEST(Layer, KnowsTheSpellingsOfComponents) {
    for (const auto& [name, mapped] : {std::pair("a.H", "a.X"),
                                       {"a.r", "a.X"},
                                       {"a.l", "a.Y"},
                                       {"a.S", "a.Z"},
                                       {"a.a", "a.W"},
                                       {"a.Q", "a.Q"},
                                       {".H", ".H"},
                                       {"aaH", "aaH"}}) {
        Layer layer;
        layer.SetDouble(name, 1, "");
        EXPECT_EQ(layer.poGetValueAt(0)->sGetName(), mapped);
        // The spelling used for writing must also find the value again, for reading and for
        // writing, although it is stored under the mapped name.
        EXPECT_TRUE(layer.poGetValue(name) && layer.poGetWritableValue(name, nullptr));
    }
}

TEST(Layer, EqualsWhatRendersTheSame) {
    // Each row edits a copy and tells whether it still counts as equal. Default texts, custom
    // name, mark and the case of the shader name do not matter, nor does a difference of 1e-10;
    // one of 1e-8 does. The text "1" equals the number 1, but "TEXT" differs from "text". The last
    // row differs because asking for the shading mask gives the layer one.
    const std::pair<std::function<void(Layer&)>, bool> cases[] = {
        {[](Layer& l) {
             l.SetDouble("a", 1 + 1e-10, "x"), l.SetCustomName("x"), l.SetMarked(true), l.SetShaderName("lut");
         },
         true},
        {[](Layer& l) { l.SetString("a", "1", ""); }, true},
        {[](Layer& l) { l.SetDouble("a", 1 + 1e-8, ""); }, false},
        {[](Layer& l) { l.SetString("b", "TEXT", ""); }, false},
        {[](Layer& l) { l.RemoveValues("b"); }, false},
        {[](Layer& l) { l.SetOpacity(0.99999f); }, false},
        {[](Layer& l) { l.SetActive(false); }, false},
        {[](Layer& l) { l.SetMaskMode(1); }, false},
        {[](Layer& l) { l.poGetShadingMask(); }, false},
    };
    Layer layer("LUT");
    layer.SetDouble("a", 1, "");
    layer.SetString("b", "text", "");
    for (const auto& row : cases) {
        Layer other(layer);
        row.first(other);
        EXPECT_EQ(Layer::bIsEqual(layer.GetData(), other.GetData()), row.second) << &row - cases;
    }
    // Both layers hold one value of 2, so this comparison fails if values are matched by position
    // or count without looking at their names.
    Layer gain("Primary"), gamma("Primary");
    gain.SetDouble("gain", 2, "1");
    gamma.SetDouble("gamma", 2, "1");
    EXPECT_FALSE(Layer::bIsEqual(gain.GetData(), gamma.GetData()));
}

TEST(Layer, TakesOnlyItsOwnKindOfSnapshotAndTellsOfIt) {
    auto layer = std::make_unique<Layer>("Primary");
    auto grading = std::make_unique<Grading>();
    const Listener ofLayer(GxGetLayerDistributor(), layer.get()), ofGrading(GxGetGradingDistributor(), grading.get());
    CGxMetaDataStorage plain;
    const Snapshot snapshots[] = {SnapshotOf(*layer), SnapshotOf(plain), SnapshotOf(*grading)};
    // Changes the layer after its snapshot was taken, so the first round has something to bring
    // back. The later rounds offer snapshots of a plain storage and of a grading, which must not
    // alter the restored name.
    layer->SetShaderName("Wheels");
    for (const Snapshot& snapshot : snapshots) {
        layer->poSetUndoData(snapshot.poGet());
        grading->poSetUndoData(snapshot.poGet());
        EXPECT_EQ(layer->GetData().sShaderName, "Primary");
    }
    // The listeners are declared outside the objects' lifetime and are read after both resets, so
    // that the closing "d" is part of what they heard.
    layer.reset();
    grading.reset();
    EXPECT_EQ(ofLayer.heard, "cccd");
    EXPECT_EQ(ofGrading.heard, "cd");
}

TEST(Layer, OutlivesItsGradingAsAFreeOne) {
    auto grading = std::make_unique<Grading>();
    for (const char* name : {"a", "b"}) grading->nAppendLayer(std::make_unique<Layer>(name));
    grading->LinkLayersToMask(Vignette().poGet());
    Layer* const follower = grading->poGetLayer(1);
    CGxShadingMask* const mask = follower->poGetShadingMask();
    // The mask comes from the follower but is the one its leader holds. Giving it back to the
    // leader must keep it alive and in use, even though the layer is replacing a mask with itself.
    grading->poGetLayer(0)->SetShadingMask(mask);
    EXPECT_TRUE(mask->nGetKind() == CGxShadingMask::kVignette && grading->bUsesMask(mask));
    // A copy of the follower stands alone, with no leader to look to, so it finds no mask.
    EXPECT_FALSE(Layer(*follower).poFindShadingMask());

    // The snapshot keeps the old layers alive. MakeDataUnique then gives the grading layers of its
    // own, which leaves the follower without an owner; without the snapshot the pointer would
    // dangle in the checks below.
    const Snapshot snapshot = SnapshotOf(*grading);
    grading->MakeDataUnique();
    EXPECT_FALSE(follower->poGetOwner());
    grading.reset();
    // With no owner to ask, the linked layer must still return a usable mask, and it is an empty
    // one.
    EXPECT_TRUE(follower->poGetShadingMask()->bIsEmpty());
}

// Each row puts one value with its default text into a fresh layer. What counts as changed depends
// on the shader: "_own" counts for Primary but not for Wheels, fxEmboss is not neutral even at its
// default, and a default starting with N makes the value 2 neutral. Curve points read as
// value@position, so HueLumCurve is neutral when flat at 1, SatSatCurve when flat at 0, and
// ToneCurvesBlue when it runs from 0 to 1.
TEST(Layer, IsNeutralWhileNothingIsChanged) {
    const struct {
        const char *shader, *name, *value, *defaultText;
        bool neutral;
        bool ignoreGrayOut = false;
    } cases[] = {
        {"primary", "gain", "1", "1", true},
        {"Primary", "gain", "1", "", false},
        {"Primary", "gain", "2", "1", false},
        {"Primary", "gain", "2", "N0.0", true},
        {"Primary", "TabIndex", "2", "", true},
        {"Primary", "_own", "2", "", false},
        {"Wheels", "_own", "2", "", true},
        {"BasicCorrection9", "mode", "Soft", "SOFT", true},
        {"Secondary", "GrayOutA", "1", "0", false},
        {"Secondary", "GrayOutA", "1", "0", true, true},
        {"SecondaryLayer", "NeutralGray", "1", "0", true, true},
        {"fxEmboss", "a", "1", "1", false},
        {"LUT", "LUT", "", "", true},
        {"LUT", "other", "1", "", true},
        {"LUT", "LUT", "a.cube", "a.cube", false},
        {"GANTRIX.ColorSpace", "InLUT", "*", "", true},
        {"GANTRIX.ColorSpace", "InLUT", "a", "a", false},
        {"GANTRIX.ColorSpace", "gain", "2", "1", false},
        {"ColorCurves", "HueLumCurve", "linear:1@0;1@1", "", true},
        {"ColorCurves", "LumSatCurve", "linear:1@0;1@1", "", false},
        {"ColorCurves", "SatSatCurve", "linear:0@0;0@1", "", true},
        {"ToneCurves", "ToneCurvesBlue", "cubic:0@0;1@1", "", true},
        {"ToneCurves", "ToneCurvesLuma", "cubic:0@0;.9@1", "", false},
        {"RGBCurves", "PrimaryRGBCurvesRed", "cubic:0@0;0@1", "", false},
    };
    for (const auto& row : cases) {
        Layer layer(row.shader);
        layer.SetString(row.name, row.value, row.defaultText);
        EXPECT_EQ(layer.bIsNeutral(row.ignoreGrayOut), row.neutral)
            << row.shader << ' ' << row.name << ' ' << row.value;
    }
    for (const char* shader : {"secondary", "GaussianBlur(Range)", "fxSobelOperator", "fxKuwaharaFilter(5x5)"})
        EXPECT_FALSE(Layer(shader).bIsPointShader()) << shader;
    EXPECT_TRUE(Layer("Primary").bIsPointShader());
}

// Expected flags are written as overall, low, mid, high, with a dot for an untouched range. The g
// component of gammaLMH means mid, and GrayOutLow touches nothing despite its ending.
TEST(Layer, TellsWhichRangesAPrimaryTouches) {
    for (const auto& [name, expected] : {std::pair("gammaLMH.g", "..m."),
                                         {"contrast", "o..."},
                                         {"gain.z", "o..."},
                                         {"gainLow.y", ".l.."},
                                         {"SatHigh", "...h"},
                                         {"GrayOutLow", "...."},
                                         {"other", "...."}}) {
        Layer layer("Primary");
        layer.SetDouble(name, 2, "1");
        // A value that equals its default must not raise the mid flag, even though 1 and "1.0" are
        // spelled differently.
        layer.SetDouble("gainMid", 1, "1.0");
        bool overall, low, mid, high;
        layer.GetPrimaryUsage(overall, low, mid, high);
        // Each bool indexes a two-character string, so false picks the dot and true picks the
        // letter.
        EXPECT_EQ((std::string{".o"[overall], ".l"[low], ".m"[mid], ".h"[high]}), expected) << name;
    }
}

// A qualifier with a range gains the missing middles and tolerances, with defaults that start with
// N. The middle that was set, 0.3, is kept, while the HLS3 tolerance that sat at its default of 9
// is replaced by 0. HLS4 has no range, so its tolerance stays 9/9.
TEST(Layer, GainsTheMiddlesAndTolerancesOfItsQualifiers) {
    Layer layer("Secondary");
    layer.SetDouble("RangeHLS3.L", 20, "");
    layer.SetDouble("ToleranceHLS3.H", 9, "9");
    layer.SetDouble("MiddleHLS3.S", 0.3, "");
    layer.SetDouble("ToleranceHLS4.H", 9, "9");
    layer.UpgradeHLSRanges();
    std::map<std::string, std::string> values;
    // The loop ends when the index runs past the last value and a null comes back. The map sorts
    // by name, so the storage order does not matter.
    for (uint32_t i = 0; const CGxValue* value = layer.poGetValueAt(i); ++i)
        values[value->sGetName().pcGetText()] = (value->sGetString() + "/" + value->sGetDefault()).pcGetText();
    EXPECT_EQ(values, (decltype(values){{"RangeHLS3.Y", "20/"},
                                        {"MiddleHLS3.X", "0/N180.0"},
                                        {"MiddleHLS3.Y", "0/N0.5"},
                                        {"MiddleHLS3.Z", "0.3/"},
                                        {"ToleranceHLS3.X", "0/N0.0"},
                                        {"ToleranceHLS3.Y", "1/N0.0"},
                                        {"ToleranceHLS4.X", "9/9"}}));
}

/** One letter a layer: brackets for a group, "]" hidden; L and l for a gamma above and below 1, H its recovery; P and p
 *  for a changed and a neutral primary, "-" a hidden one. "+" links the layer before it, "*" marks it. */
CGxRef<Grading> GradingOf(std::string_view letters) {
    // The number is written as the layer's Gamma against a default of 1.0, so 1 gives an unchanged
    // layer and any other number a changed one.
    const std::map<char, std::pair<const char*, double>> kinds = {
        {'(', {kGxGroupBegin, 1}}, {')', {kGxGroupEnd, 1}},   {']', {kGxGroupEnd, 1}},
        {'L', {"Linearize", 2.4}}, {'l', {"Linearize", 0.4}}, {'H', {"HighlightRecovery", 2.4}},
        {'P', {"Primary", 2}},     {'p', {"Primary", 1}},     {'-', {"Primary", 2}},
        {'n', {"noop", 2}}};
    auto grading = CGxRef<Grading>::Adopt(new Grading);
    Layer* last = nullptr;
    for (const char letter : letters) {
        // The two modifiers act on the layer made last, so a string must not start with one. They
        // are not keys of the table, so the next check skips them without making a layer.
        if (letter == '+') last->SetLinked(true);
        if (letter == '*') last->SetMarked(true);
        if (!kinds.contains(letter)) continue;
        last = grading->poGetLayer(grading->nAppendLayer(std::make_unique<Layer>(kinds.at(letter).first)));
        last->SetDouble("Gamma", kinds.at(letter).second, "1.0");
        last->SetVisible(letter != ']' && letter != '-');
    }
    return grading;
}

// Neutral layers, "noop" and hidden ones drop out, and so does a Linearize and recovery pair with
// nothing visible between. In "L(P]H" the P sits in a hidden group: it is not bypassed itself, yet
// the L and H around it are, and the whole grading is neutral. In "L(P)(p]H" the first group
// shows, so the pair stays.
TEST(Grading, BypassesWhatCannotShow) {
    const struct {
        const char *layers, *rendered;
        bool neutral;
    } cases[] = {
        {"", "", true},         {"pn-P", "P", false},    {"Lp-H", "", true},         {"LPH", "LPH", false},
        {"Ll", "", true},       {"lL", "lL", true},      {"Lp", "L", true},          {"(L)(pH)", "", true},
        {"L(P]H", "P", true},   {"L((P)]H", "P", true},  {"L(P)(p]H", "LPH", false}, {"(LP)((p)p]H", "LPH", false},
        {"L(H]P", "LP", false}, {"((P]P)", "PP", false}, {"P(p]", "P", false},
    };
    for (const auto& row : cases) {
        const auto grading = GradingOf(row.layers);
        std::string rendered;
        // Letter i stands for layer i, which holds because these strings contain no modifiers.
        // Brackets are left out of the result.
        for (uint32_t i = 0; i < grading->nGetLayerCount(); ++i)
            if (std::isalpha(row.layers[i]) || row.layers[i] == '-')
                if (!grading->poGetLayer(i)->bIsBypassed(false)) rendered += row.layers[i];
        EXPECT_EQ(rendered, row.rendered) << row.layers;
        EXPECT_EQ(grading->bIsNeutral(false), row.neutral) << row.layers;
    }
}

TEST(Grading, StartsWithANeutralColorGroup) {
    for (const auto& [version, shader] :
         {std::pair(1, "BasicCorrection"), {2, "BasicCorrection2"}, {7, "BasicCorrection3"}})
        EXPECT_EQ(Grading::poCreateDefaultGrading(version)->poGetLayer(4)->GetData().sShaderName, shader);
    const auto grading = Grading::poCreateDefaultGrading(3);
    // Exactly one of the two must hold: a layer is bypassed, or its shader name starts with two
    // underscores.
    for (const Layer* layer : grading->GetLayers())
        EXPECT_NE(layer->bIsBypassed(false), layer->GetData().sShaderName.bStartsWith("__"))
            << layer->GetData().sShaderName.View();
    EXPECT_TRUE(grading->bIsNeutral(false) && grading->bHasVectorMask() && grading->bHasOnlyPointShaders());
    EXPECT_EQ(grading->poGetLayer(23)->poFindShadingMask()->nGetKind(), CGxShadingMask::kVignette);

    // Changes a gray-out value inside the color group and appends a layer after it. The extracted
    // group has 27 layers and is neutral as long as gray-out is ignored.
    grading->poGetWritableLayer(20)->SetDouble("GrayOut", 1, "0");
    grading->nAppendLayer(std::make_unique<Layer>("KeyToAlpha"));
    EXPECT_TRUE(grading->bHasGrayOut() && grading->bHasToAlpha());
    const auto group = grading->poExtractColorGroup();
    EXPECT_TRUE(group->nGetLayerCount() == 27 && group->bIsNeutral(true) && !group->bIsNeutral(false));
    const Snapshot grayed = SnapshotOf(*group);
    group->ResetGrayOutAll();
    EXPECT_TRUE(group->bIsNeutral(false));
    // Stripping the internal values also removes what the color group is recognised by, so nothing
    // can be extracted afterwards. The snapshot brings it back, along with the gray-out.
    group->StripInternalValues();
    EXPECT_TRUE(!group->poExtractColorGroup() && group->poGetLayer(5)->nGetValueCount() == 1);
    group->poSetUndoData(grayed.poGet());
    EXPECT_TRUE(group->bHasGrayOut());

    // Takes away the last of the 27 layers, so the group is left open. Its end is then reported as
    // 26, the number of layers.
    group->RemoveLayer(26);
    EXPECT_EQ(group->nGetColorGroupEnd(), 26u) << "a group that is never closed";
    // The grading appears twice on purpose: the second call finds no color group and must leave
    // the one appended layer alone.
    for (Grading* emptied : {group.poGet(), grading.poGet(), grading.poGet()}) emptied->RemoveColorGroup();
    EXPECT_TRUE(group->nGetLayerCount() == 0 && grading->nGetLayerCount() == 1);
}

// A mark spreads over the whole run, which is a leader and the linked layers after it. In
// "PPP+P+*P+P" the marked layer is the fourth, so its leader, the second, and all up to the fifth
// get marked.
TEST(Grading, MarksWholeLinkedRuns) {
    for (const auto& [layers, marks] : {std::pair("PPP+P+*P+P", ".****."), {"PP*P+P", ".**."}, {"PP+PP*", "...*"}}) {
        const auto grading = GradingOf(layers);
        grading->MarkLinkedRuns();
        std::string marked;
        for (const Layer* layer : grading->GetLayers()) marked += ".*"[layer->GetData().bMarked];
        EXPECT_EQ(marked, marks);
        // The selected layer counts as marked. It is the first layer here and carries no mark in
        // these rows, hence the extra 1.
        EXPECT_EQ(grading->nCountMarkedLayers(), 1 + std::count(marked.begin(), marked.end(), '*'));
    }
}

// Random edits, beside a model that copies everything.

struct PlainLayer {
    // The order of the fields matters, since layers are built from positional lists, both in full
    // and from a shader name alone.
    std::string shader, name = "";
    double gain = 0, mask = 0; ///< a mask is known by its midpoint
    bool linked = false, visible = true, lockedVisible = false, marked = false;
    bool operator==(const PlainLayer&) const = default;
};

// Holds its layers by value, so a plain copy of it serves as a complete snapshot for the random
// tests.
struct PlainGrading {
    std::vector<PlainLayer> layers;
    size_t selected = 0;
    bool operator==(const PlainGrading&) const = default;

    static PlainGrading Of(const Grading& grading) {
        PlainGrading plain{{}, grading.nGetSelectedLayer()};
        for (const Layer* layer : grading.GetLayers()) {
            EXPECT_EQ(layer->poGetOwner(), &grading);
            const Layer::CShaderData& data = layer->GetData();
            const CGxValue* const gain = layer->poGetValue("gain");
            // Reads the mask stored in the layer itself, not the one found through a leader. A
            // linked layer therefore reads as 0, which is what Normalise and the edits keep in the
            // model.
            plain.layers.push_back({data.sShaderName.pcGetText(), data.sCustomName.pcGetText(),
                                    gain ? gain->dGetDouble(0) : 0,
                                    data.poShadingMask ? data.poShadingMask->GetVignette().fMidpoint : 0, data.bLinked,
                                    data.bVisible, data.bLockedVisible, data.bMarked});
        }
        return plain;
    }

    // The change in nesting depth at a layer: 1 for a group begin, -1 for a group end, 0 for
    // anything else.
    int Step(size_t i) const { return (layers[i].shader == kGxGroupBegin) - (layers[i].shader == kGxGroupEnd); }
    void Select(size_t i) { selected = layers.empty() ? 0 : std::min(i, layers.size() - 1); }
    // Keeps the selection on the same layer: with 2 selected, inserting at 2 makes it 3. In an
    // empty list the selection goes from 0 to 1, past the only layer, which the other methods read
    // as nothing selected.
    void Insert(size_t i, const PlainLayer& layer) {
        layers.insert(layers.begin() + i, layer);
        selected += selected >= i;
    }
    void Remove(size_t i) {
        layers.erase(layers.begin() + i);
        // Runs after the erase, so the size is already the new one. Of three layers with 2
        // selected, removing 0 gives 1, and removing 2 also gives 1 because 2 is now past the end.
        // The condition is a bool, so at most one is subtracted, and a selection of 0 stays.
        selected -= i < selected || (selected > 0 && selected >= layers.size());
    }
    void Normalise() {
        // Balances the number of begins and ends, without looking at their order. Missing begins
        // go to the front through Insert, which shifts the selection; missing ends are appended
        // and named "Untitled".
        int open = 0;
        for (size_t i = 0; i < layers.size(); ++i) open += Step(i);
        while (open < 0) ++open, Insert(0, {kGxGroupBegin});
        while (open > 0) --open, layers.push_back({kGxGroupEnd, "Untitled"});
        // Must follow the balancing: if a begin was put in front, that layer is now first and the
        // former first layer keeps its link. The masks come last, because a layer that is still
        // linked loses its own.
        if (!layers.empty()) layers[0].linked = false;
        for (PlainLayer& layer : layers) layer.mask *= !layer.linked;
    }
    void SetVisible(size_t i, bool visible) {
        // The new state is stored before the early return, so a linked layer still changes on its
        // own. It just does not carry others with it.
        if (std::exchange(layers[i].visible, visible) == visible || layers[i].linked) return;
        while (++i < layers.size() && layers[i].linked) {
            // The copy is needed because both new flags depend on the old ones. Hiding the leader
            // turns a visible follower into hidden with lockedVisible set, and showing it reverses
            // that. A follower that was hidden before stays hidden after both steps.
            const PlainLayer before = layers[i];
            layers[i].visible = visible && before.lockedVisible;
            layers[i].lockedVisible = !visible && before.visible;
        }
    }
    /// Marked layers that open no group, and all that a marked end closes.
    std::vector<bool> Taken() const {
        std::vector<bool> taken(layers.size());
        for (size_t i = 0; i < layers.size(); ++i) {
            // The selected layer counts as marked. A group begin is not taken for its own mark,
            // but it is when its end is.
            if (!(layers[i].marked || i == selected) || Step(i) > 0) continue;
            taken[i] = true;
            // Walks back from a group end until its begin is reached. For "(P)" with the end
            // marked, depth starts at 1, P leaves it at 1, and the begin is taken and brings it to
            // 0. A nested end raises the depth, an unmatched one stops at the front, and for an
            // ordinary layer the depth is 0 and the loop does not run.
            for (int j = int(i) - 1, depth = -Step(i); depth > 0 && j >= 0; depth -= Step(j--)) taken[j] = true;
        }
        return taken;
    }
    PlainGrading Copy() const {
        PlainGrading copy;
        const std::vector<bool> taken = Taken();
        for (size_t i = 0; i < layers.size(); ++i)
            if (taken[i]) copy.layers.push_back(layers[i]);
        const bool hasSelection = selected < taken.size() && taken[selected];
        // The new index is the number of taken layers ahead of the selected one. If the selected
        // layer was not taken, the index is set past the copied layers, which Paste reads as no
        // selection.
        copy.selected = hasSelection ? std::count(taken.begin(), taken.begin() + selected, true) : copy.layers.size();
        copy.Normalise();
        return copy;
    }
    // The source is taken by value on purpose: the list may be pasted into itself, and the
    // source's marks and wrapping change here.
    void Paste(size_t at, PlainGrading source, const std::string& group, bool merge, bool keepMarks) {
        const size_t count = source.layers.size();
        for (PlainLayer& layer : layers) layer.marked &= keepMarks;
        for (PlainLayer& layer : source.layers) layer.marked = true;
        // A named paste gets a new pair of group layers, unless merging is asked for and the
        // source already starts with a begin and ends with an end. The count check comes first, so
        // an empty source is not indexed; it is wrapped too and becomes an empty group.
        const bool wraps = !group.empty() && !(merge && count > 1 && source.Step(0) > 0 && source.Step(count - 1) < 0);
        // Added after the marking above, so the wrapping layers stay unmarked. The end layer is
        // the one that carries the group's name.
        if (wraps) source.layers.insert(source.layers.begin(), {kGxGroupBegin}), source.layers.push_back({kGxGroupEnd});
        if (!group.empty()) source.layers.back().name = group;
        for (size_t i = 0; i < source.layers.size(); ++i) Insert(at + i, source.layers[i]);
        // Moves the selection to the pasted counterpart, one further if a begin was put in front:
        // pasting at 3 with wrapping and source selection 1 gives 5. Otherwise the selection stays
        // as Insert shifted it.
        if (!keepMarks && source.selected < count) selected = at + wraps + source.selected;
        Normalise();
    }
};

// Applies one random edit to a grading and its model together. The draws depend on the seed alone,
// so a failing seed and step can be replayed.
class RandomEdits {
public:
    explicit RandomEdits(unsigned seed) : mRandom(seed) {}
    // Yields 0 up to count - 1. The count must not be 0.
    uint32_t Below(size_t count) { return uint32_t(mRandom() % count); }

    void Edit(Grading& real, PlainGrading& plain) {
        // An empty list has no layer to edit, so it goes to the list edits; otherwise half of the
        // edits do.
        if (plain.layers.empty() || Below(2)) return EditList(real, plain);
        uint32_t i = Below(plain.layers.size());
        PlainLayer& layer = plain.layers[i];
        const bool flag = Below(2);
        switch (Below(7)) {
        case 0:
            return real.poGetWritableLayer(i)->SetDouble("gain", layer.gain = Below(99), "");
        case 1:
            return real.SetLayerVisible(i, flag), plain.SetVisible(i, flag);
        case 2:
            // Linking a layer drops its own mask. Unlinking does not bring it back.
            return real.poGetWritableLayer(i)->SetLinked(layer.linked = flag), void(layer.mask *= !flag);
        case 3:
            return real.poGetWritableLayer(i)->SetMarked(layer.marked = flag);
        case 4:
            return real.RemoveLayer(i), plain.Remove(i);
        case 5:
            // Writes into the mask object itself, so it shows whether a writable layer has a mask
            // that no snapshot still shares. A layer without a mask is left alone.
            if (CGxShadingMask* mask = real.poGetWritableLayer(i)->GetData().poShadingMask.poGet())
                mask->GetVignette().fMidpoint = ++layer.mask;
            return;
        default:
            // A new midpoint is at least 1, so 0 can stand for no mask in the model.
            const double midpoint = flag ? 1 + Below(99) : 0;
            real.poGetWritableLayer(i)->SetShadingMask(flag ? Vignette(midpoint).poGet() : nullptr);
            // A mask set on a linked layer ends up on the head of its run, so the model clears
            // this layer and then walks back to the first one that is not linked.
            layer.mask = 0;
            while (i > 0 && plain.layers[i].linked) --i;
            plain.layers[i].mask = midpoint;
        }
    }

private:
    void EditList(Grading& real, PlainGrading& plain) {
        const char* const shaders[] = {kGxGroupBegin, kGxGroupEnd, "Primary", "Wheels", "LUT"};
        const char *const shader = shaders[Below(5)], *const group = Below(2) ? "named" : "";
        // One more than the last index is allowed, which means the end of the list.
        const uint32_t at = Below(plain.layers.size() + 1);
        const bool merge = Below(2), keepMarks = Below(2);
        real.MakeDataUnique(); // pasting clears marks in place
        // Pasting a list into itself can double it, so above 30 layers the edit is forced to be a
        // removal. Two of the eight numbers lead to a single insertion.
        switch (plain.layers.size() > 30 ? 0 : Below(8)) {
        case 0: {
            const std::vector<bool> taken = plain.Taken();
            uint32_t position = at;
            real.RemoveMarkedLayers(&position);
            // The position passed in must come back as the number of surviving layers ahead of it.
            // With the first and third of four taken, 3 becomes 1.
            EXPECT_EQ(position, std::count(taken.begin(), taken.begin() + at, false));
            // Goes backwards so that the indexes in the taken list stay right while layers
            // disappear.
            for (size_t i = taken.size(); i-- > 0;)
                if (taken[i]) plain.Remove(i);
            return plain.Normalise();
        }
        case 1:
            return real.SetSelectedLayer(at), plain.Select(at);
        case 2:
            return real.nAppendLayer(std::make_unique<Layer>(shader)), plain.layers.push_back({shader});
        case 3:
            // The clipboard outlives later edits to the grading it came from, so pasting it also
            // shows whether those edits leaked into the copy.
            mClipboard = real.poCopyMarkedLayers(), mPlainClipboard = plain.Copy();
            return;
        case 4:
            return real.InsertLayers(at, *mClipboard, group, merge, keepMarks),
                   plain.Paste(at, mPlainClipboard, group, merge, keepMarks);
        case 5:
            // The grading is source and target at once, so the real insertion must not read layers
            // it has just added.
            return real.InsertLayers(at, real, group, merge, keepMarks),
                   plain.Paste(at, plain, group, merge, keepMarks);
        default:
            return real.InsertLayer(at, std::make_unique<Layer>(shader)), plain.Insert(at, {shader});
        }
    }

    std::minstd_rand mRandom;
    // Starts as an empty grading, because a paste may be drawn before the first copy.
    CGxRef<Grading> mClipboard = CGxRef<Grading>::Adopt(new Grading);
    PlainGrading mPlainClipboard;
};

TEST(Grading, SurvivesRandomEditsAndUndo) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        RandomEdits random(seed);
        auto real = std::make_unique<Grading>();
        PlainGrading plain;
        // Begins with the empty state, so there is something to restore from the first step on.
        std::vector<std::pair<Snapshot, PlainGrading>> history = {{SnapshotOf(*real), plain}};
        for (int step = 0; step < 400; ++step) {
            // Of twenty numbers, three take a snapshot, one restores, one replaces the grading by
            // a copy and fifteen edit. Snapshots stay in the history after use, so one can be
            // restored repeatedly.
            const uint32_t choice = random.Below(20);
            if (choice < 3) {
                history.emplace_back(SnapshotOf(*real), plain);
            } else if (choice == 3) {
                const auto& past = history[random.Below(history.size())];
                real->poSetUndoData(past.first.poGet());
                plain = past.second;
            } else if (choice == 4) {
                real = std::make_unique<Grading>(*real); // the history is now that of a grading that is gone
            } else {
                random.Edit(*real, plain);
            }
            // Stops at the first difference, since all later steps would start from states that no
            // longer match.
            ASSERT_TRUE(PlainGrading::Of(*real) == plain) << "seed " << seed << ", step " << step;
        }
    }
}

struct PlainKey {
    double time = 0;
    bool tween = false;
    PlainGrading grading = {};
    bool operator==(const PlainKey&) const = default;
};

/// All times are whole numbers, and no two keys share one.
struct PlainAnimation {
    std::vector<PlainKey> keys = {{}};

    size_t Left(double time) const {
        // Index of the last key at or before the time, or 0 if all keys are later. With keys at 0,
        // 5 and 9, time 7 counts two keys and gives 1, and time -3 gives max(0, 1) - 1 = 0.
        return std::max<size_t>(std::count_if(keys.begin(), keys.end(), [&](auto& key) { return key.time <= time; }),
                                1) -
               1;
    }
    bool HasKey(double time) const { return keys[Left(time)].time == time; }
    void Add(PlainKey key, double time) {
        key.time = time;
        keys.insert(std::find_if(keys.begin(), keys.end(), [&](auto& other) { return other.time > time; }), key);
    }
    void Delete(double time) {
        if (HasKey(time)) keys.erase(keys.begin() + Left(time));
        // There is at least one key at any time: deleting the last one leaves a fresh key at 0
        // with an empty grading.
        if (keys.empty()) keys = {{}};
    }
};

void EditKeys(RandomEdits& random, CGxGradingAnimation& real, PlainAnimation& plain) {
    const double time = random.Below(12), other = random.Below(12);
    real.GetData().SetTime(time);
    const size_t left = plain.Left(time);
    switch (random.Below(9)) {
    case 0:
        return real.DeleteCurrentKey(), plain.Delete(time);
    case 1:
        return real.DeleteKey(other), plain.Delete(other);
    case 2:
        // Moving onto an occupied time is left out, because the model relies on no two keys
        // sharing one.
        if (plain.HasKey(other)) return;
        real.MoveKey(time, other);
        // The real call is made even without a key at this time and must then do nothing. In the
        // model the key is added before the old one is deleted, since deleting a sole key first
        // would put a fresh one in its place.
        if (plain.HasKey(time)) plain.Add(plain.keys[left], other), plain.Delete(time);
        return;
    case 3:
        real.ShiftKeyTimes(time - 6, false, true);
        for (PlainKey& key : plain.keys) key.time += time - 6;
        return;
    case 4:
        if (other == 0) real.ResetKeys(), plain = {};
        return;
    case 5:
    case 6:
        real.ToggleKey();
        // A new key tweens and takes over the grading of the key to its left. Toggling at an
        // existing key just flips its tween flag.
        if (!plain.HasKey(time)) return plain.Add({0, true, plain.keys[left].grading}, time);
        plain.keys[left].tween ^= true;
        return;
    default:
        // The left key is edited in place, so the data must be made unique first, or the edit
        // would reach the snapshots in the history.
        return real.MakeDataUnique(), random.Edit(*real.GetData().poGetLeftKey(), plain.keys[left].grading);
    }
}

TEST(GradingAnimation, SurvivesRandomEditsAndUndo) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        RandomEdits random(seed);
        CGxGradingAnimation real;
        PlainAnimation plain;
        std::vector<std::pair<Snapshot, PlainAnimation>> history;
        for (int step = 0; step < 400; ++step) {
            if (random.Below(3) == 0) history.emplace_back(SnapshotOf(real), plain);
            EditKeys(random, real, plain);
            if (!history.empty() && random.Below(20) == 0) {
                const auto& past = history[random.Below(history.size())];
                real.poSetUndoData(past.first.poGet());
                plain = past.second;
            }
            std::vector<PlainKey> keys;
            for (const auto& key : real.GetData().GetKeys())
                keys.push_back({key->dKeyTime, key->bTween, PlainGrading::Of(*key)});
            ASSERT_TRUE(keys == plain.keys) << "seed " << seed << ", step " << step;
            // Compares the animation's own cached position with one worked out afresh from the
            // time it reports.
            ASSERT_EQ(real.GetData().nGetKeyIndex(), plain.Left(real.GetData().dGetTime()));
        }
    }
}

CGxGradingAnimation::Key KeyAt(SGxKeyframeSettings settings) {
    auto key = CGxRef<Grading>::Adopt(new Grading);
    // Assigns just the keyframe part of the grading and leaves its layers as they are.
    static_cast<SGxKeyframeSettings&>(*key) = settings;
    return key;
}

TEST(GradingAnimation, BlendsAlongAHermiteCurve) {
    CGxGradingAnimation::CData keys(KeyAt({0}));
    // Added out of order on purpose. The sorted times are 0, 10, 20, 30, 40, 40, 50, with the
    // tweening key at 40 behind the held one because it was inserted later.
    for (const SGxKeyframeSettings settings :
         {SGxKeyframeSettings{10, true}, {20, true, 0, 0}, {40, false}, {30, true, 3, 0.5}, {40, true}, {50, true}})
        keys.InsertKeySorted(KeyAt(settings), /*afterEqual=*/true);
    // As a Bezier curve: the inner points lie a third of the slopes from the ends.
    const auto eased = [](double u) {
        // The key at 30 has a slope of 0.5 at the start of the segment and 3 at its end, so the
        // inner points are 0.5 / 3 and 1 - 3 / 3. At time 23, u is 0.3 and the blend is 0.0735 + 0
        // + 0.027 = 0.1005.
        return 3 * u * (1 - u) * (1 - u) * (0.5 / 3) + 3 * u * u * (1 - u) * (1 - 3.0 / 3) + u * u * u;
    };
    const struct {
        double time;
        uint32_t left;
        // The key on the right decides how a segment blends. Time 12 is 0.2 of the way to a key
        // with flat slopes, giving 3 * 0.04 - 2 * 0.008 = 0.104, while 39 is held by the key at
        // 40. A time 9e-10 short of 40 already counts as 40, one 2e-9 short does not, and of two
        // equal keys the last is the left one.
        double blend;
    } cases[] = {{-1, 0, 0},          {2.5, 0, 0.25}, {10, 1, 0},        {12, 1, 0.104},     {23, 2, eased(0.3)},
                 {29, 2, eased(0.9)}, {39, 3, 0},     {40 - 2e-9, 3, 0}, {40 - 9e-10, 5, 0}, {40, 5, 0},
                 {45, 5, 0.5},        {50, 6, 0},     {99, 6, 0}};
    for (const auto& row : cases) {
        keys.SetTime(row.time);
        EXPECT_EQ(keys.poGetLeftKey(), keys.poGetKey(row.left)) << row.time;
        // Where there is nothing to blend, on a key, in a held segment or outside the keys, there
        // is no right key.
        EXPECT_EQ(keys.poGetRightKey(), row.blend ? keys.poGetKey(row.left + 1) : nullptr) << row.time;
        EXPECT_NEAR(keys.dGetBlend(), row.blend, 1e-12) << row.time;
    }
    EXPECT_EQ(keys.InsertKeySorted(KeyAt({40}), /*afterEqual=*/false), 4);
    // Time 15 lies midway between 10 and 20 and goes to the earlier key.
    for (const auto& [time, nearest] : {std::pair(-5.0, 0u), {15, 1}, {15.1, 2}, {99, 7}})
        EXPECT_EQ(keys.nFindNearestKey(time), nearest);
    EXPECT_EQ(keys.nSearchKey(10, keys.GetKeys(), EGxSearchMode::kFirstGreater), 1u);
    // Replacing an existing key keeps the time of its place, 10. Index 8 is one past the last of
    // the eight keys, so that key is appended with its own time of 77.
    keys.SetKeyAt(1, KeyAt({77}));
    keys.SetKeyAt(8, KeyAt({77}));
    EXPECT_TRUE(keys.poGetKey(1)->dKeyTime == 10 && keys.poGetKey(8)->dKeyTime == 77);
}

TEST(GradingAnimation, ServesAKeyframeEditor) {
    // Declared before the animation, which holds a pointer to it, so it is still there when the
    // animation is destroyed.
    struct : IGxKeyframeEditor {
        void OnChanged() override { ++calls; }
        int calls = 0;
    } editor;
    auto animation = std::make_unique<CGxGradingAnimation>(GradingOf("PP+"));
    const Listener listener(GxGetGradingAnimationDistributor(), animation.get());
    animation->SetEditor(&editor);
    // A single key without moving parts is not animated, so this shift leaves it at 0.
    animation->ShiftKeyTimes(1, /*onlyIfAnimated=*/true, /*notify=*/true);
    uint32_t kind = 9, index = 9;
    EXPECT_EQ(animation->fGetFirstKeyTime(kind), 0);

    const auto mask = MovingMask();
    animation->GetData().poGetKey(0)->poGetLayer(1)->SetShadingMask(mask.poGet());
    EXPECT_TRUE(animation->GetData().bFindKeyOfMask(mask.poGet(), &index) && index == 0);
    const Snapshot snapshot = SnapshotOf(*animation);
    // This time the moving mask makes the shift apply: the sole key goes to 1 and the mask's next
    // key from 6 to 7. The snapshot still holds the old mask, so the animation must shift a copy,
    // and the old mask is no longer found in it.
    animation->ShiftKeyTimes(1, true, true);
    EXPECT_EQ(animation->GetData().poGetKey(0)->poGetLayer(1)->poGetShadingMask()->fGetNextKeyTime(4, kind), 7);
    EXPECT_EQ(mask->fGetNextKeyTime(4, kind), 6) << "the snapshot's";
    EXPECT_FALSE(animation->bIsAnimated() || animation->GetData().bFindKeyOfMask(mask.poGet()));

    animation->GetData().SetTime(3);
    animation->ToggleKey();
    EXPECT_TRUE(animation->GetData().bFindKeyOfLayer(animation->GetData().poGetLeftKey()->poGetLayer(0), &index) &&
                index == 1);
    EXPECT_TRUE(animation->fGetNextKeyTime(0, kind) == 1 && kind == GxKeyKind::kHeld);
    EXPECT_TRUE(animation->fGetNextKeyTime(1, kind) == 3 && kind == GxKeyKind::kInterpolated);
    // After the last key a time that is not later is returned, which tells the caller that there
    // is no next key.
    EXPECT_LT(animation->fGetNextKeyTime(3, kind), 3);
    animation.reset();
    EXPECT_EQ(editor.calls, 2);
    EXPECT_EQ(listener.heard, "ccd");
}

} // namespace
} // namespace GradingTest
