/*
 * Opens and closes the readers of one MXF file and takes from its header what the rest of the
 * descriptor needs, from the kind of container to the bytes of an edit unit. OpenFile() leads
 * through OpenReaders() to ReadHeader(), and later questions use the reader that these leave in
 * mReader. Without one they answer from what is already known or report failure. The readers are
 * exchanged under mMutex, which the methods take again when they call each other. Metadata and
 * index tables also live in tables shared by path, so they can outlast a closed file.
 */
#include "CameraRaw/ArriMxfClipReader.h"
#include "CustomFileDataSource.h"
#include "FileModel/CustomReader.h"
#include "FileModel/FileCaches.h"
#include "FileModel/GrowingFileMonitor.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FileModel/MediaFileStatus.h"
#include "FileModel/PartitionMetadataLoader.h"
#include "HSX/AsyncFileReader.h"
#include "HSX/ReadWatch.h"
#include "Index/IndexTable.h"
#include "MetadataDictionaries.h"
#include "MetadataLookups.h"
#include "Readers/BodyPackets.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/GenericContainer.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"
#include "zelcore/Utility.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using Exceptions::BaseException;
using zelcore::string::UTF16ToUTF8String;
using zelcore::threads::ScopedLock;

namespace {

// Also the unit to which GetBlockSize() rounds, so it must stay above zero.
constexpr uint32_t kSmallestBlock = 65536;
// Has to fit the uint32_t that GetBlockSize() returns, and has to be a multiple of the smallest
// block, or a clamped size would not be one.
constexpr int64_t kLargestBlock = 1024 * 1024 * 1024;
constexpr int32_t kDefaultBlockKilobytes = 1024;

constexpr uint32_t kArriRawCodec = 0x61727269; ///< "arri"

/// Where the footer of a file is searched that its header does not name. ARRI's hold long tables behind it.
constexpr uint64_t kFooterSearch = 4 * 1024 * 1024;
constexpr uint64_t kArriFooterSearch = 20 * 1024 * 1024;

uint32_t GetBlockSize(bool smallBlocks) {
    if (smallBlocks) return kSmallestBlock;
    const int64_t kilobytes =
        zelcore::debug::DebugDatabase::Instance().GetInteger("Zarquin.ReadBlockSizeinKB", kDefaultBlockKilobytes);
    // Rounds down to whole blocks: 1000 KB are 1024000 bytes, 15.6 blocks, and become 15 * 65536 =
    // 983040. A setting below 64 KB gives 0 here and is lifted to one block by the clamp, as is a
    // negative one.
    const int64_t wholeBlocks = kilobytes * 1024 / kSmallestBlock * kSmallestBlock;
    return static_cast<uint32_t>(std::clamp<int64_t>(wholeBlocks, kSmallestBlock, kLargestBlock));
}

// Optional properties come as null pointers; a missing one reads as empty text.
std::u16string GetText(const Types::UTF16String* text) { return text ? text->value() : std::u16string(); }

} // namespace

// Asks for the MXF reader alone, so it may say true while OpenFile() still has to open the
// asynchronous one.
bool MediaFileDescriptor::IsOpen() const { return static_cast<bool>(mReader); }

// True only when both the MXF reader and the asynchronous reader are there. The block size counts
// just when the data source is created: a file that is already open keeps the one it has.
bool MediaFileDescriptor::OpenFile(bool smallBlocks) {
    ScopedLock lock(*mMutex, "MediaFileDescriptor::OpenFile");
    // What readers have noted of a file that could not be read may be wrong, and its handles may stay useless.
    const auto asyncReader = mAsyncFileReader.Get();
    if ((mDataSource && mDataSource->HasFailed()) || (asyncReader && asyncReader->HasFailed())) {
        CloseReaders();
        mAsyncFileReader.Reset();
    }
    const auto hasReaders = [this] { return mReader && mAsyncFileReader; };
    if (hasReaders()) return true;
    const HSX::ReadWatch reads;
    try {
        // Counterpart of the CloseFile() that CloseReaders() calls on the table.
        if (const auto indexTable = mIndexTable.Get()) indexTable->ReopenFile();
        OpenReaders(smallBlocks);
    } catch (const BaseException& exception) {
        // If ReadHeader() throws, mReader is already set. The file then counts as open with
        // whatever was learned up to that point, unless a read failed.
        ZEL_TRACE("Zarquin", 6, "Zarquin caught the following exception during OpenFile(): " << exception.what());
    }
    if (reads.HasSeenFailure()) CloseFile(); // half open it would pass for a damaged one
    return hasReaders();
}

std::shared_ptr<HSX::AsyncFileReader> MediaFileDescriptor::GetAsyncFileReader() {
    if (auto reader = mAsyncFileReader.Get(); reader && !reader->HasFailed()) return reader;
    // OpenFile() locks the same mutex again, so it must be recursive. Holding it across both steps
    // keeps ReleaseFileHandles() from taking the new reader away before it is fetched. The result
    // is null if the file could not be opened.
    ScopedLock lock(*mMutex, "GetAsyncFileReader"); // no quiet may come between
    OpenFile(false);
    return mAsyncFileReader.Get();
}

// Creates only what is missing: after ReleaseFileHandles() that is the asynchronous reader, while
// mReader and the header data stay. The caller holds mMutex.
void MediaFileDescriptor::OpenReaders(bool smallBlocks) {
    if (!mAsyncFileReader) {
        auto asyncReader = std::make_shared<HSX::AsyncFileReader>();
        // A refusal leaves the member empty, which makes OpenFile() answer false, but the MXF
        // reader is still tried.
        if (asyncReader->Open(mFilePath) >= 0) mAsyncFileReader.Set(std::move(asyncReader));
    }
    if (mReader) return;
    // Taken before the content is read, so that a file which changes meanwhile leaves an older
    // stamp on what gets cached, not a newer one.
    if (!mMediaFileStatus) mStamp = HSX::FileStamp::Read(mFilePath);
    mDataSource = CreateCustomFileDataSource(mFilePath, GetBlockSize(smallBlocks));
    // An empty file gets no reader, so OpenFile() answers false and the next call tries again.
    if (mDataSource->GetFileSize() == 0) return;
    mReader.Set(std::make_shared<CustomReader>(mDataSource, MXFUtils::GetDictionary()));
    const bool isSameFile = InitializeGrowingFileStatus();
    if (!isSameFile) {
        mIsReplaced = true;
        mPartitionMetadata.Reset();
        // Must go back to 0, because ReadHeader() overwrites it only with other sizes.
        // GetDuration() would otherwise divide by that of the old file.
        mEditUnitByteCount = 0;
    }
    ReadHeader();
    const auto indexTable = mIndexTable.Get();
    if (isSameFile || !indexTable) return;
    BeginGrowingFileMonitoring(); // the partitions that are known are those of the old file
    InitializeIndexTable(indexTable->GetBodySID(), indexTable->WasBuiltSpeculatively());
    // The table is fetched anew, since InitializeIndexTable() may have put another in the place of
    // the one held here.
    GetIndexTable()->SuggestCodec(mVideoFormat->mCodec); // other clips share the table
}

void MediaFileDescriptor::ReadHeader() {
    const auto reader = mReader.Get();
    MXFIO::Partition* header = reader->headerPartition();
    if (!header) return;
    mHeaderBodySID = header->pack().bodySID();
    if (const auto preface = GetPreface()) {
        ChooseEssenceContainer(*preface);
        if (MXFUtils::IsArriRawFile(preface.get())) {
            // Comes before the index segments are read, so a segment that names a size still has
            // the last word.
            SetArriRawEditUnitByteCount();
            VideoFormatInfo format = *mVideoFormat.Get();
            format.mCodec = kArriRawCodec;
            SetVideoFormatInfo(format);
            ZEL_TRACE("Zarquin", 7, "MXF ARRIRAW container detected.");
        }
        ReadIdentification(*preface);
        ResolveExternalLocators(*preface);

        zelcore::utility::Timer timer;
        timer.Start();
        mHasRIP = reader->loadRIP();
        mIsGeneratedRIP = false;
        // It is the last thing that a recorder writes into the file.
        if (mHasRIP && mIsComplete && !mHasExternalEssence) ResetMediaFileStatus();
        ZEL_TRACE("Zarquin", 7, "loadRIP() time: " << timer.GetElapsedMilliseconds() << " ms");
        ZEL_TRACE("Zarquin", 7,
                  "MXF RIP is present in file: " << UTF16ToUTF8String(mFilePath) << " : " << (mHasRIP ? "yes" : "no"));
    }
    // Suppose the first segment has duration 1 and 500 bytes, the second duration 250 and 1000
    // bytes. The loop stores 500, goes on, replaces it by 1000 and stops. Had the first segment a
    // duration of 250, it would stop there at once.
    while (const auto packet = header->nextIndexTableSegmentsKLV()) {
        const IndexTables::IndexTableSegment segment(*packet);
        const Types::UInt32* byteCount = segment.editUnitByteCount();
        // Segments of edit units that vary in size say 0, also where the size was measured above.
        if (byteCount && *byteCount != 0) mEditUnitByteCount = *byteCount;
        // The first edit unit may have a size and a segment of its own.
        if (segment.duration() != 1) break;
    }
    header->rewind();
}

// Picks one label to stand for the file. The first picture wins and ends the search; without one,
// the first of bwf, aes3 and aLaw is kept. Timed text, then aes3, then a picture gives each in
// turn and ends with the picture; aes3 followed by bwf stays aes3.
void MediaFileDescriptor::ChooseEssenceContainer(const Structural::Preface& preface) {
    using namespace GenericContainer;
    const auto isOneOf = [](int32_t kind, std::initializer_list<int32_t> kinds) {
        return std::ranges::find(kinds, kind) != kinds.end();
    };
    EssenceContainerInfo chosen;
    for (uint32_t i = 0; const Types::UniversalLabel* label = preface.essenceContainer(i); ++i) {
        const EssenceContainerInfo info = essenceContainerInfo(*label);
        // Keeps a file that holds nothing but the kinds skipped below from ending up without any
        // container.
        if (i == 0) chosen = info;
        if (isOneOf(info.kind, {unknown, vbi, anc, timedText})) continue;
        // Whatever is not named here counts as picture, so a new kind of sound has to be added to
        // the list.
        const bool isPicture = !isOneOf(info.kind, {otherSound, bwf, aes3, aLaw, encrypted});
        if (isPicture || !isOneOf(chosen.kind, {bwf, aes3, aLaw})) chosen = info;
        if (isPicture) break;
    }
    mEssenceContainerKind = chosen.kind;
    mEssenceContainerMapping = chosen.mapping;
}

// Takes the first identification; without one, the names stay as they were. InitializeIndexTable()
// later looks into the product name, so this has to run before it.
void MediaFileDescriptor::ReadIdentification(const Structural::Preface& preface) {
    const Structural::Identification* writer = preface.identification(0);
    if (!writer) return;
    mCompanyName = GetText(writer->companyName());
    mProductName = GetText(writer->productName());
    mVersionString = GetText(writer->versionString());
    ZEL_TRACE("Zarquin", 7,
              "File generated by: " << UTF16ToUTF8String(mCompanyName) << ", " << UTF16ToUTF8String(mProductName));
}

bool MediaFileDescriptor::CloseFile() {
    ZEL_PROFILE("Zarquin::CloseFile", 1);
    ScopedLock lock(*mMutex, "CloseFile");
    CloseReaders();
    mAsyncFileReader.Reset();
    if (const auto clipReader = mArriClipReader.Get()) clipReader->CloseFile();
    return true;
}

// mReader was built upon mDataSource and goes before it. The caller holds mMutex.
void MediaFileDescriptor::CloseReaders() {
    mVideoElementReader.reset();
    mAudioElementReader.reset();
    mEssenceReader.reset();
    mContentStorageReaders.clear();
    mReader.Reset();
    mDataSource.reset();
    // What a growing file said about itself may be outdated at the next opening. The metadata of
    // any other file stays, which spares reading it again.
    if (IsGrowing()) FlushCachedPartitionMetadata();
    if (const auto indexTable = mIndexTable.Get()) indexTable->CloseFile();
}

// Gives back handles without forgetting the file: mReader stays, so IsOpen() does not change, and
// the next OpenFile() has only the asynchronous reader to create.
void MediaFileDescriptor::ReleaseFileHandles() {
    ScopedLock lock(*mMutex, "ReleaseFileHandles");
    if (mDataSource) mDataSource->Close();
    mAsyncFileReader.Reset();
    mEssenceReader.reset();
    if (const auto indexTable = mIndexTable.Get()) indexTable->CloseFile();
}

// ---- Header metadata

std::shared_ptr<Metadata::PartitionMetadata> MediaFileDescriptor::GetPartitionMetadata() {
    // Three places are asked in turn: this descriptor, the table shared by path, and the file
    // itself. The answer is null if neither of the first two knows it and no reader is open, or if
    // reading failed.
    if (auto metadata = mPartitionMetadata.Get()) return metadata;
    ScopedLock lock(*mMutex, "GetPartitionMetadata");
    // Another thread may have loaded it while this one waited for the lock.
    if (auto metadata = mPartitionMetadata.Get()) return metadata;

    auto metadata = PartitionMetadataTable::Instance()->Find(mFilePath);
    if (metadata) {
        if (MXFUtils::IsArriRawMetadata(*metadata))
            mArriRawPictureEssenceDescriptor.Set(ArriRawPictureEssenceDescriptorTable::Instance()->Find(mFilePath));
    } else if (const auto reader = mReader.Get()) {
        ZEL_PROFILE("Zarquin::GetPartitionMetadata", 1);
        // Only a file whose footer was found is searched from its end; otherwise the header has to
        // do.
        MXFIO::Partition* partition =
            mIsComplete ? reader->backwardFirstPartitionWithFinalMetadata() : reader->headerPartition();
        ArriRawMetadata arriRaw;
        const HSX::ReadWatch reads;
        metadata = LoadPartitionMetadata(partition, mFilePath, &arriRaw);
        // Nothing is stored after a failed read, or sets that were missed once would be missing
        // for everybody who asks the table.
        if (!metadata || reads.HasSeenFailure()) return {};
        if (arriRaw.mPictureDescriptor) {
            // Goes in before the metadata, because whoever finds the metadata in its table looks
            // for this descriptor right away.
            ArriRawPictureEssenceDescriptorTable::Instance()->Insert(mFilePath, mStamp, arriRaw.mPictureDescriptor);
            mArriRawPictureEssenceDescriptor.Set(arriRaw.mPictureDescriptor);
            mArriRawMetadataSet = arriRaw.mSet;
            mArriRawDescriptorDefinition = arriRaw.mDefinition;
        }
        PartitionMetadataTable::Instance()->Insert(mFilePath, mStamp, metadata);
    }
    mPartitionMetadata.Set(metadata);
    return metadata;
}

void MediaFileDescriptor::FlushCachedPartitionMetadata() {
    if (!mPartitionMetadata) return;
    ArriRawPictureEssenceDescriptorTable::Instance()->Erase(mFilePath);
    PartitionMetadataTable::Instance()->Erase(mFilePath);
    mPartitionMetadata.Reset();
}

// ---- Length and frame index

bool MediaFileDescriptor::HasFooter() {
    // A footer once found is not looked for again. This method follows only the offset in the
    // header, while HasFooterInLastPartition() searches the end of the file and may read far more.
    if (mIsComplete) return true;
    ScopedLock lock(*mMutex, "HasFooter");
    const auto reader = mReader.Get();
    if (!reader || mIsComplete) return mIsComplete;
    try {
        mIsComplete = reader->lastPartitionFromHeaderFooterOffset() != nullptr;
    } catch (const BaseException&) {
        // The header names a place where no partition is, or not yet.
        mIsComplete = false;
    }
    return mIsComplete;
}

bool MediaFileDescriptor::HasFooterInLastPartition() {
    if (mIsComplete) return true;
    ScopedLock lock(*mMutex, "HasFooterInLastPartition");
    const auto reader = mReader.Get();
    if (!reader || mIsComplete) return mIsComplete;
    const uint64_t searchSize = IsVendorARRI(reader->headerPartition()) ? kArriFooterSearch : kFooterSearch;
    const MXFIO::Partition* last = reader->lastPartition(searchSize);
    if (last && last->pack().partitionKind() == Packs::PartitionPack::footer) mIsComplete = true;
    return mIsComplete;
}

// Walks on from the first essence partition through those of the same body, passing over any
// without essence. Reaching the end means true, meeting essence again means false, and so does a
// file without a reader or essence.
bool MediaFileDescriptor::IsEssenceInOnePartition() {
    ScopedLock lock(*mMutex, "IsEssenceInOnePartition");
    try {
        const auto reader = mReader.Get();
        MXFIO::Partition* next = reader ? FindEssencePartition(*reader) : nullptr;
        if (!next) return false;
        do next = reader->nextPartition(*next, next->pack().bodySID());
        while (next && !HasEssence(*next));
        return !next;
    } catch (const BaseException&) {
        return true; // nothing can be found behind the damage
    }
}

void MediaFileDescriptor::SetIndexTable(std::shared_ptr<IndexTable> indexTable) {
    ScopedLock lock(*mMutex, "SetIndexTable");
    const auto old = mIndexTable.Get();
    // InitializeIndexTable() also hands over a table that it merely refreshed. Leaving here keeps
    // that table's file open and the element readers alive.
    if (indexTable == old) return;
    if (old) old->CloseFile();
    mVideoElementReader.reset();
    mAudioElementReader.reset();
    mIndexTable.Set(std::move(indexTable));
}

// Reuses the known table of this path if body and start position fit, and builds one if not;
// either way it is refreshed before it is set. A codec of 0 leaves the table's codec alone.
void MediaFileDescriptor::InitializeIndexTable(uint32_t bodySID, bool speculative, uint32_t codec) {
    ScopedLock lock(*mMutex, "InitializeIndexTable");
    const bool isGrowing = IsGrowing();
    const auto tables = MetaIndexTable::Instance();
    auto indexTable = isGrowing ? tables->FindAnyTime(mFilePath) : tables->Find(mFilePath);
    // The same file may stand elsewhere in another clip, or hold several bodies.
    const bool isNew =
        !indexTable || indexTable->GetBodySID() != bodySID || indexTable->GetOffsetInShot() != mStartPosition;
    if (isNew) {
        // Essence in the header partition belongs to a writer that also puts the whole index there.
        if (mHeaderBodySID != 0 && !isGrowing) speculative = false;
        const bool isICR = mProductName.find(u"iCR") != std::u16string::npos;
        indexTable =
            std::make_shared<IndexTable>(mFilePath, mPartitionScanner, bodySID, mStartPosition, isICR, speculative);
    }
    if (codec != 0) indexTable->SetCodec(codec);
    // Copied while the lock is held, since OpenReaders() may write mStamp afterwards.
    const HSX::FileStamp stamp = mStamp;
    lock.Unlock(); // the table reads through a file of its own, which may take long
    ZEL_TRACE("Zarquin.IndexTable", 6,
              (isNew ? "Building" : "Refreshing") << " the index of " << UTF16ToUTF8String(mFilePath));
    indexTable->Refresh();
    // Only when it is whole: until then, requests go on with the old one.
    if (isNew) tables->Insert(mFilePath, stamp, indexTable);
    SetIndexTable(indexTable);
}

// Counts edit units. If their size is fixed, the space between partitions is divided by it; if
// not, the index table has to be built or refreshed, which takes longer. On failure the duration
// is -1.
int32_t MediaFileDescriptor::GetDuration(int64_t& duration) {
    duration = -1;
    try {
        const auto preface = GetPreface();
        const auto* container = MXFUtils::GetFirstEssenceContainerData(preface.get());
        if (!container) return host::kFailed;
        const uint32_t bodySID = container->bodySID() ? container->bodySID()->value() : 0;
        // Read once, so that a reopening in another thread cannot put a 0 under the division
        // below.
        const uint32_t byteCount = mEditUnitByteCount;
        if (byteCount == 0) {
            InitializeIndexTable(bodySID, true, mVideoFormat->mCodec);
            duration = GetIndexTable()->GetDuration();
            return host::kNoError;
        }
        // Not taken earlier, because InitializeIndexTable() gives up only its own hold on the
        // mutex: with a second one out here, it would stay locked while the table reads.
        ScopedLock lock(*mMutex, "GetDuration");
        const auto reader = mReader.Get();
        const MXFIO::Partition* partition = reader ? reader->headerPartition() : nullptr;
        if (!partition) return host::kFailed;
        int64_t editUnits = 0;
        while (const MXFIO::Partition* next = reader->nextPartition(*partition)) {
            const uint64_t begin = partition->bodyAbsoluteOffset();
            const uint64_t end = next->partitionAbsoluteOffset();
            // With 400000 bytes per edit unit, 10000000 bytes of essence make 25. Each partition
            // drops its own remainder. The comparison keeps the unsigned difference from wrapping
            // around. The last partition is not counted, as nothing behind it tells where it ends.
            if (partition->pack().bodySID() == bodySID && end > begin) editUnits += (end - begin) / byteCount;
            partition = next;
        }
        duration = editUnits;
        return host::kNoError;
    } catch (const BaseException&) {
        duration = -1;
        return host::kFailed;
    }
}

} // namespace Zarquin
