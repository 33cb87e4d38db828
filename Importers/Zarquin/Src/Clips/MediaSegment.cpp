/*
 * Holds one stretch of a recording: its path, its place in time, the descriptor of its video file
 * and a list of descriptors for separate sound files. Opening, closing, counting and listing go
 * over the video file first and then the sound files. The list is not changed in place but
 * replaced by a longer copy.
 */
#include "Clips/MediaSegment.h"

#include "FileModel/MediaFileDescriptor.h"

#include <algorithm>

namespace Zarquin {

MediaSegment::MediaSegment(std::u16string path, int64_t start, int64_t duration)
    : mPath(std::move(path)), mStart(start), mDuration(duration) {}

bool MediaSegment::OpenFiles(const std::u16string& path) {
    mPath = path;
    // The descriptor is made only when there is none yet, from the path and start of that moment.
    // Later calls open the same one again.
    if (!mVideoFile) {
        mVideoFile = std::make_shared<MediaFileDescriptor>(mPath, mStart);
        return mVideoFile->OpenFile(false);
    }
    if (!mVideoFile->OpenFile(false)) return false;
    // Pictures play also without their sound.
    for (const auto& file : *mAudioFiles.Get())
        if (file) file->OpenFile(false);
    return true;
}

template <class Operation>
void MediaSegment::ForEachFile(Operation operation) const {
    if (mVideoFile) operation(*mVideoFile);
    // Holding the pointer keeps this list alive for the whole loop, even if AddAudioFile replaces
    // it meanwhile.
    const auto audioFiles = mAudioFiles.Get();
    for (const auto& file : *audioFiles)
        if (file) operation(*file);
}

bool MediaSegment::CloseFiles() {
    ForEachFile([](MediaFileDescriptor& file) { file.CloseFile(); });
    return true;
}

void MediaSegment::ReleaseFileHandles() {
    ForEachFile([](MediaFileDescriptor& file) { file.ReleaseFileHandles(); });
}

void MediaSegment::AddAudioFile(std::shared_ptr<MediaFileDescriptor> file) {
    auto files = std::make_shared<AudioFiles>(*mAudioFiles.Get());
    files->push_back(std::move(file));
    mAudioFiles.Set(std::move(files));
}

std::shared_ptr<MediaFileDescriptor> MediaSegment::GetFileDescriptor(int32_t index) const {
    const auto audioFiles = mAudioFiles.Get();
    // Without separate sound files, index 0 means the video file. Otherwise the index counts sound
    // files only. Null for an index out of range is what ends the loop in GetSoundLength.
    if (audioFiles->empty()) return index == 0 ? mVideoFile : nullptr;
    return index >= 0 && static_cast<size_t>(index) < audioFiles->size() ? (*audioFiles)[index] : nullptr;
}

int32_t MediaSegment::GetFileCount() const {
    int32_t count = 0;
    ForEachFile([&](const MediaFileDescriptor&) { ++count; });
    return count;
}

int64_t MediaSegment::GetSoundLength() const {
    int64_t longest = 0;
    for (int32_t i = 0; const auto file = GetFileDescriptor(i); ++i)
        longest = std::max(longest, file->mTrackAudioInfo->mDurationInSamples);
    return longest;
}

void MediaSegment::GetFilePaths(std::vector<std::u16string>& paths) const {
    ForEachFile([&](const MediaFileDescriptor& file) { paths.push_back(file.mFilePath); });
}

} // namespace Zarquin
