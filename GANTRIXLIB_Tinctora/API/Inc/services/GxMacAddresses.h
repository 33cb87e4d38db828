#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <vector>

class CGxStorage;

/// The network adapters as they were at construction, by interface index and without the loopback.
class CGxMacAddresses {
public:
    /// `systemFolder` is where the system describes its adapters.
    explicit CGxMacAddresses(const char* systemFolder = "/sys/class/net");
    virtual ~CGxMacAddresses() = default;

    uint32_t nGetCount() const { return uint32_t(mAdapters.size()); }

    /// "00:1A:2B:3C:4D:5E", and the name of the interface. Null at the count, and the empty string beyond it.
    const CGxString* psGetAddress(uint32_t i) const { return psGetText(i, &SAdapter::sAddress); }
    const CGxString* psGetDescription(uint32_t i) const { return psGetText(i, &SAdapter::sDescription); }

    /// Under "NetAdapter0.MAC", "NetAdapter0.Description" and so on.
    void WriteToStorage(CGxStorage& storage) const;

private:
    struct SAdapter {
        unsigned nInterfaceIndex;
        CGxString sAddress;
        CGxString sDescription;
    };

    const CGxString* psGetText(uint32_t i, CGxString SAdapter::*text) const;

    std::vector<SAdapter> mAdapters;
};
