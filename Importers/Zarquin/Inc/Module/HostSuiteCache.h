#pragma once

#include "host/HostSuites.h"

namespace Zarquin {

/** The host's suites, each asked for once and kept until the process ends. Any thread may call.
 *
 *  0 with the suite in `suite`; the host's code when it refuses, and then the next call asks again;
 *  `host::kNoSuiteProvider` before the first start. `name` must be a constant: its address is its identity. */
int32_t AcquireHostSuite(const char* name, int32_t version, const void** suite);

/// The first provider stays, whatever later starts bring.
void RegisterSuiteProvider(const host::BasicSuite* provider);

/** One suite by its type, such as GetHostSuite<host::LegacySuite>(); null when the host doesn't have it.
 *  Costs a pointer read after the first success. */
template <class Suite>
const Suite* GetHostSuite();

inline const host::ImporterFileManagerSuite* GetFileManagerSuite() {
    return GetHostSuite<host::ImporterFileManagerSuite>();
}
inline const host::MediaAcceleratorSuite* GetMediaAcceleratorSuite() {
    return GetHostSuite<host::MediaAcceleratorSuite>();
}
inline const host::QPixCacheSuite* GetQPixCacheSuite() { return GetHostSuite<host::QPixCacheSuite>(); }
inline const host::QPixCreator2Suite* GetQPixCreator2Suite() { return GetHostSuite<host::QPixCreator2Suite>(); }
inline const host::QPixSuite* GetQPixSuite() { return GetHostSuite<host::QPixSuite>(); }

} // namespace Zarquin
