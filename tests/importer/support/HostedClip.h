#pragma once

#include "host/HostApplication.h"
#include "host/HostRecords.h"

#include <cstdint>
#include <memory>
#include <string>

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

    const HostedImporter& importer;
    const std::u16string path;
    const uint32_t importerID;
    void* instance = nullptr; ///< null unless the clip was opened
    std::unique_ptr<host::FileInformationRecord> information = std::make_unique<host::FileInformationRecord>();

private:
    void ReleasePrivateData();
};

} // namespace test_support
