#include "Module/Zarquin.h"

#include "Audio/AudioHandler.h"
#include "Clips/ParentMediaContainer.h"
#include "Module/EssenceDescriptorSupport.h"

namespace Zarquin {

Zarquin::Zarquin()
    : mAudioHandler(std::make_unique<AudioHandler>()), mContainer(std::make_shared<ParentMediaContainer>()) {
    mSupport = std::make_shared<EssenceDescriptorSupport>(mContainer);
}

Zarquin::~Zarquin() = default;

} // namespace Zarquin
