/*
 * Answers questions about VC-3 compression identifiers, mostly from one constant table: the size
 * of a compressed frame, the name and the scan. Find is the way into that table, and a null from
 * it means an unknown identifier. The functions that test for a flavour compare numbers without
 * the table, so a new entry may need a change there too. Nothing here keeps state between calls.
 */
#include "Pakrill/DNx.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace Pakrill {
namespace {

enum class Scan { Progressive, Interlaced, Any };

// Either mFrameBytes or mBytesPer255Blocks is 0; the size calculation looks at the fixed one
// first.
struct CompressionID {
    int32_t mID;
    Scan mScan;
    int32_t mFrameBytes;        // 0: counted from the macroblocks
    int32_t mBytesPer255Blocks; // macroblocks of 16 x 16 pixels
    const char16_t* mName;      // none: the number itself
};

constexpr Scan P = Scan::Progressive, I = Scan::Interlaced;
constexpr CompressionID kCompressionIDs[] = {
    {1235, P, 917504, 0, nullptr},       {1237, P, 606208, 0, nullptr},       {1238, P, 917504, 0, nullptr},
    {1241, I, 917504, 0, nullptr},       {1242, I, 606208, 0, nullptr},       {1243, I, 917504, 0, nullptr},
    {1244, I, 606208, 0, nullptr},       {1250, P, 458752, 0, nullptr},       {1251, P, 458752, 0, nullptr},
    {1252, P, 303104, 0, nullptr},       {1253, P, 188416, 0, nullptr},       {1256, P, 1835008, 0, nullptr},
    {1258, P, 212992, 0, nullptr},       {1259, P, 417792, 0, nullptr},       {1260, I, 835584, 0, nullptr},
    {1270, Scan::Any, 0, 57344, u"444"}, {1271, Scan::Any, 0, 28672, u"HQX"}, {1272, Scan::Any, 0, 28672, u"HQ"},
    {1273, Scan::Any, 0, 18944, u"SQ"},  {1274, Scan::Any, 0, 5888, u"LB"},
};

constexpr int64_t kFrameGranularity = 4096;
constexpr int64_t kSmallestFrame = 8192;
/// Stands for "lower field first" in the header, which no camera or encoder means: such clips are upper field first.
constexpr uint8_t kInvalidFieldByte = 3;

const CompressionID* Find(int32_t id) {
    const auto found = std::ranges::find(kCompressionIDs, id, &CompressionID::mID);
    return found == std::end(kCompressionIDs) ? nullptr : found;
}

} // namespace

bool GetIsValidCompressionID(int32_t id) { return Find(id) != nullptr; }

int32_t GetCompressedFrameSizeFromCompressionID(int32_t id, int32_t width, int32_t height) {
    const CompressionID* entry = Find(id);
    if (!entry) return 0;
    if (entry->mFrameBytes) return entry->mFrameBytes;
    if (width <= 0 || height <= 0) return 0;
    // Partial macroblocks count as whole ones: 1280 x 720 gives 80 x 45 = 3600 blocks. With
    // identifier 1272 that is 3600 * 28672 / 255 = 404781 bytes, and the nearest multiple of 4096
    // is 405504.
    const int64_t blocks = ((int64_t{width} + 15) / 16) * ((int64_t{height} + 15) / 16);
    const int64_t bytes = blocks * entry->mBytesPer255Blocks / 255;
    const int64_t rounded = (bytes + kFrameGranularity / 2) / kFrameGranularity * kFrameGranularity;
    // Tiny pictures round to 0 and get 8192 instead; a rounded size beyond int32_t gives 0, like
    // an unknown identifier.
    return rounded > std::numeric_limits<int32_t>::max() ? 0 : static_cast<int32_t>(std::max(rounded, kSmallestFrame));
}

bool IsDNx4441080P(int32_t id) { return id == 1256; }
bool IsDNxHR_444(int32_t id) { return id == 1270; }
bool IsDNxHR_HQX(int32_t id) { return id == 1271; }
bool IsResolutionIndependant(int32_t id) { return id >= 1270 && id <= 1274; }
bool IsRGBFlavor(int32_t id) { return IsDNx4441080P(id) || IsDNxHR_444(id); }

bool GetCompressionIDName(int32_t id, std::u16string& name) {
    const CompressionID* entry = Find(id);
    if (!entry) return false;
    if (entry->mName) {
        name = entry->mName;
    } else {
        const std::string number = std::to_string(id);
        // Digits are ASCII, so each char widens to the same UTF-16 character.
        name.assign(number.begin(), number.end());
    }
    return true;
}

void GetFieldTypeAndConsistencyInfo(int32_t id, bool interlaced, uint8_t fieldByte, char& fieldType, bool& inconsistent,
                                    bool& flag) {
    const CompressionID* entry = Find(id);
    const bool isFixed = entry && entry->mScan != Scan::Any;
    // Identifier 1241 with a progressive header is settled as interlaced and reported as
    // inconsistent. For DNxHR and unknown identifiers the header decides, so no contradiction can
    // arise.
    const bool isInterlaced = isFixed ? entry->mScan == Scan::Interlaced : interlaced;
    inconsistent = isInterlaced != interlaced;
    if (!isInterlaced) {
        fieldType = 0;
    } else if ((fieldType != 1 && fieldType != 2) || fieldByte == kInvalidFieldByte) {
        // An interlaced clip needs a field order: metadata of 0 becomes 1, whereas 2 stays unless
        // the header byte is 3.
        fieldType = 1;
    }
}

} // namespace Pakrill
