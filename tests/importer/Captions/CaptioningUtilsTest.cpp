#include "Captions/CaptioningUtils.h"

#include <gtest/gtest.h>

TEST(CaptioningUtils, TheHostGetsTheTextInTheFormatItNames) {
    const std::string text = "Grüße";
    struct Case {
        const char* format;
        uint32_t capacity; ///< 0: not told
        std::string expected;
    };
    const Case cases[] = {
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30598", 0, text},
        {"{1e2ab699-96c2-4d8b-b6d9-a1478cf30598}", 100, text},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30598", 3, text.substr(0, 3)},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF30599", 0, ""},
        {"1E2AB699-96C2-4D8B-B6D9-A1478CF3059", 0, ""},
        {"", 0, ""},
        {nullptr, 0, ""},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.format ? test.format : "none");
        host::CaptionDataRecord record{};
        record.format = test.format;
        EXPECT_EQ(CaptioningUtils::GetCaptionData(record, text), 0);
        EXPECT_EQ(uint32_t{record.isSizeOnly}, 1u);
        EXPECT_EQ(uint32_t{record.size}, test.expected.empty() ? 0 : text.size());

        std::vector<uint8_t> buffer(20, '#');
        uint64_t size = 99;
        record.buffer = buffer.data();
        record.size = test.capacity;
        record.sizeOut = &size;
        EXPECT_EQ(CaptioningUtils::GetCaptionData(record, text), 0);
        ASSERT_EQ(size, test.expected.size());
        EXPECT_EQ(std::string(buffer.begin(), buffer.begin() + size), test.expected);
        EXPECT_EQ(buffer[size], '#');
    }
}
