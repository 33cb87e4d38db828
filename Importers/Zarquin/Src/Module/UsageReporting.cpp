#include "Module/UsageReporting.h"

#include "host/HostSuites.h"
#include "zelappsupport/Analytics.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"

#include <charconv>

namespace Zarquin {
namespace {

constexpr const char* kDecoderVendors[] = {"nvidia", "intel", "amd", "vtb", "mainconcept"};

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
    constexpr int kPrecision = 17;
    char text[32];
    const auto end = std::to_chars(std::begin(text), std::end(text), number, std::chars_format::general, kPrecision);
    return {text, end.ptr};
}

const host::ImporterUsageReportingSuite* AcquireUsageSuite(const host::BasicSuite* basicSuite) {
    using Suite = host::ImporterUsageReportingSuite;
    const void* suite = nullptr;
    if (!basicSuite || basicSuite->AcquireSuite(Suite::kName, Suite::kVersion, &suite) != host::kNoError)
        return nullptr;
    return static_cast<const Suite*>(suite);
}

} // namespace

void LogArriRawSourceSettingsEvent(const ArriRawSourceSettings& settings, SourceSettingsEvent event, bool isMxf) {
    using zelappsupport::analytics::SDMEvent;
    constexpr const char* kLabels[] = {"source-settings", "source-settings-reload"};
    const std::string none = SDMEvent::GetSDMDataNoneMagicValue();
    const std::pair<const char*, std::string> data[] = {
        {"colorspace_name", NameColorSpace(settings.mColorSpace)},
        {"exposure", std::to_string(settings.mExposureIndex)},
        {"white_balance", ToText(settings.mWhiteBalance)},
        {"tint", ToText(settings.mTint)},
        {"color_version", none},
        {"color_temperature", none},
        {"ui_path_to_access", "click:source-settings-dialog"},
    };
    SDMEvent report("ASSETMGMT", "Properties", "modify", kLabels[static_cast<uint32_t>(event)], 0);
    report.AddSDMData("zel", "video_codec_four_cc", "ARRI", 0);
    report.AddSDMData("content", "extension", isMxf ? ".mxf" : ".ari", 0);
    for (const auto& [key, value] : data) report.AddSDMData("zel", key, value, 0);
    zelappsupport::analytics::SDMUsageLogger::LogEvent(report);
}

std::string DescribeDecoder(int32_t vendor, bool isHardware) {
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
    if (const auto* suite = AcquireUsageSuite(basicSuite)) suite->ReportKey(filePath.c_str(), text.c_str());
}

} // namespace Zarquin
