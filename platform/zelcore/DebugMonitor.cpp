/*
 * Keeps a process-wide table of named callbacks and runs one when its channel is to be written or
 * reset. Registering, unregistering and running all take the same lock, so unregistering on
 * another thread waits for a running callback to end. A callback must therefore not wait for a
 * thread that calls one of these functions.
 */
#include "zelcore/DebugMonitor.h"

#include <map>
#include <mutex>
#include <string>

namespace zelcore::debug {

namespace {

struct Channel {
    std::function<void(std::wostream&)> write;
    std::function<bool()> reset;
};

/// Held during callbacks, so that none runs on when its module is unloaded. A callback may register others.
struct Channels {
    std::recursive_mutex mutex;
    std::map<std::string, Channel, std::less<>> byName;

    static Channels& Instance() {
        // Never destroyed, so modules can still unregister while the process exits.
        static Channels& channels = *new Channels;
        return channels;
    }

    template <class Call>
    bool With(const char* name, Call call) {
        const std::lock_guard lock(mutex);
        const auto found = byName.find(name);
        if (found == byName.end()) return false;
        const Channel channel = found->second; // a callback may unregister itself
        return call(channel);
    }
};

} // namespace

void RegisterDebugMonitorCallback(const char* name, std::function<void(std::wostream&)> write,
                                  std::function<bool()> reset) {
    Channels& channels = Channels::Instance();
    const std::lock_guard lock(channels.mutex);
    channels.byName.insert_or_assign(name, Channel{std::move(write), std::move(reset)});
}

void UnregisterDebugMonitorCallback(const char* name) {
    Channels& channels = Channels::Instance();
    const std::lock_guard lock(channels.mutex);
    channels.byName.erase(name);
}

bool WriteDebugMonitor(const char* name, std::wostream& out) {
    return Channels::Instance().With(name, [&](const Channel& channel) {
        // A channel without a write function still counts as found.
        if (channel.write) channel.write(out);
        return true;
    });
}

bool ResetDebugMonitor(const char* name) {
    // Without a reset function the answer is false.
    return Channels::Instance().With(name, [](const Channel& channel) { return channel.reset && channel.reset(); });
}

} // namespace zelcore::debug
