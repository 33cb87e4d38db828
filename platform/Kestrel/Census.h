#pragma once

#include <cstdint>

namespace kestrel {

/// What is alive in the component set. A client that leaks, or releases twice, shows here.
struct Census {
    /// Containers, errors and shared buffers, and the sum of their reference counts.
    int64_t objects = 0;
    int64_t references = 0;
    int64_t atomReferences = 0;
    int64_t memoryBlocks = 0;

    bool operator==(const Census&) const = default;
};

Census TakeCensus();

} // namespace kestrel
