#pragma once

#include "mxf/testing/MxfTestWriter.h"

#include <cstring>

namespace test_support {

/// A Sony RAW clip as the test decompressor takes it: labelled X-OCN, but its frames are plain sensor codes.
struct SonyRawClip {
    uint32_t width = 32, height = 6;
    uint16_t black = 512, white = 5472;
    uint16_t gainValue = 800, gainBase = 800;
    uint16_t kelvin = 5600;
    bool hasColorMetadata = true;
    mxf_testing::IndexPlace index = mxf_testing::IndexPlace::header;
    uint32_t framesPerPartition = 0; ///< 0: all in one
    static constexpr uint32_t kCameraType = 7;
    /// It names no curve, which means S-Log3 with the cine gamut.
    static constexpr uint32_t kCameraGammaMode = 3;

    /// Four codes for each pixel: R, G, B, X.
    using Frame = std::vector<uint16_t>;

    /// With two channels of sound. The last frames are those of `frames` again, until there are `count`.
    void Write(const std::string& path, const std::vector<Frame>& frames, size_t count = 0) const {
        using namespace mxf_testing;
        OP1aWriter writer(path, {{.channels = 2}},
                          {.pictureCoding = UniversalLabel("06.0e.2b.34.04.01.01.06.0e.06.04.01.02.06.05.01"),
                           .width = width,
                           .height = height,
                           .pictureKey = KLV::Key("06.0e.2b.34.01.02.01.06.0e.06.0d.03.19.01.45.00"),
                           .lengthFieldSize = 8,
                           .company = u"Sony",
                           .behindPicture = [this](uint32_t) { return MakeColorMetadata(); },
                           .index = index,
                           .editUnitsPerPartition = framesPerPartition});
        for (size_t i = 0; i < std::max(count, frames.size()); ++i) {
            const Frame& frame = frames[i % frames.size()];
            Bytes bytes(frame.size() * sizeof(uint16_t));
            std::memcpy(bytes.data(), frame.data(), bytes.size());
            const AccessUnit picture(std::move(bytes));
            writer.Append({&picture, 1});
        }
        writer.Finish();
    }

    mxf_testing::Bytes MakeColorMetadata() const {
        using namespace mxf_testing;
        if (!hasColorMetadata) return {};
        const auto word = [](uint16_t tag, uint16_t value) { return Item(tag, Number(value, 2)); };
        const Bytes camera = Item(0xE000, ToBytes(UniversalLabel("96.69.08.00.46.78.03.1c.20.50.00.09.f0.c0.11.81")));
        return Packet(KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01"),
                      Packet(KLV::Key("06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00"),
                             word(0x810B, gainBase) + word(0x810E, kelvin) + word(0x8115, gainValue)) +
                          Packet(KLV::Key("06.0e.2b.34.02.53.01.01.0c.02.01.01.7f.01.00.00"),
                                 word(0xE105, black) + word(0xE107, white) + camera));
    }
};

} // namespace test_support
