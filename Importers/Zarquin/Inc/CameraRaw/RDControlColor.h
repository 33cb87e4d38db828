#pragma once

#include <cstdint>

/** How the pictures of one Sony RAW file are developed: the sensor's levels, the gain and white balance that the camera
 *  recorded, and the curve and gamut that were chosen. Guard it like the file that it belongs to. */
class RDControlColor {
public:
    void SetBlackLevel(uint32_t level) { mBlackLevel = level; }
    void SetWhiteLevel(uint32_t level) { mWhiteLevel = level; }
    /// The gain is value / base.
    void SetGainValue(uint16_t value) { mGainValue = value; }
    void SetGainBase(uint16_t base) { mGainBase = base; }
    uint16_t GetGainValue() const { return mGainValue; }
    uint16_t GetGainBase() const { return mGainBase; }
    /// In kelvin. A tint of 0 or 255 is neutral.
    void SetWhiteBalance(uint32_t colorTemperature, uint32_t tint) {
        mColorTemperature = colorTemperature;
        mTint = tint;
    }
    /// 0 Rec. 709, 1 S-Log2, 2 S-Log3, 3 S-Log3 with the cine gamut; false for any other mode.
    bool SetGammaAndGamut(uint32_t gammaMode, uint32_t gamutMode) {
        mGammaMode = gammaMode;
        mGamutMode = gamutMode;
        return gammaMode <= 3;
    }
    uint32_t GetGammaMode() const { return mGammaMode; }

    // Sensor code values.
    uint32_t mBlackLevel = 512;
    uint32_t mWhiteLevel = 5472;

    uint32_t mColorTemperature = 3200;
    uint32_t mTint = 255;

private:
    uint32_t mGammaMode = 0;
    uint32_t mGamutMode = 1;
    uint16_t mGainValue = 800;
    uint16_t mGainBase = 800;
};
