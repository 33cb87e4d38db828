/*
 * Finds the parameter sets of a format index by searching a constant table from its start; the
 * returned view points at constants, so it never expires.
 */
#include "Pakrill/AVCIntraParameterSets.h"

#include <algorithm>
#include <iterator>

namespace Pakrill {
namespace {

using namespace std::string_view_literals;

struct ParameterSets {
    int32_t mIndex;
    std::string_view mBytes;
};

constexpr ParameterSets kParameterSets[] = {
#include "Pakrill/AVCIntraParameterSets.inc"
};

} // namespace

std::string_view FindAVCIntraParameterSets(int32_t index) {
    const auto found = std::ranges::find(kParameterSets, index, &ParameterSets::mIndex);
    return found == std::end(kParameterSets) ? std::string_view() : found->mBytes;
}

} // namespace Pakrill
