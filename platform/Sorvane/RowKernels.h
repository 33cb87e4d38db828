#pragma once

#include <cstddef>
#include <cstdint>

/** The loops over one row of samples that picture conversion is made of.
 *
 *  Between unpacking and packing every channel is a row of floats of its own: red, green and blue or luma from 0 to 1,
 *  chroma from -0.5 to 0.5, alpha from 0 to 1. The same loops are compiled for several processors, with equal results
 *  to the last bit. */
namespace SV {

/** float = sample * scale + offset */
struct Dequantiser {
    float scale;
    float offset;
};

/** sample = round(float * scale + offset), kept between 0 and `maximum`, then shifted left. Float samples have
 *  neither limits nor shift. */
struct Quantiser {
    float scale;
    float offset;
    float maximum;
    int shift;
};

enum SampleType { kByte, kWord, kFloatSample, kSampleTypes };

constexpr int kMaximumChannels = 4;

/** `samples` are interleaved: one of each channel, then the next of each. `pixels` counts them for one channel. */
using UnpackSamples = void (*)(const void* samples, int pixels, const Dequantiser* channels, float* const* rows);
using PackSamples = void (*)(void* samples, int pixels, const Quantiser* channels, const float* const* rows);
/** Puts the codes of one plane for each channel together, shifted left, without making floats of them. */
using CopySamples = void (*)(void* samples, int pixels, const void* const* planes, int shift);

struct RowKernels {
    const char* name;

    /** By sample type and number of channels (1, 2 or 4). */
    UnpackSamples unpack[kSampleTypes][kMaximumChannels + 1];
    PackSamples pack[kSampleTypes][kMaximumChannels + 1];

    /** 4:2:2 groups of 4 samples, luma first or chroma first. Rows are luma, Cb, Cr; `pairs` counts the chroma samples,
     *  so that luma rows hold an even number. */
    UnpackSamples unpackPairs[kSampleTypes][2];
    PackSamples packPairs[kSampleTypes][2];

    /** 4:2:2 in 10 bits, `groups` of 6 pixels in 16 bytes. */
    UnpackSamples unpackGroups;
    PackSamples packGroups;

    /** For bytes and words: of one or two planes, and of three planes into pairs. */
    CopySamples copy[kSampleTypes][3];
    CopySamples copyPairs[kSampleTypes][2];
    /** Groups of words. Reads 8 luma and 4 chroma samples for the 6 and 3 of a group. */
    CopySamples copyGroups;

    /** Single words of three 10-bit samples. */
    UnpackSamples unpackRgb10;
    PackSamples packRgb10;

    /** Multiplies each pixel's first three channels by a 3 x 3 matrix, in place. */
    void (*transform)(float* const* rows, int pixels, const float* matrix);
    /** Chroma samples lie on every even pixel: those between are the mean of their neighbours. */
    void (*doubleWidth)(const float* chroma, int count, float* doubled);
    /** The opposite, with the weights 1, 2, 1. Reads 2 * count samples. */
    void (*halveWidth)(const float* chroma, int count, float* halved);
    /** blended = a * (1 - weight) + b * weight. May work in place. */
    void (*blend)(const float* a, const float* b, float weight, int count, float* blended);
};

const RowKernels& GetPlainRowKernels();
/** Only for processors with AVX2. */
const RowKernels& GetAVX2RowKernels();
/** The fastest that this processor can run. */
const RowKernels& GetRowKernels();

} // namespace SV
