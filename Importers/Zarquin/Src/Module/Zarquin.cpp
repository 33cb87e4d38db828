/*
 * Builds the importer's parts and hands out its playback state as a copy made under mMutex, so
 * that the receiver can use it without holding the lock.
 */
#include "Module/Zarquin.h"

#include "Audio/AudioHandler.h"
#include "Clips/ParentMediaContainer.h"
#include "Module/EssenceDescriptorSupport.h"

namespace Zarquin {

Zarquin::Zarquin()
    : mAudioHandler(std::make_unique<AudioHandler>()), mContainer(std::make_shared<ParentMediaContainer>()) {
    mSupport = std::make_shared<EssenceDescriptorSupport>(mContainer);
}

// The body runs before the members are destroyed, so the container still exists here whatever the
// order of their release.
Zarquin::~Zarquin() { mContainer->EndWorkForLater(); }

Zarquin::PlaybackState Zarquin::GetPlaybackState() const {
    zelcore::threads::ScopedLock lock(mMutex);
    return {mContainer,         mEssenceDescriptor, mDecoderState, mFrameDecodeQueue,
            mSerialDecodeQueue, mTicksPerFrame,     mImporterID};
}

std::shared_ptr<MediaFileDescriptor> Zarquin::GetFirstVideoFile() const {
    const auto container = GetPlaybackState().mContainer;
    return container->mSegments.empty() ? nullptr : container->mSegments.front()->GetVideoFileDescriptor();
}

} // namespace Zarquin
