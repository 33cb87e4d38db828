/*
 * Models the Convolve kernel as a weighted sum over 3 by 3 pixels, once plain and once
 * colour-aware, and lists both with shared weights as test cases.
 */
#include "KernelCases.h"

namespace kernel_cases {
namespace {

V Weighted3x3(At& at, const std::function<V(V)>& prepare) {
    const char* const weights[] = {"center", "side", "corner"};
    V sum;
    // dx * dx + dy * dy is 0, 1 or 2, for centre, side and corner.
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) sum = sum + prepare(at.Input(dx, dy)) * at[weights[dx * dx + dy * dy]];
    return sum * at["invSum"];
}

V ConvolveAware(At& at) {
    // The sum is taken after encoding and a power of 2.4, and both are undone afterwards; alpha
    // comes unfiltered from the centre.
    const V filtered = Weighted3x3(at, [&](V tap) { return SignedPow(at.Encode(tap), 2.4); });
    return WithAlpha(at.Decode(SignedPow(filtered, 1 / 2.4)), at.Input().w);
}

const std::map<std::string, V> kWeights3x3 = {{"center", {4, 3, 5, 2}},
                                              {"side", {1, 2, 0.5, -0.3}},
                                              {"corner", {0.5, 0.25, 1, 0.1}},
                                              {"invSum", {0.1, 0.08, 0.09, 0.8}}};

const Cases kCases = {
    {"Convolve", [](At& at) { return Weighted3x3(at, [](V tap) { return tap; }); }, kWeights3x3},
    {.pcName = "Convolve", .model = ConvolveAware, .variables = kWeights3x3, .bAware = true},
};

} // namespace
} // namespace kernel_cases
