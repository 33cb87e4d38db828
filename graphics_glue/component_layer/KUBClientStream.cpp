/*
 * Hands the client's stream objects to the component set, each as a bare pointer with a set of
 * plain callbacks. The callbacks cast the pointer back, call the member and turn exceptions into
 * errors.
 */
#include "component_layer/KUBClientStream.h"

#include "component_layer/Callback.h"
#include "tables/KUBStreamFactoryInterface.h"

namespace KUB_T_MT {

namespace {

using I = KUBStreamFactoryInterface;
using Simple = KUBClientSimpleStream;
using Rewindable = KUBClientRewindableStream;
using Positionable = KUBClientPositionableStream;

template <class Stream, std::unique_ptr<Stream> (Stream::*create)()>
Error Duplicate(Client client, Client* duplicate) {
    // `release` gives the new stream to the caller. If `create` throws, `*duplicate` is not
    // written.
    return GuardValue([&] { *duplicate = (static_cast<Stream*>(client)->*create)().release(); });
}

constexpr auto kRead = Callback<&Simple::Read, Guard::kValue, Delivery::kOutput>();
constexpr auto kWrite = Callback<&Simple::Write, Guard::kValue>();
constexpr auto kNewRewindable = &Duplicate<Rewindable, &Rewindable::CreateIndependentlyRewindableStream>;
constexpr auto kRewind = Callback<&Rewindable::Rewind, Guard::kValue>();
constexpr auto kNewPositionable = &Duplicate<Positionable, &Positionable::CreateIndependentlyPositionableStream>;
constexpr auto kMark = Callback<&Positionable::Mark, Guard::kValue, Delivery::kOutput>();
constexpr auto kSeek = Callback<&Positionable::Seek, Guard::kValue>();

Handle NewStream(auto method, std::unique_ptr<Simple> client, auto... callbacks) {
    // Comes before `release`, so that without the interface `client` still owns the object and
    // deletes it on return.
    if (!StaticTable<I>::Init()) return nullptr;
    // The pointer is passed as a `Simple*`, but callbacks such as `kRewind` cast it straight to
    // their own class, so `Simple` must lie at the start of the derived classes.
    return Call(method, kOut, client.release(), kRead, kWrite, callbacks..., &DeleteCallback<Simple>);
}

} // namespace

Handle NewClientSimpleStream(std::unique_ptr<Simple> client) {
    return NewStream(I::NewClientSimpleStream, std::move(client));
}

Handle NewClientRewindableStream(std::unique_ptr<Rewindable> client) {
    return NewStream(I::NewClientRewindableStream, std::move(client), kNewRewindable, kRewind);
}

Handle NewClientPositionableStream(std::unique_ptr<Positionable> client) {
    return NewStream(I::NewClientPositionableStream, std::move(client), kNewRewindable, kRewind, kNewPositionable,
                     kMark, kSeek);
}

} // namespace KUB_T_MT
