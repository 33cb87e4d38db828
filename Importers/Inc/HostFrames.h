#pragma once

#include "host/HostRecords.h"
#include "host/QPix.h"
#include "zelcore/Guid.h"

#include <cstdint>
#include <memory>
#include <span>

namespace zelcore::allocator {
class RecycledMemory;
}

namespace Importer {

/// A copy of the settings that the host keeps for a clip; empty when there are none.
std::shared_ptr<zelcore::allocator::RecycledMemory> CopySettings(std::span<const uint8_t> settings);
/// The bytes of such a copy.
std::span<const uint8_t> ViewSettings(const std::shared_ptr<zelcore::allocator::RecycledMemory>& settings);

/** The pictures of one stream in the host's frame cache, made with one choice of source settings and colours.
 *
 *  Whoever decodes a frame adds it here, and whoever asked for it takes it from here. Copies stand for the same
 *  pictures. Any thread may call. */
class HostFrames {
public:
    /// Matches pictures with every colour code.
    static constexpr uint32_t kAnyColorCode = 0xFFFFFFFF;

    /// `settings` come from CopySettings. An all-zero `colorSpace` is Rec. 709.
    HostFrames(uint32_t importerID, std::shared_ptr<zelcore::allocator::RecycledMemory> settings,
               const VmSDKGuid& colorSpace, uint32_t colorCode = kAnyColorCode);

    /// The cache takes a reference of its own.
    void Add(QPixHandle picture, int64_t frame) const;
    /// The same for a picture that serves requests in all colours.
    void AddForAnyColor(QPixHandle picture, int64_t frame) const;
    /// Null when the cache does not have it. A format of 0 x 0 takes any size.
    host::QPixReference Find(int64_t frame, const host::FrameFormat& format) const;
    /// The same without regard to the colours.
    host::QPixReference FindInAnyColor(int64_t frame, const host::FrameFormat& format) const;

    /// How many pictures of this kind the cache holds, if it holds nothing else.
    static uint64_t GetCapacity(const host::FrameFormat& format);

    /// Tells the host that the frame at this time will not come.
    void ReportError(int64_t ticks, const host::FrameFormat& format) const;

    uint32_t GetImporterID() const { return mImporterID; }
    /// Equal for objects that stand for the same pictures.
    zelcore::utility::Guid GetIdentifier() const;

private:
    uint32_t mImporterID;
    std::shared_ptr<zelcore::allocator::RecycledMemory> mSettings;
    VmSDKGuid mColorSpace;
    uint32_t mColorCode;
};

} // namespace Importer
