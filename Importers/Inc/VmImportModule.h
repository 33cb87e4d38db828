#pragma once

#include <cstdint>
#include <memory>

namespace host {
struct StandardParameters;
}

/** Base of every importer's instance class, one object for each clip that the host has open.
 *
 *  The host keeps the pointer in its records and hands it back with each call. */
template <class Module>
class VmImportModule {
public:
    virtual ~VmImportModule() = default;

    /// The host's functions; valid until the module is shut down.
    virtual void SetStdParms(host::StandardParameters* parameters) { mStdParms = parameters; }

    /** Answers one call of the host. Every failure becomes a result code, no exception leaves.
     *  Which records the two parameters point to depends on the selector. */
    static int32_t ImportEntry(int32_t selector, host::StandardParameters* standardParameters, void* parameter1,
                               void* parameter2);

    /// A new instance that knows the host's functions. What its construction throws is reported and thrown on.
    static std::unique_ptr<Module> CreateImportModuleInstance(host::StandardParameters* standardParameters);

protected:
    host::StandardParameters* mStdParms = nullptr;
};
