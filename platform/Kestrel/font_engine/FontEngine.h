#pragma once

namespace kestrel {

/// Registers the interfaces of fonts and texts.
void ServeFontEngine();

} // namespace kestrel
