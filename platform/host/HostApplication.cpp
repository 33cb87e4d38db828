#include "host/HostApplication.h"

#include "host/HostSuites.h"
#include "zelcore/ThreadPool.h"

#include <dlfcn.h>
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <system_error>
#include <thread>

namespace host {
namespace {

/// Lies in front of every block that a plug-in allocates.
struct alignas(std::max_align_t) BlockHeader {
    size_t size;
};

void* Allocate(size_t bytes) {
    if (bytes > SIZE_MAX - sizeof(BlockHeader)) return nullptr;
    auto* header = static_cast<BlockHeader*>(std::malloc(sizeof(BlockHeader) + bytes));
    if (!header) return nullptr;
    header->size = bytes;
    return header + 1;
}

void Release(void* block) {
    if (block) std::free(static_cast<BlockHeader*>(block) - 1);
}

size_t SizeOf(const void* block) { return block ? (static_cast<const BlockHeader*>(block) - 1)->size : 0; }

/// Decoders free and allocate their tables for each group of pictures. Memory that goes back to the system in between
/// has to be mapped and cleared again.
void KeepFreedMemory() {
    constexpr int kLargestFromHeap = 32 << 20, kMostKept = 256 << 20;
    mallopt(M_MMAP_THRESHOLD, kLargestFromHeap);
    mallopt(M_TRIM_THRESHOLD, kMostKept);
    // The last part of each thread's heap, up to 64 MB, never goes back. Threads may share them.
    mallopt(M_ARENA_MAX, static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u)));
}

/// Gives that memory back when no clip was let go for some seconds, as the next one would need it again, and no job
/// runs, as that would have to wait when it allocates.
void ReleaseFreedMemoryLater() {
    static constexpr std::chrono::seconds kCalm(5);
    static std::atomic<uint32_t> calls = 0;
    static std::atomic<bool> isPending = false;
    ++calls;
    if (isPending.exchange(true)) return;
    try {
        std::thread([] {
            for (uint32_t seen = 0; seen != calls;) {
                seen = calls;
                std::this_thread::sleep_for(kCalm);
            }
            zelcore::threads::ThreadPool::WaitUntilAllRest();
            isPending = false; // before: what is freed from now on may come too late
            malloc_trim(0);
        }).detach();
    } catch (const std::system_error&) { // the system allows no thread now
        isPending = false;
    }
}

} // namespace

StandardParameters* GetStandardParameters() {
    static const MemoryFunctions memory{Allocate, Release, SizeOf};
    static const UtilityFunctions utilities{{}, GetBasicSuite};
    static const HostSuitesRecord suites{{}, &memory, {}, &utilities};
    static StandardParameters parameters{{}, &suites};
    return &parameters;
}

HostApplication::HostApplication(const std::string& pluginPath)
    : mLibrary(dlopen(pluginPath.c_str(), RTLD_NOW | RTLD_LOCAL)) {
    if (!mLibrary) throw std::runtime_error(dlerror());
    KeepFreedMemory();
    mEntry = reinterpret_cast<Entry>(dlsym(mLibrary, "xImportEntry"));
    if (mEntry) return;
    dlclose(mLibrary);
    throw std::runtime_error(pluginPath + " is no importer: it has no xImportEntry");
}

HostApplication::~HostApplication() {
    zelcore::threads::ThreadPool::WaitUntilAllRest();
    dlclose(mLibrary);
}

int32_t HostApplication::Call(int32_t selector, void* parameter1, void* parameter2) const {
    constexpr int32_t kQuiet = 8, kDelete = 9;
    const int32_t result = mEntry(selector, GetStandardParameters(), parameter1, parameter2);
    if (selector == kQuiet || selector == kDelete) ReleaseFreedMemoryLater();
    return result;
}

} // namespace host
