/*
 * Chooses, creates and caches the readers that fetch picture and sound elements from an MXF file.
 * The choice depends on the writer of the file, the wrapping of its essence, the state of its
 * index and whether it has a footer; the content storage reader takes what no special reader
 * claims. The getters work under the descriptor's mutex and return pointers that the descriptor
 * owns. For files that still lack a full index, the whole pictures are counted by a walk through
 * the essence, and the units walked are shared by file path.
 */
#include "Codecs/FourCharacterCodes.h"
#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "FileModel/FileCaches.h"
#include "FileModel/GrowingProfile.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FileModel/OperationalPatterns.h"
#include "FileModel/PartitionScanner.h"
#include "HSX/AsyncFileReader.h"
#include "HSX/ReadWatch.h"
#include "Index/IndexTable.h"
#include "MetadataDictionaries.h"
#include "MetadataLookups.h"
#include "Readers/ClipWrappedReaders.h"
#include "Readers/CustomAsyncReader.h"
#include "Readers/ExternalSourceElementReader.h"
#include "Readers/IndexBasedReaders.h"
#include "Readers/Op1bAudioElementReader.h"
#include "Readers/RawFormatReaders.h"
#include "mxf/EditUnits.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

using namespace MSDK::Pro;
using MXFIO::ElementReader;
using zelcore::threads::ScopedLock;

namespace {

constexpr uint32_t kEssenceReaderBlock = 65536;

Templates::Rational<int32_t> GetRate(const Types::Rational& rate) { return {rate.numerator(), rate.denominator()}; }

bool IsEnabled(const char* setting) { return zelcore::debug::DebugDatabase::Instance().GetFlag(setting); }

/// Null for a file whose edit units are not all alike: the other readers take it. All must lie in one partition.
template <class Reader>
std::unique_ptr<Reader> MakeAsyncReader(const std::shared_ptr<CustomReader>& reader,
                                        const std::shared_ptr<HSX::AsyncFileReader>& file) {
    // Only an invalid index segment turns into null here. Other exceptions reach the caller.
    try {
        auto made = std::make_unique<Reader>(reader, file);
        return made->HasElements() ? std::move(made) : nullptr;
    } catch (const Exceptions::InvalidIndexSegment&) {
        return nullptr;
    }
}

} // namespace

std::shared_ptr<MXFIO::ContentStorageReader> MediaFileDescriptor::GetContentStorageReader(uint32_t containerIndex) {
    ScopedLock lock(*mMutex, "GetContentStorageReader");
    // This is a reference to the cache entry. If the reader or container is missing it stays
    // empty, and the next call tries again.
    std::shared_ptr<MXFIO::ContentStorageReader>& storage = mContentStorageReaders[containerIndex];
    if (storage) return storage;

    ZEL_PROFILE("Zarquin::GetContentStorageReader", 1);
    const auto reader = mReader.Get();
    const auto preface = GetPreface();
    const auto* container = GetEssenceContainerData(containerIndex, preface.get());
    if (!reader || !container) return {};
    const bool hasFooter = HasFooter();
    std::shared_ptr<GrowingProfile> profile;
    // Only a file without a footer gets a profile, and only with clip-wrapped or D10 essence.
    if (!hasFooter &&
        (mEssenceContainerMapping == GenericContainer::clipWrapped || mEssenceContainerKind == GenericContainer::d10))
        profile = std::make_shared<GrowingProfile>();
    const bool isIndexed = mHasRIP && hasFooter;
    storage = std::make_shared<MXFIO::ContentStorageReader>(reader, *container, isIndexed, isIndexed, profile,
                                                            GetWalkedUnits());
    return storage;
}

// Returns the record of edit units already walked, or null once the file is complete. The table is
// keyed by path, so the storage readers and WalkToLastPicture() build on the same record.
std::shared_ptr<MXFIO::WalkedUnits> MediaFileDescriptor::GetWalkedUnits() {
    const auto table = WalkedUnitsTable::Instance();
    if (mIsComplete) {
        table->Erase(mFilePath); // the index tells all
        return nullptr;
    }
    auto walked = table->FindAnyTime(mFilePath);
    // The new object is assigned inside the call, so that the table and the caller hold the same
    // one.
    if (!walked) table->Insert(mFilePath, mStamp, walked = std::make_shared<MXFIO::WalkedUnits>());
    return walked;
}

// Null without a material package. That outcome isn't cached, so a later call looks again.
MXFIO::EssenceReader* MediaFileDescriptor::GetEssenceReader() {
    ScopedLock lock(*mMutex, "GetEssenceReader");
    if (mEssenceReader) return mEssenceReader.get();
    const auto preface = GetPreface();
    const auto* package = MXFUtils::FindMaterialPackage(preface.get());
    if (!package) return nullptr;

    ZEL_PROFILE("Zarquin::GetEssenceReader", 8);
    // This reader has a data source of its own, so its reads don't move the position of mReader.
    const auto reader = std::make_shared<CustomReader>(CreateCustomFileDataSource(mFilePath, kEssenceReaderBlock),
                                                       MXFUtils::GetDictionary());
    mEssenceReader = std::make_unique<MXFIO::EssenceReader>(reader, *preface, *package, false, true, nullptr);
    mEssenceReader->setIndexTableHandlingMode(0);
    return mEssenceReader.get();
}

// ---- Who wrote the file

bool MediaFileDescriptor::IsAvidXDCAM() const {
    const auto format = mVideoFormat.Get();
    return format->mCodec == "mpg2"_codec && format->mOPKind == kOpAtom &&
           (ContainsNoCase(mCompanyName, u"Avid") || ContainsNoCase(mCompanyName, u"Marquis"));
}

bool MediaFileDescriptor::IsArriRawFromArri() const {
    return mVideoFormat->mCodec == "arri"_codec && ContainsNoCase(mCompanyName, u"ARRI");
}

bool MediaFileDescriptor::IsSonyRawFile() const {
    return mVideoFormat->mCodec == "sraw"_codec && ContainsNoCase(mCompanyName, u"Sony");
}

bool MediaFileDescriptor::IsQuivraWriter500Frame1280x540(uint32_t width, uint32_t height) const {
    return EqualsNoCase(mCompanyName, u"Quivra Systems Incorporated") && mVersionString == u"5.0.0" && width == 1280 &&
           height == 540;
}

// True only if there is an index table, so callers can use the table without a further check. An
// incomplete file without one is left to the other readers.
bool MediaFileDescriptor::UsesIndexBasedReader() const {
    const auto index = GetIndexTable();
    return index && (!mIsComplete || index->WasBuiltSpeculatively() || index->HasIndexThatMOGCannotRead());
}

// ---- Element readers

bool MediaFileDescriptor::HasEqualEditUnits() {
    ScopedLock lock(*mMutex, "HasEqualEditUnits");
    const auto reader = mReader.Get();
    return reader && CustomClipWrappedVideoElementReader(reader).HasEqualEditUnits();
}

// Counts the pictures that can be read whole within the given time. A second walk follows if reads
// failed during the first, and both share one deadline, so the retry has only the time that is
// left.
int64_t MediaFileDescriptor::CountWholePictures(std::chrono::milliseconds most) {
    const auto end = std::chrono::steady_clock::now() + most;
    const HSX::ReadWatch reads;
    int64_t count = 0;
    bool isUnreadable = false;
    {
        const HSX::ReadWatch::Pause pause; // behind a place that stays unreadable nothing can be found
        count = WalkToLastPicture(end);
        if (reads.HasSeenFailure()) {
            const HSX::ReadWatch again; // what network storage refuses once it mostly gives at the next try
            count = WalkToLastPicture(end);
            isUnreadable = count == 0 && again.HasSeenFailure();
        }
    }
    // Reported after the pause has ended, and only if the second walk also met failures and found
    // nothing.
    if (isUnreadable) HSX::ReadWatch::NoteFailure();
    return count;
}

// Returns 0 if the file has no container, no partition scanner or raises an MXF exception.
int64_t MediaFileDescriptor::WalkToLastPicture(std::chrono::steady_clock::time_point end) {
    // Computed anew for each step, so that time spent on monitoring is taken from the walk.
    const auto getRest = [&] {
        return std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    };
    ScopedLock lock(*mMutex, "WalkToLastPicture");
    try {
        BeginGrowingFileMonitoring(getRest()); // an index in the last partitions spares most of the walk
        const auto preface = GetPreface();
        const auto* container = MXFUtils::GetFirstEssenceContainerData(preface.get());
        if (!container || !mPartitionScanner) return 0;
        // Others may go on with the file's own reader. And where that has read much in one go, the system would read
        // far more ahead than a walk needs.
        const auto reader =
            std::make_shared<CustomReader>(CreateCustomFileDataSource(mFilePath, CustomReader::kBlockSize), nullptr);
        auto partitions = mPartitionScanner->BuildRandomIndexPack();
        if (mHasRIP) reader->loadRIP(partitions);
        MXFIO::ContentStorageReader storage(reader, *container, false, false, nullptr, GetWalkedUnits());
        // The walk can take long, so others get the mutex meanwhile. It uses only local objects
        // from here on, and preface keeps alive the metadata to which container points.
        lock.Unlock();

        const auto count = static_cast<int64_t>(storage.countEditUnits(getRest()).value_or(0));
        uint64_t size, offset;
        // The last unit may still be in the middle of being written. It counts only if its frame
        // info can be found: of 100 units found, 99 remain if unit 99 has none.
        const bool isLastWhole = count > 0 && GetFrameInfo(count - 1, size, offset) == host::kNoError;
        return isLastWhole ? count : std::max<int64_t>(count - 1, 0);
    } catch (const Exceptions::BaseException&) {
        return 0;
    }
}

ElementReader* MediaFileDescriptor::GetVideoElementReader() {
    ScopedLock lock(*mMutex, "GetVideoElementReader");
    // A null result isn't remembered either, so a file that had no picture track yet is tried
    // again at the next call.
    if (!mVideoElementReader) {
        ZEL_PROFILE("Zarquin::GetVideoElementReader", 1);
        TraceCheckpoint("GetVideoElementReader", 1);
        mVideoElementReader = MakeVideoElementReader();
        TraceCheckpoint("GetVideoElementReader", 9);
    }
    return mVideoElementReader.get();
}

// Goes from the most special case to the most general, and the order matters: the readers for
// certain writers must come before the index-based ones, which would also accept their files. The
// caller holds the mutex.
std::unique_ptr<ElementReader> MediaFileDescriptor::MakeVideoElementReader() {
    const auto reader = mReader.Get();
    const auto preface = GetPreface();
    const Structural::TimelineTrack* track = MXFUtils::FindPictureTrack(preface.get());
    // Without a picture track, an essence track of the material package serves instead.
    if (!track)
        track = MXFUtils::FindPackageTrack(MXFUtils::FindMaterialPackage(preface.get()), MXFUtils::kEssenceTrack);
    TraceCheckpoint("GetVideoElementReader", 2);
    if (!track || !reader) return nullptr;

    using namespace GenericContainer;
    const int32_t kind = mEssenceContainerKind;
    const auto index = GetIndexTable();
    if (mHasExternalEssence && !mExternalEssencePaths.empty())
        return std::make_unique<ExternalVideoEssenceReader>(mExternalEssencePaths.front(), mEditUnitByteCount);
    if (IsAvidXDCAM() && index) return std::make_unique<AvidXDCAMReader>(reader, index);
    // That reader goes by equal steps through one partition.
    if (IsSonyRawFile() && mEditUnitByteCount != 0 && IsEssenceInOnePartition())
        return std::make_unique<SonyRAWReader>(reader, mEditUnitByteCount);
    if (IsArriRawFromArri()) return std::make_unique<ArriRawReader>(reader, mEditUnitByteCount);
    TraceCheckpoint("GetVideoElementReader", 5);
    if (UsesIndexBasedReader()) {
        // This reader isn't limited to Avid files here: it serves whatever clip-wrapped essence
        // needs the index table.
        if (index->IsClipWrapped()) return std::make_unique<AvidXDCAMReader>(reader, index);
        return std::make_unique<CustomIndexBasedElementReader>(reader, index);
    }
    TraceCheckpoint("GetVideoElementReader", 7);
    const bool isAvcOrVc3 = kind == avcByteStream || kind == vc3;
    // Needs the setting to be on. If the edit units turn out to be unequal, the choice simply goes
    // on below.
    if (isAvcOrVc3 && mAsyncFileReader && IsEnabled("Zarquin.EnableAsyncVideoReader") && IsEssenceInOnePartition())
        if (auto made = MakeAsyncReader<CustomAsyncVideoReader>(reader, mAsyncFileReader.Get())) return made;
    // D10 is accepted without measuring; for AVC and VC-3 the equal size must first be proved.
    if (!HasFooter() && (kind == d10 || (isAvcOrVc3 && HasEqualEditUnits())))
        return std::make_unique<CustomClipWrappedVideoElementReader>(reader);

    TraceCheckpoint("GetVideoElementReader", 8);
    const auto storage = GetContentStorageReader(MXFUtils::GetFirstEssenceContainerIndex(preface.get()));
    const Types::Rational rate = track->editRate() ? *track->editRate() : Types::Rational();
    return storage ? storage->elementReader(GetTrackName(*track), 0, -1, GetRate(rate)) : nullptr;
}

// Returns a reader set to the given track, or the present one, which may be null, if nothing fits.
// The pointer is good only until the next call, as that may select another track in the same
// reader or replace it.
ElementReader* MediaFileDescriptor::GetAudioElementReader(uint32_t track) {
    ScopedLock lock(*mMutex, "GetAudioElementReader");
    ZEL_PROFILE("Zarquin::GetAudioElementReader", 8);
    const auto reader = mReader.Get();
    const auto preface = GetPreface();
    if (!reader || !preface) return mAudioElementReader.get();

    const auto audio = mTrackAudioInfo.Get();
    const bool isAvcOrVc3 =
        mEssenceContainerKind == GenericContainer::avcByteStream || mEssenceContainerKind == GenericContainer::vc3;
    // A track number beyond the list gives a default entry, so the lookups below stay within
    // bounds.
    const AudioTrackEntry wanted = track < audio->mTracks.size() ? audio->mTracks[track] : AudioTrackEntry();
    // The importer's own readers are made once and serve every track.
    const auto keep = [&](uint32_t selected, auto make) {
        if (!mAudioElementReader) mAudioElementReader = make();
        // The track is selected at each call and not only at creation, because the last caller may
        // have asked for another one.
        if (auto* const all = dynamic_cast<CustomAudioElementReader*>(mAudioElementReader.get()))
            all->SetTrack(selected);
        return mAudioElementReader.get();
    };
    if (UsesIndexBasedReader())
        return keep(wanted.mElementNumber,
                    [&] { return std::make_unique<CustomIndexBasedAudioElementReader>(reader, GetIndexTable()); });
    // A reader of this type exists only if the edit units have already been found equal, so the
    // measuring isn't repeated for each track.
    const bool isMeasured = dynamic_cast<CustomClipWrappedAudioElementReader*>(mAudioElementReader.get());
    if (isAvcOrVc3 && !HasFooter() && (isMeasured || HasEqualEditUnits()))
        return keep(wanted.mTrackIndex, [&] { return std::make_unique<CustomClipWrappedAudioElementReader>(reader); });
    // Tracks with different origins can't take this path. Once made, the reader is returned as it
    // is, with no track selected.
    if (isAvcOrVc3 && mAsyncFileReader && audio->HasOneOrigin() && IsEnabled("Zarquin.EnableAsyncAudioReader")) {
        if (dynamic_cast<CustomAsyncAudioReader*>(mAudioElementReader.get())) return mAudioElementReader.get();
        auto made = IsEssenceInOnePartition() ? MakeAsyncReader<CustomAsyncAudioReader>(reader, mAsyncFileReader.Get())
                                              : nullptr;
        if (made) {
            mAudioElementReader = std::move(made);
            return mAudioElementReader.get();
        }
    }
    if (audio->mOp1bSamplesPerEditUnit != 0)
        return keep(wanted.mTrackIndex,
                    [&] { return std::make_unique<CustomOp1bAudioElementReader>(reader, audio->mBodySID); });

    // The general path needs a real entry, because container, track index and kind are all taken
    // from it.
    if (track >= audio->mTracks.size()) return mAudioElementReader.get();
    const auto* container = GetEssenceContainerData(wanted.mContainerIndex, preface.get());
    const auto* found = FindTrackOfLinkedPackage(wanted.mTrackIndex, container, wanted.mTrackKind);
    const auto storage = found ? GetContentStorageReader(wanted.mContainerIndex) : nullptr;
    if (storage)
        mAudioElementReader = storage->elementReader(
            GetTrackName(*found), 0, -1,
            {static_cast<int32_t>(audio->mEditRateNum), static_cast<int32_t>(audio->mEditRateDen)});
    return mAudioElementReader.get();
}

// Silent unless mFailSafeArmed is set. The numbers rise along the path through the choice of a
// video reader, so the trace shows how far it came: 1, 2, 5, 9 means that the index-based branch
// was taken, or one of the readers just before checkpoint 7.
void MediaFileDescriptor::TraceCheckpoint(const char* operation, int checkpoint) const {
    if (mFailSafeArmed) ZEL_TRACE("Zarquin", 6, operation << " checkpoint " << checkpoint);
}

} // namespace Zarquin
