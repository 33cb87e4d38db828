/*
 * Parses small template texts and compares what they declare with one-line descriptions. Processed
 * carries everything a parse fills, so a second parse on the same object meets what the first one
 * left. The later tests turn to the parser's neighbours: the choice between conditional texts, the
 * shader manager over a temporary folder, and the template cache under four threads. A file must
 * exist before the scan that should list it, while its text is read at the first request.
 */
#include "shaders/GxSimpleTemplateParser.h"

#include "../support/EncipheredText.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxShaderManager.h"
#include "shaders/GxTemplateCache.h"
#include "support/TemporaryFolder.h"
#include "zelcore/FileSupport.h"
#include "zelcore/Trace.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <sstream>
#include <thread>

namespace TemplateParserTest {
namespace {

struct Processed : CGxSimpleTemplateParser::SCachedTemplate {
    // Returns the object itself, so a temporary can be parsed and described in one expression.
    // Without withScript the parser gets null, and oScript keeps what an earlier call put there.
    Processed& Process(const std::string& text, bool withScript = true) {
        parser.ProcessTemplate(text.c_str(), &storage, &oTextures, &oLookupTables, withScript ? &oScript : nullptr,
                               &sPasses, &fMinPixelSize);
        return *this;
    }

    /// Sorted. A value's default follows it behind a "|" where the two differ.
    std::string Describe() const {
        std::set<std::string> items;
        const auto add = [&](const auto&... parts) {
            // A new stream for each item keeps the std::hex of a texture's target from spilling
            // into later numbers.
            std::ostringstream item;
            (item << ... << parts);
            items.insert(item.str());
        };
        for (uint32_t i = 0; i < storage.nGetValueCount(); ++i) {
            const CGxValue& value = *storage.poGetValueAt(i);
            // A value of 0 with default 1 reads "c=0|1"; an empty default leaves a bare "|", as in
            // "a=0|".
            const CGxString other = value.sGetDefault() == value.sGetString() ? "" : "|" + value.sGetDefault();
            add(value.sGetName().View(), '=', value.sGetString().View(), other.View());
        }
        for (const auto& [name, texture, hash] : oTextures)
            add("texture:", name->View(), ',', texture->sFile.View(), ',', texture->nUnit, ',', std::hex,
                texture->nTarget, ',', texture->bClampX, texture->bClampY, texture->bClampZ, ',',
                texture->bInterpolate);
        for (const auto& [name, table, hash] : oLookupTables)
            add("table:", name->View(), ',', table->nGetUnit(), ',', table->nGetLineCount());
        if (!sPasses.bIsEmpty()) add("passes:", sPasses.View(), ',', fMinPixelSize);
        std::string text;
        for (const std::string& item : items) text += (text.empty() ? "" : " ") + item;
        return text;
    }

    CGxSimpleTemplateParser parser;
    Tinctora::CGxMetaDataStorage storage;
};

using test_support::Enciphered;

// When sliders share a name, whatever its case, the first keeps its value. A second lut tag moves
// the table to its own unit. A second texture tag sets unit and target, but the file stays the one
// already stored as the value.
TEST(TemplateParser, TakesTheDeclarations) {
    const std::pair<const char*, const char*> cases[] = {
        {"<shader name=A>", "passes:A,0"},
        {"<shader name=A secondpass=B minpixelsize=0.5>", "passes:A;B,0.5"},
        {"<shader name=A passes=\"x ? C : D\" secondpass=B MinPixelSize=no>", "passes:x ? C : D,0"},
        {"<SLIDER name=Gain default=0.25><slider name=gain default=3></slider>", "Gain=0.25"},
        {"<hwvalue name=a default=0.25 noop=1><hwslider name=b><editbox name=c default=x noop=what>",
         "a=0.25|N0.25 b=1 c=1"},
        {"<dropdown name=__alphamask><dropdown name=__vectormask><dropdown name=d default=2><button name=b><gang "
         "name=g>",
         "d=2"},
        {"<checkbox name=a default=yes><checkbox name=b default=2.5><checkbox name=c>", "a=1 b=2.5 c=0"},
        {"<extern name=v default=\"0.1, 2,x, 4\">", "v.a=4 v.b=1 v.g=2 v.r=0.1"},
        {"<extern name=v default=0,0,0><extern name=w default=,5>", "v.b=0 v.g=0 v.r=0 w.b=1 w.g=5 w.r=1"},
        {"<extern name=v.x default=0,0,0><extern name=w default=-3>", "v.x=1 w=-3"},
        {"<colorwheel name=tint.r default=\" 0.5 , +2 \"><colorpicker name=a.b.r>", "tint.X=0.5 tint.Y=2 tint.Z=1"},
        {"<hwcolor name=a default=2x,3,4><colorselector name=b default=0,nan,0>",
         "a.X=2 a.Y=1 a.Z=1 b.X=0 b.Y=1 b.Z=1"},
        {"<printerlights name=p default=1,2,3>", "p.X=0 p.Y=0 p.Z=0"},
        {"<hwvector name=\"a, b.y ,c\" default=3,4,5><hwvector name=d,e>", "a.X=3 b.y=4 c.X=5"},
        {"<curveeditor name=c.r max=4 noop=1>", "cMax=4 cMin=0"},
        {"<rangewheel name=m range=r.x tolerance=t defaultrange=1,2 defaulttolerance=3>",
         "m.X=0 m.Y=0 m.Z=0 r.X=1 r.Y=2 r.Z=0 t.X=3 t.Y=0 t.Z=0"},
        {"<rangecontrol name=m range=r tolerance=r enable=e invert=i defaultinvert=on>",
         "e.X=1 e.Y=1 e.Z=1 i=1 m.X=180 m.Y=0.5 m.Z=0.5 r.X=0 r.Y=0 r.Z=0"},
        {"<rangewheel name=m range=r><rangecontrol name=m range=r tolerance=t><rangecontrol name=m range=r enable=e>",
         ""},
        {"<tabbar tabs=A,B,C variables=a default=b>", "Tab2=1| Tab3=0| a=0|"},
        {"<tabbar tabs=A,B variables=,b><tabbar variables=c>", "Tab1=1| b=0|"},
        {"<slider name=b default=2><slider name=c><tabbar tabs=A,B,C variables=a,b,c>", "a=0| b=2 c=0|1"},
        {"<texture name=t unit=2 default=a.cube>", "t=a.cube| texture:t,a.cube,2,806f,111,1"},
        {"<texture name=t unit=15 type=rect wrap=wrap wrapy=CLAMP interpolate=1>", "t= texture:t,,15,84f5,010,0"},
        {"<texture name=t unit=1 type=2D wrapz=no interpolate=0>", "t= texture:t,,1,de1,110,0"},
        {"<texturelist name=t unit=1 default=a><texture name=t unit=3 type=line default=b>",
         "t=a| texture:t,a,3,de0,111,1"},
        {"<texturelist name=t unit=6 wrap=wrap>", "t= texture:t,,6,0,111,1"},
        {"<texture name=a><texturelist name=b unit=16><lut name=c unit=0><lut name=d unit=-1>", ""},
        {"<lut name=l unit=1><lut name=L unit=2><lookup lut=l function=softknee variables=a,b swizzle=1023r>",
         "table:l,2,1024"},
        {"<lut name=l unit=2><lookup lut=l function=Other swizzle=5r><lookup lut=m function=Fade swizzle=5r><lookup "
         "lut=l function=Fade swizzle=0r,1024g>",
         "table:l,2,0"},
        {"<IF any><slider name=a><else><slider name=b></IF>", "b=1"},
    };
    for (const auto& [text, declared] : cases) EXPECT_EQ(Processed().Process(text).Describe(), declared) << text;
}

TEST(TemplateParser, KeepsPresentValuesAndMirrorsThemIntoTheScript) {
    Processed processed;
    // These values exist before the parse, so gain must stay 3 despite its default of 2, and the
    // texture must take mine.cube instead of x.
    processed.storage.SetDouble("gain", 3, "");
    processed.storage.SetString("film", "mine.cube", "");
    // The colour's middle part is 5, so the script yields 3 * 5 = 15. If the second block's script
    // replaced the first, out would be 0.
    processed.Process(
        "<slider name=gain default=2><colorwheel name=c default=4,5,6><texture name=film unit=1 default=x>"
        "<GANTRIXSCRIPT>out = gain * c.y;</GANTRIXSCRIPT><GANTRIXCRIPT>out = 0;</GANTRIXCRIPT>");
    ASSERT_TRUE(processed.oScript.bRun());
    EXPECT_EQ(processed.oScript.fGetVariable("out", -1), 15);
    EXPECT_EQ(processed.oScript.fGetVariable("film", -1), -1);
    EXPECT_EQ(processed.oTextures.poFind("film")->sFile, "mine.cube");
    EXPECT_EQ(processed.storage.poGetValue("gain")->dGetDefault(), 2);

    // The parser gets null for the script, so the broken text cannot reach oScript and the one
    // from the first parse still runs. The default moves on to 7 all the same.
    processed.Process("<slider name=gain default=7><GANTRIXSCRIPT>broken(</GANTRIXSCRIPT>", false);
    EXPECT_EQ(processed.storage.poGetValue("gain")->dGetDefault(), 7);
    EXPECT_TRUE(processed.oScript.bRun());
}

TEST(TemplateParser, DeciphersScriptsAndTracesBrokenOnes) {
    const auto block = [](const std::string& bytes, bool hex) {
        CGxString text;
        text.SetBinary(bytes.data(), bytes.size(), hex);
        return "<GANTRIXCRIPT>" + std::string(text) + "</GANTRIXCRIPT>";
    };
    const std::string secret = Enciphered("out = 6 * 7; // more than one block");
    // The last text begins with a block of five bytes, too short for the cipher; the parser must
    // pass over it and use the next.
    for (const std::string& text :
         {block(secret, true), block(secret, false), block("short", true) + block(secret, true)}) {
        Processed processed;
        EXPECT_TRUE(processed.Process(text).oScript.bRun());
        EXPECT_EQ(processed.oScript.fGetVariable("out", -1), 42);
    }

    std::string traced;
    // The sink refers to the local string, so it has to be removed before the test ends.
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { traced += text; });
    zelcore::debug::SetTraceLevel("GANTRIX", 5);
    EXPECT_FALSE(Processed().Process("<shader name=Mine><GANTRIXSCRIPT>a = (;</GANTRIXSCRIPT>").oScript.bRun());
    zelcore::debug::SetTraceLevel("GANTRIX", 0);
    zelcore::debug::SetTraceSink({});
    EXPECT_NE(traced.find("Mine"), traced.npos);
}

TEST(TemplateParser, ResolvesConditionalTexts) {
    CGxScriptParser script;
    script.bDeclareVariable("yes", nullptr, -1);
    // So close to zero that it counts as false, while the negative yes counts as true.
    script.bDeclareVariable("no", nullptr, 1e-10);
    // Choices nest: with yes true, "yes ? no ? A : B : C" leaves "no ? A : B", which gives B. An
    // unknown variable, a missing colon or an empty first branch yields an empty text.
    const std::pair<const char*, const char*> cases[] = {
        {" yes ? A;B : C ", "A;B"},
        {"no ? A : B", "B"},
        {"yes ? no ? A : B : C", "B"},
        {"no ? yes ? A : B : yes ? C : D", "C"},
        {"? A : B", ""},
        {"yes ? A", ""},
        {"no ? : B", ""},
        {"unknown ? A : B", ""},
    };
    for (const auto& [text, chosen] : cases) EXPECT_EQ(GxResolveConditionalText(text, &script).View(), chosen) << text;
}

class ShaderLibrary : public testing::Test {
protected:
    // Binary mode keeps the bytes as given. The unnamed stream closes at the end of its statement,
    // so a reader finds the whole file.
    void Write(const std::string& name, const std::string& bytes) {
        std::filesystem::create_directories((folder.Path() / name).parent_path());
        std::ofstream(folder / name, std::ios::binary) << bytes;
    }
    CGxString Root() const { return FromSystemPath(folder.Path().string()); }

    const test_support::TemporaryFolder folder;
};

TEST_F(ShaderLibrary, CataloguesTheFilesOfItsSubFolders) {
    // Each file holds its own name, so its text tells which file was read. The last entry makes a
    // directory called folder.gxtp, which must not pass for a template.
    for (const char* name :
         {"root.gxtp", "base/deep/deep.gxtp", "base/Twice.gxtp", "Legacy/twice.gxtp", "base/a.b.gxtp",
          "Velmont Color/panel.gxtp", "odd\xFF/odd.gxtp", "base/LOUD.GXTP", "base/real.afp", "base/real.nfp",
          "Legacy/real.nfp", "base/named.nfp", "base/folder.gxtp/x"})
        Write(name, name);
    CGxShaderManager manager(Root());
    const auto describe = [&](const char* name) -> std::string {
        CGxShaderTemplate* const file = manager.poFindTemplate(name);
        if (!file) return "none";
        EXPECT_TRUE(file->psGetText().bStartsWith(file->sFolderName + "/" + file->sName + "."));
        return std::string(file->sFolderName) + (file->bLegacy ? " legacy" : "") + (file->bBase ? " base" : "");
    };
    // The first round checks the constructor's scan, the second one made through a Dir object.
    // LOUD.GXTP is found in the first only, so a new scan replaces the catalogue instead of adding
    // to it.
    for (const bool byHost : {false, true}) {
        if (byHost) manager.ScanFolder(zelcore::filesupport::Dir(folder.Path()));
        for (const char* name : {"root", "deep", "folder", "real"}) EXPECT_EQ(describe(name), "none") << name;
        EXPECT_EQ(describe("TWICE"), "Legacy legacy");
        EXPECT_EQ(describe("a.b"), "base base");
        EXPECT_EQ(describe("panel"), "Velmont Color legacy");
        EXPECT_EQ(describe("odd"), "odd\xFF");
        EXPECT_EQ(describe("loud"), byHost ? "none" : "base base");
        // The .afp file wins over both .nfp files of that name. With an .nfp alone, the path still
        // ends in .afp, where no file exists, so the text is empty.
        EXPECT_EQ(manager.poFindShader("Real")->psGetText(), "base/real.afp");
        EXPECT_EQ(manager.poFindShader("named")->sPath, Root() + "\\base\\named.afp");
        EXPECT_EQ(manager.poFindShader("named")->psGetText(), "");
    }
    EXPECT_EQ(CGxShaderManager(Root() + "\\missing").poFindTemplate("panel"), nullptr);
}

TEST_F(ShaderLibrary, ReadsPlainAndEncipheredTextsOnce) {
    Write("Base/x.gxtp", "");
    Write("Base/x.afp", "");
    CGxShaderManager manager(Root());
    const auto expect = [&](const std::string& templateFile, const std::string& programFile, const char* text) {
        Write("Base/x.gxtp", templateFile);
        Write("Base/x.afp", programFile);
        EXPECT_EQ(manager.poFindTemplate("x")->psGetText().View(), text);
        EXPECT_EQ(manager.poFindShader("x")->psGetText().View(), text);
    };
    // The plain text has 32 characters, two blocks of 16. The explicit 7 keeps the zero byte and
    // the letters after it.
    const std::string secret = Enciphered("exactly two blocks of plain text"), cut("one\0two", 7);
    // The extra byte leaves an incomplete block, so the text is empty. That result is not kept:
    // the next call reads the corrected files without a flush.
    expect("GXTP" + secret + "!", "GXFP" + secret + "!", "");
    expect("GXTP" + secret, "GXFP" + secret, "exactly two blocks of plain text");
    // The files have changed, yet the old text stays until FlushTexts. The new one then ends at
    // its zero byte.
    expect(cut, cut, "exactly two blocks of plain text");
    manager.FlushTexts();
    expect(cut, cut, "one");

    CGxString text = "GXFP";
    CGxShaderManager::DecodeProgramText(text, 4, text.pcGetText());
    CGxShaderManager::LoadProgramFile(Root() + "\\missing", text);
    EXPECT_EQ(text, "GXFP");
}

TEST(TemplateCacheOnThreads, HasOneRecordForAName) {
    // The 3 passed below becomes __AlgorithmVersion, so a pixel size of 2 gives 2 + 3 = 5.
    constexpr char kText[] = "<GANTRIXSCRIPT>out = __PixelSize + __AlgorithmVersion;</GANTRIXSCRIPT>";
    std::array<const CGxSimpleTemplateParser::SCachedTemplate*, 4> builtIn{}, fromLibrary{};
    {
        // The threads join when this block ends, so the arrays are complete before they are read.
        // Each thread writes its own slots and needs no lock.
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < builtIn.size(); ++i)
            threads.emplace_back([&, i] {
                // Even and odd threads spell the name differently and must still get one record,
                // in either spelling.
                builtIn[i] = Tinctora::poGxGetCachedTemplate(i % 2 ? "Test.Cached" : "TEST.CACHED", 3, kText);
                fromLibrary[i] = Tinctora::poGxGetCachedTemplate("Soften", 3);
            });
    }
    ASSERT_TRUE(builtIn[0] && fromLibrary[0]);
    EXPECT_EQ(std::set(builtIn.begin(), builtIn.end()).size(), 1u);
    EXPECT_EQ(std::set(fromLibrary.begin(), fromLibrary.end()).size(), 1u);
    EXPECT_TRUE(bGxEqualNoCase(builtIn[0]->sPasses, "Test.Cached"));
    EXPECT_TRUE(fromLibrary[0]->sFolder.bEndsWith("\\Tinctora\\Base\\"));
    CGxScriptParser script = builtIn[0]->oScript;
    script.SetVariable("__PixelSize", 2);
    EXPECT_TRUE(script.bRun());
    EXPECT_EQ(script.fGetVariable("out", 0), 5);
    // Without a text the library has to know the name; __Marker gets no record even with one.
    EXPECT_EQ(Tinctora::poGxGetCachedTemplate("No such template", 3), nullptr);
    EXPECT_EQ(Tinctora::poGxGetCachedTemplate("__Marker", 3, kText), nullptr);
}

} // namespace
} // namespace TemplateParserTest
