#pragma once

#include <cstdint>
#include <string>

namespace Pakrill {

/// True for every compression identifier of VC-3 pictures (DNxHD 1235 to 1260, DNxHR 1270 to 1274).
bool GetIsValidCompressionID(int32_t id);

/** Bytes of one compressed frame. A DNxHD identifier fixes them; for DNxHR they follow from the frame size.
 *  0 for an unknown identifier, or when a size that counts isn't positive. */
int32_t GetCompressedFrameSizeFromCompressionID(int32_t id, int32_t width, int32_t height);

bool IsDNx4441080P(int32_t id);
bool IsDNxHR_444(int32_t id);
bool IsDNxHR_HQX(int32_t id);
/// DNxHR: any frame size.
bool IsResolutionIndependant(int32_t id);
/// The 4:4:4 identifiers, whose pictures may hold R'G'B' samples.
bool IsRGBFlavor(int32_t id);

/// "HQX" and the like for DNxHR, the number for DNxHD; false, and the name untouched, for an unknown identifier.
bool GetCompressionIDName(int32_t id, std::u16string& name);

/** Settles the field type of a clip from what its first frame says.
 *
 *  `interlaced` and `fieldByte` come from the frame header. A DNxHD identifier fixes the scan itself;
 *  `inconsistent` tells whether the header contradicts it. `fieldType` holds the metadata's field type on entry
 *  (0 progressive, 1 upper, 2 lower field first) and the settled one afterwards. `flag` stays as it is. */
void GetFieldTypeAndConsistencyInfo(int32_t id, bool interlaced, uint8_t fieldByte, char& fieldType, bool& inconsistent,
                                    bool& flag);

} // namespace Pakrill
