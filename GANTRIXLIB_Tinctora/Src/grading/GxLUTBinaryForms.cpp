/*
 * Reads two binary forms of LUT, the float blob and the packed ten-bit cube, and writes the blob.
 * A reader looks at the magic first: a foreign one gives kOtherForm, while a fault found after it
 * gives kFailed. The size in a header passes through bMakeTable before any entry is copied, which
 * measures it against the bytes that are really there. On the writing side, nGetBinarySize tells
 * how large the buffer for WriteBinary must be.
 */
#include "grading/GxLUTForms.h"

#include "pixel_kernels/ByteSwapKernels.h"
#include "services/GxGlobalSettings.h"
#include "services/GxSeededCipher.h"

#include <cstring>

namespace Tinctora {

namespace {

/// R, G, B floats with red fastest follow it. The oldest version ends before the domain.
struct SBlobHeader {
    char magic[4] = {'Z', 'T', 'X', '3'};
    uint32_t size = 0;
    uint32_t dimensions = 0;
    uint32_t isEnciphered = 0;
    float minimum[3] = {};
    float maximum[3] = {};
};
// The header is copied to and from the bytes as it stands, so its layout is the format: 16 bytes,
// then 24 for the domain.
static_assert(offsetof(SBlobHeader, minimum) == 16 && sizeof(SBlobHeader) == 40);

constexpr size_t kTripleBytes = 3 * sizeof(float);
constexpr size_t kShortHeaderBytes = offsetof(SBlobHeader, minimum);

struct SBlobVersion {
    std::string_view magic;
    bool hasDomain;
    bool mayBeEnciphered;
};
constexpr SBlobVersion kBlobVersions[] = {{"GXTX", false, false}, {"ZTX2", true, false}, {"ZTX3", true, true}};

/// A word of three ten-bit values for each point lies at `dataOffset`, with blue fastest.
struct SPackedHeader {
    char magic[4];
    uint32_t dataOffset;
    uint8_t unused1[652];
    uint32_t allOnes;
    uint8_t unused2[104];
    uint16_t inputBits;
    uint8_t unused3[38];
};
static_assert(offsetof(SPackedHeader, allOnes) == 660 && offsetof(SPackedHeader, inputBits) == 768 &&
              sizeof(SPackedHeader) == 808);

bool bDecipher(void* destination, const char* source, size_t size) {
    constexpr uint32_t kDefaultSeed = 0x5A545833;
    const uint32_t seed =
        CGxGlobalSettings::poGetInstance()->poGetUserSettings()->nGetUInt("ColorTransforms.LUTKeySeed", kDefaultSeed);
    return bGxDecipherWithSeed(seed, destination, {source, size});
}

// `bytes` still begins with the magic. Bytes left over behind the last entry are ignored.
bool bReadBlob(CGx3DLUT& lut, std::string_view bytes, const SBlobVersion& version, GxLUTForms::SRequest request) {
    const size_t headerBytes = version.hasDomain ? sizeof(SBlobHeader) : kShortHeaderBytes;
    if (bytes.size() < headerBytes) return false;
    SBlobHeader header;
    bytes.copy(reinterpret_cast<char*>(&header), headerBytes);
    bytes.remove_prefix(headerBytes);

    const bool is3D = header.dimensions == 3;
    if ((header.isEnciphered && !version.mayBeEnciphered) || (!is3D && header.dimensions != 1) ||
        !request.bAccepts(is3D) || !GxLUTForms::bMakeTable(lut, header.size, is3D, bytes.size() / kTripleBytes))
        return false;

    float* const table = lut.pfGetWritableTable();
    const void* triples = bytes.data();
    if (header.isEnciphered) {
        // Deciphers straight into the table, which has four floats for each entry and so has room
        // for the three. ExpandRGBToRGBA then gets the same address as source and destination and
        // must cope with that.
        if (!bDecipher(table, bytes.data(), lut.nGetEntryCount() * kTripleBytes)) return false;
        triples = table;
    }
    CGx3DLUT::ExpandRGBToRGBA(table, triples, lut.nGetEntryCount(), 1);
    // A short header leaves both arrays at zero, so they must not be used as a domain.
    if (version.hasDomain)
        lut.SetDomain({header.minimum[0], header.minimum[1], header.minimum[2], 1},
                      {header.maximum[0], header.maximum[1], header.maximum[2], 1});
    return true;
}

// Goes through the file one run of blue at a time. The words are copied out first, because
// `dataOffset` need not be aligned for them.
void UnpackWords(CGx3DLUT& lut, const char* words, bool isBigEndian) {
    constexpr uint32_t kWhite = 1023;
    const size_t size = lut.nGetSize();
    float* const table = lut.pfGetWritableTable();
    uint32_t line[CGx3DLUT::kMax3DSize];
    for (size_t first = 0; first < lut.nGetEntryCount(); first += size) {
        std::memcpy(line, words + first * sizeof *line, size * sizeof *line);
        if (isBigEndian) GxByteSwap32InPlace(line, size);
        for (size_t i = 0; i < size; ++i) {
            // Red begins at bit 20, green at bit 10 and blue at bit 0: 0x3FF00000 becomes 1, 0, 0.
            const CGx3DLUT::Float4 entry = {float(line[i] >> 20) / kWhite, float(line[i] >> 10 & kWhite) / kWhite,
                                            float(line[i] & kWhite) / kWhite, 1};
            std::memcpy(GxLUTForms::pfEntryWithBlueFastest(table, size, first + i), entry.data(), sizeof entry);
        }
    }
}

} // namespace

// Once the magic fits, the answer is final: a blob too short for its version's header has failed
// and is not offered to other readers.
GxLUTForms::EResult GxLUTForms::ReadFloatBlob(CGx3DLUT& lut, std::string_view bytes, SRequest request) {
    for (const SBlobVersion& version : kBlobVersions)
        if (bytes.size() > kShortHeaderBytes && bytes.starts_with(version.magic))
            return ResultOf(bReadBlob(lut, bytes, version, request));
    return EResult::kOtherForm;
}

GxLUTForms::EResult GxLUTForms::ReadPackedCube(CGx3DLUT& lut, std::string_view bytes, SRequest request) {
    constexpr uint32_t kMostInputBits = 7;
    const bool isBigEndian = bytes.starts_with("3LUT");
    if (bytes.size() <= sizeof(SPackedHeader) || !(isBigEndian || bytes.starts_with("TUL3")))
        return EResult::kOtherForm;
    SPackedHeader header;
    std::memcpy(&header, bytes.data(), sizeof header);
    // Only the fields used later are swapped; `allOnes` reads the same in either order. Swapping
    // for this magic supposes a little-endian machine.
    if (isBigEndian) {
        GxByteSwap32InPlace(&header.dataOffset, 1);
        GxByteSwap16InPlace(&header.inputBits, 1);
    }
    if (header.allOnes != UINT32_MAX || !request.bAccepts(/*is3D=*/true) || header.inputBits > kMostInputBits ||
        header.dataOffset > bytes.size())
        return EResult::kFailed;

    bytes.remove_prefix(header.dataOffset);
    // The header stores the bits of the grid's intervals, and there is one more point than
    // intervals: 5 bits give 33 points.
    if (!bMakeTable(lut, (1u << header.inputBits) + 1, /*is3D=*/true, bytes.size() / sizeof(uint32_t)))
        return EResult::kFailed;
    UnpackWords(lut, bytes.data(), isBigEndian);
    return ResultOf(!request.upsample || bUpsample(lut, CGx3DLUT::kMax3DSize));
}

// For a cube of size 2 this is 40 + 8 * 12 = 136 bytes.
uint32_t CGx3DLUT::nGetBinarySize() const { return uint32_t(sizeof(SBlobHeader) + nGetEntryCount() * kTripleBytes); }

// Writes the newest version, not enciphered. The fourth float of each entry and any shaper are
// left out.
void CGx3DLUT::WriteBinary(void* buffer) const {
    SBlobHeader header;
    header.size = mSize;
    header.dimensions = mIs3D ? 3 : 1;
    std::memcpy(header.minimum, mDomain.minimum.data(), kTripleBytes);
    std::memcpy(header.maximum, mDomain.maximum.data(), kTripleBytes);
    std::memcpy(buffer, &header, sizeof header);
    char* const triples = static_cast<char*>(buffer) + sizeof header;
    for (size_t i = 0; i < nGetEntryCount(); ++i) std::memcpy(triples + i * kTripleBytes, &mTable[4 * i], kTripleBytes);
}

} // namespace Tinctora
