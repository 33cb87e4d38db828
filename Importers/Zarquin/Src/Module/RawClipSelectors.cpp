/*
 * Answers the host's selectors about the source settings of raw clips: showing the dialog,
 * refreshing the block from the file, and telling the colour space that follows from it. The host
 * owns the block; its codec field picks the Sony or ARRI path, and its payload is copied in and
 * out as bytes. WritePayload is the one way back into a payload here, and GetPayload the one way
 * of reading it.
 */
#include "CameraRaw/SourceSettingsDialogs.h"
#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "zelui/UI_NodeManager.h"
#include "zelworkspace/WorkspaceUtils.h"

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

// The size stated in the block is limited to the array, so a wrong size cannot make a reader run
// past the payload.
std::span<const uint8_t> GetPayload(const host::SourceSettingsRecord& record) {
    return {record.payload, std::min<size_t>(record.payloadSize, sizeof(record.payload))};
}

zelworkspace::workspace::TopLevelWindow* GetParentWindow() {
    return zelworkspace::workspace::WorkspaceUtils::FindMainTopLevelWindow();
}

zelui::ui::UI_DrawSupplier* GetDrawSupplier() { return zelui::ui::UI_NodeManager::Get(false).GetDefaultDrawSupplier(); }

int32_t ChooseSonyRawSettings(host::SourceSettingsRecord& record) {
    using namespace SonyRawMXF::SettingsDialog;
    uint32_t colorSpace = 0;
    const auto payload = GetPayload(record);
    // The dialog starts from the stored value, so a block of another version or without four
    // payload bytes is refused before anything is shown.
    if (record.version != host::kSourceSettingsVersion || payload.size() < sizeof(colorSpace))
        return host::kWrongSettings;
    std::memcpy(&colorSpace, payload.data(), sizeof(colorSpace));
    // When the dialog returns false the block stays as it was, and that is no error.
    if (!HandleSonyRawMXFSetupDialog(kSonyRawMXFSetupDialogID, GetDrawSupplier(), GetParentWindow(), colorSpace))
        return host::kNoError;
    return WritePayload(record, colorSpace);
}

// Unlike the Sony path this accepts a block of any version, since ReadArriRawSourceSettings gets
// whatever payload there is. The file's own settings go to the dialog as well.
int32_t ChooseArriRawSettings(host::SourceSettingsRecord& record, MediaFileDescriptor& file) {
    using namespace ArriRawMXF::SettingsDialog;
    ArriRawSourceSettings settings = ReadArriRawSourceSettings(GetPayload(record));
    if (!HandleArriRawMXFSetupDialog(kArriRawMXFSetupDialogID, GetDrawSupplier(), GetParentWindow(), settings,
                                     file.GetArriRawSourceSettings()))
        return host::kNoError;
    const int32_t result = WritePayload(record, settings);
    // Stamped only after the payload was written, because OnRefreshSourceSettings passes over
    // blocks of another version.
    if (result == host::kNoError) record.version = host::kSourceSettingsVersion;
    return result;
}

} // namespace

int32_t Zarquin::OnSourceSettingsDialog(host::SettingsDialogRecord& record) {
    if (record.withoutDialog) return host::kNoError;
    if (!record.settings) return host::kWrongSettings;
    const auto file = GetFirstVideoFile();
    switch (record.settings->codec) {
    case host::kSonyRawSettingsCode:
        return ChooseSonyRawSettings(*record.settings);
    case host::kArriRawSettingsCode:
        // Only the ARRI dialog needs the file, so a missing one does not stop the Sony dialog.
        return file ? ChooseArriRawSettings(*record.settings, *file) : host::kFailed;
    default:
        return host::kWrongSettings;
    }
}

// Overwrites the payload with what the first video file holds now. A missing file is a failure
// even without a block, whereas a missing block, another version or another codec is left alone
// without error.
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
    // Without a block there is nothing to derive a colour space from, and the selector row may
    // pass null here.
    if (!essence || !essence->IsColorManaged() || !settings) return host::kUnsupported;
    const auto payload = GetPayload(*settings);
    const bool isKnown = table == ColorTable::source ? essence->GetSourceColorSpace(payload, record)
                                                     : essence->GetWorkingColorSpace(payload, record);
    return isKnown ? host::kNoError : host::kFailed;
}

} // namespace Zarquin
