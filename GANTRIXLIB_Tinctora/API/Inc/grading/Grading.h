#pragma once

#include "foundation/GxList.h"
#include "foundation/GxMutex.h"
#include "grading/GradingParameters.h"
#include "grading/Gx3DLUT.h"
#include "grading/GxGradingAnimation.h"
#include "services/GxGUID.h"
#include "services/GxPropertyList.h"

#include <array>
#include <memory>
#include <optional>
#include <vector>

class CGxAnimation;
class CGxFastFrameBuffer;
class CGxFrameBuffer;
class CGxSimpleCompDataProvider;

namespace QB {
class IVideoFrame;
}
namespace zelcore::classref {
template <class T>
class InterfaceRef;
}

namespace Tinctora {

class CGxCPUCompositingEngine;
class CGxZVCompositingEngine;

/** Where the host keeps the LUTs of a stored document, beside its text: one block of bytes. */
class IGxEmbeddedLUTStore {
public:
    /// The block stays the store's.
    virtual void GetBlock(const void*& block, uint32_t& size) = 0;
    /// The store owns it from now on, and ends it with `free`. Null and 0 when there are no LUTs.
    virtual void SetBlock(void* block, uint32_t size) = 0;

protected:
    ~IGxEmbeddedLUTStore() = default;
};

/** How an editor wants to see a document while it works on it. As it is made, it asks for nothing. */
struct SGxEditingView {
    static constexpr uint32_t kNoSolo = 0xFFFFFFFF;
    static constexpr double kNeutralGray = 30;

    const CGxGradingParamStorage* poReplaced = nullptr; ///< a key, in whose place `poSubstitute` is shown
    CGxGradingParamStorage* poSubstitute = nullptr;
    /// The key in which a layer shows its qualifier. Layer 1 is the first behind the colour group, here and for solo.
    const CGxGradingParamStorage* poEdited = nullptr;
    uint32_t nGrayOutLayer = 0;
    uint32_t nGrayOut = 0;
    double fNeutralGray = kNeutralGray;
    uint32_t nSoloLayer = kNoSolo; ///< the only active layer of the left key
    bool bSoloThrough = false;     ///< those before it are active too
    /// When this names a key and a copy of that is rendered, it names the copy afterwards. May be null.
    const CGxGradingParamStorage** ppoFollowed = nullptr;
};

/** A grading document: what the colour panel edits, saves and renders.
 *
 *      auto document = CGrading::poCreate(3);
 *      document->SetParameter(GxParameter::kExposure, 1);
 *      document->bRenderCPU(engine, frame, 0);
 *
 *  Its keys begin with the colour group, a fixed stack of layers whose values are the panel's numbered parameters
 *  (GradingParameters.h). The first setter puts the group there, in place of an incomplete one; a setter writes every
 *  key, and engines show it in their next render. A number that is no parameter is ignored.
 *
 *  Any threads may render a document, and ask it the questions about its keys at a time, at once. All else, and above
 *  all an edit, needs the document to itself. */
class CGrading {
public:
    static constexpr uint32_t kCurrentVersion = 3;
    /// As the time of a question: every key.
    static constexpr double kAllKeys = DBL_MAX;

    /// With one empty key. The version, 1 to 3, chooses the curves of the basic correction.
    explicit CGrading(uint32_t version = kCurrentVersion);
    /// Shares nothing with the other but the tables of LUTs, to which nobody writes, and has an identifier of its own.
    CGrading(const CGrading& other);
    CGrading& operator=(const CGrading&) = delete;
    virtual ~CGrading();

    // Factories. Null for what does not read.

    static std::unique_ptr<CGrading> poCreate(uint32_t version);
    /// The LUT is the preset. Without a name it is called "LUT: " and its hash.
    static std::unique_ptr<CGrading> poCreateFromLUTData(const void* data, uint32_t size, const CGxString& name);
    /// A look that begins with the colour group is the key, which `isKey` tells; any other is the preset.
    static std::unique_ptr<CGrading> poCreateFromLookText(const CGxString& text, const CGxString& path,
                                                          bool* isKey = nullptr);
    static std::unique_ptr<CGrading> poCreateFromCDL(const CGxString& pathOrText);
    static std::unique_ptr<CGrading> poCreateFromCameraLook(const void* data, uint32_t size);
    /** A document's text, or a look reference (GxCameraLook.h); one whose file is unreadable gives an empty document.
     *  An embedded LUT that neither the cache nor `store` has is left out, and its layer keeps its name. */
    static std::unique_ptr<CGrading> poReadDocument(const void* data, uint32_t size,
                                                    IGxEmbeddedLUTStore* store = nullptr);
    /// Only a text. Answers `existing`; or null, and that stays as it was.
    static CGrading* poReadDocument(const void* data, uint32_t size, CGrading& existing,
                                    IGxEmbeddedLUTStore* store = nullptr);

    // What it holds

    uint32_t nGetVersion() const { return mVersion; }
    const CGxGUID& GetGuid() const { return mGuid; }
    bool bIsHDR() const { return mHDR; }
    /// The tables of the files that its layers name, as far as they have been read. They hold until the next change.
    const CGxList<CGx3DLUT>& GetLUTs() const { return mLUTs; }
    /// Whoever changes keys or properties through these two calls NotifyChanged afterwards.
    CGxGradingAnimation& GetAnimation() const { return *mAnimation; }
    CGxPropertyList& GetProperties() const { return *mProperties; }
    /// Works out anew what follows from the keys, and tells the engines.
    void NotifyChanged();

    // The panel's parameters

    /// Empty for a number that is no parameter; the other two then answer a number without limits.
    static const CGxString& sGetParameterName(uint32_t index);
    static GxParameter::EKind nGetParameterKind(uint32_t index);
    /// Each may be null. All four limits are 0 where there are none.
    static void GetParameterLimits(uint32_t index, double* hardMinimum, double* softMinimum, double* defaultValue,
                                   double* softMaximum, double* hardMaximum);

    /// A value that was never set answers false or 0, also where it renders as on or as 100.
    bool bGetBoolParameter(uint32_t index) const;
    double dGetParameter(uint32_t index) const;
    /// Each may be null. A tint that was never set answers 1.
    void GetVectorParameter(uint32_t index, double* x, double* y, double* z) const;
    /** Answers the count of keys. A tone curve of fewer than two becomes the diagonal. An HSL curve of fewer than four
     *  becomes four keys of the value 1, which is NOT neutral when it is set back: 0 is. */
    uint32_t nGetCurveParameter(uint32_t index, CGxAnimation& curve) const;
    CGxString sGetStringParameter(uint32_t index) const;
    /// Of the preset. False when it names none.
    bool bGetLookColorSpace(SGxGUID& colorSpace) const;

    void SetBoolParameter(uint32_t index, bool value);
    /// The limits are the panel's: they are not enforced here.
    void SetParameter(uint32_t index, double value);
    void SetVectorParameter(uint32_t index, double x, double y, double z);
    void SetCurveParameter(uint32_t index, const CGxAnimation& curve);
    /// Lets the corrections work above white.
    void SetHDR(bool hdr);
    void SetLookColorSpace(const SGxGUID& colorSpace);
    /** The input LUT, a LUT or CDL file; or the preset, which may also be a ".look" or a saved grading. Empty removes
     *  it; "noembed:" in front keeps it out of the saved text. Without `exactPaths` a file of the present name in
     *  another folder changes nothing.
     *  The file is read as it is now, also when it is the present one; if that is gone, what the document holds of it
     *  stays. False, and no change, for a file that does not read. Only a new input LUT may be missing: until there is
     *  one, it paints a pattern and sets its key's `nBadTexture`. */
    bool bSetStringParameter(uint32_t index, const CGxString& path, bool exactPaths);

    // The preset

    /// A copy of a grading, in a group of that name, or of a layer. Without a name, it gets a group only where its
    /// strength needs one.
    /// Null removes the preset. Nothing happens without a complete colour group.
    void SetPreset(const CGxRunTimeTypeInfo* source, const CGxString& groupName);
    /// Makes the only key of an older document, which knows no more than the file it was loaded from, the preset.
    bool bUpgradeLoadedPreset();

    /** Sets exposure, highlights, shadows, whites and blacks so that the detail of this frame, as it leaves the input
     *  LUT, spreads evenly from black to white; contrast becomes 0. Nothing changes when no setting is better than
     *  none. The frame is used up: it ends small and of 8 bits. */
    void AutoTone(CGxFastFrameBuffer& frame);

    // Questions about the one or two keys that show at a time

    bool bHasVectorMask(double time) const;
    bool bIsNeutral(double time) const;
    bool bHasOnlyPointShaders(double time) const;
    /// 2 with a LUT that came without a name, else 1 with any LUT or several keys, else 0.
    uint32_t nGetLUTState() const;

    // Texts. Each holds until the document changes or a text is asked for again.

    /// LUTs go to the store unless it holds them already; without a store they lie in the text.
    const CGxString& GetDocumentText(IGxEmbeddedLUTStore* store = nullptr);
    /// The same without what was assigned as "noembed:".
    const CGxString& GetSaveText(IGxEmbeddedLUTStore* store = nullptr);
    /// Loads the LUTs that layers name and that have not been read yet, and brings the store up to date.
    void SyncLUTs(IGxEmbeddedLUTStore* store = nullptr);
    /// These two take the left key, without the blend. The look holds a small baked table.
    const CGxString& sGetLookText(double time);
    /// A ".cube" of `size` points on each axis; empty when it cannot be baked. See pfGxBakeGradingLUT.
    CGxString sExportCube(uint32_t size, double time) const;

    // Rendering

    /// Appends to `operators`, which hold the frame's name, and binds what they name.
    void BuildOperatorString(CGxString& operators, CGxSimpleCompDataProvider& provider, double time,
                             const SGxEditingView& view = {}) const;
    /// In place. `scale` is 1 at full size and 0.5 for a proxy of half of it. False: the engine has the reason.
    bool bRenderCPU(CGxCPUCompositingEngine& engine, CGxFrameBuffer& frame, double time, double scale = 1) const;
    /// `*frame` lies on a device and is not written: it afterwards refers to the result. See that engine's bRender.
    bool bRenderGPU(CGxZVCompositingEngine& engine, zelcore::classref::InterfaceRef<QB::IVideoFrame>* frame,
                    double time, int32_t sequenceId, double pixelSize) const;

private:
    using Key = CGxGradingParamStorage;
    using Layer = CGxShaderParamStorage;
    using LUTs = std::vector<std::shared_ptr<CGx3DLUT>>;
    class CSplitKeys;

    static constexpr uint32_t kUnmapped = 0xFFFFFFFF;

    /// Where the parameters lie in the first key: all of them, or none.
    struct SAnalysis {
        std::array<uint32_t, GxParameter::kCount> anParameterLayer;
        bool bHasExtraLayers = false;
    };
    struct SKeptText {
        CGxString sText;
        bool bRefersToStore = false;
        LUTs luts{}; ///< that it names
    };

    CGrading(uint32_t version, CGxRef<CGxGradingAnimation> animation);
    static std::unique_ptr<CGrading> poCreateWithKey(CGxRef<Key> key);
    static std::unique_ptr<CGrading> poReadLookReference(const void* record);

    const SAnalysis& Analyse() const;
    void ResetAnalysis();
    uint32_t nGetLayerIndex(uint32_t parameter) const;
    /// Of the first key; null when there is none.
    const Layer* poFindLayer(uint32_t parameter) const;
    const CGxValue* poFindValue(uint32_t parameter, const CGxString& name) const;
    void EnsureColorGroup();
    void SyncColorGroups();
    /// No snapshot holds it.
    Key& GetWritableFirstKey();
    /// Calls `edit` with every key that has the colour group, or with the parameter's layer of each; then announces.
    template <class Edit>
    void EditKeys(Edit edit);
    template <class Edit>
    void EditLayers(uint32_t parameter, Edit edit);
    void AnnounceEdit();

    void SetPresetStrength(double percent);
    /// Whether assigning that path changes nothing but how it is saved.
    bool bStays(uint32_t parameter, const CGxString& path, bool exactPaths, const SGxFileStamp& stamp) const;
    /// An `isPresent` file must read.
    bool bAssignInputLUT(const CGxString& path, bool isPresent);
    bool bAssignPreset(const CGxString& path);
    /// Of a look, or the first key of a saved grading, whose LUTs its layers hold. Null for any other text.
    static CGxRef<Key> poReadLook(const CGxString& text);

    /// Brings `mLUTs` up to what the layers hold. Of two states of one file, the later layer's gets a name of its own.
    void CollectLUTs();
    /// Loads the layer's LUT, unless `read` has it, or cuts a built-in one's path to its name. Whether it did either.
    bool bResolveLUT(uint32_t keyIndex, uint32_t layerIndex, LUTs& read);
    void ResolveLUTs();
    /// False, and the store is as it was, when memory runs out.
    bool bUpdateStore(LUTs luts, IGxEmbeddedLUTStore& store);
    void RemoveUnembeddedFiles();
    /// Of what `shown` holds. The text that is kept serves as long as the store can have its LUTs.
    const CGxString& sWriteText(SKeptText& kept, const CGrading& shown, IGxEmbeddedLUTStore* store);
    bool bServes(const SKeptText& kept, IGxEmbeddedLUTStore* store);

    /// Moves to that time. The caller holds the mutex.
    Key& GetLeftKeyAt(double time) const;
    template <class Predicate>
    bool bAnyKeyAt(double time, Predicate holds) const;
    void AddLUTsTo(CGxSimpleCompDataProvider& provider) const;
    /// The engine may have marked a copy of the key, which the caller never sees.
    void NoteBadTextures(const CGxString& operators, const CGxSimpleCompDataProvider& provider, double time) const;
    bool bRenderInputLUT(CGxFrameBuffer& frame) const;

    uint32_t mVersion;
    CGxRef<CGxGradingAnimation> mAnimation;       ///< never null, and never without a key
    std::unique_ptr<CGxPropertyList> mProperties; ///< never null
    CGxGUID mGuid;
    bool mHDR = false;

    LUTs mHeldLUTs;                           ///< one for each path
    CGxList<CGx3DLUT> mLUTs;                  ///< the same
    std::vector<CGxString> mEmbeddedLUTNames; ///< what a store last got: the hash of each LUT, then its path
    bool mEmbedDirty = false;

    SKeptText mDocumentText;
    SKeptText mSaveText;
    CGxString mLookText;
    double mLookTime = 0;

    mutable std::optional<SAnalysis> mAnalysis;
    bool mColorGroupEnsured = false;

    mutable CGxMutex mMutex; ///< guards the animation's time, and what follows
    mutable std::shared_ptr<CSplitKeys> mSplitKeys;
};

/// What the five tone parameters of the basic correction make of the 256 greys. For highlights below 0, shadows above 0
/// and several parameters at once it only approximates the render.
void BuildToneCurve(double exposure, double highlights, double shadows, double whites, double blacks, float curve[256],
                    uint32_t version);

} // namespace Tinctora
