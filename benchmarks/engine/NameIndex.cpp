/*
 * Times 200,000 look-ups in a CGxIndex beside the same look-ups in a std::map. Both hold the same
 * 128 names, and every entry points to one shared int, so a find is right exactly when it gives
 * that address.
 */
#include "Benchmark.h"
#include "foundation/GxIndex.h"

#include <cstdlib>
#include <map>
#include <random>

namespace {

constexpr int kNames = 128, kLookUps = 200'000;

/// Names as gradings have them, asked for in no order that the processor could learn.
void Run() {
    const char* const groups[] = {"Gain", "Offset.Shadows", "ColorTransforms.LUTPath", "Saturation"};
    int element = 1;
    std::vector<std::string> names, asked;
    CGxIndex<int, 0> index;
    std::map<std::string, int*> map;
    for (int i = 0; i < kNames; ++i) {
        // The number keeps the names distinct: Gain0, Offset.Shadows1, and Gain4 when the groups
        // come round again.
        names.push_back(groups[i % std::size(groups)] + std::to_string(i));
        index.bSet(names.back(), &element);
        map[names.back()] = &element;
    }
    std::mt19937 random;
    for (int i = 0; i < kLookUps; ++i) asked.push_back(names[random() % kNames]);

    // The comparison also uses each result, so the look-ups cannot be optimised away.
    const auto findAll = [&](auto find) {
        for (const std::string& name : asked)
            if (find(name) != &element) std::abort();
    };
    benchmark::Compare(
        "poFind among 128 names, ignoring case", [&] { findAll([&](auto& name) { return index.poFind(name); }); },
        [&] { findAll([&](auto& name) { return map.find(name)->second; }); }, "std::map");
}

const benchmark::Group kGroup("engine.index", Run);

} // namespace
