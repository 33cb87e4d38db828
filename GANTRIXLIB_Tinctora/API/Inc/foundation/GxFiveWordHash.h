#pragma once

#include <cstdint>

/// The start state of SHA-1 and RIPEMD-160. Each transform adds one block of sixteen words, taken as numbers, into the
/// state; byte order and padding are the caller's.
struct CGxFiveWordHash {
    uint32_t anState[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};

    void TransformSHA1(const uint32_t* pBlock);
    void TransformRIPEMD160(const uint32_t* pBlock);
};
