/*
 * Checks how mask contours turn into coverage by comparing scanned pictures, binned triangle
 * tables, OpenGL drawings and the overlay with values worked out separately here. Falloff and
 * DistanceFrom give the expected coverage at a point, and WorstError reduces a whole picture to
 * one deviation that a test can bound. Rasterize reads the triangle tables back through
 * TrianglesOfTile, so that they can be held against a scan of the same contour. The drawing tests
 * share a fixture whose context must exist before its float target is set up, and they judge the
 * pixels read back from that target.
 */
#include "Masks.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "masks/GxOpenGL.h"
#include "support/OpenGLContext.h"

#include <algorithm>
#include <numbers>

namespace MaskRenderingTest {
using namespace test_masks;

namespace {

using Triangles = Tinctora::CGxMaskTriangles;

// The third corner is the dent. The odd fractions keep whole pixel positions off the edges, where
// inside and outside would be undecided.
const Places kConcave = {{10.2, 10.3}, {110.2, 20.3}, {60.2, 50.3}, {101.27, 110.3}, {15.2, 90.3}};

// With the defaults this is 3t² - 2t³, so t = 0.25 gives 0.15625. The ends stay at 0 and 1 for any
// weight, because the last factor vanishes there. Falloff(t, e, w) + Falloff(1 - t, e, 1 - w) is
// 1, which is why an inverted mask can be described by swapping the coverage and mirroring the
// weight.
double Falloff(double t, double exponent = 1, double weight = 0.5) {
    t = std::clamp(t, 0.0, 1.0);
    const double power = 2 * exponent + 1, high = std::clamp(2 * weight, 0.0, 1.0), low = std::max(2 * weight - 1, 0.0);
    return std::pow(t, power) + std::lerp(low, high, t) * (1 - std::pow(t, power) - std::pow(1 - t, power));
}

// The formula receives whole pixel indices, without half a pixel added. A test that samples
// elsewhere has to shift the point itself or give Scan a matching offset.
template <class Formula>
double WorstError(const std::vector<float>& picture, int width, Formula formula) {
    double worst = 0;
    for (size_t i = 0; i < picture.size(); ++i) {
        const double error = std::abs(picture[i] - formula(CGx2Vector{double(i % width), double(i / width)}));
        if (!(error <= worst)) worst = error;
    }
    return worst;
}

/// Negative inside.
double DistanceFrom(const Places& polygon, CGx2Vector p) {
    // The angles under which the legs appear from p add up to a full turn of either sign inside
    // and to 0 outside, so the direction of the polygon does not matter. Any threshold between 0
    // and 2π would do, and 1 leaves room for rounding.
    double distance = DBL_MAX, turn = 0;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const CGx2Vector a = polygon[i] - p, b = polygon[(i + 1) % polygon.size()] - p, leg = b - a;
        // The projection of p is clamped to the leg, so beyond its ends the distance is that to a
        // corner. A leg of length zero would divide 0 by 0.
        distance =
            std::min(distance, (a + leg * std::clamp(-fGxDot(a, leg) / fGxDot(leg, leg), 0.0, 1.0)).fGetLength());
        turn += std::atan2(fGxCross(a, b), fGxDot(a, b));
    }
    return std::abs(turn) > 1 ? -distance : distance;
}

// Gathers a tile's triangle indices over all pages, in the order they are stored. A page holds one
// block of 256 slots for each tile, row by row, and the same tile recurs at the same place in each
// page.
std::vector<uint32_t> TrianglesOfTile(const Triangles& tables, uint32_t tile) {
    std::vector<uint32_t> indices;
    for (size_t page = 0; page < tables.nGetPagesPerTile(); ++page) {
        const uint32_t* block =
            &tables.GetBins()[(page * tables.nGetTilesAcross() * tables.nGetTilesDown() + tile) * 256];
        const bool lastIsUsed = block[255] != Triangles::kNone;
        // A block with fewer than 255 entries keeps their number in its last slot and kNone in the
        // one before. Once slot 254 holds an index, the last slot is either kNone, for 255
        // entries, or the 256th index. So 600 triangles read as 256 + 256 + 88, and two kNone mean
        // an empty block.
        const uint32_t count = block[254] != Triangles::kNone ? 255 + lastIsUsed : lastIsUsed ? block[255] : 0;
        indices.insert(indices.end(), block, block + count);
    }
    return indices;
}

/// What a device makes of the tables, at the centre of a pixel.
double Rasterize(const Triangles& tables, CGx2Vector pixel) {
    // Triangles may overlap, and the highest coverage wins, so their order in the tile has no
    // influence.
    double coverage = 0;
    for (const uint32_t index :
         TrianglesOfTile(tables, int(pixel.y) / 32 * tables.nGetTilesAcross() + int(pixel.x) / 32)) {
        // Using at() makes an index without a record throw instead of reading past the end.
        const Triangles::SRecord& record = tables.GetRecords().at(index);
        double w[3];
        for (int i = 0; i < 3; ++i)
            w[i] = record.edges[i].a * (pixel.x + 0.5) + record.edges[i].b * (pixel.y + 0.5) + record.edges[i].c;
        // The edge values serve as weights of the three corners. Dividing by their sum makes the
        // result independent of the triangle's size.
        const auto mix = [&](const float* v) {
            return (w[0] * v[0] + w[1] * v[1] + w[2] * v[2]) / (w[0] + w[1] + w[2]);
        };
        if (std::min({w[0], w[1], w[2]}) >= -0.01) // the records are floats
            coverage = std::max(coverage, Falloff(mix(record.coverage), mix(record.exponent), mix(record.weight)));
    }
    return coverage;
}

// A preset takes its shape from the first frame it gets and is a free mask from then on, so the
// later 1280 x 720 frame changes neither its area nor its reference size.
TEST(MaskShapes, PresetsHaveTheirSizeAndAreBuiltOnce) {
    const std::pair<uint32_t, double> cases[] = {{Mask::kSquare, 540 * 540},
                                                 {Mask::kCircle, std::numbers::pi * 270 * 270},
                                                 {Mask::kFeatheredEllipse, std::numbers::pi * 0.064 * 1920 * 1080}};
    for (const auto& [kind, area] : cases) {
        Mask mask(kind);
        mask.SetFrameRect({10, 10, 1930, 1090}, false);
        mask.SetFrameRect({0, 0, 1280, 720}, false);
        EXPECT_EQ(mask.nGetKind(), Mask::kFree);
        EXPECT_EQ(mask.GetReferenceSize(), (CGx2Vector{1920, 1080}));
        EXPECT_NEAR(First(mask).fGetArea() / area, 1, 0.002) << kind;

        // This mask is written out before it has seen a frame. It has to come back as a preset
        // that still takes its shape from the size it is scanned at.
        const MaskRef stored = Read(TextOf(Mask(kind)).c_str());
        EXPECT_TRUE(Scan(*stored, 1920, 1080) == Scan(mask, 1920, 1080)) << kind;

        // Built in a frame 12 times smaller each way, the shape keeps its small area in the large
        // frame. The square is then 45 x 45, and 2025 * 144 is again 540 * 540.
        Mask early(kind);
        early.SetFrameRect({0, 0, 160, 90}, false);
        early.SetFrameRect({0, 0, 1920, 1080}, false);
        EXPECT_NEAR(First(early).fGetArea() * 144 / area, 1, 0.002) << kind;
    }
}

TEST(MaskShapes, CrossedContourHasBothLobesAndDegenerateOnesHaveNothing) {
    Contour contour;
    // The corners form a bow tie crossing at (50, 50). Its lobes turn in opposite directions, so a
    // plain signed sum would give 0 where 2 * 2500 is expected.
    AddCorners(contour, {{0, 0}, {100, 100}, {100, 0}, {0, 100}});
    EXPECT_NEAR(contour.fGetArea(), 5000, 1e-6);
    for (int i = 0; i < 20; ++i) {
        CGx2Vector point;
        ASSERT_TRUE(contour.bFindInteriorPoint(point));
        // The lobes lie left and right of the crossing, so a point inside is at least as far from
        // it in x as in y. The gaps above and below fail this.
        EXPECT_GE(std::abs(point.x - 50), std::abs(point.y - 50));
    }
    // The rectangle takes the two corners at x = 100 and the nearest pick adds the one at the
    // origin, so too few are left to enclose anything.
    contour.SelectInRect({1, -1}, {200, 200}, Contour::kReplace, Mask::kInner);
    contour.SelectNearest({0, 0}, 1, Contour::kAdd, Mask::kInner);
    contour.DeleteSelectedPoints(true);
    EXPECT_EQ(contour.fGetArea(), 0);
    EXPECT_TRUE(contour.BuildTriangleBins(64, 64, {1, 1}, {}).GetRecords().empty());

    // The square of 1e300 exceeds the range of a double, yet the area must stay finite.
    for (const double size : {1e6, 1e9, 1e30, 1e300}) {
        Contour huge;
        huge.MakeShape(Mask::kCircle, {size, size});
        // Each new point moves the later ones up by one, so 0, 2, 4 and 6 split four successive
        // original segments. The eight pieces may then have 1024 outline points each.
        for (int i = 0; i < 4; ++i) huge.poInsertPoint(2 * i, 0.5);
        EXPECT_LE(huge.GetOutline().size(), 8u * 1024) << size;
        EXPECT_TRUE(std::isfinite(huge.fGetArea())) << size;
    }
}

TEST(MaskScan, RoundVignetteFollowsTheFalloffOfTheDistance) {
    Mask mask(Mask::kVignette);
    // The shape is first built for a small frame, so the scan passes only if it follows the size
    // it is asked for.
    mask.UpdateShape(64, 64);
    mask.GetVignette().fRoundness = 100;
    const auto worstFor = [&](double exponent, double weight) {
        return WorstError(Scan(mask, 1920, 1080), 1920, [&](CGx2Vector p) {
            const double feather = 0.455 * 750;
            // The middle of the falloff lies at a distance of 750. With a feather of 341.25,
            // coverage is full up to 408.75 and gone from 1091.25 on.
            return Falloff((750 + feather - (p - CGx2Vector{960, 540}).fGetLength()) / (2 * feather), exponent, weight);
        });
    };
    EXPECT_LT(worstFor(1, 0.5), 0.005);
    First(mask).AdjustFalloff(0.3, 0.8, false, true);
    EXPECT_LT(worstFor(0.3, 0.8), 0.005);
}

// The first and third values are limited to 0 to 100 and the roundness, in the middle, to -100 to
// 100. Wild values must give exactly the picture of the limits.
TEST(MaskScan, AVignetteStaysWithinWhatItsSlidersGive) {
    const Mask::SVignette cases[][2] = {
        {{1e10, -1e300, 1e10}, {100, -100, 100}}, {{-1e10, 1e10, -5}, {0, 100, 0}}, {{50, 0, 1e300}, {50, 0, 100}}};
    for (const auto& [wild, limited] : cases) {
        Mask mask(Mask::kVignette), expected(Mask::kVignette);
        mask.GetVignette() = wild;
        expected.GetVignette() = limited;
        EXPECT_EQ(Scan(mask, 64, 36), Scan(expected, 64, 36)) << &wild - cases[0];
    }
    Mask mask(Mask::kVignette);
    // For NAN no particular shape is expected, only a finite one.
    mask.GetVignette() = {NAN, NAN, NAN};
    mask.UpdateShape(64, 36);
    EXPECT_TRUE(std::isfinite(First(mask).fGetArea()));
}

// The longer half side is 320 and the shorter one 180. At roundness -80 the radius is 89.6, which
// leaves straight pieces on all sides and two points to a corner, 8 in all. At -20 it is 262.4,
// more than 180, so neighbouring corners meet halfway along the short sides and share a point
// there, which leaves 6.
TEST(MaskScan, VignettesAlongTheBorderAreRoundedRectangles) {
    const struct {
        int width, height;
        double roundness;
        size_t points;
    } cases[] = {{640, 360, -80, 8}, {640, 360, -20, 6}, {360, 640, -20, 6}};
    for (const auto& c : cases) {
        Mask mask(Mask::kVignette);
        mask.GetVignette() = {30, c.roundness, 60};
        const std::vector<float> picture = Scan(mask, c.width, c.height);
        EXPECT_EQ(Positions(First(mask)).size(), c.points);

        // Each level of the falloff is a rectangle with quarter ellipses for corners.
        const CGx2Vector half{c.width / 2.0, c.height / 2.0};
        const double radius = 320 * (1 + 0.009 * c.roundness), fitting = std::min(radius, 180.0);
        const CGx2Vector corner{std::min(radius, half.x), std::min(radius, half.y)};
        const double margin = -0.15 * fitting, feather = 0.544 * (fitting + margin);
        const auto formula = [&](CGx2Vector p) {
            // How far p lies beyond the centre of its corner's ellipse. Along a straight side one
            // part is 0, and the ellipse test below becomes a plain distance from that side.
            const CGx2Vector out{std::max(std::abs(p.x - half.x) - half.x + corner.x, 0.0),
                                 std::max(std::abs(p.y - half.y) - half.y + corner.y, 0.0)};
            double t = 0;
            // Bisects for the highest level whose rectangle still contains p. The rectangles
            // shrink as t grows, from margin + feather at 0 to margin - feather at 1, so a step
            // once taken stays valid. Thirteen halvings settle t to about 1e-4.
            for (double step = 0.5; step > 1e-4; step /= 2) {
                const double growth = margin + feather * (1 - 2 * (t + step));
                if ((out / (corner + CGx2Vector{growth, growth})).fGetLength() < 1) t += step;
            }
            return Falloff(t);
        };
        EXPECT_LT(WorstError(picture, c.width, formula), 0.015) << c.width << " " << c.roundness;
    }
}

TEST(MaskScan, ConcaveContourIsFilledAndANegativeOneCutsIntoIt) {
    Mask mask;
    AddCorners(First(mask), kConcave);
    const Places hole = {{30.5, 30.5}, {30.5, 60.5}, {45.5, 60.5}, {45.5, 30.5}};
    Contour& cut = *mask.GetData().poGetAt(mask.GetData().Add(new Contour));
    AddCorners(cut, hole);
    cut.SetPositive(false);
    cut.Adjust(4, false, true);
    const auto formula = [&](CGx2Vector p) {
        // The hole is centred on (38, 45.5). Its feathered edge keeps square corners, so the
        // larger of the two distances counts, not the straight one to the corner.
        const double beyond = std::max(std::abs(p.x - 38) - 7.5, std::abs(p.y - 45.5) - 15);
        return DistanceFrom(kConcave, p) < 0 ? 1 - Falloff(1 - beyond / 4) : 0;
    };
    EXPECT_LT(WorstError(Scan(mask, 128, 128), 128, formula), 1e-4);

    mask.SetFrameRect({0, 0, 128, 2}, true);
    // The rows are sampled at heights 15, 45 and 75, and only the second crosses the hole.
    for (const uint32_t row : {0, 1, 2}) mask.BuildRasterEdges(15 + 30 * row, 0, 128, 128, row, nullptr, true);
    const Mask::SEdgeTable& table = mask.GetEdgeTable();
    // Row 0 has the two sides of the polygon and row 1 has four records, the polygon's before the
    // cut's. Record 4 is therefore the left side of the hole, fading over 4 pixels from 26.5 to
    // 30.5.
    EXPECT_EQ(table.rowOffsets, (std::vector<uint32_t>{0, 2, 6}));
    EXPECT_EQ(table.records[4].left.x, 26.5);
    EXPECT_EQ(table.records[4].right.x, 30.5);
}

// Order matters: at (62, 60), inside both squares, adding and then cutting leaves 0, while cutting
// first and then adding leaves 1. A cut with nothing before it has no effect, as in the last case.
TEST(MaskScan, ContoursAddAndCutOneAfterTheOtherAlsoWhereTheyFade) {
    struct SSquare {
        bool isPositive;
        CGx2Vector centre;
        double half;
    };
    constexpr double kFeather = 12;
    const std::vector<SSquare> masks[] = {{{true, {45, 60}, 20}, {true, {80, 60}, 20}},
                                          {{true, {45, 60}, 20}, {false, {80, 60}, 20}},
                                          {{false, {45, 60}, 20}, {true, {80, 60}, 20}},
                                          {{true, {64, 64}, 40}, {false, {64, 64}, 20}, {true, {64, 64}, 5}},
                                          {{true, {30, 30}, 20}, {true, {70, 30}, 20}, {false, {50, 0}, 9}},
                                          {{false, {64, 64}, 40}}};
    for (const auto& squares : masks) {
        Mask mask;
        for (const SSquare& square : squares) {
            Contour& contour =
                &square == &squares[0] ? First(mask) : *mask.GetData().poGetAt(mask.GetData().Add(new Contour));
            const double h = square.half;
            for (const CGx2Vector corner : Places{{-h, -h}, {h, -h}, {h, h}, {-h, h}})
                AddCorners(contour, {square.centre + corner});
            contour.Adjust(kFeather, false, true);
            contour.SetPositive(square.isPositive);
        }
        const auto formula = [&](CGx2Vector p) {
            double weight = 0;
            for (const auto& [isPositive, centre, half] : squares) {
                const double beyond = std::max(std::abs(p.x - centre.x), std::abs(p.y - centre.y)) - half;
                const double coverage = Falloff(1 - beyond / kFeather);
                // Where masks fade, adding takes the larger coverage and cutting limits the weight
                // to what the cut leaves over. Nothing is summed or multiplied.
                weight = isPositive ? std::max(weight, coverage) : std::min(weight, 1 - coverage);
            }
            return weight;
        };
        EXPECT_LT(WorstError(Scan(mask, 128, 128), 128, formula), 1e-4) << &squares - masks;
    }
}

TEST(MaskScan, PartlyFeatheredAndDentedBandsCoverTheirPlaces) {
    // The outer side of some corners of a square, pulled away. A band between two of them has a dent at either end.
    const Places square = {{40, 40}, {90, 40}, {90, 90}, {40, 90}};
    const Places pulls[] = {{{-25, -25}}, {{-30, -35}, {-40, -5}}, {{40, -5}, {30, -35}}};
    for (const Places& pull : pulls) {
        Mask mask;
        AddCorners(First(mask), square);
        for (size_t i = 0; i < pull.size(); ++i) {
            // Only the outer side of the corner is selected, so the move opens a band while the
            // inner square stays where it was.
            First(mask).SelectNearest(square[i], 1, Contour::kReplace, Mask::kOuter);
            First(mask).MoveSelection(pull[i], true);
        }
        const std::vector<float> picture = Scan(mask, 128, 128, {0.39, 0.33});
        const Places inner = Positions(First(mask)), outer = Positions(First(mask), false);
        const auto misplaced = [&](CGx2Vector p) {
            const float value = picture[size_t(p.y * 128 + p.x)];
            // The pixel has to be looked up before p moves to the place where the scan sampled it.
            p += {0.39, 0.33};
            bool isInBand = false;
            for (size_t a = 0, b = 3; a < 4; b = a++) {
                Places band = {inner[b], inner[a], outer[a], outer[b]};
                // Corners that were not pulled have equal inner and outer positions. Dropping the
                // repeats avoids legs of length zero, and a side without a band shrinks to two
                // points, which contain nothing.
                band.erase(std::unique(band.begin(), band.end()), band.end());
                if (band.back() == band.front()) band.pop_back();
                isInBand |= DistanceFrom(band, p) < 0;
            }
            return DistanceFrom(inner, p) < 0 ? value != 1 : isInBand != (value > 0);
        };
        // The formula yields 1 for a misplaced pixel, and against a picture of zeros the worst
        // error is 0 only if there is none.
        EXPECT_EQ(WorstError(std::vector<float>(picture.size()), 128, misplaced), 0) << &pull - pulls;
    }
}

TEST(MaskTriangles, AgreeWithTheScanInBothDirections) {
    for (const bool isMirrored : {false, true}) {
        Mask mask(Mask::kVignette);
        mask.GetVignette() = {20, 100, 50};
        mask.UpdateShape(500, 300);
        Contour& contour = First(mask);
        // Mirroring reverses the direction of the contour, which must not turn its triangles
        // inside out.
        if (isMirrored) contour.Scale({-1, 1}, false, true);
        // Built once before the falloff changes, so that tables kept from this call would show up
        // as a mismatch.
        contour.BuildTriangleBins(500, 300, {1, 1}, {});
        contour.AdjustFalloff(0.6, 0.4, false, true);
        // The scan samples at pixel centres less the nudge, to meet the places where Rasterize
        // evaluates the tables.
        const std::vector<float> picture = Scan(mask, 500, 300, CGx2Vector{0.5, 0.5} - Triangles::kNudge);
        const Triangles& tables = contour.BuildTriangleBins(500, 300, {1, 1}, {});
        EXPECT_LT(WorstError(picture, 500, [&](CGx2Vector p) { return Rasterize(tables, p); }), 1.0 / 64);

        // The scale applies before the shift: pixel (250, 10) of the full picture lands on (250 *
        // 0.5 + 25, 10 * 0.5) = (150, 5). The reference taken above now shows the rebuilt tables.
        contour.BuildTriangleBins(250, 150, {0.5, 0.5}, {25, 0});
        EXPECT_NEAR(Rasterize(tables, {150, 5}), picture[10 * 500 + 250], 1.0 / 64);
    }
}

TEST(MaskTriangles, FullTilesLoseNoneAndWhatMissesTheRasterIsLeftOut) {
    Triangles tables;
    const auto add = [&](CGx2Vector a, CGx2Vector b, CGx2Vector c) {
        tables.AddTriangle({a, 1, 1, 1}, {b, 1, 1, 1}, {c, 1, 1, 1});
    };
    // The raster is two tiles wide and one high, so the triangles around x = 45 belong to tile 1.
    tables.Start(64, 32, {1, 1}, {}, 0);
    std::vector<uint32_t> added;
    for (uint32_t i = 0; i < 600; ++i) {
        add({40, 5}, {50, 5}, {45, 20});
        added.push_back(i);
        // Comparing after each triangle covers the moments when a block reaches 255 and 256
        // entries and a new page begins.
        ASSERT_EQ(TrianglesOfTile(tables, 1), added);
    }
    add({5, 5}, {5.001, 9}, {5, 20});
    add({-9, 5}, {-1, 9}, {-5, 20});
    add({1e30, 5}, {2e30, 9}, {1e30, 20});
    add({NAN, 5}, {1, 9}, {5, 20});
    // The sliver and the three triangles before this one must leave no record. This one covers the
    // whole raster and gets index 600, directly after the 600 above.
    add({-1e20, -1e20}, {1e20, -1e20}, {0, 1e20});
    EXPECT_EQ(TrianglesOfTile(tables, 0), std::vector<uint32_t>{600});

    // A raster without width takes no triangles, and starting it also discards what the tables
    // held.
    tables.Start(0, 32, {1, 1}, {}, 9);
    add({-5, 5}, {50, 5}, {45, 20});
    EXPECT_TRUE(tables.GetRecords().empty() && tables.GetBins().empty());
}

/// A float target whose pixels are OpenGL's coordinates.
class MaskDrawing : public testing::Test {
protected:
    static constexpr int kSize = 256;
    static constexpr CGxRect kWhole{0, 0, kSize, kSize};
    using Pixel = std::array<float, 4>;

    void SetUp() override {
        const SGxGLEntryPoints& gl = GxLoadGLEntryPoints();
        GLuint frame, colors;
        gl.glGenFramebuffersEXT(1, &frame);
        gl.glBindFramebufferEXT(GL_FRAMEBUFFER, frame);
        gl.glGenRenderbuffersEXT(1, &colors);
        gl.glBindRenderbufferEXT(GL_RENDERBUFFER, colors);
        // Float channels with alpha let the tests read exponents, weights and coverage without
        // rounding to 8 bits.
        gl.glRenderbufferStorageEXT(GL_RENDERBUFFER, nGxGetAlphaFormat(GL_RGB32F), kSize, kSize);
        gl.glFramebufferRenderbufferEXT(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, colors);
        GxSetDefaultGLState();
        glOrtho(0, kSize, 0, kSize, -1, 1);
        glViewport(0, 0, kSize, kSize);
        glClear(GL_COLOR_BUFFER_BIT);
    }
    // OpenGL keeps an error until it is asked for, so this one check covers the calls of the whole
    // test.
    void TearDown() override { EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)); }

    static std::vector<Pixel> ReadBack() {
        std::vector<Pixel> pixels(kSize * kSize);
        glReadPixels(0, 0, kSize, kSize, GL_RGBA, GL_FLOAT, pixels.data());
        return pixels;
    }
    // Channels left out of the list are not compared. The overlay tests leave out alpha this way.
    static void ExpectPixel(int x, int y, std::initializer_list<double> channels) {
        const Pixel pixel = ReadBack()[y * kSize + x];
        for (size_t i = 0; i < channels.size(); ++i)
            EXPECT_NEAR(pixel[i], channels.begin()[i], 0.01) << "channel " << i << " at " << x << ", " << y;
    }

    test_support::OpenGLContext mContext;
};

TEST_F(MaskDrawing, HardContourCoversThePixelsOfTheScan) {
    Mask mask;
    AddCorners(First(mask), kConcave);
    const std::vector<float> scan = Scan(mask, kSize, kSize, {0.5, 0.5});
    // The frame has half the size of the reference, and is drawn at twice its own.
    mask.DrawMaskGL(kWhole, {0, 0, 128, 128}, {128, 128}, {kWhole, kWhole}, 0.5f, false);
    const std::vector<Pixel> drawn = ReadBack();
    for (int i = 0; i < kSize * kSize; ++i) {
        if (drawn[i][3] == scan[i]) continue;
        // The scan and OpenGL may disagree only about pixels whose centre is almost on the
        // contour.
        ASSERT_LT(std::abs(DistanceFrom(kConcave, {i % kSize + 0.5, i / kSize + 0.5})), 0.1) << i;
    }
}

TEST_F(MaskDrawing, BandCarriesItsFalloffInItsColors) {
    Mask mask(Mask::kSquare);
    mask.UpdateShape(kSize, kSize);
    First(mask).Adjust(40, false, true);
    First(mask).AdjustFalloff(0.7, 0.2, false, true);
    mask.DrawMaskGL(kWhole, kWhole, {kSize, kSize}, {kWhole, kWhole}, 0.5f, false);
    ExpectPixel(128, 128, {0, 0, 0, 1});
    // The square spans 64 to 192 and its band reaches 40 further out. The centre of pixel 53 is
    // 10.5 outside, so blue is 10.5 / 40 and alpha the remaining 29.5 / 40. Red and green carry
    // the exponent and the weight.
    ExpectPixel(53, 128, {0.7, 0.2, 10.5 / 40, 29.5 / 40});
    mask.DrawMaskGL(kWhole, kWhole, {kSize, kSize}, {kWhole, kWhole}, 0.5f, true);
    ExpectPixel(128, 128, {0, 0, 1, 0});
    // Inverting swaps blue and alpha and turns the weight 0.2 into 0.8, while the exponent stays.
    ExpectPixel(53, 128, {0.7, 0.8, 29.5 / 40, 10.5 / 40});
}

TEST_F(MaskDrawing, OverlayShowsPointsOutlineAndWidget) {
    Mask mask(Mask::kSquare);
    const auto draw = [&] {
        glClear(GL_COLOR_BUFFER_BIT);
        mask.DrawOverlay(kWhole, kWhole, {kSize, kSize}, true);
    };
    const auto acrossOutline = [&](int channel) {
        const std::vector<Pixel> pixels = ReadBack();
        // The outline runs along x = 64, the border between these two columns. Their sum does not
        // depend on how the line is shared between them.
        return pixels[100 * kSize + 63][channel] + pixels[100 * kSize + 64][channel];
    };
    draw();
    ExpectPixel(61, 61, {0, 0.75, 0});
    ExpectPixel(60, 60, {0, 0, 0});
    ExpectPixel(121, 132, {0.15, 0.3, 0.15});    // the disc
    ExpectPixel(120, 86, {0.225, 0.45, 0.225});  // the head of the upper arm
    ExpectPixel(169, 135, {0.225, 0.45, 0.225}); // and of the right one
    EXPECT_NEAR(acrossOutline(1), 0.75, 0.2);
    EXPECT_EQ(acrossOutline(0), 0);

    mask.SetTime(3);
    First(mask).SelectAll(true);
    draw();
    // Selected marks reach this pixel, which was empty before. Two marks of opacity 0.75 lie over
    // each other, so 0.25 * 0.25 of the background remains.
    ExpectPixel(60, 60, {1 - 0.25 * 0.25, 0, 0}); // the marks of both sides
    ExpectPixel(121, 132, {0.3, 0.15, 0.15});

    // The mask has only contour 0, so none is active now: the widget disappears and the outline
    // fades from about 0.75 to 0.25.
    mask.SetActiveContour(1);
    draw();
    ExpectPixel(121, 132, {0, 0, 0});
    EXPECT_NEAR(acrossOutline(0), 0.25, 0.1);
    EXPECT_FALSE(glIsEnabled(GL_BLEND));
}

TEST(OpenGLServices, ExtensionsAreKnownByWholeNamesOnceThereIsAContext) {
    EXPECT_FALSE(bGxHasGLExtension("GL_ARB_texture"));
    // Created inside the test and not by a fixture, because the first query has to run without a
    // context.
    const test_support::OpenGLContext context;
    EXPECT_TRUE(bGxHasGLExtension("GL_ARB_texture_float"));
    // The name is only the beginning of the one found above, so a plain text search would wrongly
    // accept it.
    EXPECT_FALSE(bGxHasGLExtension("GL_ARB_texture"));
    EXPECT_EQ(GxLoadGLEntryPoints().glPresentFrameKeyedNV, nullptr);

    const auto frame = Tinctora::CGxComplexFrameBuffer::poCreate(
        2, 2, {GxFormat::kRGBA, GxFormat::kHalf, GxFormat::kOrderBGR}, nullptr);
    uint32_t internalFormat, format, type;
    ASSERT_TRUE(frame->bGetGLTextureFormat(&internalFormat, &format, &type));
    // The BGR order shows in the transfer format and not in the internal one. Adding 0u makes the
    // constants unsigned like the variables.
    EXPECT_EQ(std::tuple(internalFormat, format, type), std::tuple(GL_RGBA16F + 0u, GL_BGRA + 0u, GL_HALF_FLOAT + 0u));

    // Zero is no valid capability, so this leaves an error behind for the next call to clear.
    glEnable(0);
    GxClearGLErrors();
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

} // namespace
} // namespace MaskRenderingTest
