#pragma once

#include "Clip.h"

#include <optional>
#include <string>
#include <vector>

/// What the user does to one control of the source-settings dialog.
struct SettingsAction {
    std::string identifier;
    std::optional<std::string> value; ///< a number, or the text or number of an item; none: the button is pressed
};

/// Does them in order, then presses OK unless one has closed the dialog. The clip's requests then carry the result.
void ChangeSettings(const Clip& clip, const std::vector<SettingsAction>& actions);
/// The controls as the dialog opens now, one a line.
void PrintSettings(const Clip& clip);
