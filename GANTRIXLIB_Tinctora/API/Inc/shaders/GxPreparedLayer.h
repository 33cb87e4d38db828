#pragma once

#include "foundation/GxIndex.h"
#include "services/GxScriptParser.h"
#include "shaders/GxLayerEnvironment.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxSimpleTemplateParser.h"

#include <functional>
#include <vector>

class IGxCompDataProvider;

namespace Tinctora {

class CGx3DLUT;
class CGxShaderParamStorage;

/// The one template that is built in: a transfer curve, black level and exposure, a matrix, and a LUT on either side.
inline constexpr char kGxCalibrationTemplate[] = "GANTRIX.ColorSpace";

/** A layer's template, worked out for the layer's values: what both engines need to run it.
 *
 *  It keeps nothing of the layer's storage, which its owner passes again to BakeTables and bSetUpTextures. */
class CGxPreparedLayer {
public:
    static constexpr uint32_t kMaxPasses = 5;
    /// Units count from 1: the picture is on unit 0.
    static constexpr uint32_t kLastTextureUnit = 15;

    /// Runs the template's script and chooses the passes. A marker, and a layer without template, get no passes.
    CGxPreparedLayer(const CGxShaderParamStorage& layer, uint32_t algorithmVersion,
                     const SGxLayerEnvironment& environment);

    /// Its name begins with "__", as those of a group's ends do.
    bool bIsMarker() const { return sTemplateName.bStartsWith("__"); }
    bool bHasTemplate() const { return mTemplate != nullptr; }
    bool bUsesShader(const CGxString& name) const;
    /// The template's least size is one of these for the CPU engine, which asks with its scale.
    bool bRendersAt(double pixelSize) const;

    void BakeTables(const CGxShaderParamStorage& layer, const SGxLayerEnvironment& environment);
    /// The first one of that texture unit, or null.
    CGxShaderLookupTable* poFindLookupTable(uint32_t unit) const;

    /** Tells the engine what to put on each of the template's texture units: a table of the provider or null for
     *  nothing, else a file. When a file does not load the result is false, and the only pass paints a pattern. */
    bool bSetUpTextures(const CGxShaderParamStorage& layer, const IGxCompDataProvider& provider,
                        const std::function<void(uint32_t unit, const CGx3DLUT* table)>& useTable,
                        const std::function<bool(uint32_t unit, uint32_t target, const CGxString& path)>& loadFile);

    CGxString sTemplateName;
    std::vector<CGxString> asPasses; ///< kernel names
    CGxScriptParser oScript;
    uint32_t nBlendMode = 0; ///< by the picture's alpha: the layer's "mask"
    uint32_t nMaskMode = 0;  ///< by the shading mask: its "vectormask"
    float fOpacity = 1;

private:
    void RunScript(const CGxShaderParamStorage& layer, uint32_t algorithmVersion,
                   const SGxLayerEnvironment& environment);
    void ChoosePasses();

    const CGxSimpleTemplateParser::SCachedTemplate* mTemplate = nullptr; ///< lives as long as the process
    CGxDeletingIndex<CGxShaderLookupTable, 0> mLookupTables;
};

} // namespace Tinctora
