/*
 * Drives the templates that sit between C++ classes and the host's function tables: factories, a
 * static table, reference-counting wrappers and callbacks. The tests script what a table entry
 * answers, call through the C++ side, then look at the recorded calls, the reference counts or the
 * exception message. Withholding an interface stands for a host that lacks it, and lasts until
 * StopWithholding. The last test calls from several threads while the tables are being refilled.
 */
#include "RecordingSet.h"

#include "component_layer/Callback.h"
#include "font_engine/FNFontDict.h"
#include "font_engine/FNText.h"
#include "graphics_manager/QRMGraphicBase.h"
#include "graphics_manager/QRMNewPath.h"
#include "graphics_manager/QRMNewRasterPort.h"
#include "tables/FNFontDictInterfaceV2.h"
#include "tables/QRMGraphixPort.h"
#include "tables/QRMNewHalftoneListInterface.h"

#include <thread>

namespace recording {
namespace TemplatesTest {
namespace {

using Calls = RecordingTest;
using Wrappers = RecordingTest;
using Callbacks = RecordingTest;
using TablesOnThreads = RecordingTest;

TEST_F(Calls, AFactoryPassesHandlesAndFlagsRaisesErrorsAndGivesNullWhenItIsMissing) {
    using I = QRMNewPathInterface;
    const ContainerRef list(NewCounted()), path(NewCounted());
    const auto create = [&] { return CQRMNewPath::NewTextPath(list, 2, 3, 4, true, false, 7, nullptr); };
    AnswerWith(I::NewTextPath, path.GetHandle());
    EXPECT_EQ(create(), path.GetHandle());
    // The two booleans travel as one word: true and false become the second 4, behind the plain
    // numbers 2, 3, 4.
    EXPECT_TRUE(Called(I::NewTextPath, kAny, list, 2, 3, 4, 4, 7, nullptr));

    AnswerWithError(I::NewTextPath);
    EXPECT_EQ(MessageOf(create), "refused");
    AnswerWithError(QRMNewRasterPortInterface::NewImagePort);
    EXPECT_EQ(MessageOf([&] { CQRMNewRasterPort::NewImagePort(list); }), "refused");

    // Drops the calls recorded so far, so that the empty list below speaks only of the time
    // without the interface.
    TakeCalls();
    Withhold<I>();
    EXPECT_EQ(create(), nullptr);
    // Without the table, CallOr returns its first argument, here the list's own handle.
    EXPECT_EQ(CallOr(list.GetHandle(), I::NewTextPath, kOut, list, 0, 0, 0, 0, 0, nullptr), list.GetHandle());
    EXPECT_THROW(GetQRMNewPathProcs(), CKUBError);
    EXPECT_TRUE(TakeCalls().empty());
    StopWithholding();
    // The scripted refusal outlasts the withholding, so the same error shows that the table is in
    // use again.
    EXPECT_EQ(MessageOf(create), "refused");
}

TEST_F(Calls, TheFirstVersionIsTriedOnlyWhenTheSecondIsMissing) {
    using V1 = FNFontDictInterface;
    using V2 = FNFontDictInterfaceV2;
    const ContainerRef source(NewCounted()), font(NewCounted());
    const auto load = [&] { return FNFontDict::NewFont(source.GetHandle(), {}, nullptr, 1, 2, {3, -4, 5}); };
    AnswerWith(V1::NewFont, font.GetHandle());

    // The first version has an answer ready, so null shows that an ordinary error of the second
    // version ends the attempt.
    AnswerWithError(V2::NewFont);
    EXPECT_EQ(load(), nullptr);
    EXPECT_TRUE(Called(V2::NewFont, kAny, source, nullptr, nullptr, 1, 2, 3, -4, 5));
    // Called has already taken the matching call off the record; what is left would be a call to
    // the first version.
    EXPECT_TRUE(TakeCalls().empty());

    // Out of memory is treated apart from the refusal above: it becomes std::bad_alloc instead of
    // null.
    Answer(V2::NewFont, [](auto...) { return CKUBError(kOutOfMemoryCoreError).NewReference(); });
    EXPECT_THROW(load(), std::bad_alloc);

    TakeCalls();
    Withhold<V2>();
    EXPECT_EQ(load(), font.GetHandle());
    // The first version has no place for 3, -4, 5 and receives the other arguments only.
    EXPECT_TRUE(Called(V1::NewFont, kAny, source, nullptr, nullptr, 1, 2));
}

TEST(OnceOnlyTable, ThrowsItsMessageUntilItIsFoundAndIsThenNeverRefilled) {
    // A table of this kind stays filled for the life of its process, so the test needs one where
    // nothing has filled it yet.
    InProcessOfItsOwn([] {
        using Table = StaticTable<QRMNewHalftoneListInterface>;
        EXPECT_EQ(MessageOf(Table::Init), "couldn't construct CQRMNewHalftoneList");
        InitKUBClientLayer(&GetRecordingProc);
        Withhold<QRMNewHalftoneListInterface>();
        // A failed attempt is not remembered: the same call succeeds as soon as the interface can
        // be had.
        EXPECT_THROW(Table::Init(), KSTException);
        StopWithholding();
        EXPECT_TRUE(Table::Init());
        // Init succeeds although the interface is gone, because the filled table is not asked for
        // again.
        Withhold<QRMNewHalftoneListInterface>();
        EXPECT_TRUE(Table::Init());
    });
}

TEST_F(Wrappers, CountAdoptCopyAndHandOver) {
    const Handle handle = NewAdopted();
    // Adopting takes over the count that the handle came with, while the plain constructor adds
    // one, which makes 2.
    CQRMGraphicBase adopted(handle, kAdopted);
    CQRMGraphicBase counted(handle), assigned;
    EXPECT_EQ(ReferenceCount(handle), 2);
    assigned = counted;
    EXPECT_EQ(ReferenceCount(handle), 3);
    // Both wrappers let go of the container, from 3 down to 1, the count of the adopting one.
    assigned = counted = CQRMGraphicBase();
    EXPECT_EQ(adopted.HandOver(), handle);
    EXPECT_FALSE(adopted);
    // HandOver lowers the count without deleting at 0, so the container is still alive and has to
    // be deleted by hand.
    EXPECT_EQ(ReferenceCount(handle), 0);
    DeleteUnownedContainer(handle);
}

TEST_F(Wrappers, GetTheirTablesAsTheirListSays) {
    using Base = QRMGraphicBaseInterface;
    using Listed = TWrapper<Base, IfNotNull<QRMNewPathInterface>, Later<QRMGraphixPort>>;
    const Listed null(Handle{});
    EXPECT_TRUE(null.GetTable<Base>());
    EXPECT_FALSE(null.GetTable<QRMNewPathInterface>());
    Listed full(NewCounted());
    EXPECT_TRUE(full.GetTable<QRMNewPathInterface>());
    EXPECT_FALSE(full.GetTable<QRMGraphixPort>());
    full.CompleteTable<QRMGraphixPort>();
    EXPECT_TRUE(full.GetTable<QRMGraphixPort>());

    EXPECT_EQ(MessageOf([] { FNText(Handle{}); }), "couldn't get signature");
    EXPECT_EQ(MessageOf([] { CQRMGraphicBase().GetClone(); }), "Missing Interface");
    // Now the handles are good and the tables are missing, which FNText reports with another
    // message than it has for a null handle.
    Withhold<Base>();
    Withhold<_t_FNTextInterface>();
    EXPECT_EQ(MessageOf([] { CQRMGraphicBase(NewCounted()).GetClone(); }), "Missing Interface");
    EXPECT_EQ(MessageOf([] { FNText{NewCounted()}; }), "invalid container");
    StopWithholding();
    EXPECT_TRUE(FNText(NewCounted()));
}

// A target for the callbacks that returns its argument or throws on demand. `failure` must be set
// before `fail` is true, since an empty std::function would throw an exception of its own.
struct Echo {
    CQRMGraphicBase Pass(CQRMGraphicBase& graphic, bool fail) {
        if (fail) failure();
        return graphic;
    }
    std::function<void()> failure;
};

TEST_F(Callbacks, WrapTheirArgumentsAndHandOverOrLendTheResult) {
    Echo echo;
    const ContainerRef graphic(NewCounted());
    const Handle handle = graphic.GetHandle();
    Handle output = nullptr;
    // With kValue the return value is the error, null on success, so the result goes through the
    // last pointer.
    EXPECT_EQ((Callback<&Echo::Pass, Guard::kValue, Delivery::kOutput>()(&echo, handle, 0, &output)), nullptr);
    EXPECT_EQ(output, handle);
    EXPECT_EQ((Callback<&Echo::Pass, Guard::kNone, Delivery::kReturned, Ownership::kLent>()(&echo, handle, 0)), handle);
    // Neither delivery leaves a count behind; the one left belongs to `graphic`.
    EXPECT_EQ(ReferenceCount(handle), 1);

    // The new container is held only by the wrappers inside the callback. Handing over must end at
    // 0 without deleting, or the caller would get a dead handle.
    const Handle unowned = Callback<&Echo::Pass, Guard::kReporting>()(&echo, NewCounted(), 0);
    EXPECT_EQ(ReferenceCount(unowned), 0);
    DeleteUnownedContainer(unowned);
}

TEST_F(Callbacks, LetNoExceptionThrough) {
    // `message` is the text of the error that is returned and `report` the text that is logged;
    // they differ for bad_alloc and for a thrown int.
    const struct {
        std::function<void()> failure;
        const char* component;
        U32 id;
        const char* message;
        const char* report;
    } cases[] = {
        {[] { throw CKUBError("own", "TEST", 9); }, "TEST", 9, "own", "own"},
        {[] { throw std::bad_alloc(); }, "KST", 1, "out of memory", "std::bad_alloc"},
        {[] { throw std::logic_error("plain"); }, "KST", 0, "plain", "plain"},
        {[] { throw 3; }, "KST", 0, "unknown error", "unknown KUB error"},
    };
    // Cut down to one byte this flag would be 0, and Pass would not throw.
    constexpr Flag kTrueInAHighBit = 0x100;
    for (const auto& c : cases) {
        Echo echo{c.failure};
        // Starts as something other than null, so that the null below must have been written by
        // the callback.
        Handle output = reinterpret_cast<Handle>(&echo);
        const CKUBError error(
            Callback<&Echo::Pass, Guard::kValue, Delivery::kOutput>()(&echo, NewCounted(), kTrueInAHighBit, &output));
        EXPECT_TRUE(IsKUBError(error, c.component, c.id)) << c.message;
        EXPECT_STREQ(error.what(), c.message);
        EXPECT_EQ(output, nullptr);
        EXPECT_EQ((Callback<&Echo::Pass, Guard::kNotification>()(&echo, NewCounted(), 1)), nullptr);
        EXPECT_EQ((Callback<&Echo::Pass, Guard::kReporting>()(&echo, NewCounted(), 1)), nullptr);
        // Three failing calls leave one report, so not every guard reports.
        EXPECT_EQ(TakeReports(), std::vector<std::string>{c.report});
    }
}

TEST_F(TablesOnThreads, RefillWhileOthersCallThroughThem) {
    constexpr size_t kThreads = 3, kRounds = 300;
    const ContainerRef object(NewCounted());
    std::vector<std::jthread> threads;
    for (size_t t = 0; t < kThreads; ++t)
        threads.emplace_back([&] {
            for (size_t i = 0; i < kRounds; ++i) {
                CQRMNewRasterPort::NewImagePort(object);
                FNText(object).GetBoundingBox({});
                // Happens in rounds 0, 10 and so on to 290, 30 times a thread, in the midst of the
                // others' calls.
                if (i % 10 == 0) KUB_T_MT::UnregisterInterface("nobody's");
            }
        });
    // Destroying a jthread joins it, so the calls are counted after the last one: 2 * 3 * 300 =
    // 1800.
    threads.clear();
    EXPECT_EQ(TakeCalls().size(), 2 * kThreads * kRounds);
}

} // namespace
} // namespace TemplatesTest
} // namespace recording
