/*
 * Files decoded pictures in the host's frame cache and finds them again. The key is made of
 * importer ID, frame number and settings, to which the colour-aware calls add colour space and
 * colour code. Each call gets the host's suite first; without it, adding and reporting do nothing
 * and a search yields a null reference. No method changes the object, and copies share one block
 * of settings.
 */
#include "HostFrames.h"

#include "HostSuiteCache.h"
#include "Quorbit/Quorbit.h"
#include "host/FrameCache.h"
#include "zelcore/Memory.h"

#include <algorithm>
#include <cstring>

namespace Importer {

using zelcore::allocator::RecycledMemory;

namespace {

constexpr int32_t kStream = 0;

// Missing settings give a null pointer here and a size of 0 from GetSize, so the two belong
// together in each call.
const void* GetBytes(const std::shared_ptr<RecycledMemory>& settings) {
    return settings ? settings->GetData() : nullptr;
}

uint32_t GetSize(const std::shared_ptr<RecycledMemory>& settings) {
    return settings ? static_cast<uint32_t>(settings->GetSize()) : 0;
}

} // namespace

std::shared_ptr<RecycledMemory> CopySettings(std::span<const uint8_t> settings) {
    // No settings are represented by a null pointer, not by a block of 0 bytes.
    if (settings.empty()) return {};
    auto copy = RecycledMemory::Create(settings.size());
    std::memcpy(copy->GetData(), settings.data(), settings.size());
    return copy;
}

std::span<const uint8_t> ViewSettings(const std::shared_ptr<RecycledMemory>& settings) {
    return {static_cast<const uint8_t*>(GetBytes(settings)), GetSize(settings)};
}

HostFrames::HostFrames(uint32_t importerID, std::shared_ptr<RecycledMemory> settings, const VmSDKGuid& colorSpace,
                       uint32_t colorCode)
    : mImporterID(importerID), mSettings(std::move(settings)), mColorSpace(colorSpace), mColorCode(colorCode) {}

// The settings enter by content, not by address, so separate copies of equal bytes give the same
// identifier. The frame number is left out, because the identifier stands for the whole set of
// pictures.
zelcore::utility::Guid HostFrames::GetIdentifier() const {
    zelcore::utility::Murmur3MixerState hash;
    UpdateHashState(hash, &mImporterID, sizeof(mImporterID));
    UpdateHashState(hash, &mColorSpace, sizeof(mColorSpace));
    UpdateHashState(hash, &mColorCode, sizeof(mColorCode));
    UpdateHashState(hash, GetBytes(mSettings), GetSize(mSettings));
    return GetHashResult(hash);
}

// The frame number is narrowed to 32 bits here and in Find alike, so both sides arrive at the same
// key.
void HostFrames::Add(QPixHandle picture, int64_t frame) const {
    if (const auto* cache = Zarquin::GetQPixCacheSuite())
        cache->AddWithColor(mImporterID, kStream, picture, static_cast<uint32_t>(frame), mColorCode,
                            GetBytes(mSettings), GetSize(mSettings), &mColorSpace);
}

// Passes neither colour space nor colour code; FindInAnyColor is the search that matches it.
void HostFrames::AddForAnyColor(QPixHandle picture, int64_t frame) const {
    if (const auto* cache = Zarquin::GetQPixCacheSuite())
        cache->Add(mImporterID, kStream, picture, static_cast<uint32_t>(frame), GetBytes(mSettings),
                   GetSize(mSettings));
}

host::QPixReference HostFrames::Find(int64_t frame, const host::FrameFormat& format) const {
    QPixHandle found = nullptr;
    if (const auto* cache = Zarquin::GetQPixCacheSuite())
        cache->FindWithColor(mImporterID, kStream, static_cast<uint32_t>(frame), 1, &format, &found, mColorCode,
                             GetBytes(mSettings), GetSize(mSettings), &mColorSpace);
    return host::QPixReference(found);
}

host::QPixReference HostFrames::FindInAnyColor(int64_t frame, const host::FrameFormat& format) const {
    QPixHandle found = nullptr;
    if (const auto* cache = Zarquin::GetQPixCacheSuite())
        cache->Find(mImporterID, kStream, static_cast<uint32_t>(frame), 1, &format, &found, GetBytes(mSettings),
                    GetSize(mSettings));
    return host::QPixReference(found);
}

uint64_t HostFrames::GetCapacity(const host::FrameFormat& format) {
    const uint64_t bytes =
        zelmediatypes::PixelFormatSize(QB::SDKToBEPixelFormat(format.pixelFormat), format.width, format.height);
    // At 8294400 bytes a picture, a limit of 1 GiB gives 129. The lower bound of 1 prevents a
    // division by zero when the format has no size.
    return host::FrameCache::GetLimit() / std::max<uint64_t>(bytes, 1);
}

void HostFrames::ReportError(int64_t ticks, const host::FrameFormat& format) const {
    if (const auto* reports = Zarquin::GetHostSuite<host::ImporterErrorReportingSuite>())
        reports->ReportFrameError(mImporterID, kStream, ticks, &format, GetBytes(mSettings), GetSize(mSettings));
}

} // namespace Importer
