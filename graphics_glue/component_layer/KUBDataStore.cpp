/*
 * Lets the client's data stores live in containers of the component set, and reads blocks through
 * the data store interface. Static registrations intern a signature for each interface at the
 * layer's start and register its callbacks under it; a new container then carries the store's
 * pointer and that signature. A call on the container lands in a callback, which finds the store
 * again and runs its virtual method under a guard. Containers therefore have to be made while the
 * layer runs, when the signatures are held.
 */
#include "component_layer/KUBDataStore.h"

#include "component_layer/Callback.h"
#include "tables/KUBContainerInterface.h"

#include <cinttypes>
#include <cstdio>

namespace KUB_T_MT {
namespace {

/// Registers an interface of the client's at the layer's start, and withdraws it at the end.
template <class Interface>
class TKUBAutoRegister : public LazyTerminate {
public:
    explicit TKUBAutoRegister(bool (*registerProcs)(const char* signature)) : mRegisterProcs(registerProcs) {}

    bool Start() override {
        char text[sizeof "0x0123456789abcdef"];
        // The address of a static member is the text, as no two objects in the process share one:
        // an address of 0x7f12 gives "0x0000000000007f12". With 16 digits, the prefix and the
        // final null fill the buffer exactly.
        std::snprintf(text, sizeof text, "0x%016" PRIxPTR, reinterpret_cast<uintptr_t>(&sSignature));
        sSignature = StringAtomRef(text);
        return mRegisterProcs(sSignature.GetCString());
    }
    void Terminate() override {
        // The text is still needed to unregister, so the signature is dropped only afterwards.
        if (sSignature) UnregisterInterface(sSignature.GetCString());
        sSignature = {};
    }
    void Abandon() override { sSignature.Abandon(); }

    // One for each interface, static so that GetSignature reaches it without the registration
    // object. Being constinit, it is usable whatever the order in which static objects are made.
    static constinit inline StringAtomRef sSignature;

private:
    bool (*const mRegisterProcs)(const char*);
};

TKUBAutoRegister<KUBDataStoreInterface> gDataStoreRegistration(&RegisterDataStoreProcs);
// Registers only the size callback; NewSizedContainerOf adds the one for blocks under the same
// signature.
TKUBAutoRegister<KUBSizedDataStoreInterface> gSizedDataStoreRegistration(&RegisterSizedDataStoreProcs);

template <class Store>
Store& FindStore(Handle container) {
    const StringAtomRef& signature = Store::GetSignature();
    // Signatures are interned, so comparing addresses is enough. A null container, or one whose
    // primary instance has another signature, goes through the lookup by signature.
    const bool isPrimary = container && GetPrimaryInstance(container).interfaceSignature == signature.GetCString();
    return *static_cast<Store*>(isPrimary ? GetPrimaryInstance(container).client
                                          : GetInstanceBySignature(container, signature));
}

Error GetBlockCallback(Word* owner, BlockRefProc* reference, BlockAddress* data, Size* size, Handle container,
                       const U64* position) {
    return GuardValue([&] {
        // The outputs are written only after the store has answered, so an exception leaves them
        // untouched. The block's reference passes to the caller along with its owner.
        const SharedDataBlock block = FindStore<KUBDataStoreImpl>(container).GetBlock(*position);
        *owner = block.owner;
        *reference = block.reference;
        *data = block.data;
        *size = block.size;
    });
}

Error GetSizeCallback(Handle container, U64* size) {
    return GuardValue([&] { *size = FindStore<KUBSizedDataStoreImpl>(container).GetSize(); });
}

template <class Store>
Handle NewContainerOf(std::unique_ptr<Store> store) {
    const StringAtomRef& signature = Store::GetSignature();
    const Handle container = CallAsFilled(KUBContainerInterface::NewFullContainer, kOut, store.get(), signature,
                                          &DeleteCallback<Store>, signature, 0, 0, 0);
    // Until the container exists the unique_ptr still owns the store and deletes it if the call
    // throws. From here on DeleteCallback does so.
    store.release();
    return container;
}

/// A container has one signature, so that of a sized store must answer for both interfaces.
Handle NewSizedContainerOf(std::unique_ptr<KUBSizedDataStoreImpl> store) {
    RegisterDataStoreProcs(KUBSizedDataStoreImpl::GetSignature().GetCString());
    return NewContainerOf(std::move(store));
}

} // namespace

// Defined here because the signature belongs to a template local to this source; the explicit
// instantiations below supply the function to other sources.
template <class Interface, class Base>
const StringAtomRef& TKUBContainerImpl<Interface, Base>::GetSignature() {
    return TKUBAutoRegister<Interface>::sSignature;
}

template class TKUBContainerImpl<KUBDataStoreInterface>;
template class TKUBContainerImpl<KUBSizedDataStoreInterface, KUBDataStoreImpl>;

bool RegisterDataStoreProcs(const char* signature) {
    const ProcTriple procs[] = {{KUBDataStoreInterface::GetBlock, &GetBlockCallback}};
    return RegisterProcTable(procs, signature);
}

bool RegisterSizedDataStoreProcs(const char* signature) {
    const ProcTriple procs[] = {{KUBSizedDataStoreInterface::GetSize, &GetSizeCallback}};
    return RegisterProcTable(procs, signature);
}

CKUBDataStore::CKUBDataStore(std::unique_ptr<KUBDataStoreImpl> store) : TWrapper(NewContainerOf(std::move(store))) {}

CKUBSizedDataStore::CKUBSizedDataStore(std::unique_ptr<KUBSizedDataStoreImpl> store)
    : TWrapper(NewSizedContainerOf(std::move(store))) {}

SharedDataBlock CKUBDataStore::GetBlock(U64 position) const {
    // The call fills the four fields in place, in the order in which GetBlockCallback takes them.
    SharedDataBlock block;
    CallThrough(GetTable<KUBDataStoreInterface>(), KUBDataStoreInterface::GetBlock, &block.owner, &block.reference,
                &block.data, &block.size, *this, &position);
    return block;
}

} // namespace KUB_T_MT
