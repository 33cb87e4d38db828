#pragma once

/// What decoding the ARRIRAW frames of one file needs beside the file.
namespace ArriRaw {

/// Memory for the frames of one file.
class ArriRawAllocator {};

/// Decoder and processing chain of one file.
class ArriRawInitialize {};

} // namespace ArriRaw

/// The devices that can process ARRIRAW frames. There are none here.
class ArriDeviceRegistry {
public:
    /// Looks for them at the first call.
    static void Enumerate() {}
};
