#include "shaders/GxLayerList.h"

#include "grading/GxGradingParamStorage.h"

namespace Tinctora {
namespace {

constexpr float kTransparent = 0.001f;
constexpr float kOpaque = 0.999f;

/// `begin` is the place of the group's first marker in `rendered`.
void CloseGroup(std::vector<uint32_t>& rendered, size_t begin, const CGxShaderParamStorage::SSettings& end,
                uint32_t endIndex) {
    if (rendered.size() == begin + 1 || !end.bVisible || end.fOpacity <= kTransparent)
        rendered.resize(begin);
    else if (end.fOpacity >= kOpaque)
        rendered.erase(rendered.begin() + static_cast<ptrdiff_t>(begin));
    else
        rendered.push_back(endIndex);
}

} // namespace

std::vector<uint32_t> GxGetRenderedLayers(const CGxGradingParamStorage& grading) {
    std::vector<uint32_t> rendered;
    std::vector<size_t> openGroups;
    for (uint32_t i = 0; i < grading.nGetLayerCount(); ++i) {
        const CGxShaderParamStorage& layer = *grading.poGetLayer(i);
        if (layer.bIsShader(kGxGroupBegin)) {
            openGroups.push_back(rendered.size());
            rendered.push_back(i);
        } else if (!layer.bIsShader(kGxGroupEnd)) {
            if (!layer.bIsBypassed(false)) rendered.push_back(i);
        } else if (!openGroups.empty()) {
            CloseGroup(rendered, openGroups.back(), layer.GetData(), i);
            openGroups.pop_back();
        }
    }
    return rendered;
}

} // namespace Tinctora
