// The document's life, and where its parameters lie among the layers.

#include "grading/Grading.h"

#include "grading/GradingRules.h"
#include "grading/GxGradingRules.h"
#include "masks/GxTypedNotify.h"

#include <algorithm>

namespace Tinctora {

using namespace GxParameter;

namespace {

/// The parameters `first` to `last` lie in a layer of this shader that holds `value`, if that is given.
struct SHome {
    const char* shader;
    uint32_t first, last;
    const char* value = nullptr;
};
constexpr char kBasicCorrection[] = "BasicCorrection"; ///< and what begins so
// The first entry that fits decides. kGxGroupEnd stands here four times, and only the named value
// tells which group ends. kIntensity, kBasicVisible, kCustomOn and kHasExtraLayers have no entry,
// because MapParameters sets them itself.
constexpr SHome kHomes[] = {
    {kGxLUT, kLUT, kLUT},
    {"ASC-Combined", kLUT, kLUT},
    {kBasicCorrection, kTemp, kSaturation},
    {kGxGroupBegin, kPreset, kPreset, "__Preset"},
    {"LookAdjustments", kFade, kLoHiSplit},
    {"Sharpness", kSharpness, kSharpness},
    {kGxGroupEnd, kLookVisible, kLookVisible, "__Look"},
    {"ToneCurves", kToneCurvesVisible, kBlueCurve},
    {"ColorCurves", kHueSatEnabled, kSatSatCurve},
    {kGxGroupEnd, kCurvesVisible, kCurvesVisible, "__Curves"},
    {"Wheels", kWheelsDiffWhite, kWheelsSpecular},
    {kGxGroupEnd, kWheelsVisible, kWheelsVisible, "__Wheels"},
    {"SecondaryLayer", kKeyByHue, kSecondarySaturation},
    {kGxGroupEnd, kSecondaryVisible, kSecondaryVisible, "__Secondaries"},
    {"Vignette", kVignetteVisible, kFeather},
    {"HighlightRecovery", kDesaturation, kDesaturation},
};

// The name is compared by address for basic corrections, which works because the table entry
// points to kBasicCorrection itself. A layer whose name begins so can match that entry alone,
// whatever follows in its name. A layer without a home gives null, and MapParameters passes over
// it.
const SHome* pFindHome(const CGxShaderParamStorage& layer) {
    const bool isBasic = layer.GetData().sShaderName.bStartsWith(kBasicCorrection, /*bCaseSensitive=*/false);
    for (const SHome& home : kHomes)
        if ((isBasic ? home.shader == kBasicCorrection : layer.bIsShader(home.shader)) &&
            (!home.value || layer.poGetValue(home.value)))
            return &home;
    return nullptr;
}

/// The count of layers for a group that does not end.
uint32_t nFindGroupEnd(const CGxGradingParamStorage& key, uint32_t begin) {
    // `begin` itself is already counted as depth 1, and the index moves on before each test. With
    // begin 3, a nested group from 5 to 7 and the outer end at 9, the depth runs 1, 2, 1, 0 and
    // the result is 9.
    uint32_t index = begin;
    for (int depth = 1; depth > 0 && ++index < key.nGetLayerCount();) depth += nGxGroupStep(*key.poGetLayer(index));
    return index;
}

void MapParameters(const CGxGradingParamStorage& key, std::array<uint32_t, kCount>& layers) {
    // Layer 0 opens the colour group, so the search starts behind it. The caller has to make sure
    // that there is such a group.
    const uint32_t end = key.nGetColorGroupEnd();
    for (uint32_t index = 1; index < end; ++index) {
        const SHome* const home = pFindHome(*key.poGetLayer(index));
        if (!home) continue;
        // `last` is inclusive, hence the + 1. Where two layers claim the same parameter, as both
        // LUT shaders do, the later one wins.
        std::fill(&layers[home->first], &layers[home->last] + 1, index);
        if (home->first != kPreset) continue;
        // A preset may hold layers of the same shaders.
        index = nFindGroupEnd(key, index);
        // A preset that does not end within the colour group leaves kIntensity unmapped, and
        // Analyse then gives up the whole map. Otherwise the loop goes on behind the preset's end.
        if (index < end) layers[kIntensity] = index;
    }
    // The switch of the basic section has no layer of its own and shares that of the exposure.
    layers[kBasicVisible] = layers[kExposure];
    layers[kCustomOn] = 0;
    // This is the index of the first layer behind the group, not of a layer that holds the
    // parameter. Analyse compares it with the layer count.
    layers[kHasExtraLayers] = end;
}

/// What the user has selected stays selected, and his own layers keep their marks.
void ReplaceColorGroup(CGxGradingParamStorage& key, const CGxGradingParamStorage& group) {
    // All of this is read before the old group goes, because removing it shifts the indices.
    const uint32_t selected = key.nGetSelectedLayer(), end = key.nGetColorGroupEnd(), count = group.nGetLayerCount();
    const bool isBehind = selected >= end && selected < key.nGetLayerCount();
    key.RemoveColorGroup();
    for (uint32_t index = 0; index < count; ++index) {
        // Each key gets layer objects of its own, so that one group can be put into many keys.
        auto layer = std::make_unique<CGxShaderParamStorage>(*group.poGetLayer(index));
        layer->SetMarked(false);
        key.InsertLayer(index, std::move(layer));
    }
    // A selected layer behind the group moves with the change in length: with an old end of 20, a
    // selection of 22 and 24 new layers, it becomes 26. Any other selection keeps its number.
    key.SetSelectedLayer(isBehind ? selected - end + count : selected);
    key.NormaliseGroups();
}

} // namespace

CGrading::CGrading(uint32_t version, CGxRef<CGxGradingAnimation> animation)
    : mVersion(version), mAnimation(std::move(animation)), mProperties(std::make_unique<CGxPropertyList>()) {
    // The other constructors delegate to this one, so a copied document gets a GUID of its own
    // too.
    mGuid.Generate();
}

CGrading::CGrading(uint32_t version) : CGrading(version, CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation)) {}

CGrading::CGrading(const CGrading& other)
    : CGrading(other.mVersion, CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation(*other.mAnimation))) {
    mHDR = other.mHDR;
    mEmbedDirty = other.mEmbedDirty;
    mProperties->Merge(*other.mProperties, /*override=*/true);
    // This comes last, since the list is gathered from the keys that were copied above.
    CollectLUTs();
}

CGrading::~CGrading() = default;

std::unique_ptr<CGrading> CGrading::poCreate(uint32_t version) { return std::make_unique<CGrading>(version); }

// The result is kept until ResetAnalysis, so whoever adds, removes or moves layers has to call
// that before the next look-up.
const CGrading::SAnalysis& CGrading::Analyse() const {
    if (mAnalysis) return *mAnalysis;
    SAnalysis& analysis = mAnalysis.emplace(SAnalysis());
    auto& layers = analysis.anParameterLayer;
    layers.fill(kUnmapped);

    const Key& first = *mAnimation->GetData().poGetKey(0);
    // Without a colour group no parameter is mapped, and anything that is not neutral counts as an
    // extra layer.
    if (!first.bStartsWithColorGroup()) {
        analysis.bHasExtraLayers = !bIsNeutral(kAllKeys);
        return analysis;
    }
    MapParameters(first, layers);
    analysis.bHasExtraLayers = layers[kHasExtraLayers] < first.nGetLayerCount();
    // The map is complete or empty. That is why EnsureColorGroup need test only one parameter. The
    // line above must come first, as this one may wipe the index that it reads.
    if (std::count(layers.begin(), layers.end(), kUnmapped) > 0) layers.fill(kUnmapped);
    return analysis;
}

void CGrading::ResetAnalysis() {
    mAnalysis.reset();
    mColorGroupEnsured = false;
}

uint32_t CGrading::nGetLayerIndex(uint32_t parameter) const {
    return parameter < kCount ? Analyse().anParameterLayer[parameter] : kUnmapped;
}

// Only the first key is read, since SyncColorGroups gives the others the same colour group.
const CGrading::Layer* CGrading::poFindLayer(uint32_t parameter) const {
    return mAnimation->GetData().poGetKey(0)->poGetLayer(nGetLayerIndex(parameter));
}

const CGxValue* CGrading::poFindValue(uint32_t parameter, const CGxString& name) const {
    const Layer* const layer = poFindLayer(parameter);
    return layer ? layer->poGetValue(name) : nullptr;
}

CGrading::Key& CGrading::GetWritableFirstKey() {
    // The data is made unique before the key is fetched, else the key could belong to data that a
    // snapshot still shares.
    mAnimation->MakeDataUnique();
    return *mAnimation->GetData().poGetKey(0);
}

void CGrading::EnsureColorGroup() {
    if (mColorGroupEnsured) return;
    if (nGetLayerIndex(kBasicVisible) == kUnmapped) {
        ReplaceColorGroup(GetWritableFirstKey(), *Key::poCreateDefaultGrading(mVersion));
        ResetAnalysis();
    }
    // The groups are synchronised even when the first key had one already, because the other keys
    // may differ from it.
    SyncColorGroups();
    AnnounceEdit();
    mColorGroupEnsured = true;
}

void CGrading::SyncColorGroups() {
    // Without animation there is nothing to copy to, and the reference stays null. The first key
    // is the source and is left out below.
    const CGxRef<Key> group = mAnimation->bIsAnimated() ? GetWritableFirstKey().poExtractColorGroup() : nullptr;
    if (!group) return;
    for (const CGxRef<Key>& key : mAnimation->GetData().GetKeys().subspan(1)) ReplaceColorGroup(*key, *group);
}

void CGrading::AnnounceEdit() {
    mDocumentText = mSaveText = {};
    mLookText = {};
    CollectLUTs();
    for (const CGxRef<Key>& key : mAnimation->GetData().GetKeys()) {
        key->nBadTexture = 0; // the next render finds out anew
        GxGetGradingDistributor().BroadcastChanged(key.poGet());
    }
}

void CGrading::NotifyChanged() {
    // A layer that came in brings the state that it had elsewhere.
    for (const CGxRef<Key>& key : mAnimation->GetData().GetKeys()) {
        if (key->bStartsWithColorGroup())
            key->ApplyCustomSwitch();
        else
            key->ActivateAllLayers();
    }
    ResetAnalysis();
    // The map must have been reset before, or this would look for the exposure among the old
    // layers.
    const CGxValue* const hdr = poFindValue(kExposure, kGxHDR);
    mHDR = hdr && hdr->bGetBool(false);
    AnnounceEdit();
}

void CGrading::CollectLUTs() {
    LUTs held;
    for (uint32_t key = 0; key < mAnimation->GetData().nGetKeyCount(); ++key) {
        // The data is fetched anew each time, because MakeDataUnique below may replace it in the
        // middle of the walk.
        for (uint32_t i = 0; i < mAnimation->GetData().poGetKey(key)->nGetLayerCount(); ++i) {
            std::shared_ptr<CGx3DLUT> lut = poGxGetHeldLUT(*mAnimation->GetData().poGetKey(key)->poGetLayer(i));
            if (!lut || std::find(held.begin(), held.end(), lut) != held.end()) continue;
            // Of several LUTs with the same path and the same hash, only the first is kept.
            const auto namesake = poGxFindLUT(held, lut->sGetFilePath());
            if (namesake && namesake->sGetHashText() != lut->sGetHashText()) {
                // A file in two states, of which one came with layers from elsewhere.
                mAnimation->MakeDataUnique();
                Layer& layer = *mAnimation->GetData().poGetKey(key)->poGetWritableLayer(i);
                GxNameLUT(layer, *lut, sGxGetNameOfContents(*lut));
                // Naming changes the layer, so the LUT is read from it again.
                lut = poGxGetHeldLUT(layer);
            }
            if (!poGxFindLUT(held, lut->sGetFilePath())) held.push_back(std::move(lut));
        }
    }
    std::reverse(held.begin(), held.end()); // stored documents have the input LUT last
    if (held == mHeldLUTs) return;
    // mLUTs has plain pointers to what mHeldLUTs owns. It is emptied before the old owners are let
    // go.
    mLUTs.RemoveAll();
    for (const auto& lut : held) mLUTs.AddTail(lut.get());
    mHeldLUTs = std::move(held);
}

template <class Predicate>
bool CGrading::bAnyKeyAt(double time, Predicate holds) const {
    CGxGradingAnimation::CData& keys = mAnimation->GetData();
    if (time == kAllKeys)
        return std::any_of(keys.GetKeys().begin(), keys.GetKeys().end(),
                           [&](const CGxRef<Key>& key) { return holds(*key); });
    // SetTime moves a position inside the shared data, so the lock has to last until both
    // neighbours have been read. There may be no right key.
    const CGxScopedLock lock(mMutex);
    keys.SetTime(time);
    return holds(*keys.poGetLeftKey()) || (keys.poGetRightKey() && holds(*keys.poGetRightKey()));
}

bool CGrading::bHasVectorMask(double time) const {
    return bAnyKeyAt(time, [](const Key& key) { return key.bHasVectorMask(); });
}

bool CGrading::bIsNeutral(double time) const {
    // The question is turned round twice: no key may be other than neutral. One neutral and one
    // changed neighbour give false.
    return !bAnyKeyAt(time, [](const Key& key) { return !key.bIsNeutral(/*ignoreGrayOut=*/true); });
}

bool CGrading::bHasOnlyPointShaders(double time) const {
    return !bAnyKeyAt(time, [](const Key& key) { return !key.bHasOnlyPointShaders(); });
}

uint32_t CGrading::nGetLUTState() const {
    constexpr uint32_t kHasUnnamedLUT = 2;
    for (const CGx3DLUT* lut : mLUTs)
        if (lut->sGetFilePath().bStartsWith(kGxUnnamedLUT, /*bCaseSensitive=*/false)) return kHasUnnamedLUT;
    // An unnamed LUT takes precedence and gives 2. Otherwise any LUT or an animation gives 1, and
    // neither gives 0.
    return !mLUTs.bIsEmpty() || mAnimation->bIsAnimated();
}

} // namespace Tinctora
