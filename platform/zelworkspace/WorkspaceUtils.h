#pragma once

namespace zelworkspace::workspace {

class TopLevelWindow;

class WorkspaceUtils {
public:
    /// The application's main window. This host has none: always null.
    static TopLevelWindow* FindMainTopLevelWindow();
};

} // namespace zelworkspace::workspace
