/*
 * Turns a camera's look, a big-endian header and a cube of 16-bit entries, into the binary form of
 * a CGx3DLUT. A look comes as plain bytes, or through a reference record that gives a path, an
 * offset and a byte count. For a record, the range is read from the file, converted, and the
 * result loaded as a LUT. The header is checked against the size of the look before an entry is
 * read.
 */
#include "grading/GxCameraLook.h"

#include "services/GxFile.h"
#include "services/GxHeapBuffer.h"
#include "zelcore/Trace.h"

#include <boost/endian/arithmetic.hpp>

#include <algorithm>
#include <cstring>

namespace Tinctora {

namespace {

using namespace boost::endian;

struct SLookHeader {
    big_uint32_t dataOffset;
    char magic[4];
    big_uint32_t unused;
    big_uint32_t divisor; ///< 0 means 1
    big_float32_t scale;
    big_float32_t offset;
    big_uint16_t size;
};
static_assert(sizeof(SLookHeader) == 26);

using Entry = std::array<big_uint16_t, 3>;

// A look must be longer than this, so the 26 bytes of the header are there before they are read.
constexpr uint32_t kLeastMargin = 29; ///< of the data from both ends of the look
constexpr uint32_t kLargestSize = 254;

bool bDescribesCube(const SLookHeader& header, uint64_t lookSize) {
    // In 64 bits, as a dataOffset near the top of 32 bits plus the cube's bytes would wrap and
    // pass the check. A cube of 33 takes 33 * 33 * 33 * 6 = 215622 bytes.
    const uint64_t n = header.size, start = header.dataOffset;
    return std::memcmp(header.magic, "ALOK", sizeof header.magic) == 0 && n >= 2 && n <= kLargestSize &&
           start >= kLeastMargin && start + kLeastMargin < lookSize && start + n * n * n * sizeof(Entry) <= lookSize;
}

} // namespace

SGxLookReference GxReadLookReference(const void* record) {
    SGxLookReference reference;
    // Copied, as the record may stand at any address.
    std::memcpy(static_cast<void*>(&reference), record, SGxLookReference::kSize);
    return reference;
}

bool bIsLookReference(const void* data, uint32_t size) {
    const SGxLookReference model;
    // The bytes before nByteCount must equal those of a default reference; the count, and what
    // follows it, may differ.
    return data && size >= SGxLookReference::kSize &&
           std::memcmp(data, &model, offsetof(SGxLookReference, nByteCount)) == 0;
}

CGxString sGetLookReferencePath(const void* record) {
    const SGxLookReference reference = GxReadLookReference(record);
    // Without a zero in the array, the string would be read past its end, so such a path counts as
    // empty.
    const bool ends = std::count(std::begin(reference.path), std::end(reference.path), u'\0') > 0;
    return ends ? CGxString(reference.path) : CGxString();
}

bool bReadReferencedLook(const void* record, CGxHeapBuffer& look) {
    const SGxLookReference reference = GxReadLookReference(record);
    const CGxString path = sGetLookReferencePath(record);
    CGxFile file;
    if (file.bOpen(path) && look.bReadFromFile(file, reference.nOffset, reference.nByteCount, 0, UINT32_MAX))
        return true;
    ZEL_TRACE("GANTRIX", 5, "The camera look in '" << path.View() << "' cannot be read");
    return false;
}

std::unique_ptr<CGx3DLUT> poLoadLookReferenceLUT(const void* record) {
    CGxHeapBuffer look;
    std::vector<uint8_t> binary;
    auto lut = std::make_unique<CGx3DLUT>();
    if (!bReadReferencedLook(record, look) || !bConvertCameraLook(look.pGetData(), uint32_t(look.nGetSize()), binary) ||
        !lut->bLoadFromMemory(binary.data(), binary.size(), /*upsample=*/false))
        return nullptr;
    lut->SetName("AMIRA LUT"); // the binary form has no name of its own
    return lut;
}

bool bConvertCameraLook(const void* data, uint32_t size, std::vector<uint8_t>& lut) {
    if (!data || size <= kLeastMargin) return false;
    const auto& header = *static_cast<const SLookHeader*>(data);
    CGx3DLUT cube;
    if (!bDescribesCube(header, size) || !cube.bSetSize(header.size, /*is3D=*/true)) return false;

    const size_t n = header.size;
    const double divisor = std::max<uint32_t>(header.divisor, 1), scale = header.scale, offset = header.offset;
    // The big-endian types have an alignment of one byte, so dataOffset may be odd.
    const auto* entry = reinterpret_cast<const Entry*>(static_cast<const uint8_t*>(data) + header.dataOffset);
    // Four floats an entry, of which three are set here. With n = 33, the look's entry 1089 (r =
    // 1, g = 0, b = 0) goes to the table's entry 1.
    float* const table = cube.pfGetWritableTable();
    // The camera has blue fastest, a LUT red.
    for (size_t r = 0; r < n; ++r)
        for (size_t g = 0; g < n; ++g)
            for (size_t b = 0; b < n; ++b, ++entry)
                for (size_t c = 0; c < entry->size(); ++c)
                    table[4 * ((b * n + g) * n + r) + c] = float((*entry)[c] / divisor * scale + offset);
    lut.resize(cube.nGetBinarySize());
    cube.WriteBinary(lut.data());
    return true;
}

} // namespace Tinctora
