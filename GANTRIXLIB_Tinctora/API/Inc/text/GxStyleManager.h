#pragma once

#include "services/GxRect.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class CGxFont;
class CGxSimpleFrameBuffer;

class IGxStyleAwareObject {
public:
    enum ECode : uint32_t { kColorWheelOrientationChanged = 258, kLUTListRefreshed = 260 };

    virtual void OnStyleChanged(uint32_t code) = 0;

protected:
    ~IGxStyleAwareObject() = default;
};

/** The fonts, colours and settings of the user interface, as they were when it was first used, and the bitmaps of its
 *  colour wheels. Any thread may get the instance; one at a time calls the rest. */
class CGxStyleManager final : private IGxStyleAwareObject {
public:
    static CGxStyleManager* poGetInstance();

    /// Listeners are not owned. One that was added twice is told twice, and must be removed twice.
    void AddStyleAwareObject(IGxStyleAwareObject* listener);
    void RemoveStyleAwareObject(IGxStyleAwareObject* listener);
    /// Tells the listeners, in the order in which they came. They may add and remove listeners meanwhile.
    void OnStyleChanged(uint32_t code) override;

    /// A change deletes all colour-wheel bitmaps and tells the listeners.
    void SetColorWheelRedPointsUp(bool up);
    /// Has the LUT folders scanned again at the next look-up, and tells the listeners.
    void RefreshLUTList();

    /// The two bitmaps, of four bytes a pixel, that are kept for this area and variant. With `bNew` they have just been
    /// made, and the caller draws them. False when they cannot be had.
    bool bGetColorWheelBitmaps(const CGxRect& area, uint8_t variant, CGxSimpleFrameBuffer*& bitmap,
                               CGxSimpleFrameBuffer*& overlay, bool& bNew);
    /// The points of one f-stop, or of the whole range of code values. 0 is red, 1 green, anything else blue.
    double dGetPrinterLightPoints(uint32_t channel, bool bWholeRange) const;

    /// Colours as 0xAARRGGBB, unlike every other colour of the engine. Numbers 18 and 19 are plain integers.
    std::array<uint32_t, 49> anStyleValues;
    /// The resource pack's. Null for ever when none was open at the first use.
    CGxFont* poFontRegular = nullptr;
    CGxFont* poFontBold = nullptr;
    CGxFont* poFontOblique = nullptr;

    bool bRedPointsUp;
    /// Printer lights, for red, green and blue.
    std::array<double, 3> adPointsPerFStop;
    std::array<double, 3> adPointsNeutral;
    std::array<double, 3> adCodeValuesPerFStop;
    double dMaxCodeValue;
    double dTrackballSpeedRatio;
    double dTrackballSpeedRatioShift;

private:
    struct SCWBitmaps;

    CGxStyleManager();
    ~CGxStyleManager();

    std::vector<IGxStyleAwareObject*> mListeners;
    std::vector<std::unique_ptr<SCWBitmaps>> mColorWheelBitmaps;
};
