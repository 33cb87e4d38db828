#pragma once

#include "zelui/UI_DialogView.h"

#include <iosfwd>

namespace zelvynefactory {

/** Builds the dialog that a layout describes; `resources/dialogs/README.md` tells the grammar of both dialects.
 *  Throws std::exception for a text that is no layout. */
std::unique_ptr<zelui::ui::UI_DialogView> ReadLayout(std::istream& script);

} // namespace zelvynefactory
