/*
 * Collects usage events and hands them to the shared host::HostReports. Data belongs in an event
 * before LogEvent, which passes the event on as it then stands.
 */
#include "zelappsupport/Analytics.h"

#include "host/HostReports.h"

namespace zelappsupport::analytics {

SDMEvent::SDMEvent(std::string category, std::string subcategory, std::string action, std::string label, int policy)
    : category(std::move(category)),
      subcategory(std::move(subcategory)),
      action(std::move(action)),
      label(std::move(label)),
      policy(policy) {}

// Appends without a search, so a repeated group and key gives a second entry.
void SDMEvent::AddSDMData(std::string group, std::string key, std::string value, int privacy) {
    data.push_back({std::move(group), std::move(key), std::move(value), privacy});
}

std::string SDMEvent::GetSDMDataNoneMagicValue() { return "none"; }
std::string SDMEvent::GetSDMDataUnknownMagicValue() { return "unknown"; }

void SDMUsageLogger::LogEvent(const SDMEvent& event) { host::HostReports::Instance().Add(event); }

} // namespace zelappsupport::analytics
