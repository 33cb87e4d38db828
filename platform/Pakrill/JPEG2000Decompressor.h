#pragma once

#include "Pakrill/IntraDecompressor.h"

#include <array>
#include <optional>
#include <span>

namespace Pakrill {

/** Decodes JPEG 2000 frames: of two codestreams, each a field, and in colours that no other codec has. */
class JPEG2000Decompressor : public IntraDecompressor {
public:
    using IntraDecompressor::IntraDecompressor;

protected:
    void ReadProperties(const zelcore::proplist::PropList& properties, FrameDecoder::Settings& settings) override;
    AVFrame* DecodeFrame(const void* data, uint64_t size) override;
    bool WritePicture(const AVFrame& frame, const host::Picture& picture) override;

private:
    /// Rows R, G, B of a 3 x 3 matrix.
    using Matrix = std::array<float, 9>;

    AVFrame* WeaveFields(std::span<const uint8_t> data, size_t second);
    AVPixelFormat FindNamedFormat(AVPixelFormat decoded) const;

    int32_t mFieldType = 0;
    int32_t mComponentOrder = 0;
    bool mIsXYZ = false;
    std::optional<Matrix> mFromPQ; ///< from the picture's linear light to that of BT.2020, where its curve is PQ
    ffmpeg::Owned<AVFrame> mWoven;
};

} // namespace Pakrill
