#include "RecordingSet.h"

#include "component_layer/KUBDataStore.h"
#include "font_engine/FNText.h"
#include "tables/FNFontSetInterface.h"
#include "tables/KUBCacheInterface.h"

#include <cstring>

namespace recording {
namespace ClientLayerTest {
namespace {

using Errors = RecordingTest;
using Atoms = RecordingTest;

/// Writes what happens to it into a story that several share.
struct Witness : LazyTerminate {
    Witness(char name, std::string& story, std::function<bool()> start = nullptr)
        : name(name), story(story), start(std::move(start)) {}
    bool Start() override {
        story += {'+', name};
        return !start || start();
    }
    void Terminate() override { story += {'-', name}; }
    void Abandon() override { story += {'?', name}; }

    const char name;
    std::string& story;
    const std::function<bool()> start;
};

TEST(Start, FailsForGoodWithoutOneOfItsInterfaces) {
    for (const char* missing : {"KUB", "KUBContainerInterface", "KUBErrorInterface", "KUBStringInterface"})
        InProcessOfItsOwn([&] {
            Withhold(missing);
            EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 0u) << missing;
            StopWithholding();
            EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 0u) << missing;
            EXPECT_FALSE(IsClientLayerReady());
        });
    InProcessOfItsOwn([] {
        Withhold("KUBMemoryInterface");
        EXPECT_EQ(MessageOf([] { InitKUBClientLayer(&GetRecordingProc); }), "Missing Interface");
        EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 0u);
    });
}

TEST(Start, ComesAfterUseThatFoundNothing) {
    InProcessOfItsOwn([] {
        EXPECT_EQ(InitKUBClientLayer(nullptr), 0u);
        EXPECT_EQ(GetFNFontSetProcs(), nullptr);
        EXPECT_THROW(Call(FNFontSetInterface::NewProc, kOut, 1), KSTException);
        EXPECT_STREQ(CKUBError().what(), "Invalid CKUBError");

        EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 1u);
        EXPECT_NE(GetFNFontSetProcs(), nullptr);
        EXPECT_EQ(InitKUBClientLayer(nullptr), 1u);
    });
}

TEST(Start, TerminatesTheElementsBeforeOneThatFails) {
    const std::function<bool()> failures[] = {[] { return false; }, []() -> bool { throw 1; }};
    for (const auto& failure : failures)
        InProcessOfItsOwn([&] {
            std::string story;
            Witness d('d', story), c('c', story, failure), b('b', story), a('a', story);
            b.nLevel = LazyTerminate::kHighestStartedLevel + 1;
            EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 0u);
            EXPECT_EQ(story, "+a+c-a-b");
        });
}

int gLookUps = 0;

EntryPoint GetProcWithoutCount(Text interface, Text method, Text proc) {
    ++gLookUps;
    if (std::strcmp(proc, "KUBGetUnregisterCountAddr") != 0) return GetRecordingProc(interface, method, proc);
    return Method<void, const std::atomic<U32>*()>::ToEntryPoint([]() -> const std::atomic<U32>* { return nullptr; });
}

TEST(Start, WithoutACountFillsEveryTableOnce) {
    InProcessOfItsOwn([] {
        InitKUBClientLayer(&GetProcWithoutCount);
        gLookUps = 0;
        GetFNFontSetProcs();
        UnregisterInterface("nobody's");
        GetFNFontSetProcs();
        EXPECT_EQ(gLookUps, 29);
    });
}

TEST(End, PurgesTerminatesAndGivesEverythingBack) {
    InProcessOfItsOwn([] {
        struct Cache : ClientPurge {
            void Purge() override { ++purges; }
            void Terminate() override {}
            int purges = 0;
        } cache;
        std::string story;
        Witness b('b', story), a('a', story);
        GetRecordingProc("KUB", "", "");
        const Census before = TakeCensus();

        InitKUBClientLayer(&GetRecordingProc);
        EXPECT_TRUE(Called(KUBCacheInterface::AddClientPurge, &PurgeClientCaches, 1));
        const std::string signature = KUBDataStoreImpl::GetSignature().GetCString();
        EXPECT_EQ(signature.size(), 18u);
        EXPECT_NE(signature, KUBSizedDataStoreImpl::GetSignature().GetCString());
        {
            const FNText outlivesTheLayer(NewCounted());
            TerminateKUBClientLayer();
        }
        EXPECT_TRUE(Called(KUBCacheInterface::RemoveClientPurge, &PurgeClientCaches, 1));
        EXPECT_EQ(cache.purges, 1);
        EXPECT_EQ(story, "+a+b-a-b");
        EXPECT_EQ(TakeCensus(), before);
        EXPECT_EQ(GetFNFontSetProcs(), nullptr);
    });
}

TEST(End, AResetForgetsWithoutACallIntoTheComponentSet) {
    InProcessOfItsOwn([] {
        std::string story;
        Witness a('a', story);
        InitKUBClientLayer(&GetRecordingProc);
        auto held = std::make_unique<std::tuple<FNText, StringAtomRef, CKUBError, SharedBufferRef>>(
            FNText(NewCounted()), StringAtomRef("atom"), CKUBError("", ""),
            SharedBufferRef(NewSharedBuffer(1), kAdopted));
        const Census before = TakeCensus();
        ResetKUBClientLayer();
        held.reset();
        EXPECT_EQ(TakeCensus(), before);
        EXPECT_EQ(story, "+a?a");
        // What was forgotten is no leak to look for at the exit.
        std::_Exit(testing::Test::HasFailure());
    });
}

TEST_F(Errors, OnlyTheComponentSetsLackOfMemoryIsBadAlloc) {
    EXPECT_THROW(ThrowKUBError(NewTestError("", "KST", 1)), std::bad_alloc);
    EXPECT_THROW(ThrowKUBError(NewTestError("", "KST", 2)), CKUBError);
    EXPECT_THROW(ThrowKUBError(NewTestError("", "KSTX", 1)), CKUBError);
    EXPECT_THROW(ThrowCoreError(kUnknownCoreError), CKUBError);

    const CKUBError error(NewTestError());
    const CKUBError shared(static_cast<const std::exception&>(error));
    EXPECT_EQ(shared.GetHandle(), error.GetHandle());
    EXPECT_STREQ(shared.GetComponent().GetCString(), "TEST");
    EXPECT_STREQ(CKUBError().GetComponent().GetCString(), "");
}

TEST_F(Atoms, AreJoinedAndInterned) {
    const Census before = TakeCensus();
    EXPECT_EQ(ConcatStringAtoms(StringAtomRef("ab"), StringAtomRef("c")).GetCString(),
              StringAtomRef("abc").GetCString());
    EXPECT_STREQ(ConcatStringAtoms({}, StringAtomRef("c")).GetCString(), "c");
    EXPECT_EQ(TakeCensus(), before);
    EXPECT_EQ(MessageOf([] { CheckedSize(8, SIZE_MAX / 8, 8); }), "Math overflow exception");
}

} // namespace
} // namespace ClientLayerTest
} // namespace recording
