#pragma once

#include "CameraRaw/ArriRawSourceSettings.h"

#include <memory>
#include <string>

struct arrimxf_file_t;

namespace ArriRaw::DataIO {

/** Opens a file through the camera maker's MXF library, which knows ARRIRAW clips.
 *
 *  This system has no such library: no file opens, and every clip is one that isn't ARRIRAW. */
class ArriMxfClipReader {
public:
    explicit ArriMxfClipReader(std::u16string path) : mPath(std::move(path)) {}

    /// Opens the clip and reads what developing it needs.
    bool Initialize() { return Open(); }
    bool Open() { return false; }
    /// Empty while the clip is not open.
    std::shared_ptr<arrimxf_file_t> GetFileHandle() const { return mFile; }

    const Zarquin::ArriRawSourceSettings& GetDevelopmentSettings() const { return mDevelopmentSettings; }
    /// Takes the settings that the camera recorded.
    bool LoadDefaultDevelopmentSettings() { return false; }

private:
    std::u16string mPath;
    std::shared_ptr<arrimxf_file_t> mFile;
    Zarquin::ArriRawSourceSettings mDevelopmentSettings{};
};

} // namespace ArriRaw::DataIO
