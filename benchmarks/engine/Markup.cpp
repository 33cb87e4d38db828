/*
 * Times the parsing of markup beside the parsing of a tenth as much of the same text. A ratio near
 * ten means that the time grows in line with the length.
 */
#include "Benchmark.h"

#include "text/GxTextRenderer.h"

#include <stdexcept>

namespace {

struct Renderer : CGxTextRenderer {
    bool bEvaluateCondition(CTag&) override { return true; }
};

/// A section has 20 tags in 1,049 bytes.
CGxString Text(int sections) {
    const CGxString words = "The quick brown fox jumps over the lazy dog &amp; the cat. ";
    CGxString section = "<h2>Title</h2><IF shown>" + words + "<ELSE>" + words + "</IF><BR>";
    for (int i = 0; i < 7; ++i) section += "<u>" + words + "</u>";
    // The section has 619 characters by now and gets 430 blanks, so 1,000 sections make 1,049,000
    // bytes, just over 1 MiB.
    section += CGxString(' ', 1049 - section.nGetLength());
    CGxString text;
    while (sections-- > 0) text += section;
    return text;
}

void Parse(const CGxString& text) {
    if (!Renderer().Parse(text)) throw std::runtime_error("the markup was refused");
}

void Run() {
    const CGxString whole = Text(1000), tenth = Text(100);
    benchmark::Compare(
        "1 MiB of markup with 20,000 tags", [&] { Parse(whole); }, [&] { Parse(tenth); }, "a tenth of it");
}

const benchmark::Group kGroup("engine.markup", Run);

} // namespace
