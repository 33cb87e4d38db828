#include "Module/SelectorDispatcher.h"

extern "C" __attribute__((visibility("default"))) int32_t xImportEntry(int32_t selector, void* standardParameters,
                                                                      void* parameter1, void* parameter2) {
    return Zarquin::ImportEntry(selector, standardParameters, parameter1, parameter2);
}
