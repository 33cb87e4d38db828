#pragma once

#include "foundation/GxString.h"

#include <cfloat>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

/** The engine's small language, and the store of named values from which the kernels take their parameters.
 *
 *  A variable has four doubles. "gain.y" or "gain.g" names the second, "gain" the first; letter case never counts.
 *  A script consists of assignments, which declare their variable, calls, `if`, `else`, `while`, `break`, `continue`
 *  and blocks. The operators are those of C, but USE BRACKETS: each has a rank of its own, equal ranks group to the
 *  right (10 - 3 - 2 is 9), and a lower rank closes all that stands before it (1 + 2 * 3 / 7 is 1).
 *
 *  `pcError` is null or has room for `kErrorSize` characters. One thread uses a parser at a time; a copy has variables
 *  and a script of its own. */
class CGxScriptParser {
public:
    static constexpr size_t kErrorSize = 256;
    /// As the value of a declaration: none.
    static constexpr double kNoValue = DBL_MAX;
    /// What a run may take: a step for each statement that it comes to, and for each value, operator and call in that.
    static constexpr uint32_t kMaxSteps = 1 << 24;
    /// The whole message of a run that was stopped.
    static constexpr char kRunsTooLong[] = "The script runs too long.";

    /// Writes its result over the first argument; there is room for one also without arguments.
    using Routine = bool (*)(double* pfArguments, char* pcError);

    struct SFunction {
        Routine pfnRoutine = nullptr;
        uint32_t nArguments = 0;
        bool bReturnsValue = true;
    };

    CGxScriptParser() = default;
    CGxScriptParser(const CGxScriptParser&) = default;
    CGxScriptParser& operator=(const CGxScriptParser&) = default;
    virtual ~CGxScriptParser() = default;

    /// Makes a variable that outlives scripts and keeps its values from run to run; sets one that exists.
    bool bDeclareVariable(std::string_view name, char* pcError = nullptr, double fValue = kNoValue);
    /// The first value that a component is given becomes its initial one too. An unknown name is ignored.
    void SetVariable(std::string_view name, double fValue);
    /// `fDefault` for an unknown variable, 0 for a malformed name. The variables of blocks are unknown here.
    double fGetVariable(std::string_view name, double fDefault) const;
    /// Whether an expression has been compiled that reads it.
    bool bIsVariableUsed(std::string_view name) const;
    /// Whether the script may set it, in any component.
    bool bIsVariableAssigned(std::string_view name) const;
    /// Gives the declared variables their initial values back.
    void ResetDeclaredVariables();
    /// `base` points into `name`.
    static bool bSplitVariableName(std::string_view name, std::string_view& base, int& nComponent,
                                   char* pcError = nullptr);

    /// The name may hold one dot. It replaces an earlier function, and hides a built-in one.
    bool bDeclareFunction(std::string_view name, Routine pfnRoutine, uint32_t nArguments, bool bReturnsValue,
                          char* pcError = nullptr);
    bool bIsFunction(std::string_view name) const;

    /// One expression, at once. One that calls a declared function is only checked: true, and `fResult` stays.
    bool bEvaluate(std::string_view text, double& fResult, unsigned* pnErrorOffset = nullptr);

    /// Replaces the script; after a failure there is none. Constant initialisations outside loops are worked out now.
    bool bCompile(std::string_view text, unsigned* pnErrorOffset = nullptr, char* pcError = nullptr);
    /** The script's own variables start from their initial values. After a failure all keep what was stored until then.
     *  Runs that share `pnSteps` share one limit: each takes its steps off. */
    bool bRun(char* pcError = nullptr, uint32_t* pnSteps = nullptr);
    /// Forgets the script and its variables.
    void Reset();

private:
    class CExpressionCompiler;
    class CStatementCompiler;

    struct CVariable {
        double afInitial[4] = {};
        bool abHasInitial[4] = {};
        double afValue[4] = {};
        bool bHost = false;
        bool bConstant = false; ///< no statement compiled so far assigns it
        bool bUsed = false;

        void Set(int nComponent, double fValue);
        void RestoreInitial();
    };

    struct SNoCaseOrder {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };

    /// Variables are referred to by their place in `mVariables`, so that a copy's code finds the copy's.
    static constexpr uint32_t kNone = UINT32_MAX;

    /// A scope.
    struct CVariableIndex {
        std::map<std::string, uint32_t, SNoCaseOrder> places;
        const CVariableIndex* poEnclosing = nullptr;

        uint32_t nFind(std::string_view name) const;
    };

    /// A call when it has a routine, else a variable's component, else a number.
    struct SCodeItem {
        SFunction call{};
        uint32_t nVariable = kNone;
        int nComponent = 0;
        double fNumber = 0;
    };
    using Code = std::vector<SCodeItem>;

    struct SExpression {
        Code code;
        bool bConstant = true;
        bool bUsesHostFunction = false;
    };

    /// With a target an assignment. Else the run goes on at `nJump`, if there is one, unless the code gives true.
    struct SStatement {
        Code code{};
        uint32_t nTarget = kNone;
        int nComponent = 0;
        uint32_t nJump = kNone;
    };

    static const SFunction* poFindBuiltInFunction(std::string_view name);
    static const double* pfFindConstant(std::string_view name);
    const SFunction* poFindHostFunction(std::string_view name) const;

    bool bCompileExpression(std::string_view text, const CVariableIndex& scope, bool bValueRequired,
                            SExpression& expression, unsigned& nErrorOffset, char* pcError);
    /// A value is required unless `pfResult` is null.
    bool bExecuteCode(const Code& code, double* pfResult, char* pcError);

    std::vector<CVariable> mVariables;
    CVariableIndex mTopLevel;
    std::map<std::string, SFunction, SNoCaseOrder> mFunctions;
    std::vector<SStatement> mStatements;
    bool mLoaded = false;
    std::vector<double> mStack;
};
