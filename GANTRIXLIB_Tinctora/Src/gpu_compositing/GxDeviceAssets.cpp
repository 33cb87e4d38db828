/*
 * Brings parameters, lookup tables and colour conversion data to the device and reports failures
 * on the way. Parameter blocks and tables are identified by a hash of their content, so equal
 * content can be found again in the device's asset cache instead of being uploaded twice. Textures
 * follow the same scheme except on CUDA, where they are bound anew each time. Colour parameters
 * need the address of a global in the CUDA module, which is looked up once and remembered.
 */
#include "gpu_compositing/GxDeviceAssets.h"

#include "Sorvane/Transpose.h"
#include "Zorvik/CUDAErrors.h"
#include "Zorvik/DeviceMemory.h"
#include "gpu_compositing/CudaDriverApi.h"
#include "gpu_compositing/GxDeviceMemory.h"
#include "gpu_compositing/GxKernelLaunch.h"
#include "shaders/GxShaderLookupTable.h"
#include "shaders/GxZVTexture.h"
#include "zelcore/Debug.h"
#include "zelcore/Json.h"

#include <cstring>
#include <map>

namespace {

using zelcore::logging::LogAttribute;
using zelcore::utility::Guid;

// Parameters and table entries are both counted in vectors of four floats, 16 bytes each.
constexpr uint64_t kVectorBytes = 4 * sizeof(float);
constexpr int kErrorLevel = 3;

/// The hash of a text without its terminator, and of what follows.
Guid Identify(std::string_view sKind, std::initializer_list<std::pair<const void*, size_t>> pieces) {
    // The kind goes into the hash first, so that equal bytes used for different purposes get
    // different identities. No lengths are mixed in; a caller with data of variable size has to
    // add its count as a piece.
    zelcore::utility::HashValueMixerState hash;
    UpdateHashState(hash, sKind.data(), sKind.size());
    for (const auto& [pBytes, nBytes] : pieces) UpdateHashState(hash, pBytes, nBytes);
    return GetHashResult(hash);
}

void LogError(const char* sCategory, const char* sMessage, const std::vector<LogAttribute>& attributes,
              const std::source_location& where) {
    using namespace zelcore;
    constexpr int kStackFrames = 10;
    // The structured log and the trace below are switched separately, so a message can reach
    // either, both or neither.
    if (logging::LoggingIsEnabled())
        logging::Log({sCategory, kErrorLevel, sMessage, attributes, where.file_name(), where.line(),
                      where.function_name(), threads::GetCurrentThreadID(), std::chrono::system_clock::now(),
                      debug::GenerateStackTrace(kStackFrames)});
    // Leaves before the text is put together, which is wasted work when nobody traces this
    // category.
    if (!debug::TraceEnabled(sCategory, kErrorLevel)) return;
    // The attributes are appended as JSON values: a message with the result -5 continues with ",
    // result: -5".
    std::string sText = sMessage;
    for (const auto& [sKey, value] : attributes)
        sText += ", " + sKey + ": " +
                 std::visit([](const auto& each) { return serialization::GetJSONUTF8String(each, false); }, value);
    debug::Trace(sCategory, kErrorLevel, sText + "\r\n");
}

void ReportCUDAError(int32_t cuResult, const char* sCall) {
    // Both texts are fetched up front because the log, the trace and the assertion below share
    // them.
    const std::string sError = ZV::GetCUDAErrorString(cuResult), sDetail = ZV::GetCUDAErrorMessage(cuResult, sCall);
    if (ZV::GetCUDAErrorNeedsLog())
        LogError("ZV.CUDAError", "CUDA Error", {{"result", sError}, {"detail", sDetail}},
                 std::source_location::current());
    else
        ZEL_TRACE("ZV.CUDAError", 5, "CUDA Error: result: " << sError << ", detail: " << sDetail);
    // Independent of the choice above: an error can be logged or traced and also raise the
    // assertion.
    if (ZV::GetCUDAErrorNeedsAssert(cuResult))
        zelcore::debug::ReportFailedCondition(__FILE__, __LINE__, "ZV::LoadGlobal",
                                              "!ZV::GetCUDAErrorNeedsAssert(cuResult)", sDetail);
}

/// Looked up once for each context and module, also when that fails.
uint64_t nFindColorGlobal(const ZV::DeviceRef& device, const char* sModule) {
    static std::mutex mutex;
    // Never destroyed: another thread may still render while the process ends.
    static auto& globals = *new std::map<std::pair<uint64_t, std::string>, uint64_t>;
    // Held during the lookup as well, so a second thread asking for the same module waits for the
    // address instead of seeing the unfinished entry.
    const std::lock_guard lock(mutex);
    // A new entry starts as 0. When LoadGlobal fails it stays 0, and later calls return that
    // without asking the driver again.
    const auto [global, isNew] = globals.try_emplace({device->GetContextHandle(), sModule});
    if (isNew) global->second = ZV::LoadGlobal(device, sModule, "inColorConvertParams");
    return global->second;
}

} // namespace

uint64_t ZV::LoadGlobal(const DeviceRef& device, const char* module, const char* name) {
    // 0 is the answer for every failure and also for other frameworks, where there is no such
    // global to find.
    if (device->GetDeviceFramework() != kFrameworkCUDA) return 0;
    void* const pModule = device->FindModule(module);
    using ModuleGetGlobal = int32_t (*)(uint64_t * pAddress, size_t * pBytes, void* pModule, const char* sName);
    // The driver is loaded at run time, so the function is reached through the table of entry
    // points. The signature here has to agree with the driver's, because the cast hides any
    // mismatch.
    const auto getGlobal = reinterpret_cast<ModuleGetGlobal>(Tinctora::GetCudaEntryPoint("cuModuleGetGlobal_v2"));
    if (!pModule || !getGlobal) return 0;

    uint64_t nAddress = 0;
    size_t nBytes = 0;
    const int32_t cuResult = getGlobal(&nAddress, &nBytes, pModule, name);
    if (cuResult == 0) return nAddress;
    ReportCUDAError(cuResult, "cuModuleGetGlobal");
    return 0;
}

namespace Tinctora {

std::shared_ptr<void> pvGxUploadParameters(const ZV::DeviceRef& device, const void* pVectors, uint64_t nCount) {
    const uint64_t nBytes = nCount * kVectorBytes;
    // The count is hashed along with the bytes it measures, so blocks of different length differ
    // in more than their content.
    const Guid identity = Identify("TinctoraParameters", {{&nCount, sizeof(nCount)}, {pVectors, nBytes}});
    uint64_t nCachedBytes = 0;
    // Equal parameters share one block on the device. Whoever receives it must not write to it,
    // since other launches may read the same memory.
    if (auto cached = ZV::GetDeviceAssetCache(device).Find(identity, nCachedBytes, ZV::kAssetParameters)) return cached;

    // Host-writable memory that only carries the bytes across. Its destructor gives it back on
    // every way out, along with the event of the copy.
    CGxDeviceMemoryBlock staging(device, nBytes, true);
    const std::shared_ptr<void> block = ZV::AllocateDeviceMemory(device, nBytes);
    // A failed upload returns before the insertion below, so a block with undefined content never
    // enters the cache.
    if (staging.nUpload(pVectors, block.get()) < 0) return {};
    ZEL_TRACE("GANTRIX", 10,
              "Inserting parameters to AssetCache " << identity.AsUTF8String() << " size " << nBytes << " bytes");
    ZV::GetDeviceAssetCache(device).Insert(identity, block, nBytes, {});
    return block;
}

std::shared_ptr<void> pvOnDevice(const ZV::DeviceRef& device, const CGxShaderLookupTable* poTable, bool bTranspose) {
    if (!poTable || !poTable->pfGetBuffer()) return {};
    constexpr uint64_t kLineBytes = CGxShaderLookupTable::kWidth * kVectorBytes;
    const uint32_t nLines = poTable->nGetLineCount();
    // A single line is the same bytes either way. Dropping the flag here saves the work and lets
    // both requests share one identity.
    bTranspose = bTranspose && nLines > 1;

    Guid content;
    poTable->GetContentGuid(content);
    uint8_t contentBytes[16];
    content.GuidToBytes(contentBytes);
    // The flag is part of the identity because the two layouts hold the same content in a
    // different order and must not be mistaken for each other.
    const Guid identity = Identify("hashForTranspose", {{contentBytes, sizeof(contentBytes)}, {&bTranspose, 1}});

    // Writes the table in the wanted layout into the memory it is given. Both layouts take the
    // same number of bytes.
    const auto fill = [&](void* pMemory, uint64_t nBytes) {
        if (!bTranspose) return void(std::memcpy(pMemory, poTable->pfGetBuffer(), nBytes));
        ZEL_TRACE("GANTRIX", 8, "Transposing LUT for device");
        // Rows become columns: a target row holds one vector from each line, so with 4 lines it is
        // 4 * 16 = 64 bytes long. Whole vectors move, and their four floats keep their order.
        SV_Transpose(poTable->pfGetBuffer(), kLineBytes, pMemory, nLines * kVectorBytes, CGxShaderLookupTable::kWidth,
                     nLines, kVectorBytes);
    };
    std::shared_ptr<void> block;
    ZV::LoadDeviceMemory(device, fill, block, nLines * kLineBytes, ZV::kAssetLookupTable, identity);
    return block;
}

bool bGxLoadLookupTableTexture(const ZV::DeviceRef& device, const void*, const char* sTexture, const char* sModule,
                               void* pData, uint32_t nPitch, uint32_t nWidth, uint32_t nHeight, uint32_t nDepth,
                               zelmediatypes::PixelFormat format, ZV::Texture& texture) {
    // Linear filtering blends between neighbouring table entries, and clamping holds the end
    // entries for coordinates beyond them.
    return bGxLoadAndBindZVTexture(&texture, device, sModule, sTexture, pData, nPitch, nWidth, nHeight, nDepth,
                                   ZV::kAddressClamp, ZV::kFilterLinear, format, true);
}

bool bGxInsertLookupTableTexture(const ZV::DeviceRef& device, const void*, const char* sTexture, const char* sModule,
                                 void* pData, const Guid& identity, uint32_t nBytes, uint32_t nPitch, uint32_t nWidth,
                                 uint32_t nHeight, uint32_t nDepth, zelmediatypes::PixelFormat format,
                                 ZV::Texture& texture) {
    // On CUDA the cache is neither searched nor filled, so each call loads and binds the texture.
    const bool isCached = device->GetDeviceFramework() != ZV::kFrameworkCUDA;
    ZV::AssetCache& cache = ZV::GetDeviceAssetCache(device);
    uint64_t nCachedBytes = 0;
    // Cleared first, so that an image found below can only have come from the cache and not from
    // the caller's earlier use.
    texture = {};
    if (isCached)
        texture.mImage =
            std::static_pointer_cast<ZV::TextureImpl>(cache.Find(identity, nCachedBytes, ZV::kAssetLookupTable));
    if (texture.mImage) return true;

    if (!bGxLoadLookupTableTexture(device, nullptr, sTexture, sModule, pData, nPitch, nWidth, nHeight, nDepth, format,
                                   texture))
        return false;
    if (!isCached) return true;
    ZEL_TRACE("GANTRIX", 8,
              "Inserting LookupTable Bound Texture to cache GUID " << identity.AsUTF8String() << " size  " << nBytes
                                                                   << " Bytes");
    // Only the image is stored. A later hit sets nothing else in the texture, whose other members
    // keep their initial values.
    cache.Insert(identity, texture.mImage, nBytes, {});
    return true;
}

int32_t UploadColorParams(const char* sLabel, const ZV::DeviceRef& device, const Guid& identity,
                          const std::shared_ptr<ZV::ColorConvertParams>& params, std::shared_ptr<void>& block,
                          std::source_location where) {
    // The label doubles as the name of the module to search. A result of 0 is passed on as it is,
    // since it is also the normal value outside CUDA.
    const uint64_t nGlobal = nFindColorGlobal(device, sLabel);
    const int32_t nResult = ZV::CopyColorParams(device, nGlobal, params, identity, block);
    if (nResult >= 0) return nResult;
    // The location comes in as a parameter so that the log names the place the caller passed, not
    // this line.
    GxLogDeviceFailure(device, "Error: CopyColorParams API failed", nResult, where);
    ZEL_TRACE("GANTRIX", 7,
              "CopyColorParams API in " << sLabel << " failed with result " << nResult << " for vendor "
                                        << sGxGPUVendorName(device->GetVendor()));
    return nResult;
}

// Gives the text the type of a log attribute's value, which the list of attributes expects.
zelcore::logging::LogValue GxMakeLogValue(std::string sText) { return sText; }

void GxLogDeviceFailure(const ZV::DeviceRef& device, const char* sMessage, int32_t nResult,
                        std::source_location where) {
    LogError("zelcore.StructuredLogging", sMessage,
             {{"result", nResult}, {"vendor", GxMakeLogValue(sGxGPUVendorName(device->GetVendor()))}}, where);
}

} // namespace Tinctora
