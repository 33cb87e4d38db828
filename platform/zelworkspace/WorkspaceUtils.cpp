/*
 * Answers the search for a main window with null.
 */
#include "zelworkspace/WorkspaceUtils.h"

namespace zelworkspace::workspace {

TopLevelWindow* WorkspaceUtils::FindMainTopLevelWindow() { return nullptr; }

} // namespace zelworkspace::workspace
