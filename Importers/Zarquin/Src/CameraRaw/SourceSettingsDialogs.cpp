/*
 * Answers both setup dialogs with false and shows nothing. The settings passed by reference stay
 * as they are, so a caller sees the same result as after a cancelled dialog.
 */
#include "CameraRaw/SourceSettingsDialogs.h"

namespace ArriRawMXF::SettingsDialog {

bool HandleArriRawMXFSetupDialog(int, zelworkspace::workspace::TopLevelWindow*, zelui::ui::UI_DrawSupplier*,
                                 Zarquin::ArriRawSourceSettings&, const Zarquin::ArriRawSourceSettings&) {
    return false;
}

} // namespace ArriRawMXF::SettingsDialog

namespace SonyRawMXF::SettingsDialog {

bool HandleSonyRawMXFSetupDialog(int, zelworkspace::workspace::TopLevelWindow*, zelui::ui::UI_DrawSupplier*,
                                 uint32_t&) {
    return false;
}

} // namespace SonyRawMXF::SettingsDialog
