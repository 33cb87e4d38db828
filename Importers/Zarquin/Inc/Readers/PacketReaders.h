#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace Zarquin {

class CustomPacketReader;
class MediaFileDescriptor;

/// The readers of the data packets that lie beside a clip's pictures. They hold its files open.
class PacketReaders {
public:
    /** That for the packets which a pixel format stands for: "@ANC", "@VBI" or "@DVM". Empty when the file has none.
     *  Exceptions of the MXF library pass to the caller. */
    std::shared_ptr<CustomPacketReader> Get(const std::shared_ptr<MediaFileDescriptor>& file, uint32_t pixelFormat);
    /// The next request makes them anew.
    void Close();

private:
    struct Entry {
        std::shared_ptr<CustomPacketReader> reader;
        int64_t frames = 0; ///< of its file when it was made: it does not see what has grown since
    };
    std::mutex mMutex;
    std::map<std::pair<std::shared_ptr<MediaFileDescriptor>, uint32_t>, Entry> mEntries; ///< by file and pixel format
};

} // namespace Zarquin
