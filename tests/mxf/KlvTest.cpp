/*
 * Checks the reading of KLV packets, from keys to the items of local sets. Byte strings built by
 * the testing helpers are put into memory sources, from which a reader takes one packet after the
 * other. Packets share the source but keep places of their own, and several tests count on that.
 * Broken input must not only throw but also leave the source or the set at its end, because
 * callers loop until the end of the stream.
 */
#include "mxf/Klv.h"

#include "mxf/Exceptions.h"
#include "mxf/testing/MxfFile.h"

#include <gtest/gtest.h>

namespace KlvTest {
using namespace MSDK::Pro;
using mxf_testing::operator+;
using mxf_testing::Bytes;
using mxf_testing::Fill;
using mxf_testing::Item;
using mxf_testing::Number;
using mxf_testing::Packet;

namespace {

constexpr KLV::Key kPicture("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00");
constexpr KLV::Key kPreface("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.2f.00");
constexpr KLV::Key kPrefaceWithLongLengths("06.0e.2b.34.02.13.01.01.0d.01.01.01.01.01.2f.00");

} // namespace

TEST(MxfKlv, KeysTellWhatAPacketHolds) {
    const struct {
        const char* name;
        const char* key;
        // One column for each fact, a dot meaning no. "LM..3." is a local set and a metadata set
        // of class 13, but neither essence nor fill. The letters only help the reader: the check
        // looks for dots alone.
        const char* is; // local set, metadata set, essence, fill, class 13, class 14
    } kCases[] = {
        {"Preface", "06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.2f.00", "LM..3."},
        {"set of another maker", "06.0e.2b.34.02.7f.01.01.0e.01.01.01.01.01.2f.00", "LM...4"},
        {"index segment", "06.0e.2b.34.02.53.01.01.0d.01.02.01.01.10.01.00", "L...3."},
        {"system item, local set", "06.0e.2b.34.02.43.01.01.0d.01.03.01.14.02.01.00", "L...3."},
        {"system item, fixed pack", "06.0e.2b.34.02.05.01.01.0d.01.03.01.04.01.01.00", "....3."},
        {"partition pack", "06.0e.2b.34.02.05.01.01.0d.01.02.01.01.02.04.00", "....3."},
        {"picture", "06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.05.00", "..E.3."},
        {"D-10 sound", "06.0e.2b.34.01.02.01.01.0d.01.03.01.06.01.10.00", "..E.3."},
        {"picture of a private container", "06.0e.2b.34.01.02.01.01.0e.04.03.01.15.01.01.00", "..E..4"},
        {"fill, old", "06.0e.2b.34.01.01.01.01.03.01.02.10.01.00.00.00", "...F.."},
        {"fill", "06.0e.2b.34.01.01.01.02.03.01.02.10.01.00.00.00", "...F.."},
    };
    for (const auto& c : kCases) {
        const KLV::Key key(std::string_view(c.key));
        const bool facts[] = {KLV::isLocalSet(key), KLV::isMetadataSet(key), KLV::isEssence(key),
                              KLV::isFill(key),     KLV::isClass13(key),     KLV::isClass14(key)};
        for (size_t i = 0; i < std::size(facts); ++i) EXPECT_EQ(facts[i], c.is[i] != '.') << c.name << " " << i;
    }
    // For sets, byte 5 tells how the lengths of items are coded, 53 or 13 here, and doesn't count
    // in comparisons. The picture keys in the next check differ in byte 7, which does count for
    // them.
    EXPECT_EQ(kPreface, kPrefaceWithLongLengths);
    EXPECT_NE(kPicture, KLV::Key("06.0e.2b.34.01.02.01.02.0d.01.03.01.15.01.05.00"));
    EXPECT_EQ(kPreface.lengthFieldLength(), 2);
    // 0 stands for lengths in BER form, which have no fixed width.
    EXPECT_EQ(kPrefaceWithLongLengths.lengthFieldLength(), 0);
}

TEST(MxfKlv, SeveralPacketsAreReadSideBySide) {
    // Five bytes stand before the first packet, whose length field takes 9 bytes. Its value thus
    // starts at 5 + 16 + 9 = 30 and the second packet at 34.
    const Bytes file = Bytes(5) + Packet(kPicture, {1, 2, 3, 4}, 9) + Packet(kPicture, {5, 6, 7, 8}, 1);
    const auto source = std::make_shared<DataIO::Memory::MemoryDataSource>(file.data(), file.size());
    source->seek(5);
    KLV::Reader reader(source);
    const auto first = reader.nextKLV(), second = reader.nextKLV();
    EXPECT_EQ(first->keyAbsoluteOffset(), 5u);
    EXPECT_EQ(first->klvLength(), 16u + 9 + 4);
    EXPECT_EQ(second->keyAbsoluteOffset(), 5u + 16 + 9 + 4);
    // Reading by turns works only if each value goes back to its own place in the shared source
    // first.
    for (uint8_t i = 1; i <= 4; ++i) {
        EXPECT_EQ(DataIO::readNumber(first->value(), 1), i);
        EXPECT_EQ(DataIO::readNumber(second->value(), 1), i + 4);
    }

    // A packet over a part of another one's value.
    first->value().rewind();
    first->value().skip(1);
    // Covers two bytes from where the first value now stands, the 2 and the 3, and starts at
    // offset 31.
    KLV::Packet part(first->key(), 9, 2, first->value());
    // Moves the source elsewhere, so the part has to find its way back before it reads.
    second->value().rewind();
    uint8_t bytes[2];
    EXPECT_EQ(part.value().absoluteOffset(), 5u + 16 + 9 + 1);
    EXPECT_EQ(part.value().readValue(bytes, 2), 2u);
    EXPECT_EQ(bytes[1], 3);
    // The first value has another byte here, but the part ends before it and must not reach
    // beyond.
    EXPECT_THROW(part.value().readValue(bytes, 1), Exceptions::InvalidLength);
    part.value().discard();
    EXPECT_EQ(source->absoluteOffset(), 5u + 16 + 9 + 3);
}

TEST(MxfKlv, FillIsPassedOverUnlessItEndsTheData) {
    // The numbers are whole sizes of the fill packets, key and length included, so the picture
    // starts at 100.
    const Bytes file = Fill(100) + Packet(kPicture, {1}) + Fill(40) + Fill(30);
    DataIO::Memory::MemoryDataSource source(file.data(), file.size());
    KLV::Reader reader(source);
    EXPECT_EQ(reader.nextKLV()->keyAbsoluteOffset(), 100u);
    // Two fills are left with nothing behind them. The first is passed over and the last is handed
    // out, as the end of the stream after discarding it shows.
    const auto last = reader.nextKLV();
    EXPECT_TRUE(KLV::isFill(last->key()));
    last->value().discard();
    EXPECT_TRUE(source.endOfStream());
    EXPECT_THROW(reader.nextKLV(), Exceptions::NotEnoughData);
}

TEST(MxfKlv, WhatIsNoPacketEndsTheReading) {
    const Bytes packet = Packet(kPicture, {1, 2, 3}, 4);
    // The cuts fall within the key, right behind it, and twice within the length field of 4 bytes.
    for (size_t size : {1, 16, 17, 19}) {
        DataIO::Memory::MemoryDataSource source(packet.data(), size);
        EXPECT_THROW(KLV::Reader(source).nextKLV(), Exceptions::NotEnoughData) << size;
        EXPECT_TRUE(source.endOfStream()) << size;
    }
    const Bytes key(kPicture.data(), kPicture.data() + 16);
    // In BER form, 0x80 leaves the length open, 0x89 announces nine bytes of length, more than 64
    // bits need, and the last one gives 2^63, too much for a signed number of 64 bits.
    for (const Bytes& length : {Bytes{0x80}, Bytes{0x89}, Bytes{0x88, 0x80, 0, 0, 0, 0, 0, 0, 0}}) {
        // Ten more bytes make sure that the length itself is refused and not a lack of data.
        const Bytes bad = key + length + Bytes(10);
        DataIO::Memory::MemoryDataSource source(bad.data(), bad.size());
        EXPECT_THROW(KLV::Reader(source).nextKLV(), Exceptions::InvalidFormat);
    }
}

TEST(MxfKlv, ItemsOfLocalSets) {
    const auto itemsOf = [](const KLV::Key& key, const Bytes& value) {
        DataIO::Memory::MemoryDataSource source(value.data(), value.size());
        KLV::Packet packet(key, 4, value.size(), source);
        std::vector<std::pair<std::u16string, uint16_t>> items;
        while (!packet.value().endOfStream()) {
            // The item's bytes are never read here, yet the next round must find the next item
            // behind them.
            KLV::LocalElement item(packet.value());
            EXPECT_EQ(item.value().totalLength(), item.length());
            items.emplace_back(item.tag().toString(), item.length());
        }
        return items;
    };
    const decltype(itemsOf(kPreface, {})) expected = {{u"3c.0a", 3}, {u"3f.01", 200}};
    EXPECT_EQ(itemsOf(kPreface, Item(0x3C0A, Bytes(3)) + Item(0x3F01, Bytes(200))), expected);
    // The same items with lengths in BER form: 3 fits in one byte, while 200 is above 127 and
    // needs 0x81 before it.
    EXPECT_EQ(itemsOf(kPrefaceWithLongLengths,
                      Bytes{0x3C, 0x0A, 0x03} + Bytes(3) + Bytes{0x3F, 0x01, 0x81, 200} + Bytes(200)),
              expected);

    // The tag 3c.0a with a length of 0x0010, so 16 bytes are claimed where 5 follow.
    const Bytes tooLong = Number(0x3C0A0010, 4) + Bytes(5);
    DataIO::Memory::MemoryDataSource source(tooLong.data(), tooLong.size());
    KLV::Value set(source, tooLong.size());
    EXPECT_THROW(KLV::LocalElement{set}, Exceptions::InvalidLength);
    EXPECT_TRUE(set.endOfStream()) << "a walk over the set ends";
}
} // namespace KlvTest
