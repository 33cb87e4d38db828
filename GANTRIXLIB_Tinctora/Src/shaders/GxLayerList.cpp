#include "shaders/GxLayerList.h"

#include "grading/GxGradingParamStorage.h"

#include <span>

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

/// Whether a picture leaves these layers as it came: in linear light, or as a signal.
bool bKeepEncoding(const CGxGradingParamStorage& grading, std::span<const uint32_t> layers) {
    int conversions = 0;
    for (const uint32_t index : layers) conversions += grading.poGetLayer(index)->nGetConversion();
    return conversions == 0;
}

struct SLayerList {
    std::vector<uint32_t> rendered;
    bool mixesAlike = true; ///< no group is to be mixed with a picture in the other encoding
};

SLayerList ListLayers(const CGxGradingParamStorage& grading, bool cancelsConversions) {
    SLayerList list;
    std::vector<size_t> openGroups;
    for (uint32_t i = 0; i < grading.nGetLayerCount(); ++i) {
        const CGxShaderParamStorage& layer = *grading.poGetLayer(i);
        if (layer.bIsShader(kGxGroupBegin)) {
            openGroups.push_back(list.rendered.size());
            list.rendered.push_back(i);
        } else if (!layer.bIsShader(kGxGroupEnd)) {
            if (!layer.bIsBypassed(false, cancelsConversions)) list.rendered.push_back(i);
        } else if (!openGroups.empty()) {
            const size_t begin = openGroups.back();
            if (layer.GetData().bVisible && layer.GetData().fOpacity < kOpaque)
                list.mixesAlike &= bKeepEncoding(grading, std::span(list.rendered).subspan(begin));
            CloseGroup(list.rendered, begin, layer.GetData(), i);
            openGroups.pop_back();
        }
    }
    return list;
}

} // namespace

std::vector<uint32_t> GxGetRenderedLayers(const CGxGradingParamStorage& grading) {
    SLayerList list = ListLayers(grading, /*cancelsConversions=*/true);
    if (list.mixesAlike) return list.rendered;
    // A conversion inside a group may have cancelled with one outside, and that at the other end has not.
    SLayerList whole = ListLayers(grading, /*cancelsConversions=*/false);
    return whole.mixesAlike ? whole.rendered : list.rendered;
}

} // namespace Tinctora
