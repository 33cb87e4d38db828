#pragma once

#include "Clip.h"

#include <string>

/// Prints the paths of all files that belong to the clip.
void PrintFiles(const Clip& clip);

/// Throws when something that is to be written has the place of one of these files, by whatever path.
void CheckOutput(const Clip& clip, const std::string& path);

/// Copies the clip whole into an existing folder, with a progress line.
void CopyClip(const Clip& clip, const std::string& folder);

/// Prints the caption packets of the clip: position, format and bytes.
void PrintCaptions(const Clip& clip);
