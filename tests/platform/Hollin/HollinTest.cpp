/*
 * Checks that preferences are read from the debug database, and that a value accepts another only
 * if their type tags agree.
 */
#include "Hollin/Hollin.h"
#include "zelcore/DebugDatabase.h"

#include <gtest/gtest.h>

namespace HollinTest {
TEST(Hollin, PreferencesComeFromTheDebugDatabase) {
    auto& database = zelcore::debug::DebugDatabase::Instance();
    const auto properties = HL::GetBackend().Query<HL::IProperties>();
    // Starts as true, so that a failed GetValue which still wrote a default would show.
    HL::SerializeableValue<bool> value(true);
    EXPECT_FALSE(properties->HasValue(HL::kPrefsEnableh264Acceleration));
    EXPECT_FALSE(properties->GetValue(HL::kPrefsEnableh264Acceleration, value));
    EXPECT_TRUE(value.Get());
    database.SetEntry(HL::kPrefsEnableh264Acceleration, "false");
    EXPECT_TRUE(properties->GetValue(HL::kPrefsEnableh264Acceleration, value));
    EXPECT_FALSE(value.Get());
    // The database is shared by the process, so the entry mustn't stay for other tests.
    database.RemoveEntry(HL::kPrefsEnableh264Acceleration);
}

TEST(Hollin, ValuesTakeOnlyTheirOwnType) {
    // Still a SerializeableValue<bool> to the compiler; only the tag tells it apart. A refused
    // Assign must leave the old value.
    struct Number : HL::SerializeableValue<bool> {
        int GetTypeTag() const override { return kTypeTag + 1; }
    };
    HL::SerializeableValue<bool> value(true);
    EXPECT_THROW(value.Assign(Number()), HL::exSerializeableTypeMismatch);
    EXPECT_TRUE(value.Get());
    value.Assign(*HL::SerializeableValue<bool>(false).Clone());
    EXPECT_FALSE(value.Get());
}
} // namespace HollinTest
