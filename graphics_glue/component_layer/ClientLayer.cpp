/*
 * Connects the client to the component set and keeps the connection's state in one static record,
 * `gLayer`. The start stores the lookup function, finds the core procs with it, fills the basic
 * tables and then starts the elements of the LazyTerminate list. The end goes through the purge
 * callback, that list and the held errors, and forgets the lookup function last. The functions
 * between them work through the pointers and the offset that the start has stored.
 */
#include "component_layer/ClientLayer.h"

#include "tables/KUBCacheInterface.h"
#include "tables/KUBContainerInterface.h"
#include "tables/KUBErrorInterface.h"
#include "tables/KUBMemoryInterface.h"
#include "tables/KUBSharedBuffInterface.h"
#include "tables/KUBStringInterface.h"

namespace KUB_T_MT {
namespace {

constexpr U32 kPurgeArgument = 1;

struct Layer {
    GetProcFunction getProc = nullptr;
    core::KUBRegisterProcAddress registerProcAddress = nullptr;
    core::KUBReportError reportError = nullptr;
    core::KUBUnregisterInterface unregisterInterface = nullptr;
    core::KUBGetUnregisterCountAddr getUnregisterCountAddr = nullptr;
    core::KUBIsMultiThreaded isMultiThreaded = nullptr;
    // Off while the start fills its tables, so that a missing proc comes back as null and can end
    // the start with false.
    bool throwOnMissing = false;
    bool ready = false;
    int32_t primaryInstanceOffset = 0;
    /// Held so that they exist when memory runs out. Plain handles: the layer's state has no destructor.
    Error coreErrors[2] = {};
};

constinit Layer gLayer;

template <class Signature>
bool FindCoreProc(Signature*& proc, const char* name) {
    proc = Method<void, Signature>::FromEntryPoint(gLayer.getProc(core::kInterface, name, name));
    return proc;
}

bool FindCoreProcs() {
    return FindCoreProc(gLayer.registerProcAddress, "KUBRegisterProcAddress") &&
           FindCoreProc(gLayer.reportError, "KUBReportError") &&
           FindCoreProc(gLayer.unregisterInterface, "KUBUnregisterInterface") &&
           FindCoreProc(gLayer.getUnregisterCountAddr, "KUBGetUnregisterCountAddr") &&
           FindCoreProc(gLayer.isMultiThreaded, "KUBIsMultiThreaded");
}

bool HoldCoreErrors() {
    // The error numbers serve as indices into `coreErrors`, so both have to be below 2. Only the
    // unknown error decides the result.
    for (const U32 number : {kUnknownCoreError, kOutOfMemoryCoreError})
        gLayer.coreErrors[number] = CKUBError(number).NewReference();
    return gLayer.coreErrors[kUnknownCoreError];
}

bool Start() {
    if (!FindCoreProcs()) return false;
    PublishUnregisterCount(gLayer.getUnregisterCountAddr());
    gLayer.throwOnMissing = false;

    if (!GetKUBContainerProcs()) return false;
    // `CallAsFilled` doesn't acquire the table, so this has to come after the container procs are
    // loaded.
    gLayer.primaryInstanceOffset = CallAsFilled(KUBContainerInterface::GetOffsetToPrimaryInstance);
    if (!GetKUBErrorProcs() || !HoldCoreErrors() || !GetKUBStringProcs()) return false;
    if (!GetKUBMemoryProcs()) ThrowMissingInterface();

    // From here on a missing proc raises. The list is started after this, and `StartElement` turns
    // what an element throws into a failure.
    gLayer.throwOnMissing = true;
    if (!StartLazyTerminateList()) return false;
    if (ClientPurge::GetFirst()) Call(KUBCacheInterface::AddClientPurge, &PurgeClientCaches, kPurgeArgument);
    return true;
}

// Stops before `end`; null runs through the whole list. The next element is read after the
// operation, which must therefore leave its element in existence and linked.
template <class Element>
void ForEach(void (Element::*operation)(), const Element* end = nullptr) {
    for (Element* element = Element::GetFirst(); element != end; element = element->GetNext()) (element->*operation)();
}

// An element whose level lies outside 0 to `kHighestStartedLevel` counts as started without a
// call. An exception counts as a failure.
bool StartElement(LazyTerminate& element) try {
    return element.nLevel < 0 || element.nLevel > LazyTerminate::kHighestStartedLevel || element.Start();
} catch (...) {
    return false;
}

template <class... Methods>
void Disable(Methods... methods) {
    (ClearEntry(methods), ...);
}

} // namespace

bool StartLazyTerminateList() {
    for (LazyTerminate* element = LazyTerminate::GetFirst(); element; element = element->GetNext()) {
        if (StartElement(*element)) continue;
        // Undoes only what came before the failure, in list order: if the third of five elements
        // fails, the first two are terminated and the others are not.
        ForEach(&LazyTerminate::Terminate, element);
        return false;
    }
    return true;
}

void PurgeClientCaches() { ForEach(&ClientPurge::Purge); }

bool IsClientLayerReady() { return gLayer.ready; }

EntryPoint GetProc(const char* interface, const char* method, const char* proc) {
    if (!gLayer.getProc) return nullptr;
    const EntryPoint entry = gLayer.getProc(interface, method, proc);
    if (!entry && gLayer.throwOnMissing) ThrowMissingProc();
    return entry;
}

uint32_t RegisterProcTable(std::span<const ProcTriple> triples, const char* signature) {
    if (!gLayer.registerProcAddress) return 0;
    for (const auto& [names, entry] : triples)
        if (!gLayer.registerProcAddress(signature, names.method, names.proc, entry)) return 0;
    return 1;
}

void UnregisterInterface(const char* signature) {
    if (gLayer.unregisterInterface) gLayer.unregisterInterface(signature);
}

void ReportError(const char* message) noexcept {
    if (gLayer.reportError) gLayer.reportError(message);
}

const PrimaryInstance& GetPrimaryInstance(Handle container) {
    if (!container) ThrowNoSignature();
    // The offset counts bytes and is the same for every container: with an offset of 16, a
    // container at 0x1000 has its primary instance at 0x1010.
    return *reinterpret_cast<const PrimaryInstance*>(reinterpret_cast<Byte*>(container) + gLayer.primaryInstanceOffset);
}

Client GetInstanceBySignature(Handle container, const StringAtomRef& signature) {
    return CallAsFilled(KUBContainerInterface::NGetInstance, kOut, container, signature);
}

Handle CreateContainer(Word a, Word b, Word c) {
    return CallAsFilled(KUBContainerInterface::NewContainer, kOut, a, b, c);
}

void DeleteUnownedContainer(Handle container, Word a, Word b, Word c) {
    if (container) CallAsFilled(KUBContainerInterface::DeleteUnownedContainer, container, a, b, c);
}

} // namespace KUB_T_MT

using namespace KUB_T_MT;

uint32_t InitKUBClientLayer(GetProcFunction getProc) {
    // `getProc` marks that a start was tried, `ready` that it succeeded. After a failed start
    // `getProc` stays set, so a further call gives 0 without another try until the end has cleared
    // it.
    if (!gLayer.getProc && getProc) {
        gLayer.getProc = getProc;
        gLayer.ready = Start();
    }
    return gLayer.ready;
}

void TerminateKUBClientLayer() {
    if (!gLayer.getProc) return;
    // `ready` drops first, but `getProc` stays until the last line, as the steps between still
    // call the component set. This also runs after a failed start.
    gLayer.ready = false;
    if (ClientPurge::GetFirst()) {
        Call(KUBCacheInterface::RemoveClientPurge, &PurgeClientCaches, kPurgeArgument);
        PurgeClientCaches();
    }
    ForEach(&LazyTerminate::Terminate);
    for (Error& error : gLayer.coreErrors) IgnoreError(std::exchange(error, nullptr));
    gLayer.getProc = nullptr;
}

void ResetKUBClientLayer() {
    ForEach(&ClientPurge::Terminate);
    ForEach(&LazyTerminate::Abandon);
    // Clears the entries that `CallIfFilled` looks at: it then finds null and returns without
    // entering the component set.
    Disable(KUBContainerInterface::Release, KUBStringInterface::DeleteStringAtom, KUBErrorInterface::AddRef,
            KUBErrorInterface::Release, KUBMemoryInterface::Free, KUBSharedBuffInterface::Release);
}
