/*
 * Reads a plain file of random bytes as sound and as pictures. The audio reader takes the size of
 * a sample frame and gives packets of limited length; the video reader takes the size of a picture
 * and gives only whole ones. Positions are checked by comparing with the same range of the bytes
 * in memory.
 */
#include "Readers/ExternalSourceElementReader.h"

#include "HSX/File.h"
#include "ReaderTests.h"
#include "mxf/Exceptions.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <random>

namespace ExternalSourceElementReaderTest {
using namespace Zarquin;
using namespace reader_tests;

TEST(ExternalSourceElementReader, PiecesOfAFile) {
    const test_support::TemporaryFolder folder;
    const std::u16string path = HSX::FromSystemPath(folder / "essence");
    Bytes essence(1'000'000);
    std::independent_bits_engine<std::minstd_rand, 8, uint32_t> random;
    // std::ref keeps one generator in use instead of a copy. The stream in the next statement is a
    // temporary, so the file is closed before a reader opens it.
    std::ranges::generate(essence, std::ref(random));
    std::ofstream(folder / "essence", std::ios::binary).write(reinterpret_cast<char*>(essence.data()), essence.size());
    const auto part = [&](size_t first, size_t count) {
        return Bytes(essence.begin() + first, essence.begin() + first + count);
    };

    ExternalAudioEssenceReader audio(path, 3);
    // Sample frame 100'000 of 3 bytes lies at byte 300'000. A full packet has 65'536 sample
    // frames, or 196'608 bytes, so the next one starts at 496'608.
    EXPECT_TRUE(audio.seek(100'000));
    EXPECT_TRUE(Next(audio) == part(300'000, 196'608));
    EXPECT_TRUE(Next(audio) == part(496'608, 196'608));
    EXPECT_TRUE(audio.seek(333'000));
    // 333'000 * 3 = 999'000 leaves 1'000 bytes, which come as a short packet.
    EXPECT_TRUE(Next(audio) == part(999'000, 1'000));
    EXPECT_TRUE(Next(audio).empty()) << "a walk over the packets must end";

    ExternalVideoEssenceReader video(path, 300'000);
    EXPECT_TRUE(video.seekEditUnit(2));
    // Both rounds expect picture 2 at byte 600'000: nextEditUnit does not move this reader on.
    for (int i = 0; i < 2; ++i) {
        MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit record;
        video.nextEditUnit(0, record);
        ASSERT_TRUE(record.packet);
        EXPECT_EQ(record.packet->value().absoluteOffset(), 600'000u);
        Bytes bytes(record.packet->length());
        record.packet->value().readValue(bytes.data(), bytes.size());
        EXPECT_TRUE(bytes == part(600'000, 300'000));
    }
    // Picture 3 would start at 900'000 and has only 100'000 of its 300'000 bytes.
    for (const uint64_t beyond : {uint64_t{3}, UINT64_MAX}) {
        video.seek(beyond);
        EXPECT_TRUE(Next(video).empty()) << "no part of a frame";
    }
    EXPECT_THROW(ExternalVideoEssenceReader(path + u"?", 1), MSDK::Pro::Exceptions::IOError);
}
} // namespace ExternalSourceElementReaderTest
