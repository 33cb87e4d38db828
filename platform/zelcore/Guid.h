#pragma once

#include "zelcore/Strings.h"

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

namespace zelcore::utility {

/// A 16-byte identifier. All bytes zero means none.
class Guid {
public:
    Guid() = default;
    /// From the form that AsString gives, in any case and with or without braces. Other text gives all zeros.
    explicit Guid(std::string_view text);
    explicit Guid(std::u16string_view text) : Guid(std::string_view(string::UTF16ToUTF8String(text))) {}

    static Guid FromBytes(const uint8_t* sixteenBytes);
    /// Random.
    static Guid CreateUnique();

    void GuidToBytes(uint8_t (&out)[16]) const;
    /// 36 lower-case characters in groups of 8-4-4-4-12, the bytes in their order.
    UTF16String AsString() const;
    UTF8String AsUTF8String() const;

    auto operator<=>(const Guid&) const = default;

private:
    std::array<uint8_t, 16> mBytes{};
};

/** A hash that is fed piece by piece: MurmurHash3, 128 bits for x64, seed 0.
 *
 *  How the data is cut into pieces makes no difference. Files on disk are named after results, so these never change.
 */
struct HashValueMixerState {
    uint64_t h1 = 0, h2 = 0;
    uint64_t length = 0;   ///< bytes fed so far
    uint8_t tail[16] = {}; ///< the last length % 16 of them, which are not yet mixed in
};
using Murmur3MixerState = HashValueMixerState;

void UpdateHashState(HashValueMixerState& state, const void* data, size_t size);
/// The hash of all data so far. The state can be fed on afterwards.
Guid GetHashResult(const HashValueMixerState& state);
void GetHashResult(const HashValueMixerState& state, Guid& out);

} // namespace zelcore::utility

template <>
struct std::hash<zelcore::utility::Guid> {
    size_t operator()(const zelcore::utility::Guid& guid) const noexcept;
};
