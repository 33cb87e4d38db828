/*
 * Looks up the entry points of global interfaces, and refills a table when the unregister count
 * has moved since its last filling.
 */
#include "component_layer/StaticTable.h"

#include "component_layer/ClientLayer.h"

#include <mutex>

namespace KUB_T_MT {

uint32_t FillProcTable(const Pair* pairs, size_t count, const char* interfaceName, ProcEntry* table) {
    for (size_t i = count; i-- > 0;)
        if (!(table[i] = GetProc(interfaceName, pairs[i].method, pairs[i].proc))) return 0;
    return 1;
}

const ProcEntry* detail::Refill(const InterfaceInfo& interface, ProcEntry* table, std::atomic<uint64_t>& filledAt) {
    static constinit std::mutex mutex;
    const std::lock_guard lock(mutex);
    const U32 count = CurrentUnregisterCount();
    // Another thread may have refilled the table while this one waited for the lock.
    if (filledAt == count) return table;
    if (!FillProcTable(interface.pairs, interface.count, interface.name, table)) {
        table[0] = nullptr;
        return nullptr;
    }
    // `count` was read before the lookups, so a change of the count in the meantime leaves the
    // table stale and the next `Get` refills it.
    filledAt = count;
    return table;
}

const ProcEntry* detail::NullWhenMissing(const ProcEntry* (*get)()) try {
    return get();
} catch (const CKUBError& error) {
    if (!IsMissingProc(error)) throw;
    return nullptr;
}

} // namespace KUB_T_MT
