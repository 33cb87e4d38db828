/*
 * Times our Rijndael cipher against libavutil's AES on the same random bytes and key, then checks
 * that both gave the same output. The input was never enciphered, which does no harm, since any
 * whole number of blocks can be deciphered.
 */
#include "Benchmark.h"
#include "services/GxMersenneTwister.h"
#include "services/GxRijndaelBlockCipher.h"

#include <memory>
#include <stdexcept>
#include <vector>

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/mem.h>
}

namespace {

void Run() {
    constexpr uint32_t kSize = 16 << 20, kKeySize = 32;
    std::vector<uint8_t> source(kSize), ours(kSize), theirs(kSize);
    CGxMersenneTwister random(1);
    random.bGenerate(source.data(), kSize);
    const uint8_t* key = random.pbGenerate(kKeySize);

    CGxRijndaelBlockCipher cipher;
    cipher.bSetKey(CGxBlockCipher::kDecipher, key, kKeySize);
    const std::unique_ptr<AVAES, decltype(&av_free)> aes(av_aes_alloc(), av_free);
    // libavutil wants the key size in bits, here 256, and a final 1 to decipher.
    av_aes_init(aes.get(), key, 8 * kKeySize, 1);

    // av_aes_crypt counts blocks of 16 bytes, here 1048576, and takes a null IV to mean ECB.
    benchmark::Compare(
        "deciphering 16 MB, 256-bit key", [&] { cipher.bProcess(ours.data(), nullptr, source.data(), kSize); },
        [&] { av_aes_crypt(aes.get(), theirs.data(), source.data(), kSize / cipher.nGetBlockSize(), nullptr, 1); },
        "av_aes_crypt");
    if (ours != theirs) throw std::runtime_error("the two ciphers disagree");
}

const benchmark::Group gGroup("engine.cipher", Run);

} // namespace
