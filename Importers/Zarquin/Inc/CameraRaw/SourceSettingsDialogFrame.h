#pragma once

#include "zelcore/Contracts.h"
#include "zelcore/InterfaceRef.h"
#include "zelvynefactory/UI_VyneViewBase.h"

namespace Zarquin {

/// What the dialogs of both raw formats share: how they are run, find their controls, and end.
class SourceSettingsDialogFrame : public zelvynefactory::UI_VyneViewBase {
public:
    SourceSettingsDialogFrame(zelui::ui::UI_DrawSupplier* supplier, zelworkspace::workspace::TopLevelWindow* parent)
        : UI_VyneViewBase(supplier, parent, kAsTheHostPrefers) {}

    /// True when the user accepted; false also when the layout cannot be had.
    bool Run(std::string_view layoutName);

protected:
    template <class Control>
    using Ref = zelcore::classref::InterfaceRef<Control>;

    /// Binds OK and Cancel. A dialog calls it before it finds its own controls.
    void Initialize() override;
    void InstallResponseHandler() override;
    const void* GetResourceModule() const override;

    /// OK was pressed: hands the data to the caller and sends the usage event.
    virtual void Accept() = 0;

    /// Throws when the layout has no such control, and names `contract`, or has one of another kind.
    template <class Control>
    Ref<Control> Find(std::string_view identifier, const char* contract) const {
        const auto node = GetUINodePtr(identifier);
        zelcore::utility::RequireInput(node != nullptr, contract);
        auto control = std::dynamic_pointer_cast<Control>(node);
        if (!control) throw zelcore::utility::InvalidTypeConversion();
        return control;
    }

private:
    void OnOK();
    void OnCancel();
    bool OnResponse(const int& response);

    bool mCancelled = true;
};

} // namespace Zarquin
