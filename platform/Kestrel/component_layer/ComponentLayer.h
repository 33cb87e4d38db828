#pragma once

#include "Kestrel/Types.h"

namespace kestrel {

/// Registers the core procs, and the interfaces of containers, atoms, memory, errors and shared buffers.
void ServeComponentLayer(void (*reporter)(Text message));

/// Both accept null, for which `AddRefContainer` succeeds too.
U32 AddRefContainer(Handle container);
void ReleaseContainer(Handle container);

} // namespace kestrel
