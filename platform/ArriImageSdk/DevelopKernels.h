#pragma once

#include <cstddef>
#include <cstdint>

/** The loops over one row that a development is made of, compiled for several processors with equal results.
 *
 *  They work on whole groups of kGroup floats: every row of floats needs kSlack more behind its end. */
namespace ArriImageSdk::Transform {

constexpr int kGroup = 8;
constexpr int kSlack = 4 * kGroup;
/// Demosaicing reads this far to every side.
constexpr int kReach = 2;

/// Of the sensor's linear values.
constexpr float kSensorBlack = 256, kSensorFull = 65503;

enum Packing { kPacked12Bit, kWords12Bit, kPackings };
constexpr size_t kGroupBytes[kPackings] = {12, 16};

/// value = min((linear - black) * gain, limit)
struct RowBalance {
    float gains[2]; ///< of the even and the odd samples
    float limit;
};

/** From scene exposure x to a code: log2(x * scale + offset) * logGain + logOffset above `cut`, else x * slope +
 *  intercept. Rec. 709 needs none of these numbers. */
struct Curve {
    enum Shape { kLog, kLogWithShoulder, kRec709, kShapes };

    Shape shape;
    float cut, scale, offset, logGain, logOffset, slope, intercept;
    float lowest; ///< no code lies below
    /// A code c above `shoulderStart` becomes shoulderStart + d * (1 + d * (square + d * cube)), d being c's excess.
    float shoulderStart, square, cube;
};

struct DevelopKernels {
    /// Reads exactly `groups` groups of bytes.
    void (*unpack[kPackings])(const uint8_t* bytes, int groups, const RowBalance& balance, float* values);
    /** `rows` are five, the one in question in their middle. `own` is the colour that it has beside green, `other` the
     *  one of the rows next to it. */
    void (*demosaic)(const float* const* rows, int count, bool beginsWithGreen, float* own, float* green, float* other);
    /// The same from four rows, the second being the one in question: one pixel for every cell of 2 x 2 in the middle.
    void (*joinCells)(const float* const* rows, int cells, bool beginsWithGreen, float* own, float* green,
                      float* other);
    /// sum += row * weight
    void (*accumulate)(const float* row, float weight, int count, float* sum);
    /// A matrix of 3 x 3 and then the curve, in place.
    void (*encode[Curve::kShapes])(float* const* channels, int count, const float* matrix, const Curve& curve);
};

const DevelopKernels& plainDevelopKernels();
/// Only for processors with AVX2.
const DevelopKernels& avx2DevelopKernels();

} // namespace ArriImageSdk::Transform
