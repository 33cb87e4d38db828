/*
 * Models a long GOP clip as a list of pictures in stored order, each with its display position,
 * and checks an index table against it. The model is filled either from ffprobe and ffmpeg output
 * or from generated pictures, whose delay carries the display position from MakePictures to the
 * constructor. Its lookups are plain linear searches that do not use the table, so they can serve
 * as expected values.
 */
#include "LongGOP.h"

#include "FileModel/CustomReader.h"
#include "Index/IndexTable.h"
#include "mxf/Exceptions.h"
#include "support/FfmpegStream.h"
#include "support/Ffprobe.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace mxf_testing;
namespace DataIO = MSDK::Pro::DataIO;

// A picture's display position is the rank of its pts among the sorted ones: 1024, 0, 512 in
// stored order give 2, 0, 1. This needs distinct timestamps, and the same packet order from both
// tools, since bytes and flags are joined by index.
LongGOP LongGOP::Read(const std::string& path) {
    LongGOP clip;
    const auto packets = test_support::Ffprobe(path, "-select_streams v:0 -show_packets").at("packets");
    std::vector<int64_t> times;
    for (const auto& packet : packets) times.push_back(packet.at("pts"));
    std::ranges::sort(times);
    auto bytes = test_support::ReadFfmpegStream(path, packets.size()).packets;
    for (size_t i = 0; i < packets.size(); ++i)
        clip.stored.push_back({std::move(bytes[i]), packets[i].at("flags").get<std::string>()[0] == 'K',
                               std::ranges::lower_bound(times, packets[i].at("pts").get<int64_t>()) - times.begin()});
    return clip;
}

LongGOP::LongGOP(const std::vector<AccessUnit>& pictures) {
    for (const AccessUnit& picture : pictures)
        stored.push_back({picture.bytes, picture.isKey, std::ssize(stored) + picture.delay});
}

// A position the clip lacks yields stored.size(), which callers would use as an index, so display
// must exist.
int64_t LongGOP::GetStored(int64_t display) const {
    return std::ranges::find(stored, display, &Picture::display) - stored.begin();
}

int64_t LongGOP::GetKeyFrame(int64_t display) const {
    int64_t keyFrame = GetStored(display);
    while (!stored[keyFrame].isIFrame) --keyFrame;
    if (display >= stored[keyFrame].display || keyFrame == 0) return keyFrame;
    while (!stored[--keyFrame].isIFrame) {
    }
    return keyFrame;
}

int64_t LongGOP::GetNextIFrame(int64_t display) const {
    for (; display < std::ssize(stored); ++display)
        if (stored[GetStored(display)].isIFrame) return display;
    return -1;
}

std::vector<AccessUnit> MakePictures(std::string_view displayed) {
    std::vector<AccessUnit> pictures;
    const auto store = [&](char type, int display) {
        // Behind the number stands the start of a slice of H.264, to which others refer unless it is a B picture.
        Bytes bytes = Number(display, 4) + Bytes{0, 0, 1, static_cast<uint8_t>(type == 'B' ? 0x01 : 0x41)} +
                      Bytes(46 + display * 7 % 40, static_cast<uint8_t>(type));
        AccessUnit picture(std::move(bytes), type);
        picture.delay = display - static_cast<int>(pictures.size());
        pictures.push_back(std::move(picture));
    };
    int display = 0, waiting = 0; // B pictures follow the one behind them
    for (const char type : displayed) {
        if (type == ' ') continue;
        if (type == 'B') {
            ++waiting;
        } else {
            store(type, display);
            for (; waiting > 0; --waiting) store('B', display - waiting);
        }
        ++display;
    }
    return pictures;
}

void ExpectAgreement(Zarquin::IndexTable& table, const LongGOP& clip, const std::string& path, int64_t count,
                     int64_t offsetInShot) {
    const auto reader =
        std::make_shared<Zarquin::CustomReader>(std::make_shared<DataIO::File::FileDataSource>(path), nullptr);
    reader->loadRIP();
    for (int64_t display = 0; display < count; ++display) {
        SCOPED_TRACE(path + " picture " + std::to_string(display));
        // The offset moves display positions only; stored positions are the same in table and
        // clip.
        const int64_t position = display + offsetInShot, stored = clip.GetStored(display);
        EXPECT_EQ(table.GetStoredPosition(position), stored);
        EXPECT_EQ(table.GetDisplayPosition(stored), position);
        EXPECT_EQ(table.GetKeyFrameForPosition(position, false, false), clip.GetKeyFrame(display));

        // The expected value is the minimum over six stored pictures: displays 2, 0, 1, 5, 3, 4
        // give 0. Where fewer remain, nothing is compared.
        if (stored + 6 <= count) {
            int64_t earliest = INT64_MAX;
            for (int64_t i = 0; i < 6; ++i) earliest = std::min(earliest, clip.stored[stored + i].display);
            EXPECT_EQ(table.GetEarliestPresentationFrame(stored), earliest + offsetInShot);
        }

        const int64_t next = clip.GetNextIFrame(display);
        int64_t iFrame = -1;
        if (next < count) {
            EXPECT_EQ(table.GetNextIFrame(position, iFrame), next >= 0);
            EXPECT_EQ(iFrame, next >= 0 ? next + offsetInShot : -1);
        }

        uint8_t flags = 0;
        uint32_t distance = 0;
        const auto packet = table.GetVideoPacket(reader, stored, flags, distance);
        ASSERT_NE(packet, nullptr);
        EXPECT_EQ(DataIO::readBytes(packet->value(), packet->length()), clip.stored[stored].bytes);
        EXPECT_EQ(clip.stored[stored].isIFrame, distance == 0);
        EXPECT_EQ(clip.stored[stored].isIFrame, (flags & 0x30) == 0);
    }
}

// Answers are ignored: a BaseException counts as an acceptable refusal, while any other exception
// escapes to the caller.
void TryEverything(Zarquin::IndexTable& table, const std::string& path) {
    const auto reader =
        std::make_shared<Zarquin::CustomReader>(std::make_shared<DataIO::File::FileDataSource>(path), nullptr);
    int64_t iFrame = 0;
    uint8_t flags = 0;
    uint32_t distance = 0;
    const auto attempt = [](const auto& question) {
        try {
            question();
        } catch (const MSDK::Pro::Exceptions::BaseException&) {
        }
    };
    // With a duration of 0 the last position is -1 again.
    for (const int64_t position : {int64_t{-1}, int64_t{0}, int64_t{1}, int64_t{11}, table.GetDuration() - 1}) {
        attempt([&] { table.GetStoredPosition(position); });
        attempt([&] { table.GetDisplayPosition(position); });
        attempt([&] { table.GetEarliestPresentationFrame(position); });
        attempt([&] { table.GetKeyFrameForPosition(position, false, true); });
        attempt([&] { table.GetNextIFrame(position, iFrame); });
        attempt([&] { table.GetVideoPacket(reader, position, flags, distance); });
        attempt([&] { table.GetAudioPacket(reader, position, 0); });
    }
    attempt([&] { table.GetGOPLength(); });
    attempt([&] { table.HasLeadingBFrames(); });
    attempt([&] { table.GetTotalEditUnitCount(); });
    attempt([&] { table.GetMaxEditUnitSize(nullptr, nullptr); });
}
