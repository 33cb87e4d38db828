#include "Readers/AncPacketReader.h"

#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/ReadWatch.h"
#include "MetadataLookups.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"

#include <optional>

namespace Zarquin {

using MSDK::Pro::Exceptions::BaseException;
using MSDK::Pro::Exceptions::KeyNotFound;

std::unique_ptr<ANCPacketReader> ANCPacketReader::Create(std::shared_ptr<MediaFileDescriptor> file,
                                                         uint32_t essenceContainerIndex,
                                                         const Structural::Track* track) {
    std::unique_ptr<ANCPacketReader> reader(new ANCPacketReader);
    return file && reader->Initialize(*file, essenceContainerIndex, track) ? std::move(reader) : nullptr;
}

std::unique_ptr<ANCPacketReader> ANCPacketReader::Find(const std::shared_ptr<MediaFileDescriptor>& file,
                                                       const std::function<bool(ANCPacketReader&)>& isWanted) {
    const auto preface = file->GetPreface();
    const auto package = file->GetFirstLinkedPackage();
    const auto* const track = MXFUtils::FindDataTrack(package.get());
    for (uint32_t i = 0; const auto* container = track ? GetEssenceContainerData(i, preface.get()) : nullptr; ++i) {
        if (!dynamic_cast<const Structural::ANCPacketsDescriptor*>(FindDataDescriptor(container))) continue;
        auto reader = Create(file, i, track);
        if (reader && isWanted(*reader)) return reader;
    }
    return nullptr;
}

bool ANCPacketReader::Initialize(const MediaFileDescriptor& file, uint32_t essenceContainerIndex,
                                 const Structural::Track* track) {
    const auto* const timeline = dynamic_cast<const Structural::TimelineTrack*>(track);
    if (!timeline || !timeline->trackNumber() || !timeline->editRate()) return false;
    mDuration = file.mVideoFormat->mDuration;
    mEditRate = *timeline->editRate();
    BeginAtOrigin(*track, file);
    // Behind the last picture that is shown the file may hold others that it refers to.
    const auto format = file.mVideoFormat.Get();
    const bool countsPictures = int64_t{mEditRate.numerator()} * format->mFrameRateDen ==
                                int64_t{format->mFrameRateNum} * mEditRate.denominator();
    const int64_t count = countsPictures && mDuration > 0 ? mDuration : -1;
    // The element reader keeps what it needs of it.
    MediaFileDescriptor ownFile(file.mFilePath, file.mStartPosition);
    if (!ownFile.OpenFile(true)) throw MSDK::Pro::Exceptions::IOError(u"cannot be opened");
    // What comes with other pictures than those of long groups is found as they are, also without a list of partitions.
    const std::chrono::milliseconds most = format->mLongGOP ? std::chrono::hours(24) : std::chrono::milliseconds(500);
    if (file.IsGrowing()) ownFile.BeginGrowingFileMonitoring(most);
    if (const auto storage = ownFile.GetContentStorageReader(essenceContainerIndex))
        mElementReader = storage->elementReader(GetTrackName(*timeline), static_cast<int64_t>(mOrigin), count,
                                                MSDK::Pro::Templates::Rational<int32_t>(mEditRate));
    return mElementReader != nullptr;
}

bool ANCPacketReader::ReadNextPacket(ElementEditUnit& record, int64_t editUnit) {
    const bool isSought = editUnit >= 0;
    if (isSought) mElementReader->seek(mOrigin + editUnit);
    for (int failures = 0; failures < 2;) try {
            std::optional<HSX::ReadWatch::Pause> pause; // network storage mostly gives at the next try what it refused
            if (failures == 0) pause.emplace();
            mElementReader->nextEditUnit(0, record);
            if (record.packet) record.editUnitFromStart -= mOrigin;
            return record.packet != nullptr;
        } catch (const KeyNotFound&) {
            // The reader has passed over an edit unit without data. There may be many.
            if (isSought) ++failures;
        } catch (const BaseException&) {
            ++failures;
        }
    record.reset();
    return false;
}

} // namespace Zarquin
