/*
 * Registers the plugin and checks that the last one in the static list has a callable
 * xImportEntry, followed by an entry whose function is null.
 */
#include "Module/ImportEntry.h"

#include "Quorbit/Quorbit.h"

#include <gtest/gtest.h>

namespace ImportEntryTest {
namespace {

TEST(StaticPlugin, BringsItsEntry) {
    Zarquin::RegisterStaticPlugin();
    const QB::StaticPlugin plugin = QB::GetStaticPlugins().back();
    EXPECT_EQ(plugin.type, 6);
    EXPECT_EQ(plugin.name, "Zarquin");
    EXPECT_STREQ(plugin.entries[0].name, "xImportEntry");
    EXPECT_EQ(reinterpret_cast<decltype(&xImportEntry)>(plugin.entries[0].function)(28, nullptr, nullptr, nullptr),
              100);
    EXPECT_EQ(plugin.entries[1].function, nullptr);
}

} // namespace
} // namespace ImportEntryTest
