/*
 * Turns codec parameters into the byte vectors that sessions are opened with, and back. Both
 * directions copy raw memory, so writer and reader must agree on layout and byte order. The
 * readers check the length alone and fall back to a default when it differs.
 */
#include "Pakrill/CodecParams.h"

#include "Pakrill/CodecFactory.h"

#include <algorithm>
#include <cstring>

namespace Pakrill {
namespace {

constexpr uint32_t kMostThreads = 16;

struct DNxHDParams {
    zelmediatypes::PixelFormat mFormat;
    int32_t mCompressionID;
    uint32_t mThreads;
    uint32_t mAlphaType;
    uint32_t mReserved;
};

// T must be plain data without pointers, since its memory is copied as it lies.
template <class T>
std::vector<uint8_t> ToBytes(const T& value) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    return {bytes, bytes + sizeof(value)};
}

} // namespace

std::vector<uint8_t> MakeDNxHDCodecParams(zelmediatypes::PixelFormat format, int32_t compressionID, uint32_t threads,
                                          uint32_t alphaType) {
    return ToBytes(DNxHDParams{format, compressionID, threads, alphaType, 0});
}

std::vector<uint8_t> MakeMainConceptIntraCodecParams(uint32_t importerID) { return ToBytes(importerID); }

int GetDNxHDThreads(const std::vector<uint8_t>& bytes) {
    if (bytes.size() != sizeof(DNxHDParams)) return 1;
    DNxHDParams params;
    std::memcpy(&params, bytes.data(), sizeof(params));
    // A stored 0 becomes 1, and 64 becomes 16.
    return static_cast<int>(std::clamp(params.mThreads, 1u, kMostThreads));
}

std::vector<uint8_t> MakeSonyRawCodecParams(uint32_t importerID) { return ToBytes(importerID); }

uint32_t GetSonyRawImporterID(const std::vector<uint8_t>& bytes) {
    uint32_t importerID = 0;
    if (bytes.size() == sizeof(importerID)) std::memcpy(&importerID, bytes.data(), sizeof(importerID));
    return importerID;
}

} // namespace Pakrill
