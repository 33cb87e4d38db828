/*
 * Builds and caches the method tables of object interfaces, one for each class signature. GetVTab
 * finds or adds the entry for an object's class, and the entry asks that object for its methods
 * when it has no table yet or when something has been unregistered since. The list and its entries
 * are shared by all threads and guarded by the list's mutex.
 */
#include "component_layer/ObjectTable.h"

#include "component_layer/ClientLayer.h"
#include "component_layer/KUBClientBase.h"
#include "tables/KUBContainerInterface.h"

namespace KUB_T_MT {

/// The table of one class.
class KUBVTabGeneric : public CKUBClientBase {
public:
    KUBVTabGeneric(size_t procCount, const char* signature, KUBVTabGeneric* next)
        : next(next), signature(signature), mMemory(Allocate(CheckedSize(0, procCount, sizeof(ProcEntry)))) {
        std::uninitialized_value_construct_n(Procs(), procCount);
    }

    const ProcEntry* GetCurrent(Handle object, ObjectFill fill) {
        if (mFilledAt != CurrentUnregisterCount()) Refill(object, fill);
        return mValid ? Procs() : nullptr;
    }

    KUBVTabGeneric* const next;
    const StringAtomRef signature;

private:
    /// A fill that throws is tried again at once, one that only fails after the next unregistration.
    void Refill(Handle object, ObjectFill fill) {
        // Read before the fill: if something is unregistered meanwhile, the stored count is
        // already out of date and the next call fills again.
        const U32 count = CurrentUnregisterCount();
        // A failed fill can leave the table partly overwritten; GetCurrent then gives null instead
        // of the table.
        mValid = fill(object, 1, Procs());
        mFilledAt = count;
    }
    ProcEntry* Procs() const { return static_cast<ProcEntry*>(mMemory.get()); }

    const MemoryBlock mMemory;
    uint64_t mFilledAt = detail::kNeverFilled;
    bool mValid = false;
};

uint32_t FillObjectProcTable(const Pair* pairs, size_t count, Handle object, uint32_t required, ProcEntry* table) {
    for (size_t i = 0; i < count; ++i) {
        const StringAtomRef proc(pairs[i].proc), method(pairs[i].method);
        const EntryPoint entry = CallAsFilled(KUBContainerInterface::GetMethod, kOut, object, method, proc, !required);
        table[i] = entry;
        // Without `required`, a method that the object lacks just stays a null entry and the loop
        // goes on.
        if (required && !entry) return 0;
    }
    return 1;
}

const ProcEntry* KUBVTabListGeneric::GetVTab(Handle object, ObjectFill fill) {
    const char* const signature = GetPrimaryInstance(object).classSignature;
    if (!signature) ThrowNoSignature();

    // Held during the fill too, which calls into the component set. The mutex is recursive, so a
    // fill that comes back to this list on the same thread does not block itself.
    const std::lock_guard lock(mMutex);
    KUBVTabGeneric* entry = mFirst;
    // Signatures are interned, so their addresses tell them apart.
    while (entry && entry->signature.GetCString() != signature) entry = entry->next;
    // The new entry takes the old head as its successor. If making it throws, mFirst is unchanged.
    if (!entry) entry = mFirst = new KUBVTabGeneric(mProcCount, signature, mFirst);
    return entry->GetCurrent(object, fill);
}

// Tables handed out by GetVTab point into the entries, so none may be used after this.
void KUBVTabListGeneric::DeleteEntries() {
    const std::lock_guard lock(mMutex);
    while (mFirst) delete std::exchange(mFirst, mFirst->next);
}

void KUBVTabListGeneric::ForgetEntries() {
    const std::lock_guard lock(mMutex);
    // The entries are left allocated on purpose: deleting them would release their signature atoms
    // through the component set.
    mFirst = nullptr;
}

const ProcEntry* DelVTabListGeneric::GetRequiredVTab(Handle object) {
    const ProcEntry* const table = GetVTab(object, mFill);
    if (!table) ThrowInvalidContainer();
    return table;
}

} // namespace KUB_T_MT
