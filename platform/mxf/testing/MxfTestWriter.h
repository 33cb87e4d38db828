#pragma once

/** Writes the MXF files that ffmpeg cannot. For tests only. */
namespace mxf_testing {} // namespace mxf_testing
