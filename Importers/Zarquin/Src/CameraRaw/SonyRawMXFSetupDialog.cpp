/*
 * Runs the dialog in which the user picks a colour space. The frame class loads the layout and
 * handles the buttons, while this class ties one popup to the caller's value through a reference,
 * which must outlive the dialog. The result tells whether the user accepted.
 */
#include "CameraRaw/SourceSettingsDialogFrame.h"
#include "CameraRaw/SourceSettingsDialogs.h"
#include "Module/UsageReporting.h"

namespace SonyRawMXF::SettingsDialog {

using zelui::controls::UI_Popup;
using zelui::ui::UI_DrawSupplier;
using zelworkspace::workspace::TopLevelWindow;

namespace {

class SonyRawMXFSetupDialog final : public Zarquin::SourceSettingsDialogFrame {
public:
    SonyRawMXFSetupDialog(UI_DrawSupplier* supplier, TopLevelWindow* parent, uint32_t& choice)
        : SourceSettingsDialogFrame(supplier, parent), mColorSpaceChoice(choice) {}

private:
    void Initialize() override {
        SourceSettingsDialogFrame::Initialize();
        mColorSpacePopup = Find<UI_Popup>("ColorSpace", "mColorSpacePopup != 0");
        // Set before the handler is attached, so that filling in the start value does not count as
        // a change.
        mColorSpacePopup->SetValue(mColorSpaceChoice);
        mColorSpacePopup->NotifyWhenChanged([this] { OnColorSpaceChanged(); });
    }

    void OnColorSpaceChanged() { mColorSpaceChoice = static_cast<uint32_t>(mColorSpacePopup->GetValue()); }

    void Accept() override {
        // Reads the popup once more, so that the logged value is the one shown on OK.
        OnColorSpaceChanged();
        Zarquin::LogSonyRawSourceSettingsEvent(mColorSpaceChoice);
    }

    Ref<UI_Popup> mColorSpacePopup;
    uint32_t& mColorSpaceChoice;
};

} // namespace

bool HandleSonyRawMXFSetupDialog(std::u16string_view inDialogID, UI_DrawSupplier* drawSupplier, TopLevelWindow* parent,
                                 uint32_t& colorSpace) {
    zelcore::utility::RequireInput(inDialogID == kSonyRawMXFSetupDialogID, "inDialogID == kSonyRawMXFSetupDialogID");
    return SonyRawMXFSetupDialog(drawSupplier, parent, colorSpace).Run("SonyRawMXFSetup");
}

} // namespace SonyRawMXF::SettingsDialog
