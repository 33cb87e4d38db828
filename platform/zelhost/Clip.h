#pragma once

#include "HSX/ReadWatch.h"
#include "host/HostApplication.h"
#include "host/HostRecords.h"
#include "host/QPix.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/** The importer at work: loaded and started, and shut down at the end.
 *
 *  Here as in the other parts of this program a failure is a std::runtime_error with a text for the user. */
class Importer {
public:
    Importer();
    ~Importer();

    int32_t Call(int32_t selector, void* parameter1 = nullptr, void* parameter2 = nullptr) const {
        return mApplication.Call(selector, parameter1, parameter2);
    }

private:
    host::HostApplication mApplication;
};

/// Throws unless `result` is 0. `subject` is what the user named: the clip, a frame of it, a folder. `reads`, from
/// before the call, tells whether a file could not be read: that is the reason then.
void Check(int32_t result, int32_t selector, const std::string& subject, const HSX::ReadWatch& reads = {});

/// One clip, open and described.
class Clip {
public:
    Clip(const Importer& importer, const std::string& path);
    ~Clip();
    Clip(const Clip&) = delete;
    Clip& operator=(const Clip&) = delete;

    const Importer& GetImporter() const { return mImporter; }
    const std::string& GetPath() const { return mPath; }
    const std::u16string& GetHostPath() const { return mHostPath; }
    void* GetInstance() const { return mInstance; }
    const host::FileInformationRecord& GetInformation() const { return *mInformation; }

    int64_t GetFrameCount() const { return mInformation->videoDuration; }
    int64_t GetTicksPerFrame() const;
    /// When a frame is shown, in ticks.
    int64_t GetTime(int64_t frame) const;
    /// What the importer delivers without a conversion: the clip's own format first, of each format the largest size
    /// first.
    std::vector<host::FrameFormat> GetFormatsOnOffer() const;
    /// The clip's own format, or frames of its size in another.
    host::FrameFormat GetFrameFormat(uint32_t pixelFormat = 0) const;

    /// What asks the importer for a frame. `rate` is negative when the clip plays backwards, 0 for a single frame.
    host::SourceVideoRecord MakeRequest(int64_t frame, const host::FrameFormat& format, double rate) const;
    /// One frame, now.
    host::QPixReference GetFrame(int64_t frame, const host::FrameFormat& format) const;
    uint32_t GetImporterId() const { return mImporterId; }

private:
    void AddSizesOnOffer(uint32_t pixelFormat, std::vector<host::FrameFormat>& formats) const;
    void Close();

    const Importer& mImporter;
    std::string mPath;
    std::u16string mHostPath;
    uint32_t mImporterId;
    void* mInstance = nullptr;
    std::unique_ptr<host::FileInformationRecord> mInformation;
};

/// Four characters as text: `msbFirst` for codec codes, else for pixel formats.
std::string FourCharacters(uint32_t code, bool msbFirst);
