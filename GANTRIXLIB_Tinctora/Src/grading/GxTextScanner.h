#pragma once

#include <cstdint>
#include <string_view>

namespace Tinctora {

/// Without a UTF-8 byte-order mark in front.
std::string_view GxWithoutByteOrderMark(std::string_view text);
/// Without blanks, tabs and line breaks at its ends.
std::string_view GxTrimmed(std::string_view text);
/// Takes the next line that holds anything off the front of `text`, trimmed. False when there is none.
bool bGxTakeLine(std::string_view& text, std::string_view& line);

/** Takes the fields of a line off its front, one by one and without a copy. Each operation first passes over blanks.
 *  What follows a field is not looked at. Numbers have a point, whatever the locale. */
class CGxTextScanner {
public:
    explicit CGxTextScanner(std::string_view text) : mRest(text) {}

    /// In exactly this spelling; false takes nothing.
    bool bTake(std::string_view literal);
    /// Up to the next blank; empty at the end.
    std::string_view TakeWord();
    /// Too large becomes infinite, too small 0.
    bool bTakeNumber(float& number);
    bool bTakeNumber(uint32_t& number);

    /// False when one is missing; those before it are written.
    template <class... Numbers>
    bool bTakeNumbers(Numbers&... numbers) {
        return (bTakeNumber(numbers) && ...);
    }
    bool bIsAtEnd();

private:
    void PassBlanks();
    void PassBlanksAndPlus();

    std::string_view mRest;
};

} // namespace Tinctora
