#pragma once

#include "Zorvik/OpenCL/OpenCLContext.h"

#include <map>
#include <vector>

namespace ZV {

/** The programs of one context. Each file is built once, when it is first needed; so is a file that fails. The driver
 *  keeps binaries from one run to the next. */
class OpenCLPrograms {
public:
    /// An empty folder means "gpu_programs" beside this library.
    OpenCLPrograms(OpenCLContext& context, std::string folder);
    OpenCLPrograms(const OpenCLPrograms&) = delete;
    ~OpenCLPrograms();

    cl_program FindModule(const std::string& module);
    OpenCLKernel* LoadKernel(const std::string& module, const std::string& entry);
    std::vector<std::string> ListKernels();

private:
    cl_program GetProgram(const std::string& file);
    cl_program Build(const std::string& file);
    OpenCLKernel CreateKernel(cl_program program, const std::string& entry) const;

    OpenCLContext& mContext;
    const std::string mFolder;
    std::map<std::string, std::string> mFileOfModule;
    std::mutex mMutex;
    std::map<std::string, cl_program> mPrograms; ///< by file
    std::map<std::pair<cl_program, std::string>, OpenCLKernel> mKernels;
};

} // namespace ZV
