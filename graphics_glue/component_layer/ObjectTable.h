// The proc tables of an object interface: one for each class of object, kept until the layer ends.
#pragma once

#include "component_layer/LazyTerminate.h"
#include "component_layer/StaticTable.h"

#include <mutex>

namespace KUB_T_MT {

/// Asks the object for each method. With `required`, 0 at the first that it lacks.
uint32_t FillObjectProcTable(const Pair* pairs, size_t count, Handle object, uint32_t required, ProcEntry* table);

using ObjectFill = uint32_t (*)(Handle object, uint32_t required, ProcEntry* table);

class KUBVTabGeneric;

/// The cache of one interface's tables. Any thread may use it. Its destructor leaves the entries alone.
class KUBVTabListGeneric {
public:
    explicit KUBVTabListGeneric(size_t procCount) : mProcCount(procCount) {}

    /// The table of the object's class, refilled in place after an unregistration. Null when the class lacks a method.
    /// Raises "couldn't get signature" for null.
    const ProcEntry* GetVTab(Handle object, ObjectFill fill);
    void DeleteEntries();
    void ForgetEntries();

private:
    std::recursive_mutex mMutex;
    KUBVTabGeneric* mFirst = nullptr;
    const size_t mProcCount;
};

/// A cache that is its own terminator.
class DelVTabListGeneric : public LazyTerminate, public KUBVTabListGeneric {
public:
    DelVTabListGeneric(size_t procCount, ObjectFill fill) : KUBVTabListGeneric(procCount), mFill(fill) {}

    void Terminate() override { DeleteEntries(); }
    void Abandon() override { ForgetEntries(); }
    /// Raises "invalid container" where `GetVTab` gives null.
    const ProcEntry* GetRequiredVTab(Handle object);

private:
    const ObjectFill mFill;
};

template <class Interface>
struct ObjectTable;

template <class Interface>
class TDelVTabList : public DelVTabListGeneric {
public:
    TDelVTabList() : DelVTabListGeneric(Interface::kInfo.count, &ObjectTable<Interface>::Load) {}
};

/// A struct derived from an interface has the same methods and a cache of its own.
template <class Interface>
struct ObjectTable {
    static_assert(Interface::kInfo.kind == InterfaceKind::kObject);

    static uint32_t Load(Handle object, uint32_t required, ProcEntry* table) {
        return FillObjectProcTable(Interface::kInfo.pairs, Interface::kInfo.count, object, required, table);
    }
    /// Raises "couldn't get signature" for null, and "invalid container" for an object that lacks a method.
    static const ProcEntry* Of(Handle object) { return sCache.GetRequiredVTab(object); }

    /// Made at load, in every program that looks a table up.
    static inline TDelVTabList<Interface> sCache;
};

} // namespace KUB_T_MT
