#pragma once

#include <cstdint>
#include <memory>
#include <vector>

/** The transfer curves of cameras and film, by the number that a calibration stores as "InputCurve". For any thread. */
class CGxColorCurveManager {
public:
    class IColorCurve {
    public:
        virtual ~IColorCurve() = default;

        /// Localised; the dictionary owns it.
        virtual const char* pcGetDisplayName() const = 0;
        /// R, G and B in place, in single precision.
        virtual void ToLinear(float* rgb) const = 0;
        /// The two LogC curves leave the values as they are.
        virtual void FromLinear(float* rgb) const = 0;
        /// Statements of an ARB fragment program that convert r0 and may use r1 to r3. They scale alpha too.
        virtual const char* pcGetToLinearProgram() const = 0;
        /// Empty for all but the JPEG curve.
        virtual const char* pcGetFromLinearProgram() const = 0;
    };

    static const CGxColorCurveManager* poGetInstance();
    virtual ~CGxColorCurveManager() = default;

    uint32_t nGetCount() const { return uint32_t(mCurves.size()); }
    /// Linear, Arriscan, LogC V2, LogC V3, S-Log A, Cineon, REDlog, Panalog, JPEG; the last also for any higher index.
    const IColorCurve* poGetCurve(uint32_t index) const;

private:
    class CLinearCurve;
    class CArriscanCurve;
    class CLogCV2Curve;
    class CLogCV3Curve;
    class CSLogACurve;
    class CCineonCurve;
    class CREDlogCurve;
    class CPanalogCurve;
    class CJPEGGammaCurve;

    CGxColorCurveManager();

    std::vector<std::unique_ptr<IColorCurve>> mCurves;
};
