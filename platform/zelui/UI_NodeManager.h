#pragma once

namespace zelui::ui {

class UI_DrawSupplier;

/// Draws the windows of the application. This host has none.
class UI_NodeManager {
public:
    static UI_NodeManager& Get(bool);
    /// Always null.
    UI_DrawSupplier* GetDefaultDrawSupplier() const;
};

} // namespace zelui::ui
