#pragma once

#include "SelectorTable.h"
#include "host/HostRecords.h"
#include "zelcore/ResultCodes.h"

#include <cstdint>
#include <memory>
#include <new>
#include <span>

/** Base of every importer's instance class, one object for each clip that the host has open.
 *
 *  The host keeps the pointer in its records and hands it back with each call. A module class says what it serves with
 *  `static std::span<const SelectorRow<Module>> GetSelectors()`; a selector without a row is unsupported. Reports call
 *  the class by its `static const char kClassName[]`. */
template <class Module>
class VmImportModule {
public:
    virtual ~VmImportModule() = default;

    /// The host's functions; valid until the module is shut down.
    virtual void SetStdParms(host::StandardParameters* parameters) { mStdParms = parameters; }

    /** Answers one call of the host. Every failure becomes a result code, no exception leaves.
     *  Which records the two parameters point to depends on the selector. */
    static int32_t ImportEntry(int32_t selector, host::StandardParameters* standardParameters, void* parameter1,
                               void* parameter2) noexcept;

    /** A new instance that knows the host's functions; null when there is no memory for it.
     *  What its construction throws is reported and thrown on. */
    static std::unique_ptr<Module> CreateImportModuleInstance(host::StandardParameters* standardParameters);

protected:
    host::StandardParameters* mStdParms = nullptr;
};

template <class Module>
int32_t VmImportModule<Module>::ImportEntry(int32_t selector, host::StandardParameters* standardParameters,
                                            void* parameter1, void* parameter2) noexcept {
    for (const SelectorRow<Module>& row : Module::GetSelectors()) {
        if (row.selector != selector) continue;

        SelectorCall<Module> call{standardParameters, parameter1, parameter2, nullptr};
        if (row.place.parameter != InstancePlace::kNone) {
            call.instance = static_cast<Module*>(row.place.Find(parameter1, parameter2));
            if (!call.instance) return row.withoutInstance;
        }
        try {
            return row.handler(call);
        } catch (...) {
            return ReportHandlerException(Module::kClassName, selector, call.instance);
        }
    }
    return host::kUnsupported;
}

template <class Module>
std::unique_ptr<Module>
VmImportModule<Module>::CreateImportModuleInstance(host::StandardParameters* standardParameters) {
    try {
        std::unique_ptr<Module> instance(new (std::nothrow) Module);
        if (instance) instance->SetStdParms(standardParameters);
        return instance;
    } catch (const std::exception& exception) {
        ReportCreationException(Module::kClassName, exception);
        throw;
    }
}
