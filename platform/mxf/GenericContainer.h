#pragma once

#include "mxf/DataSources.h"
#include "mxf/Types.h"

/** How essence lies in the generic container. */
namespace MSDK::Pro::GenericContainer {

/// The numbers are known to callers that compare them.
enum EssenceContainerKind : int32_t {
    unknown = 0,
    dv = 1,
    d11 = 2,
    d10 = 3,
    mpegVideo = 4,
    uncompressed = 5,
    otherSound = 6,
    bwf = 7,
    aes3 = 8,
    mpegPES = 9,
    mpegPS = 10,
    mpegTS = 11,
    aLaw = 12,
    encrypted = 13,
    jpeg2000 = 14,
    vbi = 15,
    anc = 16,
    avcNALUnits = 17,
    avcByteStream = 18,
    vc3 = 19,
    vc1 = 20,
    timedText = 21,
    vc2 = 22,
    proRes = 23,
    jpegXS = 24,
};

enum EssenceContainerMapping : int32_t { frameWrapped = 0, clipWrapped = 1, customWrapped = 2, otherWrapped = 3 };

struct EssenceContainerInfo {
    int32_t kind = unknown;
    int32_t mapping = otherWrapped;
    bool operator==(const EssenceContainerInfo&) const = default;
};

/// What an essence-container label says; `unknown` and `otherWrapped` for every label without a single meaning.
EssenceContainerInfo essenceContainerInfo(const Types::UniversalLabel& label);

namespace MPEG::MPEG2Video {

/** Reads the properties of an MPEG-2 video stream from its first sequence header. */
class MPEG2VideoEssenceAnalyzer {
public:
    /// The flag and the stream's number have no effect on a plain video stream.
    MPEG2VideoEssenceAnalyzer(std::shared_ptr<DataIO::SliceSource> source, bool, uint8_t streamID);

    /// Looks for a sequence header in the first slice; false when there is none.
    bool preload();
    /// In bits per second; 0 before `preload` found it.
    uint64_t bitrate() const { return mBitrate; }

private:
    std::shared_ptr<DataIO::SliceSource> mSource;
    uint64_t mBitrate = 0;
};

} // namespace MPEG::MPEG2Video
} // namespace MSDK::Pro::GenericContainer
