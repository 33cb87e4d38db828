#include "shaders/GxShaderCipher.h"

#include "services/GxGlobalSettings.h"
#include "services/GxSeededCipher.h"

std::optional<CGxString> GxDecipherShaderText(std::string_view body) {
    const uint32_t seed = Tinctora::CGxGlobalSettings::poGetInstance()->poGetUserSettings()->nGetUInt(
        "ColorTransforms.ShaderKeySeed", kGxDefaultShaderKeySeed);
    std::string plain(body.size(), '\0');
    if (!bGxDecipherWithSeed(seed, plain.data(), body)) return std::nullopt;
    return CGxString(plain);
}
