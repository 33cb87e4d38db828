#include "HSX/ReadWatch.h"

namespace HSX {

namespace {

thread_local uint64_t tFailures = 0;

} // namespace

ReadWatch::ReadWatch() : mFailures(tFailures) {}

bool ReadWatch::HasSeenFailure() const { return tFailures != mFailures; }

void ReadWatch::NoteFailure() { ++tFailures; }

ReadWatch::Pause::Pause() : mFailures(tFailures) {}

ReadWatch::Pause::~Pause() { tFailures = mFailures; }

} // namespace HSX
