/*
 * Reports how the importer is used, in two ways. Changes to the source settings of raw clips are
 * gathered in ReportedSettings and sent as analytics events by LogSourceSettingsEvent. Numbers and
 * texts about a file go to the host's usage suite, which is acquired for each report; without it
 * the report is silently dropped.
 */
#include "Module/UsageReporting.h"

#include "Pakrill/RawSDMUtility.h"
#include "host/HostSuites.h"
#include "zelappsupport/Analytics.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"

#include <charconv>

namespace Zarquin {

using zelappsupport::analytics::SDMEvent;

namespace {

// DescribeDecoder uses the vendor number as an index, so the order is fixed.
constexpr const char* kDecoderVendors[] = {"nvidia", "intel", "amd", "vtb", "mainconcept"};

// Codes 2 and 8 share one name. Any other unlisted code gives an empty text, not the marker for
// none.
std::string NameColorSpace(uint32_t colorSpace) {
    switch (colorSpace) {
    case 0:
        return "Rec. 709";
    case 2:
    case 8:
        return "LogC";
    default:
        return {};
    }
}

std::string ToText(double number) {
    // 17 significant digits are enough to read the same double back, so 0.1 becomes
    // 0.10000000000000001. The longest such text has 24 characters and fits the buffer, which is
    // why the error code is not looked at.
    constexpr int kPrecision = 17;
    char text[32];
    const auto end = std::to_chars(std::begin(text), std::end(text), number, std::chars_format::general, kPrecision);
    // to_chars writes no terminating zero, so the end pointer sets the length.
    return {text, end.ptr};
}

const host::ImporterUsageReportingSuite* AcquireUsageSuite(const host::BasicSuite* basicSuite) {
    using Suite = host::ImporterUsageReportingSuite;
    const void* suite = nullptr;
    if (!basicSuite || basicSuite->AcquireSuite(Suite::kName, Suite::kVersion, &suite) != host::kNoError)
        return nullptr;
    return static_cast<const Suite*>(suite);
}

/// The settings of a raw clip as texts. What its format does not have stays none.
struct ReportedSettings {
    const char* codec;
    const char* extension;
    std::string colorSpace;
    // Members are initialized in order, and the last two copy `exposure`. Whoever gives an
    // exposure must give white balance and tint as well, or they repeat its value. The callers
    // below give all three or none.
    std::string exposure = SDMEvent::GetSDMDataNoneMagicValue(), whiteBalance = exposure, tint = exposure;
};

void LogSourceSettingsEvent(const ReportedSettings& settings, SourceSettingsEvent event) {
    // The event's value is the index, so SourceSettingsEvent must stay in step with these two
    // labels.
    constexpr const char* kLabels[] = {"source-settings", "source-settings-reload"};
    const std::string none = SDMEvent::GetSDMDataNoneMagicValue();
    const std::pair<const char*, std::string> data[] = {
        {"colorspace_name", settings.colorSpace},
        {"exposure", settings.exposure},
        {"white_balance", settings.whiteBalance},
        {"tint", settings.tint},
        {"color_version", none},
        {"color_temperature", none},
        {"ui_path_to_access", "click:source-settings-dialog"},
    };
    SDMEvent report("ASSETMGMT", "Properties", "modify", kLabels[static_cast<uint32_t>(event)], 0);
    report.AddSDMData("zel", "video_codec_four_cc", settings.codec, 0);
    report.AddSDMData("content", "extension", settings.extension, 0);
    for (const auto& [key, value] : data) report.AddSDMData("zel", key, value, 0);
    zelappsupport::analytics::SDMUsageLogger::LogEvent(report);
}

} // namespace

void LogArriRawSourceSettingsEvent(const ArriRawSourceSettings& settings, SourceSettingsEvent event, bool isMxf) {
    LogSourceSettingsEvent({"ARRI", isMxf ? ".mxf" : ".ari", NameColorSpace(settings.mColorSpace),
                            std::to_string(settings.mExposureIndex), ToText(settings.mWhiteBalance),
                            ToText(settings.mTint)},
                           event);
}

// A color space without a name is reported as unknown, which differs from the none that stands for
// exposure, white balance and tint here.
void LogSonyRawSourceSettingsEvent(uint32_t colorSpace) {
    const std::string name = Pakrill::RawSDMUtility::FromSonyRawColorSpaceToString(colorSpace);
    LogSourceSettingsEvent({"XOCN", ".mxf", name.empty() ? SDMEvent::GetSDMDataUnknownMagicValue() : name},
                           SourceSettingsEvent::changed);
}

std::string DescribeDecoder(int32_t vendor, bool isHardware) {
    // The sign is tested before the cast, which would turn -1 into a huge index. Vendor 1 in
    // hardware gives "hw-intel", and vendor -1 in software "sw-unknown".
    const bool isKnown = vendor >= 0 && static_cast<size_t>(vendor) < std::size(kDecoderVendors);
    return std::string(isHardware ? "hw-" : "sw-") + (isKnown ? kDecoderVendors[vendor] : "unknown");
}

void ReportUsageNumber(const host::BasicSuite* basicSuite, uint32_t value, const std::u16string& filePath) {
    if (const auto* suite = AcquireUsageSuite(basicSuite)) suite->ReportNumber(filePath.c_str(), value);
}

void ReportUsageDetails(const host::BasicSuite* basicSuite, const std::u16string& text,
                        const std::u16string& filePath) {
    if (const auto* suite = AcquireUsageSuite(basicSuite)) suite->ReportDetails(filePath.c_str(), text.c_str());
}

void ReportUsageText(const host::BasicSuite* basicSuite, const std::string& text, const std::u16string& filePath) {
    if (const auto* suite = AcquireUsageSuite(basicSuite))
        suite->ReportText(filePath.c_str(), zelcore::string::Std8ToUTF16String(text).c_str());
}

void ReportUsageKey(const host::BasicSuite* basicSuite, const std::string& text, const std::u16string& filePath) {
    // The key is passed on as narrow text, whereas ReportUsageText converts its text to UTF-16
    // first.
    if (const auto* suite = AcquireUsageSuite(basicSuite)) suite->ReportKey(filePath.c_str(), text.c_str());
}

} // namespace Zarquin
