#include "services/ScriptLanguage.h"

#include <algorithm>
#include <charconv>

using namespace ScriptLanguage;

/** Turns one expression into postfix code. Throws SSyntaxError. */
class CGxScriptParser::CExpressionCompiler {
public:
    CExpressionCompiler(const CGxScriptParser& parser, std::string_view text, const CVariableIndex& scope,
                        bool bValueRequired)
        : mParser(parser), mScope(scope), mValueRequired(bValueRequired), mReader{text} {}

    SExpression Compile() {
        ReadGroup(0, 0);
        return std::move(mExpression);
    }

private:
    enum class Expected { Operand, Operator, Arguments, End };

    /// The whole expression, or what lies between two parentheses.
    struct SGroup {
        size_t nFirstPending;
        uint32_t nArgumentsLeft;
        Expected eNext = Expected::Operand;
        unsigned nLastPrecedence = 0;

        bool bMayOpen() const { return eNext == Expected::Operand || eNext == Expected::Arguments; }
    };

    [[noreturn]] void Fail(const char* pcMessage) const { throw SSyntaxError{pcMessage, mBehindParenthesis}; }

    bool bTakeParenthesis(char c) {
        if (!mReader.bTake(c)) return false;
        mBehindParenthesis = mReader.nAt;
        return true;
    }

    void ReadGroup(unsigned nLevel, uint32_t nArguments) {
        if (nLevel > kMaxDepth) Fail(kNestedTooDeeply);
        SGroup group{mPending.size(), nArguments};
        for (mReader.Skip(); !mReader.bAtEnd() && mReader.cPeek() != ')'; mReader.Skip()) ReadToken(group, nLevel);

        if (mReader.bAtEnd()) {
            if (group.bMayOpen()) Fail("Unexpected end of expression.");
            if (nLevel > 0) Fail("Syntax error: missing right parenthesis.");
        } else {
            RequireOperandBefore(group);
            if (nLevel == 0) Fail("Syntax error: no matching left parenthesis.");
            if (group.nArgumentsLeft > 1) Fail("Too few arguments for this function");
            bTakeParenthesis(')');
        }
        Flush(group);
    }

    void ReadToken(SGroup& group, unsigned nLevel) {
        const char c = mReader.cPeek();
        if (c == '(') return ReadInnerGroup(group, nLevel + 1);
        if (c == ',') return ReadComma(group);
        if (bGxIsDigit(c) || c == '.') {
            RequireOperandExpected(group);
            return Append(group, {.fNumber = mReader.Rest().starts_with("0x") ? fReadHexadecimal() : fReadDecimal()});
        }
        if (bStartsName(c)) return ReadName(group);
        if (std::string_view("-~!*/%+<>=&^|?:").find(c) == std::string_view::npos)
            Fail("Invalid character in expression.");
        ReadOperator(group);
    }

    void ReadInnerGroup(SGroup& group, unsigned nLevel) {
        if (!group.bMayOpen()) Fail("Misplaced left parenthesis.");
        const SFunction called = group.eNext == Expected::Arguments ? mPending.back() : SFunction{};
        bTakeParenthesis('(');
        ReadGroup(nLevel, called.nArguments);
        group.eNext = called.bReturnsValue ? Expected::Operator : Expected::End;
    }

    void ReadComma(SGroup& group) {
        RequireOperandBefore(group);
        if (group.nArgumentsLeft == 0) Fail("Syntax error: comma outside function call.");
        if (group.nArgumentsLeft == 1) Fail("Too many arguments passed to function.");
        ++mReader.nAt;
        Flush(group);
        group = {group.nFirstPending, group.nArgumentsLeft - 1};
    }

    void ReadOperator(SGroup& group) {
        const bool bBinary = group.eNext == Expected::Operator;
        const SOperator* const poOperator = poFindOperator(mReader.Rest(), bBinary ? 2 : 1);
        if (!bBinary && (!poOperator || mReader.Rest().starts_with("!="))) Fail("Syntax error: operator not expected.");
        if (!poOperator) {
            switch (mReader.cPeek()) {
            case '~':
                Fail("Syntax error: unary operator (~) not expected.");
            case '!':
                Fail("Syntax error: unary operator (!) not expected.");
            case '=':
                Fail("Syntax error: assignments not allowed.");
            default:
                Fail("Unsupported operator.");
            }
        }
        mReader.nAt += poOperator->symbol.size();
        // What stands before a unary operator still waits for its operand.
        if (bBinary && poOperator->nPrecedence < group.nLastPrecedence) Flush(group);
        mPending.push_back(poOperator->function);
        group.nLastPrecedence = poOperator->nPrecedence;
        group.eNext = Expected::Operand;
    }

    void ReadName(SGroup& group) {
        const size_t nStart = mReader.nAt;
        const std::string_view name = mReader.TakeName();
        if (const uint32_t nVariable = mScope.nFind(name); nVariable != kNone) {
            RequireOperandExpected(group);
            mExpression.bConstant &= mParser.mVariables[nVariable].bConstant;
            return Append(group, {.nVariable = nVariable, .nComponent = nReadComponent()});
        }
        if (const double* const pfConstant = pfFindConstant(name)) {
            RequireOperandExpected(group);
            return Append(group, {.fNumber = *pfConstant});
        }
        if (mReader.bTake('.')) mReader.TakeName();
        ReadCall(group, mReader.Since(nStart));
    }

    int nReadComponent() {
        if (!mReader.bTake('.')) return 0;
        const std::string_view letter = mReader.TakeName();
        const int nComponent = letter.size() == 1 ? nGetComponent(letter[0]) : -1;
        if (nComponent < 0) Fail("Syntax error: invalid vector coordinate.");
        return nComponent;
    }

    void ReadCall(SGroup& group, std::string_view name) {
        const SFunction* poFunction = mParser.poFindHostFunction(name);
        if (poFunction) {
            mExpression.bUsesHostFunction = true;
            mExpression.bConstant = false;
        } else if (!(poFunction = poFindBuiltInFunction(name))) {
            Fail("Unknown identifier.");
        }
        if (group.eNext != Expected::Operand) Fail("Syntax error: missing operator.");
        if (!poFunction->bReturnsValue && (mValueRequired || !mExpression.code.empty() || !mPending.empty()))
            Fail("Function without return value used in expression.");
        mPending.push_back(*poFunction);
        group.nLastPrecedence = kCallPrecedence;
        group.eNext = Expected::Arguments;
        if (poFunction->nArguments > 0) return;

        mReader.Skip();
        if (!bTakeParenthesis('(')) Fail("Expected left parenthesis after function name");
        mReader.Skip();
        if (!bTakeParenthesis(')')) Fail("Too many arguments passed to function");
        group.eNext = poFunction->bReturnsValue ? Expected::Operator : Expected::End;
    }

    double fReadHexadecimal() {
        constexpr size_t kMaxDigits = 8;
        mReader.nAt += 2;
        const std::string_view digits = mReader.Rest().substr(0, mReader.Rest().find_first_not_of("0123456789abcdef"));
        if (digits.size() > kMaxDigits) Fail("Value too large.");
        mReader.nAt += digits.size();
        uint32_t nValue = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), nValue, 16);
        return nValue;
    }

    double fReadDecimal() {
        constexpr size_t kMaxLength = 255;
        std::string number;
        for (;; ++mReader.nAt) {
            const char c = mReader.cPeek() == 'd' ? 'e' : mReader.cPeek();
            const bool bSignOfExponent = (c == '+' || c == '-') && number.ends_with('e');
            if (!bGxIsDigit(c) && c != '.' && c != 'e' && !bSignOfExponent) break;
            if (number.size() == kMaxLength) Fail("Number too long.");
            number += c;
        }
        if (std::count(number.begin(), number.end(), '.') > 1 || std::count(number.begin(), number.end(), 'e') > 1 ||
            number.ends_with('+') || number.ends_with('-'))
            Fail("Invalid number.");
        double fValue = 0;
        if (std::from_chars(number.data(), number.data() + number.size(), fValue).ec != std::errc::result_out_of_range)
            return fValue;
        return number.find('-') == number.npos ? HUGE_VAL : 0;
    }

    void RequireOperandBefore(const SGroup& group) const {
        if (group.eNext != Expected::Operator) Fail("Syntax error: missing operand.");
    }

    void RequireOperandExpected(const SGroup& group) const {
        if (group.eNext == Expected::Arguments) Fail("Syntax error: missing parenthesis.");
        if (group.eNext != Expected::Operand) Fail("Syntax error: missing operator.");
    }

    void Append(SGroup& group, const SCodeItem& operand) {
        mExpression.code.push_back(operand);
        group.eNext = Expected::Operator;
    }

    void Flush(const SGroup& group) try {
        for (; mPending.size() > group.nFirstPending; mPending.pop_back())
            mExpression.code.push_back({.call = mPending.back()});
    } catch (const std::bad_alloc&) {
        Fail("Internal parser error (error while building code).");
    }

    const CGxScriptParser& mParser;
    const CVariableIndex& mScope;
    const bool mValueRequired;
    CReader mReader;
    size_t mBehindParenthesis = 0; ///< where errors are said to lie
    std::vector<SFunction> mPending;
    SExpression mExpression;
};

bool CGxScriptParser::bCompileExpression(std::string_view text, const CVariableIndex& scope, bool bValueRequired,
                                         SExpression& expression, unsigned& nErrorOffset, char* pcError) try {
    expression = CExpressionCompiler(*this, text, scope, bValueRequired).Compile();
    for (const SCodeItem& item : expression.code)
        if (item.nVariable != kNone) mVariables[item.nVariable].bUsed = true;
    return true;
} catch (const SSyntaxError& error) {
    nErrorOffset = static_cast<unsigned>(error.nOffset);
    return bFail(pcError, error.sMessage);
} catch (const std::bad_alloc&) {
    nErrorOffset = 0;
    return bFail(pcError, kOutOfMemory);
}
