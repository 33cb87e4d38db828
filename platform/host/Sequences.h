#pragma once

#include "host/HostRecords.h"

namespace host {

/** A sequence of the editor, which `SequenceInfoSuite` knows for as long as this lives. */
class Sequence {
public:
    Sequence(const HostRect& bounds, uint32_t aspectNumerator, uint32_t aspectDenominator);
    Sequence(const Sequence&) = delete;
    Sequence& operator=(const Sequence&) = delete;
    ~Sequence();

    /// No two sequences of a process have the same.
    int32_t GetId() const { return mId; }

private:
    int32_t mId;
};

} // namespace host
