/*
 * Turns colour words from camera metadata into numeric codes for primaries, transfer and matrix.
 * Both lookups work on codes the caller passes in, where 2 means unspecified, and return 0 when
 * resolved or 3 when not. LookupCameraColorCodes goes by exact words in tables, while
 * DetectPanasonicVLog searches free text line by line with StringTokenizer.
 */
#include "Codecs/CameraColorWords.h"

#include <algorithm>
#include <iterator>

namespace Zarquin {

namespace {

constexpr uint32_t kUnspecified = 2;
constexpr uint32_t kRec709 = 1;
constexpr uint32_t kResolved = 0, kNotResolved = 3;

struct ColorWord {
    std::string_view word;
    uint32_t code;
};
constexpr ColorWord kPrimaries[] = {{"rec2020", 9}, {"s-gamut", 1010}, {"s-gamut3", 1011}, {"s-gamut3-cine", 1012}};
constexpr ColorWord kMatrices[] = {{"rec709", kRec709}, {"rec2020ncl", 9}};

struct GammaWord {
    std::string_view word;
    uint32_t transfer;
    uint32_t impliedPrimaries;
};
// Several words share codes: s-log3 and s-log3-cine have the same transfer and differ just in the
// primaries they imply.
constexpr GammaWord kGammas[] = {
    {"s-log2", 1000, 1010}, {"others8", 1000, 1010},     {"s-log3", 1001, 1011},
    {"util4", 1001, 1011},  {"s-log3-cine", 1001, 1012}, {"util5", 1001, 1012},
};

template <class Row, size_t N>
const Row* Find(const Row (&table)[N], std::string_view word) {
    const auto found = std::ranges::find(table, word, &Row::word);
    return found == std::end(table) ? nullptr : found;
}

} // namespace

// The gamma word decides success; without a known one, primaries and matrix may already have
// changed but resolved is not set. Explicit primaries win over implied ones: s-log3-cine with
// primaries still at 2 gives 1012, but with rec2020 they stay 9.
uint32_t LookupCameraColorCodes(std::string_view primariesWord, std::string_view gammaWord, std::string_view matrixWord,
                                uint32_t& primaries, uint32_t& transfer, uint32_t& matrix, bool& resolved) {
    if (const ColorWord* found = Find(kPrimaries, primariesWord)) primaries = found->code;
    if (const ColorWord* found = Find(kMatrices, matrixWord)) matrix = found->code;
    const GammaWord* gamma = Find(kGammas, gammaWord);
    if (!gamma) return kNotResolved;

    transfer = gamma->transfer;
    if (primaries == kUnspecified) primaries = gamma->impliedPrimaries;
    if (matrix == kUnspecified) matrix = kRec709;
    resolved = true;
    return kResolved;
}

uint32_t DetectPanasonicVLog(std::string_view text, uint32_t& primaries, uint32_t& transfer, uint32_t& matrix,
                             bool& resolved) {
    constexpr uint32_t kVLog = 1010, kVGamut = 1020;
    StringTokenizer lines(text, "\n", true);
    for (std::string line = lines.Next(); !line.empty(); line = lines.Next()) {
        if (line.find("V-Log") != std::string::npos) transfer = kVLog;
        if (line.find("V-Gamut") != std::string::npos) primaries = kVGamut;
    }
    // The codes are tested, not the words found, so a code other than 2 that the caller passed in
    // counts as well.
    if (text.empty() || transfer == kUnspecified || primaries == kUnspecified) return kNotResolved;
    matrix = kRec709;
    resolved = true;
    return kResolved;
}

StringTokenizer::StringTokenizer(std::string_view text, std::string_view delimiters, bool skipRepeated)
    : mText(text), mDelimiters(delimiters), mPosition(text.empty() ? kDone : 0), mSkipRepeated(skipRepeated) {}

// An empty result marks the end, but also an empty token, as before a leading delimiter. With "\n"
// and skipRepeated, "a\n\nb" gives "a", moves mPosition from 2 to 3, then gives "b". A trailing
// delimiter adds no token.
std::string StringTokenizer::Next() {
    if (mPosition == kDone) return {};
    const size_t start = mPosition;
    const size_t end = mText.find_first_of(mDelimiters, start);
    if (end == std::string_view::npos) {
        mPosition = kDone;
        return std::string(mText.substr(start));
    }
    mPosition = end + 1;
    // Runs are skipped of a single delimiter only, not of a mixture.
    if (mSkipRepeated && mDelimiters.size() == 1) mPosition = mText.find_first_not_of(mDelimiters, mPosition);
    if (mPosition >= mText.size()) mPosition = kDone;
    return std::string(mText.substr(start, end - start));
}

} // namespace Zarquin
