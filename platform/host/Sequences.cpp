/*
 * Keeps the geometry of the sequences that are open now and answers questions about them by id. A
 * `Sequence` enters itself on construction and leaves on destruction, while the suite's entries
 * look it up through `ReadSequence`. One mutex covers all of this, so an answer is never half of a
 * sequence that is just closing.
 */
#include "host/Sequences.h"

#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

#include <map>
#include <mutex>

namespace host {
namespace {

struct Geometry {
    HostRect bounds;
    uint32_t aspectNumerator, aspectDenominator;
};

// `mutex` guards the other two members.
struct OpenSequences {
    std::mutex mutex;
    std::map<int32_t, Geometry> byId;
    int32_t lastId = 0;
};

// Plug-ins ask until the process ends, so it is never destroyed.
OpenSequences& GetOpenSequences() {
    static OpenSequences& sequences = *new OpenSequences;
    return sequences;
}

template <class Read>
int32_t ReadSequence(int32_t id, Read read) {
    OpenSequences& sequences = GetOpenSequences();
    const std::scoped_lock lock(sequences.mutex);
    const auto found = sequences.byId.find(id);
    if (found == sequences.byId.end()) return kOperationFailed;
    // Runs under the lock, which is not recursive: `read` may copy values out but must not open,
    // close or look up a sequence.
    read(found->second);
    return kNoError;
}

int32_t GetFrameRect(int32_t id, HostRect* bounds) {
    return ReadSequence(id, [&](const Geometry& geometry) { *bounds = geometry.bounds; });
}

int32_t GetPixelAspectRatio(int32_t id, uint32_t* numerator, uint32_t* denominator) {
    return ReadSequence(id, [&](const Geometry& geometry) {
        *numerator = geometry.aspectNumerator;
        *denominator = geometry.aspectDenominator;
    });
}

} // namespace

const SequenceInfoSuite kSequenceInfoSuite{GetFrameRect, GetPixelAspectRatio};

Sequence::Sequence(const HostRect& bounds, uint32_t aspectNumerator, uint32_t aspectDenominator) {
    OpenSequences& sequences = GetOpenSequences();
    const std::scoped_lock lock(sequences.mutex);
    // Ids start at 1 and are not reused. After sequence 1 closes, the next one gets 2, and asking
    // for 1 fails instead of finding a stranger.
    mId = ++sequences.lastId;
    sequences.byId[mId] = {bounds, aspectNumerator, aspectDenominator};
}

Sequence::~Sequence() {
    OpenSequences& sequences = GetOpenSequences();
    const std::scoped_lock lock(sequences.mutex);
    sequences.byId.erase(mId);
}

} // namespace host
