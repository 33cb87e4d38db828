#pragma once

#include <span>
#include <string>

namespace Tinctora {

/** All that `bInvokeKernels` knows of a kernel. Its programs lie in `resources/gpu_programs`. */
struct SGxKernelCase {
    /// What it gets beside its source, its target and its parameters. That decides its layout.
    enum EInputs {
        kNothingMore,
        kFlags,
        kTable,
        kTableAndFlags,
        kTwoTables,
        kOriginal, ///< the source of the whole call
        kOriginalAndTable,
        // These read their source as a buffer, not as a texture.
        kPanel,      ///< a table and flags
        kToneCurves, ///< the same; unless aware, its one variable is an argument
        kLinearize   ///< its variable's first component is an argument; aware, the flags choose the direction
    };

    /// The form that takes the plain one's place in a colour-aware engine. It gets the colour parameters too.
    struct SAwareForm {
        const char* pcVariables = nullptr; ///< null: there is no such form
        const char* pcTraceName = nullptr;
        bool bPlainFormTracesToo = false;
    };

    const char* pcName;
    EInputs eInputs;
    /// Those of the parameter block, in its order and separated by blanks. Without any there is no block.
    const char* pcVariables = "";
    SAwareForm aware = {};

    /// The name without "-", ".", "(" and ")".
    std::string sGetModule() const;
};

std::span<const SGxKernelCase> GxGetKernelCases();
/// The case whose name has the hash of this one, in any letter case; or null.
const SGxKernelCase* poGxFindKernelCase(std::string_view sName);

} // namespace Tinctora
