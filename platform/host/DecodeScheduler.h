#pragma once

#include "zelcore/Guid.h"

#include <functional>

namespace host {

/** Called once for every request of every decode queue when it is over, on the thread that ended it, with the request's
 *  identifier and its result: 0 or more when it did its work, else a negative host code. So the host learns of frames
 *  that never come. An empty function ends the observation. */
void SetDecodeObserver(std::function<void(const zelcore::utility::Guid&, int result)> observer);

/// Whether any decode queue has a request that is not over yet.
bool HasDecodeRequests();

} // namespace host
