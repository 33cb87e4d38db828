#include "services/GxSystemFiles.h"

#include <algorithm>
#include <cstring>
#include <fstream>

namespace fs = std::filesystem;

std::vector<fs::path> GxSystemFiles::List(const fs::path& folder) {
    std::vector<fs::path> entries;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
        entries.push_back(entry->path());
    std::sort(entries.begin(), entries.end(),
              [](const fs::path& a, const fs::path& b) { return strverscmp(a.c_str(), b.c_str()) < 0; });
    return entries;
}

CGxString GxSystemFiles::Read(const fs::path& file) {
    std::ifstream stream(file);
    std::string line;
    std::getline(stream, line);
    return CGxString(line.c_str());
}
