/*
 * Converts 16-byte identifiers between raw bytes, text and random values, and hashes them for
 * standard containers. Parsing and printing share the same dash positions, so printed text reads
 * back as the same value. The UTF-16 text and the hash are built on the UTF-8 text and the raw
 * bytes.
 */
#include "zelcore/Guid.h"

#include <sys/random.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>

namespace zelcore::utility {

namespace {

constexpr size_t kTextLength = 36;
constexpr char kDigits[] = "0123456789abcdef";

bool IsDashPlace(size_t i) { return i == 8 || i == 13 || i == 18 || i == 23; }

int DigitValue(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    // Setting bit 0x20 turns 'A' (0x41) into 'a' (0x61), so one range check covers both cases.
    const char lower = static_cast<char>(digit | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

} // namespace

Guid::Guid(std::string_view text) {
    if (text.size() == kTextLength + 2 && text.front() == '{' && text.back() == '}') text = text.substr(1, kTextLength);
    if (text.size() != kTextLength) return;
    // Digits gather in a local array, so an early return on bad text leaves the member all zeros,
    // not half filled.
    std::array<uint8_t, 16> bytes{};
    size_t digits = 0;
    for (size_t i = 0; i < kTextLength; ++i) {
        if (IsDashPlace(i)) {
            if (text[i] != '-') return;
            continue;
        }
        const int value = DigitValue(text[i]);
        if (value < 0) return;
        // Two digits share a byte, the high one first: "a7" makes 0x0a, then 0xa7.
        uint8_t& byte = bytes[digits++ / 2];
        byte = static_cast<uint8_t>(byte << 4 | value);
    }
    mBytes = bytes;
}

Guid Guid::FromBytes(const uint8_t* sixteenBytes) {
    Guid guid;
    std::copy_n(sixteenBytes, 16, guid.mBytes.begin());
    return guid;
}

Guid Guid::CreateUnique() {
    Guid guid;
    if (getrandom(guid.mBytes.data(), guid.mBytes.size(), 0) != static_cast<ssize_t>(guid.mBytes.size())) {
        std::random_device random;
        for (uint8_t& byte : guid.mBytes) byte = static_cast<uint8_t>(random());
    }
    guid.mBytes[6] = (guid.mBytes[6] & 0x0F) | 0x40; // RFC 4122: a random identifier
    guid.mBytes[8] = (guid.mBytes[8] & 0x3F) | 0x80;
    return guid;
}

void Guid::GuidToBytes(uint8_t (&out)[16]) const { std::copy(mBytes.begin(), mBytes.end(), out); }

UTF8String Guid::AsUTF8String() const {
    UTF8String text;
    for (const uint8_t byte : mBytes) {
        // The length so far includes earlier dashes: four bytes give 8, two more give 13.
        if (IsDashPlace(text.size())) text += '-';
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

UTF16String Guid::AsString() const {
    const UTF8String text = AsUTF8String();
    return {text.begin(), text.end()};
}

} // namespace zelcore::utility

size_t std::hash<zelcore::utility::Guid>::operator()(const zelcore::utility::Guid& guid) const noexcept {
    uint8_t bytes[16];
    guid.GuidToBytes(bytes);
    uint64_t halves[2];
    std::memcpy(halves, bytes, sizeof halves);
    // Without the multiplication, identifiers with equal halves would all hash to 0.
    return halves[0] ^ halves[1] * 0x9E3779B97F4A7C15;
}
