// The one proc table of a global interface. Any thread may get it, and call through it while another refills it.
#pragma once

#include "component_layer/KUBError.h"

namespace KUB_T_MT {

/// A table is an array of these, in the order of its interface's pairs.
using ProcEntry = std::atomic<EntryPoint>;

/// Fills the table from its end. 0 when the layer is not running; on a running one a missing proc raises.
uint32_t FillProcTable(const Pair* pairs, size_t count, const char* interfaceName, ProcEntry* table);

inline constexpr std::atomic<U32> kNoUnregisterCount{0xFFFFFFFF};
constinit inline std::atomic<const std::atomic<U32>*> gUnregisterCount{&kNoUnregisterCount};

/// Changes whenever entry points may have become invalid.
inline U32 CurrentUnregisterCount() { return *gUnregisterCount.load(); }
inline void PublishUnregisterCount(const std::atomic<U32>* count) {
    gUnregisterCount = count ? count : &kNoUnregisterCount;
}

namespace detail {
/// Equal to no count.
inline constexpr uint64_t kNeverFilled = uint64_t(1) << 32;
const ProcEntry* Refill(const InterfaceInfo& interface, ProcEntry* table, std::atomic<uint64_t>& filledAt);
/// The one place that catches the missing-proc error.
const ProcEntry* NullWhenMissing(const ProcEntry* (*get)());
} // namespace detail

template <class Interface>
class StaticTable {
    static_assert(Interface::kInfo.kind != InterfaceKind::kObject);
    static constexpr const InterfaceInfo& kInfo = Interface::kInfo;

public:
    /// Fills any table of the interface, and reads no count.
    static uint32_t Load(ProcEntry* table) { return FillProcTable(kInfo.pairs, kInfo.count, kInfo.name, table); }

    /// The same for its own table.
    static bool Fill() { return Load(sTable); }

    /// The table, refilled if it is stale. Null when the layer is not running; else a missing proc raises.
    static const ProcEntry* Get() {
        return sFilledAt == CurrentUnregisterCount() ? sTable : detail::Refill(kInfo, sTable, sFilledAt);
    }

    /// The same, but null for a missing proc too; or a KSTException, if the interface has a message for that.
    /// A once-only interface that was found is never looked for again.
    static const ProcEntry* Acquire() {
        if constexpr (kInfo.kind == InterfaceKind::kOnceOnly)
            if (sAcquiredOnce) return sTable;
        const ProcEntry* const table = detail::NullWhenMissing(&Get);
        if (!table && *kInfo.message) throw KSTException(kInfo.message);
        if constexpr (kInfo.kind == InterfaceKind::kOnceOnly) sAcquiredOnce = true;
        return table;
    }

    /// The initialiser of a factory: whether the interface is there.
    static bool Init() { return Acquire(); }

    /// The table as it is: its entries are null until it has been filled.
    static ProcEntry* AsFilled() { return sTable; }

private:
    static constinit inline ProcEntry sTable[kInfo.count] = {};
    static constinit inline std::atomic<uint64_t> sFilledAt{detail::kNeverFilled};
    static constinit inline std::atomic<bool> sAcquiredOnce{false};
};

template <class Interface, class Signature>
bool IsFilled(Method<Interface, Signature> method) {
    return StaticTable<Interface>::AsFilled()[method.index].load();
}

template <class Interface, class Signature>
void ClearEntry(Method<Interface, Signature> method) {
    StaticTable<Interface>::AsFilled()[method.index] = nullptr;
}

} // namespace KUB_T_MT
