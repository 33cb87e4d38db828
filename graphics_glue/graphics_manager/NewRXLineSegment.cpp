/*
 * Turns client objects of the program into segments: each function fills the callback tables,
 * passes them along with the bare client pointer, and lets Entrust give up ownership only once a
 * segment has come back.
 */
#include "graphics_manager/NewRXLineSegment.h"

#include "graphics_manager/Factory.h"

namespace KUB_T_MT {

Handle NewRXLineSegment::NewExternalRXLineSegmentHandle(std::unique_ptr<CRXExternalLineSegment> client) {
    RXClientPortTable port;
    // The client must not be null, as its next segment is read for the call.
    return Entrust(
        client, Call(I::NewExternalRXLineSegment, client.get(), client->GetNextSegment(), &FillClientPortTable(port)));
}

Handle NewRXLineSegment::NewExternalRXColorConvSegmentHandle(std::unique_ptr<CRXExternalColorConvSegment> client) {
    RXClientPortTable port;
    RXClientColorConvTable colorConv;
    const auto [first, second, third, fourth] = client->GetValues();
    return Entrust(client, Call(I::NewExternalRXColorConvSegment, client.get(), first, second, third, fourth,
                                &FillClientPortTable(port), &FillClientColorConvTable(colorConv)));
}

} // namespace KUB_T_MT
