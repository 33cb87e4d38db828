#pragma once

#include <array>
#include <cstdint>

/** How the pictures of one Sony RAW file are developed: the sensor's levels, the gain and white balance that the camera
 *  recorded, and the curve and gamut that were chosen. Guard it like the file that it belongs to, or take a copy.
 *
 *  A sensor code v becomes the light gain x (v - black) / (white - black). The matrix mixes that, and the table has
 *  the result for the light from `mLevelMin` to `mLevelMax`. */
class RDControlColor {
public:
    enum GammaMode : uint32_t { kRec709, kSLog2, kSLog3, kSLog3Cine, kGammaModes };
    /// Row by row; row r makes channel r of R, G, B.
    using Matrix = std::array<float, 9>;
    static constexpr uint32_t kLastCode = 65535;

    /// Rec. 709 from S-Gamut3, with the levels that the tables are made for.
    RDControlColor();

    void SetBlackLevel(uint32_t level);
    void SetWhiteLevel(uint32_t level);
    /// The gain is value / base.
    void SetGainValue(uint16_t value) { mGainValue = value; }
    void SetGainBase(uint16_t base) { mGainBase = base; }
    uint16_t GetGainValue() const { return mGainValue; }
    uint16_t GetGainBase() const { return mGainBase; }
    /// In kelvin. A tint of 0 or 255 is neutral.
    void SetWhiteBalance(uint32_t colorTemperature, uint32_t tint);
    /** Chooses table and matrix. For Rec. 709, gamut mode 1 takes the matrix that follows from the primaries, any other
     *  the maker's for the white balance. False, with both as they were, for an unknown gamma mode. */
    bool SetGammaAndGamut(uint32_t gammaMode, uint32_t gamutMode);
    uint32_t GetGammaMode() const { return mGammaMode; }

    /// Makes `mLevelMin` and `mLevelMax` follow the levels.
    RDControlColor& UpdateLevelScale();
    /// False for levels or a gain that no picture can be made with. They come from the file.
    bool CanDevelop() const { return mWhiteLevel > mBlackLevel && mGainBase != 0; }

    // For reading: the operations above change them.
    uint32_t mBlackLevel = 512;
    uint32_t mWhiteLevel = 5472;
    uint8_t mMatrixEnabled = 0;
    Matrix mMatrix{};
    const float* mLut = nullptr;         ///< an entry for each code; lives as long as the program
    std::array<uint64_t, 2> mReserved{}; ///< travel to the host with the table
    float mLevelMin = 0, mLevelMax = 0;  ///< the light of the first and the last code, without gain
    uint32_t mColorTemperature = 3200;
    uint32_t mTint = 255;

private:
    void SelectMatrix();

    uint32_t mGammaMode = kRec709;
    uint32_t mGamutMode = 1;
    uint16_t mGainValue = 800;
    uint16_t mGainBase = 800;
    bool mWhiteLevelChanged = true;
    bool mBlackLevelChanged = true;
};
