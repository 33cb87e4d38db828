#include "FuzzTarget.h"

#include "services/GxScriptParser.h"

namespace {

void Read(std::string_view text) {
    // Endless scripts are easy to find, and the usual limit would spend the fuzzer's time on them.
    uint32_t steps = 10'000;
    CGxScriptParser parser;
    parser.bDeclareVariable("in", nullptr, 0.5);
    parser.bDeclareFunction(
        "log.it", [](double*, char*) { return true; }, 1, false);
    char acError[CGxScriptParser::kErrorSize];
    double fResult;
    parser.bEvaluate(text, fResult);
    if (parser.bCompile(text, nullptr, acError)) CGxScriptParser(parser).bRun(acError, &steps);
}

const fuzz::Reader kScripts('$', Read, [] {
    return std::vector<std::string>{
        "clamp(in.y * -2e-1, 0x1f, ~3) >= !pi",
        "i = 0; while (i < 9) { i = i + 1; if (i % 2) continue; elseif (i << 2 == 24) break; else log.it(i); } // end"};
});

} // namespace
