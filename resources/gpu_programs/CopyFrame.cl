// Modules: CopyFrame

#pragma OPENCL FP_CONTRACT OFF

// The enumerations and records are those of platform/Plexon/CopyFrame.cpp, the curves those of platform/Truvane.
enum { kRGBAFloat, kRGBAHalf, kBGRAFloat, kBGRA16, kBGRA8 };
enum { kLinear, kPower, kPQ, kHLG, kACEScct };

typedef struct {
    int samples, pitch, hasAlpha;
} Layout;

typedef struct {
    int isNeeded, decode, encode;
    float exponent, scale, matrix[9];
} Conversion;

static float4 Load(global const void* frame, int samples, size_t pixel) {
    switch (samples) {
    case kRGBAFloat: return vload4(pixel, (global const float*)frame);
    case kRGBAHalf: return vload_half4(pixel, (global const half*)frame);
    case kBGRAFloat: return vload4(pixel, (global const float*)frame).zyxw;
    case kBGRA16: return convert_float4(vload4(pixel, (global const ushort*)frame).zyxw) / 32767.0f;
    default: return convert_float4(vload4(pixel, (global const uchar*)frame).zyxw) / 255.0f;
    }
}

static float4 ToCodes(float4 c, float white) { return fmin(fmax(c.zyxw, 0.0f), 1.0f) * white + 0.5f; }

static void Store(global void* frame, int samples, size_t pixel, float4 c) {
    switch (samples) {
    case kRGBAFloat: vstore4(c, pixel, (global float*)frame); break;
    case kRGBAHalf: vstore_half4_rte(c, pixel, (global half*)frame); break;
    case kBGRAFloat: vstore4(c.zyxw, pixel, (global float*)frame); break;
    case kBGRA16: vstore4(convert_ushort4(ToCodes(c, 32767.0f)), pixel, (global ushort*)frame); break;
    default: vstore4(convert_uchar4(ToCodes(c, 255.0f)), pixel, (global uchar*)frame);
    }
}

constant float kPQPeak = 10000.0f, kM1 = 2610.0f / 16384, kM2 = 2523.0f / 32;
constant float kC1 = 3424.0f / 4096, kC2 = 2413.0f / 128, kC3 = 2392.0f / 128;
constant float kHLGA = 0.17883277f, kHLGB = 0.28466892f, kHLGC = 0.55991073f;
constant float kCctSlope = 10.5402377416545f, kCctOffset = 0.0729055341958355f, kCctToeEnd = 0.0078125f;

static float3 Decode(int curve, float exponent, float3 signal) {
    const float3 v = fabs(signal);
    switch (curve) {
    case kPower: return copysign(powr(v, exponent), signal);
    case kPQ: {
        // Both differences are small beside the root, which lies near 1: its distance from 1 keeps their digits.
        const float3 below = expm1(log(v) / kM2);
        const float3 share = fmax((below + (1 - kC1)) / ((kC2 - kC3) - kC3 * below), 0.0f);
        return copysign(kPQPeak * powr(share, 1 / kM1), signal);
    }
    case kHLG: return copysign(v < 0.5f ? v * v / 3 : (exp((v - kHLGC) / kHLGA) + kHLGB) / 12, signal);
    case kACEScct:
        return signal <= kCctSlope * kCctToeEnd + kCctOffset ? (signal - kCctOffset) / kCctSlope
                                                             : exp2(signal * 17.52f - 9.72f);
    default: return signal;
    }
}

static float3 Encode(int curve, float exponent, float3 light) {
    const float3 v = fabs(light);
    switch (curve) {
    case kPower: return copysign(powr(v, 1 / exponent), light);
    case kPQ: {
        const float3 p = powr(v / kPQPeak, kM1);
        return copysign(powr((kC1 + kC2 * p) / (1 + kC3 * p), kM2), light);
    }
    case kHLG: return copysign(v < 1.0f / 12 ? sqrt(3 * v) : kHLGA * log(12 * v - kHLGB) + kHLGC, light);
    case kACEScct: return light <= kCctToeEnd ? kCctSlope * light + kCctOffset : (log2(light) + 9.72f) / 17.52f;
    default: return light;
    }
}

kernel void CopyFrame(global const void* source, Layout from, global void* destination, Layout to, int width,
                      int height, Conversion conversion) {
    const size_t x = get_global_id(0), y = get_global_id(1);
    if (x >= width || y >= height) return;
    float4 c = Load(source, from.samples, y * from.pitch + x);
    if (to.hasAlpha && !from.hasAlpha) c.w = 1;
    if (conversion.isNeeded) {
        const float3 light = Decode(conversion.decode, conversion.exponent, c.xyz) * conversion.scale;
        const float* m = conversion.matrix;
        const float3 mixed = (float3)(m[0], m[3], m[6]) * light.x + (float3)(m[1], m[4], m[7]) * light.y +
                             (float3)(m[2], m[5], m[8]) * light.z;
        c.xyz = Encode(conversion.encode, conversion.exponent, mixed);
    }
    Store(destination, to.samples, y * to.pitch + x, c);
}
