/*
 * Turns module and entry names into OpenCL programs and kernels, building only what is asked for.
 * The constructor reads an index that maps each module to a source file; FindModule goes from
 * there to GetProgram, which builds the file at its first use, and LoadKernel goes on to a kernel
 * of that program. Results stay in two maps, failures as empty entries, until the destructor
 * releases them. One mutex guards both maps and is held during a build, so other threads wait for
 * it.
 */
#include "Zorvik/OpenCL/OpenCLPrograms.h"

#include "zelcore/Trace.h"

#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

namespace ZV {
namespace {

// dladdr tells which library holds CheckCL; a library /opt/x/libzv.so gives /opt/x/gpu_programs.
std::string FindUsualFolder() {
    Dl_info library;
    if (dladdr(reinterpret_cast<const void*>(&CheckCL), &library) == 0) return {};
    return std::filesystem::absolute(library.dli_fname).replace_filename("gpu_programs");
}

} // namespace

OpenCLPrograms::OpenCLPrograms(OpenCLContext& context, std::string folder)
    : mContext(context), mFolder((folder.empty() ? FindUsualFolder() : folder) + "/") {
    std::ifstream index(mFolder + "index");
    // The index holds pairs of words, so neither name may contain a space. Without an index there
    // are no modules, and FindModule answers null.
    for (std::string module, file; index >> module >> file;) mFileOfModule[module] = file;
}

OpenCLPrograms::~OpenCLPrograms() {
    mContext.cl.clFinish(mContext.queue);
    for (const auto& [name, kernel] : mKernels)
        if (kernel.kernel) mContext.cl.clReleaseKernel(kernel.kernel);
    for (const auto& [file, program] : mPrograms)
        if (program) mContext.cl.clReleaseProgram(program);
}

cl_program OpenCLPrograms::FindModule(const std::string& module) {
    const auto file = mFileOfModule.find(module);
    return file == mFileOfModule.end() ? nullptr : GetProgram(file->second);
}

OpenCLKernel* OpenCLPrograms::LoadKernel(const std::string& module, const std::string& entry) {
    // This has to come before the lock, because GetProgram takes the same mutex, which is not
    // recursive.
    const cl_program program = FindModule(module);
    if (!program) return nullptr;
    const std::lock_guard lock(mMutex);
    // The key is the program, not the module, so modules of one file share their kernels. A map
    // doesn't move its entries, so the pointer returned below stays valid while others are added.
    const auto [kernel, isNew] = mKernels.try_emplace({program, entry});
    if (isNew) kernel->second = CreateKernel(program, entry);
    return kernel->second.kernel ? &kernel->second : nullptr;
}

std::vector<std::string> OpenCLPrograms::ListKernels() {
    std::set<cl_program> programs;
    // Builds every file of the index. The set keeps a program once even if several modules name
    // its file.
    for (const auto& [module, file] : mFileOfModule) programs.insert(GetProgram(file));
    programs.erase(nullptr);

    std::vector<std::string> names;
    for (const cl_program program : programs) {
        std::istringstream list(QueryText([&](size_t size, void* text, size_t* sizeOut) {
            return mContext.cl.clGetProgramInfo(program, CL_PROGRAM_KERNEL_NAMES, size, text, sizeOut);
        }));
        for (std::string name; std::getline(list, name, ';');) names.push_back(name);
    }
    return names;
}

cl_program OpenCLPrograms::GetProgram(const std::string& file) {
    const std::lock_guard lock(mMutex);
    const auto [program, isNew] = mPrograms.try_emplace(file);
    if (isNew) program->second = Build(file);
    return program->second;
}

cl_program OpenCLPrograms::Build(const std::string& file) {
    const OpenCLEntryPoints& cl = mContext.cl;
    const std::string source = (std::ostringstream() << std::ifstream(mFolder + file).rdbuf()).str();
    const char* text = source.c_str();
    cl_int error = CL_SUCCESS;
    const cl_program program = cl.clCreateProgramWithSource(mContext.context, 1, &text, nullptr, &error);
    if (CheckCL(error, "clCreateProgramWithSource") < 0) return nullptr;

    // The programs are to give the processor's numbers, so nothing is relaxed.
    std::string options = "-cl-std=CL1.2 -w";
    // A device without this ability would refuse the option and fail the build.
    if (QueryDevice<cl_device_fp_config>(cl, mContext.device, CL_DEVICE_SINGLE_FP_CONFIG) &
        CL_FP_CORRECTLY_ROUNDED_DIVIDE_SQRT)
        options += " -cl-fp32-correctly-rounded-divide-sqrt";
    ++mContext.builds;
    if (cl.clBuildProgram(program, 1, &mContext.device, options.c_str(), nullptr, nullptr) == CL_SUCCESS)
        return program;

    // The log belongs to the program, so it is read before the release.
    const std::string log = QueryText([&](size_t size, void* out, size_t* sizeOut) {
        return cl.clGetProgramBuildInfo(program, mContext.device, CL_PROGRAM_BUILD_LOG, size, out, sizeOut);
    });
    ZEL_TRACE("ZV", 1, file << " cannot be built: " << log);
    cl.clReleaseProgram(program);
    return nullptr;
}

OpenCLKernel OpenCLPrograms::CreateKernel(cl_program program, const std::string& entry) const {
    const OpenCLEntryPoints& cl = mContext.cl;
    cl_int error = CL_SUCCESS;
    OpenCLKernel made{cl.clCreateKernel(program, entry.c_str(), &error)};
    if (CheckCL(error, entry.c_str()) < 0) return {};
    // OpenCLArguments::Finalize compares its list with this count, and LaunchKernel keeps its
    // blocks within the size asked for next.
    cl.clGetKernelInfo(made.kernel, CL_KERNEL_NUM_ARGS, sizeof(made.argumentCount), &made.argumentCount, nullptr);
    cl.clGetKernelWorkGroupInfo(made.kernel, mContext.device, CL_KERNEL_WORK_GROUP_SIZE, sizeof(made.maxBlockSize),
                                &made.maxBlockSize, nullptr);
    return made;
}

} // namespace ZV
