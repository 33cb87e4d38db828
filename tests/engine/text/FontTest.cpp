/*
 * Tests how text is loaded, measured and drawn in DejaVu Sans, largely by comparing pictures.
 * CoverageOf reduces a rendered text to its place, its size and one byte of coverage per pixel;
 * the tests compare that with another text, with FreeType used directly, or with bytes read from a
 * canvas through At. Canvas coordinates count upward here, with y = 0 in the bottom row. Each test
 * gets a fresh font from the fixture, which at the end checks that the counts of kestrel objects
 * and references are back where they began.
 */
#include "text/GxFont.h"

#include "Kestrel/Census.h"
#include "Kestrel/Initializer.h"
#include "Kestrel/component_layer/Registry.h"
#include "foundation/GxString.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "support/PlainFreeType.h"
#include "zelcore/Memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <thread>

namespace FontTest {
namespace {

using namespace test_support;

constexpr uint32_t kWhite = 0xFFFFFFFF;

std::unique_ptr<CGxFont> Load(std::string_view bytes = DejaVuSans()) {
    return std::unique_ptr<CGxFont>(CGxFontura::oGetInstance().poFromBuffer(MallocCopy(bytes), bytes.size()));
}

Coverage CoverageOf(CGxFont& font, const char* text, float size) {
    const auto glyph = font.psGetGlyph(text, size);
    Coverage coverage{glyph->nLeft, glyph->nBottom, int(glyph->nWidth), int(glyph->nHeight), {}};
    // The image has four bytes per pixel, and the first of them serves as the coverage.
    for (int i = 0; i < coverage.width * coverage.height; ++i)
        coverage.pixels.push_back(glyph->spImage->GetData()[4 * i]);
    return coverage;
}

bool Same(const Coverage& a, const Coverage& b) {
    // The height needs no comparison where there are pixels, since it follows from equal widths
    // and equal pixel counts.
    return a.left == b.left && a.bottom == b.bottom && a.width == b.width && a.pixels == b.pixels;
}

/// Byte `channel` of the pixel whose row is counted upward.
uint8_t& At(CGxSimpleFrameBuffer& canvas, int x, int y, uint32_t channel = 0) {
    return canvas.ppGetWritableRows()[canvas.nGetHeight() - 1 - y][x * canvas.nGetBytesPerPixel() + channel];
}

class Font : public testing::Test {
protected:
    ~Font() override {
        // The font has to go first, or its own objects would count as leaked.
        font.reset();
        EXPECT_EQ(kestrel::TakeCensus().objects, atStart.objects);
        EXPECT_EQ(kestrel::TakeCensus().references, atStart.references);
    }

    // The comma operator creates the library object before the count, so that what it holds
    // belongs to the baseline. This member must stay above font: members are initialised in the
    // order of their declaration, and the font must not be counted.
    const kestrel::Census atStart = (CGxFontura::oGetInstance(), kestrel::TakeCensus());
    std::unique_ptr<CGxFont> font = Load();
};
using FontOnThreads = Font;

TEST_F(Font, DrawsWhatFreeTypeAloneDraws) {
    PlainFreeType freeType;
    for (const float size : {10.0f, 24.0f, 48.5f, 200.0f}) {
        const Coverage expected = freeType.Render("AVATAR Type 7", size);
        // The four extra columns, with the text starting at column 2, leave room on both sides
        // where stray pixels would show.
        const auto canvas = CGxSimpleFrameBuffer::poCreate(expected.width + 4, uint32_t(2 * size), 3, false);
        canvas->Fill(0);
        // The y of 1 is the bottom of the line and not its baseline, which lies higher by the
        // descent, rounded up: at size 24 that is 5.66, so the baseline is 1 + 6 = 7.
        canvas->DrawText("AVATAR Type 7", {2, 1}, font.get(), size, kWhite);

        // DejaVu Sans descends by 483 of 2048 units.
        const int baseline = 1 + int(std::ceil(483 * size / 2048));
        double sum = 0, expectedSum = 0;
        int worst = 0;
        for (int y = 0; y < int(canvas->nGetHeight()); ++y)
            for (int x = 0; x < int(canvas->nGetWidth()); ++x) {
                const int ours = At(*canvas, x, y), theirs = expected.At(x - 2, y - baseline);
                worst = std::max(worst, std::abs(ours - theirs));
                sum += ours, expectedSum += theirs;
            }
        // This allows small differences in single pixels. The ratio of the sums then catches text
        // that is lighter or darker overall while each pixel stays within 8.
        EXPECT_LE(worst, 8) << size;
        EXPECT_NEAR(sum / expectedSum, 1, 0.005) << size;
    }
}

TEST_F(Font, DrawsTheSameThroughTheFirstVersions) {
    const Coverage expected = CoverageOf(*font, "AVATAR Type 7", 24);
    // The expected picture is taken before this, and the font to compare is loaded after it, when
    // the two newer interfaces can no longer be found.
    kestrel::UnregisterInterface("FNFontDictInterfaceV2");
    kestrel::UnregisterInterface("FNNewTextInterfaceV2");
    EXPECT_TRUE(Same(CoverageOf(*Load(), "AVATAR Type 7", 24), expected));
    // Brings the interfaces back for later tests in the same process. The check above is an
    // EXPECT_TRUE, so its failure does not skip this step.
    zelkestrelinitializer::InitKestrelComponents(nullptr, zelkestrelinitializer::kTextSubsystems);
}

TEST_F(Font, ShapesItsText) {
    // Covers ligatures, a combining accent, a byte that is not valid UTF-8 and line breaks. \r\n
    // and \n\r are each one break. A break at either end changes no picture, because it adds no
    // ink and the origin is the baseline of the last line that counts.
    const std::pair<const char*, const char*> kSame[] = {
        {"fi", "\uFB01"},       {"e\u0301", "\u00E9"}, {"\u0644\u0627", "\uFEFB"},
        {"a\xFFz", "a\uFFFDz"}, {"a\r\nb", "a\nb"},    {"a\n\rb", "a\rb"},
        {"a\n", "a"},           {"\na", "a"},
    };
    for (const auto& [text, equal] : kSame)
        EXPECT_TRUE(Same(CoverageOf(*font, text, 32), CoverageOf(*font, equal, 32))) << text;
    // Two different ligatures must differ, or the pairs above could be equal only because both
    // sides show the same placeholder.
    EXPECT_FALSE(Same(CoverageOf(*font, "\uFB01", 32), CoverageOf(*font, "\uFEFB", 32)));
}

TEST_F(Font, StacksLinesAboveTheLastBaseline) {
    constexpr int kLineStep = 24 + 1; // (1901 + 483) / 2048 of 20 pixels, rounded up
    const Coverage first = CoverageOf(*font, "Top", 20), last = CoverageOf(*font, "gy", 20);
    const Coverage block = CoverageOf(*font, "Top\n\ngy", 20);
    // The origin is the last baseline. The empty line counts as well, so "Top" stands 2 * 25 = 50
    // pixels higher, and the block is the plain sum of the two pictures.
    for (int y = -10; y < 80; ++y)
        for (int x = -5; x < 50; ++x) ASSERT_EQ(block.At(x, y), first.At(x, y - 2 * kLineStep) + last.At(x, y));

    EXPECT_EQ(font->ptTextExtent("Top\n\ngy", 20).nWidth, uint32_t(block.width));
    // The height is that of a single line, although the text has three: 1901 * 20 / 2048 = 18.6
    // becomes 19, 483 * 20 / 2048 = 4.7 becomes 5, and 1 is added.
    EXPECT_EQ(font->ptTextExtent("Top\n\ngy", 20).nHeight, 19u + 1 + 5);
    // A break at the end opens no further line, so "a\n" has one, but a break at the start does
    // count, so "\na" has two.
    const std::pair<const char*, int> kLines[] = {{"", 0},     {"a", 1},      {"a\nb", 2},   {"a\n", 1},   {"\na", 2},
                                                  {"\n\n", 2}, {"a\r\nb", 2}, {"a\r\rb", 3}, {"\n\r\n", 2}};
    for (const auto& [text, lines] : kLines) EXPECT_EQ(CGxFont::nCountLines(text), lines) << text;
}

TEST_F(Font, AClockStaysInItsPlaceWhateverItsDigits) {
    const Coverage zeros = CoverageOf(*font, "00:00:00", 100);
    for (const char digit : std::string_view("123456789"))
        for (const size_t place : {0, 7}) {
            std::string clock = "00:00:00";
            clock[place] = digit;
            const Coverage other = CoverageOf(*font, clock.c_str(), 100);
            // Only the first and the last digit change, since a box fitted to the ink would move
            // with exactly these.
            EXPECT_EQ(std::pair(other.left, other.width), std::pair(zeros.left, zeros.width)) << clock;
        }
    // A blank of DejaVu Sans is 651 of 2048 units wide.
    EXPECT_EQ(font->ptTextExtent(" ", 100).nWidth, 32u);
}

TEST_F(Font, AlignsClipsAndBlends) {
    constexpr int kWidth = 90, kHeight = 120, kX = 45, kY = 55, kDescent = 5, kBlock = 3 * 25;
    constexpr uint32_t kColor = 0xC02080F0;
    const char* const text = "Hg\n.\njW";
    const Coverage ink = CoverageOf(*font, text, 20);
    // Horizontally 0 puts the left edge at kX, 1 the right edge and 2 the middle. Vertically 4
    // puts the last baseline at kY, 3 the bottom of the block, 2 its middle and 5 its top, which
    // brings the baseline to 55 - 75 + 5 = -15. A clip holds the left, lower, right and upper
    // limits.
    const struct {
        int hAlign, vAlign, left, baseline;
        std::array<int32_t, 4> clip;
    } cases[] = {
        {0, 4, kX, kY, {0, 0, kWidth, kHeight}},
        {1, 3, kX - ink.width, kY + kDescent, {kX - 15, 0, kWidth, kHeight}},
        {2, 2, kX - ink.width / 2, kY - kBlock / 2 + kDescent, {0, 27, kWidth, kHeight}},
        {0, 5, kX, kY - kBlock + kDescent, {0, 0, kX + 9, kHeight}},
        {2, 4, kX - ink.width / 2, kY, {kX - 3, kY + 2, kX + 7, kY + 58}},
    };
    std::mt19937 random(1);
    for (const auto& c : cases)
        for (const int form : {0, 1, 2, 3}) {
            // The four forms combine 3 or 4 bytes per pixel with both values of the last argument:
            // form 3 has 4 bytes and true.
            const uint32_t pixelBytes = 3 + form % 2;
            const auto canvas = CGxSimpleFrameBuffer::poCreate(kWidth, kHeight, pixelBytes, form / 2);
            std::vector<uint8_t> before;
            const auto forEachByte = [&](auto visit) {
                for (int y = 0; y < kHeight; ++y)
                    for (int x = 0; x < kWidth; ++x)
                        for (uint32_t i = 0; i < pixelBytes; ++i) visit(x, y, i);
            };
            // On a random background every stray write is likely to show. The old bytes are stored
            // in the order in which the check below visits them.
            forEachByte([&](int x, int y, uint32_t i) { before.push_back(At(*canvas, x, y, i) = uint8_t(random())); });
            CGxRect bounds;
            font->DrawTextToCanvas(canvas.get(), text, GxPoint{kX, kY}.data(), c.clip.data(), 20, kColor, c.hAlign,
                                   c.vAlign, &bounds);

            // Because y counts upward, top holds the lower limit here and bottom the upper one.
            CGxRect visible{c.left, c.baseline + ink.bottom, c.left + ink.width, c.baseline + ink.bottom + ink.height};
            ASSERT_TRUE(visible.bIntersect({c.clip[0], c.clip[1], c.clip[2], c.clip[3]}));
            EXPECT_EQ(bounds, visible);
            int wrong = 0;
            auto old = before.begin();
            forEachByte([&](int x, int y, uint32_t i) {
                const bool inside = x >= visible.left && x < visible.right && y >= visible.top && y < visible.bottom;
                // Coverage times the alpha of the colour, 192 / 255 = 0.75, and 0 outside the
                // visible box.
                const double a = inside * ink.At(x - c.left + ink.left, y - c.baseline) / 255.0 * (kColor >> 24) / 255;
                // Byte 0 moves toward the lowest byte of the colour, 0xF0, while a fourth byte
                // moves toward 255.
                const double expected = *old++ * (1 - a) + (i == 3 ? 255 : kColor >> 8 * i & 255) * a;
                // Blended bytes may be off by up to 3, but where a is 0 the old byte must be kept
                // exactly.
                wrong += std::abs(At(*canvas, x, y, i) - expected) > (a > 0 ? 3 : 0);
            });
            EXPECT_EQ(wrong, 0) << c.hAlign << c.vAlign << form;
        }
}

TEST_F(Font, KeepsWhiteWhiteAndBringsItsColourIntoTheChannelOrder) {
    const auto canvas = CGxSimpleFrameBuffer::poCreate(200, 60, 4, false);
    // White over white should stay white at any alpha, so whatever is missing was lost in
    // rounding; up to 2 is accepted.
    for (uint32_t alpha = 0; alpha < 256; ++alpha) {
        canvas->Fill(kWhite);
        canvas->DrawText("Sway 8", {0, 0}, font.get(), 48, alpha << 24 | 0xFFFFFF);
        const auto* const bytes = static_cast<const uint8_t*>(canvas->pvGetData());
        ASSERT_GE(*std::min_element(bytes, bytes + canvas->nGetImageSize()), 253) << alpha;
    }
    for (const uint32_t order : {GxFormat::kOrderRGB, GxFormat::kOrderBGR}) {
        canvas->SetChannelOrder(order);
        canvas->Fill(0);
        // U+2588 is a full block, so the pixel at (10, 20) is wholly covered and shows the colour
        // itself. The channel order decides whether 0x10 or 0x30 comes first.
        canvas->DrawText("\u2588", {0, 0}, font.get(), 48, 0xFF302010);
        EXPECT_EQ(At(*canvas, 10, 20, 0), order == GxFormat::kOrderRGB ? 0x10 : 0x30);
        EXPECT_EQ(At(*canvas, 10, 20, 3), 254);
    }
}

TEST_F(Font, DrawsNothingWhereThereIsNothingToDraw) {
    // An empty text, blanks alone, two alignments that draw nothing, a place just right of the
    // canvas, and one at the limits of int32_t, where adding the size of the text could overflow.
    const struct {
        const char* text;
        GxPoint position;
        int hAlign, vAlign;
    } cases[] = {{"", {5, 5}, 0, 3},  {" \n ", {5, 5}, 0, 3}, {"A", {5, 5}, 3, 3},
                 {"A", {5, 5}, 0, 1}, {"A", {40, 5}, 0, 3},   {"A", {INT32_MIN, INT32_MAX}, 1, 3}};
    const auto canvas = CGxSimpleFrameBuffer::poCreate(40, 40, 4, false);
    canvas->Fill(0);
    const int32_t clip[] = {0, 0, 40, 40};
    for (const auto& c : cases) {
        // Arbitrary values that must survive, since the rectangle is left alone when nothing is
        // drawn.
        CGxRect bounds{1, 2, 3, 4};
        font->DrawTextToCanvas(canvas.get(), c.text, c.position.data(), clip, 20, kWhite, c.hAlign, c.vAlign, &bounds);
        EXPECT_EQ(bounds, (CGxRect{1, 2, 3, 4})) << c.text;
    }
    canvas->DrawText("A", {5, 5}, nullptr, 20, kWhite);
    const auto* const bytes = static_cast<const uint8_t*>(canvas->pvGetData());
    EXPECT_EQ(*std::max_element(bytes, bytes + canvas->nGetImageSize()), 0);
}

TEST_F(Font, CachesByTextAndSizeAndRefusesSizesThatMakeNoSense) {
    // Sizes that differ by 0.0004 share one cached glyph, while a difference of 0.001 makes
    // another.
    EXPECT_EQ(font->psGetGlyph("Take 1", 10), font->psGetGlyph("Take 1", 10.0004f));
    EXPECT_NE(font->psGetGlyph("Take 1", 10), font->psGetGlyph("Take 1", 10.001f));
    // Text and size must be kept apart in the key: simply joined, both pairs would read "Take
    // 112".
    EXPECT_NE(font->psGetGlyph("Take 1", 12), font->psGetGlyph("Take 11", 2));
    for (const float size : {0.0f, -12.0f, NAN, INFINITY, 20000.0f, 3e38f})
        EXPECT_THROW(font->ptTextExtent("W", size), std::exception) << size;
    EXPECT_THROW(font->ptTextExtent(std::string(4000, 'W').c_str(), 10), std::exception);

    // Without units there is no scale to compute, and only the added 1 of the line height remains.
    // The change ends with this test's font.
    font->nUnitsPerEm = 0;
    EXPECT_EQ(font->ptTextExtent("W", 10).nHeight, 1u);
}

TEST_F(Font, LetsOldTextsGoWhenTheyTakeTooMuchMemory) {
    // A weak pointer sees when the cache lets go of the glyph without keeping it alive itself.
    const std::weak_ptr<CGxFont::SGlyph> first = font->psGetGlyph("100", 2000);
    // Up to nine more texts of similar size follow, and the loop ends as soon as the first one has
    // gone.
    for (int frame = 101; frame < 110 && !first.expired(); ++frame)
        font->psGetGlyph(std::to_string(frame).c_str(), 2000);
    EXPECT_TRUE(first.expired());
}

TEST_F(Font, GivesNullOrStillDrawsForDamagedBytes) {
    // Cut-off files must give null, from no bytes at all, through 11, one less than the header of
    // a TrueType file, to only 9 missing at the end.
    for (const size_t length : {size_t(0), size_t(11), size_t(400), DejaVuSans().size() / 2, DejaVuSans().size() - 9})
        EXPECT_FALSE(Load(DejaVuSans().substr(0, length))) << length;

    std::mt19937 random(2);
    for (int round = 0; round < 20; ++round) {
        std::string bytes = DejaVuSans();
        // Leaves the first 400 bytes as they are, so that the damage falls on what comes after the
        // start of the file.
        for (int i = 0; i < 3000; ++i) bytes[400 + random() % (bytes.size() - 400)] = char(random());
        try {
            if (const auto damaged = Load(bytes)) damaged->ptTextExtent("AVATAR fi \u00E9 \u0644\u0627", 20);
        } catch (const std::exception& error) {
            // A damaged font may be refused or may still draw, but this is the only exception that
            // is accepted.
            EXPECT_STREQ(error.what(), "box too large");
        }
    }
}

TEST_F(FontOnThreads, IsSharedWhileOthersAreLoaded) {
    const Coverage expected = CoverageOf(*Load(), "Take 7", 17);
    std::vector<std::jthread> threads;
    // Four threads draw with the common font and with one of their own, so loading, drawing and
    // the filling of the common cache overlap. "Take 7" is among the 20 texts, so the comparisons
    // also cover glyphs made during the rush.
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            const auto own = Load();
            const auto canvas = CGxSimpleFrameBuffer::poCreate(80, 30, 4, false);
            for (int take = 0; take < 20; ++take)
                for (CGxFont* used : {font.get(), own.get()})
                    canvas->DrawText(("Take " + std::to_string(take)).c_str(), {0, 0}, used, 17, kWhite);
            EXPECT_TRUE(Same(CoverageOf(*own, "Take 7", 17), expected));
        });
    // Destroying a std::jthread joins it, so the last comparison and the fixture's count happen
    // when all threads are done.
    threads.clear();
    EXPECT_TRUE(Same(CoverageOf(*font, "Take 7", 17), expected));
}

} // namespace
} // namespace FontTest
