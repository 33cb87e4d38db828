#pragma once

#include "shaders/GxShaderLookupTable.h"

#include <array>
#include <cfloat>

/** Bakes one to four curves into a table's buffer, from variables that it knows by their position. */
class CGxShaderLookupTable::CFunction {
public:
    using Hash = zelcore::utility::HashValueMixerState;

    struct SVariable {
        CGxString sName;
        std::array<double, 4> afValue{DBL_MAX, DBL_MAX, DBL_MAX, DBL_MAX};
        CGxString sText = "#"; ///< of the storage's value of that name
    };

    explicit CFunction(const CGxString& sVariables);
    /// Without the texts, the colour parameters and the settings.
    CFunction(const CFunction& other);
    virtual ~CFunction() = default;

    /// With too few variables it writes and feeds nothing. `pHash` may be null.
    virtual void Bake(float* pBuffer, const Tinctora::CGxMetaDataStorage& storage, const CGxString& sName,
                      Hash* pHash) const = 0;
    /// What it puts into a channel that has no curve of its own.
    virtual void BakeSpareChannel(float* pBuffer) const {}
    virtual std::unique_ptr<CFunction> poClone() const = 0;
    /// Publishes what a kernel needs to go on beyond the ends of the baked curves.
    virtual void SetScriptVariables(const float* pBuffer, CGxScriptParser& parser) const {}

    void SetChannels(const CGxString& sSwizzle, unsigned nChannels);
    uint32_t nGetHighestLine() const { return mHighestLine; }
    /// Whether a number or a text has changed.
    bool bUpdateVariables(const Tinctora::CGxMetaDataStorage& storage, const CGxScriptParser& parser);
    void SetColorSpace(const std::shared_ptr<ZV::ColorConvertParams>& params,
                       const zelmediatypes::color::ColorManagementSettings& settings);

protected:
    static constexpr uint32_t kLast = kWidth - 1;
    /// Numbers that differ by no more are equal.
    static constexpr double kTolerance = 1e-9;

    static double fGetInput(uint32_t entry) { return double(entry) / kLast; }

    size_t nGetVariableCount() const { return mVariables.size(); }
    double fGet(size_t variable, int component = 0) const { return mVariables[variable].afValue[component]; }
    /// The first variable, for the functions whose results may exceed 1.
    bool bIsLinearMode() const;

    /// Of the signal clamped to 0 to 1.
    double fToLinear(double signal) const;
    /** By what `light` is multiplied to become `changed`. A quotient has no bound around 0, which ACEScct's signal
     *  passes on its way to black; there only the change counts, and the signal 0 keeps its light. */
    double fGetGain(double light, double changed) const;
    /// For light below 0, the end of a curve of gains. Where that lifts the darkest greys it is of any steepness, and
    /// black must stay black.
    static float fBoundedBelowBlack(float gain) { return gain < 1 ? gain : 1; }
    bool bIsSceneReferred() const { return mParams && mParams->mIsSceneReferred; }
    /// For the functions whose linear mode takes the signal for a power of 2.4. PQ, HLG and ACEScct are none, and have
    /// room above white without it.
    bool bIsLinearModeOfVideo() const { return bIsLinearMode() && !bIsSceneReferred(); }

    /// Not-a-number becomes 0, and an infinity the largest float.
    void Store(float* pBuffer, int channel, uint32_t entry, double value) const;
    float fLoad(const float* pBuffer, int channel, uint32_t entry) const {
        return pBuffer[mCodes[channel] + 4 * entry];
    }

    /// The alpha of the line in which a channel lies, the same in every entry.
    void FillAlphaBeside(float* pBuffer, int channel, float value) const;

    /// These do nothing without a hash. A name is fed with its terminator.
    static void FeedName(Hash* pHash, std::string_view name);
    template <class Number>
    static void FeedNumber(Hash* pHash, Number number) {
        if (pHash) UpdateHashState(*pHash, &number, sizeof(number));
    }
    /// Whether there are `nVariables`; if so it feeds the name and their x components.
    bool bBeginBake(Hash* pHash, std::string_view name, size_t nVariables) const;

    std::shared_ptr<ZV::ColorConvertParams> mParams;
    zelmediatypes::color::ColorManagementSettings mSettings;

private:
    uint32_t mHighestLine = 0;
    std::vector<SVariable> mVariables;
    std::array<uint32_t, 4> mCodes{};
};
