/*
 * Looks up the size and offset of a frame with a fail-safe timeout armed around each try, and
 * tries again only when that timeout gave the read up.
 */
#include "Module/GuardedFrameInfo.h"

#include "FileModel/MediaFileDescriptor.h"
#include "zelcore/ResultCodes.h"

#include <chrono>
#include <thread>

namespace Zarquin {

bool GetMOGFrameInfoGuarded(MediaFileDescriptor& file, int64_t frame, uint64_t& size, uint64_t& offset,
                            int32_t& retries) {
    constexpr int32_t kTries = 3;
    constexpr std::chrono::milliseconds kPause{100};
    for (retries = 0; retries < kTries; ++retries) {
        if (retries > 0) std::this_thread::sleep_for(kPause);
        file.ArmFailSafeTimeout();
        const int32_t result = file.GetFrameInfo(frame, size, offset);
        const bool wasGivenUp = file.ClearFailSafeTimeout();
        // An ordinary error ends the loop at once. After three given-up tries retries is 3, and
        // 200 ms went into pauses.
        if (result == host::kNoError || !wasGivenUp) return result == host::kNoError;
    }
    return false;
}

} // namespace Zarquin
