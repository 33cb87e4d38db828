// The engine reads and writes settings in the user's home. A test program has an empty one of its own, from before
// its first static object is made.

#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <cstdlib>
#include <unistd.h>

namespace {

const test_support::TemporaryFolder* gHome;
pid_t gOwner;

void RemoveHome() {
    // A forked test must leave the folder to its parent.
    if (getpid() == gOwner) delete gHome;
}

[[gnu::constructor(101)]] void MakeHome() {
    gHome = new test_support::TemporaryFolder;
    gOwner = getpid();
    std::atexit(RemoveHome);
    setenv("HOME", gHome->Path().c_str(), 1);
    for (const char* name : {"XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"}) unsetenv(name);
    // The OpenCL driver would compile its programs anew in every home.
    setenv("POCL_CACHE_DIR", (test_support::SourceFolder() + "/build/pocl").c_str(), 0);
}

} // namespace
