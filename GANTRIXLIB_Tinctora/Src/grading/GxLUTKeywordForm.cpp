// ".cube" files:
//
//     TITLE "Day 1"
//     LUT_3D_SIZE 33
//     DOMAIN_MAX 2 2 2
//     0.0 0.0 0.0

#include "grading/GxLUTForms.h"

#include "foundation/GxAscii.h"
#include "grading/GxTextScanner.h"

#include <optional>

namespace Tinctora::GxLUTForms {

namespace {

struct SSizeLine {
    uint32_t size;
    bool is3D;
};

// Any word after LUT_ that is followed by a number passes as a size, and all but 3D_SIZE count as
// one-dimensional. An input range line can therefore look like a size too, and both callers have
// to rule it out themselves.
std::optional<SSizeLine> SizeIn(std::string_view line) {
    CGxTextScanner scanner(line);
    if (!scanner.bTake("LUT_")) return std::nullopt;
    SSizeLine declared = {0, bGxEqualNoCase(scanner.TakeWord(), "3D_SIZE")};
    return scanner.bTakeNumber(declared.size) ? std::optional(declared) : std::nullopt;
}

class CKeywordReader {
public:
    CKeywordReader(CGx3DLUT& lut, std::string_view text, SRequest request)
        : mLUT(lut), mRest(text), mRequest(request) {}

    EResult Read() {
        // Until a size line sets mNext, each line goes to ReadHeaderLine. After that a line is
        // first tried as an entry, and only one that is no entry goes to the header code, so
        // comments may stand between the entries. Text that ends before the table is full leaves
        // the loop and fails.
        for (std::string_view line; bGxTakeLine(mRest, line);) {
            if (mNext && bReadEntry(line, mNext)) {
                // An entry takes four floats of the table. With 8 entries mEnd lies 32 floats
                // behind the start, and the eighth step reaches it.
                if ((mNext += 4) == mEnd) return ResultOf(bFinish());
            } else if (const std::optional<EResult> result = ReadHeaderLine(line)) {
                return *result;
            }
        }
        return ResultOfStrangeLine();
    }

private:
    // Before a table is started, a line that makes no sense only shows that the text has some
    // other form. Afterwards the same line is an error.
    EResult ResultOfStrangeLine() const { return mNext ? EResult::kFailed : EResult::kOtherForm; }

    /// Nothing when the reading goes on.
    std::optional<EResult> ReadHeaderLine(std::string_view line) {
        const auto unless = [](bool isSound) { return isSound ? std::nullopt : std::optional(EResult::kFailed); };
        // The input range has to be tried before SizeIn, which could take its first number for a
        // table size.
        if (line.starts_with('#') || bReadTitle(line) || bReadInputRange(line)) return std::nullopt;
        if (const std::optional<SSizeLine> declared = SizeIn(line)) return unless(bStartTable(*declared));

        CGxTextScanner scanner(line);
        if (!scanner.bTake("DOMAIN_")) return ResultOfStrangeLine();
        const std::string_view word = scanner.TakeWord();
        CGx3DLUT::Float4 corner = {0, 0, 0, 1};
        if (!scanner.bTakeNumbers(corner[0], corner[1], corner[2])) return ResultOfStrangeLine();
        // A word other than MIN lands in mMaximum even when it is not MAX. That does no harm,
        // because the wrong word ends the reading with kFailed and only bFinish uses the corners.
        const bool isMinimum = bGxEqualNoCase(word, "MIN");
        (isMinimum ? mMinimum : mMaximum) = corner;
        return unless(isMinimum || bGxEqualNoCase(word, "MAX"));
    }

    bool bReadTitle(std::string_view line) {
        constexpr std::string_view kKeyword = "TITLE";
        constexpr size_t kLongestTitle = 1023;
        if (!bGxEqualNoCase(line.substr(0, kKeyword.size()), kKeyword)) return false;
        if (CGxTextScanner scanner(line); scanner.bTake(kKeyword) && scanner.bTake("\"")) {
            // The title ends at the next quote, or at the end of the line or after 1023 characters
            // if there is none. An empty title leaves an earlier one in place.
            const std::string_view quoted = line.substr(line.find('"') + 1, kLongestTitle);
            if (!quoted.empty() && !quoted.starts_with('"')) mTitle = quoted.substr(0, quoted.find('"'));
        }
        // The line counts as read even if no quoted title was found in it.
        return true;
    }

    bool bReadInputRange(std::string_view line) {
        CGxTextScanner scanner(line);
        if (!scanner.bTake("LUT_")) return false;
        const std::string_view word = scanner.TakeWord();
        float low, high;
        if (!(bGxEqualNoCase(word, "1D_INPUT_RANGE") || bGxEqualNoCase(word, "3D_INPUT_RANGE")) ||
            !scanner.bTakeNumbers(low, high))
            return false;
        // One pair of numbers serves all three channels: a range of 0 to 2 gives the corners 0 0 0
        // and 2 2 2.
        mMinimum = {low, low, low, 1};
        mMaximum = {high, high, high, 1};
        return true;
    }

    bool bStartTable(SSizeLine declared) {
        // A second size line fails here, since mNext is already set. The request is asked before
        // bMakeTable, so a refused kind leaves the LUT as it was.
        if (mNext || !mRequest.bAccepts(declared.is3D) ||
            !bMakeTable(mLUT, declared.size, declared.is3D, nMostTriples(mRest)))
            return false;
        mNext = mLUT.pfGetWritableTable();
        mEnd = mNext + 4 * mLUT.nGetEntryCount();
        return true;
    }

    bool bFinish() {
        // One of two tables alone would give wrong colours without a word.
        for (std::string_view line; bGxTakeLine(mRest, line);)
            if (SizeIn(line) && line.find("INPUT_RANGE") == line.npos) return false;
        // Domain and name are set only after the remaining lines have passed. Those lines are
        // searched for a second size and otherwise ignored, so a DOMAIN line behind the last entry
        // has no effect.
        mLUT.SetDomain(mMinimum, mMaximum);
        if (!mTitle.empty()) mLUT.SetName(CGxString(mTitle));
        return true;
    }

    CGx3DLUT& mLUT;
    std::string_view mRest;
    const SRequest mRequest;
    // Points into the text given to the constructor, which has to outlive the reader.
    std::string_view mTitle;
    CGx3DLUT::Float4 mMinimum = {0, 0, 0, 1};
    CGx3DLUT::Float4 mMaximum = {1, 1, 1, 1};
    float* mNext = nullptr; ///< null until the size is declared
    float* mEnd = nullptr;
};

} // namespace

EResult ReadKeywords(CGx3DLUT& lut, std::string_view text, SRequest request) {
    return CKeywordReader(lut, text, request).Read();
}

} // namespace Tinctora::GxLUTForms
