#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelappsupport::analytics {

/// What a user did, in words of a fixed vocabulary, with data about it.
class SDMEvent {
public:
    struct Data {
        std::string group, key, value;
        int privacy;
    };

    SDMEvent(std::string category, std::string subcategory, std::string action, std::string label, int policy);

    void AddSDMData(std::string group, std::string key, std::string value, int privacy);
    /// The value that says that there is none.
    static std::string GetSDMDataNoneMagicValue();
    /// The value that says that it has no name.
    static std::string GetSDMDataUnknownMagicValue();

    std::string category, subcategory, action, label;
    int policy;
    std::vector<Data> data;
};

/// Keeps events in host::HostReports. Nothing leaves the machine.
class SDMUsageLogger {
public:
    static void LogEvent(const SDMEvent& event);
};

} // namespace zelappsupport::analytics
