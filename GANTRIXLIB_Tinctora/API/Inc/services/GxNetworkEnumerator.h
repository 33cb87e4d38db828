#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <vector>

/// A domain, server, share or printer of a network.
struct SGxNetworkResource {
    enum EKind { kContainer, kShare };

    EKind eKind = kContainer;
    bool bPrinter = false;
    /// The network's own flags, handed back to it unchanged.
    uint32_t nUsage = 0;
    CGxString sRemoteName;
    CGxString sLocalName;
    CGxString sProvider;
    CGxString sComment;
};

/** What `CGxFileFind` asks when it browses a network. This one finds nothing: shares are mounted as folders here. */
class CGxNetworkEnumerator {
public:
    virtual ~CGxNetworkEnumerator() = default;

    /// What lies directly in the resource, of which the usage and the three names are known; for null, in the network.
    virtual std::vector<SGxNetworkResource> aoEnumerate(const SGxNetworkResource* /*poParent*/) const { return {}; }
};
