#include "Module/SelectorDispatcher.h"

namespace Zarquin {

int32_t ImportEntry(int32_t, void*, void*, void*) { return 3; }

} // namespace Zarquin
