/*
 * Times the sample conversion and deinterleaving kernels against plain loops that do the same
 * work. Both sides of a comparison use the same buffers and the same number of samples, and write
 * to the same place; the results are not compared. The floats left by the conversions serve as
 * input for the deinterleaving.
 */
#include "Audio/AudioSampleKernels.h"
#include "Benchmark.h"

#include <cstring>
#include <string>
#include <vector>

namespace {

using namespace AudioKernels;

// 524288 samples, the 512 Ki of the printed names. Six channels get 87381 samples each, and the
// last two samples are left out.
constexpr uint32_t kSamples = 8 * 65536;
constexpr uint32_t kMostChannels = 8;

// Puts the bytes at the top of a 32-bit word, so the sign bit lands in place and one scale serves
// all widths. 16-bit 0x4000 becomes 0x40000000, and times 2^-31 that is 0.5.
template <int kBytes, bool kBigEndian = false>
void ConvertPlainly(float* destination, const uint8_t* source) {
    for (uint32_t i = 0; i < kSamples; ++i, source += kBytes) {
        uint32_t value = 0;
        for (int b = 0; b < kBytes; ++b)
            value |= uint32_t{source[b]} << 8 * (4 - kBytes + (kBigEndian ? kBytes - 1 - b : b));
        destination[i] = static_cast<float>(static_cast<int32_t>(value)) * 0x1p-31f;
    }
}

void DeinterleavePlainly(float* const* channels, const float* source, uint32_t count) {
    for (uint32_t i = 0; i < kSamples / count; ++i)
        for (uint32_t c = 0; c < count; ++c) channels[c][i] = source[i * count + c];
}

void Run() {
    // Sized for the widest sample, four bytes; narrower conversions read only the front part.
    std::vector<uint8_t> raw(kSamples * sizeof(float), 1);
    std::vector<float> floats(kSamples), arrays(kSamples);
    const struct {
        const char* name;
        EntryPoint<ConvertFunction>& kernel;
        void (*plain)(float*, const uint8_t*);
    } kConversions[] = {{"16 bit", ConvertS16ToFloat, ConvertPlainly<2>},
                        {"24 bit", ConvertS24ToFloat, ConvertPlainly<3>},
                        {"24 bit big-endian", ConvertS24BEToFloat, ConvertPlainly<3, true>},
                        {"32 bit", ConvertS32ToFloat, ConvertPlainly<4>}};
    for (const auto& [name, kernel, plain] : kConversions)
        benchmark::Compare((std::string("512 Ki samples of ") + name).c_str(),
                           [&] { kernel(floats.data(), raw.data(), kSamples); },
                           [&] { plain(floats.data(), raw.data()); }, "plain loop");

    const struct {
        uint32_t channels;
        EntryPoint<DeinterleaveFunction>& kernel;
    } kDeinterleavings[] = {{1, Deinterleave1}, {2, Deinterleave2}, {6, Deinterleave6}, {8, Deinterleave8}};
    for (const auto& [count, kernel] : kDeinterleavings) {
        float* channels[kMostChannels];
        // The channels share one buffer, each with its own unbroken stretch, so the total written
        // stays within kSamples for each count.
        for (uint32_t c = 0; c < count; ++c) channels[c] = arrays.data() + c * (kSamples / count);
        benchmark::Compare(("512 Ki samples to " + std::to_string(count) + " channels").c_str(),
                           [&] { kernel(channels, floats.data(), kSamples / count, 0u); },
                           [&] { DeinterleavePlainly(channels, floats.data(), count); }, "plain loop");
    }
}

const benchmark::Group group("audio-samples", Run);

} // namespace
