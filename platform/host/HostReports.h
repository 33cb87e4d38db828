#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace host {

/** What importers told the host about errors and usage. Nothing of it leaves the process. Any thread may call. */
class HostReports {
public:
    struct Event {
        uint32_t type;
        std::u16string title, description;
    };
    struct FrameError {
        uint32_t importerId;
        int64_t ticks;
        uint32_t width, height, pixelFormat;
    };
    struct Usage {
        std::u16string mediaPath; ///< empty for events of the application
        std::u16string text;
    };

    static HostReports& Instance();

    void Add(Event);
    void Add(FrameError);
    void Add(Usage);

    std::vector<Event> GetEvents() const;
    std::vector<FrameError> GetFrameErrors() const;
    std::vector<Usage> GetUsage() const;
    void Clear();
};

} // namespace host
