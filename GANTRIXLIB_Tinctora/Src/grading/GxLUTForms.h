#pragma once

#include "grading/Gx3DLUT.h"

#include <string_view>

/// The readers of LUT files, one for each form. Each starts from an empty LUT, and its caller clears what it leaves
/// behind unless it has loaded.
namespace Tinctora::GxLUTForms {

enum class EResult {
    kLoaded,
    kFailed, ///< it is this form, and no other is tried
    kOtherForm,
};

constexpr EResult ResultOf(bool loaded) { return loaded ? EResult::kLoaded : EResult::kFailed; }

struct SRequest {
    bool upsample;
    int32_t kind;

    bool bAccepts(bool is3D) const { return kind != (is3D ? CGx3DLUT::kOnly1D : CGx3DLUT::kOnly3D); }
};

EResult ReadFloatBlob(CGx3DLUT& lut, std::string_view bytes, SRequest request);
EResult ReadPackedCube(CGx3DLUT& lut, std::string_view bytes, SRequest request);
EResult ReadLook(CGx3DLUT& lut, std::string_view text, SRequest request);
EResult ReadKeywords(CGx3DLUT& lut, std::string_view text, SRequest request);
EResult ReadCommentedCube(CGx3DLUT& lut, std::string_view text, SRequest request);
EResult ReadIntegerGrid(CGx3DLUT& lut, std::string_view text, SRequest request);

// What the readers share

/// Sizes the table that a file declares. False below 2, beyond the limits, and for more entries than the rest of the
/// file could fill: a few bytes must not claim much memory.
bool bMakeTable(CGx3DLUT& lut, uint32_t size, bool is3D, size_t mostEntries);
/// How many lines of three numbers a text has room for.
size_t nMostTriples(std::string_view text);
/// A line that begins with R, G and B.
bool bReadEntry(std::string_view line, float* entry);
/// White in the least of the usual bit depths (8, 10, 12, 14, 16) that hold `code`. Beyond them any depth will do.
uint64_t nWhiteThatHolds(uint64_t code);
/// The entry of a cube's point number `index`, in a file in which blue runs fastest.
float* pfEntryWithBlueFastest(float* table, size_t size, size_t index);
/// Brings a size that is no power of two to the next one, or to `cap` when that is less.
bool bUpsample(CGx3DLUT& lut, uint32_t cap);
/** Upsamples a table on request, and attaches `shaper` unless that is empty. Its values, 0 to 1 for the first to the
 *  last point, become texture coordinates, and the table gets the domain that undoes this. */
bool bFinishGrid(CGx3DLUT& lut, CGx3DLUT& shaper, SRequest request);

} // namespace Tinctora::GxLUTForms
