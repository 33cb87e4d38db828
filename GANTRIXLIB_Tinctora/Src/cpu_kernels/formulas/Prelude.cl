// The names in which operations and formulas are written, for OpenCL C 1.2: one work item computes one pixel.
// `cpu_ops/Lanes.h` and `cpu_kernels/KernelRows.h` say what each means.

#pragma OPENCL FP_CONTRACT OFF

#define GX_INLINE static inline
#define GX_CALLED static inline
#define GX_FUSED 1

typedef float Lanes;
typedef float4 Pixel;
typedef int Ints;

GX_INLINE Pixel MakePixel(Lanes x, Lanes y, Lanes z, Lanes w) { return (float4)(x, y, z, w); }
GX_INLINE Ints BitsOf(Lanes a) { return as_int(a); }
GX_INLINE Lanes FromBits(Ints a) { return as_float(a); }
GX_INLINE Ints Truncate(Lanes a) { return convert_int_rtz(a); }
GX_INLINE Lanes FromInts(Ints a) { return convert_float(a); }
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

// Pictures, parameters and tables are a program's arguments, so the program defines these.
typedef const struct SiteOfProgram* Site;
Pixel Input(Site s, int dx, int dy);
Lanes InputC(Site s, int dx, int dy);
Pixel Original(Site s, int dx, int dy);
Lanes Column(Site s);
Lanes Row(Site s);
Pixel Parameter(Site s, int nIndex);
bool Option(Site s, int nByte);
unsigned KernelMode(Site s);
unsigned ColorMode(Site s);
Pixel Tex1D(Site s, int nUnit, Lanes u);
Pixel Tex2D(Site s, int nUnit, Lanes u, Lanes v);
Pixel Tex3D(Site s, int nUnit, Pixel uvw);
