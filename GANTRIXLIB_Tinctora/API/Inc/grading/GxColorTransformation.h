#pragma once

#include "foundation/GxSharedObject.h"
#include "masks/GxAnimation.h"

#include <array>
#include <memory>
#include <string_view>
#include <vector>

class CGxError;
class CGxScriptParser;
namespace Tinctora {
class CGx3DLUT;
}

/** What a file says is to be done to colours: a cube, or a script from "in" to "red", "green", "blue" and "alpha", or a
 *  curve for each of these four. Without any of them it changes nothing. One thread at a time. */
class CGxColorTransformation : public Tinctora::CGxSharedObject {
public:
    /// How film's log codes, 0 to 1023, are shown.
    struct SCineon {
        double fGammaDisplay = 1.7;
        double fGammaLog = 2.2;
        uint32_t nReferenceBlack = 95;
        uint32_t nReferenceWhite = 685;
        uint32_t nSoftClip = 0; ///< so many codes below white, the curve begins to bend
    };

    CGxColorTransformation();
    ~CGxColorTransformation() override;

    /** `source` is a path, which may be a name in the LUT folders, or with `fromMemory` the content itself. `tryLUT`
     *  lets it be a table too. A failure sets `error` and leaves the transformation empty. */
    bool bLoad(std::string_view source, std::unique_ptr<CGxError>& error, bool tryLUT, bool fromMemory);
    /// Drops the cube, the script and the curves.
    void Clear();

    /// `count` R, G, B triples for inputs from 0 to 1; a cube is not looked at. False when a script does not end.
    bool Sample(float* out, uint32_t count);
    /// R, G, B, A floats, in place. It stops where a script fails.
    void Apply(float* pixels, size_t count);

    // Making curves

    /// Four smooth curves without keys, which go on with their slopes.
    bool bCreateCurves();
    void ClearCurveKeys();
    bool SetIdentity();
    void SetCineonCurves(const SCineon& cineon);
    /// For red, green and blue. No gamma may be 0, and black must differ from white.
    void BuildCineonCurves(const std::array<SCineon, 3>& channels);
    /// Divides the values by the white of the least usual bit depth that holds them, and with `scaleTimes` the times by
    /// the largest.
    void NormaliseCurves(bool scaleTimes);

private:
    bool bAdoptLUT(std::unique_ptr<Tinctora::CGx3DLUT> lut);
    bool bParseCurveForms(std::string_view text);
    bool bParseScript(std::string_view text);
    bool bParseCineon(std::string_view text);
    bool bParseLUTText(std::string_view text);
    bool bParseLookup(std::string_view text);
    bool bParseColumns(std::string_view text);
    /// Takes the curve off the front of `text`.
    static bool bParseCurve(std::string_view& text, CGxAnimation& curve);
    void SetIdentityKeys(size_t channel);
    /// A script must have run for that input.
    double fGetOutput(size_t channel, double input) const;

    static constexpr size_t kColors = 3, kAlpha = 3, kChannels = 4;
    static constexpr std::string_view kInputName = "in";
    static constexpr std::string_view kOutputNames[kChannels] = {"red", "green", "blue", "alpha"};

    std::vector<CGxAnimation> mCurves; ///< none, or one for each channel
    std::unique_ptr<Tinctora::CGx3DLUT> mLUT;
    std::unique_ptr<CGxScriptParser> mScript;
};
