/*
 * Carries out the steps that the reader tests have in common: opening a file, getting the expected
 * packets from ffmpeg and comparing a reader with them. ExpectEditUnits calls Next for each
 * packet, first in order and then after seeks.
 */
#include "ReaderTests.h"

#include "CustomFileDataSource.h"
#include "FileModel/MXFSupport.h"
#include "HSX/File.h"
#include "MetadataDictionaries.h"
#include "support/FfmpegStream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

extern "C" {
#include <libavutil/log.h>
}

namespace reader_tests {

std::shared_ptr<Zarquin::CustomReader> Open(const std::string& path) {
    auto reader = std::make_shared<Zarquin::CustomReader>(
        Zarquin::CreateCustomFileDataSource(HSX::FromSystemPath(path), Zarquin::CustomReader::kBlockSize),
        MXFUtils::GetDictionary());
    reader->loadRIP();
    return reader;
}

std::vector<Bytes> PacketsOf(const std::string& path, int stream) {
    av_log_set_level(AV_LOG_FATAL); // most of the pictures here are none
    auto packets = test_support::ReadFfmpegStream(path, SIZE_MAX, stream).packets;
    // An empty list would let ExpectEditUnits pass for a reader that gives nothing.
    EXPECT_FALSE(packets.empty());
    return packets;
}

Bytes Next(MSDK::Pro::MXFIO::ElementReader& reader) {
    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit record;
    reader.nextEditUnit(0, record);
    return record.packet ? MSDK::Pro::DataIO::readBytes(record.packet->value(), record.packet->length()) : Bytes();
}

void ExpectEditUnits(MSDK::Pro::MXFIO::ElementReader& reader, const std::vector<Bytes>& expected) {
    reader.seek(0);
    // A failed ASSERT leaves only this function, so the calling test goes on with its next check.
    for (size_t i = 0; i < expected.size(); ++i) ASSERT_TRUE(Next(reader) == expected[i]) << i;
    EXPECT_TRUE(Next(reader).empty());

    std::vector<size_t> order(expected.size());
    std::iota(order.begin(), order.end(), 0);
    // The generator has its default seed, so a failure comes back in the next run.
    std::ranges::shuffle(order, std::minstd_rand());
    for (const size_t i : order) {
        // Each read follows its own seek, so an error in one position cannot hide behind the
        // reading order.
        EXPECT_TRUE(reader.seekEditUnit(i));
        ASSERT_TRUE(Next(reader) == expected[i]) << i;
    }
}

} // namespace reader_tests
