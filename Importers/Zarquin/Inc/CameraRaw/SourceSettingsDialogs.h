#pragma once

#include "CameraRaw/ArriRawSourceSettings.h"

#include <cstdint>

namespace zelui::ui {
class UI_DrawSupplier;
}
namespace zelworkspace::workspace {
class TopLevelWindow;
}

/** Dialogs in which the user chooses how a raw clip is developed. True when he accepted; only then the settings count.
 *  Without a decoder for the format the answer is false at once, as when he cancels. */
namespace ArriRawMXF::SettingsDialog {

constexpr int kArriRawMXFSetupDialogID = 1;
/// `fileSettings`: what the camera recorded, for the button that goes back to it.
bool HandleArriRawMXFSetupDialog(int dialogID, zelworkspace::workspace::TopLevelWindow* parent,
                                 zelui::ui::UI_DrawSupplier* drawSupplier, Zarquin::ArriRawSourceSettings& settings,
                                 const Zarquin::ArriRawSourceSettings& fileSettings);

} // namespace ArriRawMXF::SettingsDialog

namespace SonyRawMXF::SettingsDialog {

constexpr int kSonyRawMXFSetupDialogID = 2;
/// `colorSpace`: the gamma mode that RDControlColor takes.
bool HandleSonyRawMXFSetupDialog(int dialogID, zelworkspace::workspace::TopLevelWindow* parent,
                                 zelui::ui::UI_DrawSupplier* drawSupplier, uint32_t& colorSpace);

} // namespace SonyRawMXF::SettingsDialog
