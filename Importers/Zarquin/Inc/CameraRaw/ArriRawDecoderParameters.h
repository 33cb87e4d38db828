#pragma once

#include "ArriImageSdk/Metadata.h"
#include "CameraRaw/ArriRawSourceSettings.h"

/** What the image library's decoder is told. `parameters` that are empty are made first; `clip` is the metadata of the
 *  clip reader. The errors of MetaPath.h pass through. */
namespace ArriRaw {

using ArriImageSdk::Metadata::MetaElementPtr;

/// For a sensor that sees no colours.
bool HasNoColorFilterArray(const ArriImageSdk::Metadata::MetaElement& clip);

/// Size and development. When `parameters` crop the picture, `clip` becomes a copy with the crop's aspect ratio.
void FillDecoderParameters(MetaElementPtr& parameters, MetaElementPtr& clip, uint32_t width, uint32_t height,
                           const Zarquin::ArriRawSourceSettings& settings);
/// Has a mirrored recording turned back, unless `parameters` forbid it.
void ApplyDeflip(MetaElementPtr& parameters, const MetaElementPtr& clip);
void DisableTextureGen1NoiseReduction(MetaElementPtr& parameters, const MetaElementPtr& clip);

/// Of a part of the picture. A clip without an aspect ratio has square pixels.
ArriImageSdk::Types::Rational ComputeDisplayAspectRatio(const MetaElementPtr& clip, uint32_t cropWidth,
                                                        uint32_t cropHeight);
/// Keeps the width, and takes the height that gives the clip's aspect ratio.
void SetTargetSizeFromAspectRatio(MetaElementPtr& parameters, const MetaElementPtr& clip);

} // namespace ArriRaw
