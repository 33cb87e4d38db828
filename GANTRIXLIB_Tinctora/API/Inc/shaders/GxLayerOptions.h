#pragma once

/** Which parts of a kernel have something to do, by the values that a layer's script has left. A value "differs" when
 *  it does so by more than 1e-9. */

#include <array>
#include <cstdint>
#include <string_view>

class CGxScriptParser;

namespace Tinctora {

class CGxMetaDataStorage;

/// A variable that is not there has the neutral value.
bool bGxValueDiffers(const CGxScriptParser& parser, std::string_view name, double neutral);
bool bGxVectorDiffers3(const CGxScriptParser& parser, std::string_view name, double neutral);
bool bGxVectorDiffersFrom3(const CGxScriptParser& parser, std::string_view name, double x, double y, double z);
bool bGxVectorDiffersFrom4(const CGxScriptParser& parser, std::string_view name, double x, double y, double z,
                           double w);
/// Whether x, y and z are not all the same.
bool bGxVectorIsTinted(const CGxScriptParser& parser, std::string_view name);
/// Whether the vectors `prefix` + "Low", "Mid" and "High" are not all the same. One that is not there is 0.
bool bGxLowMidHighVaries(const CGxScriptParser& parser, std::string_view prefix);

/// The switches of a kernel, in the order in which it knows them.
struct SGxKernelOptions {
    std::array<uint8_t, 10> abSet{};

    const uint8_t* pGetBytes() const { return abSet.data(); }
    /// Bit i is switch i.
    uint32_t nGetBits() const;
};

/// Three zones; their three gammas. One zone; its gamma; its last saturation. The three zones' last saturations.
SGxKernelOptions GxGetPrimaryOptions(const CGxScriptParser& parser);
/// Gamma, first saturation, last saturation.
SGxKernelOptions GxGetSimplePrimaryOptions(const CGxScriptParser& parser);
/// Three zones.
SGxKernelOptions GxGetColorMatchOptions(const CGxScriptParser& parser);
/// HDR, white balance, exposure, tone, more saturation, less, specular, blacks and whites. Before the kernel of
/// version 3, blacks and whites are a part of the tone.
SGxKernelOptions GxGetBasicCorrectionOptions(const CGxScriptParser& parser, std::string_view kernelName);
/// Split toning, fade, more vibrance, less, more saturation, less.
SGxKernelOptions GxGetLookOptions(const CGxScriptParser& parser);
/// HDR, the luma curve, any colour's curve.
SGxKernelOptions GxGetToneCurveOptions(const CGxScriptParser& parser, const CGxMetaDataStorage& values);
/// HDR.
SGxKernelOptions GxGetWheelsOptions(const CGxScriptParser& parser);

/// The steps of a secondary correction: make a key, blur it, grade and sharpen through it, show it.
struct SGxSecondarySteps {
    enum EShowKey : int32_t { kHidden = 0, kOnGray = 1, kOnBlack = 2, kAsMatte = 3 };
    static constexpr double kGray = 0.456;

    explicit SGxSecondarySteps(const CGxScriptParser& parser);
    /// The parameters with which "SolidFill" paints that opaque grey.
    static CGxScriptParser GetFill(double gray);

    SGxKernelOptions keyOptions;   ///< denoise, HDR
    double fBlurSigma = 0;         ///< in pixels, finite; 0 for no blur
    SGxKernelOptions gradeOptions; ///< wheels, HDR, white balance, contrast, more saturation, less
    bool bSharpness = false;
    bool bGrade = false; ///< these two are off from kAsMatte on
    bool bSharpen = false;
    int32_t nShowKey = kHidden; ///< any other number is kOnBlack
};

} // namespace Tinctora
