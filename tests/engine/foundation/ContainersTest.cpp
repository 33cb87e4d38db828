/*
 * Applies the same random edits to a container and to a standard one, and compares the two as it
 * goes. A shared fixture supplies the pointers to store and the random numbers, whose fixed seed
 * makes a failure come back at the same edit. The later tests use fixed cases: keys of equal hash,
 * search modes against a linear scan, and which containers delete what they hold, told by a static
 * counter or by the address sanitizer.
 */
#include "foundation/GxCompactArray.h"
#include "foundation/GxDeque.h"
#include "foundation/GxIndex.h"
#include "foundation/GxList.h"
#include "foundation/GxSparseArray.h"
#include "services/GxValue.h"
#include "support/Python.h"

#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <list>
#include <map>
#include <random>

namespace ContainersTest {
namespace {

constexpr int kEdits = 4000;

/// Elements to point at; their values don't matter.
class RandomEdits : public testing::Test {
protected:
    // The limit is a divisor, so callers must rule out zero.
    uint32_t Below(size_t limit) { return mRandom() % limit; }
    int* AnyElement() { return &mElements[Below(std::size(mElements))]; }

private:
    std::mt19937 mRandom{1};
    // With far fewer elements than edits the same pointers recur, so the containers must cope with
    // duplicates.
    int mElements[500] = {};
};

template <class A, class B>
bool AreEqual(const A& ours, const B& model) {
    return ours.nGetCount() == model.size() && std::equal(ours.begin(), ours.end(), model.begin(), model.end());
}

TEST_F(RandomEdits, AListEqualsTheStandardOneInBothDirections) {
    CGxList<int> list;
    std::list<int*> model;
    EXPECT_EQ(list.poPopHead(), nullptr);
    EXPECT_EQ(list.poPopTail(), nullptr);

    for (int edit = 0; edit < kEdits; ++edit) {
        int* element = AnyElement();
        // An empty model gives a null target without calling Below(0). No node is found then, as
        // the list never holds null.
        int* target = model.empty() ? nullptr : *std::next(model.begin(), Below(model.size()));
        auto* node = list.pFindNode(target);
        // A duplicate makes the chosen position ambiguous, so both sides look the target up by
        // value and take its first occurrence.
        const auto at = std::find(model.begin(), model.end(), target);
        // Without a node only the two cases that need none can come up.
        switch (Below(node ? 8 : 2)) {
        case 0:
            list.AddHead(element), model.push_front(element);
            break;
        case 1:
            list.AddTail(element), model.push_back(element);
            break;
        case 2:
            list.InsertBefore(node, element), model.insert(at, element);
            break;
        case 3:
            list.InsertAfter(node, element), model.insert(std::next(at), element);
            break;
        case 4:
            list.MoveToHead(node), model.splice(model.begin(), model, at);
            break;
        case 5:
            EXPECT_EQ(list.poRemove(node), target);
            model.erase(at);
            break;
        case 6:
            EXPECT_EQ(list.poPopHead(), model.front());
            model.pop_front();
            break;
        case 7:
            EXPECT_EQ(list.poPopTail(), model.back());
            model.pop_back();
            break;
        }
        if (edit % 500 == 499) list.RemoveAll(), model.clear();

        ASSERT_TRUE(AreEqual(list, model)) << "edit " << edit;
        std::list<int*> backwards;
        // Walking from the tail and pushing to the front restores the forward order, which checks
        // the backward links on their own.
        for (auto* each = list.pGetTail(); each; each = each->pPrevious) backwards.push_front(each->poElement);
        ASSERT_EQ(backwards, model) << "edit " << edit;
    }
}

TEST_F(RandomEdits, ACompactArrayEqualsAVector) {
    CGxCompactArray<int> array;
    std::vector<int*> model;
    for (int edit = 0; edit < kEdits; ++edit) {
        int* element = AnyElement();
        // With 3 elements this gives 0 to 4, so positions just past the end and one beyond it are
        // tried too.
        const uint32_t position = Below(model.size() + 2);
        const bool inside = position < model.size();
        ASSERT_EQ(array.poGetAt(position), inside ? model[position] : nullptr);
        switch (Below(4)) {
        case 0:
            EXPECT_EQ(array.Add(element), model.size());
            model.push_back(element);
            break;
        case 1:
            array.InsertAt(position, element);
            // A position past the end appends: with 3 elements, InsertAt(4) puts the element at
            // index 3 and leaves no gap.
            model.insert(inside ? model.begin() + position : model.end(), element);
            break;
        case 2:
            EXPECT_EQ(array.poRemoveAt(position), inside ? model[position] : nullptr);
            if (inside) model.erase(model.begin() + position);
            break;
        case 3:
            if (inside) array.SetAt(position, model[position] = element);
        }
        // Reverse iterators sort the model in descending order, like std::greater. Pointers are
        // compared, and equal ones look alike, so stability doesn't matter.
        if (edit % 100 == 0) array.Sort(std::greater<>()), std::sort(model.rbegin(), model.rend());
        ASSERT_TRUE(AreEqual(array, model)) << "edit " << edit;
    }
}

TEST_F(RandomEdits, ADequeEqualsAMapAtBothEndsOfTheIndexes) {
    constexpr uint32_t kSpan = 200;
    CGxDeque<int> deque;
    // The last range runs from 4294967096 to 4294967295 and so ends exactly at UINT32_MAX.
    for (const uint32_t base : {0u, 70'000u, UINT32_MAX - kSpan + 1}) {
        std::map<uint32_t, int*> model;
        deque.RemoveAll();
        for (int edit = 0; edit < 100; ++edit) {
            const uint32_t index = base + Below(kSpan);
            deque.SetAt(index, model[index] = AnyElement());
            ASSERT_EQ(deque.nGetLowestIndex(), model.begin()->first);
            ASSERT_EQ(deque.nGetHighestIndex(), model.rbegin()->first);
            // The count includes gaps: elements at 3 and 7 alone give 5.
            ASSERT_EQ(deque.nGetCount(), model.rbegin()->first - model.begin()->first + 1);
        }
        // Two indexes on either side of the range must give null, and these wrap around: for base
        // 0 the loop starts at 4294967294, for the last base it ends after index 1. A less-than in
        // place of the inequality would end both loops at once.
        for (uint32_t index = base - 2; index != base + kSpan + 2; ++index)
            EXPECT_EQ(deque.poGetAt(index), model.count(index) ? model[index] : nullptr) << index;
    }

    int first, second;
    deque.RemoveAll();
    deque.Append(&first);
    // Storing null still extends the range, so the next Append lands at 6 and not at 1.
    deque.SetAt(5, nullptr);
    deque.Append(&second);
    EXPECT_EQ(deque.poGetAt(0), &first);
    EXPECT_EQ(deque.poGetAt(6), &second);
}

TEST_F(RandomEdits, ASparseArrayEqualsAMapWithoutZeros) {
    CGxSparseArray<void> array;
    std::map<int64_t, uint64_t> model;
    for (int edit = 0; edit < kEdits; ++edit) {
        // The keys are -50 to 49 times 2^40. Cut to 32 bits they would all be the same key.
        const int64_t key = (int64_t(Below(100)) - 50) * (int64_t(1) << 40);
        ASSERT_EQ(array.nGet(key), model[key]);
        // The value is 0, 2^40 or 2^41. Setting 0 removes the entry, so the model drops its own,
        // including one that the lookup above has just added.
        EXPECT_TRUE(array.bSet(key, model[key] = uint64_t(Below(3)) << 40));
        if (model[key] == 0) model.erase(key);

        const auto same = [](const auto& a, const auto& b) { return a.nKey == b.first && a.nValue == b.second; };
        ASSERT_TRUE(std::equal(array.begin(), array.end(), model.begin(), model.end(), same)) << "edit " << edit;
    }
}

TEST_F(RandomEdits, AnIndexEqualsAMapAndEnumeratesByTheInvertedCrcOfZlib) {
    CGxIndex<int, 0> index;
    std::map<std::string, int*> model;
    for (int edit = 0; edit < kEdits; ++edit) {
        const std::string number = std::to_string(Below(300));
        // The case of the prefix varies while the model knows only the number, so both spellings
        // must reach the same entry.
        const std::string key = (Below(2) ? "Gamma." : "gAMMA.") + number;
        ASSERT_EQ(index.poFind(key), model[number]);
        EXPECT_TRUE(index.bSet(key, model[number] = Below(3) ? AnyElement() : nullptr));
    }

    std::vector<std::string> present, enumerated;
    for (const auto& [number, element] : model)
        if (element) present.push_back("GAMMA." + number);
    for (uint32_t i = 0; i < index.nGetCount(); ++i) {
        const std::string number(index.sGetKey(i).View().substr(6));
        EXPECT_EQ(index.poGetAt(i), model[number]);
        enumerated.push_back(std::to_string(index.nGetHash(i)) + " GAMMA." + number);
    }
    // The crc32 of zlib ends with an inversion, which the XOR undoes. The keys sent to Python are
    // in upper case, so the index must hash that form whatever spelling it keeps, and must order
    // its entries by ascending unsigned hash.
    EXPECT_EQ(enumerated, test_support::PythonLines(R"(
import sys, zlib
for hash, key in sorted((zlib.crc32(key.encode()) ^ 0xFFFFFFFF, key) for key in sys.stdin.read().split()):
    print(hash, key)
)",
                                                    present));
}

TEST(Index, KeepsKeysOfEqualHashInTheOrderInWhichTheyCame) {
    using Index = CGxIndex<void, 1>;
    // These words are a well-known CRC-32 collision. Without it the rest would not test a run of
    // equal hashes.
    ASSERT_EQ(Index::nHashKey("plumless"), Index::nHashKey("buckeroo"));
    Index index;
    index.bSet("plumless", 1);
    EXPECT_EQ(index.poFind("buckeroo"), 0u);
    index.bSet("buckeroo", 2);
    index.bSet("buckeroo", uint64_t(3) << 40);
    EXPECT_EQ(index.poFind("plumless"), 1u);
    EXPECT_EQ(index.poFind("buckeroo"), uint64_t(3) << 40);
    EXPECT_EQ(index.sGetKey(1), "buckeroo");

    // A key that is removed and set again goes behind the other key of its hash.
    EXPECT_EQ(index.poRemoveAt(0), 1u);
    index.bSet("plumless", 4);
    EXPECT_EQ(index.sGetKey(1), "plumless");
}

TEST(Index, TellsCaseApartOnlyWhenExactAndKeepsTheFirstSpelling) {
    int p, q;
    CGxIndex<int, 0> loose;
    CGxIndex<int, 1> exact;
    loose.bSet("Gamma", &p), loose.bSet("gamma", &q);
    exact.bSet("Gamma", &p), exact.bSet("gamma", &q);
    EXPECT_EQ(loose.nGetCount(), 1u);
    EXPECT_EQ(loose.sGetKey(0), "Gamma");
    EXPECT_EQ(exact.poFind("Gamma"), &p);
    EXPECT_EQ(exact.poFind("GAMMA"), nullptr);
}

TEST(SortedSearch, AnswersEveryModeAsALinearScanDoes) {
    const int64_t keys[] = {10, 20, 20, 30, 40, 40, 40, 50};
    std::vector<CGxSparseArray<void>::SEntry> entries;
    std::vector<CGxIndex<int, 0>::SEntry> hashes;
    for (const int64_t key : keys) entries.push_back({key, 1}), hashes.push_back({nullptr, nullptr, uint32_t(key)});

    for (int count = 0; count <= int(std::size(keys)); ++count)
        for (int key = 5; key <= 55; key += 5) {
            int equal = -1, greater = -1, smaller = -1;
            for (int i = 0; i < count; ++i) {
                if (keys[i] < key) smaller = i;
                if (keys[i] == key) equal = i;
                if (keys[i] > key && greater < 0) greater = i;
            }
            // By number, the modes ask for equal, greater, equal or greater, smaller, and equal or
            // smaller, with -1 for none. Among all eight entries, 25 gives -1, 3, 3, 2, 2 and 40
            // gives 6, 7, 6, 3, 6.
            const int expected[] = {equal, greater, equal < 0 ? greater : equal, smaller, equal < 0 ? smaller : equal};
            for (int mode = 0; mode < 5; ++mode) {
                SCOPED_TRACE(testing::Message() << count << " entries, key " << key << ", mode " << mode);
                const int found = CGxSparseArray<void>::nSearchKey(key, entries.data(), count, EGxSearchMode(mode));
                // A search may stop anywhere in a run of equal keys: for 40, indexes 4 and 5 are
                // as good as 6.
                const bool anyOfTheRun = found >= 0 && found < count && expected[mode] == equal && keys[found] == key;
                EXPECT_TRUE(found == expected[mode] || anyOfTheRun) << found;
                EXPECT_EQ((CGxIndex<int, 0>::nSearchHash(key, hashes.data(), count, EGxSearchMode(mode))), found);
            }
        }
}

struct Counted {
    ~Counted() { ++deleted; }
    static inline int deleted = 0;
};

/// How many times `use` deletes the element that it is given.
int CountDeletions(void (*use)(Counted*)) {
    auto* element = new Counted;
    Counted::deleted = 0;
    use(element);
    const int deleted = Counted::deleted;
    // Frees an element that the container left alone. The count was copied before, since this
    // delete raises it too.
    if (deleted == 0) delete element;
    return deleted;
}

// Each container is a local of its function, so its destructor has run before the count is read.
// The rows that clear an owning container thus also show that its destructor doesn't delete a
// second time.
TEST(Containers, DeleteTheirElementsOnlyWhereTheyOwnThem) {
    // clang-format off
    const struct { const char* what; int deletions; void (*use)(Counted*); } cases[] = {
        {"list, destroyed",       0, [](Counted* e) { CGxList<Counted> c; c.AddTail(e); }},
        {"list, RemoveAll",       0, [](Counted* e) { CGxList<Counted> c; c.AddTail(e); c.RemoveAll(); }},
        {"list, DeleteAll",       1, [](Counted* e) { CGxList<Counted> c; c.AddTail(e); c.DeleteAll(); }},
        {"owning list, moved",    1, [](Counted* e) { CGxDeletingList<Counted> c; c.AddTail(e); auto d = std::move(c); }},
        {"owning list, cleared",  1, [](Counted* e) { CGxDeletingList<Counted> c; c.AddTail(e); c.RemoveAll(); }},
        {"array, destroyed",      0, [](Counted* e) { CGxCompactArray<Counted> c; c.Add(e); }},
        {"array, DeleteAll",      1, [](Counted* e) { CGxCompactArray<Counted> c; c.Add(e); c.DeleteAll(); }},
        {"owning array",          1, [](Counted* e) { CGxDeletingCompactArray<Counted> c; c.Add(e); }},
        {"deque, destroyed",      0, [](Counted* e) { CGxDeque<Counted> c; c.Append(e); }},
        {"deque, DeleteAll",      1, [](Counted* e) { CGxDeque<Counted> c; c.Append(e); c.DeleteAll(); }},
        {"index, DeleteAll",      0, [](Counted* e) { CGxIndex<Counted, 0> c; c.bSet("a", e); c.DeleteAll(); }},
        {"owning index",          1, [](Counted* e) { CGxDeletingIndex<Counted, 0> c; c.bSet("a", e); }},
        {"owning index, emptied", 1, [](Counted* e) { CGxDeletingIndex<Counted, 0> c; c.bSet("a", e); c.DeleteAll(); }},
        {"owning index, unset",   0, [](Counted* e) { CGxDeletingIndex<Counted, 0> c; c.bSet("a", e); c.bSet("a", {}); }},
    };
    // clang-format on
    for (const auto& each : cases) EXPECT_EQ(CountDeletions(each.use), each.deletions) << each.what;
}

#ifdef __SANITIZE_ADDRESS__
// The sanitizer poisons freed memory, so the address alone tells that the object is gone, without
// reading it. Strings and values are deleted here by containers that leave Counted elements alone.
TEST(Containers, ClearingDeletesTheStringsOfAListAndTheValuesOfAnIndex) {
    CGxList<CGxString> list;
    const CGxString* text = list.AddTail(new CGxString)->poElement;
    list.RemoveAll();
    EXPECT_TRUE(__asan_address_is_poisoned(text));

    CGxIndex<CGxValue, 0> index;
    auto* value = new CGxValue;
    index.bSet("a", value);
    index.DeleteAll();
    EXPECT_TRUE(__asan_address_is_poisoned(value));
}
#endif

} // namespace
} // namespace ContainersTest
