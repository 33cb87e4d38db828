/*
 * Feeds markup to the text renderer and compares the outcome with expected values: first the
 * parsed tree, then its layout, then its pixels. A derived renderer opens the tree and the style
 * stack to the tests and logs the hooks that parsing calls. For the tree, one function walks the
 * boxes recursively and hands the paragraphs to another, so a whole document becomes one string to
 * compare. The layout and drawing tests parse first, then lay out or draw, largely at scales 1 and
 * 2, against rectangles and pixels worked out here.
 */
#include "text/GxTextElements.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>

namespace MarkupTest {
namespace {

using Box = CGxTextRenderer::CTextBox;
using Paragraph = CGxTextRenderer::CParagraph;

/// Knows the tag OWN, which may hand back an object, and takes a condition with the attribute "yes" for true.
struct Renderer : CGxTextRenderer {
    using CGxTextRenderer::mRoot;
    using CGxTextRenderer::mStyleStack;

    // Parses in the body, where log, picture and changes are already constructed and the overrides
    // below take effect, so the hooks are recorded from the first tag on.
    explicit Renderer(const std::string& text = {}) {
        if (!text.empty()) Parse(text.c_str());
    }
    // Logs a slash for a closing tag, the name, and the attributes as (name:value). Setting object
    // to &picture only lends it, since picture stays a member of this renderer.
    bool bHandleTag(CTag& tag, CGxTextObject*& object) override {
        log << (tag.bClosing ? "/" : "") << tag.sName.View();
        for (const auto& attribute : tag.oAttributes)
            log << '(' << attribute.sName.View() << ':' << attribute.sValue.View() << ')';
        log << ' ';
        if (tag.sGetAttribute("OBJECT") == "1") object = &picture;
        return tag.nHash == nGxHashName("own");
    }
    bool bHandleScript(CTag&, CGxString& script) override { return log << '{' << script.View() << "} ", true; }
    // An absent attribute yields the default "no", so IF c is false. A bare yes has an empty
    // value, which differs from "no" and counts as true.
    bool bEvaluateCondition(CTag& tag) override { return tag.sGetAttribute("yes", "no") != "no"; }
    void OnContentChanged() override { ++changes; }

    // Child 0 of the root is the paragraph in front of the first box, so the tests below find that
    // box at 1. A wrong index or a paragraph at that index throws.
    Box& Child(size_t index) { return dynamic_cast<Box&>(*mRoot->oChildren.at(index)); }

    CGxTextObjectSimpleFrameBuffer picture{"picture", nullptr};
    std::ostringstream log;
    int changes = 0;
};

/// Control characters show as $ (end), ^ (tab stops), / (break) and _ (space). Behind the text come the runs but a
/// first one of the base style, the breaks and the objects, each with its position.
void Describe(std::ostream& out, const Paragraph& paragraph) {
    out << '[';
    // The lookup by c - 1 needs the control codes to be 1 to 4 in the order end, tab stops, break,
    // space. A raw character 3 in the markup therefore shows as a slash, like a parsed BR.
    for (const char c : paragraph.sGetText()) out << (c >= TEXT_END && c <= TEXT_NBSP ? "$^/_"[c - 1] : c);
    for (const CGxTextStyle& run : paragraph.oRuns) {
        // Size and colour are not looked at here, so a first p run that differed from the base
        // style in those alone would not show in the dump.
        if (run.nStart == 0 && run.sName.View() == "p" && run.nIndent == 0 && !(run.nFlags & run.kUnderline)) continue;
        out << ' ' << run.sName.View() << '@' << run.nStart;
        if (run.fSize != 10) out << ",size" << run.fSize;
        // Colours print with red in the lowest byte: red gives ff0000ff, and BG 1, 2, 3 gives
        // bgff030201. std::dec must follow, because the stream keeps its base for later numbers.
        if (run.nColor != 0xFFFFFFFF) out << ",fg" << std::hex << run.nColor << std::dec;
        if (run.nBackgroundColor) out << ",bg" << std::hex << run.nBackgroundColor << std::dec;
        if (run.nAlign != EGxAlign::kLeft) out << ",align" << int(run.nAlign);
        if (run.nIndent) out << ",indent" << run.nIndent;
        if (run.nFlags & run.kUnderline) out << ",under";
        if (!run.sHref.View().empty()) out << ',' << run.sHref.View();
    }
    for (const auto& flow : paragraph.oFlowBreaks)
        out << " break@" << flow.nPos << ',' << flow.nKind << ',' << flow.nValue << ',' << flow.nFlags;
    for (const auto& object : paragraph.oObjects)
        out << " object@" << object.nPos << ',' << object.nBorder << ',' << int(object.nAlign) << ','
            << object.nElevation;
    out << ']';
}

void Describe(std::ostream& out, const Box& box) {
    if (const auto& in = box.anInsets; in != std::array{0, 0, 0, 0})
        out << "insets" << in[0] << ',' << in[1] << ',' << in[2] << ',' << in[3] << ' ';
    if (box.nFill || box.nStroke) out << std::hex << "fill" << box.nFill << " stroke" << box.nStroke << std::dec << ' ';
    if (box.nHAlign != EGxAlign::kLeft || box.nVAlign != EGxAlign::kTop)
        out << "align" << int(box.nHAlign) << int(box.nVAlign) << ' ';
    // The two lists are told apart by address. Commands marked over have a list of their own, so a
    // LINE over written before a RECT still prints behind it.
    for (const auto* commands : {&box.oCommands, &box.oOverCommands})
        for (const auto& command : *commands) {
            out << (commands == &box.oCommands ? "draw" : "over") << command.nKind;
            for (int i = 0; i < 4; ++i) out << ',' << command.anCoordinates[i] << (command.abPercent[i] ? "%" : "");
            out << ',' << std::hex << command.nColor << std::dec << ' ';
        }
    for (const auto& child : box.oChildren) {
        // bIsTextBox() decides the type for both static_casts: whatever is not a box is taken for
        // a paragraph.
        if (!child->bIsTextBox()) {
            Describe(out, static_cast<const Paragraph&>(*child));
            continue;
        }
        Describe(out << '{', static_cast<const Box&>(*child));
        out << '}';
    }
}

std::string Document(const Renderer& renderer) {
    std::ostringstream out;
    Describe(out, *renderer.mRoot);
    return out.str();
}

std::string Repeated(const std::string& text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

// Unfinished markup has fixed results here: a lone opening bracket at the end is dropped, but a u
// tag without its closing bracket still starts an underlined run. In the nested IF rows, the inner
// condition may lie in a skipped part. Its else and end must still be matched to it, or the outer
// else would be missed and the result would not be EF.
TEST(Markup, BuildsTheDocument) {
    // Each row holds markup and its dump. An ampersand that starts no known entity is dropped, and
    // line ends vanish while a tab stays. An object takes up one character of the text, printed as
    // a space, so three objects behind an a stand at 1, 2 and 3.
    const std::pair<const char*, const char*> cases[] = {
        {"a&b &AMP;&lt;&gt;&nbsp;\r\n\t\3&am", "[ab &<>_\t/am$]"},
        {"x<", "[x$]"},
        {"\"$$$/Test/Markup=Hello\" \"you\"", "[Hello \"you\"$]"},
        {"x<u", "[x$ u@1,under]"},
        // Styles
        {"<u>x</U>y", "[xy$ u@0,under p@1]"},
        {"<u>x</i>y", "[xy$ u@0,under u@1,under]"},
        {"<u></u>y", "[y$ p@0,under]"},
        {"x</p>y", "[x$][y$]"},
        {"<h1>T</h1>x<h2>U</h2><h3>", "[T$ h1@0,size28][x$][U$ h2@0,size20][ h3@0,size16]"},
        {"x<foo>y</foo>z", "[x$][y$ FOO@0,size14][z$]"},
        {"<b>no pack", "[no pack$ B@0,size14]"},
        {"<h1>a<u>b</u>c", "[abc$ h1@0,size28 u@1,size28,under h1@2,size28]"},
        {"x<blockquote>y<blockquote>z", "[xyz$ blockquote@1,indent20 blockquote@2,indent40]"},
        {"x<blockquote><right>y", "[xy$ right@1,align1,indent40]"},
        {"<a href=\"to here\">x<FG red>y<u>z",
         "[xyz$ a@0,fgffff0000,under,to here fg@1,fgff0000ff,under,to here u@2,fgff0000ff,under]"},
        {"<BG 1, 2, 3>x<FG what>y</fg>z", "[xyz$ bg@0,bgff030201 fg@1,fg0,bgff030201 bg@2,bgff030201]"},
        // Flow breaks
        {"a<BR><tab><X 5><Y -7%><X no>", "[a////$ break@1,0,0,0 break@2,1,0,0 break@3,2,5,0 break@4,3,-7,1]"},
        {"<SETTAB><SETTAB 8><SETTAB 9%><RESETTABS>", "[^^^^ break@0,4,0,0 break@1,4,8,1 break@2,4,9,3 break@3,5,0,0]"},
        {"<center><TAB>", "[ center@0,align2]"},
        // Boxes and their commands
        {"<BORDER 5>", "insets5,5,5,5 []"},
        {"<BORDER\r\n1 2>", "insets1,2,1,2 []"},
        {"<BORDER 1 x 3>", "insets1,0,3,0 []"},
        {"<BORDER 1 2 3 4 5>", "insets1,2,3,4 []"},
        {"<BORDER 1><BORDER>", "[]"},
        {"<LINE over 0 0 100% 0 255, 0,0><RECT 1 2 3 4 what><FILLRECT 1% -2 3 4% blue>",
         "draw1,1,2,3,4,0 draw2,1%,-2,3,4%,ffff0000 over0,0,0,100%,0,ff0000ff []"},
        {"<LINE><LINE over><LINE 0 0 10><LINE 0 0 1 1><LINE 0 x 1 1 red>", "[]"},
        {"a<TEXTBOX fill=red stroke=blue halign=RIGHT valign=center border=\"1 2\">b</TEXTBOX>c</TEXTBOX>",
         "[ac$]{insets1,2,1,2 fillff0000ff strokeffff0000 align12 [b$]}"},
        {"<u><TEXTBOX halign=center valign=bottom><TEXTBOX></TEXTBOX><BORDER 3>b",
         "[$ u@0,under]{insets3,3,3,3 align24 [b$ u@0,under]{[ u@0,under]}}"},
        {"<TEXTBOX position=bogus>a", "[a$]"},
        // Conditions
        {"<IF c>A<else>B</if>C", "[BC$]"},
        {"<IF yes>A<ELSE>B</IF>C", "[AC$]"},
        {"<IF c>A</if>B<IF yes>C</if>D<else>", "[BCD$]"},
        {"<IF c>A<if yes>B<else>C</if>D<else>E</if>F", "[EF$]"},
        {"<IF yes>A<if yes>B<else>C</if>D<else>E</if>F", "[ABDF$]"},
        {"<IF c>A<else>B<else>C</if>", "[C$]"},
        {"<IF c>A</if >B", "[>B$]"},
        {"x<IF c>A<else >B", "[x$]"},
        {"<IF yes>A<else>B", "[A$]"},
        // Objects and scripts
        {"a<OWN object=1><own object=1 border=2 align=top elevation=-3><OWN object=1 border=x align=center></own><IMG "
         "src=res:none>",
         "[a   $ object@1,4,4,0 object@2,2,3,-3 object@3,4,2,0]"},
        {"a<GANTRIXSCRIPT>x < 1</gantrixscript>b", "[ab$]"},
        {"<GANTRIXSCRIPT>x</GANTRIXCRIPT>", "[x$][]"},
    };
    for (const auto& [text, document] : cases) EXPECT_EQ(Document(Renderer(text)), document) << text;
}

TEST(Markup, OffersADerivedClassItsTagsAndScripts) {
    const Renderer renderer("<own a=1 B = \"x y\"\n c d><BR><FG red></FG><TEXTBOX></TEXTBOX><IF yes></IF></u x=1>"
                            "<GANTRIXCRIPT>\n&lt;<u></GANTRIXCRIPT>"
                            "<IF yes><GANTRIXSCRIPT>1</GANTRIXSCRIPT><else></if><GANTRIXSCRIPT>2</GANTRIXSCRIPT>");
    // The tag name arrives in capitals, while attribute names keep their case, and "c d" without
    // an equals sign is one name with an empty value. BR, the opening FG, TEXTBOX and IF do not
    // reach the hook. A script arrives raw, with entities and tags unresolved.
    EXPECT_EQ(renderer.log.str(), "OWN(a:1)(B:x y)(c d:) /FG /U {\n&lt;<u>} {1} {2} ");
    bool hasName = false;
    EXPECT_EQ(CGxTextRenderer::CTag("if", hasName).nHash, 0x0022FDE9u);
}

TEST(Markup, AppendsUntilItIsCleared) {
    Renderer renderer("ab");
    EXPECT_FALSE(renderer.Parse("c<>lost"));
    // The empty tag makes the parse fail, but the c before it stays. Continuing the text removed
    // the end mark of the first parse, and the failed one sets none, hence no $.
    EXPECT_EQ(Document(renderer), "[abc]");
    EXPECT_TRUE(renderer.Parse("d<TEXTBOX><u>"));
    EXPECT_TRUE(renderer.Parse("e"));
    EXPECT_EQ(Document(renderer), "[abcd$]{[e$ u@0,under]}");

    renderer.Clear();
    EXPECT_EQ(renderer.changes, 4);
    EXPECT_EQ(renderer.mStyleStack.size(), 1u);
    // With its style removed, u is treated like an unknown name. Those get size 14 in the table
    // above, but with H4 gone as well the fallback is size 16, as for h3.
    for (const char* name : {"H4", "u", "p"}) renderer.RemoveStyle(name);
    renderer.Parse("<u>x<p>y");
    EXPECT_EQ(Document(renderer), "[x$ U@0,size16][y$]");
}

TEST(Markup, HostileTextsStayInProportion) {
    const auto canvas = CGxSimpleFrameBuffer::poCreate(8, 8, 4, false);
    Renderer nested(Repeated("<TEXTBOX>", 20'000));
    nested.Draw(canvas.get(), {0, 0, 8, 8}, nullptr, nullptr, false, false);
    int depth = 0;
    // Child 0 of a box is its paragraph and child 1 the box nested in it. The innermost box has no
    // second child, which ends the walk.
    for (const Box* box = nested.mRoot.get(); box->oChildren.size() > 1; ++depth)
        box = static_cast<const Box*>(box->oChildren[1].get());
    EXPECT_EQ(depth, 256);

    // Copied for every tag, this link would take 20 GB.
    const Renderer link("<a href=" + std::string(1'000'000, 'x') + ">" + Repeated("<FG 0>", 20'000));
    // Compares addresses, since copies would have equal contents too. Entry 0 of the stack is the
    // base style and entry 1 the link, whose characters the last FG must still share.
    EXPECT_EQ(link.mStyleStack.back().sHref.View().data(), link.mStyleStack[1].sHref.View().data());
}

CGxRect LaidOut(Box& box, const CGxRect& rect, int scale = 1, bool force = false) {
    int32_t y = rect.top;
    box.Layout(rect, y, nullptr, force, scale);
    return box.rcBounds;
}

TEST(TextLayout, PlacesBoxesAtBothScalesAndAfterAMove) {
    struct Case {
        const char* markup;
        CGxRect bounds; ///< in (0, 0, 200, 100)
    };
    // In the frame of 200 by 100, R10 with W25% ends at 190 and is 50 wide, so it starts at 140.
    // Without a side the box is centred even if too wide: (200 - 300) / 2 gives -50. In the last
    // row the inner box starts at 10 + 40 and is 50 wide, so it extends the outer bounds to 100.
    const Case cases[] = {
        {"<TEXTBOX>x", {0, 0, 200, 100}},
        {"<TEXTBOX position=\"L10 T20 W50 H30\" border=7>x", {10, 20, 60, 50}},
        {"<TEXTBOX position=\"R10 B10% W25% H30\">", {140, 60, 190, 90}},
        {"<TEXTBOX position=\"L10 R30 T5 B5\">", {10, 5, 170, 95}},
        {"<TEXTBOX position=\"W300 H20\">", {-50, 40, 250, 60}},
        {"<TEXTBOX position=\"L10 T20 W50 H30\"><TEXTBOX position=\"L40 T0 W100% H50%\">", {10, 20, 100, 50}},
    };
    const auto placed = [](CGxRect r, int scale, int x, int y) {
        return CGxRect{r.left * scale + x, r.top * scale + y, r.right * scale + x, r.bottom * scale + y};
    };
    for (const Case& c : cases)
        for (const int scale : {1, 2}) {
            Renderer renderer(c.markup);
            const CGxRect frame{0, 0, 200, 100}, moved = placed(frame, scale, 10, -20);
            EXPECT_EQ(LaidOut(*renderer.mRoot, placed(frame, scale, 0, 0), scale), placed(c.bounds, scale, 0, 0))
                << c.markup;
            // rcGetBounds() answers for the moved frame, yet the child must keep its old bounds
            // until the next Layout() moves it.
            EXPECT_EQ(renderer.mRoot->rcGetBounds(moved, false, scale), placed(c.bounds, scale, 10, -20)) << c.markup;
            EXPECT_EQ(renderer.Child(1).rcBounds, placed(c.bounds, scale, 0, 0)) << c.markup;
            LaidOut(*renderer.mRoot, moved, scale);
            EXPECT_EQ(renderer.Child(1).rcBounds, placed(c.bounds, scale, 10, -20)) << c.markup;
        }

    Renderer bare("<TEXTBOX position=\"L10 B20\">x");
    EXPECT_EQ(LaidOut(*bare.mRoot, {0, 0, 200, 100}), (CGxRect{10, 80, 11, 81}));
    // The second frame differs in height alone and force is false, so a changed height must be
    // enough to place a box anew that hangs on the bottom edge.
    EXPECT_EQ(LaidOut(*bare.mRoot, {0, 0, 200, 150}), (CGxRect{10, 130, 11, 131}));

    Renderer empty("<BORDER -2147483648>x");
    LaidOut(*empty.mRoot, {0, 0, 9, 9}, 2);
    // kNoBounds is a marker and not a place, so it has to come through even a move by INT32_MAX
    // unchanged.
    empty.mRoot->Offset({INT32_MAX, -5});
    EXPECT_EQ(empty.mRoot->rcBounds, Box::kNoBounds);
}

// Paragraphs get no bounds from the layout, so the test gives them some.
TEST(TextLayout, AlignsParagraphsAndFindsTheirActiveElements) {
    // Corners for a paragraph of 40 by 10 in a frame of 200 by 100. Centred gives (200 - 40) / 2 =
    // 80. With a border of 4, right gives 200 - 4 - 40 = 156 and the vertical centre 4 + (92 - 10)
    // / 2 = 45.
    const std::pair<const char*, GxPoint> cases[] = {
        {"", {0, 0}},
        {"halign=center valign=bottom", {80, 90}},
        {"halign=right valign=center border=4", {156, 45}},
        {"position=\"R10 B20\"", {150, 70}},
    };
    for (const auto& [attributes, corner] : cases) {
        Renderer renderer(std::string("<TEXTBOX ") + attributes + ">x");
        Paragraph& paragraph = *renderer.Child(1).poCurrentParagraph;
        paragraph.rcBounds = {5, 5, 45, 15};
        // The caret starts at the paragraph's corner, so the layout must shift both by the same
        // amount for the check below to hold.
        paragraph.oCaretMoves.push_back({0, 5, 5});
        LaidOut(*renderer.mRoot, {0, 0, 200, 100});
        EXPECT_EQ(paragraph.rcBounds, (CGxRect{corner[0], corner[1], corner[0] + 40, corner[1] + 10})) << attributes;
        EXPECT_EQ((GxPoint{paragraph.oCaretMoves[0].x, paragraph.oCaretMoves[0].y}), corner);

        auto& link = paragraph.oActiveElements.oElements.emplace_back(std::make_unique<CGxActiveElement>());
        // These are coordinates of the frame, not of the paragraph, so (1, 2) hits wherever the
        // paragraph went. The right edge is exclusive: x = 3 misses.
        link->rcBounds = {1, 1, 3, 3};
        EXPECT_EQ(renderer.mRoot->poHitTest({1, 2}), link.get());
        EXPECT_EQ(renderer.mRoot->poHitTest({3, 2}), nullptr);
    }

    CGxTextRenderer::CTabStops stops;
    for (const int x : {90, 10, 50, 50, 60}) stops.AddTabStop(x);
    std::vector<int> found;
    // x is both the position to search from and the result. The next stop must lie strictly behind
    // it, or the loop would not end.
    for (int x = 0; stops.bGetNextTabStop(x, x);) found.push_back(x);
    EXPECT_EQ(found, (std::vector{10, 50, 60, 90}));
}

uint32_t PixelAt(const CGxSimpleFrameBuffer& canvas, int x, int y) {
    uint32_t pixel;
    std::memcpy(&pixel, canvas.ppGetRows()[y] + 4 * x, 4);
    return pixel;
}

/// Every pixel tells where it lies.
std::unique_ptr<CGxSimpleFrameBuffer> Numbered(int width, int height) {
    auto picture = CGxSimpleFrameBuffer::poCreate(width, height, 4, false);
    // Pixel (3, 2) becomes 0xFF800203. The set high bytes keep a painted pixel distinct from a
    // canvas cleared to 0.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) picture->SetPixel({x, y}, 0xFF800000 | y << 8 | x);
    return picture;
}

TEST(TextDrawing, PaintsTheBackground) {
    constexpr CGxRect kRect{3, 2, 36, 27}, kClip{10, -5, 50, 20};
    const auto background = Numbered(7, 5), canvas = CGxSimpleFrameBuffer::poCreate(40, 30, 4, true);
    const auto inside = [](const CGxRect& r, int64_t x, int64_t y) {
        return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
    };
    Renderer renderer("x");
    for (const uint32_t mode : {0, 1, 2, 9})
        for (const GxPoint offset : {GxPoint{0, 0}, {4, -3}, {INT32_MAX, INT32_MIN}})
            for (const auto& [clip, scale] : {std::pair<const CGxRect*, int>{nullptr, 1}, {&kClip, 1}, {&kClip, 2}}) {
                const int w = 7 * scale, h = 5 * scale;
                canvas->Fill(0);
                canvas->bDoubleResolution = scale == 2;
                renderer.SetBackground(background.get(), mode, offset);
                renderer.Draw(canvas.get(), kRect, clip, nullptr, false, false);
                // Modes 0 and 1 start at the rectangle's corner (3, 2), while 2 and 9 centre the
                // picture around (19, 14). The offset is not scaled, and INT32_MAX + 19 needs the
                // 64 bits.
                const int64_t ox = int64_t{offset[0]} + (mode < 2 ? 3 : 19 - w / 2),
                              oy = int64_t{offset[1]} + (mode < 2 ? 2 : 14 - h / 2);
                for (int y = 0; y < 30; ++y)
                    for (int x = 0; x < 40; ++x) {
                        // Mode 0 fills the rectangle with tiles. The other modes paint one
                        // picture, limited by the clip if there is one and otherwise by the
                        // rectangle. With mode 1, offset (4, -3), scale 1 and kClip, it starts at
                        // (7, -1) and shows in rows 0 to 3, two of them above the rectangle.
                        const bool painted = inside(clip ? *clip : kRect, x, y) &&
                                             (mode == 0 ? inside(kRect, x, y) : inside({0, 0, w, h}, x - ox, y - oy));
                        // Adding w before the second remainder turns a negative one into a column
                        // of the tile: -4 % 7 is -4, which becomes 3. At scale 2, column 5 of the
                        // doubled tile shows source column 2.
                        const uint32_t tile =
                            PixelAt(*background, ((x - ox) % w + w) % w / scale, ((y - oy) % h + h) % h / scale);
                        ASSERT_EQ(PixelAt(*canvas, x, y), painted ? tile : 0) << mode << " at " << x << "," << y;
                    }
            }
}

TEST(TextDrawing, CentresAndReportsWhatItLaidOut) {
    const auto canvas = CGxSimpleFrameBuffer::poCreate(100, 50, 4, false);
    Renderer renderer("<TEXTBOX position=\"L0 T0 W20 H10\"></TEXTBOX>");
    const auto bounds = [&](const CGxRect* clip, bool center) {
        CGxRect united;
        renderer.Draw(canvas.get(), {10, 0, 70, 40}, clip, &united, false, center);
        return united;
    };
    EXPECT_EQ(bounds(nullptr, true), (CGxRect{30, 0, 50, 10}));
    EXPECT_EQ(bounds(nullptr, false), (CGxRect{10, 0, 30, 10}));
    // The first clip starts right where the canvas ends; the second lies on the canvas but beyond
    // the rectangle's right edge at 70. Neither leaves anything to report.
    const CGxRect offCanvas{100, 0, 120, 9}, offRect{80, 0, 90, 9};
    EXPECT_EQ(bounds(&offCanvas, false), CGxRect());

    CGxSimpleFrameBuffer noPixels;
    renderer.SetBackground(&noPixels, CGxTextRenderer::kTiled, {});
    EXPECT_EQ(bounds(&offRect, false), CGxRect());
    canvas->bDoubleResolution = true;
    EXPECT_EQ(bounds(nullptr, false), (CGxRect{10, 0, 50, 20}));
    // The first box was closed, so this one becomes its sibling, and at double resolution the
    // union reaches 10 + 2 * 30 = 70.
    renderer.Parse("<TEXTBOX position=\"L0 T0 W30 H10\">");
    EXPECT_EQ(bounds(nullptr, false), (CGxRect{10, 0, 70, 20}));
}

TEST(TextDrawing, DoublesAnObjectOnADoubleResolutionTarget) {
    // release() gives up the picture, and the flag on the next line makes the object its owner, so
    // the two lines belong together.
    CGxTextObjectSimpleFrameBuffer object("picture", Numbered(3, 2).release());
    object.bOwnsFrameBuffer = true;
    const auto canvas = CGxSimpleFrameBuffer::poCreate(30, 30, 4, false);
    canvas->bDoubleResolution = true;
    canvas->Fill(0);
    // Position and clip are in undoubled units: 10 lands on pixel 20, and the clip's right edge at
    // 12 cuts the six doubled columns off at pixel 24. Both source rows fit.
    object.Draw(canvas.get(), {10, 10}, {0, 0, 12, 15});
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 30; ++x) {
            const bool painted = x >= 20 && x < 24 && y >= 20 && y < 24;
            ASSERT_EQ(PixelAt(*canvas, x, y), painted ? PixelAt(*object.poFrameBuffer, x / 2 - 10, y / 2 - 10) : 0);
        }
}

} // namespace
} // namespace MarkupTest
