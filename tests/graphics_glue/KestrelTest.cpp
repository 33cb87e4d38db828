// The glue on the real component set. Each case has a process of its own, because the others start the recording set.
#include "RecordingSet.h"

#include "Kestrel/Initializer.h"
#include "Kestrel/component_layer/Registry.h"
#include "component_layer/KUBDataBlockStore.h"
#include "component_layer/KUBSubRangeDataStore.h"
#include "font_engine/FNNewText.h"
#include "font_engine/FNText.h"
#include "foundation/GxString.h"
#include "graphics_manager/QRMNewColorSpace.h"
#include "graphics_manager/QRMNewGraphicGroup.h"
#include "graphics_manager/QRMNewImage.h"
#include "graphics_manager/QRMNewPaint.h"
#include "graphics_manager/QRMNewRasterPort.h"
#include "support/PlainFreeType.h"
#include "tables/KUBMemoryInterface.h"
#include "tables/QRMGraphicGroupInterface.h"
#include "tables/QRMNewHalftoneInterface.h"
#include "text/GxFont.h"

namespace recording {
namespace KestrelTest {
namespace {

using namespace zelkestrelinitializer;
using test_support::DejaVuSans;

// Runs body between a full start and end of components and layer, and demands that nothing is left
// over. The layer has to end before the components, whose procs it uses.
void OnKestrel(const std::function<void()>& body, ZELKestrelComponentSubsystems subsystems = kTextSubsystems) {
    InProcessOfItsOwn([&] {
        const GetProcFunction getProc = InitKestrelComponents(nullptr, subsystems);
        // Taken when the components are up, so what they make at their start is already counted
        // and the comparison at the end is about what came later.
        const Census before = TakeCensus();
        // A failed start leaves the lambda here, so body never runs without a layer.
        ASSERT_EQ(InitKUBClientLayer(getProc), 1u);
        body();
        TerminateKUBClientLayer();
        EXPECT_TRUE(TerminateKestrelComponents(false));
        EXPECT_EQ(TakeCensus(), before);
    });
}

/// Its bytes in pieces of 1000.
struct Pieces : KUBSizedDataStoreImpl {
    // Keeps a view and no copy, so the text must outlive the store.
    explicit Pieces(std::string_view bytes) : bytes(bytes) {}
    // Starts at the position asked for, not at a multiple of 1000. Of 3000 bytes, position 1500
    // gives 1000, position 2500 the last 500 and position 3000 an empty piece; past that, substr
    // throws. A font is far longer than one piece, so reading it has to join several.
    SharedDataBlock GetBlock(U64 position) override {
        const std::string_view piece = bytes.substr(position, 1000);
        return {0, nullptr, piece.data(), piece.size()};
    }
    U64 GetSize() override { return bytes.size(); }

    const std::string_view bytes;
};

CKUBDataStore StoreOf(std::string_view bytes) {
    const SharedDataBlock block = MakeSharedDataBlock(bytes.data(), bytes.size(), 0, nullptr);
    const CKUBDataStore store(std::make_unique<KUBDataBlockStore>(block));
    // Drops the reference from MakeSharedDataBlock. This has to wait until the store is built,
    // which needs a living block.
    block.Release();
    return store;
}

// The font counts a reference of its own. If no font can be made from the store, the result is
// empty.
FNFontDict FontOf(Handle store) { return {FNFontDict::NewFont(store, {}, nullptr, 0, 0, {}), kCounted}; }

TEST(Kestrel, LoadsAFontThroughEveryKindOfStore) {
    OnKestrel([] {
        const std::string padded = "before" + DejaVuSans() + "after";
        // "before" has 6 bytes, so the font starts at 6, and end is one past its last byte. A
        // store that ignored its range would begin with "before", which the last check shows to be
        // no font.
        const U64 start = 6, end = start + DejaVuSans().size();
        const CKUBSizedDataStore pieces(std::make_unique<Pieces>(padded));
        const FNFontDict fonts[] = {
            FontOf(StoreOf(DejaVuSans()).GetHandle()),
            FontOf(CKUBDataStore(std::make_unique<KUBSubRangeDataStore>(StoreOf(padded), start, end)).GetHandle()),
            FontOf(CKUBSizedDataStore(std::make_unique<KUBSizedSubRangeDataStore>(pieces, start, end)).GetHandle()),
        };
        // Plain FreeType gives the height to compare with, so the three fonts can't all be wrong
        // in the same way unnoticed.
        const int height = test_support::PlainFreeType().Render("Type", 40).height;
        for (const FNFontDict& font : fonts) EXPECT_EQ(int(CGxFont(font).psGetGlyph("Type", 40)->nHeight), height);
        EXPECT_FALSE(FontOf(StoreOf(padded).GetHandle()));
    });
}

TEST(Kestrel, AnswersWithAnErrorWhatItCannotDo) {
    OnKestrel([] {
        const ContainerRef space(CQRMNewColorSpace::NewBaseColorSpace(1, true, true, false, false, false), kAdopted);
        const ContainerRef group(CQRMNewGraphicGroup::NewGroup(0, 0, 0), kAdopted);
        // One byte too few for a box of 2 by 2 at 32 bits, which needs 2 * 2 * 4 = 16. A box of 1
        // by 1 fits, so at 8 bits it is the format that is refused.
        const SharedBufferRef pixels(NewSharedBuffer(15), kAdopted);
        const auto image = [&](Box box, U32 bits) {
            // Copies box, because its address is passed on and the action runs after image has
            // returned.
            return [=] { CQRMNewImage::NewImage(space, &box, bits, pixels, 0, 0, 0, 0, nullptr, 0); };
        };
        const float tooStrong[] = {2, 0, 0, 0};
        const std::pair<std::function<void()>, const char*> cases[] = {
            {image({0, 0, 2, 2}, 32), "buffer too small"},
            {image({0, 0, 1, 1}, 8), "not provided"},
            {image({1, 0, 0, 1}, 32), "box inside out"},
            {image({INT32_MIN, 0, INT32_MAX, 0}, 32), "box too large"},
            {[] { CQRMNewColorSpace::NewBaseColorSpace(2, true, true, false, false, false); }, "not provided"},
            {[&] { CQRMNewPaint::NewConstantServer(space, tooStrong); }, "not between 0 and 1"},
            {[&] { CQRMNewPaint::NewConstantServer(space, nullptr); }, "null argument"},
            {[] { CQRMNewRasterPort::NewImagePort(nullptr); }, "not a kestrel.Image"},
            {[&] { CQRMNewRasterPort::NewImagePort(space); }, "not a kestrel.Image"},
            {[&] { Call(QRMGraphicGroupInterface::AppendGraphic, group, group); }, "group not finalized"},
            {[&] { FNText(space.GetHandle()); }, "invalid container"},
        };
        for (const auto& [action, message] : cases) EXPECT_EQ(MessageOf(action), message);
        EXPECT_FALSE(StaticTable<QRMNewHalftoneInterface>::Init());
    });
}

TEST(Kestrel, RefusesAMethodWithoutABodyWhereverItsSignatureHasRoomForAnError) {
    OnKestrel([] {
        Serve<QRMNewGraphicGroupInterface>();
        Serve<QRMNewRasterPortInterface>();
        Serve<KUBMemoryInterface>();
        // No such interface exists, so nothing is lost, but an unregistration makes the tables
        // stale. Without it the wrappers could go on calling procs they had looked up before.
        KUB_T_MT::UnregisterInterface("nobody's");
        EXPECT_EQ(MessageOf([] { CQRMNewGraphicGroup::NewGroup(0, 0, 0); }), "not provided");
        EXPECT_EQ(MessageOf([] { CQRMNewRasterPort::NewImagePort(nullptr); }), "not provided");
        // Alloc has no place for an error in its signature, so null is the one sign of failure.
        EXPECT_EQ(Call(KUBMemoryInterface::Alloc, 8), nullptr);
    });
}

TEST(Kestrel, ServesOnlyThePartsThatWereAskedFor) {
    OnKestrel(
        [] {
            // The components already run without the font engine, and a later start can't add it:
            // it gets null.
            EXPECT_EQ(InitKestrelComponents(nullptr, kFontEngine), nullptr);
            EXPECT_FALSE(StaticTable<FNFontDictInterface>::Init());
            EXPECT_FALSE(StaticTable<QRMNewImageInterface>::Init());
        },
        kComponentLayer);
}

TEST(Kestrel, ServesUntilTheLastModuleEnds) {
    InProcessOfItsOwn([] {
        InitKestrelComponents(nullptr, kTextSubsystems);
        const GetProcFunction getProc = InitKestrelComponents(nullptr, kTextSubsystems);
        // Two starts need two ends. After this first one the components still serve, as the start
        // of the layer below shows; the third end finds nothing to stop and returns false.
        EXPECT_TRUE(TerminateKestrelComponents(false));
        EXPECT_EQ(InitKUBClientLayer(getProc), 1u);
        TerminateKUBClientLayer();
        EXPECT_TRUE(TerminateKestrelComponents(false));
        EXPECT_FALSE(TerminateKestrelComponents(false));
    });
}

TEST(Kestrel, AFontOutlivesTheEndAndNoneIsMadeAfterIt) {
    InProcessOfItsOwn([] {
        const auto load = [] {
            return CGxFontura::oGetInstance().poFromBuffer(test_support::MallocCopy(DejaVuSans()), DejaVuSans().size());
        };
        // The case starts no layer itself, so the first load has to.
        std::unique_ptr<CGxFont> font(load());
        font->ptTextExtent("A", 10);
        TerminateKUBClientLayer();
        TerminateKestrelComponents(false);
        EXPECT_EQ(load(), nullptr);
        // Freed after layer and components have ended, which must still release what the font
        // holds.
        font.reset();
        constexpr int kCoreErrors = 2;
        EXPECT_EQ(TakeCensus(), (Census{kCoreErrors, kCoreErrors, 0, 0}));
    });
}

} // namespace
} // namespace KestrelTest
} // namespace recording
