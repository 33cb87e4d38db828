#pragma once

#include <cstdint>

/** The IEEE 754 half float nearest to the float with these bits.
 *
 *  Unlike the processor's conversion it rounds ties away from zero, and all below 2^-25 in magnitude becomes +0, also
 *  when it is negative. From 65520 on the result is infinity, and the floating-point overflow condition is raised. */
uint16_t GxFloatToHalf(uint32_t floatBits);

/// Raises the floating-point overflow condition, and returns infinity.
float GxHalfOverflow();
