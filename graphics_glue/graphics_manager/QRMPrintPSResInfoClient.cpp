#include "graphics_manager/QRMPrintPSResInfoClient.h"

#include "component_layer/Callback.h"
#include "graphics_manager/QRMNewPrintPSResInfo.h"
#include "graphics_manager/QRMPrintPSResInfoClientData.h"

namespace KUB_T_MT {

namespace {

using Data = CQRMPrintPSResInfoClientData;

template <auto member>
constexpr ValueProc kProc = Callback<member, Guard::kNone>();

Error ProcessColorsUsed(Client client, Byte* cyan, Byte* magenta, Byte* yellow, Byte* black) {
    bool c = false, m = false, y = false, k = false;
    const Error error = static_cast<Data*>(client)->ProcessColorsUsed(&c, &m, &y, &k);
    std::tie(*cyan, *magenta, *yellow, *black) = std::tuple(c, m, y, k);
    return error;
}

Handle NewContainer(std::unique_ptr<Data> data) {
    return Entrust(data, CQRMNewPrintPSResInfo::NewPrintPSResInfoClient(
                             data.get(), kProc<&Data::FontNeeded>, kProc<&Data::FontSupplied>, kProc<&Data::ProcNeeded>,
                             kProc<&Data::ProcSupplied>, kProc<&Data::Ink>, kProc<&Data::NInk>, kProc<&Data::RGBColor>,
                             kProc<&Data::CMYKCustomColor>, kProc<&Data::CMYKProcessColor>, &ProcessColorsUsed,
                             &DeleteCallback<Data>));
}

} // namespace

CQRMPrintPSResInfoClient::CQRMPrintPSResInfoClient(std::unique_ptr<Data> data)
    : TKUBContainerBase(NewContainer(std::move(data))) {}

} // namespace KUB_T_MT
