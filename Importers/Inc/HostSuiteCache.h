#pragma once

#include "host/HostSuites.h"
#include "zelcore/Threads.h"

#include <cstdint>
#include <map>
#include <utility>

namespace Zarquin {

/** The host's suites, each asked for once and kept until the process ends. Any thread may call. */
class HostSuiteCache {
public:
    /// The one that the importer's parts share.
    static HostSuiteCache& Instance();

    /// The first provider stays, whatever later starts of the module bring.
    void RegisterProvider(const host::BasicSuite* provider);
    /// See AcquireHostSuite.
    int32_t Acquire(const char* name, int32_t version, const void** suite);

private:
    zelcore::threads::RecursiveMutex mMutex;
    const host::BasicSuite* mProvider = nullptr;
    std::map<std::pair<const char*, int32_t>, const void*> mSuites;
};

/** 0 with the suite in `suite`; the host's code when it refuses, and then the next call asks again;
 *  `host::kNoSuiteProvider` before the first start. `name` must be a constant: its address is its identity. */
inline int32_t AcquireHostSuite(const char* name, int32_t version, const void** suite) {
    return HostSuiteCache::Instance().Acquire(name, version, suite);
}

inline void RegisterSuiteProvider(const host::BasicSuite* provider) {
    HostSuiteCache::Instance().RegisterProvider(provider);
}

/// The provider to which the host's functions lead.
const host::BasicSuite* GetSuiteProvider(const host::StandardParameters& parameters);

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

/// The length of a frame on the host's clock. At least 1: times are divided by it.
int64_t GetTicksPerFrame(int32_t rateNumerator, int32_t rateDenominator);

} // namespace Zarquin
