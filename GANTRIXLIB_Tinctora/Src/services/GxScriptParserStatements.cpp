#include "services/ScriptLanguage.h"

#include <algorithm>

using namespace ScriptLanguage;

/** Turns a script into the parser's flat list of statements and jumps. Throws SSyntaxError. */
class CGxScriptParser::CStatementCompiler {
public:
    CStatementCompiler(CGxScriptParser& parser, std::string_view text) : mParser(parser), mReader{text} {}

    void Compile() try {
        for (mReader.Skip(); !mReader.bAtEnd(); mReader.Skip())
            CompileStatementOrBlock({mParser.mTopLevel, nullptr, 0});
    } catch (const std::bad_alloc&) {
        Fail(kOutOfMemory, mReader.nAt);
    }

private:
    struct SLoop {
        uint32_t nCondition;
        std::vector<uint32_t> breaks{};
    };

    /// Where a statement stands.
    struct SPlace {
        CVariableIndex& scope;
        SLoop* poLoop;
        unsigned nDepth;
    };

    [[noreturn]] static void Fail(std::string sMessage, size_t nOffset) {
        throw SSyntaxError{std::move(sMessage), nOffset};
    }

    void CompileStatementOrBlock(const SPlace& place) {
        mReader.Skip();
        const bool bBlock = mReader.bTake('{');
        for (;;) {
            mReader.Skip();
            if (mReader.bAtEnd()) Fail("Unexpected end of script", mReader.nAt);
            if (bBlock && mReader.bTake('}')) return;
            if (!mReader.bTake(';')) CompileStatement(place);
            if (!bBlock) return;
        }
    }

    std::string_view TakeWord() {
        const size_t nStart = mReader.nAt++;
        while (bContinuesName(mReader.cPeek()) || mReader.cPeek() == '.') ++mReader.nAt;
        return mReader.Since(nStart);
    }

    void CompileStatement(const SPlace& place) {
        const size_t nStart = mReader.nAt;
        if (mReader.cPeek() == '#') Fail("Unknown directive.", nStart);
        if (!bStartsName(mReader.cPeek())) Fail("Identifier expected.", nStart);
        const std::string_view word = TakeWord();
        if (bGxEqualNoCase(word, "if")) return CompileIf(place);
        if (bGxEqualNoCase(word, "while")) return CompileWhile(place);
        if (bGxEqualNoCase(word, "break")) return CompileJump(place, "break", nStart);
        if (bGxEqualNoCase(word, "continue")) return CompileJump(place, "continue", nStart);
        if (bGxEqualNoCase(word, "else")) Fail("Illegal 'else' without matching 'if'.", nStart);
        if (!mParser.bIsFunction(word)) return CompileAssignment(place, word, nStart);

        mReader.nAt = nStart;
        SExpression call = CompileUpToSemicolon(place, false);
        if (call.bUsesHostFunction) nAppend({.code = std::move(call.code)});
    }

    void CompileAssignment(const SPlace& place, std::string_view word, size_t nWordStart) {
        char acError[kErrorSize] = "";
        std::string_view base;
        int nComponent;
        if (!bSplitVariableName(word, base, nComponent, acError)) Fail(acError, nWordStart);
        uint32_t nTarget = place.scope.nFind(base);
        const bool bNew = nTarget == kNone;
        if (bNew) {
            nTarget = static_cast<uint32_t>(mParser.mVariables.size());
            mParser.mVariables.push_back({.bConstant = true});
            place.scope.places.emplace(base, nTarget);
        }
        mReader.Skip();
        if (mReader.bTake(';')) return;
        if (!mReader.bTake('=')) Fail("Assignment or semicolon expected.", mReader.nAt);

        const size_t nStart = mReader.nAt;
        SExpression value = CompileUpToSemicolon(place, true);
        const auto readsTarget = [nTarget](const SCodeItem& item) { return item.nVariable == nTarget; };
        if (bNew && std::any_of(value.code.begin(), value.code.end(), readsTarget))
            Fail("A variable can't be used to initialize itself.", nStart);
        if (bNew && value.bConstant && !place.poLoop) {
            double fValue;
            if (!mParser.bExecuteCode(value.code, &fValue, acError))
                Fail("An error occured while initializing '" + std::string(word) + "': " + pcCause(acError), nStart);
            return mParser.mVariables[nTarget].Set(nComponent, fValue);
        }
        nAppend({.code = std::move(value.code), .nTarget = nTarget, .nComponent = nComponent});
        mParser.mVariables[nTarget].bConstant = false;
    }

    void CompileIf(const SPlace& place) {
        const uint32_t nCondition = nCompileCondition(place, "if");
        CompilePart(place, place.poLoop);
        if (!bTakeElse()) return LeadHere(nCondition);
        const uint32_t nPastElse = nAppend({});
        LeadHere(nCondition);
        CompilePart(place, place.poLoop);
        LeadHere(nPastElse);
    }

    /// Of "elseif" it leaves the "if".
    bool bTakeElse() {
        constexpr std::string_view kElse = "else";
        mReader.Skip();
        const std::string_view word = CReader(mReader).TakeName();
        if (!bGxEqualNoCase(word, kElse) && !bGxEqualNoCase(word, "elseif")) return false;
        mReader.nAt += kElse.size();
        return true;
    }

    void CompileWhile(const SPlace& place) {
        SLoop loop{nCompileCondition(place, "while")};
        CompilePart(place, &loop);
        nAppend({.nJump = loop.nCondition});
        LeadHere(loop.nCondition);
        for (const uint32_t nBreak : loop.breaks) LeadHere(nBreak);
    }

    void CompileJump(const SPlace& place, const std::string& keyword, size_t nStart) {
        if (!place.poLoop) Fail("'" + keyword + "' found, but not in a loop.", nStart);
        const uint32_t nJump = nAppend({.nJump = place.poLoop->nCondition});
        if (keyword == "break") place.poLoop->breaks.push_back(nJump);
        mReader.Skip();
        if (!mReader.bTake(';')) Fail("Missing semicolon after '" + keyword + "'", mReader.nAt);
    }

    /// A then-part, an else-part or a loop's body.
    void CompilePart(const SPlace& outer, SLoop* poLoop) {
        if (outer.nDepth == kMaxDepth) Fail(kNestedTooDeeply, mReader.nAt);
        CVariableIndex scope{{}, &outer.scope};
        CompileStatementOrBlock({scope, poLoop, outer.nDepth + 1});
    }

    uint32_t nCompileCondition(const SPlace& place, const std::string& keyword) {
        mReader.Skip();
        if (!mReader.bTake('(')) Fail("strLeft parenthesis expected after '" + keyword + "'.", mReader.nAt);
        const size_t nStart = mReader.nAt;
        for (size_t nOpen = 1; nOpen > 0; ++mReader.nAt) {
            const char c = mReader.cPeek();
            if (mReader.bAtEnd() || c == '{' || c == '}' || c == ';') Fail("Missing right parenthesis.", mReader.nAt);
            nOpen += (c == '(') - (c == ')');
        }
        const size_t nEnd = mReader.nAt - 1;
        CReader inside{mReader.text.substr(0, nEnd), nStart};
        inside.Skip();
        if (inside.bAtEnd()) Fail("Expression expected.", nStart);
        return nAppend({.code = CompileExpression(place, nStart, nEnd, true).code});
    }

    SExpression CompileUpToSemicolon(const SPlace& place, bool bValueRequired) {
        const size_t nStart = mReader.nAt, nEnd = mReader.text.find(';', nStart);
        if (nEnd == mReader.text.npos) Fail("Missing semicolon.", mReader.text.size());
        mReader.nAt = nEnd + 1;
        return CompileExpression(place, nStart, nEnd, bValueRequired);
    }

    SExpression CompileExpression(const SPlace& place, size_t nStart, size_t nEnd, bool bValueRequired) {
        SExpression expression;
        unsigned nOffset;
        char acError[kErrorSize];
        if (!mParser.bCompileExpression(mReader.text.substr(nStart, nEnd - nStart), place.scope, bValueRequired,
                                        expression, nOffset, acError))
            Fail(acError, nStart + nOffset);
        return expression;
    }

    uint32_t nAppend(SStatement statement) try {
        mParser.mStatements.push_back(std::move(statement));
        return static_cast<uint32_t>(mParser.mStatements.size() - 1);
    } catch (const std::bad_alloc&) {
        Fail("Out of memory", mReader.nAt);
    }

    /// Makes a statement jump to the one that is compiled next.
    void LeadHere(uint32_t nStatement) {
        mParser.mStatements[nStatement].nJump = static_cast<uint32_t>(mParser.mStatements.size());
    }

    CGxScriptParser& mParser;
    CReader mReader;
};

bool CGxScriptParser::bCompile(std::string_view text, unsigned* pnErrorOffset, char* pcError) try {
    Reset();
    CStatementCompiler(*this, text).Compile();
    return mLoaded = true;
} catch (const SSyntaxError& error) {
    Reset();
    if (pnErrorOffset) *pnErrorOffset = static_cast<unsigned>(error.nOffset);
    return bFail(pcError, error.sMessage);
}
