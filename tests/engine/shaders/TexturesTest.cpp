/*
 * Loads lookup tables from small files and checks the textures made of them, first in memory and
 * then in OpenGL. A texture enters itself in an index under its file and target and leaves it when
 * its last reference goes. The OpenGL test reads the bound texels back and compares them with a
 * table loaded separately.
 */
#include "masks/GxOpenGL.h"
#include "shaders/GxCPUTexture.h"
#include "shaders/GxOpenGLTexture.h"
#include "support/OpenGLContext.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>

namespace TexturesTest {
namespace {

using namespace Tinctora;
using namespace GxTextureTarget;

// The arguments arrive as lvalues, so the index is shared with the texture, not copied on the way.
template <class Texture, class... Arguments>
CGxRef<Texture> Make(Arguments&&... arguments) {
    return CGxRef<Texture>::Adopt(new Texture(arguments...));
}

class Textures : public testing::Test {
protected:
    CGxString Write(const char* name, const std::string& text) {
        std::ofstream(mFolder / name) << text;
        return FromSystemPath(mFolder / name);
    }

    /// Its uneven input codes become a shaper.
    static std::string ShapedGrid() {
        // Four input codes with steps of 100, 300 and 623 ask for 4 * 4 * 4 = 64 lines. Red falls
        // and blue rises with i, so no two lines are alike.
        std::string text = "0 100 400 1023\n";
        for (int i = 0; i < 64; ++i) text += std::to_string(1023 - 15 * i) + " 512 " + std::to_string(10 * i) + "\n";
        return text;
    }

    // Declared before the paths, because their initialisers already write into this folder.
    test_support::TemporaryFolder mFolder;
    const CGxString mRow = Write("row.cube", "LUT_1D_SIZE 2\n0 0 0\n1 0.5 0.25\n");
    const CGxString mCube = Write("shaped.3dl", ShapedGrid());
    const CGxString mMissing = FromSystemPath(mFolder / "missing.cube");
};

TEST_F(Textures, StandInTheIndexUnderKeyAndTarget) {
    // With kNone the file decides the target. The unknown target 7 is kept and adds no suffix. A
    // table that fails to load is still indexed, with size 0.
    const struct {
        CGxString key;
        uint32_t asked, target;
        const char* suffix;
        bool loads;
    } cases[] = {{mCube, kNone, k3D, "/3D", true},
                 {mRow, kNone, k1D, "/1D", true},
                 {mRow, k2D, k2D, "/2D", true},
                 {mRow, kRectangle, kRectangle, "/RECT", true},
                 {mRow, 7, 7, "", true},
                 {mRow, k3D, k3D, "/3D", false},
                 {mMissing, kNone, k1D, "/1D", false}};
    CGxIndex<CGxCPUTexture, 0> index;
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const auto texture = Make<CGxCPUTexture>(index, row.key, row.asked);
        EXPECT_EQ(texture->nGetTarget(), row.target);
        EXPECT_EQ(texture->nGetSize() > 0, row.loads);
        EXPECT_EQ(index.poFind(row.key + row.suffix), texture.poGet());
    }
    EXPECT_TRUE(index.bIsEmpty());

    auto older = Make<CGxCPUTexture>(index, mRow, k1D);
    // The newer texture takes over the entry, and the end of the older one must not remove it.
    const auto newer = Make<CGxCPUTexture>(index, mRow, k1D);
    older = nullptr;
    EXPECT_EQ(index.poFind(mRow + "/1D"), newer.poGet());
}

TEST_F(Textures, ACopySharesItsTableAndOutlivesTheSource) {
    auto lut = std::make_unique<CGx3DLUT>();
    ASSERT_TRUE(lut->bLoadFile(mCube, false));
    // Set before the copy is made, so the copy has to carry the domain as well as the table.
    lut->SetDomain(-1, 2);
    const auto texture = Make<CGxCPUTexture>(*lut);
    EXPECT_EQ(texture->pfGetTable(), lut->pfGetTable());
    float expected[4] = {0.2f, 0.4f, 0.6f, 1}, point[4] = {0.2f, 0.4f, 0.6f, 1};
    lut->Apply(expected);
    // From here on the texture alone must keep the shared table alive.
    lut.reset();

    texture->Apply(point);
    for (int c = 0; c < 4; ++c) EXPECT_EQ(point[c], expected[c]);
    EXPECT_EQ(texture->sGetName(), "shaped");
    EXPECT_EQ(texture->nGetTarget(), k3D);
}

// Leaves the given unit active. Texels start at -1, so entries that OpenGL does not fill show up;
// alpha is not compared.
void ExpectBound(GLenum unit, GLenum target, const CGx3DLUT& lut) {
    GxLoadGLEntryPoints().glActiveTextureARB(unit);
    std::vector<float> texels(4 * lut.nGetEntryCount(), -1);
    glGetTexImage(target, 0, GL_RGBA, GL_FLOAT, texels.data());
    for (size_t i = 0; i < texels.size(); i += 4)
        for (size_t c = i; c < i + 3; ++c) ASSERT_NEAR(texels[c], lut.pfGetTable()[c], 1e-3) << c;

    GLint filter = 0, wrap = 0;
    glGetTexParameteriv(target, GL_TEXTURE_MIN_FILTER, &filter);
    glGetTexParameteriv(target, target == GL_TEXTURE_3D ? GL_TEXTURE_WRAP_R : GL_TEXTURE_WRAP_S, &wrap);
    EXPECT_EQ(filter, GL_NEAREST);
    EXPECT_EQ(wrap, target == GL_TEXTURE_3D ? GL_MIRRORED_REPEAT : GL_CLAMP_TO_EDGE);
}

TEST_F(Textures, OpenGLReadsBackTheShaperAndTheTableFromTwoUnits) {
    // Declared first and so destroyed last: the textures need the context when they delete their
    // names.
    const test_support::OpenGLContext context;
    CGx3DLUT lut;
    ASSERT_TRUE(lut.bLoadFile(mCube, false));
    ASSERT_TRUE(lut.poGetShaper());

    CGxIndex<CGxOpenGLTexture, 0> index;
    auto texture = Make<CGxOpenGLTexture>(index, mCube, k3D);
    EXPECT_EQ(index.poFind(mCube + "/3D"), texture.poGet());
    EXPECT_EQ(texture->nGetComponentCount(), 192u);
    EXPECT_EQ(texture->GetScale(), lut.poGetShaper()->GetTextureScale());
    EXPECT_EQ(texture->GetOffset(), lut.poGetShaper()->GetTextureOffset());
    const auto fromMemory = Make<CGxOpenGLTexture>(lut);

    // The file's texture takes two units, the shaper 2 and the table 3. The one made from memory
    // puts its table straight into 5.
    SGxGLTextureBinding(texture.poGet(), GL_CLAMP_TO_EDGE, GL_REPEAT, GL_MIRRORED_REPEAT, GL_NEAREST).Bind(2);
    SGxGLTextureBinding(fromMemory.poGet(), GL_CLAMP_TO_EDGE, GL_REPEAT, GL_MIRRORED_REPEAT, GL_NEAREST).Bind(5);
    GLint active = 0;
    // Must come before ExpectBound, which changes the active unit.
    glGetIntegerv(GL_ACTIVE_TEXTURE, &active);
    EXPECT_EQ(active, GL_TEXTURE0);
    ExpectBound(GL_TEXTURE2, GL_TEXTURE_1D, *lut.poGetShaper());
    ExpectBound(GL_TEXTURE3, GL_TEXTURE_3D, lut);
    ExpectBound(GL_TEXTURE5, GL_TEXTURE_3D, lut);

    // Noted before the release, to show that the shaper's texture goes too.
    const GLuint names[] = {texture->nGetTextureName(), texture->poGetShaper()->nGetTextureName()};
    texture = nullptr;
    for (const GLuint name : names) EXPECT_FALSE(glIsTexture(name));
    EXPECT_TRUE(index.bIsEmpty());
    EXPECT_EQ(Make<CGxOpenGLTexture>(index, mMissing, k3D)->nGetTextureName(), 0u);
    EXPECT_EQ(Make<CGxOpenGLTexture>(CGx3DLUT())->nGetTextureName(), 0u);
}

} // namespace
} // namespace TexturesTest
