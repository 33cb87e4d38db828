/*
 * Answers a plug-in's requests for tables of functions. `GetBasicSuite` gives the entry point,
 * whose `AcquireSuite` looks up a name and version in the constant list `kSuites`. A registry
 * behind a mutex counts the requests and holds the names to refuse, which `SuiteRegistry` sets and
 * reads from the host's side.
 */
#include "host/HostSuites.h"

#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

#include <map>
#include <mutex>
#include <set>

namespace host {
namespace {

struct Suite {
    const char* name;
    int32_t version;
    const void* functions;
};

template <class Functions>
constexpr Suite Offer(const Functions& functions) {
    // Only the address is kept, so `functions` must outlive the list; a temporary would leave it
    // dangling.
    return {Functions::kName, Functions::kVersion, &functions};
}

const Suite kSuites[] = {
    Offer(kQPixSuite),
    Offer(kQPix2Suite),
    Offer(kQPixCreatorSuite),
    Offer(kQPixCreator2Suite),
    Offer(kQPixCacheSuite),
    Offer(kMediaAcceleratorSuite),
    Offer(kLegacySuite),
    Offer(kImporterFileManagerSuite),
    Offer(kErrorSuite),
    Offer(kImporterErrorReportingSuite),
    Offer(kImporterUsageReportingSuite),
    Offer(kStringSuite),
    Offer(kRenderInvocationSuite),
    Offer(kSequenceInfoSuite),
};

constexpr int32_t kNoSuchSuite = 1;

const void* FindSuite(std::string_view name, int32_t version) {
    // The version must match exactly: version 2 of the QPix Suite isn't found, though version 1 is
    // there.
    for (const Suite& suite : kSuites)
        if (name == suite.name && version == suite.version) return suite.functions;
    return nullptr;
}

struct Registry {
    std::mutex mutex;
    std::set<std::string, std::less<>> refused;
    // Counted by name alone, so requests for different versions add up.
    std::map<std::string, uint32_t, std::less<>> acquireCounts;
};

// Plug-ins ask until the process ends, so it is never destroyed.
Registry& GetRegistry() {
    static Registry& registry = *new Registry;
    return registry;
}

int32_t AcquireSuite(const char* name, int32_t version, const void** suite) {
    Registry& registry = GetRegistry();
    std::scoped_lock lock(registry.mutex);
    // Counted before the look-up, so that refused and unknown names count too.
    ++registry.acquireCounts[name];
    const void* found = registry.refused.contains(name) ? nullptr : FindSuite(name, version);
    // `*suite` is left untouched on failure.
    if (!found) return kNoSuchSuite;
    *suite = found;
    return kNoError;
}

// Ignores the refusals, so a suite acquired before its name was refused can still be released. It
// reads only the constant list and needs no lock.
int32_t ReleaseSuite(const char* name, int32_t version) { return FindSuite(name, version) ? kNoError : kNoSuchSuite; }

} // namespace

const BasicSuite* GetBasicSuite() {
    static constexpr BasicSuite suite{AcquireSuite, ReleaseSuite};
    return &suite;
}

void SuiteRegistry::SetRefused(const char* name, bool refused) {
    Registry& registry = GetRegistry();
    std::scoped_lock lock(registry.mutex);
    if (refused)
        registry.refused.insert(name);
    else
        registry.refused.erase(name);
}

uint32_t SuiteRegistry::GetAcquireCount(const char* name) {
    Registry& registry = GetRegistry();
    std::scoped_lock lock(registry.mutex);
    const auto count = registry.acquireCounts.find(name);
    // `find` rather than `[]`, so that asking about a name doesn't add it.
    return count == registry.acquireCounts.end() ? 0 : count->second;
}

} // namespace host
