#pragma once

#include "frame_buffers/GxComplexFrameBuffer.h"
#include "grading/Grading.h"

#include <string>

/// Grades the frame on the machine's OpenCL device, and answers that device's name. Throws the reason of a failure.
std::string RenderOnGpu(const Tinctora::CGrading& document, Tinctora::CGxComplexFrameBuffer& frame, double time);
