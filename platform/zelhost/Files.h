#pragma once

#include "Clip.h"

#include <string>

/// Prints the paths of all files that belong to the clip.
void PrintFiles(const Clip& clip);

/// Copies the clip whole into an existing folder, with a progress line.
void CopyClip(const Clip& clip, const std::string& folder);

/// Prints the caption packets of the clip: position, format and bytes.
void PrintCaptions(const Clip& clip);
