#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

/// What the importer keeps about the clips of the tests stays out of the user's own cache.
class CacheFolder : public testing::Environment {
    void SetUp() override { setenv("XDG_CACHE_HOME", mFolder.Path().c_str(), 1); }

    const test_support::TemporaryFolder mFolder;
};

[[maybe_unused]] const auto* const kCacheFolder = testing::AddGlobalTestEnvironment(new CacheFolder);

} // namespace
