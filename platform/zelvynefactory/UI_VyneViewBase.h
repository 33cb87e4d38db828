#pragma once

#include "zelui/UI_DialogView.h"

#include <iosfwd>

namespace zelui::ui {
class UI_DrawSupplier;
}
namespace zelworkspace::workspace {
class TopLevelWindow;
}

namespace zelvynefactory {

/// Base of a program's dialog: fetches its layout, builds the view, and runs it.
class UI_VyneViewBase {
public:
    /// Which dialect of a layout is taken. The host prefers the current one, or the older one while the debug key
    /// "zelvynefactory.PreferOlderDialect" is true.
    enum VersionPreference { kAsTheHostPrefers = 0, kCurrentDialect, kOlderDialect };

    /// Supplier and parent may be null: nothing is drawn.
    UI_VyneViewBase(zelui::ui::UI_DrawSupplier*, zelworkspace::workspace::TopLevelWindow*, VersionPreference version)
        : mVersion(version) {}
    virtual ~UI_VyneViewBase() = default;

    /// Called when the view is built, to find the controls and fill them.
    virtual void Initialize() = 0;
    /// Called after that, before the dialog is shown.
    virtual void InstallResponseHandler() = 0;
    /// Builds the view and returns when it is closed. Throws for a script that is no layout, and what the handlers do.
    virtual void ParseVyneScript(std::istream& script);
    /// Null until the view is built.
    virtual zelui::ui::UI_DialogView* GetView() const { return mView.get(); }
    /// Empty when the view has no such control.
    virtual zelui::ui::UI_DialogView::Control GetUINodePtr(std::string_view identifier) const;
    /// Writes the layout of this name; false when the program has none.
    virtual bool GetScriptStream(std::string_view layoutName, std::ostream& script) const;
    /// An address in the program or plug-in beside which the folder `resources` lies.
    virtual const void* GetResourceModule() const = 0;

private:
    const VersionPreference mVersion;
    std::unique_ptr<zelui::ui::UI_DialogView> mView;
};

} // namespace zelvynefactory
