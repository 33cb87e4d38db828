// The two files of a document, the input LUT and the preset, and the documents that are made of one.
//
// A preset expects a video signal, and the layers around it work in linear light. So its group holds:
//
//     begin, "Linear to Gamma 2.4", [the preset once more, above 100 %], the preset, "Gamma 2.4 to linear", end
//
// The opacity of the last copy is the strength.

#include "grading/GradingRules.h"

#include "grading/GxBuiltInLUTs.h"
#include "grading/GxCameraLook.h"
#include "grading/GxGradingRules.h"
#include "services/GxGlobalSettings.h"
#include "services/GxPaths.h"

namespace Tinctora {

using namespace GxParameter;

namespace {

using Key = CGxGradingParamStorage;
using Layer = CGxShaderParamStorage;

// Percent at which the preset counts fully. Up to here one copy with a lower opacity is enough;
// above it a second copy is needed.
constexpr double kFullStrength = 100;
constexpr double kVideoGamma = 2.4;
/// With the five decimals that a text holds: a key's edge or a steep LUT would show the rest going when it is saved.
constexpr double kInverseGamma = 0.41667;
// A property with this name tells that a preset was loaded over the whole grading.
// bUpgradeLoadedPreset acts on it and then removes it, so the upgrade runs once.
constexpr char kLoadedFromPath[] = "LoadedFromPath";

bool bEnds(const CGxString& path, const char* extension) { return path.bEndsWith(extension, /*bCaseSensitive=*/false); }
bool bIsCDLPath(const CGxString& path) { return bEnds(path, ".cc") || bEnds(path, ".cdl"); }
bool bIsLookPath(const CGxString& path) { return bEnds(path, ".look"); }

// Up to 100 % this is the percentage itself, so 60 gives 0.6. Above that only the excess counts,
// as a full copy lies before the last one: 130 gives 0.3 and 200 gives 1. A caller must therefore
// have put in the second copy before it sets a value above 100, or 101 % would show as 0.01.
float fOpacityOfLastCopy(double percent) {
    return float((percent > kFullStrength ? percent - kFullStrength : percent) / kFullStrength);
}

std::unique_ptr<Layer> poMakeConversion(const char* name, double gamma) {
    auto layer = std::make_unique<Layer>("Linearize", name);
    layer->SetDouble("Gamma", gamma, "1.0");
    return layer;
}

/// The layer holds the LUT, unless that is a built-in one.
std::unique_ptr<Layer> poMakeLUTLayer(const std::shared_ptr<CGx3DLUT>& lut, const CGxString& path) {
    auto layer = std::make_unique<Layer>(kGxLUT);
    CGxString name = path;
    // The name is passed by address, so that the search can put the built-in LUT's own name in
    // place of the path.
    const bool isBuiltIn = bFindBuiltInLUT(lut->pGetHash(), &name);
    layer->SetString(kGxLUT, name, "");
    // A built-in LUT is kept by name only, so its layer leaves without a table or a stamp.
    if (isBuiltIn) return layer;
    lut->SetName(name);
    lut->SetFilePath(name);
    layer->SetReadFile({lut->GetFileStamp(), lut});
    return layer;
}

/// Looks and colour decisions are not looked for in the LUT folders.
SGxFileStamp ReadStamp(const CGxString& path) {
    const bool isLUT = !bIsLookPath(path) && !bIsCDLPath(path);
    return SGxFileStamp::Read(isLUT ? CGxGlobalSettings::poGetInstance()->sFindLUT(path, "") : path);
}

// Removes the layers from `first` up to but not including `end`, from the back, so that the
// indices still to come stay right: 3 and 6 remove 5, 4 and 3. Nothing happens when `end` is not
// above `first`.
void RemoveLayers(Key& key, uint32_t first, uint32_t end) {
    while (end > first) key.RemoveLayer(--end);
}

/// No text holds that a layer is inactive, and a preset has no switch that would say so again.
void HideInactiveLayers(Key& preset) {
    preset.ApplyCustomSwitch();
    for (Layer* layer : preset.GetLayers()) {
        if (layer->GetData().bActive) continue;
        // Invisible but active takes the place of inactive, as visibility is what remains to say
        // that the layer is off.
        layer->SetVisible(false);
        layer->SetActive(true);
    }
}

/// A grading or a layer as a grading of our own, with a place for its colour space. Null for anything else.
CGxRef<Key> poCopyAsPreset(const CGxRunTimeTypeInfo* source) {
    // An empty text is enough to make the place; a colour space that is already there is left
    // alone.
    const auto addColorSpace = [](Layer& layer) {
        if (!layer.poGetValue(kGxLookColorSpace)) layer.SetString(kGxLookColorSpace, "", "");
    };
    if (const Layer* layer = poGxCast<Layer>(source)) {
        auto preset = CGxRef<Key>::Adopt(new Key);
        preset->nAppendLayer(std::make_unique<Layer>(*layer));
        addColorSpace(*preset->poGetLayer(0));
        HideInactiveLayers(*preset);
        return preset;
    }
    const Key* const grading = poGxCast<Key>(source);
    if (!grading) return nullptr;
    // The hiding below changes layers, so it works on a copy and the source stays as it was.
    auto preset = CGxRef<Key>::Adopt(new Key(*grading));
    HideInactiveLayers(*preset);
    // Only one layer gets the place: the first LUT layer that has no colour space yet. Without
    // such a layer the grading is left as it is.
    for (Layer* layer : preset->GetLayers()) {
        if (!layer->bIsShader(kGxLUT) || layer->poGetValue(kGxLookColorSpace)) continue;
        addColorSpace(*layer);
        break;
    }
    return preset;
}

/// The layer at `last`, or the beginning of the group that it closes; not before `first`.
uint32_t nFindStartOfCopy(const Key& key, uint32_t first, uint32_t last) {
    // Walks back from `last` until each closing layer has met its beginning. A closing layer
    // counts as -1 and a beginning as +1. For begin, A, begin, B, end, end at 2 to 7 the depth
    // runs -1, -2, -2, -1, -1, 0 and the answer is 2. A plain layer starts at 0 and is its own
    // copy.
    uint32_t index = last;
    for (int depth = nGxGroupStep(*key.poGetLayer(index)); depth < 0 && index > first;)
        depth += nGxGroupStep(*key.poGetLayer(--index));
    return index;
}

/// How many layers just before `start` repeat those from there to `last`, with or without their group; 0 when none do.
uint32_t nCountRepeatedLayers(const Key& key, uint32_t first, uint32_t start, uint32_t last) {
    // Compares shader names only, so copies whose values differ still count as repeated. The first
    // test also keeps the unsigned `start - count` from wrapping below zero.
    const auto repeats = [&](uint32_t from, uint32_t count) {
        if (count > start - first) return false;
        for (uint32_t i = 0; i < count; ++i)
            if (!key.poGetLayer(start - count + i)->bIsShader(key.poGetLayer(from + i)->GetData().sShaderName))
                return false;
        return true;
    };
    // First the copy is compared with its group, then without the begin and end layers. For A, B,
    // begin, A, B, end from index 10 on, `start` is 12 and the count 4. Four layers do not fit
    // before 12, but the inner two match those at 10 and 11, so the answer is 2.
    const uint32_t count = last + 1 - start;
    if (repeats(start, count)) return count;
    return count > 2 && repeats(start + 1, count - 2) ? count - 2 : 0;
}

} // namespace

// Replaces all that lies between the layers kPreset and kIntensity, which themselves stay as the
// beginning and end of the group. A source that gives no preset leaves the group empty. The path
// is not stored here; callers that have one write it to the kPreset layer afterwards.
void CGrading::SetPreset(const CGxRunTimeTypeInfo* source, const CGxString& groupName) {
    if (!poFindLayer(kPreset) || !poFindLayer(kIntensity)) return;
    const CGxValue* const intensity = poFindValue(kIntensity, sGetParameterName(kIntensity));
    const double percent = intensity ? intensity->dGetDouble(kFullStrength) : kFullStrength;
    // Copied before any layer is removed, so that a source taken from this very grading could
    // still be read whole.
    const CGxRef<Key> preset = poCopyAsPreset(source);

    const uint32_t inside = nGetLayerIndex(kPreset) + 1;
    Key& key = GetWritableFirstKey();
    RemoveLayers(key, inside, nGetLayerIndex(kIntensity));
    if (preset) {
        // Everything goes in at the same index, so the order of insertion is the reverse of the
        // order in the group: this conversion, the last copy, the earlier copy, and the first
        // conversion at the end.
        key.InsertLayer(inside, poMakeConversion("Gamma 2.4 to linear", kVideoGamma));
        // Counted after the conversion has gone in, so that the difference later gives just the
        // layers of the copies.
        const uint32_t countBefore = key.nGetLayerCount();
        // The strength needs one group around all that the preset holds, and takes its opacity.
        const uint32_t count = preset->nGetLayerCount();
        // One layer, or one group from the first layer to the last, can take the strength itself,
        // but only if its own opacity is 1, since that is overwritten below. Two loose layers A
        // and B are not whole, as the copy that ends at B starts at 1. The test for 0 comes first
        // because `count - 1` would wrap.
        const bool isWhole = count == 0 || (nFindStartOfCopy(*preset, 0, count - 1) == 0 &&
                                            preset->poGetLayer(count - 1)->GetData().fOpacity == 1);
        CGxString name = poGxCast<Key>(source) ? groupName : "";
        if (name.bIsEmpty() && !isWhole) name = "Untitled";
        key.InsertLayers(inside, *preset, name, isWhole, /*keepMarks=*/true);
        // The opacity belongs to the last layer added, which closes the copy. An empty preset adds
        // none, and `added - 1` must not be reached then.
        if (const uint32_t added = key.nGetLayerCount() - countBefore; added > 0)
            key.poGetWritableLayer(inside + added - 1)->SetOpacity(fOpacityOfLastCopy(percent));
        // Goes in at the same index and so comes before the copy with the strength. It keeps its
        // own opacities, so 130 % is a full copy followed by one at 0.3.
        if (percent > kFullStrength) key.InsertLayers(inside, *preset, "", /*merge=*/false, /*keepMarks=*/true);
        // Pasting has marked them, which is for the user to do.
        for (uint32_t i = inside; i < inside + key.nGetLayerCount() - countBefore; ++i)
            key.poGetLayer(i)->SetMarked(false);
        // Inserted after the marks are cleared, as that loop counts on the copies starting at
        // `inside`.
        key.InsertLayer(inside, poMakeConversion("Linear to Gamma 2.4", kInverseGamma));
    }
    SyncColorGroups();
    NotifyChanged();
}

// Changes the strength of the preset that is there without loading it again. It adds or removes
// the earlier copy when the value crosses 100 %, and otherwise only sets an opacity.
void CGrading::SetPresetStrength(double percent) {
    EnsureColorGroup();
    // With the beginning at p, the smallest filled group has a conversion at p + 1, one layer at p
    // + 2, a conversion at p + 3 and the end at p + 4. Anything shorter holds no preset.
    if (!poFindLayer(kIntensity) || nGetLayerIndex(kIntensity) < nGetLayerIndex(kPreset) + 4) return;
    const uint32_t first = nGetLayerIndex(kPreset) + 2;
    uint32_t last = nGetLayerIndex(kIntensity) - 2;

    Key& key = GetWritableFirstKey();
    const uint32_t start = nFindStartOfCopy(key, first, last);
    const uint32_t repeated = nCountRepeatedLayers(key, first, start, last);
    if (percent > kFullStrength && repeated == 0) {
        // The present copy becomes the full one and a duplicate behind it takes the excess. Going
        // from 60 to 130 %, its opacity turns from 0.6 to 1 and the new copy gets 0.3.
        key.poGetWritableLayer(last)->SetOpacity(1);
        const uint32_t count = last + 1 - start;
        // The new layers go in behind `last`, so the indices of the layers being copied do not
        // shift.
        for (uint32_t i = 0; i < count; ++i)
            key.InsertLayer(last + 1 + i, std::make_unique<Layer>(*key.poGetLayer(start + i)));
        last += count;
    } else if (percent <= kFullStrength) {
        // The earlier copy goes: only the later one is sure to be a group, whose opacity covers all its layers.
        RemoveLayers(key, start - repeated, start);
        // The layers removed lay before the last copy, which has moved down by as many. With
        // nothing repeated, nothing moves.
        last -= repeated;
    }
    key.poGetWritableLayer(last)->SetOpacity(fOpacityOfLastCopy(percent));
    ResetAnalysis();
    EnsureColorGroup();
}

// True means that the parameter now stands for the path, also when nothing had to be loaded. False
// is for another parameter, a missing layer or a file that could not be taken.
bool CGrading::bSetStringParameter(uint32_t index, const CGxString& givenPath, bool exactPaths) {
    if (index != kLUT && index != kPreset) return false;
    EnsureColorGroup();
    if (!poFindLayer(index)) return false;

    CGxString path = givenPath;
    const bool embeds = !path.bCutPrefix("noembed:", /*bCaseSensitive=*/false);
    // A full path to a built-in LUT is cut to its file name, since the folder may differ from one
    // installation to the next. Paths then need not match exactly either, so that the same LUT
    // under another folder counts as present.
    if (embeds && bGxIsAbsolutePath(path) && path.nFind("Tinctora") >= 0 &&
        bIsBuiltInLUTName(sGxGetFileNamePart(path))) {
        path = sGxGetFileNamePart(path);
        exactPaths = false;
    }

    // Read before the file is loaded: if the file changes in between, the older stamp is stored,
    // and the next call sees a difference and loads again.
    const SGxFileStamp stamp = ReadStamp(path);
    const auto embed = [&](Layer& layer) { GxStoreText(layer, kGxEmbed, CGxString(embeds)); };
    // Even when the file need not be loaded, the choice whether to embed it may be new and is
    // stored.
    if (bStays(index, path, exactPaths, stamp)) {
        EditLayers(index, embed);
        return true;
    }
    // Asked before the assignment, which may replace the layers. The same path here means a reload
    // of a changed file, and only then does the preset keep the colour space that was chosen for
    // it.
    const bool isPresent = !path.bIsEmpty() && bGxIsSamePath(path, sGetStringParameter(index));
    SGxGUID colorSpace;
    const bool keepsColorSpace = isPresent && index == kPreset && bGetLookColorSpace(colorSpace);
    if (!(index == kLUT ? bAssignInputLUT(path, isPresent) : bAssignPreset(path))) return false;

    EditLayers(index, [&](Layer& layer) {
        // The table that the assignment has left in the layer is kept; only the stamp beside it is
        // new.
        const std::shared_ptr<CGx3DLUT> lut = layer.GetData().readFile.poLUT;
        embed(layer);
        GxStoreText(layer, sGetParameterName(index), path);
        layer.SetReadFile({stamp, lut});
    });
    if (keepsColorSpace) SetLookColorSpace(colorSpace);
    // Only ever adds the mark, so a path with "noembed:" does not take away one that an earlier
    // change has set.
    mEmbedDirty |= embeds;
    ResolveLUTs();
    return true;
}

// Whether the parameter can keep what it has. The caller must have made sure that its layer
// exists.
bool CGrading::bStays(uint32_t parameter, const CGxString& path, bool exactPaths, const SGxFileStamp& stamp) const {
    const CGxValue* const value = poFindValue(parameter, sGetParameterName(parameter));
    const CGxString present = value ? value->sGetString() : CGxString();
    if (path.bIsEmpty()) return present.bIsEmpty() || present == kGxNoPreset;
    // Another path still counts as the same when exactness is not asked for and the file names
    // agree, as with a/film.cube and b/film.cube.
    if (!bGxIsSamePath(path, present))
        return !exactPaths && bGxIsSamePath(sGxGetFileNamePart(path), sGxGetFileNamePart(present));
    // A file that is gone leaves what was loaded from it in place; one that exists must have the
    // stamp noted at loading, or it is read again.
    return !stamp.bExists() || stamp == poFindLayer(parameter)->GetData().readFile.stamp;
}

bool CGrading::bAssignInputLUT(const CGxString& path, bool isPresent) {
    if (!bIsCDLPath(path)) {
        const auto lut = path.bIsEmpty() ? nullptr : poGxReadLUT(path);
        // If the present file can no longer be read, the old table stays. A new path is accepted
        // even without a table, and the caller then goes on to ResolveLUTs.
        if (isPresent && !lut) return false;
        EditLayers(kLUT, [&](Layer& layer) {
            // The layer may have held a colour decision until now, so its shader is set back and
            // the values of that correction are removed.
            layer.SetShaderName(kGxLUT);
            layer.RemoveValues("slope*;offset*;power*;saturation");
            layer.SetReadFile({{}, bIsBuiltInLUTName(path) ? nullptr : lut});
        });
        return true;
    }
    const std::unique_ptr<Layer> correction = Layer::poImportCDL(path);
    // The layer is touched only when the import has worked, so a bad file leaves the old input
    // LUT.
    if (correction) EditLayers(kLUT, [&](Layer& layer) { GxReplaceContents(layer, *correction); });
    return correction != nullptr;
}

// Each branch reads its file completely before it calls SetPreset, so false means that the old
// preset is still there.
bool CGrading::bAssignPreset(const CGxString& path) {
    if (path.bIsEmpty()) {
        SetPreset(nullptr, "");
    } else if (bIsLookPath(path)) {
        CGxString text, name;
        const CGxRef<Key> look = text.bReadFile(path, /*bBinary=*/false) ? poReadLook(text) : nullptr;
        if (!look) return false;
        look->StripInternalValues();
        GxSplitPath(path, nullptr, nullptr, &name, nullptr);
        SetPreset(look.poGet(), name);
    } else if (bIsCDLPath(path)) {
        const std::unique_ptr<Layer> correction = Layer::poImportCDL(path);
        if (!correction) return false;
        SetPreset(correction.get(), "");
    } else {
        const auto lut = std::make_shared<CGx3DLUT>();
        if (!lut->bLoadFile(path, /*upsample=*/false)) return false;
        // The layer gets the path that the LUT reports after loading, while the caller stores the
        // given one in the kPreset layer.
        SetPreset(poMakeLUTLayer(lut, lut->sGetFilePath()).get(), "");
    }
    return true;
}

// Accepts a look or a whole document. The text is tried as a look first; of a document only the
// first key is used. Null when it is neither.
CGxRef<CGrading::Key> CGrading::poReadLook(const CGxString& text) {
    auto look = CGxRef<Key>::Adopt(new Key);
    if (uint32_t lutSize = 0; look->bReadLookXML(text, lutSize, /*keepColorSpaceLayers=*/false)) return look;
    CGrading saved;
    // Sharing the key keeps it alive when `saved` ends with this call.
    return poReadDocument(text.pcGetText(), text.nGetLength(), saved)
               ? CGxRef<Key>::Share(saved.mAnimation->GetData().poGetKey(0))
               : nullptr;
}

// Turns a grading that was loaded in place of the whole key into a default grading with that key
// as its preset. This needs a single key without a colour group.
bool CGrading::bUpgradeLoadedPreset() {
    const CGxString path = mProperties->sGetString(kLoadedFromPath);
    if (path.bIsEmpty() || mAnimation->bIsAnimated() || mAnimation->GetData().poGetKey(0)->bStartsWithColorGroup())
        return false;
    Key& key = GetWritableFirstKey();
    // The next line overwrites the key, so its contents are saved here. SetPreset makes its own
    // copy, so this one may end with the call.
    const Key loaded(key);
    key.CopyFrom(*Key::poCreateDefaultGrading(mVersion));
    mProperties->RemoveValue(kLoadedFromPath);
    NotifyChanged();
    SetPreset(&loaded, sGxGetFileNamePart(path));
    // SetPreset stores no path, so it is written here.
    EditLayers(kPreset, [&](Layer& layer) { GxStoreText(layer, sGetParameterName(kPreset), path); });
    return true;
}

std::unique_ptr<CGrading> CGrading::poCreateWithKey(CGxRef<Key> key) {
    return std::unique_ptr<CGrading>(
        new CGrading(kCurrentVersion, CGxRef<CGxGradingAnimation>::Adopt(new CGxGradingAnimation(std::move(key)))));
}

// Null when the data is no LUT. An empty name is replaced by one made from the contents.
std::unique_ptr<CGrading> CGrading::poCreateFromLUTData(const void* data, uint32_t size, const CGxString& name) {
    const auto lut = std::make_shared<CGx3DLUT>();
    if (!lut->bLoadFromMemory(data, size, /*upsample=*/false)) return nullptr;
    auto document = poCreateWithKey(Key::poCreateDefaultGrading(kCurrentVersion));
    document->SetPreset(poMakeLUTLayer(lut, name.bIsEmpty() ? sGxGetNameOfContents(*lut) : name).get(), "");
    document->mEmbedDirty = true;
    return document;
}

// A look that starts with a colour group is a complete grading and becomes the key itself; any
// other goes into a default grading as its preset. `isKey` may be null, and is not written when
// the text cannot be read.
std::unique_ptr<CGrading> CGrading::poCreateFromLookText(const CGxString& text, const CGxString& path, bool* isKey) {
    const CGxRef<Key> look = poReadLook(text);
    if (!look) return nullptr;
    const bool hasColorGroup = look->bStartsWithColorGroup();
    if (isKey) *isKey = hasColorGroup;
    auto document = poCreateWithKey(hasColorGroup ? look : Key::poCreateDefaultGrading(kCurrentVersion));
    if (hasColorGroup)
        document->NotifyChanged();
    else
        document->SetPreset(look.poGet(), sGxGetFileNamePart(path));
    return document;
}

std::unique_ptr<CGrading> CGrading::poCreateFromCDL(const CGxString& pathOrText) {
    const std::unique_ptr<Layer> correction = Layer::poImportCDL(pathOrText);
    if (!correction) return nullptr;
    auto document = poCreateWithKey(Key::poCreateDefaultGrading(kCurrentVersion));
    document->SetPreset(correction.get(), "");
    return document;
}

// The look is first converted to the bytes of a LUT, which then take the same way as any LUT from
// memory.
std::unique_ptr<CGrading> CGrading::poCreateFromCameraLook(const void* data, uint32_t size) {
    std::vector<uint8_t> lut;
    return bConvertCameraLook(data, size, lut) ? poCreateFromLUTData(lut.data(), uint32_t(lut.size()), "") : nullptr;
}

} // namespace Tinctora
