#pragma once

#include <cstdint>
#include <string>

namespace HSX {

/** Tells whether the system has refused a read to this thread since the object was made.
 *
 *  Files may be cut or damaged, so those who parse them make do with what they get. Mostly they do so too when a read
 *  failed that would succeed the next time. Whoever keeps what was read, or vouches for it, asks here first. */
class ReadWatch {
public:
    ReadWatch();
    bool HasSeenFailure() const;

    /// Part of every read, and of each opening that may succeed the next time. `what` tells a user of it.
    static void NoteFailure(std::string what);
    /// For those who wait for another thread's reads, or come back to a failure that did not count.
    static void NoteFailure();
    /// What this thread met last, such as "cannot read /media/clip.mxf: Input/output error". Empty before the first.
    static const std::string& GetLatest();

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
