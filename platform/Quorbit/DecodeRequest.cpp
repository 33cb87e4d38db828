/*
 * Supplies the defaults for requests and queues: a request that has nothing to read, weighs 1 in
 * both phases and takes no notice of cancelling or of an equal request's result.
 */
#include "Quorbit/DecodeRequest.h"

#include "zelcore/ResultCodes.h"

namespace QB {

int DecodeRequest::InitiateIO(const std::function<void(int)>&) { return host::kDataComplete; }
int DecodeRequest::IOWeight() { return 1; }
int DecodeRequest::CPUWeight() { return 1; }
int DecodeRequest::Cancel() { return 0; }
// False even when `other` is this very request.
bool DecodeRequest::Compare(const std::shared_ptr<DecodeRequest>&) const { return false; }
DecodeRequest::~DecodeRequest() = default;

IdentifiedDecodeRequest::IdentifiedDecodeRequest() = default;
IdentifiedDecodeRequest::~IdentifiedDecodeRequest() = default;
void IdentifiedDecodeRequest::PreviouslyCompletedRequestWithSameIdentifier(
    const std::shared_ptr<IdentifiedDecodeRequest>&, int) {}

IdentifiedDecodeQueue::~IdentifiedDecodeQueue() = default;
void IdentifiedDecodeQueue::Reserved() {}

} // namespace QB
