/*
 * Checks that a dictionary is loaded once and shared until its release, and that a failed load is
 * tried again.
 */
#include "MetadataDictionaries.h"

#include "mxf/Exceptions.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace MetadataDictionariesTest {
TEST(MetadataDictionaries, AreReadOnceAndAgainAfterTheirRelease) {
    const auto dictionary = MXFUtils::GetDictionary();
    EXPECT_EQ(MXFUtils::GetDictionary(), dictionary);
    EXPECT_NE(MXFUtils::GetDictionary(MXFUtils::kAS11Dictionary), dictionary);
    MXFUtils::ReleaseDictionaries();

    const test_support::TemporaryFolder empty;
    // Set after the release, since a dictionary still held would be returned without a look into
    // the empty folder.
    setenv("ZEL_DICTIONARIES", empty.Path().c_str(), 1);
    EXPECT_THROW(MXFUtils::GetDictionary(), MSDK::Pro::Exceptions::IOError);
    EXPECT_THROW(MXFUtils::GetDictionary(), MSDK::Pro::Exceptions::IOError);
    unsetenv("ZEL_DICTIONARIES");
    EXPECT_NE(MXFUtils::GetDictionary(), dictionary);
}
} // namespace MetadataDictionariesTest
