#include "shaders/GxShaderLookupTable.h"

#include "foundation/GxAscii.h"
#include "shaders/GxGradingCurves.h"
#include "shaders/lookups/LookupFunctions.h"

#include <algorithm>
#include <bit>
#include <new>

namespace {

using Table = CGxShaderLookupTable;

template <class Function>
std::unique_ptr<Table::CFunction> poCreate(const CGxString& variables) {
    return std::make_unique<Function>(variables);
}

/// In the order of `EKind`.
constexpr struct {
    const char* pcName;
    unsigned nChannels;
    std::unique_ptr<Table::CFunction> (*pfnCreate)(const CGxString& variables);
} kKinds[] = {
    {"HLSRange", 3, poCreate<Table::CHLSRangeFunction>},
    {"LowMidHigh", 3, poCreate<Table::CLowMidHighFunction>},
    {"ColorCurves1", 4, poCreate<Table::CColorCurves1Function>},
    {"ColorCurves2", 1, poCreate<Table::CColorCurves2Function>},
    {"PrimaryRGBCurves", 4, poCreate<Table::CPrimaryRGBCurvesFunction>},
    {"ToneCurves", 4, poCreate<Table::CToneCurvesFunction>},
    {"Wheels", 3, poCreate<Table::CWheelsFunction>},
    {"Exposure", 4, poCreate<Table::CExposureFunction>},
    {"Exposure2", 2, poCreate<Table::CExposure2Function>},
    {"Exposure3", 2, poCreate<Table::CExposure3Function>},
    {"SplitToning", 3, poCreate<Table::CSplitToningFunction>},
    {"Fade", 2, poCreate<Table::CFadeFunction>},
    {"Contrast", 1, poCreate<Table::CContrastFunction>},
    {"SoftKnee", 1, poCreate<Table::CSoftKneeFunction>},
};
static_assert(std::size(kKinds) == Table::kKindCount);
static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16);

/// Cuts the channel's letter off the end; 0 when there is none.
uint32_t nCutChannel(CGxString& token) {
    constexpr std::string_view kLetters = "rgbaxyzwRGBAXYZW";
    const size_t letter = token.bIsEmpty() ? kLetters.npos : kLetters.find(token.View().back());
    if (letter == kLetters.npos) return 0;
    token.CutRight(1);
    return letter % 4;
}

} // namespace

CGxShaderLookupTable::CGxShaderLookupTable(unsigned nUnit) : mUnit(nUnit) {}

CGxShaderLookupTable::CGxShaderLookupTable(const CGxShaderLookupTable& other)
    : mLineCount(other.mLineCount), mUnit(other.mUnit) {
    for (const auto& function : other.mFunctions) mFunctions.push_back(function->poClone());
}

CGxShaderLookupTable::~CGxShaderLookupTable() = default;

unsigned CGxShaderLookupTable::nFindKind(std::string_view name) {
    unsigned kind = 0;
    while (kind < kKindCount && !bGxEqualNoCase(name, kKinds[kind].pcName)) ++kind;
    return kind;
}

bool CGxShaderLookupTable::AddFunction(unsigned nKind, const CGxString& sSwizzle, const CGxString& sVariables) {
    if (nKind >= kKindCount) return false;
    std::unique_ptr<CFunction> function = kKinds[nKind].pfnCreate(sVariables);
    function->SetChannels(sSwizzle, kKinds[nKind].nChannels);
    if (function->nGetHighestLine() >= kMaxLines) return false;

    mLineCount = std::max(mLineCount, function->nGetHighestLine() + 1);
    mFunctions.push_back(std::move(function));
    return true;
}

void CGxShaderLookupTable::ParseSwizzle(const CGxString& sSwizzle, unsigned nChannels, uint32_t* pCodes,
                                        uint32_t& nHighestLine) {
    std::fill_n(pCodes, nChannels, 0);
    nHighestLine = 0;
    CGxString rest = sSwizzle, token;
    for (unsigned index = 0; index < nChannels && rest.bExtractToken(",", token); ++index) {
        token.Trim();
        const uint32_t channel = nCutChannel(token);
        token.Trim();
        const uint32_t line = token.nGetUInt();
        pCodes[index] = line * kFloatsPerLine + channel;
        nHighestLine = std::max(nHighestLine, line);
    }
}

bool CGxShaderLookupTable::bAllocateLines() {
    if (nGetAllocatedLines() >= mLineCount) return true;
    mBuffer = std::vector<float>();
    try {
        mBuffer.resize(size_t{std::bit_ceil(mLineCount)} * kFloatsPerLine);
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

void CGxShaderLookupTable::Update(CGxScriptParser& parser, const Tinctora::CGxMetaDataStorage& storage,
                                  const CGxString& sName, const std::shared_ptr<ZV::ColorConvertParams>& params,
                                  const zelmediatypes::color::ColorManagementSettings& settings) {
    // All read before any publishes. Curves and the colour space are no variables, so even without a change all bake.
    for (const auto& function : mFunctions) function->bUpdateVariables(storage, parser);
    if (!bAllocateLines()) return;

    constexpr std::string_view kPrefix = "TinctoraShaderLookupTable";
    CFunction::Hash hash;
    UpdateHashState(hash, kPrefix.data(), kPrefix.size());
    if (params) UpdateHashState(hash, &params->mIsSceneReferred, sizeof(params->mIsSceneReferred));

    for (const auto& function : mFunctions) function->BakeSpareChannel(mBuffer.data());
    for (const auto& function : mFunctions) {
        function->SetColorSpace(params, settings);
        function->Bake(mBuffer.data(), storage, sName, &hash);
        function->SetScriptVariables(mBuffer.data(), parser);
    }
    // The functions feed only some of what their curves depend on.
    if (mLineCount) UpdateHashState(hash, mBuffer.data(), sizeof(float) * kFloatsPerLine * mLineCount);
    mContentGuid = GetHashResult(hash);

    constexpr char kBound[] = "BoundTexture";
    UpdateHashState(hash, kBound, sizeof(kBound));
    mBoundTextureGuid = GetHashResult(hash);
}

void CGxShaderLookupTable::SampleLine(uint32_t nLine, float fPosition, float out[4]) const {
    if (nLine >= nGetAllocatedLines()) return;
    const float position = float(fGxClampToUnit(fPosition)) * (kWidth - 1);
    const uint32_t entry = std::min(uint32_t(position), kWidth - 2);
    const float weight = position - float(entry);
    const float* texel = &mBuffer[size_t{nLine} * kFloatsPerLine + 4 * entry];
    for (int channel = 0; channel < 4; ++channel)
        out[channel] = texel[channel] + (texel[channel + 4] - texel[channel]) * weight;
}
