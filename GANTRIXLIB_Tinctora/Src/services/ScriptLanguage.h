#pragma once

// What the script's two compilers and its interpreter share.

#include "foundation/GxAscii.h"
#include "services/GxScriptParser.h"

#include <cmath>

namespace ScriptLanguage {

/// Both compilers call themselves for each level, and a script is outside input.
constexpr unsigned kMaxDepth = 256;
constexpr char kNestedTooDeeply[] = "Nested too deeply.";
constexpr char kOutOfMemory[] = "Out of memory.";

/// What is smaller counts as zero.
constexpr double kTolerance = 1e-12;
inline bool bIsTrue(double fValue) { return std::fabs(fValue) > kTolerance; }

/// Writes the message, if anybody wants it, and answers false.
bool bFail(char* pcError, std::string_view message);
/// What a routine wrote, which may be nothing.
inline const char* pcCause(const char* pcMessage) { return *pcMessage ? pcMessage : "Unspecified error."; }

/// Leaves a compiler from any depth.
struct SSyntaxError {
    std::string sMessage;
    size_t nOffset;
};

constexpr bool bStartsName(char c) { return bGxIsLetter(c) || c == '_'; }
constexpr bool bContinuesName(char c) { return bStartsName(c) || bGxIsDigit(c); }
/// 0 to 3, or -1.
int nGetComponent(char cLetter);

struct SOperator {
    std::string_view symbol;
    unsigned nPrecedence;
    CGxScriptParser::SFunction function;
};
constexpr unsigned kCallPrecedence = 22;
/// The one with the longest symbol that `text` begins with, or null.
const SOperator* poFindOperator(std::string_view text, uint32_t nOperands);

/** A place in a text. Behind the end lie zeros. */
struct CReader {
    std::string_view text;
    size_t nAt = 0;

    bool bAtEnd() const { return nAt >= text.size(); }
    char cPeek(size_t nAhead = 0) const { return nAt + nAhead < text.size() ? text[nAt + nAhead] : '\0'; }
    std::string_view Rest() const { return text.substr(nAt); }
    std::string_view Since(size_t nStart) const { return text.substr(nStart, nAt - nStart); }
    bool bTake(char c) { return cPeek() == c && ++nAt; }
    std::string_view TakeName();
    /// Passes over blanks and comments.
    void Skip();
};

} // namespace ScriptLanguage
