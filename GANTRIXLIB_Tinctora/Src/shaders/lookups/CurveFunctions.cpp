// The curves that a user draws. They come from the layer's storage, as text.

#include "grading/GxMetaDataStorage.h"
#include "masks/GxAnimation.h"
#include "shaders/lookups/LookupFunctions.h"

using Table = CGxShaderLookupTable;
using Tinctora::CGxMetaDataStorage;

namespace {

// A missing name gives a curve without keys. The result of the parse is not looked at, so callers
// go by the number of keys and put in a neutral curve themselves.
CGxAnimation oReadCurve(const CGxMetaDataStorage& storage, const CGxString& name, uint32_t interpolation) {
    CGxAnimation curve;
    curve.SetInterpolation(interpolation);
    if (const CGxValue* value = storage.poGetValue(name)) curve.bParse(value->sGetString());
    return curve;
}

double fReadNumber(const CGxMetaDataStorage& storage, const CGxString& name, double absent) {
    const CGxValue* value = storage.poGetValue(name);
    // `absent` stands in for a missing value, while one that is there but is no number reads as 0.
    return value ? value->dGetDouble(0) : absent;
}

} // namespace

// Called after neutral keys have been put in, so a missing curve and a stored one with the same
// keys hash alike. The name keeps equal curves for different uses apart.
void Table::CCurvesFunction::FeedCurve(Hash* pHash, std::string_view name, const CGxAnimation& curve) {
    FeedName(pHash, name);
    for (const CGxAnimation::SKey& key : curve.GetKeys()) {
        FeedNumber(pHash, key.fValue);
        FeedNumber(pHash, key.fTime);
    }
}

void Table::CCurvesFunction::BakeHSLCurve(float* pBuffer, int channel, const CGxMetaDataStorage& storage,
                                          const CGxString& sCurve, Hash* pHash) const {
    CGxAnimation curve = oReadCurve(storage, sCurve, CGxAnimation::kNonOvershoot);
    // The kernel takes 1 + value, so a curve that has too few keys becomes a flat 0.
    if (sCurve.bStartsWith("Hue") && curve.nGetKeyCount() < 3) {
        curve.RemoveAllKeys();
        // Keys of value 0 on both sides of the range from 0 to 1.
        for (const double time : {-2, -1, 2, 3}) curve.nSetKey(0, time);
    } else if (curve.nGetKeyCount() == 0) {
        curve.nSetKey(0, 0);
    }
    FeedCurve(pHash, "C" + sCurve + "Function", curve);

    // Maps the span from Min to Max onto 0 to 1. Without stored limits the span is 0 to 2, so a
    // curve value of 0.5 is stored as 0.25; with -1 and 1, a value of 0 is stored as 0.5.
    const double minimum = fReadNumber(storage, sCurve + "Min", 0);
    const auto range = float(fReadNumber(storage, sCurve + "Max", 2) - minimum);
    // An empty span gives a flat 0 instead of a division by zero.
    const float scale = range != 0 ? 1 / range : 0;
    for (uint32_t entry = 0; entry < kWidth; ++entry)
        Store(pBuffer, channel, entry, (float(curve.fEvaluate(fGetInput(entry))) - float(minimum)) * scale);
}

void Table::CCurvesFunction::BakeRGBCurves(float* pBuffer, const CGxMetaDataStorage& storage, const CGxString& sTable,
                                           const char* pcMaster, bool bAsLight, Hash* pHash) const {
    const struct {
        CGxString name;
        // The master curve goes to the fourth channel, behind the three colors.
        int channel;
    } parts[] = {{pcMaster, 3}, {"Red", 0}, {"Green", 1}, {"Blue", 2}};

    for (const auto& part : parts) {
        CGxAnimation curve = oReadCurve(storage, sTable + part.name, CGxAnimation::kCubic);
        // One key makes no line, so the curve becomes the straight one from 0, 0 to 1, 1, which
        // changes nothing.
        if (curve.nGetKeyCount() < 2) {
            curve.RemoveAllKeys();
            for (const double end : {0, 1}) curve.nSetKey(end, end);
        }
        CGxString label = part.name;
        label.MakeLower();
        FeedCurve(pHash, label, curve);

        for (uint32_t entry = 0; entry < kWidth; ++entry) {
            const double value = curve.fEvaluate(fGetInput(entry));
            // The input stays a signal in both cases; `bAsLight` converts what the curve gives for
            // it.
            Store(pBuffer, part.channel, entry, bAsLight ? fToLinear(value) : value);
        }
    }
}

void Table::CColorCurves1Function::Bake(float* pBuffer, const CGxMetaDataStorage& storage, const CGxString&,
                                        Hash* pHash) const {
    int channel = 0;
    // The order of the names sets the channels: HueSatCurve goes to 0 and LumSatCurve to 3.
    for (const char* curve : {"HueSatCurve", "HueHueCurve", "HueLumCurve", "LumSatCurve"})
        BakeHSLCurve(pBuffer, channel++, storage, curve, pHash);
}

void Table::CColorCurves2Function::Bake(float* pBuffer, const CGxMetaDataStorage& storage, const CGxString&,
                                        Hash* pHash) const {
    BakeHSLCurve(pBuffer, 0, storage, "SatSatCurve", pHash);
}

void Table::CPrimaryRGBCurvesFunction::Bake(float* pBuffer, const CGxMetaDataStorage& storage, const CGxString& sName,
                                            Hash* pHash) const {
    // Tells this table from that of the tone curves, which shares the baker but stores light. The
    // baker does not feed `bAsLight` to the hash itself.
    FeedName(pHash, "CPrimaryRGBCurvesFunction");
    BakeRGBCurves(pBuffer, storage, sName, "Luminance", false, pHash);
}

void Table::CToneCurvesFunction::Bake(float* pBuffer, const CGxMetaDataStorage& storage, const CGxString& sName,
                                      Hash* pHash) const {
    FeedName(pHash, "CToneCurvesFunction");
    BakeRGBCurves(pBuffer, storage, sName, "Luma", true, pHash);
}
