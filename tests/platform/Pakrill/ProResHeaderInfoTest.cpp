/*
 * Changes single bytes of a valid ProRes frame start and checks what ProResHeaderInfo reads from
 * it or refuses. Frame supplies the 28 bytes that all cases begin with: 8 bytes of frame size and
 * identifier, then a header of 20. AnalyzeFrame has to succeed before the getters are asked.
 */
#include "Pakrill/ProResHeaderInfo.h"

#include <gtest/gtest.h>

#include <vector>

namespace ProResHeaderInfoTest {
using Pakrill::ProResHeaderInfo;

namespace {

// The start of a frame that ffmpeg's encoder wrote: 1920x1080, 4:2:2, progressive, Rec. 709.
std::vector<uint8_t> Frame() {
    return {0x00, 0x02, 0x00, 0x00, 'i',  'c',  'p',  'f',  0x00, 0x14, 0x00, 0x00, 'L',  'a',
            'v',  'c',  0x07, 0x80, 0x04, 0x38, 0x80, 0x00, 0x01, 0x01, 0x01, 0x00, 0x00, 0x00};
}

} // namespace

TEST(ProResHeaderInfo, SaysWhatTheHeaderHolds) {
    struct Case {
        const char* name;
        size_t offset;
        uint8_t value;
        bool is422, hasAlpha;
        int32_t interlaceMode;
        bool hasColorInfo, isRec601;
    };
    // Byte 20 holds the chroma format in its top two bits, 10 for 4:2:2 and 11 for 4:4:4, and the
    // interlace mode in bits 2 and 3: 0x88 gives 2, 0x8c the reserved 3, reported as 255. Byte 24
    // is the matrix, byte 25 the alpha type.
    constexpr Case kCases[] = {
        {"as it is", 20, 0x80, true, false, 0, true, false},
        {"4:4:4", 20, 0xc0, false, false, 0, true, false},
        {"lower field first", 20, 0x88, true, false, 2, true, false},
        {"reserved interlace mode", 20, 0x8c, true, false, 255, true, false},
        {"16-bit alpha", 25, 0x02, true, true, 0, true, false},
        {"no matrix", 24, 0x02, true, false, 0, false, false},
        {"Rec. 601 matrix", 24, 0x06, true, false, 0, true, true},
    };
    for (const Case& c : kCases) {
        std::vector<uint8_t> frame = Frame();
        frame[c.offset] = c.value;
        ProResHeaderInfo info;
        ASSERT_TRUE(info.AnalyzeFrame(frame.data(), static_cast<int>(frame.size()))) << c.name;
        EXPECT_EQ(info.Is422(), c.is422) << c.name;
        EXPECT_EQ(info.HasAlpha(), c.hasAlpha) << c.name;
        EXPECT_EQ(info.GetInterlaceMode(), c.interlaceMode) << c.name;
        EXPECT_EQ(info.HasColorInfo(), c.hasColorInfo) << c.name;
        EXPECT_EQ(info.IsRec601(), c.isRec601) << c.name;
    }
}

TEST(ProResHeaderInfo, RefusesWhatIsNoWholeHeader) {
    const std::vector<uint8_t> whole = Frame();
    // Starts at 0, where data() of the empty vector may be null.
    for (size_t size = 0; size < whole.size(); ++size) {
        const std::vector<uint8_t> cut(whole.begin(), whole.begin() + size);
        EXPECT_FALSE(ProResHeaderInfo().AnalyzeFrame(cut.data(), static_cast<int>(size))) << size;
    }
    for (size_t offset : {size_t{4}, size_t{8}, size_t{9}, size_t{20}}) { // identifier, header size, chroma format
        std::vector<uint8_t> frame = whole;
        // At offset 9 the header size becomes 19, one too few; at 8 it becomes 0x7f14, far beyond
        // the buffer. At 20 the chroma bits become 01.
        frame[offset] = offset == 9 ? 0x13 : 0x7f;
        EXPECT_FALSE(ProResHeaderInfo().AnalyzeFrame(frame.data(), static_cast<int>(frame.size()))) << offset;
    }
}
} // namespace ProResHeaderInfoTest
