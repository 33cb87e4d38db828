/*
 * Checks that C++ objects handed to the client factories are driven through plain callbacks and
 * destroyed once, and that data stores slice and release blocks correctly. The stubs log what
 * reaches them in gSeen, and lambdas installed with Answer play the library's part by calling the
 * received function pointers themselves. An expected string such as "w1c2" therefore fixes the
 * number and the order of the operations together. The later tests read ranges laid over a store
 * of ten digits and use the same log to see when its block is released.
 */
#include "RecordingSet.h"

#include "component_layer/KUBCache.h"
#include "component_layer/KUBClientStream.h"
#include "component_layer/KUBDataBlockStore.h"
#include "component_layer/KUBFilter.h"
#include "component_layer/KUBProgress.h"
#include "component_layer/KUBSubRangeDataStore.h"
#include "tables/KUBCacheInterface.h"
#include "tables/KUBFilterInterface.h"
#include "tables/KUBProgressInterface.h"
#include "tables/KUBSharedBuffInterface.h"
#include "tables/KUBStreamFactoryInterface.h"

namespace recording {
namespace ClientObjectsTest {
namespace {

/// The operations that the clients below saw, each with its second argument; '~' is a destructor.
std::string gSeen;

// The conditional yields a std::string in both cases, so the character is concatenated and not
// added as a number. See('w', 1) appends "w1", while a zero argument leaves the letter alone.
void See(char operation, Word argument = 0) { gSeen += operation + (argument ? std::to_string(argument) : ""); }

// GoogleTest builds a new fixture object for each test, so clearing here keeps marks from an
// earlier test out of the next expectation.
struct ClientObjects : RecordingTest {
    ClientObjects() { gSeen.clear(); }
};
using DataStores = ClientObjects;

struct Stream : KUBClientPositionableStream {
    ~Stream() override { See('~'); }
    // One less than the request is returned, so a count of 7 for 8 bytes must come from here and
    // not from an echoed argument. A size of zero gives the failing case.
    Size Read(Bytes, Size size) override { return size ? size - 1 : throw std::runtime_error("at the end"); }
    void Write(Word, Word b, Word) override { See('w', b); }
    std::unique_ptr<KUBClientRewindableStream> CreateIndependentlyRewindableStream() override {
        See('R');
        return std::make_unique<Stream>();
    }
    void Rewind(Word, Word b, Word) override { See('r', b); }
    std::unique_ptr<KUBClientPositionableStream> CreateIndependentlyPositionableStream() override {
        See('P');
        return std::make_unique<Stream>();
    }
    void Seek(Word, Word b, Word) override { See('s', b); }
    // The mark does not fit in 32 bits; a callback that narrowed it would deliver 0.
    U64 Mark() override { return U64(1) << 40; }
};

struct Filter : KUBClientJPEGFilter {
    ~Filter() override { See('~'); }
    void Write(Word, Word b, Word) override { See('w', b); }
    void Close(Word, Word b, Word) override { See('c', b); }
    // Throws an int, which a handler for std::exception alone would miss. The callback has to
    // catch it whatever its type.
    Word GetPostScriptFilter(Word, Word b, Word) override { return b ? b : throw 1; }
    void SetImageParameters(Word, Word b, Word) override { See('i', b); }
    void SetCompressionParameters(Word, Word b, Word) override { See('p', b); }
};

struct Progress : KUBClientProgress {
    ~Progress() override { See('~'); }
    bool Update(Word, Word b, Word) override { return b ? true : throw 1; }
};

TEST_F(ClientObjects, EachCallbackOfAStreamReachesItsOperation) {
    Answer(KUBStreamFactoryInterface::NewClientPositionableStream,
           [](Handle*, Client client, ReadProc read, ValueProc write, DuplicateProc newRewindable, ValueProc rewind,
              DuplicateProc newPositionable, MarkProc mark, ValueProc seek, DeleteProc destroy) {
               Size count = 0;
               U64 position = 0;
               Client second = nullptr, third = nullptr;
               // A braced list is evaluated from left to right, so second and third are filled by
               // the duplicate calls before rewind, mark and seek use them.
               for (const Error error : {read(client, nullptr, 8, &count), write(client, 0, 1, 0),
                                         newRewindable(client, &second), rewind(second, 0, 2, 0),
                                         newPositionable(client, &third), mark(third, &position), seek(third, 0, 3, 0)})
                   EXPECT_EQ(error, nullptr);
               EXPECT_EQ(count, 7u);
               EXPECT_EQ(position, U64(1) << 40);
               // Size zero makes Read throw. The count still holds 7 from the first read, so the 0
               // expected next shows that the callback resets it on failure.
               const Error failure = read(client, nullptr, 0, &count);
               EXPECT_EQ(count, 0u);
               // The last client is null and must add no mark, which is why three '~' are expected
               // for four calls.
               for (const Client stream : {client, second, third, Client()}) destroy(stream);
               // Returning the callback's error as the factory's own sends the message full
               // circle: exception, Error, then exception again in NewClientPositionableStream.
               return failure;
           });
    EXPECT_EQ(MessageOf([] { NewClientPositionableStream(std::make_unique<Stream>()); }), "at the end");
    EXPECT_EQ(gSeen, "w1Rr2Ps3~~~");
}

TEST_F(ClientObjects, EachCallbackOfAFilterAndAProgressReachesItsOperation) {
    Answer(KUBFilterInterface::NewFilterJPEG,
           [](Handle*, Handle, Client client, ValueProc write, NotifyProc close, QueryProc query, DeleteProc destroy,
              NotifyProc image, NotifyProc packing) {
               const Error error = write(client, 0, 1, 0);
               close(client, 0, 2, 0);
               image(client, 0, 3, 0);
               packing(client, 0, 4, 0);
               EXPECT_EQ(query(client, 0, 5, 0), 5u);
               // This callback returns a plain value with no room for an error, so the exception
               // thrown for 0 has to turn into a result of 0.
               EXPECT_EQ(query(client, 0, 0, 0), 0u);
               destroy(client);
               return error;
           });
    Answer(KUBProgressInterface::NewClientProgress, [](Client client, UpdateProc update, DeleteProc destroy) {
        EXPECT_TRUE(update(client, 0, 1, 0));
        // As with the query, the thrown int can only show up as the result false.
        EXPECT_FALSE(update(client, 0, 0, 0));
        destroy(client);
        return nullptr;
    });
    NewClientJPEGFilter(std::make_unique<Filter>(), {});
    NewClientProgress(std::make_unique<Progress>());
    EXPECT_EQ(gSeen, "w1c2i3p4~~");
}

// Ownership passes to the factory function even when it cannot make anything: six clients go in,
// six '~' must appear, and each result is null. PeekFilterTarget takes no client and adds no mark.
TEST_F(ClientObjects, AreDeletedWhenTheirFactoryIsMissing) {
    Withhold<KUBFilterInterface>();
    Withhold<KUBProgressInterface>();
    Withhold<KUBStreamFactoryInterface>();
    for (const Handle made :
         {NewClientDataSink(std::make_unique<Filter>()), NewClientFilter(std::make_unique<Filter>(), {}),
          NewClientJPEGFilter(std::make_unique<Filter>(), {}), NewClientProgress(std::make_unique<Progress>()),
          NewClientSimpleStream(std::make_unique<Stream>()), NewClientRewindableStream(std::make_unique<Stream>()),
          PeekFilterTarget({}).GetHandle()})
        EXPECT_EQ(made, nullptr);
    EXPECT_EQ(gSeen, "~~~~~~");

    Withhold<KUBSharedBuffInterface>();
    // A missing table is reported by an exception here and not by null, but the release callback
    // must still run, or the caller's bytes would never be given back.
    EXPECT_THROW(NewSharedBuffer(1, &gSeen, [](Bytes) { See('b'); }), CKUBError);
    EXPECT_EQ(gSeen.back(), 'b');
}

TEST_F(ClientObjects, FiltersProgressAndCacheEntriesAreCountedByTheirOwnInterfaces) {
    const ContainerRef object(NewCounted());
    const Handle handle = object.GetHandle();
    AnswerWith(KUBFilterInterface::PeekTarget, handle);
    // The result is a temporary, so its AddRef and Release are both on record once the statement
    // ends.
    PeekFilterTarget({});
    EXPECT_TRUE(Called(KUBFilterInterface::PeekTarget, nullptr));
    EXPECT_TRUE(Called(KUBFilterInterface::AddRef, handle));
    EXPECT_TRUE(Called(KUBFilterInterface::Release, handle));
    // An adopted handle takes over an existing reference; the temporary then gives it up through
    // the progress table.
    CKUBProgress{handle, kAdopted};
    EXPECT_TRUE(Called(KUBProgressInterface::Release, handle));
    EXPECT_EQ(MessageOf([] { CKUBProgress{nullptr, kCounted}; }), "couldn't construct CKUBProgress");

    const CacheID id = reinterpret_cast<CacheID>(handle);
    // Only the first entry may make calls. The copy is told to hold nothing and the last has a
    // null id, so the record must be empty after the two checks.
    const PinnedCacheEntry entry(id, 5), plainCopy(entry, PinnedCacheEntry::Hold::kNothing), none(nullptr, 5);
    EXPECT_TRUE(Called(KUBCacheInterface::AddRef, id));
    EXPECT_TRUE(Called(KUBCacheInterface::MarkNoPurge, id, kAny, 1));
    EXPECT_TRUE(TakeCalls().empty());
    EXPECT_EQ(MessageOf([] { CacheIDRef(); }), "couldn't create cacheID");
}

constexpr std::string_view kDigits = "0123456789";

SharedDataBlock NewDigits() {
    // The 9 is the context handed back on release, which makes the mark "~9".
    return MakeSharedDataBlock(kDigits.data(), kDigits.size(), 9,
                               [](Word context, BlockAddress) { See('~', context); });
}

// Positions must be below 10, because the remaining size is an unsigned subtraction. Position 5
// fails on purpose.
struct SizedDigits : KUBSizedDataStoreImpl {
    SharedDataBlock GetBlock(U64 position) override {
        if (position == 5) throw std::runtime_error("bad sector");
        return {0, nullptr, &kDigits[position], kDigits.size() - position};
    }
    U64 GetSize() override { return kDigits.size(); }
};

std::string_view Read(const CKUBDataStore& store, U64 position) {
    const SharedDataBlock block = store.GetBlock(position);
    EXPECT_EQ(block.owner == SharedDataBlock::kNoOwner, block.size == 0);
    // The view stays usable after the release because the bytes belong to kDigits, which has
    // static storage.
    block.Release();
    return {static_cast<const char*>(block.data), block.size};
}

TEST_F(DataStores, GiveSlicesOfABlockThatIsReleasedOnce) {
    {
        const SharedDataBlock digits = NewDigits();
        const CKUBDataStore whole(std::make_unique<KUBDataBlockStore>(digits));
        // Gives up the local reference at once, so from here the block lives only through the
        // store.
        digits.Release();
        for (U64 start = 0; start < 12; ++start)
            for (U64 end = 0; end < 12; ++end) {
                const CKUBDataStore range(std::make_unique<KUBSubRangeDataStore>(whole, start, end));
                for (U64 position = 0; position < 12; ++position) {
                    const std::string_view upToEnd = kDigits.substr(0, end);
                    // The minimum is needed because substr throws beyond the end. With start 3,
                    // end 7 and position 2, upToEnd is "0123456" and the rest from 5 is "56".
                    ASSERT_EQ(Read(range, position), upToEnd.substr(std::min(start + position, upToEnd.size())));
                }
                // Adding a start of 3 to this position would wrap round to 2, which looks valid;
                // the range must give nothing instead.
                ASSERT_EQ(Read(range, ~U64(0)), "");
            }
        EXPECT_EQ(gSeen, "");
    }
    EXPECT_EQ(gSeen, "~9");
}

TEST_F(DataStores, ASizedRangeEndsWithItsStoreAndPassesItsErrorsOn) {
    const CKUBSizedDataStore whole(std::make_unique<SizedDigits>());
    const auto range = [&](U64 start, U64 end) {
        return CKUBSizedDataStore(std::make_unique<KUBSizedSubRangeDataStore>(whole, start, end));
    };
    // The end is cut to the store's size, 10 - 4 = 6. The reversed range and the one starting
    // beyond the store must give 0 and not a wrapped difference.
    EXPECT_EQ(range(4, 20).GetSize(), 6u);
    EXPECT_EQ(range(4, 2).GetSize(), 0u);
    EXPECT_EQ(range(15, 20).GetSize(), 0u);
    const CKUBDataStore middle(range(4, 8).HandOver());
    EXPECT_EQ(Read(middle, 2), "67");
    // Position 1 of a range starting at 4 is position 5 of the store, the one that throws.
    EXPECT_EQ(MessageOf([&] { middle.GetBlock(1); }), "bad sector");
}

} // namespace
} // namespace ClientObjectsTest
} // namespace recording
