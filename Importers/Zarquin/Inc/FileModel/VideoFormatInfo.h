#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Zarquin {

class IRawFrameIndex;

/// The picture of one media file, as the host was told it.
struct VideoFormatInfo {
    uint32_t mFrameRateNum = 0, mFrameRateDen = 1;
    int64_t mDuration = 0;      ///< frames
    int64_t mLeadingFrames = 0; ///< as in the clip's essence descriptor
    /// In a later piece of a clip: by how many edit units the origin of its track exceeds that of the first piece.
    int64_t mFurtherOrigin = 0;
    uint32_t mWidth = 0, mHeight = 0;
    uint32_t mPixelAspectNum = 0, mPixelAspectDen = 0;
    int32_t mFieldOrder = -1;     ///< 0 progressive, 1 upper and 2 lower field first; -1 not described yet
    uint32_t mOPKind = 0;         ///< GetOperationalPatternKind
    uint32_t mBitRate = 0;        ///< bits per second
    uint32_t mCodec = 0x3F3F3F3F; ///< four characters, the first in the highest byte; "????" until known
    uint32_t mDNxCompressionID = 0;
    bool mVariableEditUnits = false;
    uint64_t mMaxEditUnitSize = 0;  ///< bytes
    uint64_t mAvcBitstreamType = 0; ///< as in the essence descriptor, for the decoders
    uint64_t mAvcBitrateClass = 0;
    /// Answers sizes and positions of frames that no element reader knows; mostly empty.
    std::shared_ptr<IRawFrameIndex> mRawFrameIndex;
    std::u16string mClipName;
    std::u16string mPackageUID; ///< of the material package, dotted text
    bool mLongGOP = false;      ///< frames need their neighbours, and the file a frame index
};

} // namespace Zarquin
