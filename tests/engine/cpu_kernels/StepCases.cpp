#include "KernelCases.h"

namespace kernel_cases {
namespace {

const Cases kCases = {
    {"SolidFill", [](At& at) { return at["FillColor"]; }, {{"FillColor", {0.1, -0.2, 1.3, 0.4}}}},
    {"SourceCopy", [](At& at) { return at.Input(); }},
    {"Gain", [](At& at) { return at.Input() * at["gain"]; }, {{"gain", {0.5, 1.5, -2, 0.7}}}},
};

} // namespace
} // namespace kernel_cases
