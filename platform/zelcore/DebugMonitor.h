#pragma once

#include <functional>
#include <iosfwd>

namespace zelcore::debug {

/** Named channels that show the inner state of a module on request. `write` prints it, `reset` sets its counters back.
 *  Registering a name again replaces the channel. No callback runs any more once its channel is unregistered. */
void RegisterDebugMonitorCallback(const char* name, std::function<void(std::wostream&)> write,
                                  std::function<bool()> reset);
void UnregisterDebugMonitorCallback(const char* name);
/// False when there is no such channel.
bool WriteDebugMonitor(const char* name, std::wostream& out);
/// What the channel's `reset` answers; false when there is no such channel.
bool ResetDebugMonitor(const char* name);

} // namespace zelcore::debug
