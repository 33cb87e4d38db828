#pragma once

#include "ArriImageSdk/Metadata.h"

struct arrimxf_dyn_metadata_t;
struct arrimxf_picture_descriptor_t;

/// From what the maker's MXF library says of a clip to the elements of the image library. Throws ArriImageSdk::Error.
namespace ArriRaw::DataIO {

/// Empty without the ARRIRAW part or the texture part. A label that no table knows leaves its property unset.
ArriImageSdk::Metadata::MetaElementPtr makeArriRawPictureTrackDescriptor(const arrimxf_picture_descriptor_t& picture);

/// `duration`: of the frame, in seconds; 0/1 without a frame rate.
ArriImageSdk::Metadata::MetaElementPtr makeArriRawFrameCaptureSet(const arrimxf_dyn_metadata_t& frame,
                                                                  ArriImageSdk::Types::Rational& duration);

} // namespace ArriRaw::DataIO
