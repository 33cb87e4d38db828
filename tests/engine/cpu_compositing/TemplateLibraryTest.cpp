/*
 * Renders layers made from shader templates onto a 48 by 48 chart and checks the pictures that
 * come out. ListTemplates finds the templates on disk, TextOf and Attributes pull the names of
 * their controls out of the text, and Graded renders one such layer. Its output is compared
 * through Shows, either with the chart itself or, by way of AsPainter, with an earlier render. One
 * test renders nothing and instead holds scripts, lookups and passes against the table of kernels.
 */
#include "../support/EncipheredText.h"
#include "Quorbit/ColorSpaces.h"
#include "Scene.h"
#include "cpu_kernels/KernelTable.h"
#include "shaders/GxPreparedLayer.h"
#include "shaders/GxShaderManager.h"
#include "shaders/GxTemplateCache.h"
#include "support/DebugEntry.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Trace.h"

#include <algorithm>
#include <boost/algorithm/string.hpp>
#include <cmath>
#include <fstream>
#include <set>

namespace TemplateLibraryTest {
using namespace compositing_test;

namespace {

constexpr int kSide = 48;

/// The names of the templates in one of the library's folders.
std::vector<std::string> ListTemplates(const char* folder) {
    std::vector<std::string> names;
    // A directory_iterator has no fixed order, so no test may depend on the order of the names.
    for (const auto& file : std::filesystem::directory_iterator(test_support::BuildFolder() + "/Tinctora/" + folder))
        if (file.path().extension() == ".gxtp") names.push_back(file.path().stem());
    return names;
}

std::string TextOf(const std::string& name) {
    return CGxShaderManager::poGetInstance()->poFindTemplate(name.c_str())->psGetText().pcGetText();
}

/// The value of an attribute in each tag of a kind that has it, leaving out tags with the text `unless`.
std::vector<std::string> Attributes(const std::string& text, const std::string& tag, const std::string& attribute,
                                    const char* unless = "\n") {
    std::vector<std::string> values;
    // The space after the tag name keeps longer names that start alike from matching.
    for (size_t at = 0; (at = text.find("<" + tag + " ", at)) != text.npos; ++at) {
        const std::string whole = text.substr(at, text.find('>', at) - at), start = attribute + "=\"";
        // Without the attribute this sum wraps round to a meaningless index, which goes unused
        // because the condition below fails first.
        const size_t first = whole.find(start) + start.size();
        if (whole.find(start) != whole.npos && whole.find(unless) == whole.npos)
            values.push_back(whole.substr(first, whole.find('"', first) - first));
    }
    return values;
}

/// Hues across, from dark to light downwards, with pale stripes, hard edges, grain and specks.
Color Chart(int x, int y) {
    // Two rows out of six are pale. The factors of room below reach at most 0.85 + 0.1 = 0.95, so
    // colours stay between 0 and 1: at a level of 0.03 they lie between 0.0015 and 0.0585.
    const float chroma = y % 6 < 2 ? 0.15f : 1, level = 0.03f + 0.94f * y / (kSide - 1),
                room = std::min(level, 1 - level);
    Color color = {0, 0, 0, 1};
    // x / 2 is a whole division, so the hue moves in steps two columns wide, and c / 3 sets the
    // channels a third of a turn apart.
    for (int c = 0; c < 3; ++c)
        color[c] =
            level + room * (0.85f * chroma * std::cos((x / 2 / 24.0f - c / 3.0f) * 6.2832f) + (x * y % 5 - 2) * 0.05f);
    return x % 17 == 8 && y % 11 == 5 ? Color{0.98f, 0.98f, 0.02f, 1} : color;
}

// The lamp covers pixels 20 to 23 both ways and gives effects that respond to values above 1
// something to work on.
Color ChartWithALamp(int x, int y) { return x / 4 == 5 && y / 4 == 5 ? Color{9, 6, 3, 1} : Chart(x, y); }

/// Without a space the engine isn't colour-aware.
Picture Graded(const std::string& name, const Painter& paint, const Values& values = {}, const VmSDKGuid& space = {}) {
    Scene scene;
    scene.size = {kSide, kSide};
    scene.SetFrame(Paint(paint, kSide, kSide));
    // Pixels that the render leaves out keep this flat value instead of passing for a copy of the
    // frame.
    scene.output = Paint(Flat(Scene::kUntouched), kSide, kSide);
    scene.engine.SetColorSpaceAware(space != VmSDKGuid());
    scene.frame->SetColorSpaceID(space);
    scene.output->SetColorSpaceID(space);
    AddLayer(*scene.grading, name.c_str(), values);
    EXPECT_TRUE(scene.Render());
    const float* const first = static_cast<const float*>(scene.output->pvGetData());
    EXPECT_TRUE(std::all_of(first, first + 4 * kSide * kSide, [](float value) { return std::isfinite(value); }));
    return std::move(scene.output);
}

// The painter refers to the picture, which must outlive it.
Painter AsPainter(const Picture& picture) {
    return [&](int x, int y) { return At(*picture, x, y); };
}

// Decides which of two opposite checks a template gets: effects must change the chart at their
// defaults, corrections must not. A new effect without the fx prefix has to be added to the set.
bool IsEffect(const std::string& name) {
    static const std::set<std::string> others = {"ArtifactRemover", "BleachBypass", "LumaToAlpha",     "OverRangeGlow",
                                                 "RGBtoLAlphaBeta", "Rec709toPQ",   "ScaledRedToGrey", "SolidFill"};
    return name.starts_with("fx") || others.contains(name);
}

TEST(TemplateLibrary, DefinesAllThatItsKernelsReadAndLeavesNoKernelOut) {
    std::string traced;
    zelcore::debug::SetTraceLevel("GANTRIX", 5);
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { traced += text; });
    const CGxCPUShaderContext context;
    const auto isCurve = [](const std::string& name) { return name.find("Curve") != name.npos; }; // texts of the layer
    std::set<std::string> reached;
    for (const char* folder : {"Base", "Velmont Color"})
        for (const std::string& name : ListTemplates(folder)) {
            SCOPED_TRACE(name);
            CGxPreparedLayer layer(CGxShaderParamStorage(name.c_str()), 3, {});
            char error[CGxScriptParser::kErrorSize] = {};
            EXPECT_TRUE(TextOf(name).find("<GANTRIXSCRIPT>") == std::string::npos || layer.oScript.bRun(error))
                << error;
            // exchange empties the text as it is compared, so a message is charged to the template
            // that caused it and not to the next one.
            EXPECT_EQ(std::exchange(traced, ""), "");
            // NAN is the fallback for a variable that the script lacks, so one whose value is
            // itself NaN counts as undefined too.
            const auto isDefined = [&](std::string_view variable) {
                return !std::isnan(layer.oScript.fGetVariable(variable, NAN));
            };

            for (const std::string& list : Attributes(TextOf(name), "lookup", "variables")) {
                // boost::split returns a reference to this vector, so it has to be declared
                // outside the loop over its result.
                std::vector<std::string> variables;
                for (const std::string& variable : boost::split(variables, list, boost::is_any_of(",")))
                    EXPECT_TRUE(variable.empty() || isCurve(variable) || isDefined(variable)) << variable;
            }
            EXPECT_FALSE(layer.asPasses.empty());
            for (const CGxString& pass : layer.asPasses) {
                if (pass == "GANTRIX.LUT.Adaptive") continue; // the engine chooses by the table
                const SGxKernel* const kernel = poGxFindKernel(pass.View(), context);
                ASSERT_TRUE(kernel) << pass.View();
                reached.insert(kernel->pcName);
                for (const SGxKernel::SVariable& variable : kernel->variables)
                    EXPECT_TRUE(!variable.pcName || isDefined(variable.pcName)) << variable.pcName;
            }
        }
    zelcore::debug::SetTraceSink({});

    const char* const runByTheEngine[] = {
        "RAWGain",        "AlexaLogC.",           "GANTRIX.ColorSpace", "GANTRIX.LUT.",
        "FloatingWindow", "VmColor.SecondaryKey", "GANTRIX.BadTexture", "SourceCopy",
        "HQDeBayer",      "BayerMosaic"};
    for (const SGxKernel* kernel : GxGetKernels(false)) {
        const std::string name = kernel->pcName;
        const auto begins = [&](const char* start) { return name.starts_with(start); };
        EXPECT_TRUE(reached.contains(name) || kernel->nChannels == 1 || std::ranges::any_of(runByTheEngine, begins))
            << name;
    }
}

TEST(TemplateLibrary, CorrectionsAreNeutralAtTheirDefaultsAndEffectsShow) {
    const test_support::DebugEntry on("QB::ColorSpaceUtils::IsNewColorManagementEnabled", "true");
    for (const std::string& name : ListTemplates("Base")) {
        SCOPED_TRACE(name);
        if (IsEffect(name)) {
            EXPECT_FALSE(Shows(*Graded(name, ChartWithALamp), ChartWithALamp, 0.01f));
            continue;
        }
        // A layer at its defaults may be skipped, so its kernels are tried with a value that is next to nothing.
        std::vector<std::string> sliders = Attributes(TextOf(name), "slider", "name", "noop");
        // Just the first entry is nudged below, so a wheel counts here for templates without
        // sliders.
        for (const std::string& wheel : Attributes(TextOf(name), "colorwheel", "name", "noop"))
            sliders.push_back(wheel + ".x");
        // The published matrices to the matching space and back have four digits.
        const float tolerance = name.starts_with("GANTRIX.") ? 0.01f : 0.002f;
        EXPECT_TRUE(Shows(*Graded(name, Chart), Chart, tolerance));
        if (sliders.empty()) continue;
        const double neutral = poGxGetCachedTemplate(name.c_str(), 3)->oScript.fGetVariable(sliders[0], NAN);
        // The nudge of 1e-4 is far below the tolerance of at least 0.002. The empty id renders
        // without colour awareness, the other one with it.
        for (const VmSDKGuid& space : {VmSDKGuid(), QB::kACEScctSDKColorSpaceID})
            EXPECT_TRUE(Shows(*Graded(name, Chart, {{sliders[0].c_str(), neutral + 1e-4}}, space), Chart, tolerance))
                << sliders[0] << ", space " << int{space.bytes[2]};
    }
}

TEST(TemplateLibrary, EveryControlChangesThePicture) {
    for (const std::string& name : ListTemplates("Base")) {
        Values companions;
        // These values go into both renders, so a difference can come from the tested control
        // alone.
        if (name == "Secondary")
            companions = {{"GrayOut", 1}, {"RangeHLS1.x", 60}, {"RangeHLS1.y", 1}, {"RangeHLS1.z", 1}};
        const Picture before = Graded(name, ChartWithALamp, companions);
        std::vector<std::string> controls = Attributes(TextOf(name), "slider", "name", "noop");
        for (const std::string& wheel : Attributes(TextOf(name), "colorwheel", "name", "noop"))
            controls.push_back(wheel + ".x");
        for (const std::string& control : controls) {
            SCOPED_TRACE(name + " " + control);
            const double value = poGxGetCachedTemplate(name.c_str(), 3)->oScript.fGetVariable(control, NAN);
            Values values = companions;
            // Scaling would leave 0 where it is, so 0 becomes 0.7, while for instance 1 becomes
            // 0.6.
            values.push_back({control.c_str(), value == 0 ? 0.7 : value * 0.6});
            EXPECT_FALSE(Shows(*Graded(name, ChartWithALamp, values), AsPainter(before), 1e-3f));
        }
    }
}

TEST(TemplateLibrary, AnEncipheredTemplateRendersLikeThePlainOne) {
    const test_support::TemporaryFolder library;
    std::filesystem::create_directory(library / "Base");
    // The stream is a temporary that closes at the end of the statement, so the file is complete
    // before the manager reads it.
    std::ofstream(library / "Base/Secret.gxtp") << "GXTP" << test_support::Enciphered(TextOf("Primary"));
    CGxShaderManager manager((library / "").c_str());
    // Graded passes just a name, so the text is handed to the cache under that name first.
    poGxGetCachedTemplate("Secret", 3, manager.poFindTemplate("Secret")->psGetText().pcGetText());

    const Values values = {{"Contrast", 1.3}, {"gainLow.x", 1.2}};
    const Picture plain = Graded("Primary", Chart, values);
    // Makes sure the values do something; otherwise two untouched charts would pass the exact
    // comparison below.
    EXPECT_FALSE(Shows(*plain, Chart, 0.01f));
    EXPECT_TRUE(Shows(*Graded("Secret", Chart, values), AsPainter(plain), 0));
}

} // namespace
} // namespace TemplateLibraryTest
