/*
 * Parses the input as markup and draws it onto a small canvas. The canvas and the background are
 * made once and shared by all inputs, while the renderer is new for each one. The input's length
 * picks the background argument and the resolution, so one text takes the same path each time.
 */
#include "FuzzTarget.h"

#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "text/GxTextRenderer.h"

namespace {

struct Renderer : CGxTextRenderer {
    // A condition holds if its tag has an attribute: <IF a> is true and a bare <IF> is false.
    bool bEvaluateCondition(CTag& tag) override { return !tag.oAttributes.empty(); }
};

void Read(std::string_view text) {
    static const auto canvas = CGxSimpleFrameBuffer::poCreate(16, 16, 4, false);
    static const auto background = CGxSimpleFrameBuffer::poCreate(5, 7, 4, false);
    Renderer renderer;
    renderer.SetBackground(background.get(), text.size() % 3, {-3, 2});
    renderer.Parse(CGxString(text));
    canvas->bDoubleResolution = text.size() % 2;
    CGxRect bounds;
    // Both rectangles are 2,100,000,000 wide, and their right edges, 2,100,000,000 and
    // 100,000,000, still fit into 32 bits. Sums made from them while drawing may not.
    for (const int32_t x : {0, -2'000'000'000})
        renderer.Draw(canvas.get(), {x, -5, x + 2'100'000'000, 100}, nullptr, &bounds, false, true);
}

const fuzz::Reader kMarkup('<', Read, [] {
    return std::vector<std::string>{
        "<h1>a&amp;<u>b</u></h1><a href=\"x y\"><FG red><BG 1,2,3>c</BG><blockquote><X 5%><Y 3><BR><TAB><SETTAB "
        "4><RESETTABS>",
        "<TEXTBOX position=\"L-2147483647 T5% W9 H2147483647\" halign=center valign=bottom border=\"1 2147483647\">x"
        "<TEXTBOX position=R1 fill=blue><BORDER 1 2 3><LINE over 0 0 9% 9 red><FILLRECT 1 2 3 4 0></TEXTBOX>",
        "<IF a>b<IF>c<else>d</IF><else>e</if><GANTRIXSCRIPT>f</GANTRIXSCRIPT><IMG src=res:x align=top>"};
});

} // namespace
