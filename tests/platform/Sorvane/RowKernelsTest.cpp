/*
 * Runs the kernels of GetPlainRowKernels and GetRowKernels side by side on identical input and
 * demands equal output, so the plain set serves as the reference for the other. MakeSamples
 * supplies packed bytes, FloatRows supplies rows of floats, and GetOperations turns one kernel set
 * into a list of unpack and pack pairs. Output buffers are longer than a kernel should fill, and
 * fixed seeds make a failure repeatable.
 */
#include "Sorvane/RowKernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

namespace RowKernelsTest {
namespace {

using namespace SV;

// Both whole blocks and remainders occur: 16 divides evenly into blocks of 4, 8 or 16, while 33 is
// two blocks of 16 and one unit over.
constexpr int kLengths[] = {1, 2, 7, 16, 33, 250};
constexpr size_t kGuardBytes = 16;
constexpr uint8_t kGuard = 0xA5;

/** Four rows of floats, a little beyond 0 to 1, with guard bytes behind each. */
struct FloatRows {
    // Equal seeds give equal rows, guard floats included, so whole vectors can be compared. Seed 0
    // fills with zeros instead, for rows that a kernel is to write. kGuardBytes counts floats
    // here, not bytes.
    explicit FloatRows(size_t length, unsigned seed = 0) {
        std::mt19937 random(seed);
        std::uniform_real_distribution<float> values(-0.6f, 1.2f);
        for (int i = 0; i < kMaximumChannels; ++i) {
            memory[i].resize(length + kGuardBytes);
            for (float& value : memory[i]) value = seed ? values(random) : 0;
            rows[i] = memory[i].data();
        }
    }
    std::vector<float> memory[kMaximumChannels];
    // These point into memory, so a copied FloatRows would still point at the rows of its source.
    float* rows[kMaximumChannels];
};

// The same size and seed give the same bytes. On a little-endian machine the 0x3F becomes a
// float's top byte, which keeps each value between 0.5 and just under 2.
std::vector<uint8_t> MakeSamples(size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<uint8_t> bytes(size);
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
    // As floats they are small numbers: a random pattern could be no number.
    for (size_t i = 3; i < size; i += 4) bytes[i] = 0x3F;
    return bytes;
}

struct Operation {
    const char* name;
    UnpackSamples unpack;
    PackSamples pack;
    size_t bytes;  // of one unit of samples
    size_t floats; // of one unit, in the longest row
};

std::vector<Operation> GetOperations(const RowKernels& k) {
    std::vector<Operation> all{{"groups", k.unpackGroups, k.packGroups, 16, 6},
                               {"rgb10", k.unpackRgb10, k.packRgb10, 4, 1}};
    constexpr size_t kBytes[] = {1, 2, 4};
    for (int type = 0; type < kSampleTypes; ++type) {
        for (const int channels : {1, 2, 4}) {
            all.push_back({"samples", k.unpack[type][channels], k.pack[type][channels], kBytes[type] * channels, 1});
        }
        for (const bool lumaFirst : {false, true}) {
            // A unit is four samples with at most two in one row: for the type of 2 bytes that
            // makes 8 bytes and 2 floats.
            all.push_back({"pairs", k.unpackPairs[type][lumaFirst], k.packPairs[type][lumaFirst], kBytes[type] * 4, 2});
        }
    }
    return all;
}

TEST(RowKernels, AgreeToTheLastBitOnEveryProcessor) {
    const RowKernels &plain = GetPlainRowKernels(), &fast = GetRowKernels();
    constexpr Dequantiser kIn[] = {{1 / 219.0f, -16 / 219.0f}, {1 / 224.0f, -0.5f}, {0.01f, 0.1f}, {1 / 255.0f, 0}};
    constexpr Quantiser kOut[] = {{219, 16, 255, 0}, {224, 128, 255, 0}, {100, 1, 120, 0}, {255, 0, 255, 0}};
    // Both lists come from the same function in the same order, so index i means the same
    // operation in each.
    const auto operations = GetOperations(plain), fastOperations = GetOperations(fast);
    for (size_t i = 0; i < operations.size(); ++i) {
        const Operation &expected = operations[i], &actual = fastOperations[i];
        for (const int length : kLengths) {
            SCOPED_TRACE(std::string(expected.name) + " " + std::to_string(i) + " length " + std::to_string(length));
            const std::vector<uint8_t> samples = MakeSamples(expected.bytes * length, length);
            // Both start as zeros, so rows that an operation leaves alone compare equal.
            FloatRows expectedRows(expected.floats * length), actualRows(expected.floats * length);
            expected.unpack(samples.data(), length, kIn, expectedRows.rows);
            actual.unpack(samples.data(), length, kIn, actualRows.rows);
            for (int row = 0; row < kMaximumChannels; ++row)
                EXPECT_EQ(expectedRows.memory[row], actualRows.memory[row]);

            const FloatRows source(expected.floats * length, length + 1);
            std::vector<uint8_t> expectedBytes(expected.bytes * length + kGuardBytes, kGuard), bytes = expectedBytes;
            expected.pack(expectedBytes.data(), length, kOut, source.rows);
            actual.pack(bytes.data(), length, kOut, source.rows);
            EXPECT_EQ(expectedBytes, bytes);
            // Equality alone would miss an overrun that both kernels share, hence the separate
            // look at the guard.
            EXPECT_EQ(std::count(bytes.end() - kGuardBytes, bytes.end(), kGuard), kGuardBytes);
        }
    }
}

TEST(RowKernels, AgreeOnColoursAndChroma) {
    const RowKernels* const kernels[] = {&GetPlainRowKernels(), &GetRowKernels()};
    constexpr float kMatrix[] = {1, 0, 1.5748f, 1, -0.1873f, -0.4681f, 1, 1.8556f, 0};
    for (const int length : kLengths) {
        FloatRows results[2] = {FloatRows(2 * length, 1), FloatRows(2 * length, 1)};
        for (int i = 0; i < 2; ++i) {
            float* const* rows = results[i].rows;
            kernels[i]->transform(rows, length, kMatrix);
            // The order matters, as later steps read earlier results: row 0 comes from the
            // transform, row 1 is made from row 0 and row 2 from row 1. The blend then names row 2
            // both first and last.
            kernels[i]->doubleWidth(rows[0], length, rows[1]);
            kernels[i]->halveWidth(rows[1], length, rows[2]);
            kernels[i]->blend(rows[2], rows[0], 0.375f, length, rows[2]);
        }
        for (int row = 0; row < kMaximumChannels; ++row) EXPECT_EQ(results[0].memory[row], results[1].memory[row]);
    }
}

TEST(RowKernels, AgreeOnCodesThatAreOnlyMoved) {
    struct Copy {
        CopySamples plain, fast;
        size_t bytes;
    };
    const RowKernels &plain = GetPlainRowKernels(), &fast = GetRowKernels();
    std::vector<Copy> copies{{plain.copyGroups, fast.copyGroups, 16}};
    for (const SampleType type : {kByte, kWord}) {
        const size_t bytes = type == kByte ? 1 : 2;
        for (const int planes : {1, 2}) {
            copies.push_back({plain.copy[type][planes], fast.copy[type][planes], planes * bytes});
        }
        for (const bool first : {false, true}) {
            copies.push_back({plain.copyPairs[type][first], fast.copyPairs[type][first], 4 * bytes});
        }
    }
    for (const auto& [expected, actual, bytes] : copies) {
        for (const int length : kLengths) {
            // The plane pointers share one buffer and lie 2 * length bytes apart: for length 7
            // they start at bytes 0, 14 and 28 of 128.
            const std::vector<uint8_t> samples = MakeSamples(16 * length + kGuardBytes, length);
            const void* planes[] = {samples.data(), samples.data() + 2 * length, samples.data() + 4 * length};
            std::vector<uint8_t> expectedBytes(bytes * length + kGuardBytes, kGuard), actualBytes = expectedBytes;
            expected(expectedBytes.data(), length, planes, 2);
            actual(actualBytes.data(), length, planes, 2);
            EXPECT_EQ(expectedBytes, actualBytes);
            EXPECT_EQ(std::count(actualBytes.end() - kGuardBytes, actualBytes.end(), kGuard), kGuardBytes);
        }
    }
}

} // namespace
} // namespace RowKernelsTest
