// The start and end of the client layer: the one road to the component set. One thread starts and ends it.
#pragma once

#include "component_layer/References.h"

#include <span>

/// 1 when the layer runs. A further call before the end does nothing and gives the first one's result.
uint32_t InitKUBClientLayer(kestrel::GetProcFunction getProc);
/// Empties the caches and withdraws the client's interfaces. References may still be dropped afterwards.
void TerminateKUBClientLayer();
/// For a component set that is gone: forgets all that is held of it, and dropping a reference then does nothing.
void ResetKUBClientLayer();

namespace KUB_T_MT {

/// Whether the start succeeded and the end has not come.
bool IsClientLayerReady();

/// Null before the start and after the end. In between, a missing proc raises the error that `IsMissingProc` knows.
EntryPoint GetProc(const char* interface, const char* method, const char* proc);

struct ProcTriple {
    /// The compiler checks the function against the method's signature.
    template <class Interface, class Signature>
    ProcTriple(Method<Interface, Signature> method, std::type_identity_t<Signature>* function)
        : names(method.Names()), entry(method.ToEntryPoint(function)) {}

    Pair names;
    EntryPoint entry;
};

/// Makes the procs those of every container with the signature. 0 at the first one that is refused.
uint32_t RegisterProcTable(std::span<const ProcTriple> triples, const char* signature);
void UnregisterInterface(const char* signature);
void ReportError(const char* message) noexcept;

/// Raises "couldn't get signature" for null.
const PrimaryInstance& GetPrimaryInstance(Handle container);
Client GetInstanceBySignature(Handle container, const StringAtomRef& signature);
/// A container without a reference.
Handle CreateContainer(Word a, Word b, Word c);
/// Deletes a container to which no reference was ever taken. Null is accepted.
void DeleteUnownedContainer(Handle container, Word a = 0, Word b = 0, Word c = 0);

} // namespace KUB_T_MT
