#pragma once

#include "Clip.h"

#include <string>

/// Writes all channels of the clip as a WAV file of 32-bit floats.
void WriteWAV(const Clip& clip, const std::string& path);
