#pragma once

#include "ArriImageSdk/Transform.h"
#include "CameraRaw/ArriClipFile.h"
#include "CameraRaw/ArriRawSourceSettings.h"
#include "HSX/FileStamp.h"
#include "SharedSlot.h"
#include "zelcore/Threads.h"

#include <memory>
#include <optional>
#include <string>

struct arrimxf_buffer_t;
struct arrimxf_dyn_metadata_t;
struct arrimxf_file_t;
struct arrimxf_position_t;

namespace ArriRaw::DataIO {

/** One ARRIRAW clip, read through the camera maker's MXF library, in the terms of the maker's image library.
 *
 *  Frames count as they are stored: the caller adds the origin. Any thread may call. What builds metadata throws
 *  ArriImageSdk::Error when the image library does not allow a name. */
class ArriMxfClipReader {
public:
    using AllocatorPtr = ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryAllocator>;
    using BlockPtr = ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryBlock>;

    /// Throws std::runtime_error when the file does not open.
    explicit ArriMxfClipReader(std::u16string path);

    /// Whether it is an ARRIRAW clip with at least one whole frame. Other files cost one small read.
    bool Open();
    /// Opens the clip and reads what developing it needs.
    bool Initialize();
    /// Empty unless the last Open or Initialize answered true.
    std::shared_ptr<arrimxf_file_t> GetFileHandle() const { return mFile.Get(); }
    /** Gives the file handle back to the system. The next read takes a new one, and reads the clip anew when another
     *  file lies there, or the same one was written to. */
    void CloseFile();
    /// When the clip was read: the reader knows no frame that was written later.
    uint64_t GetFileSize() const;

    /// A copy for the caller, with the values of frame 0. Empty when the file does not describe its pictures.
    ArriImageSdk::Metadata::MetaElementPtr GetClipMetadata();

    /** False for a frame that the clip does not have or that cannot be read. The block of an HDE frame is larger than
     *  the frame. With `makeSample` it goes into the sample; otherwise `sample` is left empty. */
    bool ArriRawReadSample(uint64_t frame, const AllocatorPtr& allocator, BlockPtr& block,
                           ArriImageSdk::Transform::SamplePtr& sample, bool makeSample);
    bool ReadSample(uint64_t frame, const AllocatorPtr& allocator, ArriImageSdk::Transform::SamplePtr& sample);
    bool ReadFrameBuffer(uint64_t frame, const AllocatorPtr& allocator, BlockPtr& block);

    /// In seconds, of the frame that was read last; 0/1 before, and when its rate is not known.
    int GetSampleDurationNumerator() const;
    int GetSampleDurationDenominator() const;

    /// What the camera recorded for the frame; zeros for what it did not.
    arrimxf_dyn_metadata_t ReadArriRawDynamicMetadata(uint64_t frame);

    /// Takes the settings that the camera recorded. False without clip metadata.
    bool LoadDefaultDevelopmentSettings();
    /// All zeros before they are loaded.
    Zarquin::ArriRawSourceSettings GetDevelopmentSettings() const;
    /// What the decoder offers for this clip; nothing without clip metadata.
    std::optional<ArriImageSdk::Metadata::Reflect::MetaDescriptor::NumericRange> ReadExposureIndexRange();

    /// How the MXF library reads; `user` is the reader.
    static int64_t ArriRawReadCallback(const arrimxf_buffer_t* buffer, uint64_t offsetInBuffer,
                                       const arrimxf_position_t* position, uint64_t count, void* user);

private:
    /// False, with nothing changed, when it is no ARRIRAW clip.
    bool ReadClip();
    std::shared_ptr<arrimxf_file_t> OpenWithLibrary();
    bool ReopenFile();
    void BuildClipMetadata();
    bool ReadPicture(uint64_t frame, ArriImageSdk::Platform::IMemoryAllocator& allocator, BlockPtr& block);
    uint64_t ChooseBlockSize(uint64_t frameSize);
    bool ReadAt(uint64_t offset, void* bytes, uint64_t size);

    /// Guards all members. The library reads through the callback, so every call that may read is made under it too.
    mutable zelcore::threads::RecursiveMutex mMutex;
    const std::u16string mPath;
    HSX::FileStamp mStamp; ///< of the file that was read
    std::unique_ptr<ArriClipFile> mClipFile;
    SharedSlot<arrimxf_file_t> mFile; ///< asked for with every request, which must not wait for a frame being read
    ArriImageSdk::Metadata::MetaElementPtr mClipMetadata;
    uint64_t mDuration = 0;
    Zarquin::ArriRawSourceSettings mSettings{};
    ArriImageSdk::Types::Rational mSampleDuration;
    bool mIsHde = false;
    uint64_t mHdeBufferSize = 0;
};

} // namespace ArriRaw::DataIO
