// The factories and the inspecting operations that do more than pass their arguments on.
#include "RecordingSet.h"

#include "graphics_manager/QRMFlatteningPortManager.h"
#include "graphics_manager/QRMGraphicIterator.h"
#include "graphics_manager/QRMHalftone.h"
#include "graphics_manager/QRMNewColorSpace.h"
#include "graphics_manager/QRMNewDevicePath.h"
#include "graphics_manager/QRMNewGStateToGraphixPort.h"
#include "graphics_manager/QRMNewGraphicGroup.h"
#include "graphics_manager/QRMNewGraphixCapturePort.h"
#include "graphics_manager/QRMNewImage.h"
#include "graphics_manager/QRMNewOPI.h"
#include "graphics_manager/QRMNewPaint.h"
#include "graphics_manager/QRMNewPath.h"
#include "graphics_manager/QRMNewRasterPort.h"
#include "graphics_manager/QRMPaint.h"
#include "graphics_manager/QRMUtils.h"
#include "graphics_manager/RXLineUtils.h"
#include "graphics_manager/Terminators.h"

#include "Kestrel/AllInterfaces.h"

#include <algorithm>

namespace recording {
namespace FactoriesTest {
namespace {

// Four distinct objects, so that two handles passed in the wrong order cannot go unnoticed. The
// aliases below give the one fixture two test suite names.
struct WithObjects : RecordingTest {
    const ContainerRef a{NewCounted()}, b{NewCounted()}, c{NewCounted()}, d{NewCounted()};
};
using Factories = WithObjects;
using Inspection = WithObjects;

/// The method hands out a new object each time; `last` is the latest.
void AnswerWithNewObjects(auto method, Handle& last) {
    // The trailing pack swallows the remaining parameters, so one helper fits methods of different
    // signatures. The handle is captured by reference and must outlive the answer.
    Answer(method, [&last](Handle* output, auto...) {
        *output = last = NewAdopted();
        return Error();
    });
}

TEST_F(Factories, PackTheirFlags) {
    using Spaces = QRMNewColorSpaceInterface;
    using Paths = QRMNewPathInterface;
    const U32 elements[10] = {};
    const float points[2] = {};
    const QRMPathPoints path{elements, elements + 10, points};
    // The bit expected for each flag position. They do not follow the order of the parameters: the
    // fourth flag of a path gives 2, while the second gives 4. Zeros stand for rounds whose flag
    // is not passed to that factory.
    constexpr U32 kPathBits[] = {1, 4, 8, 2, 0, 0}, kUcrBits[] = {4, 8, 0, 0, 0, 0};
    // Just one flag is true in each round, which ties each bit to a single parameter. In round 3,
    // for instance, the base colour space must get 8.
    for (int set = 0; set < 6; ++set) {
        const bool f[] = {set == 0, set == 1, set == 2, set == 3, set == 4, set == 5};
        CQRMNewColorSpace::NewBaseColorSpace(9, f[0], f[1], f[2], f[3], f[4], f[5]);
        EXPECT_TRUE(Called(Spaces::NewBaseColorSpace, kAny, 9, 1 << set));
        CQRMNewColorSpace::NewCalColorSpace(a, f[0], f[1], f[2], f[3], f[4]);
        // This factory takes five flags, so in round 5 none is set: 1 << 5 is 32, and the mask
        // turns it into 0.
        EXPECT_TRUE(Called(Spaces::NewCalColorSpace, kAny, a, (1 << set) & 31));
        CQRMNewColorSpace::NewUcrBgColorSpace(9, a, b, f[0], f[1]);
        EXPECT_TRUE(Called(Spaces::NewUcrBgColorSpace, kAny, 9, a, b, kUcrBits[set]));
        CQRMNewPath::NewPath(path, f[0], 33, f[1], f[2], f[3], 77, a);
        // The pair of element pointers arrives as a count of 10, and the points go ahead of the
        // elements.
        EXPECT_TRUE(Called(Paths::NewPath, kAny, 10, &points[0], &elements[0], 33, kPathBits[set], 77, a));
    }
    CQRMNewDevicePath::NewPathPoints(path, 2, 3, 4, 5, 6);
    EXPECT_TRUE(Called(QRMNewDevicePathInterface::NewPathPoints, kAny, 10, &points[0], &elements[0], 2, 3, 4, 5, 6));
}

TEST_F(Factories, ReorderAndConvertTheirArguments) {
    using Groups = QRMNewGraphicGroupInterface;
    CQRMNewGraphicGroup::NewGroup(1, 2, 3, 4, 5, 6, 7);
    // The first two numbers change places and the 5 is not passed on. The leading 0 and the
    // trailing null are supplied by the wrapper.
    EXPECT_TRUE(Called(Groups::NewGroup, kAny, 0, 2, 1, 3, 4, 6, 7, nullptr));
    CQRMNewGraphicGroup::NewGroup(1, 2, 3);
    // The short overload passes its first number in front, swaps the other two and fills the rest
    // with zeros.
    EXPECT_TRUE(Called(Groups::NewGroup, kAny, 1, 3, 2, 0, 0, 0, 0, nullptr));
    CQRMNewGraphicGroup::NewGroup(a, 2, 3, 4);
    // A group given as the first argument moves to the last place, and the remaining three follow
    // the pattern of the short overload.
    EXPECT_TRUE(Called(Groups::NewGroup, kAny, 2, 4, 3, 0, 0, 0, 0, a));
    CQRMNewRasterPort::NewBitmapPort(1, 2);
    // The two arguments are swapped on the way to the table.
    EXPECT_TRUE(Called(QRMNewRasterPortInterface::NewBitmapPort, 2, 1, kAny));
    CQRMNewColorSpace::NewDeviceNColorSpace(1, a, b, true);
    EXPECT_TRUE(Called(QRMNewColorSpaceInterface::NewDeviceNColorSpace, kAny, 1, a, b, nullptr, 1));

    std::vector<float> corners;
    // The corners are copied while the call runs, because the pointers may lead to temporaries of
    // the wrapper. The recorded call can only be matched with kAny in these two places.
    Answer(QRMNewOPIInterface::NewOPI, [&](Handle*, U32, const float* first, const float* second, auto...) {
        corners.assign(first, first + 4);
        corners.insert(corners.end(), second, second + 4);
        return Error();
    });
    // The negative values at both ends show that signs survive the conversion to float.
    CQRMNewOPI::NewOPI(1, {-1, 2, 3, 4}, {5, 6, 7, -8}, 4, true, 6, 7, 8);
    EXPECT_TRUE(Called(QRMNewOPIInterface::NewOPI, kAny, 1, kAny, kAny, 4, 1, 6, 7, 8));
    EXPECT_EQ(corners, (std::vector<float>{-1, 2, 3, 4, 5, 6, 7, -8}));
}

// Follows one record through its variants: without a palette, with a palette, with a format that
// is turned down, and with an image factory that fails.
TEST_F(Factories, AnImageRecordBecomesAColourSpaceABufferAndAnImage) {
    using Spaces = QRMNewColorSpaceInterface;
    using Images = QRMNewImageInterface;
    Handle plain = nullptr, indexed = nullptr;
    AnswerWithNewObjects(Spaces::NewBaseColorSpace, plain);
    AnswerWithNewObjects(Spaces::NewCalColorSpace, plain);
    AnswerWithNewObjects(Spaces::NewIndexedColorSpace, indexed);
    Byte pixels[4] = {}, palette[4] = {};
    QRMImageRecord record{{-1, 2, 3, 4}, pixels, 11, 0x4512, -8, 13, 2, nullptr};
    // The box and the buffer are inspected during the call, since the recorded arguments hold only
    // pointers to them.
    Answer(Images::NewImage, [&](Handle* image, Handle, const Box* box, U32, Buffer buffer, auto...) {
        EXPECT_EQ((std::array{box->x0, box->y0, box->x1, box->y1}), (std::array{-1, 2, 3, 4}));
        // A record without pixels must lead to a null buffer, not to a buffer around a null
        // pointer.
        EXPECT_EQ(bool(buffer), bool(record.pixels));
        // The buffer is only lent to this answer, so the temporary takes a reference of its own to
        // release.
        EXPECT_EQ(SharedBufferRef(buffer, kCounted).GetData(), record.pixels);
        *image = c.GetHandle();
        return Error();
    });

    EXPECT_EQ(CQRMNewImage::NewImage(record, nullptr, b), c.GetHandle());
    // With no profile given, the space comes from the base factory, which receives the record's 2.
    EXPECT_TRUE(Called(Spaces::NewBaseColorSpace, kAny, 2, 3));
    // The low byte of the format is dropped, 0x4512 becoming 0x4500, and -8 keeps its bit pattern
    // as an unsigned value.
    EXPECT_TRUE(Called(Images::NewImage, kAny, plain, kAny, U32(-8), kAny, 11, 0x4500, 13, 0, b, 0));

    record.palette = palette;
    record.pixels = nullptr;
    // The component count follows the format: 1 for 0x4510 and 4 for 0x4503.
    for (const auto& [format, components] : {std::pair{0x4510, 1}, {0x4503, 4}}) {
        record.format = format;
        CQRMNewImage::NewImage(record, a, b);
        // Passing a profile switches from the base factory to the calibrated one, whose flag is 1
        // for 0x4510 and 0 for 0x4503.
        EXPECT_TRUE(Called(Spaces::NewCalColorSpace, kAny, a, format == 0x4510));
        // With a palette, the plain space becomes the base of an indexed one. The record's 2 and
        // the masked format go to this call, and the image below gets format 0.
        EXPECT_TRUE(Called(Spaces::NewIndexedColorSpace, kAny, plain, &palette[0], 2, components, 0x4500));
        EXPECT_TRUE(Called(Images::NewImage, kAny, indexed, kAny, kAny, nullptr, 11, 0, 13, 0, b, 0));
    }

    record.format = 0x0008;
    // A format that is not handled gives null before anything is created, hence the empty record
    // of calls.
    EXPECT_EQ(CQRMNewImage::NewImage(record, a, b), nullptr);
    EXPECT_TRUE(TakeCalls().empty());

    record.format = 1;
    record.pixels = pixels;
    // A refusal by the manager is an exception, unlike the null for a format that is not handled.
    AnswerWithError(Images::NewImage);
    EXPECT_EQ(MessageOf([&] { CQRMNewImage::NewImage(record, a, b); }), "refused");
}

TEST_F(Factories, ACapturePortLivesOnlyInItsGStatePort) {
    using Capture = QRMNewGraphixCapturePortInterface;
    using Front = QRMNewGStateToGraphixPortInterface;
    // Kept as a lambda because the same call is repeated while its two tables fail in different
    // ways.
    const auto create = [&] { return CQRMNewGraphixCapturePort::NewCapturePort(a, 5); };
    Handle capture = nullptr;
    AnswerWithNewObjects(Capture::NewPort, capture);
    AnswerWith(Front::NewPort, b.GetHandle());
    EXPECT_EQ(create(), b.GetHandle());
    EXPECT_TRUE(Called(Capture::NewPort, kAny, a));
    // The capture port is only passed on to the second factory; what the caller receives is the
    // port made around it.
    EXPECT_TRUE(Called(Front::NewPort, kAny, capture, 5));

    AnswerWithError(Front::NewPort);
    EXPECT_EQ(MessageOf(create), "refused");
    Withhold<Capture>();
    EXPECT_EQ(MessageOf(create), "couldn't get signature");
    Withhold<Front>();
    // The capture table is still withheld, yet the result is null and not the signature error
    // above. The front table must therefore be looked up before any capture port is attempted.
    EXPECT_EQ(create(), nullptr);
}

TEST_F(Factories, APaintIsMadeFromTheListThatAPortRecorded) {
    using Ports = QRMDisplayListPortInterface;
    const CQRMDisplayListPort port(a);
    AnswerWith(Ports::GetDisplayList, b.GetHandle());
    CQRMNewPaint::NewPatternServer(port, 2, 3, 4, c, 6, 7, 8);
    // The wrapper asks the port for its list and passes that list, b, in the port's place.
    EXPECT_TRUE(Called(Ports::GetDisplayList, a, kAny));
    EXPECT_TRUE(Called(QRMNewPaintInterface::NewPatternServer, kAny, b, 2, 3, 4, c, 6, 7, 8));
    CQRMNewPaint::NewSoftMaskServer(port, 2, 3, 4, c, 6, d);
    EXPECT_TRUE(Called(Ports::GetDisplayList, a, kAny));
    EXPECT_TRUE(Called(QRMNewPaintInterface::NewSoftMaskServer, kAny, b, 2, 3, 4, c, 6, d));

    Withhold<QRMNewPaintInterface>();
    EXPECT_EQ(CQRMNewPaint::NewPatternServer(port, 2, 3, 4, c, 6, 7, 8), nullptr);
    // Without the paint table the port must not even be asked for its list.
    EXPECT_TRUE(TakeCalls().empty());
}

// The answers fill their outputs and still return an error. These getters must hand over the
// outputs and not throw.
TEST_F(Inspection, AHalftoneGivesWhatTheManagerLeftWhateverItsError) {
    using I = QRMHalftoneInterface;
    const CQRMHalftone halftone(a);
    CQRMFunction spot, transfer;
    bool flag = false;
    Answer(I::GetParametersType1, [&](Handle, Word, Word, Handle* first, Flag* answer, Handle* second, Word) {
        // The flag 0x100 is non-zero but has a zero low byte, so it reads as true only if the
        // whole value is tested before narrowing.
        std::tie(*first, *answer, *second) = std::tuple(b.GetHandle(), 0x100, c.GetHandle());
        return NewTestError();
    });
    halftone.GetParametersType1(1, 2, spot, &flag, transfer, 6);
    EXPECT_TRUE(Called(I::GetParametersType1, a, 1, 2, kAny, kAny, kAny, 6));
    EXPECT_TRUE(flag && spot.GetHandle() == b.GetHandle() && transfer.GetHandle() == c.GetHandle());

    QRMHalftoneType16Params wide;
    Answer(I::GetParametersType16, [&](Handle, U32* v1, U32* v2, U32* v3, U32* v4, Handle* stream, Handle* f, Word) {
        std::tie(*v1, *v2, *v3, *v4, *stream, *f) = std::tuple(1, 2, 3, 4, b.GetHandle(), d.GetHandle());
        return NewTestError();
    });
    halftone.GetParametersType16(wide, transfer, 3);
    EXPECT_EQ((std::array{wide.first, wide.second, wide.third, wide.fourth}), (std::array{1u, 2u, 3u, 4u}));
    EXPECT_TRUE(wide.thresholds.GetHandle() == b.GetHandle() && transfer.GetHandle() == d.GetHandle());

    QRMHalftoneType10Params withoutStream;
    // The type 10 answer below supplies a number but no stream, and the wrapper is then expected
    // to put a new memory stream in its place.
    AnswerWith(KUBStreamFactoryInterface::NewPositionableMemoryStream, c.GetHandle());
    AnswerWith(I::GetParametersType10, U32(7));
    halftone.GetParametersType10(withoutStream, transfer, 3);
    EXPECT_EQ(withoutStream.first, 7u);
    EXPECT_EQ(withoutStream.thresholds.GetHandle(), c.GetHandle());
    // The function held d from the previous call. An output left null must clear both the handle
    // and its table, so that nothing stale remains.
    EXPECT_FALSE(transfer || transfer.GetTable<QRMFunctionInterface>());

    CQRMHalftone first;
    // Starts out filled, so that the check for an empty list shows a real change.
    CQRMHalftoneList list(b);
    AnswerWith(I::GetParametersType5, d.GetHandle());
    halftone.GetParametersType5(first, list);
    EXPECT_TRUE(first.GetHandle() == d.GetHandle() && !list);

    AnswerWithError(I::GetInfo);
    // For plain values an error turns into 0 or false and is not thrown.
    EXPECT_EQ(halftone.GetInfo(), 0u);
    AnswerWithError(QRMFunctionInterface::GetStitchFunctionData);
    EXPECT_FALSE(spot.GetStitchFunctionData(1, 2));
}

TEST_F(Inspection, AParentIsAGroupOrEmpty) {
    const CQRMGraphicBase graphic(a);
    EXPECT_FALSE(graphic.GetParentGraphic());
    EXPECT_EQ(TakeCalls().size(), 1u) << "the type of null is not asked for";

    AnswerWith(QRMGraphicBaseInterface::GetParentGraphic, b.GetHandle());
    // A parent of type 1 is kept as a group; one of type 2 is dropped and gives an empty wrapper.
    for (const U32 type : {1, 2}) {
        AnswerWith(QRMGraphicInterface::GetType, type);
        const CQRMGraphicGroup parent = graphic.GetParentGraphic();
        EXPECT_EQ(parent.GetHandle(), type == 1 ? b.GetHandle() : nullptr);
        EXPECT_EQ(bool(parent.GetTable<QRMGraphicGroupInterface>()), type == 1);
        // The base table has to be present even in the empty wrapper, so calls through it do not
        // meet a null table.
        EXPECT_TRUE(parent.GetTable<QRMGraphicBaseInterface>());
    }
    AnswerWithError(QRMGraphicInterface::GetType);
    // Here an error is thrown, because without the type the parent cannot be told from a
    // non-group.
    EXPECT_EQ(MessageOf([&] { graphic.GetParentGraphic(); }), "refused");
}

TEST_F(Inspection, APatternGivesItsCellInThreeForms) {
    using I = QRMPaintInterface;
    const CQRMPaint pattern(NewCounted());
    // Serves both table methods. The recording goes to the group output when the first output is
    // null. The other three are written without a check, so the wrapper must pass real addresses
    // even where its caller gave null.
    const auto answer = [&](Handle, Handle* recording, Word, Word, Word, Handle* paint, Word, Word, Handle* space, Word,
                            Handle* function, Handle* group) {
        *(recording ? recording : group) = a.GetHandle();
        std::tie(*paint, *space, *function) = std::tuple(b.GetHandle(), c.GetHandle(), d.GetHandle());
        return NewTestError();
    };
    CQRMDisplayListPort port;
    const auto askForPort = [&] { pattern.GetPatternParameters(&port, 2, 3, 4, 5, nullptr, 7, nullptr, 9, nullptr); };
    // No answer is set yet, so the port output stays null and a port cannot be built from it. The
    // next call passes no port and must succeed.
    EXPECT_EQ(MessageOf(askForPort), "couldn't get signature");
    pattern.GetPatternParameters(nullptr, 2, 3, 4, 5, nullptr, 7, nullptr, 9, nullptr);
    Answer(I::GetPatternParameters, answer);
    askForPort();
    EXPECT_EQ(port.GetHandle(), a.GetHandle());
    // Drops the calls made so far, so that the checks below see only the second method.
    TakeCalls();

    Answer(I::GetPatternParameters2, answer);
    CQRMDisplayList list;
    CQRMPaint paint;
    CQRMColorSpace space;
    CQRMFunction function;
    pattern.GetPatternParameters2(list, 2, 3, 4, 5, &paint, 7, &space, 9, &function);
    // The caller's 5 moves behind the 7, and the group output is null because a list was asked
    // for.
    EXPECT_TRUE(Called(I::GetPatternParameters2, pattern, kAny, 2, 3, 4, kAny, 7, 5, kAny, 9, kAny, nullptr));
    EXPECT_EQ((std::array{list.GetHandle(), paint.GetHandle(), space.GetHandle(), function.GetHandle()}),
              (std::array{a.GetHandle(), b.GetHandle(), c.GetHandle(), d.GetHandle()}));

    CQRMGraphicGroup group;
    // A group result is checked for its type, so the manager has to name this one a group.
    AnswerWith(QRMGraphicInterface::GetType, CQRMGraphic::kGroupType);
    pattern.GetPatternParameters2(group, 2, 3, 4, 5, nullptr, 7, nullptr, 9, nullptr);
    EXPECT_TRUE(Called(I::GetPatternParameters2, pattern, nullptr, 2, 3, 4, kAny, 7, 5, kAny, 9, kAny, kAny));
    EXPECT_EQ(group.GetHandle(), a.GetHandle());
}

TEST_F(Inspection, AManagerShowsEachTileOnce) {
    using I = QRMFlatteningPortManagerInterface;
    CQRMFlatteningPortManager manager(a);
    const Handle ports[] = {b.GetHandle(), c.GetHandle()};
    // Shared by both answers: the first reads the current tile and the second moves on.
    size_t tile = 0;
    Answer(I::GetFlatteningPortForCurrentTile, [&](Handle, Handle* port) { return *port = ports[tile], Error(); });
    // With two ports, the first call makes tile 1 and reports more; the second makes it 2 and ends
    // the loop.
    Answer(I::NextTile, [&](Handle, Flag* more) { return *more = ++tile < std::size(ports), Error(); });
    manager.ShowPageB(nullptr, nullptr, d);
    for (const Handle port : ports) {
        EXPECT_TRUE(Called(I::GetFlatteningPortForCurrentTile, a, kAny));
        // Each tile's port appears as the object and again as the next argument, although the
        // caller passed null.
        EXPECT_TRUE(Called(QRMFlatteningPortInterface::ShowPageB, port, port, d));
        EXPECT_TRUE(Called(I::NextTile, a, kAny));
    }
    EXPECT_TRUE(TakeCalls().empty());

    // The loop above left the index at 2, beyond the array, so it must return to 0 before the
    // manager is used again.
    tile = 0;
    AnswerWithError(QRMFlatteningPortInterface::ShowPageB);
    EXPECT_EQ(MessageOf([&] { manager.ShowPageB(nullptr, nullptr, d); }), "refused");
}

TEST_F(Inspection, ResultsAreCountedAdoptedOrLeftAlone) {
    using I = QRMGraphicIteratorInterface;
    CQRMGraphicIterator iterator(a);
    const Handle graphic = NewAdopted();
    AnswerWith(I::PeekCurGraphic, graphic);
    AnswerWith(I::RemoveAndKeepCurGraphic, graphic);
    const CQRMGraphicBase peeked = iterator.PeekCurGraphic(), removed = iterator.RemoveAndKeepCurGraphic();
    // Peeking lends the object, so its wrapper adds a reference. Removing hands over the existing
    // one. Together that makes 1 + 1 = 2.
    EXPECT_EQ(ReferenceCount(graphic), 2);

    const Handle unowned = NewCounted();
    AnswerWith(QRMColorSpaceInterface::GetNChannelCsList, unowned);
    // The query only looks at whether a list came back; neither it nor the assignment below may
    // change the count of 1.
    EXPECT_TRUE(CQRMColorSpace(a).HasNChannelCsList());
    CQRMColorSpaceList list;
    list = unowned;
    EXPECT_EQ(ReferenceCount(unowned), 1);

    bool first = false, second = true;
    AnswerWith(QRMFlatSettingsInterface::GetUseComplexRegions, Flag(0x100));
    CQRMFlatSettings(a).GetUseComplexRegions(&first, 2, &second);
    // The answer fills the first flag only. The second began as true and must come out false, so
    // outputs are written even where the manager left nothing.
    EXPECT_TRUE(first && !second);
}

TEST_F(Inspection, UtilitiesFallBackWhereTheManagerHasNothing) {
    AnswerWith(RXLineMgrInterface::NewMgr, b.GetHandle());
    EXPECT_EQ(CRXLineUtils::GetPipelineMgr(a).GetHandle(), b.GetHandle());
    Withhold<RXLineMgrInterface>();
    // With the manager's table gone, the utilities table is the fallback. It has no answer yet, so
    // the result is empty until one is set below.
    EXPECT_FALSE(CRXLineUtils::GetPipelineMgr(a));
    AnswerWith(RXLineUtilsInterface::GetPipelineMgr, c.GetHandle());
    EXPECT_EQ(CRXLineUtils::GetPipelineMgr(a).GetHandle(), c.GetHandle());

    U32 palette = 5;
    EXPECT_TRUE(CQRMUtils::GetGlobalPalette(&palette, 2));
    Withhold<QRMUtilsInterface>();
    EXPECT_FALSE(CQRMUtils::GetGlobalPalette(&palette, 2));
    EXPECT_EQ(CQRMUtils::SetUncalProfilePolicy(1), 0x40000000u);
}

// Fills the table of each interface and counts the entries that resolved. Adding an interface or a
// method changes the totals expected at the end.
TEST_F(Inspection, EveryTableFillsAndEveryObjectTableCompletesAWrapper) {
    std::vector<const ProcEntry*> tables;
    size_t procs = 0;
    const auto fill = [&]<class Interface>(Interface) {
        if constexpr (Interface::kInfo.kind == InterfaceKind::kObject) {
            // The wrapper starts from the object alone and gets this interface's table in a
            // separate step, the path used for tables that are completed later.
            TWrapper<Later<Interface>> wrapper(a);
            wrapper.template CompleteTable<Interface>();
            tables.push_back(wrapper.template GetTable<Interface>());
        } else {
            tables.push_back(StaticTable<Interface>::Get());
        }
        // Counts entries that are not null, so a method whose lookup fails lowers the total.
        procs += std::count_if(tables.back(), tables.back() + Interface::kInfo.count,
                               [](const ProcEntry& entry) { return entry.load(); });
    };
    ForEachInterface(fill);
    EXPECT_EQ(tables.size(), 147u);
    EXPECT_EQ(procs, 1709u);

    // Run after the totals are checked, because it adds another table. On the same object, this
    // interface must not end up with the table of QRMVirtualImageTile.
    fill(QRMVirtualImageProducer());
    EXPECT_NE(tables.back(), ObjectTable<QRMVirtualImageTile>::Of(a.GetHandle()));
}

} // namespace
} // namespace FactoriesTest
} // namespace recording
