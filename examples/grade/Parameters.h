#pragma once

#include "grading/Grading.h"

#include <string>

// The panel's parameters under names for the command line: "basic.Exposure", in any letter case.

void PrintParameters();
/// `assignment` is NAME=VALUE. Throws for a bad name or value.
void SetParameter(Tinctora::CGrading& document, const std::string& assignment);
/// The file that NAME=VALUE gives to a parameter; empty for one that takes no file.
std::string FindFileOf(const std::string& assignment);
/// The input LUT or the preset: a file, else a name in the engine's LUT folders. Throws when it does not read.
void SetFile(Tinctora::CGrading& document, uint32_t parameter, const std::string& path);

/// A path of the command line as the engine holds it.
CGxString ToEnginePath(const std::string& path);
