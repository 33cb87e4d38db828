/*
 * Gives tests their paths from string literals that are fixed at compile time.
 */
#include "support/TestClips.h"

namespace test_support {

std::string Clip(const std::string& name) { return ZEL_CLIPS "/" + name; }

std::string BuildFolder() { return ZEL_BUILD; }

std::string SourceFolder() { return ZEL_SOURCES; }

} // namespace test_support
