#include "Index/IndexTableCacheFile.h"

#include "FileModel/MXFSupport.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "HSX/WholeFile.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "Index/SegmentEntries.h"
#include "mxf/Exceptions.h"
#include "zelcore/Debug.h"
#include "zelcore/FileUtils.h"
#include "zelcore/Guid.h"
#include "zelcore/Threads.h"

#include <algorithm>
#include <stdexcept>

namespace Zarquin {

using namespace MSDK::Pro;
using namespace zelcore::serialization;
using zelcore::utility::FileUtils;

namespace {

constexpr const char16_t* kExtension = u".mxfindex";
constexpr uint32_t kPathCapacity = 4096;
constexpr size_t kGuidLength = 36;

/// The name under which the host keeps the cache file beside others of the same media file.
std::u16string GetLabel(const std::u16string& mediaPath) { return kExtension + HSX::PathUtils::GetFilePart(mediaPath); }

template <class T>
T GetNumber(const Variant& object, const char* key) {
    return ObjectHasProperty(object, key) ? GetAs<T>(GetVariantInObject(object, key)) : T{};
}

/// Positions are stored without a sign.
int64_t GetPosition(const Variant& object, const char* key) {
    return static_cast<int64_t>(GetNumber<uint64_t>(object, key));
}

DataIO::Memory::MemoryDataSink Serialize(std::string record, const std::vector<const IndexTable::Segment*>& segments) {
    DataIO::Memory::MemoryDataSink file(UINT32_MAX);
    file.reserve(GetStateRecordSize() + EstimateSerializedSize(segments.size()));
    record.resize(GetStateRecordSize());
    file.write(record.data(), record.size());
    for (const IndexTable::Segment* segment : segments) segment->serialize(file);
    return file;
}

/// Writes cache files.
zelcore::threads::AsyncExecutor& GetSaver() {
    static const auto executor = zelcore::threads::CreateIOBoundExecutor();
    return *executor;
}

} // namespace

Variant MakeCacheStateObject(const IndexTableCacheState& state) {
    Variant object;
    AddToObject(object, "mVersion", state.mVersion);
    AddToObject(object, "mOffsetInShot", static_cast<uint64_t>(state.mOffsetInShot));
    AddToObject(object, "mDuration", static_cast<uint64_t>(state.mDuration));
    AddToObject(object, "mIndexTableTotalEntryCount", static_cast<uint64_t>(state.mIndexTableTotalEntryCount));
    AddToObject(object, "mHasIndexThatMOGCannotRead", state.mHasIndexThatMOGCannotRead);
    AddToObject(object, "mEditUnitsPerIndexSegment", static_cast<uint64_t>(state.mEditUnitsPerIndexSegment));
    return object;
}

std::string GetCacheStateJSONText(const IndexTableCacheState& state) {
    return GetJSONUTF8String(MakeCacheStateObject(state), false);
}

IndexTableCacheState ParseCacheState(const char* text, size_t length) {
    const Variant parsed = JSONParse(text, length);
    if (parsed.is_null()) throw std::runtime_error("JSON not well-formed");
    // Other writers put the record into an object of its own.
    constexpr const char* kWrapped = "SerializerWrappedObject";
    const Variant& object = ObjectHasProperty(parsed, kWrapped) ? GetVariantInObject(parsed, kWrapped) : parsed;
    if (!object.is_object()) throw std::bad_cast();
    return {.mVersion = GetNumber<uint32_t>(object, "mVersion"),
            .mOffsetInShot = GetPosition(object, "mOffsetInShot"),
            .mDuration = GetPosition(object, "mDuration"),
            .mIndexTableTotalEntryCount = GetPosition(object, "mIndexTableTotalEntryCount"),
            .mHasIndexThatMOGCannotRead = GetNumber<bool>(object, "mHasIndexThatMOGCannotRead"),
            .mEditUnitsPerIndexSegment = GetPosition(object, "mEditUnitsPerIndexSegment")};
}

std::optional<IndexTable::CacheKeys> IndexTable::GetCacheKeys() const {
    CacheKeys keys;
    return GetMediaAcceleratorKeys(mFilePath, keys.a, keys.b) ? std::optional(keys) : std::nullopt;
}

void IndexTable::SaveIndexTable() {
    zelcore::threads::ScopedLock lock(mMutex);
    const auto table = mSDKIndexTable.Get();
    const bool isWhole = table && !mSpeculative && !mIndexWalkStalled;
    char16_t folder[kPathCapacity];
    const auto* suite = GetMediaAcceleratorSuite();
    if (!isWhole || !mCacheKeys || suite->GetMediaAcceleratorFolder(mFilePath.c_str(), kPathCapacity, folder) < 0)
        return;
    const zelcore::utility::Guid guid(std::string_view(mCacheKeys->b, kGuidLength));
    const std::u16string path = FileUtils::AddTrailingSlash(folder) + HSX::PathUtils::GetFilePart(mFilePath) + u"_" +
                                guid.AsString() + kExtension;
    const std::string record = GetCacheStateJSONText({.mOffsetInShot = mOffsetInShot,
                                                      .mDuration = GetDuration(),
                                                      .mIndexTableTotalEntryCount = mIndexTableTotalEntryCount,
                                                      .mHasIndexThatMOGCannotRead = mHasIndexThatMOGCannotRead,
                                                      .mEditUnitsPerIndexSegment = mEditUnitsPerIndexSegment});
    // Nobody should wait for a file that only the next opening needs. The job keeps the segments, not the table.
    mSavedToCache = GetSaver().AsyncCall(
        [=, table = table, segments = table->segments(), mediaPath = mFilePath, keys = *mCacheKeys] {
            const auto bytes = Serialize(record, segments);
            if (HSX::WriteCacheFile(path, bytes.bytes(), static_cast<uint32_t>(bytes.length())) >= 0)
                suite->RegisterMediaAccelerator(keys.a, keys.b, path.c_str(), GetLabel(mediaPath).c_str(),
                                                mediaPath.c_str());
        });
}

void IndexTable::FinishSaving() { GetSaver().FinishQueuedWork(); }

bool IndexTable::LoadIndexTable() {
    const HSX::ReadWatch::Pause pause; // the media file tells the same
    char16_t path[kPathCapacity];
    if (!mCacheKeys || GetMediaAcceleratorSuite()->FindMediaAccelerator(kPathCapacity, path, mCacheKeys->a,
                                                                        mCacheKeys->b, GetLabel(mFilePath).c_str()) < 0)
        return false;
    std::vector<uint8_t> bytes;
    if (HSX::ReadWholeFile(path, UINT32_MAX, bytes) < 0 || bytes.empty()) return false;
    try {
        const auto state =
            ParseCacheState(reinterpret_cast<const char*>(bytes.data()), std::min(bytes.size(), GetStateRecordSize()));
        if (state.mVersion != IndexTableCacheState::kCurrentVersion) {
            // Who can write into the host's folder may have registered any file.
            if (std::u16string_view(path).ends_with(kExtension)) FileUtils::RemoveFile(path);
            return false;
        }
        if (bytes.size() < GetStateRecordSize()) return false;
        const auto table = ReadCachedSegments(std::span(bytes).subspan(GetStateRecordSize()));
        const int64_t end = table ? SegmentEntries(*table->last()).GetEnd() : 0;
        const bool isWhole = end == state.mIndexTableTotalEntryCount || end == INT64_MAX;
        if (!table || (!isWhole && state.mIndexTableTotalEntryCount != 0)) return false;

        // The file's place in the clip may be another one now, and the duration follows from the segments.
        mHasIndexThatMOGCannotRead = state.mHasIndexThatMOGCannotRead;
        mEditUnitsPerIndexSegment = state.mEditUnitsPerIndexSegment;
        mSDKIndexTable.Set(table);
        return mSavedToCache = true;
    } catch (const Exceptions::BaseException&) {
        return false;
    } catch (const std::exception& exception) {
        zelcore::logging::LogException(exception, "Zarquin::IndexTable::LoadIndexTable");
        return false;
    }
}

/// Null when there are none, or when they tell of another body of the media file.
std::shared_ptr<IndexTable::SegmentTable> IndexTable::ReadCachedSegments(std::span<const uint8_t> bytes) {
    DataIO::Memory::MemoryDataSource source(bytes.data(), bytes.size());
    KLV::Reader packets(source);
    std::shared_ptr<SegmentTable> table;
    while (!source.endOfStream()) {
        auto segment = std::make_unique<Segment>(*packets.nextKLV());
        if (!IsOfThisBody(*segment)) return nullptr;
        AddSegment(table, std::move(segment));
    }
    return table;
}

} // namespace Zarquin
