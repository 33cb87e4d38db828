/*
 * Follows a buffer from a bare format to planes and on to another format, and checks what each
 * step may change. Formats and channel orders are arithmetic and are compared with tables. Planes
 * are counted by reference and can be shared, so the tests compare pointers and counts, or write
 * through one buffer and look at the others. Cloning, reformatting and reinterpreting start from
 * the same two-plane mosaic with a matrix, a pattern and a selected channel, so that a property
 * lost or wrongly kept shows up.
 */
#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"

#include "services/GxSharedBuffer.h"

namespace FastStorageTest {
namespace {

using namespace test_support;
using namespace GxPrecision;
using namespace GxColorModel;
using State = Fast::EState;
using Format = Fast::SFormat;
using PlaneRef = Tinctora::CGxRef<Fast::Plane>;

// Adopt takes over the reference that a new plane starts with, so the count is 1 while only the
// returned handle holds it.
PlaneRef MakePlane(uint64_t capacity, uint64_t offset = 0) {
    PlaneRef plane = PlaneRef::Adopt(new Fast::Plane(capacity));
    plane->SetDataOffset(offset);
    return plane;
}

TEST(FastStorage, FormatsHaveTheirSizesOrAreRefused) {
    // A stride of 0 marks a format that must be refused. 1920 pixels of four 16-bit channels are
    // 15360 bytes; 17 pixels of four bytes are 68, padded to 128. Width 0xFFFFE still passes,
    // 0xFFFFF does not.
    constexpr struct {
        Format format;
        uint32_t stride, planes, firstMask;
    } kCases[] = {{{1920, 2, false, k16Bit, kRGBA, 1}, 15360, 1, 0x407},
                  {{1000, 2, true, kFloat, kRGB, 25}, 4096, 3, 0x1},
                  {{17, 2, false, k8Bit, kYCbCrA420, 24}, 128, 1, 0x5C0},
                  {{1, 2, true, kHalf, kLightnessAlpha, 32}, 64, 2, 0x10},
                  {{0xFFFFE, 1, true, k8Bit, kRaw, 33}, 0x100000, 1, 0x200},
                  {{0xFFFFF, 1, true, k8Bit, kRaw, 33}, 0, 0, 0},
                  {{1, 0, true, k8Bit, kRaw, 33}, 0, 0, 0},
                  {{4, 4, false, k8Bit, kRGB, 25}, 0, 0, 0},
                  {{4, 4, true, k8Bit, kRGB, 1}, 0, 0, 0},
                  {{4, 4, true, 12, kRGB, 25}, 0, 0, 0},
                  {{4, 4, true, k8Bit, 18, 33}, 0, 0, 0},
                  {{0xFFFFE, 4096, true, kFloat, kRGBA, 1}, 0, 0, 0}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        const Fast buffer(c.format);
        EXPECT_EQ(buffer.eGetState(), c.stride ? State::kInitialised : State::kEmpty);
        EXPECT_EQ(buffer.GetFormat().nGetLineStride(), c.stride);
        EXPECT_EQ(buffer.GetFormat().nGetPlaneCount(), c.planes);
        EXPECT_EQ(buffer.GetFormat().nGetChannelMask(0), c.firstMask);
    }

    const Fast::Ptr buffer = MakeBuffer(4, 4, k8Bit);
    // A refused format must not cost the buffer its pixels. An accepted one, even if it is the
    // same as before, drops the planes and the deferred mark.
    EXPECT_FALSE(buffer->bInit(4, 4, false, k8Bit, kRGB, 25));
    EXPECT_TRUE(buffer->bHoldsPixels());
    buffer->SetDeferred(true);
    EXPECT_TRUE(buffer->bInit(buffer->GetFormat()));
    EXPECT_FALSE(buffer->bHasPlanes() || buffer->bIsDeferred());
    EXPECT_EQ(buffer->GetFormat().nWidth, 4u);
}

TEST(FastStorage, OrdersCombine) {
    // The swizzle tells for each target slot which source slot to read, so looking that slot up in
    // `from` must give the channel that `to` has there.
    for (uint32_t from = 1; from <= 24; ++from)
        for (uint32_t to = 1; to <= 24; ++to)
            for (uint32_t slot = 0; slot < 4; ++slot)
                ASSERT_EQ(ChannelInSlot(from, ChannelInSlot(Fast::nGetChannelSwizzle(from, to), slot)),
                          ChannelInSlot(to, slot));
    // Order 1 has four channels and order 25 has three; no swizzle joins them, and 0 says so.
    EXPECT_EQ(Fast::nGetChannelSwizzle(1, 25), 0u);
    EXPECT_EQ(Fast::nGetChannelSwizzle(28, 25), 29u);
    EXPECT_EQ(Fast::nGetChannelSwizzle(0, 0), 0u);

    constexpr uint32_t kAdapted[][3] = {{6, 3, 30},  {30, 4, 6}, {32, 3, 26}, {29, 2, 32}, {10, 3, 25},
                                        {24, 1, 33}, {33, 4, 1}, {0, 4, 0},   {1, 5, 0}};
    for (const auto& c : kAdapted) EXPECT_EQ(Fast::nAdaptChannelOrder(c[0], c[1]), c[2]) << c[0] << " to " << c[1];

    GxChannelOrder::Positions channels;
    EXPECT_EQ(Fast::nGetChannelPositions(28, channels.data()), 3u);
    EXPECT_EQ(channels, (GxChannelOrder::Positions{2, 0, 1, 0xFF}));
}

TEST(FastStorage, OnlyFittingMemoryIsAttached) {
    constexpr Format kFormat = {16, 100, false, k8Bit, kRGBA, 1};
    // The format needs 100 rows of 64 bytes, 6400 in all, counted from the offset: 6464 bytes with
    // offset 64 just fit. Offset 32 is refused although 6468 bytes remain. A plane can be usable
    // and yet too large to attach, as 8531 bytes are.
    constexpr struct {
        uint64_t capacity, offset;
        bool usable, attached;
    } kCases[] = {{6400, 0, true, true},    {6399, 0, false, false}, {8530, 0, true, true},   {8531, 0, true, false},
                  {6500, 32, false, false}, {6464, 64, true, true},  {6463, 64, false, false}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        const PlaneRef plane = MakePlane(c.capacity, c.offset);
        EXPECT_EQ(Fast::bCanUseBuffer(*plane, 16, 100, 64, k8Bit, false), c.usable);
        // 50 rows of 128 bytes are 6400 bytes too, so the stride itself matters and not just the
        // total.
        EXPECT_FALSE(Fast::bCanUseBuffer(*plane, 16, 50, 128, k8Bit, false));
        Fast buffer(kFormat);
        EXPECT_FALSE(buffer.bAttachPlanes(plane.poGet(), plane.poGet()));
        EXPECT_FALSE(buffer.bAttachPlanes(nullptr));
        EXPECT_EQ(buffer.bAttachPlanes(plane.poGet()), c.attached);
        EXPECT_EQ(buffer.pGetRow(0, 0), c.attached ? plane->pGetData() : nullptr);
        // An attached plane is held by the buffer as well as by the handle; a refused one must not
        // gain a reference.
        EXPECT_EQ(plane->nGetRefCount(), c.attached ? 2u : 1u);
        buffer.ReleaseBuffers();
        EXPECT_EQ(plane->nGetRefCount(), 1u);
        EXPECT_EQ(buffer.eGetState(), State::kInitialised);
    }
}

Fast::Ptr MakeDescribedMosaic() {
    Fast::Ptr buffer = MakeBuffer({17, 3, true, k12Bit, kRawAlpha, 31, true, true});
    CGx3x4Matrix matrix;
    matrix.m[1][3] = 0.5;
    buffer->SetMatrix(matrix, true);
    EXPECT_TRUE(buffer->bSetBayerPattern(GxBayerPattern::kRGGB));
    // The mosaic has no red channel, so this selection fails and the next one, alpha, is what
    // clones inherit.
    EXPECT_FALSE(buffer->bSelectChannel(GxChannel::kRed));
    EXPECT_TRUE(buffer->bSelectChannel(GxChannel::kAlpha));
    return buffer;
}

TEST(FastStorage, ClonesShareOrCopy) {
    const Fast::Ptr buffer = MakeDescribedMosaic();
    const Picture picture = ReadPicture(*buffer);
    const Fast::Ptr bare = buffer->poClone(0), copy = buffer->poClone(1), sharer = buffer->poClone(2),
                    parted = buffer->poClone(2);
    for (const Fast* clone : {bare.get(), copy.get(), sharer.get()}) {
        EXPECT_EQ(clone->GetFormat(), buffer->GetFormat());
        EXPECT_EQ(clone->poCopyMatrix(true)->m[1][3], 0.5);
        EXPECT_EQ(clone->nGetBayerPattern(), GxBayerPattern::kRGGB);
        EXPECT_EQ(clone->nGetSelectedPlane(), 1u);
    }
    EXPECT_EQ(bare->pvGetChannelData(GxChannel::kRaw), nullptr);
    // One channel of the mask that the buffer has is enough; red alone finds nothing.
    EXPECT_EQ(sharer->pvGetChannelData(GxChannel::kAlpha | GxChannel::kRed), buffer->pGetRow(1, 0));
    EXPECT_EQ(sharer->pvGetChannelData(GxChannel::kRed), nullptr);

    // The first call parts the clone from the shared planes. The second finds them unshared and
    // must keep the same memory.
    ASSERT_TRUE(parted->bMakePlanesUnique());
    const uint8_t* own = parted->pGetRow(1, 0);
    ASSERT_TRUE(parted->bMakePlanesUnique());
    EXPECT_EQ(parted->pGetRow(1, 0), own);

    // Of three rows only row 1 is odd. Clearing it through the sharer must show in the original,
    // but neither in the copy nor in the parted clone.
    sharer->ClearOddRows(1, 0, Fast::kAllRows);
    Picture cleared = picture;
    for (uint32_t x = 0; x < 17; ++x) cleared.At(x, 1)[1] = 0;
    EXPECT_TRUE(Shows(*buffer, cleared));
    EXPECT_TRUE(Shows(*copy, picture));
    EXPECT_TRUE(Shows(*parted, picture));
    EXPECT_EQ(Fast().poClone(1)->eGetState(), State::kEmpty);
}

TEST(FastStorage, ReformatHandsBackTheOldPictureOrChangesNothing) {
    const Fast::Ptr buffer = MakeDescribedMosaic();
    const Picture picture = ReadPicture(*buffer);
    constexpr Format kColor = {5, 6, true, k8Bit, kRGB, 25};
    EXPECT_FALSE(buffer->poReformat(5, 6, false, k8Bit, kRGB, 25, false, false, true));
    {
        // While this object lives, each operation that needs new planes has to report failure. Its
        // scope ends before the reformat that is meant to succeed.
        const ScarceMemory memory(2);
        EXPECT_FALSE(buffer->poReformat(kColor, true));
        EXPECT_FALSE(buffer->poClone(Fast::kCloneCopy));
        EXPECT_FALSE(buffer->poClone(Fast::kCloneShare)->bMakePlanesUnique());
    }
    EXPECT_TRUE(Shows(*buffer, picture));

    const Fast::Ptr old = buffer->poReformat(kColor, true);
    ASSERT_TRUE(old);
    EXPECT_TRUE(Shows(*old, picture));
    EXPECT_EQ(old->nGetBayerPattern(), GxBayerPattern::kRGGB);
    EXPECT_EQ(buffer->GetFormat(), kColor);
    EXPECT_TRUE(buffer->bHoldsPixels());
    // The matrix stays with both buffers, whereas the pattern and the selection go only with the
    // old picture.
    EXPECT_EQ(buffer->GetMatrix(true), old->GetMatrix(true));
    EXPECT_EQ(buffer->nGetBayerPattern() | buffer->nGetSelectedChannel(), 0u);
    EXPECT_FALSE(buffer->bSetBayerPattern(GxBayerPattern::kRGGB));
}

TEST(FastStorage, BytesAreReinterpretedOnlyWhereTheyLieAlike) {
    // The mosaic stores 17 two-byte samples a row in each of two planes. 32 halves are 64 bytes
    // and are taken, 33 samples would need 66. One-byte samples, a single channel or interleaved
    // storage do not match, even where eight RGBA pixels also make 64 bytes.
    constexpr struct {
        Format format;
        bool taken;
    } kCases[] = {{{32, 3, true, kHalf, kCbCr, 32}, true},      {{33, 3, true, k12Bit, kRawAlpha, 31}, false},
                  {{17, 3, true, k8Bit, kRawAlpha, 31}, false}, {{17, 3, true, k12Bit, kRaw, 33}, false},
                  {{17, 3, true, k12Bit, kHS, 33}, false},      {{8, 3, false, k12Bit, kRGBA, 1}, false},
                  {{0, 3, true, k12Bit, kRawAlpha, 31}, false}};
    for (const auto& c : kCases) {
        const Fast::Ptr buffer = MakeDescribedMosaic();
        const Format& to = c.format;
        EXPECT_EQ(buffer->bReinterpretFormat(to.nWidth, to.bPlanar, to.nPrecision, to.nColorModel, to.nChannelOrder),
                  c.taken);
        EXPECT_EQ(buffer->GetFormat().nWidth, c.taken ? to.nWidth : 17);
        // Success clears the pattern and the selection, which described the old meaning of the
        // bytes; a refusal must not clear both.
        EXPECT_EQ(buffer->nGetBayerPattern() == 0 && buffer->nGetSelectedChannel() == 0, c.taken);
    }
}

} // namespace
} // namespace FastStorageTest
