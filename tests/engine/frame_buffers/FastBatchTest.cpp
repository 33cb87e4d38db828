/*
 * Tests chains of steps that run over the rows of a picture, and the recording of such chains for
 * later. A recipe describes one step; a batch leads rows from the source through temporaries to
 * the destination, if asked on several threads. A deferred buffer notes recipes and changes its
 * format while its pixels wait, until poReplay or bRunRecipes carries the recipes out. Expected
 * pictures come from slow work on single pixels or from the same operations done directly.
 */
#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"

#include "services/GxProfilingManager.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <cfloat>
#include <cstring>
#include <unistd.h>

namespace FastBatchTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using Batch = Fast::CBatch;
using Recipe = Fast::COpRecipe;

// Steps of the kinds that a batch must tell apart. Each touches all of its groups, so that a row too short shows.

/// Of six bytes it keeps the sums of four pairs that overlap.
void SixToFour(void* out, const void* in, size_t units, const void*) {
    const auto* from = static_cast<const uint8_t*>(in);
    // Units have 16 bytes, so six of them hold 96 / 6 = 16 groups and yield 64 bytes. The first
    // group gives the sums of bytes 0 and 2, 1 and 3, 2 and 4, 3 and 5, each modulo 256.
    for (size_t i = 0; i < units * 16 / 6 * 4; ++i)
        static_cast<uint8_t*>(out)[i] = from[i / 4 * 6 + i % 4] + from[i / 4 * 6 + i % 4 + 2];
}

/// Float pixel x becomes pixel x / 2.
Recipe MakeStretch() {
    Recipe recipe(
        [](void* out, const void* in, size_t units, const void*) {
            // `units` counts the pixels written, so about half as many are read.
            for (size_t x = 0; x < units; ++x)
                std::memcpy(static_cast<char*>(out) + 16 * x, static_cast<const char*>(in) + 16 * (x / 2), 16);
        },
        8, 8);
    recipe.nCountMode = Recipe::kResampling;
    return recipe;
}

/// The range of the first float of each row.
Recipe MakeStatistics() {
    Recipe recipe(
        [](void* out, const void* in, size_t, const void*) {
            // The row at `out` is narrowed or widened from call to call instead of being written
            // afresh, so it has to start with FLT_MAX and -FLT_MAX. Float 40 is the first sample
            // of pixel 10.
            float* extremes = static_cast<float*>(out);
            extremes[0] = std::min(extremes[0], *static_cast<const float*>(in));
            extremes[40] = std::max(extremes[40], *static_cast<const float*>(in));
        },
        8, 8);
    recipe.nCountMode = Recipe::kStatistics;
    return recipe;
}

/// Exchanges the first and the third plane.
Recipe MakePlaneSwap() {
    Recipe recipe([](void* out, const void*, size_t units, const void*) {
        // For a planar recipe `out` is an array of pointers to planes. The input is ignored, so
        // the step makes sense only where it reads and writes the same temporary.
        uint8_t* const* planes = static_cast<uint8_t* const*>(out);
        std::swap_ranges(planes[0], planes[0] + units * 16, planes[2]);
    });
    recipe.bPlanar = true;
    return recipe;
}

Fast::RecipePtr Conversion(uint32_t from, uint32_t to) { return Fast::ptMakeDepthConvertRecipe(from, to); }

TEST(FastRecipes, CountsSlotsAndFlags) {
    Recipe recipe(nullptr, 4, 3);
    // Counts round down: 10 * 3 / 4 = 7.5 gives 7, and 7 * 4 / 3 = 9.3 gives 9.
    EXPECT_EQ(recipe.nOutputCount(10), 7u);
    EXPECT_EQ(recipe.nInputCount(7), 9u);
    const Bytes bytes = RandomBytes(32);
    // A constant of 32 bytes fills two slots of 16. From index 31 its first half goes to slot 15
    // and the second wraps round to slot 0.
    recipe.SetConst32(31, bytes.data());
    EXPECT_EQ(std::memcmp(&recipe.pParams[15 * 16], &bytes[0], 16) | std::memcmp(recipe.pParams, &bytes[16], 16), 0);

    const auto flags = [](const Fast::RecipePtr& r) {
        return std::array{r->bTail, r->bReadsExternal, r->bWritesCaller};
    };
    EXPECT_EQ(flags(Fast::ptMakeCopyOrFillRecipe(true, true, 0)), (std::array{false, false, false}));
    EXPECT_EQ(flags(Fast::ptMakeCopyOrFillRecipe(true, true, 5)), (std::array{true, true, false}));
    EXPECT_EQ(flags(Fast::ptMakeCopyOrFillRecipe(false, false, 0)), (std::array{true, false, true}));
}

TEST(FastBatch, WritesExactlyTheRowsOfTheCallersMemory) {
    constexpr uint32_t kHeight = 5, kFirst = 1, kEnd = 4;
    for (const uint32_t width : {1, 16, 17, 129})
        for (const bool bottomUp : {false, true})
            for (const size_t slack : {0, 5})
                for (const uint32_t precision : {k8Bit, k16Bit}) {
                    SCOPED_TRACE(testing::Message() << width << " " << bottomUp << " " << slack << " " << precision);
                    const Fast::Ptr source = MakeBuffer(width, kHeight, k8Bit);
                    const size_t rowBytes = width * (precision == k8Bit ? 4 : 8), stride = rowBytes + slack;
                    const GuardedBytes memory(stride * ((bottomUp ? kHeight : kEnd - kFirst) - 1) + rowBytes);
                    // Starting from the untouched content makes the comparison cover the slack and
                    // the lines that must not be written.
                    Bytes expected = memory.Content();
                    for (uint32_t k = 0; k < kEnd - kFirst; ++k)
                        for (size_t i = 0; i < 4 * width; ++i)
                            WriteComponent(&expected[stride * (bottomUp ? kHeight - 1 - k : k)], i, precision,
                                           ConvertSample(source->pGetRow(0, kFirst + k)[i], k8Bit, precision));

                    Batch batch(memory.data(), *source, stride);
                    batch.bAddStep(Batch::kTemporaryA, Batch::kSource, Conversion(k8Bit, precision));
                    // A step without a recipe has to pass its input on unchanged, even when it
                    // reads and writes the same temporary.
                    batch.bAddStep(Batch::kTemporaryA, Batch::kTemporaryA, nullptr);
                    batch.bAddStep(Batch::kTemporaryB, Batch::kTemporaryA, nullptr);
                    batch.bAddStep(Batch::kDestination, Batch::kTemporaryB, nullptr);
                    ASSERT_TRUE(batch.bComplete() && batch.bProcess(bottomUp, 1, kFirst, kEnd));
                    EXPECT_EQ(memory.Content(), expected);
                }
}

TEST(FastBatch, GroupsThatPassTheEndOfARowSeeZeros) {
    const Recipe pack(SixToFour, 6, 4);
    for (const uint32_t width : {1, 16, 17}) {
        const Fast::Ptr source = MakeBuffer(width, 1, k8Bit);
        Bytes padded(source->pGetRow(0, 0), source->pGetRow(0, 0) + 4 * width), expected(64);
        // Zeros stand for what lies past the row. With a width of 17, 68 bytes make 12 groups, the
        // last with two real bytes, and 48 bytes come out.
        padded.resize(96);
        SixToFour(expected.data(), padded.data(), 6, nullptr);
        expected.resize((4 * width + 5) / 6 * 4);

        const GuardedBytes memory(expected.size());
        Batch batch(memory.data(), *source, 1000);
        // The packed rows no longer have the length that the picture's width implies, so the batch
        // must be told. The stride of 1000 goes beyond the block but does not matter for a single
        // row.
        batch.SetCallerRowBytes(expected.size());
        ASSERT_TRUE(batch.bAddStep(Batch::kDestination, Batch::kSource, &pack) && batch.bProcess());
        EXPECT_EQ(memory.Content(), expected);
    }
}

TEST(FastBatch, PlanesGoOneByOneOrTogether) {
    const Fast::SFormat format = {17, 3, true, k8Bit, GxColorModel::kRGBA, 1};
    const Fast::Ptr first = MakeBuffer(format, 1), second = MakeBuffer(format, 2), target = MakeBuffer(format, 3);
    const Picture before = ReadPicture(*target), other = ReadPicture(*second);

    // The mask lets only planes 1 and 2 be written, so 0 and 3 keep their old samples. Processing
    // bottom up makes row y come from row 2 - y.
    Batch masked(*target, *first, second.get(), 0b0110);
    masked.bAddStep(Batch::kDestination, Batch::kSecondSource, nullptr);
    ASSERT_TRUE(masked.bComplete() && masked.bProcess(true));
    EXPECT_TRUE(Shows(*target, Picture::Of(17, 3, [&](uint32_t x, uint32_t y) {
        return Picture::Pixel{before.At(x, y)[0], other.At(x, 2 - y)[1], other.At(x, 2 - y)[2], before.At(x, y)[3]};
    })));

    const Recipe swap = MakePlaneSwap();
    // Source and target are one picture here, which is why `other` was read earlier. The swap
    // needs planes 0 and 2 at the same stage, so the planes cannot each run through the whole
    // chain in turn.
    Batch together(*second, *second);
    together.bAddStep(Batch::kTemporaryA, Batch::kSource, Conversion(k8Bit, k16Bit));
    together.bAddStep(Batch::kTemporaryA, Batch::kTemporaryA, Conversion(k16Bit, kFloat)); // it grows in place
    together.bAddStep(Batch::kTemporaryA, Batch::kTemporaryA, Conversion(kFloat, k16Bit));
    together.bAddStep(Batch::kTemporaryA, Batch::kTemporaryA, &swap);
    together.bAddStep(Batch::kDestination, Batch::kTemporaryA, Conversion(k16Bit, k8Bit));
    ASSERT_TRUE(together.bProcess());
    EXPECT_TRUE(Shows(*second, other.Mapped([](Picture::Pixel p) { return Picture::Pixel{p[2], p[1], p[0], p[3]}; })));
}

// The refusals share one target, which is compared once after the last of them. The limit on the
// length of a chain shows between 17 recipes, refused here, and 16, accepted at the end.
TEST(FastBatch, WhatCannotRunWritesNothing) {
    const Fast::Ptr source = MakeBuffer(17, 5, kFloat), target = MakeBuffer(17, 5, kFloat, 1, 2);
    const Picture before = ReadPicture(*target);
    const Recipe copy = *Fast::ptMakeCopyOrFillRecipe(true, true, 0);
    const auto run = [&](const Fast::RecipeList& recipes) { return source->bRunRecipes(*target, recipes, 1); };

    // An empty chain succeeds and writes nothing either.
    EXPECT_TRUE(run({}));
    EXPECT_FALSE(run(Fast::RecipeList(17, copy)));
    EXPECT_FALSE(run({copy, MakeStatistics()}));
    EXPECT_FALSE(run({MakePlaneSwap()}));
    EXPECT_FALSE(run({MakeStretch(), MakeStretch()}));
    EXPECT_FALSE(source->bRunRecipes(*target, {copy, MakeStatistics()}, 1, source.get()));
    EXPECT_FALSE(MakeBuffer(17, 4, kFloat)->bRunRecipes(*target, {copy}, 1));
    EXPECT_FALSE(Fast(source->GetFormat()).bRunRecipes(*target, {copy}, 1));
    {
        // Two steps need a temporary between them, and memory is short while this object lives.
        // The braces end the shortage before the next cases.
        const ScarceMemory memory;
        EXPECT_FALSE(run({copy, copy}));
    }
    // Each of these inputs has neither been supplied to the batch nor filled by an earlier step.
    for (const Batch::EKind input : {Batch::kSecondSource, Batch::kResult, Batch::kTemporaryB}) {
        Batch batch(*target, *source);
        batch.bAddStep(Batch::kDestination, input, &copy);
        EXPECT_FALSE(batch.bProcess()) << "nothing to read";
    }
    Batch batch(*target, *source);
    batch.bAddStep(Batch::kDestination, Batch::kSource, &copy);
    // Refuses a range without rows, and below it one that goes past the five rows of the picture.
    EXPECT_FALSE(batch.bProcess(false, 1, 2, 2));
    EXPECT_FALSE(batch.bProcess(false, 1, 0, 6));
    EXPECT_TRUE(Shows(*target, before));

    EXPECT_TRUE(run(Fast::RecipeList(16, copy)));
    EXPECT_TRUE(Shows(*target, ReadPicture(*source)));
}

// The batch has no steps, yet running it must succeed and give the thread a name that begins with
// its system thread id.
TEST(FastBatch, AProfiledSliceNamesItsThread) {
    const Fast::Ptr buffer = MakeBuffer(1, 1, k8Bit);
    Batch batch(*buffer, *buffer);
    batch.SetProfiled(true);
    ASSERT_TRUE(batch.bProcess());
    EXPECT_TRUE(std::string(CGxProfilingManager::psGetCurrentThreadName()).starts_with(std::to_string(gettid())));
}

TEST(FastRecording, ChangesTheFormatAndLeavesThePixels) {
    const Fast::Ptr buffer = MakeBuffer(100, 3, k8Bit);
    const Picture picture = ReadPicture(*buffer);
    buffer->SetDeferred(true);
    ASSERT_TRUE(buffer->bConvertPrecision(kFloat));
    // A hundred float pixels take 1600 bytes, and 1664 is the next multiple of 128.
    EXPECT_EQ(buffer->GetFormat().nGetLineStride(), 1664u);
    EXPECT_FALSE(buffer->bSetPlanar(true));
    EXPECT_FALSE(buffer->bReinterpretFormat(100, false, kFloat, 1, 6));
    EXPECT_FALSE(Batch(*buffer, *buffer).bIsValid());

    // Either kind of clone takes over the recording, then adds to a list of its own: it has two
    // recipes while the buffer still has one.
    for (const uint32_t mode : {Fast::kCloneCopy, Fast::kCloneShare}) {
        const Fast::Ptr clone = buffer->poClone(mode);
        ASSERT_TRUE(clone->bSetChannelOrder(10));
        EXPECT_EQ(clone->GetRecordedRecipes().size(), 2u);
        EXPECT_TRUE(Shows(*clone->poReplay(), picture.Converted(k8Bit, kFloat)));
    }
    EXPECT_EQ(buffer->GetRecordedRecipes().size(), 1u);

    buffer->SetDeferred(false, &buffer->GetRecordedRecipes());
    EXPECT_FALSE(buffer->bSetChannelOrder(10));
    // Leaving the recording brings back the format that the pixels really have, since none of them
    // was converted.
    buffer->SetDeferred(false);
    EXPECT_TRUE(Shows(*buffer, picture));
    // With nothing recorded, a replay hands out the same pixel memory instead of a copy.
    EXPECT_EQ(buffer->poReplay()->pGetRow(0, 0), buffer->pGetRow(0, 0));
}

// Ending the recording discards the change of precision but keeps a turn made by flags, so the
// buffer must look like `turned`, which was mirrored without recording.
TEST(FastRecording, ATurnByTheFlagsOutlastsIt) {
    const Fast::Ptr buffer = MakeBuffer(17, 3, k8Bit), turned = buffer->poClone(Fast::kCloneShare);
    ASSERT_TRUE(turned->bMirror(Fast::kMirrorFlag, Fast::kMirrorFlag));
    buffer->SetDeferred(true);
    ASSERT_TRUE(buffer->bConvertPrecision(kFloat) && buffer->bMirror(Fast::kMirrorFlag, Fast::kMirrorFlag));
    buffer->SetDeferred(false);
    EXPECT_TRUE(Shows(*buffer, ReadPicture(*turned)));
}

// Precision lost in the first step does not come back in the wider formats after it, so a replay
// that left out or reordered conversions would give other samples. Later operations are skipped
// once one fails.
bool Develop(Fast& buffer) {
    return buffer.bConvertPrecision(k8Bit) && buffer.bConvertPrecision(kHalf) && buffer.bSetChannelOrder(4) &&
           buffer.bConvertPrecision(kFloat) && buffer.bSetChannelOrder(10) && buffer.bConvertPrecision(k15Bit);
}

TEST(FastRecording, AReplayTakesOneBlockForAllItsRows) {
    const Fast::Ptr source = MakeBuffer(129, 10, k16Bit), recorder = source->poClone(Fast::kCloneShare);
    recorder->SetDeferred(true);
    ASSERT_TRUE(recorder->bConvertPrecision(kFloat) && recorder->bConvertPrecision(k8Bit));
    Fast target(recorder->GetFormat());
    ASSERT_TRUE(target.bAllocate());
    // Created last, when the target and the recipes have their memory. The one block still allowed
    // has to serve all ten rows.
    const ScarceMemory memory(1);
    EXPECT_TRUE(source->bRunRecipes(target, recorder->GetRecordedRecipes(), 1));
}

TEST(FastBatchThreads, AReplayEqualsTheOperationsOneByOne) {
    for (const uint32_t width : kAwkwardWidths) {
        // `direct` gets pixels of its own because Develop changes them, whereas `recorder` only
        // notes the operations and can share.
        const Fast::Ptr source = MakeBuffer(width, 10, k16Bit), direct = source->poClone(Fast::kCloneCopy),
                        recorder = source->poClone(Fast::kCloneShare);
        recorder->SetDeferred(true);
        ASSERT_TRUE(Develop(*direct) && Develop(*recorder));
        const Picture expected = ReadPicture(*direct);

        for (uint32_t threads = 0; threads <= 8; ++threads) {
            const Fast::Ptr target = MakeBuffer(recorder->GetFormat()), itself = source->poClone(Fast::kCloneCopy);
            ASSERT_TRUE(source->bRunRecipes(*target, recorder->GetRecordedRecipes(), threads));
            EXPECT_TRUE(Shows(*target, expected));
            ASSERT_TRUE(itself->bRunRecipes(*itself, recorder->GetRecordedRecipes(), threads));
            // The run leaves 15-bit samples in a picture that still has its 16-bit format.
            // Changing the format alone makes them readable as they are.
            ASSERT_TRUE(itself->bReinterpretFormat(width, false, k15Bit, 1, 10));
            EXPECT_TRUE(Shows(*itself, expected));
        }
    }
}

TEST(FastBatchThreads, AChainMayChangeTheWidthAndEndInStatistics) {
    // Threads, rows and a ceiling of 32 all limit the slices: 8 threads get 5 slices out of 5
    // rows, and 64 threads get 32 out of 40.
    constexpr struct { uint32_t height, threads, slices; } kCases[] = {{10, 1, 1}, {10, 3, 3}, {5, 8, 5}, {40, 64, 32}};
    for (const auto& c : kCases) {
        const Fast::Ptr source = MakeBuffer(17, c.height, k8Bit), target = MakeBuffer(34, c.height, kFloat);
        const Picture narrow = ReadPicture(*source).Converted(k8Bit, kFloat);
        Fast result;
        ASSERT_TRUE(source->bRunRecipes(
            *target,
            {*Conversion(k8Bit, kFloat), MakeStretch(), *Fast::ptMakeCopyOrFillRecipe(true, true, 5), MakeStatistics()},
            c.threads, &result));
        EXPECT_TRUE(
            Shows(*target, Picture::Of(34, c.height, [&](uint32_t x, uint32_t y) { return narrow.At(x / 2, y); })));

        // Each slice has a row of statistics of its own. Pixels 0 to 9 start at the highest float
        // for the minimum, 10 to 19 at the lowest for the maximum.
        Picture ranges = Picture::Of(20, c.slices, [](uint32_t x, uint32_t) {
            const double start = x < 10 ? FLT_MAX : -FLT_MAX;
            return Picture::Pixel{start, start, start, start};
        });
        // Ten rows in three slices are divided at 10 * 1 / 3 = 3 and 10 * 2 / 3 = 6, so the last
        // slice takes four.
        for (uint32_t i = 0; i < c.slices; ++i)
            for (uint32_t y = c.height * i / c.slices; y < c.height * (i + 1) / c.slices; ++y) {
                ranges.At(0, i)[0] = std::min(ranges.At(0, i)[0], narrow.At(0, y)[0]);
                ranges.At(10, i)[0] = std::max(ranges.At(10, i)[0], narrow.At(0, y)[0]);
            }
        EXPECT_TRUE(Shows(result, ranges));
    }
}

// Queues twice as many jobs as the executor has threads, each asking for eight threads itself, so
// a run must be able to finish when no other thread is free to help.
TEST(FastBatchThreads, RunsFromJobsThatOccupyEveryThread) {
    const Fast::Ptr source = MakeBuffer(17, 16, k8Bit);
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    // The vector gets its final size at once, because the jobs hold references to its elements.
    std::vector<Fast::Ptr> targets(2 * executor->GetConcurrency());
    for (Fast::Ptr& target : targets) {
        target = MakeBuffer(17, 16, kHalf);
        executor->AsyncCall([&] { EXPECT_TRUE(source->bRunRecipes(*target, {*Conversion(k8Bit, kHalf)}, 8)); });
    }
    executor->FinishQueuedWork();
    for (const Fast::Ptr& target : targets) EXPECT_TRUE(Shows(*target, ReadPicture(*source).Converted(k8Bit, kHalf)));
}

} // namespace
} // namespace FastBatchTest
