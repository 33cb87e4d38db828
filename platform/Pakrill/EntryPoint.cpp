#include "Pakrill/EntryPoint.h"

#include "Pakrill/StartCodes.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace Pakrill {
namespace {

/// A byte 3 keeps two zeros in the payload of a unit from looking like a start code.
std::vector<uint8_t> RemoveProtection(std::span<const uint8_t> payload) {
    std::vector<uint8_t> bytes;
    int zeros = 0;
    for (const uint8_t byte : payload) {
        const bool isProtection = zeros >= 2 && byte == 3;
        if (!isProtection) bytes.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
    return bytes;
}

/** Whether the recovery point among some messages (ITU-T H.264, 7.3.2.3 and D.1.8) lets decoding start at once. Streams
 *  without key frames renew their scene bit by bit instead, and are whole only some pictures later. */
std::optional<bool> IsRecoveryImmediate(std::span<const uint8_t> messages) {
    constexpr size_t kRecoveryPoint = 6;
    const std::vector<uint8_t> bytes = RemoveProtection(messages);
    auto at = bytes.begin();
    const auto readNumber = [&] {
        size_t number = 0;
        while (at != bytes.end() && *at == 0xff) number += *at++;
        return at == bytes.end() ? number : number + *at++;
    };
    while (at != bytes.end()) {
        const size_t kind = readNumber();
        const auto size = static_cast<ptrdiff_t>(readNumber());
        // It begins with the count of those pictures, of which 0 is the bit 1.
        if (kind == kRecoveryPoint && at != bytes.end()) return (*at & 0x80) != 0;
        at += std::min(size, bytes.end() - at);
    }
    return std::nullopt;
}

bool IsH264EntryPoint(std::span<const uint8_t> picture) {
    constexpr uint8_t kFirstSlice = 1, kKeySlice = 5, kMessages = 6;
    // Writers that repeat the parameters do so where decoding can start.
    bool hasParameters = false;
    for (size_t at = FindNextUnit(picture, 0); at < picture.size(); at = FindNextUnit(picture, at)) {
        const uint8_t kind = picture[at] & kH264UnitMask;
        if (kind >= kFirstSlice && kind <= kKeySlice) return hasParameters || kind == kKeySlice;
        hasParameters |= kind == kH264SequenceParameterSet;
        if (kind != kMessages) continue;
        if (const auto found = IsRecoveryImmediate(picture.subspan(at + 1, FindNextUnit(picture, at) - at - 1)))
            return *found;
    }
    return hasParameters;
}

bool IsHEVCEntryPoint(std::span<const uint8_t> picture) {
    constexpr uint8_t kFirstKeySlice = 16, kLastKeySlice = 23, kSequenceParameterSet = 33;
    for (size_t at = FindNextUnit(picture, 0); at < picture.size(); at = FindNextUnit(picture, at)) {
        const uint8_t kind = picture[at] >> 1 & 0x3f;
        if (kind <= kLastKeySlice) return kind >= kFirstKeySlice;
        if (kind == kSequenceParameterSet) return true;
    }
    return false;
}

} // namespace

bool IsEntryPoint(std::span<const uint8_t> picture, bool isHEVC) {
    return isHEVC ? IsHEVCEntryPoint(picture) : IsH264EntryPoint(picture);
}

} // namespace Pakrill
