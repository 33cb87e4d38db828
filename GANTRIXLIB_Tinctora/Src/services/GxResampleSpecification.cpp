#include "services/GxResampleSpecification.h"

#include "GxLengthText.h"
#include "foundation/GxAscii.h"
#include "services/GxLocalizationDictionary.h"

#include <algorithm>

namespace {

constexpr char kUseLetter[] =
    "$$$/Errors/CropResample/USeSpecifierWHOnNumberInScaleParameter=Use specifier W H on number in scale parameter";
constexpr SGxLengthErrors kNumberErrors = {
    "$$$/Errors/CropResample/MissingParameterInScaleCommandLine=Missing parameter in scale command line",
    "$$$/Errors/CropResample/NumberExpectedInScaleParameters=Number expected in scale parameters"};
constexpr char kTooMany[] =
    "$$$/Errors/CropResample/TooManyParameterInScaleCommandLine=Too many parameter in scale command line";

/// How the first number was given: only one with a letter lets letters follow.
enum class Style { kOpen, kPlain, kLettered };

/// Answers the key text of what is wrong with the word, or null.
const char* ReadNumber(const CGxString& word, Style& style, CGxResampleSpecification& size) {
    const char letter = GxToUpper(word[0]);
    const bool isLettered = letter == 'W' || letter == 'H';
    if (style == Style::kOpen) style = isLettered ? Style::kLettered : Style::kPlain;
    if (isLettered && style == Style::kPlain) return kUseLetter;

    SGxLength length;
    if (const char* error = pcGxParseLength(word.sMid(isLettered ? 1 : 0), length, kNumberErrors)) return error;
    if (!isLettered && size.width.bIsSet() && size.height.bIsSet()) return kTooMany;
    const bool isWidth = isLettered ? letter == 'W' : !size.width.bIsSet();
    (isWidth ? size.width : size.height) = length;
    return nullptr;
}

uint32_t Pixels(double size) { return std::max(nGxRoundToPixels(size), 0); }

double Factor(const SGxLength& length, uint32_t source) {
    if (!length.bIsSet()) return 1;
    return length.isPercent ? length.value * 0.01 : length.value / source;
}

uint32_t Size(const SGxLength& length, uint32_t source) {
    if (!length.bIsSet()) return source;
    return Pixels(length.isPercent ? length.value * 0.01 * source : length.value);
}

} // namespace

void CGxResampleSpecification::Resolve(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t& targetWidth,
                                       uint32_t& targetHeight) const {
    targetWidth = sourceWidth;
    targetHeight = sourceHeight;
    if (sourceWidth == 0 || sourceHeight == 0) return;

    if (isFit) {
        const double factor = std::min(Factor(width, sourceWidth), Factor(height, sourceHeight));
        if (factor <= SGxLength::kTolerance) return;
        targetWidth = Pixels(sourceWidth * factor);
        targetHeight = Pixels(sourceHeight * factor);
    } else if (const double w = Size(width, sourceWidth), h = Size(height, sourceHeight); w != 0 || h != 0) {
        targetWidth = Pixels(w != 0 ? w : h * sourceWidth / sourceHeight);
        targetHeight = Pixels(h != 0 ? h : w * sourceHeight / sourceWidth);
    }
}

bool CGxResampleSpecification::bParse(CGxString& text, uint32_t& errorPosition, CGxString& errorText) {
    Reset();
    const uint32_t length = text.nGetLength();
    Style style = Style::kOpen;
    const char* error = nullptr;
    for (CGxString word; !error && text.bExtractToken(CGxString::kBlanks, word);) {
        if (bGxEqualNoCase(word, "fit"))
            isFit = true;
        else
            error = ReadNumber(word, style, *this);
        if (text[0] == '-') break;
    }
    const bool parsed = !error && style != Style::kOpen;
    errorPosition = parsed ? 0 : length - text.nGetLength();
    errorText = error ? sGxLocalize(error) : CGxString();
    if (!parsed) Reset();
    return parsed;
}

std::unique_ptr<CGxResampleSpecification> CGxResampleSpecification::poParse(CGxString& text, uint32_t& errorPosition,
                                                                            CGxString& errorText) {
    auto size = std::make_unique<CGxResampleSpecification>();
    return size->bParse(text, errorPosition, errorText) ? std::move(size) : nullptr;
}

CGxString CGxResampleSpecification::Format() const {
    CGxString text = isFit ? "fit" : "";
    GxAppendLength(text, "W", width);
    GxAppendLength(text, "H", height);
    return text;
}
