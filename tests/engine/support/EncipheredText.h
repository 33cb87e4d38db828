#pragma once

#include "services/GxMersenneTwister.h"
#include "services/GxRijndaelBlockCipher.h"
#include "shaders/GxShaderCipher.h"

#include <string>

namespace test_support {

/// As the body of an enciphered template or script, under the default key.
inline std::string Enciphered(std::string text) {
    text.resize((text.size() + 15) / 16 * 16);
    uint8_t key[32];
    CGxMersenneTwister(kGxDefaultShaderKeySeed).bGenerate(key, sizeof key);
    CGxRijndaelBlockCipher cipher;
    cipher.bSetKey(CGxBlockCipher::kEncipher, key, sizeof key);
    auto* const bytes = reinterpret_cast<uint8_t*>(text.data());
    cipher.bProcess(bytes, nullptr, bytes, text.size());
    return text;
}

} // namespace test_support
