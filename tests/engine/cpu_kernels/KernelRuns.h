#pragma once

// Hands a case to the engine.

#include "KernelCases.h"

#include "frame_buffers/GxComplexFrameBuffer.h"

class CGxCPUShaderContext;
class CGxScriptParser;

namespace kernel_cases {

std::unique_ptr<Tinctora::CGxComplexFrameBuffer> ToFrame(const Texels& picture, bool bOneChannel);
Texels ToTexels(const Tinctora::CGxComplexFrameBuffer& frame);
void Declare(CGxScriptParser& script, const Variables& variables);
/// `tables` are those of `MakeTables`, and must outlive the runs.
void BindTables(CGxCPUShaderContext& context, const Case& row, const std::map<int, Texels>& tables);

} // namespace kernel_cases
