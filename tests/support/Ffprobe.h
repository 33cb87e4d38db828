#pragma once

#include <nlohmann/json.hpp>

#include <string>

namespace test_support {

/** What ffprobe says of a file. `sections` are its options, such as "-show_format -show_streams".
 *  Throws when ffprobe cannot read the file. */
nlohmann::json Ffprobe(const std::string& path, const std::string& sections = "-show_format -show_streams");

} // namespace test_support
