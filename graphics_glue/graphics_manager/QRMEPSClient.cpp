/*
 * Lets a data object of the program act as an EPS container of the manager. The constructor hands
 * the object and ten plain functions to the factory. The manager calls these with the object as
 * `client`; nine cast it back and forward to one of its methods, and the tenth is there to delete
 * it. Exceptions on the way come back as error values.
 */
#include "graphics_manager/QRMEPSClient.h"

#include "component_layer/Callback.h"
#include "graphics_manager/QRMEPSClientData.h"
#include "graphics_manager/QRMNewEPSClient.h"

namespace KUB_T_MT {

namespace {

using Data = CQRMEPSClientData;

/// Runs `body` on the data, unless they or one of `pointers` are null: that is the error `badParams`.
template <class Body, class... Pointers>
Error Checked(const char* badParams, Body body, Client client, Pointers... pointers) {
    return GuardValue([&] {
        // The fold tests `client` and then each pointer, so InjectEPSContent with a null `h2`
        // fails before the data are touched.
        if (!(client && ... && pointers)) ThrowKUBErrorMessage(badParams);
        body(*static_cast<Data*>(client));
    });
}

Error GetType(Client client, U32* type) {
    return Checked(
        "client getType bad params", [&](Data& data) { *type = data.GetType(); }, client, type);
}

Error GetInjectionType(Client client, U32* type) {
    const auto body = [&](Data& data) { *type = data.GetInjectionType(); };
    return Checked("client GetInjectionType bad params", body, client, type);
}

Error GetEPSResourceServer(Client client, Handle* server) {
    // HandOver gives the wrapper's reference to the manager, so it outlives the temporary wrapper.
    const auto body = [&](Data& data) { *server = data.GetEPSResourceServer().HandOver(); };
    return Checked("client GetEPSResourceServer bad params", body, client, server);
}

Error GetOPI(Client client, Handle* opi) {
    // No reference goes along here: the temporary wrapper ends with this statement, and the handle
    // then depends on the reference that the data keep.
    const auto body = [&](Data& data) { *opi = data.GetOPI().GetHandle(); };
    return Checked("client GetOPI bad params", body, client, opi);
}

Error GetFontPSStream(Client client, Handle font, Handle* stream) {
    const auto body = [&](Data& data) { *stream = data.GetFontPSStream(font).GetHandle(); };
    return Checked("client GetFontPSStream bad params", body, client, font, stream);
}

Error InjectEPSContent(Client client, Handle stream, Handle h2) {
    const auto body = [&](Data& data) {
        // The wrapper needs a name because the data take it by non-const reference, which cannot
        // bind to a temporary.
        CKUBSimpleStream wrapper(stream);
        data.InjectEPSContent(wrapper, h2);
    };
    return Checked("client InjectEPSContent bad params", body, client, stream, h2);
}

Error ExamineArtwork(Client client, Flag* answer) {
    const auto body = [&](Data& data) { *answer = data.ExamineArtwork(); };
    return Checked("client ExamineArtwork bad params", body, client, answer);
}

template <auto play>
Error Play(Client client, Handle port) {
    return GuardValue([&] {
        // The played method reports failure by returning zero, which is turned into an error here;
        // PlayArtwork and PlayEPS share this path and its message.
        if (!Callback<play, Guard::kNone>()(client, port)) ThrowKUBErrorMessage("client playEPS failed");
    });
}

Handle NewContainer(std::unique_ptr<Data> data) {
    // The order of the functions matters. GetType and GetInjectionType have the same signature, as
    // do GetEPSResourceServer and GetOPI, and the two Play instances, so the compiler would not
    // notice if such a pair were swapped.
    return Entrust(data,
                   CQRMNewEPSClient::NewEPSClient(data.get(), &GetType, &Play<&Data::PlayArtwork>, &GetInjectionType,
                                                  &GetEPSResourceServer, &GetOPI, &GetFontPSStream, &InjectEPSContent,
                                                  &Play<&Data::PlayEPS>, &ExamineArtwork, &DeleteCallback<Data>));
}

} // namespace

CQRMEPSClient::CQRMEPSClient(std::unique_ptr<Data> data) : TKUBContainerBase(NewContainer(std::move(data))) {}

} // namespace KUB_T_MT
