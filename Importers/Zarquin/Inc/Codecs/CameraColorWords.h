#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace Zarquin {

/** Turns the words by which cameras name their colours into colour codes. Words are compared exactly, letter case
 *  included; an empty word is passed over. The codes are changed only where a word is known; primaries and matrix that
 *  are still unspecified (2) then follow from the gamma word.
 *  Answers 0, with `resolved` set, when the gamma word is known, and 3 otherwise. */
uint32_t LookupCameraColorCodes(std::string_view primariesWord, std::string_view gammaWord, std::string_view matrixWord,
                                uint32_t& primaries, uint32_t& transfer, uint32_t& matrix, bool& resolved);

/// Looks for V-Log and V-Gamut in the lines of a Panasonic camera's metadata. Codes and answer as above.
uint32_t DetectPanasonicVLog(std::string_view text, uint32_t& primaries, uint32_t& transfer, uint32_t& matrix,
                             bool& resolved);

/// Cuts a text at any of the delimiters. The text must outlive the tokenizer.
class StringTokenizer {
public:
    /// `skipRepeated` takes a run of one and the same delimiter for a single one.
    StringTokenizer(std::string_view text, std::string_view delimiters, bool skipRepeated);
    /// The next piece; empty at the end, and between two delimiters.
    std::string Next();

private:
    static constexpr size_t kDone = std::string_view::npos;

    std::string_view mText;
    std::string mDelimiters;
    size_t mPosition;
    bool mSkipRepeated;
};

} // namespace Zarquin
