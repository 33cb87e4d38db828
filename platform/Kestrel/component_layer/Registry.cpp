/*
 * Maps a signature, a method name and a proc name to an entry point, in one table for the whole
 * process behind one mutex. Registering again under the same names replaces the entry, which lets
 * a server put refusals everywhere first and lay its bodies over them. Global interfaces are also
 * noted by name, so that they can be withdrawn together while the methods of object classes stay.
 */
#include "Kestrel/component_layer/Registry.h"

#include <map>
#include <mutex>
#include <set>

namespace kestrel {
namespace {

struct Registry {
    std::mutex mutex;
    /// By signature, then by method and proc.
    std::map<std::string, std::map<std::pair<std::string, std::string>, EntryPoint>, std::less<>> procs;
    std::set<std::string> globalInterfaces;
    std::atomic<U32> unregisterCount{0};
};

Registry& TheRegistry() {
    // Never destroyed, so calls during the exit of the process still find it, and the address of
    // the count stays valid.
    static Registry& registry = *new Registry;
    return registry;
}

} // namespace

void RegisterProc(Text signature, const Pair& names, EntryPoint entry) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    registry.procs[signature][{names.method, names.proc}] = entry;
}

EntryPoint FindProc(Text signature, Text method, Text proc) try {
    if (!signature || !method || !proc) return nullptr;
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    const auto procs = registry.procs.find(signature);
    if (procs == registry.procs.end()) return nullptr;
    // Building this key of two strings may run out of memory, which the function's handler turns
    // into null.
    const auto found = procs->second.find({method, proc});
    return found == procs->second.end() ? nullptr : found->second;
} catch (const std::bad_alloc&) {
    return nullptr;
}

void UnregisterInterface(Text signature) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    if (signature) registry.procs.erase(signature);
    // Goes up even when nothing was erased. It follows the erasure, so whoever sees the new count
    // no longer finds the old procs.
    ++registry.unregisterCount;
}

const std::atomic<U32>* GetUnregisterCountAddress() { return &TheRegistry().unregisterCount; }

void NoteGlobalInterface(Text name) {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    registry.globalInterfaces.insert(name);
}

bool WithdrawGlobalInterfaces() {
    Registry& registry = TheRegistry();
    const std::lock_guard lock(registry.mutex);
    for (const std::string& name : registry.globalInterfaces) registry.procs.erase(name);
    // Empties the notes too, so a second call returns false until a global interface is noted
    // again.
    return !std::exchange(registry.globalInterfaces, {}).empty();
}

void detail::ThrowNotProvided() { throw Failure("not provided"); }

void detail::RefuseAll(Text signature, const InterfaceInfo& interface) {
    if (interface.kind != InterfaceKind::kObject) NoteGlobalInterface(signature);
    // Nobody can call a method that has no signature yet, but a table is filled only when all of it is found.
    const EntryPoint refusal = Method<void, Error()>::ToEntryPoint(&Guarded<&Refuse<Error>, Error>);
    for (size_t i = 0; i < interface.count; ++i) RegisterProc(signature, interface.pairs[i], refusal);
}

} // namespace kestrel
