/*
 * Lists network adapters from a system folder with one entry for each, leaving out loopback, and
 * offers their addresses and names by position or writes them to a storage.
 */
#include "services/GxMacAddresses.h"

#include "services/GxStorage.h"
#include "services/GxSystemFiles.h"

#include <net/if_arp.h>

#include <algorithm>

namespace {

/// Tunnels have shorter addresses or none, and InfiniBand has longer ones.
CGxString MakeSixBytes(CGxString address) {
    constexpr std::string_view kZeros = "00:00:00:00:00:00";
    address = address.sMid(0, kZeros.size());
    // Appends the tail of the pattern from where the address ends: "0a:1b" gains ":00:00:00:00".
    address += kZeros.substr(address.nGetLength());
    address.MakeUpper();
    return address;
}

} // namespace

CGxMacAddresses::CGxMacAddresses(const char* systemFolder) {
    using GxSystemFiles::Read;
    for (const auto& adapter : GxSystemFiles::List(systemFolder)) {
        const unsigned index = Read(adapter / "ifindex").nGetUInt();
        if (index == 0 || Read(adapter / "type").nGetUInt() == ARPHRD_LOOPBACK) continue;
        mAdapters.push_back({index, MakeSixBytes(Read(adapter / "address")), adapter.filename().c_str()});
    }
    // A folder listing need not come in a fixed order, so sorting by interface index keeps
    // positions steady.
    std::sort(mAdapters.begin(), mAdapters.end(),
              [](const SAdapter& a, const SAdapter& b) { return a.nInterfaceIndex < b.nInterfaceIndex; });
}

const CGxString* CGxMacAddresses::psGetText(uint32_t i, CGxString SAdapter::*text) const {
    if (i < nGetCount()) return &(mAdapters[i].*text);
    // Null marks the end for a caller that counts up, while positions beyond it give an empty
    // text.
    return i == nGetCount() ? nullptr : &CGxString::sEmpty();
}

void CGxMacAddresses::WriteToStorage(CGxStorage& storage) const {
    for (uint32_t i = 0; i < nGetCount(); ++i) {
        const CGxString group = "NetAdapter" + CGxString(i);
        storage.SetString(group + ".MAC", mAdapters[i].sAddress);
        storage.SetString(group + ".Description", mAdapters[i].sDescription);
    }
}
