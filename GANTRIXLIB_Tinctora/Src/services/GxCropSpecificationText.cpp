/*
 * Reads a crop from command line text and writes it back as text. The parser takes one word at a
 * time, either a number with a letter that names its term or a plain number whose meaning follows
 * from its place. Plain numbers are stored provisionally and interpreted at the end, when their
 * count is known. A failed parse leaves the crop reset, with a localized message unless there was
 * simply nothing to read.
 */
#include "services/GxCropSpecification.h"

#include "GxLengthText.h"
#include "foundation/GxAscii.h"
#include "services/GxLocalizationDictionary.h"

#include <utility>

namespace {

using Crop = CGxCropSpecification;

constexpr char kUseLetter[] = "$$$/Errors/CropResample/UseSpecifierTLRBWHOnNumberInCropParameter=Use specifier T L R B "
                              "W H on number in crop parameter";
constexpr SGxLengthErrors kNumberErrors = {
    "$$$/Errors/CropResample/MissingParameterInCropCommandLine=Missing parameter in crop command line",
    "$$$/Errors/CropResample/NumberExpectedInCropParameter=Number expected in crop parameter"};
constexpr char kTooMany[] = "$$$/Errors/CropResample/TooManyParametersInCrop=Too many parameters in crop";
constexpr char kUnknownLetter[] =
    "$$$/Errors/CropResample/UnknownSpecifierInCropCommandLine=Unknown specifier in crop command line";
constexpr char kAmbiguousAspect[] =
    "$$$/Errors/CropResample/AspectRatioCropNeedsTLRBWHSpecifierOrNoMoreThanTwoParameters="
    "Aspect ratio crop needs T L R B W H specifiers or no more than two parameters";

struct Term {
    const char* letter;
    SGxLength Crop::*length;
};

/// In the order in which they are written, and in which numbers without a letter fill the first four.
constexpr Term kTerms[] = {{"L", &Crop::left},   {"T", &Crop::top},   {"W", &Crop::width},
                           {"H", &Crop::height}, {"R", &Crop::right}, {"B", &Crop::bottom}};
// These are left, top, width and height: "10 20 300 200" starts at (10, 20) and is 300 wide and
// 200 high.
constexpr size_t kMostPlainNumbers = 4;

/// Its steps answer false when the text is no crop, and have then set the message if there is one.
class Parser {
public:
    Parser(Crop& crop, CGxString& message) : mCrop(crop), mMessage(message) {}

    bool Read(CGxString& text) {
        for (CGxString word; text.bExtractToken(" ", word);) {
            // The colon may stand anywhere among the words; it only marks the crop as an aspect
            // ratio.
            if (word == ":") {
                mCrop.isAspect = true;
                continue;
            }
            word.MakeLower();
            if (!(bGxIsDigit(word[0]) || word[0] == '.' ? ReadPlain(word) : ReadLettered(word))) return false;
            // A following word with a minus sign is not part of the crop and stays in the text for
            // the caller.
            if (text[0] == '-') break;
        }
        // Once a letter has been used, plain numbers read before it keep their places as left, top
        // and so on.
        return mIsLettered || InterpretPlainNumbers();
    }

private:
    bool ReadLettered(const CGxString& word) {
        SGxLength length;
        // The number is checked before the letter, so a word with both wrong reports the number.
        if (const char* error = pcGxParseLength(word.sMid(1), length, kNumberErrors)) return Fail(error);
        for (const Term& term : kTerms) {
            if (GxToUpper(word[0]) != *term.letter) continue;
            mCrop.*term.length = length;
            return mIsLettered = true;
        }
        return Fail(kUnknownLetter, ": " + word);
    }

    bool ReadPlain(const CGxString& word) {
        // Plain numbers may precede lettered ones but not follow them.
        if (mIsLettered) return Fail(kUseLetter);
        SGxLength length;
        if (const char* error = pcGxParseLength(word, length, kNumberErrors)) return Fail(error);
        if (mPlainNumbers == kMostPlainNumbers) return Fail(kTooMany);
        mCrop.*kTerms[mPlainNumbers++].length = length;
        return true;
    }

    /// One or two numbers are a size or an aspect ratio, not a position.
    bool InterpretPlainNumbers() {
        if (mPlainNumbers > 2) return !mCrop.isAspect || Fail(kAmbiguousAspect);
        // "4:3" has put 4 into left and 3 into top; the swap makes them width and height and
        // leaves the edges unset. With a single number, top and height are both unset, so their
        // swap changes nothing.
        std::swap(mCrop.width, mCrop.left);
        std::swap(mCrop.height, mCrop.top);
        // No number at all fails without a message.
        return mPlainNumbers > 0;
    }

    bool Fail(const char* key, const CGxString& suffix = CGxString()) {
        mMessage = sGxLocalize(key) + suffix;
        return false;
    }

    Crop& mCrop;
    CGxString& mMessage;
    size_t mPlainNumbers = 0;
    bool mIsLettered = false;
};

} // namespace

bool CGxCropSpecification::bParse(CGxString& text, uint32_t& errorPosition, CGxString& errorText) {
    Reset();
    errorText.Clear();
    // Makes each colon a word of its own, as Read splits only at spaces. This changes the caller's
    // text.
    text.bReplace(":", " : ");
    const uint32_t length = text.nGetLength();
    const bool parsed = Parser(*this, errorText).Read(text);
    // Counts what has been consumed of the text with its colons already spaced out, so the
    // position refers to that form and not to the original one.
    errorPosition = parsed ? 0 : length - text.nGetLength();
    if (!parsed) Reset();
    return parsed;
}

// The caller owns the crop; on failure the result is null.
std::unique_ptr<Crop> CGxCropSpecification::poParse(CGxString& text, uint32_t& errorPosition, CGxString& errorText) {
    auto crop = std::make_unique<Crop>();
    return crop->bParse(text, errorPosition, errorText) ? std::move(crop) : nullptr;
}

CGxString CGxCropSpecification::Format() const {
    CGxString text;
    for (const Term& term : kTerms) {
        // Width comes directly before height in kTerms, so the colon lands between the two terms
        // of the ratio.
        if (term.length == &Crop::height && isAspect && height.bIsSet()) GxAppendWord(text, ":");
        GxAppendLength(text, term.letter, this->*term.length);
    }
    return text;
}
