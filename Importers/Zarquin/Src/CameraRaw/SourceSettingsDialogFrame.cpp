/*
 * Carries what the source settings dialogs share: loading the layout, wiring OK and Cancel, and
 * keeping the outcome in mCancelled. Run returns that outcome once the script has been parsed, or
 * false if there is no layout. Derived classes extend Initialize and do their own work in Accept.
 */
#include "CameraRaw/SourceSettingsDialogFrame.h"

#include <sstream>

namespace Zarquin {

using zelui::controls::UI_Button;
using zelui::ui::UI_DialogView;

bool SourceSettingsDialogFrame::Run(std::string_view layoutName) {
    std::stringstream script;
    if (!GetScriptStream(layoutName, script)) return false;
    ParseVyneScript(script);
    return !mCancelled;
}

void SourceSettingsDialogFrame::Initialize() {
    zelcore::utility::RequireInput(GetView() != nullptr, "dialog != 0");
    Find<UI_Button>("cancelButton", "mCancelButton != 0")->NotifyWhenChanged([this] { OnCancel(); });
    Find<UI_Button>("okButton", "mOkButton != 0")->NotifyWhenChanged([this] { OnOK(); });
}

void SourceSettingsDialogFrame::InstallResponseHandler() {
    GetView()->SetResponseCallback([this](const int& response) { return OnResponse(response); });
}

const void* SourceSettingsDialogFrame::GetResourceModule() const {
    // The address of a static lies in the module this code is built into, which is what identifies
    // it.
    static const char inThisModule = 0;
    return &inThisModule;
}

void SourceSettingsDialogFrame::OnOK() {
    mCancelled = false;
    // Accept runs before the view closes, as it may still read the controls.
    Accept();
    GetView()->Close();
}

void SourceSettingsDialogFrame::OnCancel() {
    mCancelled = true;
    GetView()->Close();
}

bool SourceSettingsDialogFrame::OnResponse(const int& response) {
    const bool accepts = response == UI_DialogView::kAcceptResponse;
    // Other responses leave the outcome as it was.
    if (accepts || response == UI_DialogView::kCancelResponse) mCancelled = !accepts;
    return accepts;
}

} // namespace Zarquin
