/*
 * Connects a flattener events handler to the manager's settings. SetFlattenerEventsHandler builds
 * a table of plain functions and passes it with the handler, which comes back to them as `client`.
 * Each function goes through Answer, which clears the output, calls the handler and turns
 * exceptions into errors.
 */
#include "graphics_manager/QRMFlatSettings.h"

#include "component_layer/Callback.h"
#include "graphics_manager/QRMFlattenerEventsHandler.h"

namespace KUB_T_MT {

namespace {

using Handler = CQRMFlattenerEventsHandler;

/// Clears the output, and then stores in it what `ask` gets from the handler, if there is one.
template <class Result, class Ask>
Error Answer(Client client, Result* output, Ask ask) {
    *output = {};
    // Without a handler this is no error, and the output stays cleared. It stays so too when `ask`
    // throws, as the assignment is then not reached.
    return client ? GuardValue([&] { *output = ask(*static_cast<Handler*>(client)); }) : nullptr;
}

Error OnImage(Handle image, Client client, Flag* output) {
    return Answer(client, output, [&](Handler& handler) { return handler.OnImage(CQRMImage(image)); });
}

Error OnEvent5(U32 value, Client client, Flag* output) {
    return Answer(client, output, [&](Handler& handler) { return handler.OnEvent5(value); });
}

// Taking the event as a template argument gives OnEvent6 and OnEvent10 a plain function each, as
// the table needs, without a capture.
template <ContainerRef (Handler::*event)()>
Error OnPlainEvent(Client client, Handle* output) {
    return Answer(client, output, [](Handler& handler) { return (handler.*event)().HandOver(); });
}

Error OnEvent7(U32 value, Client client, Handle* output) {
    return Answer(client, output, [&](Handler& handler) { return handler.OnEvent7(value).HandOver(); });
}

Error OnPaint(U32 value, Handle paint, Client client, Handle* output) {
    return Answer(client, output,
                  [&](Handler& handler) { return handler.OnPaint(value, CQRMPaint(paint)).HandOver(); });
}

Error OnDictionary(Handle dictionary, U32 a, U32 b, Client client, U32* output, Handle* p, Handle* q) {
    *p = *q = nullptr;
    return Answer(client, output, [&](Handler& handler) {
        // Answer clears only `output`, hence the separate clearing of `p` and `q`. The handler
        // fills these locals instead, and they are handed over only after it has returned, so a
        // throw leaves both outputs null.
        ContainerRef first, second;
        const U32 result = handler.OnDictionary(CQRMConstDictionary(dictionary), a, b, first, second);
        *p = first.HandOver();
        *q = second.HandOver();
        return result;
    });
}

/// The manager knows 20 events, of which a handler gets those from the fifth on.
template <class... Signatures>
std::array<EntryPoint, 20> EventsTable(Signatures*... procs) {
    // Four empty entries and seven functions fill 11 of the 20 places, and the other nine are
    // value-initialized. OnImage is thus at index 4, OnEvent5 at index 5 and OnEvent10 at index
    // 10.
    return {nullptr, nullptr, nullptr, nullptr, Method<void, Signatures>::ToEntryPoint(procs)...};
}

} // namespace

void CQRMFlatSettings::SetFlattenerEventsHandler(Handler* handler) {
    const auto table = EventsTable(&OnImage, &OnEvent5, &OnPlainEvent<&Handler::OnEvent6>, &OnEvent7, &OnPaint,
                                   &OnDictionary, &OnPlainEvent<&Handler::OnEvent10>);
    // With a null handler the table is passed all the same, and Answer then copes with the null
    // client.
    CallOwn(I::SetFlattenerEventsHandler20, table.data(), handler);
}

} // namespace KUB_T_MT
