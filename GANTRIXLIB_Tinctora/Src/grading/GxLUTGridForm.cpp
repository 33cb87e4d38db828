// ".3dl" files: the input codes of the grid's points, then three integers for each point, with blue fastest.
//
//     3DMESH
//     Mesh 2 12
//     0 256 512 768 1023
//     0 0 0

#include "grading/GxLUTForms.h"

#include "foundation/GxAscii.h"
#include "grading/GxTextScanner.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <vector>

namespace Tinctora::GxLUTForms {

namespace {

constexpr uint32_t kTenBitWhite = 1023;
constexpr uint32_t kMostInputBits = 7;
constexpr uint32_t kMostOutputBits = 31;
constexpr uint32_t kFewestGridPoints = 4; ///< unless a header declares less
constexpr uint32_t kMostInputCodes = 4096;

using Codes = std::vector<uint32_t>;

/// Nothing unless the line is all numbers that do not fall. It stops at one more than a grid can have.
std::optional<Codes> CodesIn(std::string_view line) {
    Codes codes;
    uint32_t code = 0;
    for (CGxTextScanner words(line); !words.bIsAtEnd();) {
        const uint32_t before = code;
        CGxTextScanner word(words.TakeWord());
        if (!word.bTakeNumber(code) || !word.bIsAtEnd() || code < before) return std::nullopt;
        if (codes.size() <= CGx3DLUT::kMax3DSize) codes.push_back(code);
    }
    return codes;
}

// Allows one code of difference for rounding. With 1024 codes and 5 points the exact places are 0,
// 255.75, 511.5, 767.25 and 1023, so 0 256 512 768 1023 is even and needs no shaper.
bool bIsEven(const Codes& codes, uint32_t codeCount) {
    for (size_t i = 0; i < codes.size(); ++i)
        if (std::abs(double(i) * (codeCount - 1) / double(codes.size() - 1) - codes[i]) > 1) return false;
    return true;
}

/// For each input code, where it lies in the grid: from 0 at the first point to 1 at the last.
bool bMakeShaper(CGx3DLUT& shaper, const Codes& codes, uint32_t codeCount) {
    if (!shaper.bSetSize(codeCount, /*is3D=*/false)) return false;
    float* entry = shaper.pfGetWritableTable();
    for (uint32_t code = 0; code < codeCount; ++code, entry += 4) {
        // The first point above `code`. The one before it is at most `code`, so the two differ and
        // the division below is never by zero, even with repeated codes. For codes 0 100 500 1023,
        // code 300 lies at 1 + 200 / 400 = 1.5 of 3 intervals, which is 0.5.
        const size_t next = std::upper_bound(codes.begin(), codes.end(), code) - codes.begin();
        double point = next == 0 ? 0 : double(next - 1);
        if (next > 0 && next < codes.size()) point += double(code - codes[next - 1]) / (codes[next] - codes[next - 1]);
        std::fill_n(entry, 3, float(point / double(codes.size() - 1)));
        entry[3] = 1;
    }
    return true;
}

// A fourth number makes the line a list of codes instead.
bool bIsPoint(std::string_view line, uint32_t (&values)[3]) {
    CGxTextScanner scanner(line);
    uint32_t fourth;
    return scanner.bTakeNumbers(values[0], values[1], values[2]) && !scanner.bTakeNumber(fourth);
}

/// A line of three input codes looks like a point. Only the count of lines tells.
bool bStartsWithThreeCodes(std::string_view text) {
    constexpr uint32_t kPoints = 3 * 3 * 3;
    uint32_t codes[3], values[3], count = 0;
    for (std::string_view line; count <= kPoints + 1 && bGxTakeLine(text, line);) {
        if (line.starts_with('#')) continue;
        if (!bIsPoint(line, count == 0 ? codes : values)) break;
        ++count;
    }
    return count == kPoints + 1 && codes[0] < codes[1] && codes[1] < codes[2];
}

// Reads header lines until the size is known and a point turns up, then hands the rest to
// bReadPoints. The size may come from a header or a comment, or from counting the input codes,
// which then replaces a declared one.
class CGridReader {
public:
    CGridReader(CGx3DLUT& lut, std::string_view text, SRequest request) : mLUT(lut), mRest(text), mRequest(request) {}

    EResult Read() {
        std::string_view line;
        uint32_t values[3];
        for (std::string_view fromLine = mRest; bGxTakeLine(mRest, line); fromLine = mRest) {
            if (mSize > 0 && bIsPoint(line, values) && !(mSize == 3 && bStartsWithThreeCodes(fromLine))) {
                // Steps back to before this line, because it already holds the first point.
                mRest = fromLine;
                return ResultOf(bReadPoints() && bFinishGrid(mLUT, mShaper, mRequest));
            }
            if (const std::optional<EResult> result = ReadHeaderLine(line)) return *result;
        }
        // A known size means that the form was recognised, so a file without points has failed.
        return mSize > 0 ? EResult::kFailed : EResult::kOtherForm;
    }

private:
    /// Nothing when the reading goes on.
    std::optional<EResult> ReadHeaderLine(std::string_view line) {
        const auto unless = [](bool isSound, EResult result = EResult::kFailed) {
            return isSound ? std::nullopt : std::optional(result);
        };
        // Once the size is known, comments no longer matter and cannot make the reading fail.
        if (line.starts_with('#')) return unless(mSize > 0 || bReadComment(GxTrimmed(line.substr(1))));
        // A shaper exists only after a list of codes, and behind that only points and comments may
        // follow.
        if (mShaper.nGetSize() > 0) return EResult::kFailed;

        CGxTextScanner scanner(line);
        if (mSize == 0 && scanner.bTake("3DME")) {
            const std::string_view rest = scanner.TakeWord();
            return rest == "SH" || rest == "SHHW" ? unless(mRequest.bAccepts(/*is3D=*/true)) : EResult::kOtherForm;
        }
        // "Mesh 2 12" declares 5 points and a white of 4095. The limits are tested first and keep
        // the shifts within 32 bits.
        if (uint32_t in, out; mSize == 0 && scanner.bTake("Mesh") && scanner.bTakeNumbers(in, out))
            return unless(in <= kMostInputBits && out >= 1 && out <= kMostOutputBits &&
                          bDeclare((1u << in) + 1, (1u << out) - 1));
        // A line that fits nothing says that this is another form, while a bad header above is a
        // failure.
        return unless(bParseGridLine(line, /*strict=*/true), EResult::kOtherForm);
    }

    bool bReadComment(std::string_view comment) {
        const bool wantsCube = mRequest.bAccepts(/*is3D=*/true);
        uint32_t a, b, c;
        // Neither of these comments names an output depth, so white is taken as 1023.
        if (CGxTextScanner size(comment); size.bTake("LUT_SIZE") && size.bTake(":") && size.bTakeNumbers(a, b, c))
            return wantsCube && a == b && a == c && bDeclare(a, kTenBitWhite);
        // Here the intervals are counted: 32 entries mean 33 points.
        if (CGxTextScanner entries(comment); entries.bTake("entries") && entries.bTake("=") && entries.bTakeNumber(a))
            return wantsCube && a <= 1u << kMostInputBits && std::has_single_bit(a) && bDeclare(a + 1, kTenBitWhite);
        return comment.empty() || !bGxIsDigit(comment.front()) || bParseGridLine(comment, /*strict=*/false);
    }

    bool bDeclare(uint32_t size, uint32_t white) {
        mSize = size;
        mWhite = white;
        return size >= 2 && size <= CGx3DLUT::kMax3DSize;
    }

    /// Unless `strict`, a line that is no list of codes is passed over: a comment may be a year or a date.
    bool bParseGridLine(std::string_view line, bool strict) {
        const std::optional<Codes> codes = CodesIn(line);
        // Fewer than four codes count only when a header has declared just that many.
        if (!codes || (codes->size() < kFewestGridPoints && codes->size() != mSize)) return !strict;
        if (codes->size() > CGx3DLUT::kMax3DSize || codes->back() > kMostInputCodes) return false;
        // Last codes of 1023 and 1024 both give 1024 input codes.
        const uint32_t codeCount = std::bit_ceil(codes->back());
        mSize = uint32_t(codes->size());
        return bIsEven(*codes, codeCount) || bMakeShaper(mShaper, *codes, codeCount);
    }

    // The integers are stored as they come and scaled in a second pass, because white may depend
    // on the largest of them.
    bool bReadPoints() {
        if (!bMakeTable(mLUT, mSize, /*is3D=*/true, nMostTriples(mRest))) return false;
        float* const table = mLUT.pfGetWritableTable();
        uint32_t largest = 0;
        std::string_view line;
        for (size_t i = 0; i < mLUT.nGetEntryCount();) {
            if (!bGxTakeLine(mRest, line)) return false;
            if (line.starts_with('#')) continue;
            uint32_t values[3];
            if (!bIsPoint(line, values)) return false;
            // `i` moves on only here, so comments among the points do not shift the grid.
            std::copy_n(values, 3, pfEntryWithBlueFastest(table, mSize, i++));
            largest = std::max({largest, values[0], values[1], values[2]});
        }
        // Without a header, only the largest number tells the bit depth.
        const uint64_t white = mWhite.value_or(nWhiteThatHolds(std::max(largest, kTenBitWhite)));
        const float scale = 1 / float(white);
        for (float* entry = table; entry < table + 4 * mLUT.nGetEntryCount(); entry += 4) {
            for (size_t c = 0; c < 3; ++c) entry[c] *= scale;
            entry[3] = 1;
        }
        return true;
    }

    CGx3DLUT& mLUT;
    std::string_view mRest;
    const SRequest mRequest;
    CGx3DLUT mShaper;
    uint32_t mSize = 0; ///< until it is declared
    std::optional<uint64_t> mWhite;
};

} // namespace

EResult ReadIntegerGrid(CGx3DLUT& lut, std::string_view text, SRequest request) {
    return CGridReader(lut, text, request).Read();
}

} // namespace Tinctora::GxLUTForms
