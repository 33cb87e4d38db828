// Modules: CopyFrame

#pragma OPENCL FP_CONTRACT OFF

// The enumerations and records are those of platform/Plexon/CopyFrame.cpp, the curves are those of platform/Truvane.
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

// Only magnitudes are raised to a power, for which this is the quicker operation.
#define pow powr
#define Real float3
#define Scalar float
#define CURVE_NUMBER constant
#define CURVE static
#include "../../platform/Truvane/CurveFormulas.h"

static float3 Decode(int curve, float exponent, float3 signal) {
    const float3 v = fabs(signal);
    switch (curve) {
    case kPower: return copysign(pow(v, exponent), signal);
    case kPQ: return copysign(PQDecode(v), signal);
    case kHLG: return copysign(HLGDecode(v), signal);
    case kACEScct: return ACEScctDecode(signal);
    default: return signal;
    }
}

static float3 Encode(int curve, float exponent, float3 light) {
    const float3 v = fabs(light);
    switch (curve) {
    case kPower: return copysign(pow(v, 1 / exponent), light);
    case kPQ: return copysign(PQEncode(v), light);
    case kHLG: return copysign(HLGEncode(v), light);
    case kACEScct: return ACEScctEncode(light);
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
