#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace fuzz {

/** A row of the fuzz target's table: one reader of outside input. A file of this folder defines it as a static object.
 *
 *  `read` gets the inputs whose first byte is `letter`, without that byte. Whatever they hold, it must return: it
 *  catches the exceptions that are the reader's stated failures, and no others. `samples` gives well-formed inputs,
 *  from which the fuzzer starts. */
class Reader {
public:
    Reader(char letter, void (*read)(std::string_view bytes), std::vector<std::string> (*samples)());
};

/// For a reader that takes only a path: the system path of a file that holds `bytes` until the next call.
std::string AsFile(std::string_view bytes, const char* extension = "");

} // namespace fuzz
