#pragma once

#include "zelcore/DebugDatabase.h"

#include <string>

// What to say and do about a result of CUDA's driver.
namespace ZV {

inline std::string GetCUDAErrorString(int32_t result) { return "CUresult " + std::to_string(result); }

inline std::string GetCUDAErrorMessage(int32_t result, const char* call) {
    return std::string(call) + " failed with " + GetCUDAErrorString(result);
}

/// Whether errors go to the host's log, and not only to a trace: unless the debug key "ZV.LogCUDAErrors" says
/// otherwise.
inline bool GetCUDAErrorNeedsLog() {
    return zelcore::debug::DebugDatabase::Instance().GetFlag("ZV.LogCUDAErrors", true);
}

/// True for the results that only a fault of the caller's can cause: an invalid value, context or handle.
inline bool GetCUDAErrorNeedsAssert(int32_t result) { return result == 1 || result == 201 || result == 400; }

} // namespace ZV
