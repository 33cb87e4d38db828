/*
 * Follows an MXF file that may still be growing while it is read, and finds the essence files that
 * lie beside it. InitializeGrowingFileStatus looks for a footer to tell whether the file is
 * complete, and BeginGrowingFileMonitoring gives the reader a random index pack made by scanning
 * partitions when the file has none. CatchUp and CheckGrowingFileCompletion notice later changes
 * and have ReadAfresh drop the cached metadata and reopen the file. Status and scanner are kept in
 * tables by path, so descriptors of the same file can share them.
 */
#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "FileModel/FileCaches.h"
#include "FileModel/GrowingFileMonitor.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FileModel/MediaFileStatus.h"
#include "FileModel/PartitionScanner.h"
#include "HSX/Paths.h"
#include "HSX/ReadWatch.h"
#include "mxf/EditUnits.h"
#include "mxf/IndexTables.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <ctime>
#include <set>

namespace Zarquin {

using namespace MSDK::Pro;
using zelcore::string::UTF16ToUTF8String;
using zelcore::threads::ScopedLock;

namespace {

constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
constexpr uint64_t kPartitionSearch = 500 * 1024 * 1024;
constexpr int32_t kDefaultFailSafeSeconds = 12;

std::u16string GetText(const Types::UTF16String* text) { return text ? text->value() : std::u16string(); }

/// Servers of this kind write the essence into files beside the MXF file.
bool IsGrassValleyK2(const Structural::Preface& preface) {
    // Only the first identification is asked, and a preface without one does not match.
    const Structural::Identification* writer = preface.identification(0);
    return writer && ContainsNoCase(GetText(writer->companyName()), u"Grass Valley") &&
           EqualsNoCase(GetText(writer->productName()), u"K2");
}

/// Paths of the files that a descriptor's network locators name. Only files below the MXF file's folder count.
std::vector<std::u16string> GetLocatedFiles(const Structural::GenericDescriptor* descriptor,
                                            const std::u16string& mxfPath) {
    std::vector<std::u16string> files;
    using HSX::PathUtils;
    std::u16string folder = PathUtils::ToNormalizedPath(PathUtils::GetFullDirectoryPart(mxfPath));
    // With the separator at its end, the folder clips does not match a path in its neighbour
    // clips2.
    if (!folder.ends_with(PathUtils::kPathSeparator)) folder += PathUtils::kPathSeparator;
    // A null descriptor simply has no files.
    for (uint32_t i = 0; descriptor && i < descriptor->locatorsCount(); ++i) {
        const auto* locator = dynamic_cast<const Structural::NetworkLocator*>(descriptor->locator(i));
        if (!locator || !locator->urlString()) continue;
        // Folder and joined path are both normalized, so the prefix test compares like with like.
        std::u16string path = PathUtils::ToNormalizedPath(folder + locator->urlString()->value());
        if (path.starts_with(folder)) files.push_back(std::move(path));
    }
    return files;
}

} // namespace

// Returns false when the descriptor already had a different status, which tells the caller that
// its earlier state belongs to something else.
bool MediaFileDescriptor::InitializeGrowingFileStatus() {
    ScopedLock lock(*mMutex, "InitializeGrowingFileStatus");
    auto status = MediaFileStatusTable::Instance()->FindAnyTime(mFilePath);
    // The path can meanwhile lead to another file. What is known under it is then forgotten and a
    // new status is made.
    if (status && !status->IsAboutFile()) {
        ForgetFile(mFilePath);
        status = nullptr;
    }
    const bool isNew = !status;
    if (isNew) status = std::make_shared<MediaFileStatus>(mFilePath);
    const HSX::ReadWatch reads;
    mIsComplete = status->FindFooter([this] {
        // Whatever asks during the search sees the file as incomplete until a footer is found.
        mIsComplete = false;
        return HasFooter() || HasFooterInLastPartition();
    });
    // This comes before the insertion, so that a status drawn from a failed read does not reach
    // the shared table.
    ThrowOnFailedRead(reads);
    if (isNew) {
        // A complete file does not grow, so it gets no path to monitor.
        if (!mIsComplete) status->SetMonitoredPath(mFilePath);
        MediaFileStatusTable::Instance()->Insert(mFilePath, mStamp, status);
    }
    const auto known = mMediaFileStatus.Get();
    mMediaFileStatus.Set(status);
    return !known || known == status;
}

// False as well when there is no status or no monitor.
bool MediaFileDescriptor::IsGrowing() const {
    const auto status = mMediaFileStatus.Get();
    const auto monitor = status ? status->mMonitor.Get() : nullptr;
    return monitor && monitor->IsGrowing();
}

void MediaFileDescriptor::ResetMediaFileStatus() {
    if (const auto status = mMediaFileStatus.Get()) status->mMonitor.Reset();
}

void MediaFileDescriptor::KeepGrowingFileMonitor(bool keep) {
    if (!keep) ResetMediaFileStatus();
}

// Can be called again while the file grows: a pack generated earlier does not count as the file's
// own, so the partitions are scanned once more.
void MediaFileDescriptor::BeginGrowingFileMonitoring(std::chrono::milliseconds most) {
    ScopedLock lock(*mMutex, "BeginGrowingFileMonitoring");
    const bool hasOwnRIP = mHasRIP && !mIsGeneratedRIP;
    if (hasOwnRIP) {
        ZEL_TRACE(kCategory, 6,
                  "Growing monitoring for file " << UTF16ToUTF8String(mFilePath)
                                                 << " disabled, as a RIP was detected in the file.");
        ResetMediaFileStatus();
    }
    const auto scanners = PartitionScannerTable::Instance();
    // With a pack of its own the file only uses a scanner that is already there; none is made for
    // it.
    mPartitionScanner = hasOwnRIP ? scanners->Find(mFilePath) : scanners->FindAnyTime(mFilePath);
    if (!mPartitionScanner && !hasOwnRIP) {
        mPartitionScanner = std::make_shared<PartitionScanner>(mFilePath);
        scanners->Insert(mFilePath, mStamp, mPartitionScanner);
    }
    const auto reader = mReader.Get();
    if (!mPartitionScanner || !reader) return;
    const auto walked = GetWalkedUnits();
    if (walked && walked->isCounted()) most = std::chrono::milliseconds(0);
    // Readers would look for what lies behind the end of a list in its last partitions.
    if (!mPartitionScanner->GenerateRIP(kPartitionSearch, most)) return;
    std::unique_ptr<Packs::RandomIndexPack> pack = mPartitionScanner->BuildRandomIndexPack();
    if (!reader->loadRIP(pack)) return;
    // The flags change only after the reader has accepted the pack. Marking it as generated keeps
    // the next call from taking it for the file's own and ending the monitoring.
    mHasRIP = true;
    mIsGeneratedRIP = !hasOwnRIP;
}

// Does nothing until the shared status reports completion; then what was read from the unfinished
// file is dropped.
void MediaFileDescriptor::CheckGrowingFileCompletion() {
    const auto status = MediaFileStatusTable::Instance()->FindAnyTime(mFilePath);
    if (!status || !status->CheckCompletion([this] { return HasFooterInLastPartition(); })) return;
    ReadAfresh();
}

MediaFileDescriptor::Change MediaFileDescriptor::CatchUp() {
    ScopedLock lock(*mMutex, "CatchUp");
    // Once replaced, the descriptor stays so; it does not take up the new file.
    if (mIsReplaced) return Change::replaced;
    const HSX::FileStamp stamp = HSX::FileStamp::Read(mFilePath);
    const auto status = mMediaFileStatus.Get();
    // An empty stamp says nothing about the file, so it is not taken for a change and the known
    // stamp is kept.
    if (stamp == mStamp || stamp == HSX::FileStamp{}) return Change::none;
    if (status && !status->IsAboutFile()) return Change::replaced;
    // If no stamp was known before, the first one is only noted. There is nothing to compare it
    // with.
    const bool isUnchanged = mStamp == HSX::FileStamp{} || stamp.LooksUnwritten(mStamp);
    // Stored before either way out, so that the next call does not report the same change again.
    mStamp = stamp;
    if (isUnchanged) return Change::none;
    ReadAfresh();
    // Others may have described another file here in between.
    return mIsReplaced ? Change::replaced : Change::continued;
}

void MediaFileDescriptor::ReadAfresh() {
    ZEL_TRACE(kCategory, 6, "Flushing cached partition metadata");
    // CatchUp arrives here with mMutex already held, so the mutex has to allow the same thread to
    // lock it again.
    ScopedLock lock(*mMutex, "ReadAfresh");
    FlushCachedPartitionMetadata();
    // A closed file needs only the flush. An open one has its readers closed before it is opened
    // again, as they were built on the old metadata.
    if (!IsOpen()) return;
    CloseReaders();
    OpenFile(false);
}

void MediaFileDescriptor::ResolveExternalLocators(const Structural::Preface& preface) {
    ScopedLock lock(*mMutex, "ResolveExternalLocators");
    // Cleared first, so that a repeated call does not add the same paths twice.
    mHasExternalEssence = false;
    mExternalEssencePaths.clear();
    std::vector<std::u16string> audioPaths;

    const auto reader = mReader.Get();
    // The header stays null for files of other writers. The loop below then does not run, and both
    // lists end up empty.
    MXFIO::Partition* header = reader && IsGrassValleyK2(preface) ? reader->headerPartition() : nullptr;
    std::set<const Structural::GenericPackage*> packages; // in damaged files hundreds of containers name the same one
    for (uint32_t i = 0; const auto* container = header ? GetEssenceContainerData(i, &preface) : nullptr; ++i) {
        if (!packages.insert(container->linkedPackage()).second) continue;
        for (const std::u16string& path : GetLocatedFiles(FindPictureDescriptor(container), mFilePath))
            AddExternalPicture(path, *container, *header);

        if (ClassifyEssenceContainer(container) != kSoundOnly) continue;
        // Each sound track can have its own descriptor with its own locators, so files are
        // gathered by track.
        for (uint32_t t = 0; const auto* track = FindTrackOfLinkedPackage(t, container, kSoundOnly); ++t) {
            const uint32_t trackID = track->trackID() ? track->trackID()->value() : 0;
            const auto files = GetLocatedFiles(FindSoundDescriptor(container, trackID, false), mFilePath);
            audioPaths.insert(audioPaths.end(), files.begin(), files.end());
        }
    }
    if (!audioPaths.empty()) mHasExternalEssence = true;
    // Replaces the whole list at once, also with an empty one. Whoever still holds the old pointer
    // keeps the old list.
    mExternalAudioPaths.Set(std::make_shared<const std::vector<std::u16string>>(std::move(audioPaths)));
}

// Picture files come first, then sound files. The result is a copy, so it can be used without the
// lock.
std::vector<std::u16string> MediaFileDescriptor::GetExternalFiles() const {
    ScopedLock lock(*mMutex, "GetExternalFiles");
    std::vector<std::u16string> files = mExternalEssencePaths;
    const auto sound = mExternalAudioPaths.Get();
    files.insert(files.end(), sound->begin(), sound->end());
    return files;
}

void MediaFileDescriptor::AddExternalPicture(const std::u16string& path,
                                             const Structural::EssenceContainerData& container,
                                             MXFIO::Partition& header) {
    mHasExternalEssence = true;
    mExternalEssencePaths.push_back(path);
    // While the header is incomplete, growth shows in the picture file and not in the MXF file, so
    // the monitored path is changed.
    if (header.pack().isComplete()) {
        ZEL_TRACE(kCategory, 6, "Grass Valley file indicates it's complete, not monitoring for growing source.");
    } else if (const auto status = mMediaFileStatus.Get()) {
        ZEL_TRACE(kCategory, 6,
                  "Grass Valley file external video locator detected with incomplete status, overriding default "
                  "growing file path to video path: "
                      << UTF16ToUTF8String(path));
        status->SetMonitoredPath(path);
    }
    // A container without an index SID is looked up as 0.
    const uint32_t indexSID = container.indexSID() ? container.indexSID()->value() : 0;
    MXFIO::Partition* indexPartition = mReader->nextIndexPartition(header, indexSID);
    const auto packet = indexPartition ? indexPartition->nextIndexTableSegmentsKLV() : nullptr;
    if (!packet) return;
    const IndexTables::IndexTableSegment segment(*packet);
    // Only the first index segment is read, and only for its byte count; without one the known
    // value stays.
    if (segment.editUnitByteCount()) mEditUnitByteCount = segment.editUnitByteCount()->value();
    // Reading the segment has moved the partition's position, and later readers expect to start at
    // its beginning.
    indexPartition->rewind();
}

void MediaFileDescriptor::ArmFailSafeTimeout() {
    const int32_t seconds = zelcore::debug::DebugDatabase::Instance().GetInteger("Zarquin.FailSafeTimeoutInSeconds",
                                                                                 kDefaultFailSafeSeconds);
    // Set before waiting for the lock, so it takes effect even while a long read holds the mutex.
    mFailSafeArmed = true;
    ScopedLock lock(*mMutex, "ArmFailSafeTimeout");
    if (mDataSource) mDataSource->SetFailSafeDeadline(std::time(nullptr) + seconds);
}

// Returns true when the time ran out: the timeout was armed, but the data source no longer has its
// deadline.
bool MediaFileDescriptor::ClearFailSafeTimeout() {
    // The exchange lets only one of several simultaneous callers see the timeout as armed.
    const bool wasArmed = mFailSafeArmed.exchange(false);
    ScopedLock lock(*mMutex, "ClearFailSafeTimeout");
    if (!mDataSource) return false;
    // Has to be asked before the next line, which removes the deadline itself.
    const bool wasGivenUp = wasArmed && !mDataSource->HasFailSafeDeadline();
    mDataSource->SetFailSafeDeadline(0);
    return wasGivenUp;
}

} // namespace Zarquin
