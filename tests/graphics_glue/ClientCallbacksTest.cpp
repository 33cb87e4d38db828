// The objects that the client implements, called as the graphics manager calls them.
#include "RecordingSet.h"

#include "graphics_manager/NewRXLineSegment.h"
#include "graphics_manager/QRMEPSClient.h"
#include "graphics_manager/QRMEPSClientData.h"
#include "graphics_manager/QRMFlatSettings.h"
#include "graphics_manager/QRMFlattenerEventsHandler.h"
#include "graphics_manager/QRMNewVirtualImage.h"
#include "graphics_manager/QRMPrintPSResInfoClientData.h"
#include "tables/QRMNewEPSClientInterface.h"
#include "tables/QRMNewPrintPSResInfoInterface.h"

#include <sstream>

namespace recording {
namespace ClientCallbacksTest {
namespace {

/// What the clients of a case were asked, and how they answer.
struct Script {
    std::string heard = {};
    bool fails = false;
    Handle result = nullptr;
    int deleted = 0;
} gScript;

std::string Describe(const char* name, std::initializer_list<Value> arguments) {
    std::ostringstream text;
    text << name;
    for (const Value& argument : arguments) {
        if (const auto* number = std::get_if<uint64_t>(&argument.held)) text << ' ' << *number;
        if (const auto* real = std::get_if<double>(&argument.held)) text << ' ' << *real;
    }
    return text.str();
}

/// A wrapper of the script's result; else 1.
template <class Result = Word>
Result Hear(const char* name, const auto&... arguments) {
    gScript.heard += Describe(name, {Value(arguments)...});
    if (gScript.fails) throw std::runtime_error("client failed");
    if constexpr (std::is_class_v<Result>)
        return WrapOrEmpty<Result>(gScript.result);
    else
        return Result(1);
}

#define EXPECT_HEARD(name, ...) EXPECT_EQ(std::exchange(gScript.heard, {}), Describe(name, {__VA_ARGS__}))

struct CountsItsEnd {
    ~CountsItsEnd() { ++gScript.deleted; }
};

std::string TextOf(Error error) { return error ? CKUBError(error).what() : "none"; }

/// The result has no reference yet, and is gone afterwards: so it was handed over, not released.
void ExpectHandedOver(const std::function<Handle()>& call) {
    const Handle held = std::exchange(gScript.result, NewCounted());
    EXPECT_EQ(call(), gScript.result);
    EXPECT_EQ(ReferenceCount(gScript.result), 0);
    DeleteUnownedContainer(std::exchange(gScript.result, held));
}

struct ClientCallbacks : RecordingTest {
    ClientCallbacks() { gScript = {.result = kept}; }

    /// From now on the factory's arguments are copied into the result, and it gives `made`.
    template <class Interface, class... Parameters>
    auto Capture(Method<Interface, Handle(Parameters...)> method) {
        const auto arguments = std::make_shared<std::tuple<Parameters...>>();
        Answer(method, [arguments, this](Parameters... given) { return *arguments = {given...}, made; });
        return arguments;
    }

    const ContainerRef references[4] = {ContainerRef(NewCounted()), ContainerRef(NewCounted()),
                                        ContainerRef(NewCounted()), ContainerRef(NewCounted())};
    const Handle a = references[0].GetHandle(), b = references[1].GetHandle();
    const Handle kept = references[2].GetHandle(), made = references[3].GetHandle();
    Handle output = nullptr;
    U32 number = 0;
};

struct EPSData : CQRMEPSClientData, CountsItsEnd {
    EPSData() : CQRMEPSClientData(42) {}
    U32 PlayArtwork(CQRMPort port) override { return Hear("PlayArtwork", port) && plays; }
    bool ExamineArtwork() override { return Hear("ExamineArtwork"); }
    U32 GetInjectionType() override { return Hear("GetInjectionType") + 6; }
    CQRMPrintPSResInfoClient GetEPSResourceServer() override { return Hear<CQRMPrintPSResInfoClient>("Server"); }
    CQRMOPI GetOPI() override { return Hear<CQRMOPI>("GetOPI"); }
    CKUBSimpleStream GetFontPSStream(Handle font) override { return Hear<CKUBSimpleStream>("GetFontPSStream", font); }
    void InjectEPSContent(CKUBSimpleStream& stream, Handle h2) override { Hear("InjectEPSContent", stream, h2); }
    U32 PlayEPS(CQRMGStatePort port) override { return Hear("PlayEPS", port) && plays; }
    bool plays = true;
};

TEST_F(ClientCallbacks, OfAnEPSClientReachTheirOperationsOrSayWhyNot) {
    const auto arguments = Capture(QRMNewEPSClientInterface::NewEPSClient);
    EXPECT_EQ(CQRMEPSClient(std::make_unique<EPSData>()).GetHandle(), made);
    const auto [data, type, artwork, injection, server, opi, font, inject, eps, examine, release] = *arguments;

    EXPECT_TRUE(!type(data, &number) && number == 42);
    EXPECT_TRUE(!injection(data, &number) && number == 7);
    EXPECT_HEARD("GetInjectionType");
    EXPECT_TRUE(!examine(data, &number) && number == 1);
    EXPECT_HEARD("ExamineArtwork");
    EXPECT_FALSE(artwork(data, a));
    EXPECT_HEARD("PlayArtwork", a);
    EXPECT_FALSE(eps(data, a));
    EXPECT_HEARD("PlayEPS", a);
    EXPECT_FALSE(inject(data, a, b));
    EXPECT_HEARD("InjectEPSContent", a, b);
    EXPECT_TRUE(!opi(data, &output) && std::exchange(output, nullptr) == kept);
    EXPECT_HEARD("GetOPI");
    EXPECT_TRUE(!font(data, a, &output) && output == kept);
    EXPECT_HEARD("GetFontPSStream", a);
    const auto askForServer = server;
    const Client client = data;
    ExpectHandedOver([&] { return askForServer(client, &output) ? nullptr : output; });
    EXPECT_HEARD("Server");

    const std::pair<Error, const char*> badParams[] = {
        {type(data, nullptr), "getType"},
        {type(nullptr, &number), "getType"},
        {injection(data, nullptr), "GetInjectionType"},
        {server(data, nullptr), "GetEPSResourceServer"},
        {opi(data, nullptr), "GetOPI"},
        {font(data, nullptr, &output), "GetFontPSStream"},
        {font(data, a, nullptr), "GetFontPSStream"},
        {inject(data, nullptr, b), "InjectEPSContent"},
        {inject(data, a, nullptr), "InjectEPSContent"},
        {examine(data, nullptr), "ExamineArtwork"},
    };
    for (const auto& [error, name] : badParams) EXPECT_EQ(TextOf(error), "client " + std::string(name) + " bad params");
    EXPECT_HEARD("");

    static_cast<EPSData*>(static_cast<CQRMEPSClientData*>(data))->plays = false;
    EXPECT_EQ(TextOf(artwork(data, a)), "client playEPS failed");
    EXPECT_EQ(TextOf(eps(data, nullptr)), "couldn't get signature");
    gScript.fails = true;
    EXPECT_EQ(TextOf(inject(data, a, b)), "client failed");

    EXPECT_EQ(gScript.deleted, 0);
    release(data);
    EXPECT_EQ(gScript.deleted, 1);
    Withhold<QRMNewEPSClientInterface>();
    EXPECT_EQ(MessageOf([] { CQRMEPSClient(std::make_unique<EPSData>()); }), "couldn't get signature");
    EXPECT_EQ(gScript.deleted, 2);
}

#define RESOURCES(X)                                                                                                   \
    X(FontNeeded)                                                                                                      \
    X(FontSupplied) X(ProcNeeded) X(ProcSupplied) X(Ink) X(NInk) X(RGBColor) X(CMYKCustomColor) X(CMYKProcessColor)

struct ResourceData : CQRMPrintPSResInfoClientData, CountsItsEnd {
#define X(Name)                                                                                                        \
    Error Name(Word a, Word b, Word c) override { return Hear(#Name, a, b, c), NewTestError(); }
    RESOURCES(X)
#undef X
    Error ProcessColorsUsed(bool* cyan, bool*, bool* yellow, bool*) override { return *cyan = *yellow = true, nullptr; }
};

TEST_F(ClientCallbacks, OfAResourceClientPassEverythingOnAndCatchNothing) {
    const auto arguments = Capture(QRMNewPrintPSResInfoInterface::NewPrintPSResInfoClient);
    const CQRMPrintPSResInfoClient proxy(std::make_unique<ResourceData>());
    const auto [data, p1, p2, p3, p4, p5, p6, p7, p8, p9, colorsUsed, release] = *arguments;
    const ValueProc procs[] = {p1, p2, p3, p4, p5, p6, p7, p8, p9};
    const ValueProc* proc = procs;
#define X(Name)                                                                                                        \
    EXPECT_EQ(TextOf((*proc++)(data, 1, 2, 3)), "refused");                                                            \
    EXPECT_HEARD(#Name, 1, 2, 3);
    RESOURCES(X)
#undef X
    std::array<Byte, 4> used{9, 9, 9, 9};
    EXPECT_FALSE(colorsUsed(data, &used[0], &used[1], &used[2], &used[3]));
    EXPECT_EQ(used, (std::array<Byte, 4>{1, 0, 1, 0}));
    gScript.fails = true;
    EXPECT_THROW(procs[0](data, 1, 2, 3), std::runtime_error);
    release(data);
    EXPECT_EQ(gScript.deleted, 1);
}

template <class Wrapper>
CKUBError Fill(const char* name, Wrapper& wrapper) {
    wrapper = Hear<Wrapper>(name, wrapper);
    return {};
}

struct Tiles : CQRMVirtualImageIteratorData, CountsItsEnd {
    CKUBError GetTile(CQRMVirtualImageTile& tile) override { return Fill("GetTile", tile); }
};

struct Producer : CQRMVirtualImageProducerData, CountsItsEnd {
    CKUBError Produce(CQRMImage& image, U32 a, Word v1, Word v2, Word v3, CQRMVirtualImageIterator& iterator, Word v4,
                      U32* n) override {
        iterator = Hear<CQRMVirtualImageIterator>("Produce", image, a, v1, v2, v3, iterator, v4, *n);
        *n = 8;
        return {"partly", "TEST"};
    }
    CKUBError GetExistingCompressionParams(CQRMConstDictionary& params) override { return Fill("Params", params); }
    CKUBError IsJPEGProgressive(bool& progressive) override { return progressive = !progressive, CKUBError(); }
    CKUBError GetExistingCompressionStream(CKUBSimpleStream& stream) override { return Fill("Stream", stream); }
};

TEST_F(ClientCallbacks, OfAVirtualImageHandOverWhatTheClientFilledIn) {
    using I = QRMNewVirtualImageInterface;
    const auto iterator = Capture(I::NewVirtualImageIterator);
    const auto producer = Capture(I::NewVirtualImageProducer);
    EXPECT_EQ(CQRMNewVirtualImage::NewVirtualImageIterator(std::make_unique<Tiles>()), made);
    EXPECT_EQ(CQRMNewVirtualImage::NewVirtualImageProducer(std::make_unique<Producer>()), made);
    const auto [tiles, getTile, releaseTiles] = *iterator;
    const auto [data, produce, getParams, getStream, release, isProgressive] = *producer;

    const struct {
        const char* name;
        Client client;
        GetHandleProc proc;
    } fills[] = {{"GetTile", tiles, getTile}, {"Params", data, getParams}, {"Stream", data, getStream}};
    for (const auto& fill : fills) {
        ExpectHandedOver([&] { return fill.proc(fill.client, &output) ? nullptr : output; });
        EXPECT_HEARD(fill.name, nullptr);
    }
    EXPECT_TRUE(!isProgressive(data, &number) && number == 1);

    Handle image = a;
    EXPECT_EQ(TextOf(produce(data, &image, 1, 2, 3, 4, &output, 5, &number)), "partly");
    EXPECT_HEARD("Produce", a, 1, 2, 3, 4, nullptr, 5, 0);
    EXPECT_TRUE(image == a && output == kept && number == 8);

    gScript.fails = true;
    EXPECT_EQ(TextOf(produce(data, &image, 1, 2, 3, 4, &output, 5, &number)), "client failed");
    EXPECT_TRUE(!image && !output && number == 0);
    output = a;
    EXPECT_EQ(TextOf(getStream(data, &output)), "client failed");
    EXPECT_EQ(output, a);
    EXPECT_EQ(TextOf(getTile(tiles, &output)), "client failed");
    EXPECT_EQ(output, nullptr);

    EXPECT_EQ(gScript.deleted, 0);
    releaseTiles(tiles);
    release(data);
    Withhold<I>();
    EXPECT_EQ(CQRMNewVirtualImage::NewVirtualImageIterator(std::make_unique<Tiles>()), nullptr);
    EXPECT_EQ(CQRMNewVirtualImage::NewVirtualImageProducer(std::make_unique<Producer>()), nullptr);
    EXPECT_EQ(gScript.deleted, 4);
}

/// The test's own idea of a proc's type: it takes exactly these arguments.
template <class Result = Word, class... Arguments>
Result RunProc(EntryPoint proc, Arguments... arguments) {
    return Method<void, Result(Arguments...)>::FromEntryPoint(proc)(arguments...);
}

constexpr Flag kHighTrue = 0x100, kFalse = 0;

struct Events : CQRMFlattenerEventsHandler {
    bool OnImage(const CQRMImage& image) override { return Hear("OnImage", image); }
    bool OnEvent5(U32 value) override { return Hear("OnEvent5", value); }
    ContainerRef OnEvent6() override { return Hear<ContainerRef>("OnEvent6"); }
    ContainerRef OnEvent7(U32 value) override { return Hear<ContainerRef>("OnEvent7", value); }
    ContainerRef OnPaint(U32 value, const CQRMPaint& paint) override {
        return Hear<ContainerRef>("OnPaint", value, paint);
    }
    U32 OnDictionary(const CQRMConstDictionary& dictionary, U32 a, U32 b, ContainerRef& p, ContainerRef& q) override {
        q = ContainerRef(dictionary.GetHandle());
        p = Hear<ContainerRef>("OnDictionary", dictionary, a, b);
        return 9;
    }
    ContainerRef OnEvent10() override { return Hear<ContainerRef>("OnEvent10"); }
};

TEST_F(ClientCallbacks, OfAnEventsHandlerClearTheirOutputsAndNeedNoHandler) {
    Events events;
    std::vector<EntryPoint> table;
    Client client = nullptr;
    Answer(QRMFlatSettingsInterface::SetFlattenerEventsHandler20, [&](Handle, const EntryPoint* procs, Client given) {
        table.assign(procs, procs + 20);
        client = given;
        return Error();
    });
    CQRMFlatSettings(a).SetFlattenerEventsHandler(&events);
    for (size_t i = 0; i < table.size(); ++i) EXPECT_EQ(bool(table[i]), i >= 4 && i <= 10) << i;

    Handle second = nullptr;
    const struct {
        std::string heard;
        std::function<Error(Client)> call;
        U32 number;
        bool givesObject;
    } cases[] = {
        {Describe("OnImage", {a}), [&](Client c) { return RunProc<Error>(table[4], a, c, &number); }, 1, false},
        {"OnEvent5 3", [&](Client c) { return RunProc<Error>(table[5], 3u, c, &number); }, 1, false},
        {"OnEvent6", [&](Client c) { return RunProc<Error>(table[6], c, &output); }, 0, true},
        {"OnEvent7 3", [&](Client c) { return RunProc<Error>(table[7], 3u, c, &output); }, 0, true},
        {Describe("OnPaint", {3, a}), [&](Client c) { return RunProc<Error>(table[8], 3u, a, c, &output); }, 0, true},
        {"OnEvent10", [&](Client c) { return RunProc<Error>(table[10], c, &output); }, 0, true},
        {Describe("OnDictionary", {a, 3, 4}),
         [&](Client c) { return RunProc<Error>(table[9], a, 3u, 4u, c, &number, &output, &second); }, 9, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.heard);
        const auto call = [&] { return c.call(client) ? nullptr : output; };
        c.givesObject ? ExpectHandedOver(call) : void(call());
        EXPECT_EQ(gScript.heard, c.heard);
        EXPECT_EQ(number, c.number);
        EXPECT_EQ(second, c.number == 9 ? a : nullptr);

        for (const bool fails : {false, true}) {
            std::tie(number, output) = std::tuple(c.number, c.givesObject ? b : nullptr);
            gScript.fails = fails;
            EXPECT_EQ(TextOf(c.call(fails ? client : nullptr)), fails ? "client failed" : "none");
            EXPECT_TRUE(!number && !output && !second);
        }
        gScript = {.result = kept};
    }
}

// The procs of a segment that pass three words on, with their places in the manager's table.
// clang-format off
#define WORD_PROCS(X)                                                                                                  \
    X(9, NewPath) X(15, ClosePath) X(17, Clip) X(18, EOClip) X(19, ClipPath) X(21, PortOperation21)                    \
    X(24, RemoveAlphaServer) X(26, EndTransparencyGroup) X(27, SetOverPrint) X(28, SetBlendingMode) X(29, GSave)       \
    X(30, GRestore) X(33, Concat) X(36, SetLineDash) X(37, SetLineCap) X(38, SetLineJoin) X(42, Fill) X(43, EOFill)    \
    X(44, FillPath) X(45, Stroke) X(46, StrokePath) X(47, Image) X(48, Show) X(49, ShowNoList) X(50, TextClip)         \
    X(51, TextClipNoList) X(52, ShadingFill) X(53, BeginGroup) X(54, EndGroup) X(58, SetRenderIntent)
// clang-format on
#define POINT_PROCS(X) X(10, MoveTo) X(11, RMoveTo) X(12, LineTo) X(31, Translate) X(32, Scale)
#define NUMBER_PROCS(X) X(34, Rotate) X(35, SetLineWidth) X(39, SetMiterLimit)

struct Segment : CRXExternalColorConvSegment, CountsItsEnd {
    explicit Segment(CRXLineSegment next = {}) : CRXExternalColorConvSegment({1, 2, 3, 4}, std::move(next)) {}

#define HEARS(Result, Name, parameters, ...)                                                                           \
    Result Name parameters override { return Hear<Result>(#Name __VA_OPT__(, ) __VA_ARGS__); }
#define WORDS(place, Name) HEARS(Word, Name, (Word a, Word b, Word c), a, b, c)
#define POINT(place, Name) HEARS(Word, Name, (float x, float y), x, y)
#define NUMBER(place, Name) HEARS(Word, Name, (float x), x)
    // clang-format off
    WORD_PROCS(WORDS) POINT_PROCS(POINT) NUMBER_PROCS(NUMBER)
    HEARS(CRXLineSegment, Clone, ())
    HEARS(Word, SetNextSegment, (CRXLineSegment a), a)
    HEARS(bool, OverridesMethod, (U32 a), a)
    HEARS(CRXLineSegment, GetNextSegmentForMethod, (U32 a), a)
    HEARS(Word, Initialize, (CRXLineSegment a, CRXLineSegmentList b, CRXLineMgr c, CQRMPort d), a, b, c, d)
    HEARS(Word, CurveTo, (float a, float b, float c, float d, float e, float f), a, b, c, d, e, f)
    HEARS(Word, CurveToV, (float a, float b, float c, float d), a, b, c, d)
    HEARS(Word, Rect, (float a, float b, float c, float d), a, b, c, d)
    HEARS(Word, PortOperation20, (Word a, Word b, bool c, bool d), a, b, c, d)
    HEARS(Word, SetAlpha, (Word a, bool b), a, b)
    HEARS(Word, SetAlphaServer, (const CQRMPaint& a, bool b, Word c), a, b, c)
    HEARS(Word, StartTransparencyGroup, (bool a, Word b, Word c), a, b, c)
    HEARS(Word, SetStrokeAdjust, (bool a), a)
    HEARS(Word, SetColorServer, (const CQRMPaint& a, bool b, Word c), a, b, c)
    HEARS(Word, SetColorConvertOptions, (const CQRMConstDictionary& a), a)
    HEARS(CQRMConstDictionary, GetColorConvertOptions, ())
    HEARS(Word, SetOverPrintMode, (bool a), a)
    HEARS(CQRMPaint, ConvertPaint, (const CQRMPaint& a, bool b, bool c, Word d), a, b, c, d)
    HEARS(CQRMPaint, WillConvert, (const CQRMPaint& a, bool b, bool* c), a, b, c && (*c = true))
    HEARS(CQRMColorSpace, WillConvertColorSpace, (const CQRMColorSpace& a, bool b, bool* c), a, b, c && (*c = true))
    HEARS(bool, UsesQRMColorConversion, (const CQRMColorSpace& a), a)
    HEARS(Word, ConvertColors, (const CQRMColorSpace& a, const CQRMColorSpace& b, U32 c, Word d, U32 e, Word f, U32 g,
                                Word h), a, b, c, d, e, f, g, h)
    HEARS(Word, ConvertOneColor, (CQRMColorSpace a, const CQRMColorSpace& b, Word c, Word d, Word e), a, b, c, d, e)
    HEARS(bool, GetCurrentOverPrint, ())
    HEARS(Byte, GetCurrentOverPrintMode, ())
    HEARS(bool, CloneToNewCSPossible, (const CQRMPaint& a), a)
    HEARS(bool, WillHandleAlphaChannels, ())
    // clang-format on
};

struct ExternalSegments : ClientCallbacks {
    /// Makes a segment in front of `b`, and copies its tables as the manager must.
    ExternalSegments() {
        Answer(NewRXLineSegmentInterface::NewExternalRXColorConvSegment,
               [this](Client given, Word, Word, U32, U32, BlockAddress portTable, BlockAddress colorTable) {
                   client = given;
                   port = *static_cast<const RXClientPortTable*>(portTable);
                   color = *static_cast<const RXClientColorConvTable*>(colorTable);
                   return made;
               });
        segment = NewRXLineSegment::NewExternalRXColorConvSegment(std::make_unique<Segment>(CRXLineSegment(b)));
    }
    ~ExternalSegments() override { RunProc<void>(port.procs[0], client); }

    /// The proc reaches its operation; and when that throws, it reports so once and gives 0.
    template <class Result = Word, class... Arguments>
    Result Expect(const std::string& heard, EntryPoint proc, Arguments... arguments) {
        gScript.fails = true;
        EXPECT_FALSE(RunProc<Result>(proc, client, arguments...)) << heard;
        EXPECT_EQ(TakeReports(), std::vector<std::string>{"client failed"}) << heard;
        gScript.fails = false;
        gScript.heard.clear();
        const Result result = RunProc<Result>(proc, client, arguments...);
        EXPECT_EQ(gScript.heard, heard);
        return result;
    }

    Client client = nullptr;
    RXClientPortTable port{};
    RXClientColorConvTable color{};
    CRXLineSegment segment;
};

TEST_F(ExternalSegments, EachProcOfThePortTableReachesItsOwnOperation) {
    const auto& p = port.procs;
    const Word w1 = 1, w2 = 2, w3 = 3;
#define X(place, Name) EXPECT_EQ(Expect(#Name " 1 2 3", p[place], w1, w2, w3), 1u);
    WORD_PROCS(X)
#undef X
#define X(place, Name) Expect(#Name " 1.5 2", p[place], 1.5f, 2.f);
    POINT_PROCS(X)
#undef X
#define X(place, Name) Expect(#Name " 1.5", p[place], 1.5f);
    NUMBER_PROCS(X)
#undef X
    ExpectHandedOver([&] { return Expect<Handle>("Clone", p[1]); });
    Expect(Describe("SetNextSegment", {a}), p[2], a);
    EXPECT_TRUE(Expect<bool>("OverridesMethod 7", p[3], 7u));
    EXPECT_EQ(Expect<Handle>("GetNextSegmentForMethod 7", p[4], 7u), kept);
    Expect(Describe("Initialize", {a, b, kept, made}), p[5], a, b, kept, made);
    Expect("CurveTo 1 2 3 4 5 6", p[13], 1.f, 2.f, 3.f, 4.f, 5.f, 6.f);
    Expect("CurveToV 1 2 3 4", p[14], 1.f, 2.f, 3.f, 4.f);
    Expect("Rect 1 2 3 4", p[16], 1.f, 2.f, 3.f, 4.f);
    Expect("PortOperation20 1 2 1 0", p[20], w1, w2, kHighTrue, kFalse);
    Expect("SetAlpha 2 1", p[22], w2, kHighTrue);
    Expect(Describe("SetAlphaServer", {a, true, 3}), p[23], a, w3);
    Expect("StartTransparencyGroup 1 2 3", p[25], kHighTrue, w2, w3);
    Expect("SetStrokeAdjust 1", p[40], kHighTrue);
    Expect(Describe("SetColorServer", {a, true, 3}), p[41], a, w3);
    Expect(Describe("SetColorConvertOptions", {a}), p[55], a);
    Expect("GetColorConvertOptions", p[56], &output);
    EXPECT_EQ(output, kept);
    Expect("SetOverPrintMode 1", p[57], kHighTrue);
}

TEST_F(ExternalSegments, EachProcOfTheColourTableReachesItsOwnOperation) {
    const auto& p = color.procs;
    const Word w4 = 4, w6 = 6, w8 = 8;
    ExpectHandedOver([&] {
        return Expect(Describe("ConvertPaint", {a, 1, 0, 4}), p[1], &output, a, kHighTrue, kFalse, w4), output;
    });
    ExpectHandedOver([&] {
        return Expect(Describe("WillConvert", {a, 1, 1}), p[2], &output, a, kHighTrue, &number), output;
    });
    EXPECT_EQ(std::exchange(number, 0), 1u);
    ExpectHandedOver([&] {
        return Expect(Describe("WillConvertColorSpace", {a, 0, 0}), p[3], &output, a, kFalse, (Flag*)nullptr), output;
    });
    Expect(Describe("ConvertColors", {a, b, 3, 4, 5, 6, 7, 8}), p[5], a, b, 3u, w4, 5u, w6, 7u, w8);
    Expect(Describe("ConvertOneColor", {a, b, 4, 6, 8}), p[6], a, b, w4, w6, w8);

    std::array<U32, 5> answers;
    answers.fill(~0u);
    Expect(Describe("UsesQRMColorConversion", {a}), p[4], &answers[0], a);
    Expect("GetCurrentOverPrint", p[7], &answers[1]);
    Expect("GetCurrentOverPrintMode", p[8], &answers[2]);
    Expect(Describe("CloneToNewCSPossible", {a}), p[9], &answers[3], a);
    Expect("WillHandleAlphaChannels", p[10], &answers[4]);
    EXPECT_EQ(answers, (std::array<U32, 5>{1, 1, 1, 1, 1}));

    RunProc<void>(p[0], std::exchange(client, nullptr));
    EXPECT_EQ(gScript.deleted, 1);
}

TEST_F(ExternalSegments, ThreeProcsAskTheNextSegmentAndReportThatThereIsNone) {
    TakeCalls();
    Answer(RXLineSegment::GetOverPrint, [](Handle, Flag* answer) { return *answer = kHighTrue, NewTestError(); });
    AnswerWith(RXLineSegment::GetColorServer, a);
    AnswerWith(RXLineSegment::GetAlphaServer, kept);
    Handle alpha = nullptr;
    RunProc(port.procs[6], client, &number);
    RunProc(port.procs[7], client, &output);
    RunProc(port.procs[8], client, &alpha);
    EXPECT_TRUE(Called(RXLineSegment::GetOverPrint, b, kAny));
    EXPECT_TRUE(number == 1 && output == a && alpha == kept);
    EXPECT_TRUE(TakeReports().empty());

    Segment last;
    RunProc(port.procs[6], Client(&last), &number);
    RunProc(port.procs[7], Client(&last), &output);
    EXPECT_EQ(TakeReports(), std::vector<std::string>(2, "Missing Interface"));
}

TEST_F(ExternalSegments, OwnTheirClientOnceTheyAreMade) {
    using I = NewRXLineSegmentInterface;
    EXPECT_TRUE(Called(I::NewExternalRXColorConvSegment, client, 1, 2, 3, 4, kAny, kAny));
    EXPECT_TRUE(port.size == 480 && color.size == 96);
    EXPECT_TRUE(segment.GetHandle() == made && segment.GetTable<RXLineSegment>() && !segment.GetTable<QRMPort>());
    EXPECT_EQ(ReferenceCount(made), 2);
    EXPECT_EQ(gScript.deleted, 0);

    EXPECT_EQ(
        MessageOf([&] { NewRXLineSegment::NewExternalRXLineSegment(std::make_unique<Segment>(CRXLineSegment(a))); }),
        "null RXLineSegment passed to CRXLineSegment constructor");
    EXPECT_TRUE(Called(I::NewExternalRXLineSegment, kAny, a, kAny));
    EXPECT_EQ(gScript.deleted, 1);
}

TEST(ExternalSegment, IsNotMadeWithoutItsInterface) {
    InProcessOfItsOwn([] {
        gScript = {};
        EXPECT_EQ(MessageOf([] { NewRXLineSegment::NewExternalRXLineSegment(std::make_unique<Segment>()); }),
                  "couldn't construct NewRXLineSegment");
        EXPECT_EQ(gScript.deleted, 1);
    });
}

} // namespace
} // namespace ClientCallbacksTest
} // namespace recording
