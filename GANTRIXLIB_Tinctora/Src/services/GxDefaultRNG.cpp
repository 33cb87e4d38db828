/*
 * Fills buffers with random bytes from the Linux kernel; the readiness test never waits, while
 * generating may block until the kernel's generator is initialized.
 */
#include "services/GxDefaultRNG.h"

#include <cerrno>
#include <sys/random.h>

bool CGxDefaultRNG::bIsReady() const {
    uint8_t probe = 0;
    return getrandom(&probe, sizeof probe, GRND_NONBLOCK) == sizeof probe;
}

bool CGxDefaultRNG::bGenerate(void* buffer, uint32_t size) {
    for (uint32_t done = 0; done < size;) {
        const ssize_t count = getrandom(static_cast<uint8_t*>(buffer) + done, size - done, 0);
        // An interrupted call is repeated, and a short one continues after the bytes received.
        if (count < 0 && errno != EINTR) return false;
        if (count > 0) done += static_cast<uint32_t>(count);
    }
    return true;
}
