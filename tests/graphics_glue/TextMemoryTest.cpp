// What the way of a text asks of the heap. It lies in this small program because it listens to every allocation.
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "support/OwnProcess.h"
#include "support/PlainFreeType.h"
#include "text/GxFont.h"
#include "text/GxTextRenderer.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace TextMemoryTest {
namespace {
// One counter for each thread, so that allocations of other threads do not disturb a measurement.
thread_local size_t tBytesAllocated = 0;
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// The sanitizers bring their own malloc and call this hook from it, so here nothing is replaced.
extern "C" void __sanitizer_malloc_hook(const volatile void*, size_t size) { tBytesAllocated += size; }
#else
extern "C" {
// glibc's own entry points; calling malloc from the replacements below would recurse without end.
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);

void* malloc(size_t size) noexcept { return tBytesAllocated += size, __libc_malloc(size); }
void* calloc(size_t count, size_t size) noexcept { return tBytesAllocated += count * size, __libc_calloc(count, size); }
// Counts the whole new size, not the growth. Nothing is taken off on free either, so the counter
// only tells how much was asked for.
void* realloc(void* block, size_t size) noexcept { return tBytesAllocated += size, __libc_realloc(block, size); }
}
#endif

namespace {

using namespace test_support;

size_t BytesAllocatedBy(const std::function<void()>& action) {
    const size_t before = tBytesAllocated;
    action();
    return tBytesAllocated - before;
}

// `bytes` must hold as many bytes as DejaVuSans(), whose size is passed on unchecked.
std::unique_ptr<CGxFont> FontOf(void* bytes) {
    return std::unique_ptr<CGxFont>(CGxFontura::oGetInstance().poFromBuffer(bytes, DejaVuSans().size()));
}

TEST(TextMemory, AFontIsNotCopiedAndACachedDrawAllocatesNothing) {
    InProcessOfItsOwn([] {
        // Creates the instance beforehand, so that its own set-up is not charged to the loading.
        CGxFontura::oGetInstance();
        void* const bytes = MallocCopy(DejaVuSans());
        std::unique_ptr<CGxFont> font;
        // Measuring a letter makes the font do some work as well; even so the sum must stay below
        // one copy of the file.
        const auto load = [&] { (font = FontOf(bytes))->ptTextExtent("A", 10); };
        EXPECT_LT(BytesAllocatedBy(load), DejaVuSans().size());

        const auto canvas = CGxSimpleFrameBuffer::poCreate(600, 40, 4, false);
        const auto draw = [&] {
            canvas->DrawText("01:02:03:04, too long for a short string", {0, 0}, font.get(), 24, ~0u);
        };
        // The first draw has to allocate, which also proves that the counter works; the second
        // repeats it exactly.
        EXPECT_GT(BytesAllocatedBy(draw), 0u);
        EXPECT_EQ(BytesAllocatedBy(draw), 0u);
    });
}

TEST(TextMemory, ACanvasOfNarrowPixelsIsNotOverrun) {
    // Claims a pixel size of its own while the rows keep the 4 bytes they were allocated with, so
    // a write that is too wide lands in the row and can be seen.
    struct Canvas : CGxSimpleFrameBuffer {
        uint32_t nGetBytesPerPixel() const override { return claimedBytes; }
        uint32_t claimedBytes = 4;
    };
    InProcessOfItsOwn([] {
        const auto font = FontOf(MallocCopy(DejaVuSans()));
        Canvas canvas;
        ASSERT_TRUE(canvas.bAllocate(16, 16, 4, false));
        canvas.Fill(0);
        const uint8_t* const row = canvas.ppGetRows()[8];
        const int32_t position[] = {0, 0}, clip[] = {0, 0, 16, 16};
        for (const uint32_t pixelBytes : {1, 2, 3}) {
            canvas.claimedBytes = pixelBytes;
            // U+2588 is a solid block, meant to cover row 8. With 1 or 2 bytes the row must stay
            // zero, with 3 it must be drawn.
            font->DrawTextToCanvas(&canvas, "\u2588", position, clip, 40, ~0u, 0, 4, nullptr);
            EXPECT_EQ(*std::max_element(row, row + 16 * 4) != 0, pixelBytes == 3) << pixelBytes;
        }
    });
}

TEST(TextMemory, ParsingNeverCopiesTheRestOfItsInput) {
    // It is a true condition that has to take its other branch out of the text.
    struct Agreeing : CGxTextRenderer {
        bool bEvaluateCondition(CTag&) override { return true; }
    };
    const auto bytesFor = [](int conditions) {
        std::string text;
        while (conditions-- > 0) text += "<IF c>some words<ELSE><u>other</u> words</IF>";
        return BytesAllocatedBy([&] { Agreeing().Parse(text.c_str()); });
    };
    // Copies would make it 64 times as much.
    EXPECT_LT(bytesFor(4000), 12 * bytesFor(500));
}

} // namespace
} // namespace TextMemoryTest
