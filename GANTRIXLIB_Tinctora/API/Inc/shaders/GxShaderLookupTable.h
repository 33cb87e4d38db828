#pragma once

#include "Zorvik/ColorConvertParams.h"
#include "foundation/GxString.h"
#include "zelcore/Guid.h"
#include "zelmediatypes/ColorSpace.h"

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

class CGxScriptParser;
namespace Tinctora {
class CGxMetaDataStorage;
}

/** A texture of curves that a shader samples: lines of 1024 texels R, G, B, A, into whose channels a list of functions
 *  bakes the current parameters. Entry i of a curve stands for the input i / 1023.
 *
 *  A channel that no function writes is 0, and no entry is ever infinite or not a number. One thread uses a table at a
 *  time. docs/lookup-tables.md lists what each function reads and writes. */
class CGxShaderLookupTable {
public:
    static constexpr uint32_t kWidth = 1024;
    static constexpr uint32_t kFloatsPerLine = 4 * kWidth;
    static constexpr uint32_t kMaxLines = 1024;

    enum EKind : unsigned {
        kHLSRange,
        kLowMidHigh,
        kColorCurves1,
        kColorCurves2,
        kPrimaryRGBCurves,
        kToneCurves,
        kWheels,
        kExposure,
        kExposure2,
        kExposure3,
        kSplitToning,
        kFade,
        kContrast,
        kSoftKnee,
        kKindCount
    };

    class CFunction;
    class CHLSRangeFunction;
    class CLowMidHighFunction;
    class CCurvesFunction;
    class CColorCurves1Function;
    class CColorCurves2Function;
    class CPrimaryRGBCurvesFunction;
    class CToneCurvesFunction;
    class CWheelsFunction;
    class CExposureFunction;
    class CExposure2Function;
    class CExposure3Function;
    class CSplitToningFunction;
    class CFadeFunction;
    class CContrastFunction;
    class CSoftKneeFunction;

    explicit CGxShaderLookupTable(unsigned nUnit);
    /// The same unit and functions, not yet baked.
    CGxShaderLookupTable(const CGxShaderLookupTable& other);
    CGxShaderLookupTable& operator=(const CGxShaderLookupTable&) = delete;
    virtual ~CGxShaderLookupTable();

    /// The kind that templates call so ("SoftKnee"), in any letter case; `kKindCount` for an unknown name.
    static unsigned nFindKind(std::string_view name);

    /** `sSwizzle` gives each of the function's curves a line and a channel ("0r,0g,2b"). `sVariables` names the script
     *  variables that it reads, parted by commas; a blank is part of a name.
     *  False, and nothing is added, for an unknown kind and for a line from `kMaxLines` on. */
    bool AddFunction(unsigned nKind, const CGxString& sSwizzle, const CGxString& sVariables);

    /// A code is line x `kFloatsPerLine` + channel. What is missing or no number counts as 0.
    static void ParseSwizzle(const CGxString& sSwizzle, unsigned nChannels, uint32_t* pCodes, uint32_t& nHighestLine);

    /** Bakes every function from the parser's variables and the storage's curves, whose names may begin with `sName`.
     *  Some functions then set variables of the parser, if it has them. Without `params` linear light is the signal to
     *  the power 2.4. When memory runs out the table has no buffer. */
    void Update(CGxScriptParser& parser, const Tinctora::CGxMetaDataStorage& storage, const CGxString& sName,
                const std::shared_ptr<ZV::ColorConvertParams>& params,
                const zelmediatypes::color::ColorManagementSettings& settings);

    unsigned nGetUnit() const { return mUnit; }
    /// One more than the highest line that a function names.
    uint32_t nGetLineCount() const { return mLineCount; }
    /// The texture's height: after an Update the line count, rounded up to a power of two; 0 before.
    uint32_t nGetAllocatedLines() const { return uint32_t(mBuffer.size() / kFloatsPerLine); }
    /// Aligned to 16 bytes; null while there are no lines. It holds until an Update that follows an AddFunction.
    const float* pfGetBuffer() const { return mBuffer.empty() ? nullptr : mBuffer.data(); }

    /// The four channels at `fPosition`, from 0 to 1, between the two nearest entries. Nothing for a line that
    /// is not allocated.
    void SampleLine(uint32_t nLine, float fPosition, float out[4]) const;

    /// Keys for caches: equal for equal functions and values, and different when any entry differs.
    void GetContentGuid(zelcore::utility::Guid& out) const { out = mContentGuid; }
    void GetBoundTextureGuid(zelcore::utility::Guid& out) const { out = mBoundTextureGuid; }

private:
    bool bAllocateLines();

    std::vector<std::unique_ptr<CFunction>> mFunctions;
    uint32_t mLineCount = 0;
    std::vector<float> mBuffer;
    unsigned mUnit;
    zelcore::utility::Guid mContentGuid;
    zelcore::utility::Guid mBoundTextureGuid;
};
