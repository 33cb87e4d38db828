/*
 * Puts the graphics wrappers on top of recorders, to check the reference counts they leave, the
 * arguments they pass on and the errors they raise. A case gives methods an answer or withholds an
 * interface, calls a wrapper, then looks at the result, the count of a shared object or the log.
 * The log is a queue, so calls must be checked in the order in which they were made. Cases that
 * depend on how the layer starts or ends run in a process of their own.
 */
#include "RecordingSet.h"

#include "graphics_manager/KUBPositionableStream.h"
#include "graphics_manager/QRMEPSClient.h"
#include "graphics_manager/QRMFlatteningPortManager.h"
#include "graphics_manager/QRMGraphicIterator.h"
#include "graphics_manager/QRMStrokeParameter.h"
#include "graphics_manager/QRMUtils.h"
#include "graphics_manager/QRMVirtualImageIterator.h"
#include "graphics_manager/QRM_CCO_keys.h"
#include "graphics_manager/RXColorConvSegment.h"
#include "graphics_manager/RXLineErrorHandler.h"
#include "graphics_manager/RXLineUtils.h"

#include <set>

namespace recording {
namespace GraphicsWrappersTest {
namespace {

// The base takes its census before these members exist and compares it after they are gone, so
// kept is no leak. Its single reference makes 1 the count at rest; one wrapper that holds the
// handle makes it 2.
class GraphicsWrappers : public RecordingTest {
protected:
    /// An object that the graphics manager keeps.
    const ContainerRef kept{NewCounted()};
    const Handle handle = kept.GetHandle();
};

TEST_F(GraphicsWrappers, ANewObjectIsAdoptedAndWithoutItsFactoryIsEmptyButHasItsTable) {
    // Each answer is one object with one reference, so each of these methods may run just once
    // here: a second wrapper that adopted the same handle would release it twice.
    AnswerWith(QRMNewStripeListInterface::NewSingleStripeList, NewAdopted());
    AnswerWith(QRMNewStrokeParameterInterface::NewStrokeStripesAndParameters, NewAdopted());
    AnswerWith(QRMNewGraphicIteratorInterface::NewQRMGraphicIterator, NewAdopted());
    AnswerWith(QRMGraphicIteratorInterface::CloneCurGraphic, NewAdopted());
    const CQRMStripeList stripes(Word{1}, true);
    const CQRMStrokeParameter stroke(stripes, 2, 3);
    const CQRMGraphicIterator iterator(kept, 2, 3);
    const CQRMGraphicBase clone = iterator.CloneCurGraphic();
    // NewAdopted starts at one reference. A wrapper that added its own instead of taking that one
    // over would show 2 and leak the object.
    for (const Handle made : {stripes.GetHandle(), stroke.GetHandle(), iterator.GetHandle(), clone.GetHandle()})
        EXPECT_EQ(ReferenceCount(made), 1);

    Withhold<QRMNewStripeListInterface>();
    const CQRMStripeList none(true);
    EXPECT_FALSE(none);
    EXPECT_TRUE(none.GetTable<QRMStripeListInterface>());
}

TEST_F(GraphicsWrappers, ACountedObjectIsNotMadeWithoutItsInterface) {
    const struct {
        Text interface;
        std::function<void()> create;
        Text message;
    } cases[] = {
        {"QRMFlatSettingsInterface", [] { CQRMFlatSettings(1, 2, 3, 4, 5, 6, 7); },
         "couldn't load flattening settings manager interface"},
        {"QRMFlatteningPortManagerInterface", [&] { CQRMFlatteningPortManager(kept, kept, 3, 4, 5, 6); },
         "couldn't load flattening port manager interface"},
        {"QRMFlatteningPortInterface", [&] { CQRMFlatteningPort(kept, kept, 3); }, "couldn't get signature"},
        {"KUBStreamFactoryInterface", &CKUBPositionableStream::NewMemoryStream, "couldn't get signature"},
    };
    AnswerWith(QRMFlatSettingsInterface::NewSettings, handle);
    AnswerWith(QRMFlatteningPortManagerInterface::NewManager, handle);
    AnswerWith(QRMFlatteningPortInterface::NewFlatPort, handle);
    AnswerWith(KUBStreamFactoryInterface::NewPositionableMemoryStream, handle);
    for (const auto& c : cases) {
        c.create();
        EXPECT_EQ(TakeCalls().size(), 1u) << c.interface;
        ASSERT_EQ(ReferenceCount(handle), 1) << c.interface;
        // Stays withheld in the later turns, so a case must not follow one whose interface it
        // needs.
        Withhold(c.interface);
        EXPECT_EQ(MessageOf(c.create), c.message);
        EXPECT_TRUE(TakeCalls().empty()) << c.interface;
    }
}

TEST_F(GraphicsWrappers, OnlyAFlatteningPortIsConvertedToOne) {
    const CQRMPort port(handle);
    for (const Flag isGState : {0, 1})
        for (const Flag isFlattening : {0, 1}) {
            AnswerWith(QRMGStatePort::IsGStatePort, isGState);
            AnswerWith(QRMFlatteningPortInterface::IsFlatteningPort, isFlattening);
            const CQRMFlatteningPort converted(port);
            EXPECT_EQ(converted.GetHandle(), isGState && isFlattening ? handle : nullptr);
            // kept, port and a successful conversion hold one reference each, which makes 3. A
            // refused conversion leaves the 2 of kept and port.
            EXPECT_EQ(ReferenceCount(handle), converted ? 3 : 2);
        }
    // Both answers are still 1 from the last turn, so just the missing interface can make this
    // conversion empty.
    Withhold<QRMFlatteningPortInterface>();
    EXPECT_FALSE(CQRMFlatteningPort(port));
}

TEST_F(GraphicsWrappers, TheEventsHandlerIsTheEighthWord) {
    Answer(QRMFlatSettingsInterface::GetFlattenerEventsHandler, [](Handle, auto... outputs) {
        // The fold writes 1, 2, 3 and so on into the outputs from left to right, so the number
        // that comes back tells which output the wrapper reads.
        Word place = 0;
        ((*outputs = ++place), ...);
        return nullptr;
    });
    EXPECT_EQ(CQRMFlatSettings(handle).GetFlattenerEventsHandler(), 8u);
}

TEST_F(GraphicsWrappers, AResultIsCountedAndForNullIsEmpty) {
    const CQRMEPSClient eps(NewCounted());
    CQRMVirtualImageIterator tiles(NewCounted());
    const CQRMColorSpace space(NewCounted());
    // Must see a method before it has an answer: the recorder then returns null and the wrapper
    // has to be empty. With the answer, kept and result make the count 2. result dies with this
    // call, so the next check starts from 1 again.
    const auto check = [&](auto method, auto get) {
        EXPECT_FALSE(get()) << method.Names().method;
        AnswerWith(method, handle);
        const auto result = get();
        EXPECT_EQ(ReferenceCount(handle), 2) << method.Names().method;
    };
    check(QRMEPSContainer::GetEPSResourceServer, [&] { return eps.GetEPSResourceServer(); });
    check(QRMEPSContainer::GetFontPSStream, [&] { return eps.GetFontPSStream(nullptr); });
    check(QRMVirtualImageIteratorContainer::GetTile, [&] { return tiles.GetTile(); });
    check(QRMVirtualImageIteratorContainer::GetTileImage, [&] { return tiles.GetTileImage(); });
    check(QRMColorSpaceInterface::GetCsList, [&] { return space.GetCsList(); });

    // GetTile still has its answer, so it gets an object, but one whose class has lost the tile
    // interface. The wrapper must refuse it without leaving a reference, or the fixture's census
    // would differ.
    Withhold<QRMVirtualImageTile>();
    EXPECT_EQ(MessageOf([&] { tiles.GetTile(); }), "invalid container");
}

TEST_F(GraphicsWrappers, ResourceInfoAndErrorHandlerPassErrorsOnAndAnEPSClientRaisesThem) {
    AnswerWithError(RXLineErrorHandlerInterface::Error);
    const CKUBError cause("cause", "TEST");
    EXPECT_STREQ(CKUBError(CRXLineErrorHandler().Error(cause, true)).what(), "refused");
    EXPECT_TRUE(Called(RXLineErrorHandlerInterface::Error, nullptr, cause, 1, 0));

    // Sets two of the four bytes, to values other than 1, and fails as well. 0x80 and 2 must both
    // become true, and the untouched bytes false, so the wrapper has to start them at 0 and
    // convert them in spite of the error.
    Answer(QRMPrintPSResInfo::ProcessColorsUsed, [](Handle, Byte* c, Byte*, Byte* y, Byte*) {
        *c = 0x80;
        *y = 2;
        return NewTestError();
    });
    std::array used{false, true, false, true};
    const CKUBError error(CQRMPrintPSResInfoClient(handle).ProcessColorsUsed(&used[0], &used[1], &used[2], &used[3]));
    EXPECT_STREQ(error.what(), "refused");
    EXPECT_EQ(used, (std::array{true, false, true, false}));

    AnswerWithError(QRMEPSContainer::PlayEPS);
    EXPECT_TRUE(CQRMEPSClient(handle).PlayArtwork(kept));
    EXPECT_EQ(MessageOf([&] { CQRMEPSClient(handle).PlayEPS(kept); }), "refused");
}

TEST_F(GraphicsWrappers, ASegmentHoldsOneReferenceAndNeedsItsTables) {
    using I = RXLineUtilsInterface;
    AnswerWith(I::CreateImageDownsampleSegment, handle);
    // 2 to the power of 40 doesn't fit in 32 bits, so a number cut short on the way would be
    // logged as 0. The 60 is added by the wrapper.
    const CRXLineSegment segment = CRXLineUtils::CreateImageDownsampleSegment(U64(1) << 40);
    EXPECT_TRUE(Called(I::CreateImageDownsampleSegment, kAny, U64(1) << 40, 60));
    EXPECT_EQ(ReferenceCount(handle), 2);

    const CRXLineSegment external = CRXLineSegment::WithoutPortTable(handle), copy = external;
    EXPECT_FALSE(external.GetTable<QRMPort>());
    EXPECT_EQ(copy.GetTable<QRMPort>(), segment.GetTable<QRMPort>());
    EXPECT_EQ(copy.GetTable<RXLineSegment>(), segment.GetTable<RXLineSegment>());
    // One each for kept, segment, external and copy. The copy has looked up the port table that
    // external did without.
    EXPECT_EQ(ReferenceCount(handle), 4);

    // No answer is set, so the method returns null and the throw comes after the call, which is
    // therefore in the log. Of the pair {6, 7} just the 7 is passed on.
    EXPECT_EQ(MessageOf([&] {
                  CRXLineUtils::CreateTagUntagSegment(kept, 1, 0, 0, 1, 0, {6, 7});
              }),
              "couldn't get signature");
    EXPECT_TRUE(Called(I::CreateTagUntagSegment, kAny, kept, 1, 0, 0, 1, 0, 7));
    EXPECT_EQ(MessageOf([] { CRXLineSegment::WithoutPortTable(nullptr); }),
              "null RXLineSegment passed to CRXLineSegment constructor");
    for (const Text interface : {"QRMPort", "RXLineSegment", "RXColorConvSegment"}) {
        EXPECT_TRUE(CRXColorConvSegment(handle).GetColorConvTable());
        Withhold(interface);
        EXPECT_EQ(MessageOf([&] { CRXColorConvSegment{handle}; }), "invalid container") << interface;
        StopWithholding();
    }
}

TEST(LineUtils, ThrowWithoutTheirInterface) {
    InProcessOfItsOwn([] {
        InitKUBClientLayer(&GetRecordingProc);
        Withhold<RXLineUtilsInterface>();
        const ContainerRef argument(NewCounted());
        EXPECT_EQ(MessageOf([&] { CRXLineUtils::CreateEPSOnlyProcessingSegment(argument); }),
                  "Couldn't initialize CRXLineUtils interface");
        EXPECT_EQ(ReferenceCount(argument.GetHandle()), 1);
    });
}

TEST_F(GraphicsWrappers, AColorStopReplacesTheColorSpaceOnlyWhenThereIsOne) {
    CQRMColorSpace space(NewCounted());
    const Handle earlier = space.GetHandle();
    Answer(QRMUtilsInterface::QRMGradientGetColorStop, [&](Word, U16 stop, Word, Word, Handle* colorSpace, Word) {
        // On entry the output holds the current color space. The answer overwrites it even for
        // stop 2, where it returns false, so the wrapper may take the new handle only after it has
        // looked at the result.
        EXPECT_EQ(std::exchange(*colorSpace, handle), earlier);
        return stop == 1;
    });
    EXPECT_FALSE(CQRMUtils::QRMGradientGetColorStop(9, 2, 3, 4, space, 6));
    EXPECT_EQ(space.GetHandle(), earlier);
    EXPECT_TRUE(CQRMUtils::QRMGradientGetColorStop(9, 1, 3, 4, space, 6));
    EXPECT_EQ(ReferenceCount(handle), 2);
}

TEST_F(GraphicsWrappers, QuestionsAboutTheGPUHavePresetsAndAnAnswerWithoutAManager) {
    using I = QRMUtilsInterface;
    U32 mode = 9, status = 9;
    const auto check = [&] { return CQRMUtils::CheckGPUCompatibility(1, 2, mode, 3, 4, 5, &status); };
    AnswerWithError(I::CheckGPUCompatibility);
    EXPECT_EQ(MessageOf(check), "refused");
    EXPECT_TRUE(Called(I::CheckGPUCompatibility, kAny, 1, 2, kAny, 3, 4, 5, kAny));
    EXPECT_EQ(std::pair(mode, status), std::pair(9u, 9u));

    AnswerWith(I::CheckGPUCompatibility, U32{6});
    EXPECT_EQ(check(), 6u);
    // The answer 6 touches neither variable, so 4 and 255 are the wrapper's presets. After the
    // error above both were still 9: presets reach the caller only when the call succeeds.
    EXPECT_EQ(std::pair(mode, status), std::pair(4u, 255u));
    // The bare recorder reports no error, yet the result is false, so lack of an error isn't
    // enough. A null status must be accepted.
    EXPECT_FALSE(CQRMUtils::GetGPUInfo(1, 2, mode, 3, 4, nullptr));

    Answer(I::GetGPUInfo, [](Word, U32, U32* newMode, Word, Word, U32* newStatus) {
        *newMode = 2;
        *newStatus = 0;
        return nullptr;
    });
    EXPECT_TRUE(CQRMUtils::GetGPUInfo(1, 2, mode, 3, 4, &status));
    EXPECT_EQ(std::pair(mode, status), std::pair(2u, 0u));

    Withhold<I>();
    EXPECT_EQ(check(), 0u);
    // Without the interface nothing is thrown: mode keeps the 2 from before and status becomes 1.
    EXPECT_EQ(std::pair(mode, status), std::pair(2u, 1u));
    EXPECT_FALSE(CQRMUtils::GetGPUInfo(1, 2, mode, 3, 4, &status));
    EXPECT_EQ(CQRMUtils::GetBoundingBoxPrecision(), 0u);
}

std::set<Text> TextsOfKeys() {
    std::set<Text> texts;
    for (int key = 0; key < QRM_CCO_keys::kKeyCount; ++key)
        if (const StringAtomRef& atom = QRM_CCO_keys::Get(QRM_CCO_keys::Key(key))) texts.insert(atom.GetCString());
    return texts;
}

TEST(ColorConversionKeys, ExistFromTheStartToTheEndAndAResetOnlyForgetsThem) {
    for (const bool reset : {false, true})
        InProcessOfItsOwn([reset] {
            EXPECT_TRUE(TextsOfKeys().empty());
            InitKUBClientLayer(&GetRecordingProc);
            EXPECT_EQ(TextsOfKeys().size(), 28u);
            EXPECT_STREQ(QRM_CCO_keys::Get(QRM_CCO_keys::Key(17)).GetCString(), "QRMCCOInkList");
            const Census running = TakeCensus();
            reset ? ResetKUBClientLayer() : TerminateKUBClientLayer();
            EXPECT_TRUE(TextsOfKeys().empty());
            // A reset leaves the atoms alive and just loses sight of them, so the census stays the
            // same. A real end releases them, so it must differ.
            EXPECT_EQ(TakeCensus() == running, reset);
        });
}

} // namespace
} // namespace GraphicsWrappersTest
} // namespace recording
