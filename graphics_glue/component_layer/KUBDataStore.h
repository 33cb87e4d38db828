#pragma once

#include "component_layer/KUBClientBase.h"
#include "component_layer/SharedDataBlock.h"
#include "component_layer/Wrapper.h"
#include "tables/KUBDataStoreInterface.h"
#include "tables/KUBSizedDataStoreInterface.h"

namespace KUB_T_MT {

/// An object of the client's that lives in a container.
class KUBContainerImpl : public CKUBVirtualClientBase {
public:
    /// Holds the place before the interface's own operations.
    virtual void Reserved() {}
};

template <class Interface, class Base = KUBContainerImpl>
class TKUBContainerImpl : public Base {
public:
    /// Under which the interface's callbacks are registered while the layer runs: unique in the process.
    static const StringAtomRef& GetSignature();
};

/// Bytes by position. An exception reaches the component set as an error.
class KUBDataStoreImpl : public TKUBContainerImpl<KUBDataStoreInterface> {
public:
    /// The bytes that lie together from `position` on, with a reference for the caller; none past the end.
    virtual SharedDataBlock GetBlock(U64 position) = 0;
};

class KUBSizedDataStoreImpl : public TKUBContainerImpl<KUBSizedDataStoreInterface, KUBDataStoreImpl> {
public:
    virtual U64 GetSize() = 0;
};

/// Any data store, the client's or not.
class CKUBDataStore : public TWrapper<KUBDataStoreInterface> {
public:
    using TWrapper::TWrapper;
    /// Hands the store to the component layer, which deletes it with its container.
    explicit CKUBDataStore(std::unique_ptr<KUBDataStoreImpl> store);

    SharedDataBlock GetBlock(U64 position) const;
};

class CKUBSizedDataStore : public TWrapper<KUBDataStoreInterface, KUBSizedDataStoreInterface> {
public:
    using TWrapper::TWrapper;
    explicit CKUBSizedDataStore(std::unique_ptr<KUBSizedDataStoreImpl> store);

    U64 GetSize() const { return CallOwn(KUBSizedDataStoreInterface::GetSize, kOut); }
};

/// Gives the containers of a signature the interface's callbacks.
bool RegisterDataStoreProcs(const char* signature);
bool RegisterSizedDataStoreProcs(const char* signature);

} // namespace KUB_T_MT
