/*
 * Reads and writes a render quality as a short text, and derives a resampling and a working
 * precision from it. The text is a scale level, then optionally a format, a resampling in
 * brackets, a quality word and "dirty". poParse takes these parts off from the end until only the
 * number is left, and Format appends them again from the same two word tables. Level 2, format 1,
 * quality 3 and dirty give "2,8,best,dirty".
 */
#include "frame_buffers/GxRenderQuality.h"

#include "frame_buffers/FrameBufferCodes.h"

#include <cstdlib>
#include <iterator>

namespace {

constexpr int kLastScaleLevel = 3;

// By their values. Those without a word are not written.
constexpr const char* kFormatWords[] = {"", "8", "max16f", "32f", "trans"};
constexpr const char* kQualityWords[] = {"draft", "", "better", "best"};

// The comma before the word goes too, so that the next word ends the text: "2,8,best" becomes
// "2,8". An empty word must not match, or the quality without a word would match any text.
bool CutLastWord(CGxString& text, std::string_view word) {
    if (word.empty() || !text.bEndsWith(word, false)) return false;
    text.CutRight(word.size());
    text.Trim(" \t\r\n,");
    return true;
}

uint32_t CutQuality(CGxString& text) {
    for (uint32_t quality = 0; quality < std::size(kQualityWords); ++quality)
        if (CutLastWord(text, kQualityWords[quality])) return quality;
    return SGxRenderQuality::kNormal;
}

/// Ends the text before the first `mark`, and returns what came behind that.
CGxString CutFrom(CGxString& text, char mark, std::string_view trimmed) {
    const int position = text.nFindChar(mark);
    if (position < 0) return {};
    CGxString rest = text.sMid(position + 1);
    rest.Trim(trimmed);
    text.CutRight(text.nGetLength() - position);
    return rest;
}

// No word at all finds the empty entry 0, while an unknown one gives kAnyFormat.
uint32_t FindFormat(const CGxString& word) {
    for (uint32_t format = 0; format < std::size(kFormatWords); ++format)
        if (word.nCompare(kFormatWords[format], CGxString::kCompareNoCase) == 0) return format;
    return SGxRenderQuality::kAnyFormat;
}

template <size_t kCount>
void AppendWord(CGxString& text, const char* const (&words)[kCount], uint32_t value) {
    if (value < kCount && *words[value]) text += CGxString(",") + words[value];
}

} // namespace

// As unsigned, a level of -1 becomes huge, so one comparison catches both sides of 0 to 3.
SGxRenderQuality::SGxRenderQuality(int32_t scaleLevel, uint32_t format, const CGxString& resample, uint32_t quality,
                                   bool dirty)
    : nScaleLevel(uint32_t(scaleLevel) <= kLastScaleLevel ? scaleLevel : 0),
      nFormat(format),
      nQuality(quality),
      bDirty(dirty) {
    if (resample.bIsEmpty()) return;
    CGxString text = resample, errorText;
    uint32_t errorPosition = 0;
    oResample.bParse(text, errorPosition, errorText);
}

void SGxRenderQuality::ApplyScaleLevel() {
    oResample.Reset();
    // Levels 1, 2 and 3 give 50, 25 and 12.5.
    if (nScaleLevel > 0) oResample.width = oResample.height = {100.0 / (1 << nScaleLevel), true};
}

uint32_t SGxRenderQuality::nGetFastPrecision(uint32_t requested) const {
    switch (nFormat) {
    case k8Bit:
        return GxPrecision::k8Bit;
    case kFloat:
        return GxPrecision::kFloat;
    case kAtMostHalf:
        if (requested == GxPrecision::k8Bit || (nScaleLevel > 0 && !oResample.bIsIdentity())) return GxPrecision::k8Bit;
        return requested >= GxPrecision::k16Bit ? GxPrecision::k16Bit : GxPrecision::kHalf;
    default:
        if (requested < GxPrecision::k16Bit) return requested;
        return nQuality == kDraft ? GxPrecision::k8Bit : GxPrecision::k16Bit;
    }
}

std::unique_ptr<SGxRenderQuality> SGxRenderQuality::poParse(CGxString& text) {
    text.Trim();
    const bool dirty = CutLastWord(text, "dirty");
    const uint32_t quality = CutQuality(text);
    // The bracket must go before the format's comma is looked for, since it may hold commas
    // itself.
    const CGxString resample = CutFrom(text, '[', " \t[]");
    const uint32_t format = FindFormat(CutFrom(text, ',', CGxString::kBlanks));
    text.Trim();

    int level = 0;
    // A sign is accepted but dropped, so -2 reads as level 2. Anything but a number from -3 to 3
    // fails the whole parse.
    if (!text.bGetInt(level, -kLastScaleLevel, kLastScaleLevel)) return nullptr;
    return std::make_unique<SGxRenderQuality>(std::abs(level), format, resample, quality, dirty);
}

void SGxRenderQuality::Format(CGxString& text) const {
    text.SetInt(nScaleLevel);
    AppendWord(text, kFormatWords, nFormat);
    if (!oResample.bIsIdentity()) text += "[" + oResample.Format() + "]";
    AppendWord(text, kQualityWords, nQuality);
    if (bDirty) text += ",dirty";
}
