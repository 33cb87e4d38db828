#pragma once

#include "CameraRaw/ArriRawSourceSettings.h"

#include <cstdint>
#include <string_view>

namespace zelui::ui {
class UI_DrawSupplier;
}
namespace zelworkspace::workspace {
class TopLevelWindow;
}

/** Dialogs in which the user chooses how a raw clip is developed. True when he accepted; only then the settings count.
 *  Another identifier than the dialog's own, or a layout that lacks a control, throws zelcore::utility::Error. */
namespace ArriRawMXF::SettingsDialog {

constexpr std::u16string_view kArriRawMXFSetupDialogID = u"com.halvorn.zarquin.arriraw.sourcesettings.modaldialog";
/// `fileSettings`: what the camera recorded, for the button that goes back to it. False at once without a decoder.
bool HandleArriRawMXFSetupDialog(std::u16string_view inDialogID, zelui::ui::UI_DrawSupplier* drawSupplier,
                                 zelworkspace::workspace::TopLevelWindow* parent,
                                 Zarquin::ArriRawSourceSettings& settings,
                                 const Zarquin::ArriRawSourceSettings& fileSettings);

} // namespace ArriRawMXF::SettingsDialog

namespace SonyRawMXF::SettingsDialog {

constexpr std::u16string_view kSonyRawMXFSetupDialogID = u"com.halvorn.zarquin.sonyraw.sourcesettings.modaldialog";
/// `colorSpace`: the gamma mode that RDControlColor takes.
bool HandleSonyRawMXFSetupDialog(std::u16string_view inDialogID, zelui::ui::UI_DrawSupplier* drawSupplier,
                                 zelworkspace::workspace::TopLevelWindow* parent, uint32_t& colorSpace);

} // namespace SonyRawMXF::SettingsDialog
