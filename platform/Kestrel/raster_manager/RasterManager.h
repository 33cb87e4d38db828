#pragma once

namespace kestrel {

/// Registers the interfaces by which a text is filled into an image.
void ServeRasterManager();

} // namespace kestrel
