#pragma once

#include "grading/GxMetaDataStorage.h"
#include "services/GxFileStamp.h"

#include <memory>
#include <string_view>

class CGxXMLFile;

namespace Tinctora {

class CGx3DLUT;
class CGxGradingParamStorage;
class CGxShadingMask;

/// The shader names of the layers that open and close a group. The end carries the group's name and visibility.
inline constexpr char kGxGroupBegin[] = "__GroupBegin";
inline constexpr char kGxGroupEnd[] = "__GroupEnd";

/** One layer of a grading: a shader's name, its parameters, and how its result is mixed in.
 *
 *  The last letter of a parameter's name may be spelled in several ways: "gain.r", "gain.H" and "gain.X" are one value.
 *  GxGetLayerDistributor() hears when a layer is restored and when it goes. */
class CGxShaderParamStorage : public CGxMetaDataStorage {
public:
    static constexpr uint32_t kLastMaskMode = 2;

    /// What a document has read for the layer. Snapshots keep it, whatever becomes of the file.
    struct SReadFile {
        SGxFileStamp stamp{};
        std::shared_ptr<CGx3DLUT> poLUT{}; ///< of a layer that applies one; nobody writes to it any more
    };

    struct SSettings {
        CGxString sShaderName; ///< compared without regard to case; empty makes the layer inert
        CGxString sCustomName; ///< empty shows the shader's name
        bool bVisible = true;
        bool bLockedVisible = false; ///< a linked layer's own visibility, while the head of its run is hidden
        bool bActive = true;         ///< not stored
        bool bMarked = false;        ///< not stored
        float fOpacity = 1;
        bool bMaskEnabled = false; ///< the mask mode is not 0
        bool bLinked = false;      ///< uses the mask of the layer before it
        uint32_t nMaskMode = 0;
        uint32_t nVectorMaskMode = 0;
        SReadFile readFile; ///< not stored
    };

    class CShaderData : public CData, public SSettings {
    public:
        CShaderData();
        /// With a copy of the mask.
        CShaderData(const CShaderData& other);
        ~CShaderData() override;

        static uint32_t nGetClassId() { return nGetClassIdOf<CShaderData>(); }
        CGxRef<CData> poClone() const override;
        uint32_t nGetUndoSize() const override;

        CGxRef<CGxShadingMask> poShadingMask; ///< the layer's own, or none
    };

    CGxShaderParamStorage();
    explicit CGxShaderParamStorage(const CGxString& shaderName, const CGxString& customName = CGxString());
    /// Shares nothing with the other, and is free until a grading takes it.
    CGxShaderParamStorage(const CGxShaderParamStorage& other);
    ~CGxShaderParamStorage() override;

    // Parameters

    static CGxString sMapComponentName(const CGxString& name);
    void SetDouble(const CGxString& name, double value, const CGxString& defaultText) override;
    void SetString(const CGxString& name, const CGxString& text, const CGxString& defaultText) override;
    const CGxValue* poGetValue(const CGxString& name) const override;
    CGxValue* poGetWritableValue(const CGxString& name, const CGxMetaDataStorage* defaults) override;
    CGxRef<CData> poCreateData() const override;
    /// Takes only the snapshot of a layer. The listeners are told in any case.
    void poSetUndoData(CGxUndoData* data) override;

    bool bIsGrayOutOn() const;
    void ResetGrayOut();
    /// Gives the six qualifiers of an older secondary their middles and tolerances.
    void UpgradeHLSRanges();

    // Settings

    /// The reference holds until the layer changes.
    const CShaderData& GetData() const { return static_cast<const CShaderData&>(*mData); }
    bool bIsShader(std::string_view name) const { return bGxEqualNoCase(GetData().sShaderName, name); }

    void SetShaderName(const CGxString& name);
    void SetCustomName(const CGxString& name);
    void SetVisible(bool visible);
    void SetLockedVisible(bool visible);
    void SetOpacity(float opacity);
    void SetMaskMode(uint32_t mode);
    void SetVectorMaskMode(uint32_t mode);
    /// Linking drops the layer's own mask.
    void SetLinked(bool linked);
    void SetReadFile(const SReadFile& file) { GetWritableData().readFile = file; }
    /// These are no edits: they write in place, and snapshots see them.
    void SetActive(bool active) { GetSharedData().bActive = active; }
    void SetMarked(bool marked) { GetSharedData().bMarked = marked; }
    void KeepReadFile(const SReadFile& file) { GetSharedData().readFile = file; }

    /// The grading that lists this layer. Null for a free one, and for one that only a snapshot still holds.
    CGxGradingParamStorage* poGetOwner() const;

    // The mask. A run of linked layers uses that of its head, the unlinked layer before it.

    /// Null when there is none yet.
    CGxShadingMask* poFindShadingMask() const;
    /// Gives the head an empty mask when it has none; in place, so snapshots see it. Null when memory runs out.
    CGxShadingMask* poGetShadingMask() const;
    /// Adds a reference; null takes the mask away. A linked layer passes it to its head, or drops it when it is free.
    void SetShadingMask(CGxShadingMask* mask);

    // What the layer does to a picture

    /// Whether both render the same. Masks count as equal only when they are one object.
    static bool bIsEqual(const CShaderData& a, const CShaderData& b);
    /// Whether a layer of this shader does nothing while its values are at their defaults.
    static bool bIsKnownShader(const CGxString& shaderName);
    static bool bIsAtDefault(const CGxValue& value);
    bool bIsNeutral(bool ignoreGrayOut) const;
    /// Hidden, inactive or neutral; or, with `cancels`, one of a pair that goes to linear light and back with nothing
    /// to do between.
    bool bIsBypassed(bool ignoreGrayOut, bool cancels = true) const;
    /// 1 for a layer that goes to linear light, -1 for one that comes back, 0 for any other.
    int nGetConversion() const;
    /// Which tonal ranges a "Primary" layer touches.
    void GetPrimaryUsage(bool& overall, bool& low, bool& mid, bool& high) const;
    /// Whether a pixel's result depends on no other pixel.
    bool bIsPointShader() const;

    // Stored forms

    /// Appends a "shader" element; nothing for a layer without shader. `maskFlag` goes to CGxShadingMask::WriteXML.
    void WriteLayerXML(CGxString& out, uint32_t indent, bool maskFlag) const;
    /// Reads from behind the start tag to the end tag. Null for an empty element; the reader's exception passes.
    static std::unique_ptr<CGxShaderParamStorage> poReadLayerXML(CGxXMLFile& reader);
    /// The first correction of a ".cc" or ".cdl" file, or of such a text, as an "ASC-Combined" layer. Null for none.
    static std::unique_ptr<CGxShaderParamStorage> poImportCDL(const CGxString& pathOrText);

private:
    friend class CGxGradingParamStorage;

    CShaderData& GetSharedData() const { return static_cast<CShaderData&>(*mData); }
    CShaderData& GetWritableData();
    /// Null unless the layer is linked and has an owner.
    CGxShaderParamStorage* poFindHead() const;
    bool bCancelsWithNeighbor() const;

    /// Snapshots keep layers longer than their grading lives: it empties this cell when it goes.
    std::shared_ptr<CGxGradingParamStorage* const> mOwner;
};

} // namespace Tinctora
