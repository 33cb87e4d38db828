#pragma once

#include "ArriImageSdk/Metadata.h"

#include <cstddef>
#include <cstdint>

namespace ArriRawMeta {

/// What a camera writes in front of an ARRIRAW frame, as far as it is published. Little-endian.
struct ArriFileHeaderV3 {
    static constexpr uint32_t kByteOrder = 0x78563412, kVersion = 3;
    /// Values of `dataType`.
    static constexpr uint32_t k12Bit = 0x01, k12BitReverse = 0x42, k13Bit = 0x44;

    char signature[4]; ///< "ARRI"
    uint32_t byteOrder, headerSize, version;
    uint32_t unknown16;
    uint32_t storedWidth, storedHeight, dataType;
    uint32_t unknown32;
    uint32_t activeLeft, activeTop, activeWidth, activeHeight;
    uint8_t unknown52[40];
    uint32_t kelvin;
    float tint;
    uint8_t unknown100[16];
    uint32_t exposureIndex;
    uint8_t unknown120[76];
    float squeeze;
    uint8_t unknown200[112];
    char layout[2][4]; ///< such as "GRBG"; sources differ on which of the two holds it
    uint8_t unknown320[3776];
};
static_assert(offsetof(ArriFileHeaderV3, dataType) == 28 && offsetof(ArriFileHeaderV3, activeWidth) == 44 &&
              offsetof(ArriFileHeaderV3, kelvin) == 92 && offsetof(ArriFileHeaderV3, exposureIndex) == 116 &&
              offsetof(ArriFileHeaderV3, squeeze) == 196 && offsetof(ArriFileHeaderV3, layout) == 312 &&
              sizeof(ArriFileHeaderV3) == 4096);

} // namespace ArriRawMeta

namespace ArriImageSdk::Metadata::Structural {

// Both fail, with `out` empty, for a wrong signature, byte order or version.

/// An `arriRawPictureTrackDescriptor`. An unknown coding or layout stays unset.
Result translateArriRawPictureTrack(const ArriRawMeta::ArriFileHeaderV3& header, MetaElementPtr& out);
/// An `arriRawFrameCaptureSet`.
Result translateArriRawFrameCaptureSet(const ArriRawMeta::ArriFileHeaderV3& header, MetaElementPtr& out);

} // namespace ArriImageSdk::Metadata::Structural
