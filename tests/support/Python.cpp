/*
 * Runs programs in a separate python3 process, with files in a temporary folder for the program,
 * its input and its output.
 */
#include "support/Python.h"

#include "support/TemporaryFolder.h"

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace test_support {

std::string Python(const std::string& program, const std::string& input) {
    const TemporaryFolder folder;
    // Each stream is a temporary, closed at the end of its statement, so the files are complete
    // before Python starts.
    std::ofstream(folder / "program.py") << program;
    std::ofstream(folder / "in", std::ios::binary) << input;
    const std::string command = "cd '" + folder.Path().string() + "' && python3 -I -X utf8 program.py <in >out";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("Python failed with:\n" + program);
    std::ostringstream answer;
    answer << std::ifstream(folder / "out", std::ios::binary).rdbuf();
    return answer.str();
}

std::vector<std::string> PythonLines(const std::string& program, const std::vector<std::string>& input) {
    std::string text;
    for (const std::string& line : input) text += line + '\n';
    std::istringstream answer(Python(program, text));
    std::vector<std::string> lines;
    // The newline that ends the answer adds no empty line.
    for (std::string line; std::getline(answer, line);) lines.push_back(line);
    return lines;
}

} // namespace test_support
