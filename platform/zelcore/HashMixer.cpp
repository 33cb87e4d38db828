/*
 * Feeds data into a running 128-bit hash and reads results from it. Full 16-byte blocks change the
 * two state words at once, while a remainder waits in the tail for later data. Reading a result
 * works on copies, so the state stays as it was.
 */
#include "zelcore/Guid.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace zelcore::utility {

namespace {

constexpr uint64_t kFactor1 = 0x87C37B91114253D5, kFactor2 = 0x4CF5AD432745937F;
constexpr size_t kBlock = 16;

uint64_t Scramble1(uint64_t k) { return std::rotl(k * kFactor1, 31) * kFactor2; }
uint64_t Scramble2(uint64_t k) { return std::rotl(k * kFactor2, 33) * kFactor1; }

void MixBlock(HashValueMixerState& state, const uint8_t* block) {
    uint64_t k[2];
    std::memcpy(k, block, kBlock);
    state.h1 = (std::rotl(state.h1 ^ Scramble1(k[0]), 27) + state.h2) * 5 + 0x52DCE729;
    state.h2 = (std::rotl(state.h2 ^ Scramble2(k[1]), 31) + state.h1) * 5 + 0x38495AB5;
}

uint64_t Avalanche(uint64_t h) {
    h = (h ^ h >> 33) * 0xFF51AFD7ED558CCD;
    h = (h ^ h >> 33) * 0xC4CEB9FE1A85EC53;
    return h ^ h >> 33;
}

} // namespace

void UpdateHashState(HashValueMixerState& state, const void* data, size_t size) {
    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    // With 20 bytes fed, 4 wait in the tail. Feeding 30 more completes that block with 12, mixes
    // one block of 16 directly and leaves 2 in the tail.
    const size_t inTail = state.length % kBlock;
    state.length += size;
    if (inTail > 0) {
        const size_t taken = std::min(size, kBlock - inTail);
        std::copy_n(bytes, taken, state.tail + inTail);
        if (inTail + taken < kBlock) return;
        MixBlock(state, state.tail);
        bytes += taken;
        size -= taken;
    }
    for (; size >= kBlock; bytes += kBlock, size -= kBlock) MixBlock(state, bytes);
    std::copy_n(bytes, size, state.tail);
}

Guid GetHashResult(const HashValueMixerState& state) {
    uint8_t tail[kBlock] = {};
    // Bytes past the remainder may be left from earlier data, so only the valid ones are copied
    // over zeros. An empty remainder scrambles to 0 and changes nothing.
    std::copy_n(state.tail, state.length % kBlock, tail);
    uint64_t k[2];
    std::memcpy(k, tail, kBlock);

    uint64_t h[2] = {state.h1 ^ Scramble1(k[0]) ^ state.length, state.h2 ^ Scramble2(k[1]) ^ state.length};
    h[0] += h[1];
    h[1] += h[0];
    h[0] = Avalanche(h[0]);
    h[1] = Avalanche(h[1]);
    h[0] += h[1];
    h[1] += h[0];
    uint8_t result[sizeof h];
    std::memcpy(result, h, sizeof h);
    return Guid::FromBytes(result);
}

void GetHashResult(const HashValueMixerState& state, Guid& out) { out = GetHashResult(state); }

} // namespace zelcore::utility
