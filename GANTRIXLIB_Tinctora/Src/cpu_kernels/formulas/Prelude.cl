// The names in which operations and formulas are written, for OpenCL C 1.2: one work item computes one pixel.
// `cpu_ops/Lanes.h` says what each means. Pictures, parameters and tables follow in `resources/gpu_programs/Site.h`.

#pragma OPENCL FP_CONTRACT OFF

#define GX_INLINE static inline __attribute__((always_inline))
#define GX_CALLED static inline __attribute__((noinline))
#define GX_FUSED 1

typedef float Lanes;
typedef float4 Pixel;
typedef int Ints;

GX_INLINE Pixel MakePixel(Lanes x, Lanes y, Lanes z, Lanes w) { return (float4)(x, y, z, w); }
GX_INLINE Ints BitsOf(Lanes a) { return as_int(a); }
GX_INLINE Lanes FromBits(Ints a) { return as_float(a); }
GX_INLINE Ints Truncate(Lanes a) { return (int)a; }
GX_INLINE Lanes FromInts(Ints a) { return (float)a; }
GX_INLINE Lanes IfLessC(Lanes a, Lanes b, Lanes yes, Lanes no) { return a < b ? yes : no; }
GX_INLINE Lanes CmpC(Lanes a, Lanes b, Lanes c) { return 0.0f <= a ? c : b; }
GX_INLINE Lanes MaxC(Lanes a, Lanes b) { return a > b ? a : b; }
GX_INLINE Lanes MinC(Lanes a, Lanes b) { return a < b ? a : b; }
GX_INLINE Lanes SqrtC(Lanes a) { return sqrt(a); }
GX_INLINE Lanes MadC(Lanes a, Lanes b, Lanes c) { return fma(a, b, c); }
GX_INLINE Lanes FlrC(Lanes a) { return floor(a); }
GX_INLINE Lanes SumOfThree(Pixel p) { return (p.x + p.y) + (p.z + 0.0f); }
GX_INLINE Lanes SumOfThreeAndOffset(Pixel p, Lanes offset) { return (p.x + p.y) + (p.z + offset); }
GX_INLINE Lanes SinC(Lanes a) { return sin(a); }
GX_INLINE Lanes CosC(Lanes a) { return cos(a); }
