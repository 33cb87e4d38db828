#pragma once

#include "zelcore/DebugDatabase.h"

namespace test_support {

/// An entry of the debug database that is there as long as the object.
class DebugEntry {
public:
    DebugEntry(std::string key, std::string_view text) : mKey(std::move(key)) {
        zelcore::debug::DebugDatabase::Instance().SetEntry(mKey, text);
    }
    ~DebugEntry() { zelcore::debug::DebugDatabase::Instance().RemoveEntry(mKey); }
    DebugEntry(const DebugEntry&) = delete;
    DebugEntry& operator=(const DebugEntry&) = delete;

private:
    const std::string mKey;
};

} // namespace test_support
