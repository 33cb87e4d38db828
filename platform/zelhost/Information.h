#pragma once

#include "Clip.h"

/// Prints everything that the importer says of the clip, for people or as one JSON object.
void PrintInformation(const Clip& clip, bool json);
