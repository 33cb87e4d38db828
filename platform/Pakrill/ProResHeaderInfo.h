#pragma once

#include <cstdint>

namespace Pakrill {

/** What the header of one compressed ProRes frame says of its picture. Empty until AnalyzeFrame succeeds. */
class ProResHeaderInfo {
public:
    /// False, and everything as before, when `data` doesn't start with a whole frame header.
    bool AnalyzeFrame(const void* data, int size);

    int32_t GetWidth() const { return mWidth; }
    /// 4:2:2 chroma; 4:4:4 otherwise.
    bool Is422() const { return mIs422; }
    bool HasAlpha() const { return mHasAlpha; }
    /// 0 progressive, 1 upper field first, 2 lower field first; 255 when the header has a reserved value.
    int32_t GetInterlaceMode() const { return mInterlaceMode; }
    /// The header names a colour matrix.
    bool HasColorInfo() const { return mMatrix != 0 && mMatrix != kUnspecifiedMatrix; }
    bool IsRec601() const { return mMatrix == kRec601Matrix; }
    /// By its code in ITU-T H.273.
    uint32_t GetMatrix() const { return mMatrix; }

private:
    static constexpr int32_t kNoInterlaceMode = 255;
    static constexpr uint8_t kUnspecifiedMatrix = 2;
    static constexpr uint8_t kRec601Matrix = 6;

    int32_t mWidth = 0;
    bool mIs422 = false;
    bool mHasAlpha = false;
    int32_t mInterlaceMode = 0;
    uint8_t mMatrix = kUnspecifiedMatrix;
};

} // namespace Pakrill
