/*
 * Runs the source settings dialog for ARRIRAW MXF clips, where exposure index, white balance, tint
 * and color space are edited. HandleArriRawMXFSetupDialog builds the dialog on two records of the
 * caller: the working settings and the clip's defaults. Initialize finds the controls, pairs each
 * slider with a number field and shows the working settings. After that, user changes go straight
 * into the working record, through TakeFromSlider or OnColorSpaceChanged. The defaults are only
 * read, for the exposure range and for the reset.
 */
#include "CameraRaw/ArriRawColorSpaces.h"
#include "CameraRaw/SourceSettingsDialogFrame.h"
#include "CameraRaw/SourceSettingsDialogs.h"
#include "Codecs/FourCharacterCodes.h"
#include "Module/UsageReporting.h"
#include "Pakrill/CodecFactory.h"

namespace ArriRawMXF::SettingsDialog {

using namespace zelui::controls;
using namespace Zarquin;
using zelui::ui::UI_DrawSupplier;
using zelworkspace::workspace::TopLevelWindow;

namespace {

// White balance limits are in kelvin. Tint runs symmetrically, from -16 to 16.
constexpr float kWarmestKelvin = 2000, kColdestKelvin = 11000, kLargestTint = 16;
constexpr int kKelvinStep = 100, kExposureSliderStep = 100;
// Position of the log entry in the color space popup.
constexpr size_t kLogItem = 0;

class ArriRawMXFSetupDialog final : public SourceSettingsDialogFrame {
public:
    ArriRawMXFSetupDialog(UI_DrawSupplier* supplier, TopLevelWindow* parent, ArriRawSourceSettings& working,
                          const ArriRawSourceSettings& defaults)
        : SourceSettingsDialogFrame(supplier, parent), mWorkingSettings(working), mClipDefaults(defaults) {}

private:
    /// One value, shown twice.
    struct SliderNumberEdit {
        Ref<UI_Slider> slider;
        Ref<UI_HotTextNumber> number;
    };

    void Initialize() override;
    void InitSliderNumberEdit(const char* sliderID, const char* numberID, float minimum, float maximum,
                              SliderNumberEdit& out);
    void ShowSettings();
    /// Into the record, which keeps the other values as they are.
    void TakeFromSlider(const SliderNumberEdit& edit);
    void ShowColorSpace() { mColorSpacePopup->SetValue(ArriRawColorSpaceIndex(mWorkingSettings.mColorSpace)); }

    void OnSliderChanged(const SliderNumberEdit& edit);
    void OnNumberChanged(const SliderNumberEdit& edit);
    void OnColorSpaceChanged();
    void OnReloadFromFile();
    void Accept() override;

    // Both records belong to the caller and are held by reference, so they must outlive the
    // dialog.
    ArriRawSourceSettings& mWorkingSettings;
    const ArriRawSourceSettings& mClipDefaults;
    Ref<UI_Popup> mColorSpacePopup;
    SliderNumberEdit mExposure, mWhiteBalance, mTint;
};

void ArriRawMXFSetupDialog::Initialize() {
    SourceSettingsDialogFrame::Initialize();
    Find<UI_Button>("reset", "mResetButton != 0")->NotifyWhenChanged([this] { OnReloadFromFile(); });

    mColorSpacePopup = Find<UI_Popup>("ColorSpace", "mColorSpacePopup != 0");
    // Clips marked as Rec. 709 only must not be switched to log, so that entry is disabled.
    if (mWorkingSettings.mRec709Only == 1) mColorSpacePopup->EnableItem(kLogItem, false);
    ShowColorSpace();
    mColorSpacePopup->NotifyWhenChanged([this] { OnColorSpaceChanged(); });

    InitSliderNumberEdit("whiteBalanceSlider", "whiteBalanceHotTextNumber", kWarmestKelvin, kColdestKelvin,
                         mWhiteBalance);
    mWhiteBalance.slider->SetIncrement(kKelvinStep);
    mWhiteBalance.number->SetDecimalPlaces(0);
    mWhiteBalance.number->SetIncrement(kKelvinStep);

    // The exposure range comes from the clip, unlike the fixed ranges of white balance and tint.
    InitSliderNumberEdit("exposureSlider", "exposureHotTextNumber", static_cast<float>(mClipDefaults.mExposureIndexMin),
                         static_cast<float>(mClipDefaults.mExposureIndexMax), mExposure);
    mExposure.slider->SetIncrement(kExposureSliderStep);
    mExposure.number->SetDecimalPlaces(0);
    mExposure.number->SetIncrement(1);

    InitSliderNumberEdit("tintSlider", "tintHotTextNumber", -kLargestTint, kLargestTint, mTint);
    // Comes last because it uses all three pairs, whose controls are found by the calls above.
    ShowSettings();
}

void ArriRawMXFSetupDialog::InitSliderNumberEdit(const char* sliderID, const char* numberID, float minimum,
                                                 float maximum, SliderNumberEdit& out) {
    out = {Find<UI_Slider>(sliderID, "outSlider != 0"), Find<UI_HotTextNumber>(numberID, "outHotTextNumber != 0")};
    out.slider->SetRange(minimum, maximum);
    out.slider->SetFullWidthTrack(true);
    out.number->SetRange(minimum, maximum);
    // The handlers keep a reference to the pair, not a copy, so out must be a member of the
    // dialog: a local would be gone when a handler runs, and TakeFromSlider recognizes the pairs
    // by their address.
    out.slider->NotifyWhenInteractivelyChanged([this, &out] { OnSliderChanged(out); });
    out.number->NotifyWhenInteractivelyChanged([this, &out] { OnNumberChanged(out); });
}

// The numbers are filled from the sliders and not from the record, so both controls of a pair show
// the value that the slider reports.
void ArriRawMXFSetupDialog::ShowSettings() {
    mTint.slider->SetValue(mWorkingSettings.mTint);
    mWhiteBalance.slider->SetValue(mWorkingSettings.mWhiteBalance);
    mExposure.slider->SetValue(mWorkingSettings.mExposureIndex);
    for (const SliderNumberEdit* edit : {&mTint, &mWhiteBalance, &mExposure})
        edit->number->SetValue(edit->slider->GetValue());
}

// The address of edit tells which value is meant, so callers have to pass the member itself.
void ArriRawMXFSetupDialog::TakeFromSlider(const SliderNumberEdit& edit) {
    const double value = edit.slider->GetValue();
    if (&edit == &mTint) mWorkingSettings.mTint = value;
    // The fraction is cut off, not rounded: 800.9 is stored as 800.
    if (&edit == &mExposure) mWorkingSettings.mExposureIndex = static_cast<int32_t>(value);
    // White balance is rounded to the nearest 100 K by integer division: 5649 gives 5699 / 100 *
    // 100 = 5600, and 5650 gives 5700.
    if (&edit != &mWhiteBalance) return;
    // The camera's own value need not be a multiple, and stays until the slider is moved.
    if (value != mWorkingSettings.mWhiteBalance)
        mWorkingSettings.mWhiteBalance = (static_cast<int>(value) + kKelvinStep / 2) / kKelvinStep * kKelvinStep;
    // Replaces the slider's raw value in the number field with the stored one. The slider itself
    // is not moved.
    edit.number->SetValue(mWorkingSettings.mWhiteBalance);
}

void ArriRawMXFSetupDialog::OnSliderChanged(const SliderNumberEdit& edit) {
    edit.number->SetValue(edit.slider->GetValue());
    TakeFromSlider(edit);
}

// The typed number goes through the slider first, as TakeFromSlider reads only the slider.
void ArriRawMXFSetupDialog::OnNumberChanged(const SliderNumberEdit& edit) {
    edit.slider->SetValue(edit.number->GetValue());
    TakeFromSlider(edit);
}

void ArriRawMXFSetupDialog::OnColorSpaceChanged() {
    mWorkingSettings.mColorSpace = ArriRawColorSpaceFromPopupValue(mColorSpacePopup->GetValue());
}

void ArriRawMXFSetupDialog::OnReloadFromFile() {
    // Copies the whole record, so every working value is replaced, including those without a
    // control. The controls are refreshed afterwards from the copy.
    mWorkingSettings = mClipDefaults;
    ShowSettings();
    ShowColorSpace();
    LogArriRawSourceSettingsEvent(mWorkingSettings, SourceSettingsEvent::reloaded, true);
}

void ArriRawMXFSetupDialog::Accept() {
    // Reads the popup once more, so the record agrees with what is shown before the event is
    // logged.
    OnColorSpaceChanged();
    LogArriRawSourceSettingsEvent(mWorkingSettings, SourceSettingsEvent::changed, true);
}

} // namespace

// Returns false without showing anything when the ARRIRAW decompressor is not available, and
// otherwise the result of Run. The dialog ID is checked only after that.
bool HandleArriRawMXFSetupDialog(std::u16string_view inDialogID, UI_DrawSupplier* drawSupplier, TopLevelWindow* parent,
                                 ArriRawSourceSettings& settings, const ArriRawSourceSettings& fileSettings) {
    constexpr uint32_t kArriVendor = 5;
    if (!Pakrill::CodecFactory::IsDecompressorAvailable("arri"_codec, kArriVendor)) return false;
    zelcore::utility::RequireInput(inDialogID == kArriRawMXFSetupDialogID, "inDialogID == kArriRawMXFSetupDialogID");
    // The layout follows the color space of the clip, not the one being edited, so it stays the
    // same for a clip whatever the user has chosen before.
    return ArriRawMXFSetupDialog(drawSupplier, parent, settings, fileSettings)
        .Run(fileSettings.mColorSpace == ArriRaw::kLogC4ColorSpace ? "ArriRawLogC4MXFSetup" : "ArriRawMXFSetup");
}

} // namespace ArriRawMXF::SettingsDialog
