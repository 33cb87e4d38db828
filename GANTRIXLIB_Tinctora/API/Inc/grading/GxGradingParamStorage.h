#pragma once

#include "foundation/GxCompactArray.h"
#include "grading/GxShaderParamStorage.h"
#include "services/GxXMLObject.h"

#include <memory>
#include <vector>

class IGxTimeMapping;

namespace Tinctora {

class CGx3DLUT;

/// What a grading carries as a key of an animation.
struct SGxKeyframeSettings {
    double dKeyTime = 0;
    bool bTween = false; ///< blend from the key before into this one
    double dEaseIn = 1;  ///< the slope of that blend at its end
    double dEaseOut = 1; ///< and at its start
};

/** A grading: layers, rendered from the first to the last, of which one is selected.
 *
 *  Undo snapshots share the list until the grading changes. It then goes on with copies, so a pointer to a layer holds
 *  only until the next change of the list or call of poGetWritableLayer. One thread changes a grading at a time.
 *  GxGetGradingDistributor() hears when one is restored and when it goes. */
class CGxGradingParamStorage : public CGxUniqueObject,
                               public CGxUndoableObject,
                               public CGxUndoData,
                               public IGxXMLObject,
                               public IGxXMLObjectFactory,
                               public SGxKeyframeSettings {
public:
    using Layer = CGxShaderParamStorage;

    class CData : public CGxUndoData {
    public:
        CData();
        /// Copies every layer.
        CData(const CData& other);
        uint32_t nGetUndoSize() const override;

        CGxDeletingCompactArray<Layer> oLayers;
        uint32_t nSelectedLayer = 0;
    };

    CGxGradingParamStorage();
    /// Has an id and a name of its own, and shares nothing with the other.
    CGxGradingParamStorage(const CGxGradingParamStorage& other);
    CGxGradingParamStorage& operator=(const CGxGradingParamStorage&) = delete;
    ~CGxGradingParamStorage() override;

    /// The colour panel's 27 layers, which do nothing yet. The version chooses the basic correction's shader.
    static CGxRef<CGxGradingParamStorage> poCreateDefaultGrading(uint32_t version);

    void CopyFrom(const CGxGradingParamStorage& other);
    /// Also takes a new id. With `layersOnly` the keyframe settings stay.
    void AssignFrom(const CGxGradingParamStorage& other, bool layersOnly);

    /// "*grading" and the id.
    const CGxString& sGetName() const { return mName; }
    uint32_t nAssignNewId() override;
    virtual void MakeDataUnique();

    CGxUndoData* poGetUndoData() override;
    /// The snapshot of another grading is copied.
    void poSetUndoData(CGxUndoData* data) override;
    uint32_t nGetUndoSize() const override;

    // The list. An index past its end changes nothing.

    uint32_t nGetLayerCount() const { return mData->oLayers.nGetCount(); }
    /// Snapshots may hold these very layers, and would see what is written to them.
    const CGxCompactArray<Layer>& GetLayers() const { return mData->oLayers; }
    Layer* poGetLayer(uint32_t index) const { return mData->oLayers.poGetAt(index); }
    /// The layer to edit: no snapshot holds it.
    Layer* poGetWritableLayer(uint32_t index);

    /// The index; -1 when memory runs out.
    int nAppendLayer(std::unique_ptr<Layer> layer);
    /// A selection at or behind `index` moves up, also that of an empty list. Past the end it appends.
    bool InsertLayer(uint32_t index, std::unique_ptr<Layer> layer);
    void RemoveLayer(uint32_t index);

    uint32_t nGetSelectedLayer() const { return mData->nSelectedLayer; }
    /// At most the last layer.
    void SetSelectedLayer(uint32_t index);
    /// The head of a linked run takes its followers along; they remember their own visibility.
    void SetLayerVisible(uint32_t index, bool visible);
    /// In place, so that snapshots see it.
    void SetLayerActive(uint32_t index, bool active);
    /// Answers the count of layers.
    uint32_t ActivateAllLayers();

    // Groups, marks and the clipboard. The selected layer counts as marked, and a group's end stands for the group.

    /// Adds markers at the ends until there are as many of both kinds, and unlinks the first layer.
    void NormaliseGroups();
    uint32_t nCountMarkedLayers() const;
    void UnmarkAllLayers();
    /// Extends the marks over whole runs of linked layers.
    void MarkLinkedRuns();
    /// `position`, when given, goes down with each layer removed before it.
    void RemoveMarkedLayers(uint32_t* position = nullptr);
    CGxRef<CGxGradingParamStorage> poCopyMarkedLayers() const;
    /** Pastes marked copies of the source's layers. A `groupName` puts them into a new group, or with `merge` renames
     *  the group that the source is. Without `keepMarks` they alone are marked, and the source's selection is taken. */
    bool InsertLayers(uint32_t index, const CGxGradingParamStorage& source, const CGxString& groupName, bool merge,
                      bool keepMarks);

    // The colour group: the panel's layers, a group at the very front whose first layer holds "__VmColor".

    bool bStartsWithColorGroup() const;
    /// The index behind it; 0 without one.
    uint32_t nGetColorGroupEnd() const;
    void RemoveColorGroup();
    /// The layers behind the colour group become active or not, as its value "__CustomOn" says; without it, active.
    void ApplyCustomSwitch();
    /// With a colour group, all layers lose their values "__*", after the switch among these has been applied.
    void StripInternalValues();
    /// A copy of it; null without one.
    CGxRef<CGxGradingParamStorage> poExtractColorGroup() const;

    // What the layers do

    bool bIsNeutral(bool ignoreGrayOut) const;
    bool bHasOnlyPointShaders() const;
    bool bHasToAlpha() const;
    bool bHasGrayOut() const;
    void ResetGrayOutAll();

    // Their masks

    bool bHasVectorMask() const;
    bool bHasAnimatedMask() const;
    bool bUsesMask(const CGxShadingMask* mask) const;
    /// Gives the first layer the mask, with a reference added, and links all others to it.
    void LinkLayersToMask(CGxShadingMask* mask);
    /// A mask that is not animated goes to its first key.
    void SetMaskTime(double time);
    /// Without `notify` these write in place, and nobody is told.
    void ShiftMaskKeyTimes(double offset, bool notify);
    void RemapMaskKeyTimes(const IGxTimeMapping& mapping, bool forward, bool notify);

    // Stored forms

    /// Appends a "Grading" element; nothing for a neutral grading.
    void WriteXML(CGxString& out, uint32_t indent) const override;
    IGxXMLObject* Clone() const override;
    void Release() override { CGxSharedObject::Release(); }
    using CGxSharedObject::Release;
    IGxXMLObject* poReadXML(CGxXMLFile& reader) override;
    /// From behind the start tag to the end tag. Null for an empty element or layer, and for the older format. The
    /// reader's exception passes.
    static CGxRef<CGxGradingParamStorage> poReadGradingXML(CGxXMLFile& reader);

    /** Replaces `out` by a look document. A mask that is given and not empty first becomes the selected layer's.
     *  `baked` is null, or `lutSize` cubed R, G, B triples with red fastest. */
    void WriteLookText(CGxString& out, CGxShadingMask* mask, uint32_t lutSize, const float* baked);
    /// The same, and bakes the table itself unless `lutSize` is 0. Layers find `luts` before any file.
    bool WriteLookXML(CGxString& out, CGxShadingMask* mask, uint32_t lutSize, const CGxList<CGx3DLUT>* luts = nullptr);
    /// Appends the look's layers, and sets `lutSize` if it has a table. False, and no change, for a text without
    /// layers.
    bool bReadLookXML(const CGxString& text, uint32_t& lutSize, bool keepColorSpaceLayers);

    uint32_t nAlgorithmVersion = 3; ///< not stored; every copy takes it
    uint32_t nBadTexture = 0;       ///< the renderer sets it when a layer's table does not load

private:
    void AdoptCopyOf(const CData& data);
    bool bPlaceLayer(uint32_t index, std::unique_ptr<Layer> layer);
    /// What the clipboard takes, from the last layer to the first.
    std::vector<uint32_t> GetMarkedLayers() const;
    bool bIsMarked(uint32_t index) const {
        return index == nGetSelectedLayer() || poGetLayer(index)->GetData().bMarked;
    }

    CGxRef<CData> mData;
    CGxString mName;
    /// How the layers find their owner.
    const std::shared_ptr<CGxGradingParamStorage*> mSelf = std::make_shared<CGxGradingParamStorage*>(this);
};

} // namespace Tinctora
