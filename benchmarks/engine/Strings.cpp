/*
 * Times the engine's number parsing and its CRC, each beside a library routine on the same data.
 * After each timing the two results are compared, and a difference throws, so a fast but wrong
 * routine cannot pass.
 */
#include "Benchmark.h"
#include "foundation/GxCRC32CheckSum.h"
#include "foundation/GxString.h"

#include <cstdlib>
#include <random>
#include <stdexcept>

extern "C" {
#include <libavutil/crc.h>
}

namespace {

/// The body of a 64 x 64 x 64 look-up table.
void ReadNumbers() {
    std::mt19937 random(1);
    const auto next = [&] { return random() / double(random.max()); };
    CGxString table, line;
    for (int i = 0; i < 64 * 64 * 64; ++i) {
        line.Format("%.6f %.6f %.6f\n", next(), next(), next());
        table += line;
    }

    // Both sums restart at 0 in each run and add the same numbers in the same order. They can
    // therefore be compared exactly.
    double ours = 0, theirs = 0;
    benchmark::Compare(
        "tokens and numbers of 262,144 lines",
        [&] {
            ours = 0;
            // Extraction eats the string, so each run works on a copy of the table.
            CGxString rest(table), token;
            while (rest.bExtractToken("\r\n", line))
                for (double value; line.bExtractToken(" \t", token) && token.bGetDouble(value);) ours += value;
        },
        [&] {
            theirs = 0;
            char* end;
            // At the end of the text strtod gives 0 and leaves end at at, so the last addition
            // changes nothing.
            for (const char* at = table.pcGetText(); theirs += strtod(at, &end), end != at;) at = end;
        },
        "strtod");
    if (ours != theirs) throw std::runtime_error("the numbers differ");
}

void CheckSum() {
    std::mt19937 random(2);
    std::vector<uint8_t> bytes(16 << 20);
    for (uint8_t& byte : bytes) byte = random();

    CGxCRC32CheckSum ours;
    uint32_t theirs = 0;
    benchmark::Compare(
        "CRC of 16 MB",
        [&] {
            ours.Reset();
            ours.Update(bytes.data(), bytes.size());
        },
        [&] { theirs = av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), UINT32_MAX, bytes.data(), bytes.size()); },
        "av_crc");
    if (ours.nGetValue() != theirs) throw std::runtime_error("the checksums differ");
}

const benchmark::Group gGroup("engine.strings", [] {
    ReadNumbers();
    CheckSum();
});

} // namespace
