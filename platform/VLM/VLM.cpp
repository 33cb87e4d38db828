#include "VLM/VLM.h"

namespace VLM {

int32_t GetApplicationType() { return 0; }

} // namespace VLM
