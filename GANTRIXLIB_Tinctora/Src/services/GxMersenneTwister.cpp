/*
 * Yields pseudorandom 32-bit words by multiply-with-carry: each step adds the carry to the last
 * four words times their factors, keeps the low half as the new word and the high half as the next
 * carry.
 */
#include "services/GxMersenneTwister.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t kSeedFactor = 29943829;
constexpr uint64_t kFactors[] = {5115, 1776, 1492, 2111111111};
constexpr int kWarmUpSteps = 19;

} // namespace

CGxMersenneTwister::CGxMersenneTwister(uint32_t seed) {
    const auto next = [&] { return seed = seed * kSeedFactor - 1; };
    for (uint32_t& word : mHistory) word = next();
    mCarry = next();
    for (int i = 0; i < kWarmUpSteps; ++i) nStep();
}

uint32_t CGxMersenneTwister::nStep() {
    uint64_t sum = mCarry;
    // The factors add up to 2111119494, below 2^32, so the sum cannot overflow 64 bits.
    for (size_t i = 0; i < mHistory.size(); ++i) sum += kFactors[i] * mHistory[i];
    mHistory = {static_cast<uint32_t>(sum), mHistory[0], mHistory[1], mHistory[2]};
    mCarry = static_cast<uint32_t>(sum >> 32);
    return mHistory[0];
}

bool CGxMersenneTwister::bGenerate(void* buffer, uint32_t size) {
    for (size_t done = 0; done < size; done += sizeof(uint32_t)) {
        const uint32_t word = nStep();
        // For a size of 6 the second word gives only 2 bytes; without a buffer the state still
        // advances.
        if (buffer) std::memcpy(static_cast<uint8_t*>(buffer) + done, &word, std::min(sizeof word, size - done));
    }
    return true;
}
