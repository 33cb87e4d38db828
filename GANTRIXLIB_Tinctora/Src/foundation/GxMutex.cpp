#include "foundation/GxMutex.h"

#include <cerrno>
#include <ctime>

namespace {

timespec GetDeadline(uint32_t timeoutMs) {
    constexpr int64_t kNanosecondsPerMs = 1'000'000, kNanosecondsPerSecond = 1'000'000'000;
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    const int64_t nanoseconds = now.tv_nsec + timeoutMs * kNanosecondsPerMs;
    return {now.tv_sec + nanoseconds / kNanosecondsPerSecond, nanoseconds % kNanosecondsPerSecond};
}

int Lock(pthread_mutex_t& mutex, uint32_t timeoutMs) {
    if (timeoutMs == kGxWaitForever) return pthread_mutex_lock(&mutex);
    if (timeoutMs == 0) return pthread_mutex_trylock(&mutex);
    // The thread sanitizer does not know the wait on the steady clock, and would report races behind it.
    const timespec deadline = GetDeadline(timeoutMs);
    return pthread_mutex_timedlock(&mutex, &deadline);
}

} // namespace

CGxMutex::CGxMutex() {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    mExists = pthread_mutex_init(&mMutex, &attributes) == 0;
    pthread_mutexattr_destroy(&attributes);
}

CGxMutex::~CGxMutex() {
    if (mExists) pthread_mutex_destroy(&mMutex);
}

bool CGxMutex::bLock(uint32_t timeoutMs) {
    if (!mExists) return false;
    const int result = Lock(mMutex, timeoutMs);
    return result == 0 || (result == EOWNERDEAD && pthread_mutex_consistent(&mMutex) == 0);
}

void CGxMutex::Unlock() {
    if (mExists) pthread_mutex_unlock(&mMutex);
}
