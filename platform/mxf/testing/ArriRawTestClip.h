#pragma once

#include "mxf/testing/MxfTestWriter.h"

/** ARRIRAW clips in both containers, laid out as far as that is published. For tests only: no camera wrote them.
 *
 *      WriteArriRaw(path, {PackArriRaw12(codes)}, {.width = 64, .height = 32, .layout = "RGGB", .flip = true});
 *      WriteArriRaw(path, frames, {.container = ArriRawContainer::older, .sound = {{.channels = 2}}}); */
namespace mxf_testing {

/// Sensor codes of 12 bits, row by row from the top, as an uncompressed frame stores them. A multiple of 8 of them.
Bytes PackArriRaw12(std::span<const uint16_t> codes);

enum class ArriRawContainer {
    smpte,
    smpteHde, ///< says that its frames are HDE-compressed, whatever they are
    older,    ///< the maker's private keys; it knows no flip, flop, colour labels, texture or values of single frames
};

/// The values are the data types of the frame header.
enum class ArriRawPacking : uint8_t { plain12 = 0x01, reversed12 = 0x42, bits13 = 0x44 };

namespace arri {
inline constexpr UniversalLabel kAWG3{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.03.01.00.00"};
inline constexpr UniversalLabel kAWG4{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.03.02.00.00"};
inline constexpr UniversalLabel kRec709{"06.0e.2b.34.04.01.01.06.04.01.01.01.03.03.00.00"};
inline constexpr UniversalLabel kLogC3{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.04.01.00.00"};
inline constexpr UniversalLabel kLogC4{"06.0e.2b.34.04.01.01.0d.0e.17.01.02.04.02.00.00"};
} // namespace arri

/// What the camera was set to.
struct ArriRawShot {
    uint32_t exposureIndex = 800;
    uint32_t kelvin = 5600;
    float tint = 0;
};

struct ArriRawOptions {
    struct Window {
        uint32_t left = 0, top = 0, width = 0, height = 0;
    };

    ArriRawContainer container = ArriRawContainer::smpte;
    ArriRawPacking packing = ArriRawPacking::plain12;
    uint32_t width = 64, height = 32; ///< as stored
    Window display{};                 ///< without a width: all that is stored
    float squeeze = 1;                ///< of the lens; the aspect ratio follows from it and the display window
    std::string layout = "GRBG";      ///< or "GBRG", "BGGR", "RGGB", "none"
    bool flip = false, flop = false;
    UniversalLabel primaries{}, curve{}; ///< empty: the file names none
    int generation = 1;                  ///< of the image processing model, 1 to 3; 3 has the second kind of texture
    /// Of each frame; the last one also for the rest. Empty: the frames have no metadata.
    std::vector<ArriRawShot> shots{ArriRawShot{}};
    uint32_t imageStartOffset = 0, imageEndOffset = 0; ///< bytes around the picture in its element
    std::vector<SoundTrack> sound{};
    /// Rate, origin, index, partitions and last changes. What it says of the pictures and their maker is replaced.
    ClipOptions clip{};
    /// Last changes to the sub-descriptors of the SMPTE container; a set that is not wanted is removed here.
    std::function<void(Metadata&, Set& raw, Set& texture)> adjustSubDescriptors{};
};

/// The frames may be any bytes.
void WriteArriRaw(const std::filesystem::path& path, const std::vector<Bytes>& frames, const ArriRawOptions& = {});

} // namespace mxf_testing
