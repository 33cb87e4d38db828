/*
 * Gets suites from the host and keeps them in two layers. GetHostSuite holds one atomic pointer
 * for each suite type, and behind it lies a map under a lock, keyed by name and version. A
 * provider has to be registered before the first suite is wanted. Failures are kept in neither
 * layer, so a call that came too early can succeed later.
 */
#include "HostSuiteCache.h"

#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <atomic>

namespace Zarquin {

HostSuiteCache& HostSuiteCache::Instance() {
    static HostSuiteCache cache;
    return cache;
}

void HostSuiteCache::RegisterProvider(const host::BasicSuite* provider) {
    zelcore::threads::ScopedLock lock(mMutex);
    if (!mProvider) mProvider = provider;
}

int32_t HostSuiteCache::Acquire(const char* name, int32_t version, const void** suite) {
    // Held while the host is asked, so that threads which miss the same suite ask once.
    zelcore::threads::ScopedLock lock(mMutex);
    if (!mProvider) return host::kNoSuiteProvider;

    const std::pair key(name, version);
    if (const auto known = mSuites.find(key); known != mSuites.end()) {
        *suite = known->second;
        return host::kNoError;
    }
    const int32_t result = mProvider->AcquireSuite(name, version, suite);
    if (result == host::kNoError) mSuites[key] = *suite;
    return result;
}

const host::BasicSuite* GetSuiteProvider(const host::StandardParameters& parameters) {
    return parameters.suites->utilities->GetBasicSuite();
}

template <class Suite>
const Suite* GetHostSuite() {
    // Threads that miss together all go through the locked map and store the same pointer, so it
    // doesn't matter who stores last. Release and acquire make the suite's contents visible along
    // with the pointer.
    static std::atomic<const Suite*> known{nullptr};
    if (const Suite* suite = known.load(std::memory_order_acquire)) return suite;

    const void* suite = nullptr;
    if (AcquireHostSuite(Suite::kName, Suite::kVersion, &suite) != host::kNoError) return nullptr;
    known.store(static_cast<const Suite*>(suite), std::memory_order_release);
    return static_cast<const Suite*>(suite);
}

// The template's body is visible in this file alone, so a suite type needs a line here before
// other files can link against it.
template const host::ErrorSuite* GetHostSuite();
template const host::ImporterErrorReportingSuite* GetHostSuite();
template const host::ImporterFileManagerSuite* GetHostSuite();
template const host::LegacySuite* GetHostSuite();
template const host::MediaAcceleratorSuite* GetHostSuite();
template const host::QPix2Suite* GetHostSuite();
template const host::QPixCacheSuite* GetHostSuite();
template const host::QPixCreator2Suite* GetHostSuite();
template const host::QPixCreatorSuite* GetHostSuite();
template const host::QPixSuite* GetHostSuite();
template const host::RenderInvocationSuite* GetHostSuite();
template const host::StringSuite* GetHostSuite();

int64_t GetTicksPerFrame(int32_t rateNumerator, int32_t rateDenominator) {
    const auto* suite = GetHostSuite<host::LegacySuite>();
    // A missing suite and a host's answer of 0 or less both end as 1.
    return suite ? std::max<int64_t>(suite->GetTicksPerFrame(rateNumerator, rateDenominator), 1) : 1;
}

} // namespace Zarquin
