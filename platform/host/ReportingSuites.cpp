/*
 * Turns the reports that arrive through three suites into records and collects them in the one
 * `HostReports`. Each entry builds its own kind of record and passes it to `Keep`, which moves it
 * there and answers `kNoError`.
 */
#include "host/HostReports.h"
#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

namespace host {
namespace {

template <class Report>
int32_t Keep(Report report) {
    HostReports::Instance().Add(std::move(report));
    return kNoError;
}

int32_t ReportEvent(uint32_t type, const char16_t* title, const char16_t* description) {
    return Keep(EventReport{type, title, description});
}

int32_t ReportFrameError(uint32_t importerId, int32_t, int64_t ticks, const FrameFormat* format, const void* key,
                         uint32_t keySize) {
    const auto* bytes = static_cast<const uint8_t*>(key);
    // Without a key the range is empty, whatever `keySize` says.
    return Keep(FrameErrorReport{
        importerId, ticks, format->width, format->height, format->pixelFormat, {bytes, bytes + (key ? keySize : 0)}});
}

int32_t ReportNumber(const char16_t* path, uint32_t value) { return Keep(UsageReport{path, value}); }

// The string type is spelled out because a usage report also takes numbers and, from `ReportKey`,
// byte strings.
int32_t ReportText(const char16_t* path, const char16_t* text) { return Keep(UsageReport{path, std::u16string(text)}); }

int32_t ReportKey(const char16_t* path, const char* key) { return Keep(UsageReport{path, std::string(key)}); }

} // namespace

const ErrorSuite kErrorSuite{ReportEvent};
const ImporterErrorReportingSuite kImporterErrorReportingSuite{ReportFrameError};
// Two places of this suite share `ReportText`.
const ImporterUsageReportingSuite kImporterUsageReportingSuite{ReportNumber, ReportText, ReportText, ReportKey};

} // namespace host
