/*
 * Shares out a limited number of hardware decoders among the paths that ask for one. Borrow enters
 * a path in one of two pools, for decimated or full pictures, or refuses when that pool has no
 * place left, and each new entry triggers the sweep queue. Sweep later drops the paths that were
 * not asked for again, so callers never hand a decoder back. Both methods change the pools only
 * under the mutex.
 */
#include "CameraRaw/SonyRawInstanceManager.h"

#include "HostSuiteCache.h"
#include "Pakrill/SonyRawDecode.h"
#include "zelcore/Debug.h"
#include "zelcore/QueueOnlyOnce.h"
#include "zelcore/ResultCodes.h"

using namespace zelcore::threads;
using zelcore::string::UTF16ToUTF8String;

namespace {

constexpr const char* kCategory = "SonyRawDecodeRequest";
constexpr int32_t kWidestDecimated = 1024;

struct DecoderKind {
    const char* name;
    const char* countKey;
    int32_t defaultCount;
};
constexpr DecoderKind kDecimated{"decimated", "Pakrill.SonyRaw.Decimated.DecoderCount", 4};
constexpr DecoderKind kFull{"full", "Pakrill.SonyRaw.Full.DecoderCount", 2};

bool CanRenderDeviceDecode() {
    const auto* suite = Zarquin::GetHostSuite<host::RenderInvocationSuite>();
    // A GUID in text form has 36 characters; the zero-filled array keeps one more for the
    // terminator that string_view looks for.
    char device[37] = {};
    return suite && suite->GetRenderDevice(device) == host::kNoError &&
           Pakrill::IsSonyRawGPUDecodeAvailable(zelcore::utility::Guid(std::string_view(device)));
}

} // namespace

SonyRawInstanceManager& SonyRawInstanceManager::Instance() {
    static SonyRawInstanceManager manager;
    return manager;
}

SonyRawInstanceManager::SonyRawInstanceManager(uint32_t sweepDelayMs)
    : mSweepQueue(QueueOnlyOnce::Create([this] { Sweep(); }, CreatePreTerminationExecutor(), sweepDelayMs, 0)) {}

// The queued task captures this, so it is cancelled before the members go.
SonyRawInstanceManager::~SonyRawInstanceManager() { mSweepQueue->Cancel(); }

bool SonyRawInstanceManager::Borrow(int32_t width, int32_t, const std::u16string& path) {
    if (!CanRenderDeviceDecode()) return false;
    const auto askAgain = [&path](Pool& pool) {
        const auto held = pool.find(path);
        if (held != pool.end()) ++held->second;
        return held != pool.end();
    };
    // Width 1024 still counts as decimated, 1025 does not.
    const bool isDecimated = width <= kWidestDecimated;
    ScopedLock lock(mMutex);
    // A decoder for large pictures also makes small ones.
    if ((isDecimated && askAgain(mDecimatedPaths)) || askAgain(mFullPaths)) return true;

    const DecoderKind& kind = isDecimated ? kDecimated : kFull;
    Pool& pool = isDecimated ? mDecimatedPaths : mFullPaths;
    if (std::ssize(pool) >= zelcore::debug::DebugDatabase::Instance().GetInteger(kind.countKey, kind.defaultCount))
        return false;
    // The count holds only repeated requests, so a path asked for once goes at the next sweep.
    pool.emplace(path, 0);
    ZEL_TRACE(kCategory, 6, "Borrowing (" << kind.name << ") HW decoder for path " << UTF16ToUTF8String(path));
    mSweepQueue->Trigger();
    return true;
}

void SonyRawInstanceManager::Sweep() {
    ScopedLock lock(mMutex);
    for (Pool* pool : {&mDecimatedPaths, &mFullPaths}) {
        Pool kept;
        for (const auto& [path, count] : *pool) {
            // A path with count 2 stays and starts again at 0; without a new request the following
            // sweep drops it.
            if (count != 0) kept.emplace(path, 0);
            TraceReturned(path, count);
        }
        pool->swap(kept);
    }
    // Entries that stay need another sweep, or they would keep their places until a new path came
    // in.
    if (!mDecimatedPaths.empty() || !mFullPaths.empty()) mSweepQueue->Trigger();
}

void SonyRawInstanceManager::TraceReturned(const std::u16string& path, uint32_t count) {
    if (count == 0) ZEL_TRACE(kCategory, 6, "Returning HW decoder for path " << UTF16ToUTF8String(path));
}
