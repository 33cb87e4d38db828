/*
 * Interprets essence-container labels and the first sequence header of an MPEG-2 stream. For a
 * label, the common prefix is checked, then one byte selects a table row, and the row says which
 * further byte tells the wrapping and how its values translate. For video, the analyzer takes one
 * slice from its source and works out the bit rate from the header and, if it follows, the
 * sequence extension.
 */
#include "mxf/GenericContainer.h"

#include <algorithm>
#include <string_view>

namespace MSDK::Pro::GenericContainer {

namespace {

// Bytes behind the container family: what is wrapped, and two that tell how.
constexpr size_t kKindByte = 13;
constexpr uint8_t P = 14;
constexpr uint8_t Q = 15;

constexpr std::string_view kUsual = "301"; // 01 is by frame, 02 by clip

struct Container {
    uint8_t code;
    EssenceContainerKind kind;
    uint8_t wrappingByte;
    std::string_view mappings; // the mapping for each value of that byte, from 0 on
    // Holds for values behind the end of `mappings`, and so for all values when that is empty.
    int32_t otherwise = otherWrapped;
    // Drops bits that do not tell the wrapping: with 0x03, a byte of 0x05 counts as 1.
    uint8_t mask = 0xFF;
};

constexpr Container kContainers[] = {
    {0x01, d10, P, "", frameWrapped},
    {0x02, dv, Q, kUsual},
    {0x03, d11, Q, kUsual},
    {0x04, mpegVideo, Q, kUsual},
    {0x05, uncompressed, Q, kUsual, otherWrapped, 0x03},
    {0x06, bwf, P, "3010133322"},
    {0x07, mpegPES, Q, kUsual},
    {0x08, mpegPS, Q, kUsual},
    {0x09, mpegTS, Q, kUsual},
    {0x0A, aLaw, P, "3012"},
    {0x0B, encrypted, P, ""},
    {0x0C, jpeg2000, P, "001", frameWrapped},
    {0x0D, vbi, P, "", frameWrapped},
    {0x0E, anc, P, "", frameWrapped},
    {0x0F, avcNALUnits, Q, kUsual},
    {0x10, avcByteStream, Q, kUsual},
    {0x11, vc3, P, kUsual},
    {0x12, vc1, Q, kUsual},
    {0x13, timedText, P, "", frameWrapped},
    {0x15, vc2, P, kUsual},
    {0x1C, proRes, P, kUsual},
    {0x21, jpegXS, P, "3001"},
    {0x25, otherSound, P, kUsual},
};

} // namespace

EssenceContainerInfo essenceContainerInfo(const Types::UniversalLabel& label) {
    constexpr Types::UniversalLabel kGenericContainer("06.0e.2b.34.04.01.01.01.0d.01.03.01.02");
    // The size comes first, because bytes up to the last one are read afterwards.
    if (label.size() != Types::UniversalLabel::kSize ||
        !Types::sameLabel(Types::UniversalLabel(std::span(label.data(), kKindByte)), kGenericContainer))
        return {};
    const auto container = std::ranges::find(kContainers, label[kKindByte], &Container::code);
    if (container == std::end(kContainers)) return {};

    EssenceContainerInfo info{container->kind, container->otherwise};
    const uint8_t wrapping = label[container->wrappingByte] & container->mask;
    // The digits are values of EssenceContainerMapping: for code 0x06, wrapping 2 finds '1', which
    // is clip-wrapped.
    if (wrapping < container->mappings.size()) info.mapping = container->mappings[wrapping] - '0';
    // Broadcast wave and AES3 sound share a code.
    constexpr uint8_t kAes3Wrappings[] = {0x03, 0x04, 0x09};
    if (info.kind == bwf && std::ranges::count(kAes3Wrappings, wrapping)) info.kind = aes3;
    return info;
}

namespace MPEG::MPEG2Video {

MPEG2VideoEssenceAnalyzer::MPEG2VideoEssenceAnalyzer(std::shared_ptr<DataIO::SliceSource> source, bool, uint8_t)
    : mSource(std::move(source)) {}

bool MPEG2VideoEssenceAnalyzer::preload() {
    constexpr std::string_view kStartCode("\0\0\1", 3);
    constexpr uint8_t kSequenceHeader = 0xB3;
    constexpr uint8_t kExtension = 0xB5;
    constexpr uint8_t kSequenceExtension = 1;
    constexpr uint64_t kBitrateUnit = 400;

    const auto slice = mSource ? mSource->NextSlice() : nullptr;
    if (!slice) return false;
    const std::string_view stream(reinterpret_cast<const char*>(slice->data()), slice->size());
    // Gives 0 behind the end, so a cut-off extension needs no range checks of its own.
    const auto byte = [&](size_t at) -> uint64_t { return at < stream.size() ? static_cast<uint8_t>(stream[at]) : 0; };

    // Four bytes of start code and eight of fixed fields.
    constexpr size_t kHeaderSize = 12;
    size_t header = stream.find(kStartCode);
    while (header != stream.npos && byte(header + 3) != kSequenceHeader) header = stream.find(kStartCode, header + 3);
    if (header == stream.npos || header + kHeaderSize > stream.size()) return false;
    // 18 bits, from 8, 8 and 2: the bytes 0x09, 0xC4 and 0x00 give 9216 + 784 = 10000, which is
    // 4,000,000 bits per second.
    uint64_t rate = byte(header + 8) << 10 | byte(header + 9) << 2 | byte(header + 10) >> 6;

    const size_t extension = stream.find(kStartCode, header + kHeaderSize);
    // The extension holds 12 higher bits, 5 in one byte and 7 in the next. Without it the 18 bits
    // are the whole rate.
    if (extension != stream.npos && byte(extension + 3) == kExtension && byte(extension + 4) >> 4 == kSequenceExtension)
        rate |= ((byte(extension + 6) & 0x1F) << 7 | byte(extension + 7) >> 1) << 18;
    mBitrate = rate * kBitrateUnit;
    return true;
}

} // namespace MPEG::MPEG2Video
} // namespace MSDK::Pro::GenericContainer
