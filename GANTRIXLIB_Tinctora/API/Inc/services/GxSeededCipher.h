#pragma once

#include <cstdint>
#include <string_view>

/// Deciphers whole blocks of 16 bytes, each on its own, under the 32-byte key that `CGxMersenneTwister` draws from
/// `seed`. That hides a file from a glance and protects no secret. False for a part of a block.
bool bGxDecipherWithSeed(uint32_t seed, void* destination, std::string_view source);
