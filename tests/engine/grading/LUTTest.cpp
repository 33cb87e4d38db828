/*
 * Checks CGx3DLUT against plain formulas: a table is filled from a formula, then colours go
 * through Apply and must come out as the formula gives them, within a bound that fits the
 * interpolation. The same comparison follows a table through resampling, copying, its XML form,
 * the cache and many threads at once. The cache limit and the user settings belong to the whole
 * process, so the code that changes them sets them again afterwards: the fixture puts the limit to
 * 0 when it ends, and the OpenGL test switches float tables on.
 */
#include "LUTTesting.h"

#include "services/GxGlobalSettings.h"
#include "services/GxXMLFile.h"
#include "support/OpenGLContext.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <GL/gl.h>
#include <GL/glext.h>

#include <set>
#include <thread>

namespace LUTTest {
using namespace lut_testing;

namespace {

// Fills the table in the order in which the class keeps it, four floats an entry with alpha 1.
// Entries divides by size - 1, so a size of 1 must not be asked for here. BlueFastest would make a
// cube too, but with its red and blue axes exchanged.
CGx3DLUT Table(const Formula& formula, int size, Order order = Order::RedFastest) {
    CGx3DLUT lut;
    EXPECT_TRUE(lut.bSetSize(size, order != Order::Row));
    float* next = lut.pfGetWritableTable();
    for (const Color& entry : Entries(formula, size, order)) {
        next = std::copy(entry.begin(), entry.end(), next);
        *next++ = 1;
    }
    return lut;
}

TEST(LUT, EndsAtTheEdgesOfItsDomain) {
    // With the domain 1 to 3, place is (input - 1) / 2. The input 0.75 gives -0.125, half a cell
    // of a five-point table, and continues the first segment; 0.5, a whole cell below, gives the
    // first entry, as not-a-number does. The results are sums of a few powers of two, so they can
    // be compared exactly.
    const struct {
        double input, place;
    } cases[] = {{1, 0},         {3, 1},   {3.1, 1},   {1e30, 1},      {INFINITY, 1},
                 {0.75, -0.125}, {0.5, 0}, {-1e30, 0}, {-INFINITY, 0}, {NAN, 0}};
    for (const Order order : {Order::Row, Order::RedFastest}) {
        CGx3DLUT lut = Table(Scaled, 5, order);
        lut.SetDomain(1, 3);
        for (const auto& edge : cases)
            EXPECT_EQ(Through(lut)({edge.input, 2, edge.input}), Scaled({edge.place, 0.5, edge.place})) << edge.input;
        // Texture coordinates meet the centres of the outer texels: with five points these lie at
        // 0.5 / 5 = 0.1 and 4.5 / 5 = 0.9.
        EXPECT_FLOAT_EQ(1 * lut.GetTextureScale()[1] + lut.GetTextureOffset()[1], 0.1f);
        EXPECT_FLOAT_EQ(3 * lut.GetTextureScale()[1] + lut.GetTextureOffset()[1], 0.9f);

        // Red is narrower than the scale allows for: 4 cells over 0.00005 would give 80000, but
        // the result is that of a width of 0.0001, 4 / 0.0001 = 40000. Alpha has no width at all,
        // and its offset must still be finite.
        lut.SetDomain({0, 0, 0, 1}, {0.00005f, 1, 1, 1});
        EXPECT_EQ(lut.GetIndexScale()[0], 40000);
        EXPECT_TRUE(std::isfinite(lut.GetTextureOffset()[3]));
        EXPECT_FALSE(lut.bSetSize(300, true) || lut.bSetSize(70000, false) || lut.bResample(0) || lut.bResample(70000));
        // The refused sizes above have left the entries alone, and so does setting the size that
        // the table already has: the one point that remains is still the first entry, and it
        // answers whatever comes in.
        ASSERT_TRUE(lut.bSetSize(5, order != Order::Row) && lut.bResample(1));
        EXPECT_EQ(Through(lut)({9, 9, 9}), Scaled({0, 0, 0}));
        // An emptied table passes colours through as they are.
        lut.Clear();
        EXPECT_EQ(Through(lut)({9, 8, 7}), (Color{9, 8, 7}));
    }
}

TEST(LUT, IsResampledAlongCurves) {
    // From seven points to fewer and to more: Mixed is linear along each axis, so no size may lose
    // anything.
    for (const uint32_t size : {2, 4, 16}) {
        CGx3DLUT cube = Table(Mixed, 7);
        ASSERT_TRUE(cube.bResample(size));
        EXPECT_EQ(cube.nGetSize(), size);
        EXPECT_LT(LargestError(Through(cube), Mixed), 1e-6);
    }
    // Between its inner points a parabola is met exactly; straight lines would be 0.004 off.
    const Formula parabolas = [](Color in) { return Color{in[0] * in[0], in[1] * in[1], in[2] * in[2]}; };
    CGx3DLUT cube = Table(parabolas, 9);
    ASSERT_TRUE(cube.bResample(33));
    // The outer eighths are left out, as a curve has no neighbour beyond the edge there. What
    // remains is the straight reading between 33 points, at most (1/32)² / 4 = 0.00024 off for a
    // parabola.
    EXPECT_LT(LargestError(Through(cube), parabolas, 0.125f, 0.875f), 3e-4);

    // The row grows by the smallest whole factor that brings it to 128 points or more: 17 * 7 =
    // 119 is too few, so 17 becomes 136, while 129 stays. With a whole factor given, 100 becomes
    // 200.
    for (const auto& [from, to] : {std::pair(17, 136u), {64, 128}, {100, 200}, {129, 129}}) {
        CGx3DLUT row = Table(Scaled, from, Order::Row);
        ASSERT_TRUE(row.bUpsample1D());
        EXPECT_EQ(row.nGetSize(), to);
        EXPECT_LT(LargestError(Through(row), Scaled), 1e-6);
        EXPECT_FALSE(row.poExtract1DLUT(10));
    }
}

TEST(LUT, GivesItsEdgesAsARow) {
    CGx3DLUT cube = Table(Mixed, 3);
    cube.SetDomain(-1, 1);
    const auto row = cube.poExtract1DLUT(10);
    ASSERT_TRUE(row && !row->bIs3D() && row->nGetSize() == 10);
    // Each channel is read along its own edge of the cube, with the other two inputs at the low
    // end, where their terms in Mixed vanish. Over the domain -1 to 1 the red term 0.7 * r becomes
    // 0.7 * (in + 1) / 2 = 0.35 * (in + 1).
    const Formula edges = [](Color in) { return Color{0.35 * (in[0] + 1), 0.4 * (in[1] + 1), (1 - in[2]) / 2}; };
    EXPECT_LT(LargestError(Through(*row), edges, -1, 1), 1e-6);
    EXPECT_FALSE(cube.poExtract1DLUT(70000));
}

TEST(LUT, ChangesNeitherItsCopiesNorTheirDigests) {
    auto source = std::make_unique<CGx3DLUT>(Table(Mixed, 3));
    // CopyFrom shares the table, while the copy constructor duplicates one that is not in the
    // cache.
    const CGx3DLUT shaper = Table(Curved, 9, Order::Row), copy = *source;
    CGx3DLUT sharing;
    sharing.CopyFrom(*source);
    EXPECT_EQ(sharing.pfGetTable(), source->pfGetTable());
    EXPECT_NE(copy.pfGetTable(), source->pfGetTable());

    std::set<CGxString> digests = {source->sGetHashText()};
    // The edits add up on the same source, and each must give a digest not seen before. The first
    // one writes into a table that is shared at that moment, so it must part from it.
    const std::function<void()> edits[] = {[&] { source->pfGetWritableTable()[0] = 9; },
                                           [&] { source->SetDomain(0, 2); }, [&] { source->SetShaper(&shaper); },
                                           [&] { source->bResample(4); }};
    for (const auto& edit : edits) {
        edit();
        EXPECT_TRUE(digests.insert(source->sGetHashText()).second) << &edit - edits;
    }
    EXPECT_EQ(LargestError(Through(CGx3DLUT(*source)), Through(*source)), 0);
    // The share has to outlive the table it came from. Its digest equals that of the separate
    // copy, so it depends on the contents and not on where they lie.
    source.reset();
    EXPECT_LT(LargestError(Through(sharing), Mixed), 1e-6);
    EXPECT_EQ(sharing.sGetHashText(), copy.sGetHashText());
}

// Null when the element is refused. What bOpen and bReadChild return is not looked at, so even an
// empty element must be turned down by poReadXML.
std::unique_ptr<CGx3DLUT> ReadElement(const CGxString& children) {
    CGxXMLFile reader;
    reader.bOpen("<lut>" + children + "</lut>", false);
    reader.bReadChild();
    return CGx3DLUT::poReadXML(reader);
}

TEST(LUT, ComesBackFromItsStoredForms) {
    CGx3DLUT lut = Table(Bent, 3), loaded;
    lut.SetDomain({-1, 0, 0.25f, 1}, {2, 1, 0.5f, 1});
    std::string blob(lut.nGetBinarySize(), '\0');
    lut.WriteBinary(blob.data());
    // Twelve bytes an entry, against four floats in memory: alpha is not stored, yet the loaded
    // table must have the same digest.
    EXPECT_EQ(blob.size(), 40u + 27 * 12);
    ASSERT_TRUE(Load(loaded, blob));
    EXPECT_EQ(loaded.sGetHashText(), lut.sGetHashText());

    // Rows of fewer than 128 points may grow when they are read, as the two-point row in the next
    // test does. With 130 the shaper keeps its size, and the text written again can be the same.
    const CGx3DLUT shaper = Table(Curved, 130, Order::Row);
    lut.SetShaper(&shaper);
    lut.SetFilePath("\\luts\\a \"b\".cube");
    CGxString text, again;
    lut.WriteXML(text, 2);
    const auto read = ReadElement(text);
    ASSERT_TRUE(read);
    read->WriteXML(again, 2);
    EXPECT_EQ(again, text);
    EXPECT_EQ(read->sGetFilePath(), lut.sGetFilePath());
    EXPECT_EQ(LargestError(Through(*read), Through(lut)), 0);
    // A second parser reads the text, so that writer and reader cannot agree on a mistake. The
    // data are 27 * 4 = 108 little-endian floats in hexadecimal between quotes; the last four are
    // the entry for white, where Bent gives 1, 1, 0.
    EXPECT_EQ(test_support::Python(R"(
import struct, sys, xml.etree.ElementTree as E
lut = E.fromstring('<lut>' + sys.stdin.read() + '</lut>')
print(*[e.tag for e in lut], lut.findtext('min'), lut.findtext('sublut/size'),
      struct.unpack('<108f', bytes.fromhex(lut.findtext('data')[1:-1]))[-4:]))",
                                   text.pcGetText()),
              "filename is3d size min max data sublut \"-1,0,0.25\" \"130\" (1.0, 1.0, 0.0, 1.0)\n");
}

TEST(LUT, RefusesDamagedElements) {
    // Two entries of four floats are 32 bytes, or 64 hexadecimal digits.
    const CGxString row = "<size>2</size><data>" + CGxString('0', 64) + "</data>",
                    shaper = "<sublut>" + row + "</sublut>";
    CGxString deepest = row;
    // Fifteen rounds around the innermost row make 16 tables, the deepest nesting that is read;
    // one more is among the damaged elements below.
    for (int level = 1; level < 16; ++level) deepest = row + "<sublut>" + deepest + "</sublut>";
    ASSERT_TRUE(ReadElement(deepest));
    EXPECT_EQ(ReadElement(row + "<other><size>x</size></other>")->nGetSize(), 128u);
    // In the last case 32 digits are just right for one entry, so it is the size of 1 that is
    // refused.
    for (const CGxString& damaged :
         {CGxString(), row + "<min>1,2</min>", row + "<is3d>1</is3d>", row + "<is3d>2</is3d>", row + shaper + shaper,
          row + "<sublut></sublut>", row + "<sublut>" + deepest + "</sublut>",
          row + "<data>" + CGxString('0', 63) + "</data>", row + "<data>" + CGxString('0', 66) + "</data>",
          row + "<data>" + CGxString('g', 64) + "</data>", "<size>1</size><data>" + CGxString('0', 32) + "</data>"})
        EXPECT_FALSE(ReadElement(damaged)) << damaged.View().substr(0, 200);
}

/// Room for two cubes of four points.
class LUTCache : public testing::Test {
protected:
    LUTCache() { CGx3DLUT::SetCacheLimit(2 * 64 * CGx3DLUT::kEntryBytes); }
    ~LUTCache() override { CGx3DLUT::SetCacheLimit(0); }

    // The temporary gives its share back at once, so asking does not keep a table in use.
    static bool Holds(const char* key) { return CGx3DLUT().bShareFromCache(key); }

    const test_support::TemporaryFolder folder;
};

TEST_F(LUTCache, DropsTheOldestTableThatNobodyUses) {
    CGx3DLUT a = Table(Mixed, 4), b = Table(Bent, 4), c = Table(Scaled, 4);
    const CGxTime time(5), other(6);
    // Keys ignore case, and the first table under a key stays. A table found with a time must have
    // been added with the same one; without a time, the key is enough.
    a.AddToCache("a", &time);
    b.AddToCache("A");
    EXPECT_TRUE(b.sGetCacheKey().bIsEmpty()) << "the key is taken";
    b.AddToCache("b");
    c.AddToCache("c");
    EXPECT_FALSE(Holds("c")) << "the tables in use leave no room";
    EXPECT_FALSE(c.bShareFromCache("a", &other));
    {
        // A flush spares a table that somebody holds, here the copy, so it can be shared again
        // after a has let go.
        const CGx3DLUT copy = a;
        EXPECT_EQ(copy.pfGetTable(), a.pfGetTable());
        a.Clear();
        CGx3DLUT::FlushCache();
        EXPECT_TRUE(a.bShareFromCache("A", &time) && a.bShareFromCache("a"));
    }
    // Writing parts a from the cached table, which then has no user, like that of b. One must make
    // room for c: b goes, since a was asked for later. What b shares afterwards is still Mixed,
    // without the 9.
    a.pfGetWritableTable()[0] = 9;
    b.Clear();
    c.AddToCache("c");
    EXPECT_FALSE(Holds("b"));
    ASSERT_TRUE(b.bShareFromCache("a"));
    EXPECT_LT(LargestError(Through(b), Mixed), 1e-6);
    b.Clear();
    CGx3DLUT::FlushCache();
    EXPECT_TRUE(!Holds("a") && Holds("c"));
}

/// Through system calls, of the whole process.
template <class Work>
uint64_t BytesReadBy(Work work) {
    // The first line of that file counts the bytes that the process has read. Reading the file
    // adds to the count itself, so a caller should compare with a size well above that, not with
    // 0.
    const auto total = [] {
        std::string label;
        uint64_t bytes = 0;
        std::ifstream("/proc/self/io") >> label >> bytes;
        return bytes;
    };
    const uint64_t before = total();
    work();
    return total() - before;
}

TEST_F(LUTCache, AnswersTheSameLoadOfAnUnchangedFile) {
    const std::string text = "TITLE \"Day\"\n" + CubeFile(Mixed, 9), file = folder / "a.cube";
    // The 729 entries of this cube would not fit the fixture's limit of 128.
    CGx3DLUT::SetCacheLimit(1 << 20);
    CGx3DLUT first, twin, second;
    const CGxString path = Write(file, text), twinPath = Write(folder / "twin.cube", CubeFile(Mixed, 9));
    ASSERT_TRUE(first.bLoadFile(path, false) && twin.bLoadFile(twinPath, false));
    // The digest alone is enough to find a table that is in the cache.
    EXPECT_EQ(ReadElement("<hash>" + first.sGetHashText() + "</hash>")->pfGetTable(), first.pfGetTable());
    ASSERT_TRUE(second.bLoadFile(twinPath, false));
    // Equal contents share one table, but name and path are those of the file that was asked for;
    // without a title the name comes from the file.
    EXPECT_TRUE(second.pfGetTable() == first.pfGetTable() && second.sGetName() == "twin" &&
                second.sGetFilePath() == twinPath);

    std::this_thread::sleep_for(std::chrono::milliseconds(100)); // what was written just now is read once more
    EXPECT_TRUE(second.bLoadFile(path, false));
    EXPECT_LT(BytesReadBy([&] { EXPECT_TRUE(second.bLoadFile(path, false)); }), text.size());
    EXPECT_TRUE(second.pfGetTable() == first.pfGetTable() && second.sGetName() == "Day" &&
                second.sGetFilePath() == path);
    EXPECT_FALSE(second.bLoadFile(path, false, CGx3DLUT::kOnly1D));

    // The other bytes have the same length and the same modification time, so neither can tell
    // that the file has changed.
    for (const bool asNewFile : {false, true}) {
        ASSERT_TRUE(second.bLoadFile(path, false));
        Replace(file, std::string(text.size(), '?'), asNewFile);
        EXPECT_FALSE(second.bLoadFile(path, false));
        Write(file, text);
    }
}

using LUTCacheThreads = LUTCache;

TEST_F(LUTCacheThreads, LoadCopyAndClearTogether) {
    const Formula formulas[] = {Mixed, Bent, Scaled, Curved};
    std::vector<CGxString> paths;
    for (const Formula& formula : formulas)
        paths.push_back(Write(folder / std::to_string(paths.size()), CubeFile(formula, 4)));
    // Declared after the paths and formulas, so the threads are joined before those go away.
    std::vector<std::jthread> threads;
    for (unsigned seed = 1; seed <= 4; ++seed)
        threads.emplace_back([&, seed] {
            std::minstd_rand random(seed);
            CGx3DLUT lut;
            for (int round = 0; round < 150; ++round) {
                const size_t which = random() % 4;
                ASSERT_TRUE(lut.bLoadFile(paths[which], false));
                CGx3DLUT copy = lut;
                if (random() % 2) lut.Clear();
                if (random() % 8 == 0) CGx3DLUT::FlushCache();
                if (random() % 4 == 0) copy.bResample(7);
                // A third is a point of the grid with four points and, as 2 / 6, of that with
                // seven, so curved formulas are met too. Red plus green is about 0.622, 0.714,
                // 0.667 and 0.688 for the four, which shows a table from the wrong file.
                const Color third = {1 / 3.0, 1 / 3.0, 1 / 3.0};
                ASSERT_NEAR(Through(copy)(third)[0] + Through(copy)(third)[1],
                            formulas[which](third)[0] + formulas[which](third)[1], 1e-5);
            }
        });
}

TEST(LUT, IsUploadedToOpenGL) {
    EXPECT_FALSE(Table(Mixed, 3).bUploadToGL(GL_TEXTURE_3D)) << "without a context";
    const test_support::OpenGLContext context;
    const auto errorOfTexture = [](GLenum target, const CGx3DLUT& lut) {
        // Filled with 9, which no table here contains, so texels that were not read back stand
        // out. It reads whichever texture is bound, so the upload must leave its own bound.
        std::vector<float> texels(4 * lut.nGetEntryCount(), 9);
        glGetTexImage(target, 0, GL_RGBA, GL_FLOAT, texels.data());
        float largest = 0;
        for (size_t i = 0; i < texels.size(); ++i)
            largest = std::max(largest, std::abs(texels[i] - lut.pfGetTable()[i]));
        return largest;
    };
    const Formula beyondWhite = [](Color in) { return Color{2 * in[0], -in[1], in[2]}; };
    for (const GLenum target : {GL_TEXTURE_1D, GL_TEXTURE_2D, GL_TEXTURE_RECTANGLE, GL_TEXTURE_3D}) {
        const bool is3D = target == GL_TEXTURE_3D;
        const Order order = is3D ? Order::RedFastest : Order::Row;
        const CGx3DLUT first = Table(beyondWhite, 7, order), second = Table(Bent, 7, order);
        // Unpack settings left by other code must not shift what is uploaded.
        for (const GLenum setting :
             {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_PIXELS, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_IMAGES})
            glPixelStorei(setting, 9);
        ASSERT_TRUE(first.bUploadToGL(target));
        EXPECT_LT(errorOfTexture(target, first), 1e-3);
        second.UpdateGLTexture(target);
        EXPECT_LT(errorOfTexture(target, second), 5e-4);
        EXPECT_FALSE(first.bUploadToGL(is3D ? GL_TEXTURE_2D : GL_TEXTURE_3D));
    }
    EXPECT_FALSE(CGx3DLUT().bUploadToGL(GL_TEXTURE_1D));
    // A row of 65536 points is a valid table, but the upload refuses it.
    EXPECT_FALSE(Table(Scaled, 65536, Order::Row).bUploadToGL(GL_TEXTURE_1D));

    CGxStorage& settings = *Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings();
    settings.SetBool("ColorTransforms.EnableFloatLUTs", false);
    const CGx3DLUT clipped = Table(beyondWhite, 7);
    EXPECT_TRUE(clipped.bUploadToGL(GL_TEXTURE_3D));
    // Without float textures values are held to 0 to 1, so 2 becomes 1 and -1 becomes 0: both are
    // off by exactly 1.
    EXPECT_EQ(errorOfTexture(GL_TEXTURE_3D, clipped), 1);
    settings.SetBool("ColorTransforms.EnableFloatLUTs", true);
    // OpenGL keeps an error until it is asked for, so this covers the refused uploads as well.
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

} // namespace
} // namespace LUTTest
