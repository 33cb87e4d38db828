#include "services/GxSeededCipher.h"

#include "services/GxMersenneTwister.h"
#include "services/GxRijndaelBlockCipher.h"

bool bGxDecipherWithSeed(uint32_t seed, void* destination, std::string_view source) {
    uint8_t key[32];
    CGxRijndaelBlockCipher cipher;
    return source.size() <= UINT32_MAX && CGxMersenneTwister(seed).bGenerate(key, sizeof key) &&
           cipher.bSetKey(CGxBlockCipher::kDecipher, key, sizeof key) &&
           cipher.bProcess(static_cast<uint8_t*>(destination), nullptr, reinterpret_cast<const uint8_t*>(source.data()),
                           uint32_t(source.size()));
}
