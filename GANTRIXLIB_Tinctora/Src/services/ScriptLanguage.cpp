/*
 * Supplies the operators, built-in functions and constants of a small expression language, and the
 * reader steps that take a name or skip blanks and comments. An operator or function reads its
 * arguments from an array of doubles and writes its result over the first one. It answers false on
 * failure, with a message for the caller's buffer. Logical and bitwise operators work on 32-bit
 * integers, so their operands are truncated first. Lookups go through the tables from the top,
 * which makes the order of the operators significant.
 */
#include "services/ScriptLanguage.h"

#include <algorithm>
#include <numbers>

namespace ScriptLanguage {
namespace {

using SFunction = CGxScriptParser::SFunction;

/// As the processor truncates: what does not fit, and not-a-number, becomes the lowest integer.
int32_t nTruncate(double fValue) {
    // The limits lie one beyond the integer range because a fraction may still truncate into it:
    // 2147483647.9 gives 2147483647. Not-a-number fails both comparisons, which keeps it away from
    // a cast that would be undefined.
    return fValue > INT32_MIN - 1.0 && fValue < INT32_MAX + 1.0 ? static_cast<int32_t>(fValue) : INT32_MIN;
}

/// `Formula` is a lambda without captures that takes the arguments as an array.
template <class Formula>
constexpr SFunction Of(uint32_t nArguments, Formula) {
    // Formula{} makes the lambda anew from its type, so the wrapper needs no capture. The comma
    // stores the result and then answers true, since a plain formula cannot fail.
    return {[](double* x, char*) { return x[0] = Formula{}(x), true; }, nArguments};
}
// The result is an expression over x[0], x[1] and so on, and a truth value becomes 1 or 0. A comma
// in it must stand inside parentheses, or the preprocessor takes it for another argument.
#define FORMULA(nArguments, result) Of(nArguments, [](const double* x) -> double { return result; })

template <bool kRemainder>
bool bDivide(double* x, char* pcError) {
    // A divisor nearer to 0 than kTolerance counts as zero, and x[0] is then left as it was. For
    // the remainder, fmod keeps the sign of the dividend: -7 and 3 give -1.
    if (std::fabs(x[1]) < kTolerance) return bFail(pcError, "Division by zero.");
    x[0] = kRemainder ? std::fmod(x[0], x[1]) : x[0] / x[1];
    return true;
}

template <bool kDecimal>
bool bLogarithm(double* x, char* pcError) {
    const bool bPositive = x[0] > kTolerance;
    // A refused argument leaves 0 as the result, besides the message and the false answer.
    x[0] = !bPositive ? 0 : kDecimal ? std::log10(x[0]) : std::log(x[0]);
    return bPositive || bFail(pcError, kDecimal ? "Non-positive value passed to function log10()."
                                                : "Non-positive value passed to function log().");
}

// A symbol stands before those that it begins with.
constexpr SOperator kOperators[] = {
    {"||", 1, FORMULA(2, nTruncate(x[0]) || nTruncate(x[1]))},
    {"&&", 2, FORMULA(2, nTruncate(x[0]) && nTruncate(x[1]))},
    {"|", 3, FORMULA(2, nTruncate(x[0]) | nTruncate(x[1]))},
    {"^", 4, FORMULA(2, nTruncate(x[0]) ^ nTruncate(x[1]))},
    {"&", 5, FORMULA(2, nTruncate(x[0]) & nTruncate(x[1]))},
    {"!=", 6, FORMULA(2, !(std::fabs(x[0] - x[1]) < kTolerance))},
    {"==", 7, FORMULA(2, std::fabs(x[0] - x[1]) < kTolerance)},
    {">>", 12, FORMULA(2, nTruncate(x[0]) >> (nTruncate(x[1]) & 31))},
    {"<<", 13, FORMULA(2, nTruncate(x[0]) << (nTruncate(x[1]) & 31))},
    {">=", 8, FORMULA(2, x[0] >= x[1])},
    {">", 9, FORMULA(2, x[0] > x[1])},
    {"<=", 10, FORMULA(2, x[0] <= x[1])},
    {"<", 11, FORMULA(2, x[0] < x[1])},
    {"-", 14, FORMULA(2, x[0] - x[1])},
    {"+", 15, FORMULA(2, x[0] + x[1])},
    {"%", 16, {bDivide<true>, 2}},
    {"/", 17, {bDivide<false>, 2}},
    {"*", 18, FORMULA(2, x[0] * x[1])},
    {"-", 19, FORMULA(1, -x[0])},
    {"~", 20, FORMULA(1, ~nTruncate(x[0]))},
    {"!", 21, FORMULA(1, !bIsTrue(x[0]))},
};

template <class Value>
struct SNamed {
    std::string_view name;
    Value value;
};

// Angles are in radians, as in the standard library. The arguments of clamp are value, low and
// high: 5, 1, 3 gives 3, and 0, 1, 3 gives 1. Halves round upward, so round turns -2.5 into -2.
// Both int and trunc are limited to 32 bits by nTruncate.
constexpr SNamed<SFunction> kFunctions[] = {
    {"abs", FORMULA(1, std::fabs(x[0]))},
    {"acos", FORMULA(1, std::acos(x[0]))},
    {"arccos", FORMULA(1, std::acos(x[0]))},
    {"arcsin", FORMULA(1, std::asin(x[0]))},
    {"arctan", FORMULA(1, std::atan(x[0]))},
    {"arctan2", FORMULA(2, std::atan2(x[0], x[1]))},
    {"asin", FORMULA(1, std::asin(x[0]))},
    {"atan", FORMULA(1, std::atan(x[0]))},
    {"atan2", FORMULA(2, std::atan2(x[0], x[1]))},
    {"bool", FORMULA(1, bIsTrue(x[0]))},
    {"ceil", FORMULA(1, std::ceil(x[0]))},
    {"clamp", FORMULA(3, x[0] > x[1] ? std::min(x[0], x[2]) : x[1])},
    {"cos", FORMULA(1, std::cos(x[0]))},
    {"cosh", FORMULA(1, std::cosh(x[0]))},
    {"exp", FORMULA(1, std::exp(x[0]))},
    {"floor", FORMULA(1, std::floor(x[0]))},
    {"inrange", FORMULA(3, x[1] <= x[0] && x[0] <= x[2])},
    {"int", FORMULA(1, nTruncate(x[0]))},
    {"ldexp", FORMULA(2, std::ldexp(x[0], nTruncate(x[1])))},
    {"log", {bLogarithm<false>, 1}},
    {"log10", {bLogarithm<true>, 1}},
    {"max", FORMULA(2, std::max(x[0], x[1]))},
    {"min", FORMULA(2, std::min(x[0], x[1]))},
    {"pow", FORMULA(2, std::pow(x[0], x[1]))},
    {"round", FORMULA(1, std::floor(x[0] + 0.5))},
    {"sin", FORMULA(1, std::sin(x[0]))},
    {"sinh", FORMULA(1, std::sinh(x[0]))},
    {"sqrt", FORMULA(1, std::sqrt(x[0]))},
    {"tan", FORMULA(1, std::tan(x[0]))},
    {"tanh", FORMULA(1, std::tanh(x[0]))},
    {"trunc", FORMULA(1, nTruncate(x[0]))},
};

constexpr SNamed<double> kConstants[] = {{"true", 1}, {"false", 0}, {"null", 0}, {"pi", std::numbers::pi}};

// The whole name must match, though not its case. The answer points into a static table and stays
// valid; it is null for an unknown name.
template <class Value, size_t kCount>
const Value* pFind(const SNamed<Value> (&table)[kCount], std::string_view name) {
    for (const auto& row : table)
        if (bGxEqualNoCase(row.name, name)) return &row.value;
    return nullptr;
}

} // namespace

bool bFail(char* pcError, std::string_view message) {
    // The message is cut to kErrorSize - 1 characters, and copy answers how many it wrote, which
    // is where the zero belongs. The buffer must therefore hold kErrorSize characters; a null one
    // drops the message.
    if (pcError) pcError[message.copy(pcError, CGxScriptParser::kErrorSize - 1)] = '\0';
    return false;
}

int nGetComponent(char cLetter) {
    // Two sets of four letters share the components 0 to 3, hence the modulo: g is found at place
    // 5 and gives 1, the same as y.
    const size_t nPlace = std::string_view("xyzwrgba").find(GxToLower(cLetter));
    return nPlace == std::string_view::npos ? -1 : static_cast<int>(nPlace % 4);
}

// The text may go on behind the symbol. The operand count separates symbols with two meanings: a
// minus is a subtraction with 2 and a negation with 1.
const SOperator* poFindOperator(std::string_view text, uint32_t nOperands) {
    for (const SOperator& row : kOperators)
        if (row.function.nArguments == nOperands && text.starts_with(row.symbol)) return &row;
    return nullptr;
}

// Answers an empty view, without moving, when no name character comes next. It does not check
// whether a name may begin with the first one.
std::string_view CReader::TakeName() {
    const size_t nStart = nAt;
    while (bContinuesName(cPeek())) ++nAt;
    return Since(nStart);
}

void CReader::Skip() {
    const auto skipCommentUpTo = [this](std::string_view end) {
        // Searching from behind the two opening characters keeps the star of a block comment's
        // opening from also serving as its end. An unclosed comment runs to the end of the text.
        const size_t nEnd = text.find(end, nAt + 2);
        nAt = nEnd == text.npos ? text.size() : nEnd + end.size();
    };
    for (;;) {
        // When only blanks remain the search answers npos, and the minimum turns that into the end
        // of the text.
        nAt = std::min(text.find_first_not_of(CGxString::kBlanks, nAt), text.size());
        if (Rest().starts_with("//"))
            skipCommentUpTo("\n");
        else if (Rest().starts_with("/*"))
            skipCommentUpTo("*/");
        else
            return;
    }
}

} // namespace ScriptLanguage

const CGxScriptParser::SFunction* CGxScriptParser::poFindBuiltInFunction(std::string_view name) {
    return ScriptLanguage::pFind(ScriptLanguage::kFunctions, name);
}

const double* CGxScriptParser::pfFindConstant(std::string_view name) {
    return ScriptLanguage::pFind(ScriptLanguage::kConstants, name);
}
