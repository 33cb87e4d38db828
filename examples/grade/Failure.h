#pragma once

#include <stdexcept>
#include <string>

/// Ends the program with this line, unless all is well.
inline void Require(bool allIsWell, const std::string& line) {
    if (!allIsWell) throw std::runtime_error(line);
}
