#include "services/GxScriptParser.h"

#include "services/ScriptLanguage.h"

#include <algorithm>

using namespace ScriptLanguage;

void CGxScriptParser::CVariable::Set(int nComponent, double fValue) {
    afValue[nComponent] = fValue;
    if (abHasInitial[nComponent]) return;
    afInitial[nComponent] = fValue;
    abHasInitial[nComponent] = true;
}

void CGxScriptParser::CVariable::RestoreInitial() {
    for (int i = 0; i < 4; ++i)
        if (abHasInitial[i]) afValue[i] = afInitial[i];
}

bool CGxScriptParser::SNoCaseOrder::operator()(std::string_view a, std::string_view b) const {
    return a.size() != b.size() ? a.size() < b.size() : nGxCompareNoCase(a, b) < 0;
}

uint32_t CGxScriptParser::CVariableIndex::nFind(std::string_view name) const {
    for (const CVariableIndex* poScope = this; poScope; poScope = poScope->poEnclosing)
        if (const auto found = poScope->places.find(name); found != poScope->places.end()) return found->second;
    return kNone;
}

bool CGxScriptParser::bSplitVariableName(std::string_view name, std::string_view& base, int& nComponent,
                                         char* pcError) {
    const size_t nDot = name.find('.');
    if (nDot != name.rfind('.')) return bFail(pcError, "Too many dots in variable name.");
    nComponent = nDot == name.npos ? 0 : nDot + 2 == name.size() ? nGetComponent(name.back()) : -1;
    if (nComponent < 0) return bFail(pcError, "Invalid vector coordinate.");
    base = name.substr(0, nDot);
    if (base.empty() || !bStartsName(base[0]) || !std::all_of(base.begin(), base.end(), bContinuesName))
        return bFail(pcError, "Invalid character in variable name.");
    return true;
}

bool CGxScriptParser::bDeclareVariable(std::string_view name, char* pcError, double fValue) {
    std::string_view base;
    int nComponent;
    if (!bSplitVariableName(name, base, nComponent, pcError)) return false;
    uint32_t nPlace = mTopLevel.nFind(base);
    if (nPlace == kNone) {
        if (bIsFunction(base)) return bFail(pcError, "Variable name collides with an existing function.");
        nPlace = static_cast<uint32_t>(mVariables.size());
        mVariables.push_back({.bHost = true});
        mTopLevel.places.emplace(base, nPlace);
    }
    if (fValue != kNoValue) mVariables[nPlace].Set(nComponent, fValue);
    return true;
}

void CGxScriptParser::SetVariable(std::string_view name, double fValue) {
    std::string_view base;
    int nComponent;
    if (fValue == kNoValue || !bSplitVariableName(name, base, nComponent)) return;
    if (const uint32_t nPlace = mTopLevel.nFind(base); nPlace != kNone) mVariables[nPlace].Set(nComponent, fValue);
}

double CGxScriptParser::fGetVariable(std::string_view name, double fDefault) const {
    std::string_view base;
    int nComponent;
    if (!bSplitVariableName(name, base, nComponent)) return 0;
    const uint32_t nPlace = mTopLevel.nFind(base);
    return nPlace == kNone ? fDefault : mVariables[nPlace].afValue[nComponent];
}

bool CGxScriptParser::bIsVariableUsed(std::string_view name) const {
    std::string_view base;
    int nComponent;
    const uint32_t nPlace = bSplitVariableName(name, base, nComponent) ? mTopLevel.nFind(base) : kNone;
    return nPlace != kNone && mVariables[nPlace].bUsed;
}

bool CGxScriptParser::bIsVariableAssigned(std::string_view name) const {
    const uint32_t nPlace = mTopLevel.nFind(name);
    return nPlace != kNone && std::any_of(mStatements.begin(), mStatements.end(),
                                          [&](const SStatement& statement) { return statement.nTarget == nPlace; });
}

void CGxScriptParser::ResetDeclaredVariables() {
    for (CVariable& variable : mVariables)
        if (variable.bHost) variable.RestoreInitial();
}

bool CGxScriptParser::bDeclareFunction(std::string_view name, Routine pfnRoutine, uint32_t nArguments,
                                       bool bReturnsValue, char* pcError) {
    if (name.empty() || !bStartsName(name[0])) return bFail(pcError, "Function name starts with an invalid character.");
    for (size_t i = 0; i < name.size(); ++i) {
        if (name[i] == '.' && name.find('.') < i) return bFail(pcError, "Too many dots in function name.");
        if (name[i] != '.' && !bContinuesName(name[i])) return bFail(pcError, "Invalid character in function name.");
    }
    if (mTopLevel.nFind(name) != kNone) return bFail(pcError, "Function name collides with an existing variable.");
    if (pfFindConstant(name)) return bFail(pcError, "Function name collides with an existing constant.");
    mFunctions.insert_or_assign(std::string(name), SFunction{pfnRoutine, nArguments, bReturnsValue});
    return true;
}

const CGxScriptParser::SFunction* CGxScriptParser::poFindHostFunction(std::string_view name) const {
    const auto found = mFunctions.find(name);
    return found != mFunctions.end() && found->second.pfnRoutine ? &found->second : nullptr;
}

bool CGxScriptParser::bIsFunction(std::string_view name) const {
    return poFindHostFunction(name) || poFindBuiltInFunction(name);
}

bool CGxScriptParser::bEvaluate(std::string_view text, double& fResult, unsigned* pnErrorOffset) {
    SExpression expression;
    unsigned nErrorOffset = 0;
    if (bCompileExpression(text, mTopLevel, true, expression, nErrorOffset, nullptr))
        return expression.bUsesHostFunction || bExecuteCode(expression.code, &fResult, nullptr);
    if (pnErrorOffset) *pnErrorOffset = nErrorOffset;
    return false;
}

bool CGxScriptParser::bExecuteCode(const Code& code, double* pfResult, char* pcError) {
    constexpr char kNoResult[] = "Internal interpreter error (expression yielded no result).";
    if (code.empty()) return bFail(pcError, "No code.");
    try {
        // No item leaves more than one value.
        if (mStack.size() < code.size()) mStack.resize(code.size());
    } catch (const std::bad_alloc&) {
        return bFail(pcError, kOutOfMemory);
    }

    size_t nDepth = 0;
    for (const SCodeItem& item : code) {
        if (!item.call.pfnRoutine) {
            mStack[nDepth++] =
                item.nVariable == kNone ? item.fNumber : mVariables[item.nVariable].afValue[item.nComponent];
            continue;
        }
        // "atan2 -1" compiles.
        if (nDepth < item.call.nArguments) return bFail(pcError, kNoResult);
        nDepth -= item.call.nArguments;
        if (!item.call.pfnRoutine(&mStack[nDepth], pcError)) return false;
        nDepth += item.call.bReturnsValue;
    }
    if (!pfResult) return true;
    if (nDepth != 1) return bFail(pcError, kNoResult);
    *pfResult = mStack[0];
    return true;
}

bool CGxScriptParser::bRun(char* pcError, uint32_t* pnSteps) {
    if (!mLoaded) return bFail(pcError, "No script loaded.");
    uint32_t nOwnSteps = kMaxSteps;
    uint32_t& nSteps = pnSteps ? *pnSteps : nOwnSteps;
    const auto bTakeSteps = [&nSteps](size_t nCount) {
        const bool bEnough = nCount <= nSteps;
        nSteps = bEnough ? nSteps - static_cast<uint32_t>(nCount) : 0;
        return bEnough;
    };
    if (!bTakeSteps(mVariables.size())) return bFail(pcError, kRunsTooLong);
    for (CVariable& variable : mVariables)
        if (!variable.bHost) variable.RestoreInitial();

    char acCause[kErrorSize] = "";
    for (size_t nNext = 0; nNext < mStatements.size();) {
        const SStatement& statement = mStatements[nNext++];
        if (!bTakeSteps(1 + statement.code.size())) return bFail(pcError, kRunsTooLong);
        const bool bValueRequired = statement.nTarget != kNone || statement.nJump != kNone;
        double fValue = 0;
        if (!statement.code.empty() && !bExecuteCode(statement.code, bValueRequired ? &fValue : nullptr, acCause))
            return bFail(pcError, std::string("An error occured while executing script: ") + pcCause(acCause));
        if (statement.nTarget != kNone) mVariables[statement.nTarget].afValue[statement.nComponent] = fValue;
        if (statement.nJump != kNone && std::fabs(fValue) <= kTolerance) nNext = statement.nJump;
    }
    return true;
}

void CGxScriptParser::Reset() {
    mStatements.clear();
    mLoaded = false;
    std::erase_if(mTopLevel.places, [this](const auto& entry) { return !mVariables[entry.second].bHost; });
    std::vector<CVariable> kept;
    kept.reserve(mTopLevel.places.size());
    for (auto& [name, nPlace] : mTopLevel.places) {
        kept.push_back(mVariables[nPlace]);
        nPlace = static_cast<uint32_t>(kept.size() - 1);
    }
    mVariables = std::move(kept);
}
