#pragma once

#include "host/HostRecords.h"

#include <cstdint>
#include <string>

namespace host {

/// The record that goes with every call to a plug-in. It lives as long as the process.
StandardParameters* GetStandardParameters();

/** A host with one plug-in loaded. Not started: that is selector 0.
 *
 *  The process keeps much of the memory that clips free while they play. It goes back to the system some seconds
 *  after the last of them was quieted or deleted, in the next pause. */
class HostApplication {
public:
    /// Throws std::runtime_error, with the loader's reason, when the library doesn't load or has no entry.
    explicit HostApplication(const std::string& pluginPath);
    /// Unloads the plug-in. Its instances must be deleted and the plug-in shut down before.
    ~HostApplication();
    HostApplication(const HostApplication&) = delete;
    HostApplication& operator=(const HostApplication&) = delete;

    int32_t Call(int32_t selector, void* parameter1 = nullptr, void* parameter2 = nullptr) const;

private:
    using Entry = int32_t (*)(int32_t, void*, void*, void*);

    void* mLibrary;
    Entry mEntry;
};

} // namespace host
