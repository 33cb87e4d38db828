#pragma once

#include <string>
#include <vector>

namespace test_support {

/** Runs a Python program with `input` as its standard input and gives what it printed: an answer that shares no code
 *  with ours. Throws when the program fails. Starting Python takes a while: ask for many answers at once. */
std::string Python(const std::string& program, const std::string& input = {});

/// The same, with the input and the answer as lines.
std::vector<std::string> PythonLines(const std::string& program, const std::vector<std::string>& input = {});

} // namespace test_support
