#pragma once

// A mask's weights from the tables of masks/GxMaskTriangles.h.

#pragma OPENCL FP_CONTRACT OFF

enum { kTileSize = 32, kBlockSize = 256, kRecordFloats = 18 };
constant uint kNone = 0xFFFFFFFF;

static uint CountTriangles(global const uint* block) {
    const uint last = block[kBlockSize - 1];
    if (block[kBlockSize - 2] == kNone) return last == kNone ? 0 : last;
    return last == kNone ? kBlockSize - 1 : kBlockSize;
}

static float Power(float base, float exponent) {
    // The default exponent needs no call of powr.
    return fabs(exponent - 3) < 1e-5f ? base * base * base : powr(fmax(base, 0.0f), exponent);
}

static float Falloff(float t, float exponent, float weight) {
    const float high = clamp(2 * weight, 0.0f, 1.0f), low = clamp(2 * weight - 1, 0.0f, 1.0f);
    const float rising = Power(t, 2 * exponent + 1);
    return rising + ((high - low) * t + low) * (1 - rising - Power(1 - t, 2 * exponent + 1));
}

/// 0 outside the triangle.
static float WeightIn(global const float* r, float x, float y) {
    const float3 across = (float3)(r[0], r[3], r[6]) * x, down = (float3)(r[1], r[4], r[7]) * y;
    const float3 offsets = (float3)(r[2], r[5], r[8]), edges = across + down + offsets;
    // Two triangles round the edge that they share differently. Each takes what is in doubt, so no pixel falls between.
    const float3 doubt = (fabs(across) + fabs(down) + fabs(offsets)) * 0x1p-22f;
    if (any(edges < -doubt)) return 0;

    const float3 coverage = vload3(3, r);
    if (all(coverage == 1.0f)) return 1;
    const float3 inside = fmax(edges, FLT_MIN), shares = inside / (inside.x + inside.y + inside.z);
    return Falloff(dot(shares, coverage), dot(shares, vload3(4, r)), dot(shares, vload3(5, r)));
}

/// With a `mirror` size the raster is the top left quarter, and the other three get its images.
kernel void RasterizationKernel(global float* weights, global const uint* bins, global const float* triangles,
                                uint pitch, int4 raster, int4 frame, uint2 mirror, uint tilesAcross, uint tiles,
                                uint pages) {
    const size_t x = get_global_id(0), y = get_global_id(1);
    if (x >= min(raster.z, frame.z) || y >= min(raster.w, frame.w)) return;
    if (mirror.x && (2 * x > mirror.x || 2 * y > mirror.y)) return;

    const size_t tile = y / kTileSize * tilesAcross + x / kTileSize;
    float weight = 0;
    for (size_t page = 0; page < pages; ++page) {
        global const uint* block = bins + (page * tiles + tile) * kBlockSize;
        const uint count = CountTriangles(block);
        for (uint i = 0; i < count && weight < 1; ++i)
            weight = fmax(weight, WeightIn(triangles + (size_t)block[i] * kRecordFloats, x + 0.11f, y + 0.17f));
    }

    const size_t otherX = mirror.x && x ? mirror.x - x : x, otherY = mirror.y && y ? mirror.y - y : y;
    weights[y * pitch + x] = weights[y * pitch + otherX] = weight;
    weights[otherY * pitch + x] = weights[otherY * pitch + otherX] = weight;
}
