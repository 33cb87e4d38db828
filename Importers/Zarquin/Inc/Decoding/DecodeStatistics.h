#pragma once

#include <iosfwd>

namespace Zarquin {

enum class DecodedBy { software, hardware };

// How long frames take to decode, over all clips of the process. Any thread may call.

void RecordDecodeTime(DecodedBy decoder, double milliseconds);
/// Counts, recent and lifetime means, for the debug monitor.
void WriteDecodeStatistics(std::wostream& out);
void ResetDecodeStatistics();

} // namespace Zarquin
