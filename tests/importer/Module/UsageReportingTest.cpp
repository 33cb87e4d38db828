/*
 * Checks what the usage and settings functions hand to the host, read back from the host's
 * collected reports. Those reports belong to one instance that outlasts a test, so a test that
 * reads them clears them first.
 */
#include "Module/UsageReporting.h"

#include "host/HostReports.h"
#include "host/HostSuites.h"

#include <gtest/gtest.h>

namespace UsageReportingTest {
using namespace Zarquin;

TEST(UsageReporting, NamesDecoders) {
    struct Case {
        int32_t vendor;
        bool isHardware;
        const char* text;
    };
    // A vendor number without a name keeps its prefix: 9 gives hw-unknown and -1 gives sw-unknown.
    constexpr Case kCases[] = {{0, true, "hw-nvidia"},      {1, true, "hw-intel"},   {2, true, "hw-amd"},
                               {3, true, "hw-vtb"},         {9, true, "hw-unknown"}, {-1, false, "sw-unknown"},
                               {4, false, "sw-mainconcept"}};
    for (const Case& test : kCases) EXPECT_EQ(DescribeDecoder(test.vendor, test.isHardware), test.text);
}

TEST(UsageReporting, ReachesTheHostThatWantsIt) {
    auto& reports = host::HostReports::Instance();
    // The order of the four calls is the order of the entries checked below.
    const auto report = [](const host::BasicSuite* suite) {
        ReportUsageNumber(suite, 4711, u"a.mxf");
        ReportUsageDetails(suite, u"details", u"a.mxf");
        ReportUsageText(suite, "gr\u00fcn", u"a.mxf");
        ReportUsageKey(suite, "4:2:2", u"a.mxf");
    };
    reports.Clear();
    // Neither a missing suite nor a host that refuses the reporting suite may cause a failure or
    // leave a report.
    report(nullptr);
    host::SuiteRegistry::SetRefused(host::ImporterUsageReportingSuite::kName, true);
    report(host::GetBasicSuite());
    // The registry is shared, so the refusal must be lifted again for the calls below and for
    // later tests.
    host::SuiteRegistry::SetRefused(host::ImporterUsageReportingSuite::kName, false);
    EXPECT_TRUE(reports.GetUsage().empty());

    report(host::GetBasicSuite());
    const auto usage = reports.GetUsage();
    ASSERT_EQ(usage.size(), 4u);
    EXPECT_EQ(usage[0].path, u"a.mxf");
    EXPECT_EQ(std::get<uint32_t>(usage[0].value), 4711u);
    EXPECT_EQ(std::get<std::u16string>(usage[1].value), u"details");
    // The narrow text arrives widened, with its umlaut intact, whereas the key below stays narrow.
    EXPECT_EQ(std::get<std::u16string>(usage[2].value), u"gr\u00fcn");
    EXPECT_EQ(std::get<std::string>(usage[3].value), "4:2:2");
}

TEST(UsageReporting, DescribesNewSourceSettings) {
    ArriRawSourceSettings settings{};
    settings.mColorSpace = 8;
    settings.mExposureIndex = 800;
    settings.mWhiteBalance = 5600;
    settings.mTint = -0.1;
    host::HostReports::Instance().Clear();
    LogArriRawSourceSettingsEvent(settings, SourceSettingsEvent::reloaded, true);
    const auto events = host::HostReports::Instance().GetAnalytics();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].label, "source-settings-reload");
    std::string text;
    // Joining the items into one text checks their order along with their values. The tint shows
    // 17 significant digits, which is how the double -0.1 comes to end in 01.
    for (const auto& item : events[0].data) text += item.group + "." + item.key + "=" + item.value + "\n";
    EXPECT_EQ(text, "zel.video_codec_four_cc=ARRI\n"
                    "content.extension=.mxf\n"
                    "zel.colorspace_name=LogC\n"
                    "zel.exposure=800\n"
                    "zel.white_balance=5600\n"
                    "zel.tint=-0.10000000000000001\n"
                    "zel.color_version=none\n"
                    "zel.color_temperature=none\n"
                    "zel.ui_path_to_access=click:source-settings-dialog\n");
}
} // namespace UsageReportingTest
