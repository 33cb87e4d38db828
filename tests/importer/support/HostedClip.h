#pragma once

#include "host/HostApplication.h"
#include "host/HostRecords.h"
#include "host/QPix.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace test_support {

/// The built plug-in, loaded and started as a host does it. The test program's own copy of the importer is another one.
class HostedImporter {
public:
    HostedImporter();
    ~HostedImporter();

    int32_t Call(int32_t selector, void* parameter1 = nullptr, void* parameter2 = nullptr) const {
        return mApplication.Call(selector, parameter1, parameter2);
    }

private:
    host::HostApplication mApplication;
};

/// A file that the host opens and describes.
class HostedClip {
public:
    HostedClip(const HostedImporter& importer, const std::string& path);
    ~HostedClip();
    HostedClip(const HostedClip&) = delete;
    HostedClip& operator=(const HostedClip&) = delete;

    /// Selector 39 with the instance that the clip has; answers its result.
    int32_t Open();
    /// Selector 81 into a fresh record, or into `information` as it is.
    int32_t Describe();
    int32_t DescribeAgain();

    /// Calls with a record that begins with the instance.
    template <class Record>
    int32_t Ask(int32_t selector, Record& record, intptr_t index = 0) const {
        record.instance = instance;
        return importer.Call(selector, reinterpret_cast<void*>(index), &record);
    }

    int64_t GetTicksPerFrame() const;
    /// Of the pictures that need no conversion, at full size.
    host::FrameFormat GetOwnFormat() const;
    /// Asks for a picture. `format` must live as long as the request.
    host::SourceVideoRecord MakeRequest(int64_t frame, const host::FrameFormat& format) const;
    /// Selector 47. Null when no picture comes, with the result in `answer`.
    host::QPixReference GetPicture(int64_t frame, const host::FrameFormat& format, int32_t* answer = nullptr) const;
    /// Selector 25: one channel behind the other. Throws when it fails.
    std::vector<float> ReadSound(int64_t start, uint32_t count) const;
    /// Selector 52; empty without one.
    std::string GetStartTimecode() const;

    const HostedImporter& importer;
    const std::u16string path;
    const uint32_t importerID;
    void* instance = nullptr; ///< null unless the clip was opened
    std::unique_ptr<host::FileInformationRecord> information = std::make_unique<host::FileInformationRecord>();

private:
    void ReleasePrivateData();
};

/// One that is open and described; otherwise the constructor throws.
struct DescribedClip : HostedClip {
    DescribedClip(const HostedImporter& importer, const std::string& path);
};

/// The asynchronous importer of a clip, and who waits for its pictures.
class HostedPlayer {
public:
    explicit HostedPlayer(const HostedClip& clip);
    ~HostedPlayer();
    HostedPlayer(const HostedPlayer&) = delete;
    HostedPlayer& operator=(const HostedPlayer&) = delete;

    // Calls of the asynchronous entry; they answer its result. `format` is only read meanwhile.

    int32_t Start(int64_t frame, const host::FrameFormat& format, double rate = 1) const;
    int32_t Cancel(int64_t frame, const host::FrameFormat& format) const;
    int32_t Flush() const;
    /// `frame` becomes the one to show in its place.
    int32_t FindAlias(int64_t& frame, double rate) const;

    /// A picture that was started, in any format. Null when it does not come in time.
    host::QPixReference WaitForPicture(int64_t frame, std::chrono::milliseconds time = std::chrono::seconds(20)) const;

private:
    int32_t Call(int32_t selector, host::SourceVideoRecord request) const;

    const HostedClip& mClip;
    host::AsyncImporterRecord mImporter{};
};

} // namespace test_support
