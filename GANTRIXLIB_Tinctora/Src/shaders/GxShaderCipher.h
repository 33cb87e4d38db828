#pragma once

#include "foundation/GxString.h"

#include <optional>

/// The default of the setting "ColorTransforms.ShaderKeySeed".
constexpr uint32_t kGxDefaultShaderKeySeed = 0x47585450;

/// The text, up to its first zero byte, of an enciphered template, program or script. Nothing for a part of a block.
std::optional<CGxString> GxDecipherShaderText(std::string_view body);
