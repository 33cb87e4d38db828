/*
 * Failures are counted per thread; a watch remembers the count at its start and compares.
 */
#include "HSX/ReadWatch.h"

#include <utility>

namespace HSX {

namespace {

thread_local uint64_t tFailures = 0;
thread_local std::string tLatest;

} // namespace

ReadWatch::ReadWatch() : mFailures(tFailures) {}

bool ReadWatch::HasSeenFailure() const { return tFailures != mFailures; }

void ReadWatch::NoteFailure(std::string what) {
    tLatest = std::move(what);
    NoteFailure();
}

void ReadWatch::NoteFailure() { ++tFailures; }

const std::string& ReadWatch::GetLatest() { return tLatest; }

ReadWatch::Pause::Pause() : mFailures(tFailures) {}

// Puts the count back, so failures during the pause vanish, though GetLatest still tells of them.
ReadWatch::Pause::~Pause() { tFailures = mFailures; }

} // namespace HSX
