#pragma once

#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "mxf/testing/MxfTestWriter.h"

#include <memory>
#include <string>
#include <vector>

namespace test_support {

/// Pictures of which only the flags are known.
std::shared_ptr<Zarquin::EssenceDescriptor> MakePictures(uint32_t streamFlags, uint32_t opAtomKind = 0);

/// An importer whose steps are called one by one.
class SoundImporter : public Zarquin::Zarquin {
public:
    SoundImporter();
    using Zarquin::FindCompanionAudioFiles;
    using Zarquin::GetAudioSourceInfo;
    using Zarquin::mContainer;
    using Zarquin::VideoTiming;
};

/// Makes the clip that the metadata describe take tracks from the packages of other files as well.
void TakeTracksOf(const std::vector<std::string>& paths, mxf_testing::Metadata& metadata);

/// Opens a file and describes its sound.
std::shared_ptr<Zarquin::MediaFileDescriptor> OpenSound(const std::string& path, uint32_t streamFlags = 0,
                                                        const SoundImporter::VideoTiming& timing = {});
/// Interleaved, each in the upper bits. As many as come.
std::vector<int32_t> ReadSound(Zarquin::MediaFileDescriptor& file, int64_t start, uint32_t count);

} // namespace test_support
