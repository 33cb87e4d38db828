#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {
namespace {

/// A block that is too short for the settings of its codec is left alone.
template <class Settings>
int32_t WritePayload(host::SourceSettingsRecord& record, const Settings& settings) {
    if (record.payloadSize < sizeof(settings)) return host::kWrongSettings;
    std::memcpy(record.payload, &settings, sizeof(settings));
    return host::kNoError;
}

} // namespace

int32_t Zarquin::OnRefreshSourceSettings(host::RefreshSettingsRecord& record) {
    const auto file = GetFirstVideoFile();
    if (!file) return host::kFailed;
    if (!record.settings || record.settings->version != host::kSourceSettingsVersion) return host::kNoError;
    switch (record.settings->codec) {
    case host::kSonyRawSettingsCode:
        return WritePayload(*record.settings, file->mSonyRawGammaMode.load());
    case host::kArriRawSettingsCode:
        return WritePayload(*record.settings, file->GetArriRawSourceSettings());
    default:
        return host::kNoError;
    }
}

int32_t Zarquin::OnQueryColorSpace(host::SourceSettingsRecord* settings, host::ColorSpaceRecord& record,
                                   ColorTable table) {
    const auto essence = GetPlaybackState().mEssenceDescriptor;
    if (!essence || !essence->IsColorManaged() || !settings) return host::kUnsupported;
    const std::span<const uint8_t> payload(settings->payload,
                                           std::min<size_t>(settings->payloadSize, sizeof(settings->payload)));
    const bool isKnown = table == ColorTable::source ? essence->GetSourceColorSpace(payload, record)
                                                     : essence->GetWorkingColorSpace(payload, record);
    return isKnown ? host::kNoError : host::kFailed;
}

} // namespace Zarquin
