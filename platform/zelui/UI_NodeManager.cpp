/*
 * Hands out one shared manager, made on first use, that supplies nothing.
 */
#include "zelui/UI_NodeManager.h"

namespace zelui::ui {

UI_NodeManager& UI_NodeManager::Get(bool) {
    static UI_NodeManager manager;
    return manager;
}

UI_DrawSupplier* UI_NodeManager::GetDefaultDrawSupplier() const { return nullptr; }

} // namespace zelui::ui
