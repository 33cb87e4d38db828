/*
 * Keeps style values, fonts and user settings in one shared object. The first poGetInstance builds
 * it and takes the fonts from the open resource file, so that file has to be opened before.
 * Listeners register by plain pointer and are called through OnStyleChanged, which the changing
 * methods reach once their new state is in place. Colour wheel bitmaps are cached by area and
 * variant until the orientation changes.
 */
#include "text/GxStyleManager.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "services/GxGlobalSettings.h"
#include "text/GxResourceFile.h"

#include <algorithm>

struct CGxStyleManager::SCWBitmaps {
    CGxRect rcArea;
    uint8_t nVariant = 0;
    CGxSimpleFrameBuffer oBitmap;
    CGxSimpleFrameBuffer oOverlay;
};

namespace {

constexpr std::array<uint32_t, 49> kStyleValues = {
    0xFF262626, 0xFF262626, 0xFFFFFFFF, 0xFF1A1A1A, 0xFF191919, 0xFF373737, 0xFF646464, 0xFF646464, 0xFFFFFFFF,
    0xFF808080, 0xFFC8C8C8, 0xFF1E1E1E, 0xFF323232, 0xFFFFFFFF, 0xFF000000, 0xFF808080, 0xDCCCCCCC, 0xFF000000,
    2000,       5000,       0xFF009AD2, 0xCFE090A6, 0xCFCC9A72, 0xCF98D629, 0xCFE384E3, 0xCFDEBF2F, 0xCF58B851,
    0xCFA46FF7, 0xCF3BA6ED, 0xFFAEAEAE, 0xC88299AD, 0xFF576672, 0xFF1F1F1F, 0xFF141414, 0xFFA5A5A5, 0xFFCCCCCC,
    0xFF4D4D4D, 0xFFFFBB33, 0xFFB37700, 0xFF805500, 0xFFCCCCCC, 0xFF000000, 0xFF424242, 0xFF262626, 0xFF2E2E2E,
    0xFF262626, 0xFF1A1A1A, 0xFF000000, 0xA0B37700};

constexpr const char* kChannels[] = {"Red", "Green", "Blue"};

} // namespace

CGxStyleManager* CGxStyleManager::poGetInstance() {
    static CGxStyleManager manager;
    return &manager;
}

CGxStyleManager::CGxStyleManager() : anStyleValues(kStyleValues) {
    if (CGxResourceFile* const pack = CGxResourceFile::poGetInstance()) {
        poFontRegular = pack->poGetFont(CGxResourceFile::kDefaultFont);
        poFontBold = pack->poGetFont("DejaVuSans-Bold");
        poFontOblique = pack->poGetFont("DejaVuSans-Oblique");
    }

    const CGxStorage& settings = *Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings();
    bRedPointsUp = settings.bGetBool("Application.ColorWheel.RedPointsUp", true);
    dTrackballSpeedRatio = settings.dGetDouble("UserInteraction.VTrackball.SpeedRatio", 0.01);
    dTrackballSpeedRatioShift = settings.dGetDouble("UserInteraction.VTrackball.SpeedRatioShift", 0.1);
    const CGxString lights = "ColorTransforms.PrinterLights.";
    dMaxCodeValue = settings.dGetDouble(lights + "MaxCodeValue", 1023);
    for (size_t i = 0; i < std::size(kChannels); ++i) {
        adPointsPerFStop[i] = settings.dGetDouble(lights + "PointsPerFStop." + kChannels[i], 8);
        adPointsNeutral[i] = settings.dGetDouble(lights + "PointsNeutral." + kChannels[i], 25);
        adCodeValuesPerFStop[i] = settings.dGetDouble(lights + "CodeValuesPerFStop." + kChannels[i], 90);
    }
}

CGxStyleManager::~CGxStyleManager() = default;

// The list does not own its listeners, so each must be removed before it is destroyed. One that is
// added twice is called twice and takes two removals.
void CGxStyleManager::AddStyleAwareObject(IGxStyleAwareObject* listener) { mListeners.push_back(listener); }

void CGxStyleManager::RemoveStyleAwareObject(IGxStyleAwareObject* listener) {
    const auto found = std::find(mListeners.begin(), mListeners.end(), listener);
    if (found != mListeners.end()) mListeners.erase(found);
}

void CGxStyleManager::OnStyleChanged(uint32_t code) {
    // Works on a copy, as a listener may add or remove others during its call. The count skips
    // those removed meanwhile, and those added wait for the next change.
    for (IGxStyleAwareObject* const listener : std::vector(mListeners))
        if (std::count(mListeners.begin(), mListeners.end(), listener)) listener->OnStyleChanged(code);
}

void CGxStyleManager::SetColorWheelRedPointsUp(bool up) {
    if (up == bRedPointsUp) return;
    bRedPointsUp = up;
    // Frees the bitmaps before the listeners run, so that they get new ones when they ask.
    // Pointers from bGetColorWheelBitmaps are invalid from here on.
    mColorWheelBitmaps.clear();
    OnStyleChanged(kColorWheelOrientationChanged);
}

void CGxStyleManager::RefreshLUTList() {
    Tinctora::CGxGlobalSettings::poGetInstance()->ClearLUTIndex();
    OnStyleChanged(kLUTListRefreshed);
}

// With bNew set, the pair was just made and painting it is left to the caller. On false, bitmap
// and overlay are left as they were.
bool CGxStyleManager::bGetColorWheelBitmaps(const CGxRect& area, uint8_t variant, CGxSimpleFrameBuffer*& bitmap,
                                            CGxSimpleFrameBuffer*& overlay, bool& bNew) {
    const auto found = std::find_if(mColorWheelBitmaps.begin(), mColorWheelBitmaps.end(), [&](const auto& pair) {
        return pair->rcArea == area && pair->nVariant == variant;
    });
    SCWBitmaps* pair = found != mColorWheelBitmaps.end() ? found->get() : nullptr;
    bNew = !pair;
    if (bNew) {
        if (area.bIsEmpty()) return false;
        auto made = std::make_unique<SCWBitmaps>();
        made->rcArea = area;
        made->nVariant = variant;
        for (CGxSimpleFrameBuffer* const canvas : {&made->oBitmap, &made->oOverlay})
            if (!canvas->bAllocate(area.nGetWidth(), area.nGetHeight(), 4, false)) return false;
        // Stored only after both canvases are allocated, so a failed pair is not found later. The
        // vector holds pointers, so its growth does not move pairs handed out earlier.
        pair = mColorWheelBitmaps.emplace_back(std::move(made)).get();
    }
    bitmap = &pair->oBitmap;
    overlay = &pair->oOverlay;
    return true;
}

double CGxStyleManager::dGetPrinterLightPoints(uint32_t channel, bool bWholeRange) const {
    // A channel past the last one counts as blue. With the default settings the whole range is 8 *
    // 1023 / 90, about 90.9 points.
    const size_t i = std::min<size_t>(channel, std::size(kChannels) - 1);
    return bWholeRange ? adPointsPerFStop[i] * dMaxCodeValue / adCodeValuesPerFStop[i] : adPointsPerFStop[i];
}
