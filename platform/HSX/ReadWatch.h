#pragma once

#include <cstdint>

namespace HSX {

/** Tells whether the system has refused a read to this thread since the object was made.
 *
 *  Files may be cut or damaged, so those who parse them make do with what they get. Mostly they do so too when a read
 *  failed that would succeed the next time. Whoever keeps what was read, or vouches for it, asks here first. */
class ReadWatch {
public:
    ReadWatch();
    bool HasSeenFailure() const;

    /// Part of every read, and of each opening that may succeed the next time. Also for those who wait for another
    /// thread's reads.
    static void NoteFailure();

    /// Failures do not count while it lives: for bytes that can be done without, or are known from elsewhere.
    class Pause {
    public:
        Pause();
        ~Pause();
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;

    private:
        const uint64_t mFailures;
    };

private:
    const uint64_t mFailures;
};

} // namespace HSX
