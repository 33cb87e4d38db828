#pragma once

#include "CameraRaw/ArriRawSourceSettings.h"

#include <cstdint>
#include <string>

namespace host {
struct BasicSuite;
}

namespace Zarquin {

/// What the user did in the source-settings dialog.
enum class SourceSettingsEvent : uint32_t { changed = 0, reloaded = 1 };

/// Tells the host's usage analytics about new ARRIRAW settings. `isMxf`: of an MXF clip, else of single files.
void LogArriRawSourceSettingsEvent(const ArriRawSourceSettings& settings, SourceSettingsEvent event, bool isMxf);
/// The same about the colour space that was chosen for a Sony RAW clip.
void LogSonyRawSourceSettingsEvent(uint32_t colorSpace);

/// "hw-intel", "sw-mainconcept" and the like.
std::string DescribeDecoder(int32_t vendor, bool isHardware);

// Each tells the host something that was found in a file. Nothing happens when the host has no suite for it.

void ReportUsageNumber(const host::BasicSuite* basicSuite, uint32_t value, const std::u16string& filePath);
void ReportUsageDetails(const host::BasicSuite* basicSuite, const std::u16string& text, const std::u16string& filePath);
void ReportUsageText(const host::BasicSuite* basicSuite, const std::string& text, const std::u16string& filePath);
void ReportUsageKey(const host::BasicSuite* basicSuite, const std::string& text, const std::u16string& filePath);

} // namespace Zarquin
