/*
 * Checks the small helpers for ownership, properties and files. The pointer tests use little types
 * of their own to follow who keeps an object alive and what happens when nobody does. The file
 * test works step by step in a temporary folder, where later expectations depend on the files made
 * before.
 */
#include "zelcore/Utility.h"
#include "HSX/File.h"
#include "support/TemporaryFolder.h"
#include "zelcore/PropList.h"

#include <gtest/gtest.h>

#include <fstream>

namespace UtilityTest {
using namespace zelcore::utility;
using zelcore::classref::InterfaceRef;

namespace {

struct INamed {
    static constexpr const char* kInterfaceName = "INamed";
    virtual ~INamed() = default;
    virtual int Name() = 0;
};
struct ISized {
    static constexpr const char* kInterfaceName = "ISized";
    virtual ~ISized() = default;
    virtual int Size() = 0;
};
// Has two unrelated bases, so going from one to the other takes a cast at run time.
struct Thing : INamed, ISized {
    int Name() override { return 1; }
    int Size() override { return 2; }
};
struct OnlyNamed : INamed {
    int Name() override { return 3; }
};

} // namespace

TEST(InterfaceRef, FindsTheOtherInterfacesOfItsObject) {
    InterfaceRef<INamed> named = std::make_shared<Thing>();
    const InterfaceRef<ISized> sized = named.Query<ISized>();
    // Drops the first reference; the object now lives through the queried one alone.
    named = nullptr;
    EXPECT_EQ(sized->Size(), 2); // owns the object too

    const InterfaceRef<ISized> none = InterfaceRef<INamed>(std::make_shared<OnlyNamed>()).Query<ISized>();
    EXPECT_FALSE(none);
    try {
        // A call through an empty reference throws, with the interface's name in the message,
        // instead of using a null pointer.
        none->Size();
        FAIL();
    } catch (const zelcore::config::exNullPointer& exception) {
        EXPECT_NE(std::string(exception.what()).find("ISized"), std::string::npos);
    }
}

namespace {

struct Shape : EnableSharedAs<Shape> {};
// Inherits the base virtually, so that Ball, which joins two branches, can have a single SharedAs.
struct Round : virtual detail::SharedAsVirtualBase {};
struct Ball : Shape, Round {};

} // namespace

TEST(SharedAs, GivesTheOwnersPointerThroughOneBase) {
    const auto ball = std::make_shared<Ball>();
    EXPECT_EQ(ball->SharedAs(), ball);
    // An object on the stack has no shared owner from which a pointer could be made.
    Ball unowned;
    EXPECT_THROW(unowned.SharedAs(), std::bad_weak_ptr);
}

TEST(WeakFunction, RunsOnlyWhileItIsOwned) {
    int calls = 0;
    auto job = std::make_shared<std::function<void()>>();
    *job = [&] {
        // Gives up the only owner in the middle of the call. The wrapper must hold the function
        // until it returns, and the second call then finds it gone and does nothing.
        job.reset(); // the call itself keeps it
        ++calls;
    };
    const auto call = MakeWeakPtrConditionalFunction(job);
    call();
    call();
    EXPECT_EQ(calls, 1);
}

TEST(PropList, KeepsTypesApart) {
    zelcore::proplist::PropList list;
    list.SetValue("count", 7);
    list.SetValue("ratio", 0.5f);
    list.SetValue("on", false);
    // Setting a name again replaces its value.
    list.SetValue("on", true);
    int32_t count = 0;
    uint32_t unsignedCount = 0;
    float ratio = 0;
    bool on = false;
    // An integer may be read as signed or unsigned. The lines below show that there is no
    // conversion between float, integer and bool, and that a failed read leaves its target alone.
    EXPECT_TRUE(list.GetValue("count", count) && list.GetValue("count", unsignedCount));
    EXPECT_TRUE(list.GetValue("ratio", ratio) && list.GetValue("on", on));
    EXPECT_EQ(count, 7);
    EXPECT_EQ(unsignedCount, 7u);
    EXPECT_EQ(ratio, 0.5f);
    EXPECT_TRUE(on);
    EXPECT_FALSE(list.GetValue("ratio", count) || list.GetValue("count", on) || list.GetValue("missing", ratio));
    EXPECT_EQ(count, 7);
}

TEST(FileUtils, FindsFreeNamesAndMakesFolders) {
    const test_support::TemporaryFolder folder;
    const auto path = [&](const char* name) { return HSX::FromSystemPath(folder / name); };
    EXPECT_TRUE(FileUtils::EnsureDirectoryExists(path("a/b.c/d")));
    // A folder that exists already counts as success here, whereas CreateNewDirectory reports
    // whether it made one and makes no missing parents.
    EXPECT_TRUE(FileUtils::EnsureDirectoryExists(path("a/b.c/d")));
    EXPECT_TRUE(FileUtils::CreateNewDirectory(folder / "new"));
    EXPECT_FALSE(FileUtils::CreateNewDirectory(folder / "new"));
    EXPECT_FALSE(FileUtils::CreateNewDirectory(folder / "x/y"));

    const std::u16string clip = path("a/b.c/Clip.MXF");
    EXPECT_EQ(FileUtils::UniqueFileName(clip, false), clip);
    // The five bytes are measured further down. With this name and Clip_1 taken, Clip_2 is the
    // first free one.
    std::ofstream(folder / "a/b.c/Clip.MXF") << "12345";
    std::ofstream(folder / "a/b.c/Clip_1.MXF");
    EXPECT_EQ(FileUtils::UniqueFileName(clip, false), path("a/b.c/Clip_2.MXF"));
    EXPECT_NE(FileUtils::UniqueFileName(clip, true), FileUtils::UniqueFileName(clip, true));
    EXPECT_EQ(FileUtils::GetPathExtension(clip), "MXF");
    // The dot in the folder's name b.c must not be taken for the start of an extension.
    EXPECT_EQ(FileUtils::GetPathExtension(path("a/b.c/name")), "");

    uint64_t size = 0;
    EXPECT_TRUE(FileUtils::GetFileSize(clip, size));
    EXPECT_EQ(size, 5u);
    // Refuses a folder, even an empty one.
    EXPECT_FALSE(FileUtils::RemoveFile(path("new")));
    EXPECT_TRUE(FileUtils::RemoveFile(clip));
    EXPECT_FALSE(FileUtils::FileOrDirExists(clip));
}
} // namespace UtilityTest
