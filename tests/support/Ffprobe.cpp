/*
 * Runs ffprobe in a shell, collects what it prints and parses that as JSON.
 */
#include "support/Ffprobe.h"

#include <cstdio>
#include <memory>
#include <stdexcept>

namespace test_support {

nlohmann::json Ffprobe(const std::string& path, const std::string& sections) {
    const std::string command = "ffprobe -v error -of json " + sections + " '" + path + "'";
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> output(popen(command.c_str(), "r"), pclose);
    std::string text;
    char piece[4096];
    while (const size_t size = std::fread(piece, 1, sizeof(piece), output.get())) text.append(piece, size);
    // With exceptions off, text that is no JSON gives a discarded value, which ends in the same
    // error as an answer without content.
    nlohmann::json answer = nlohmann::json::parse(text, nullptr, false);
    if (answer.is_discarded() || answer.empty()) throw std::runtime_error("ffprobe cannot read " + path);
    return answer;
}

} // namespace test_support
