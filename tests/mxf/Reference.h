#pragma once

#include <cstdint>
#include <string>
#include <vector>

/** What libavformat, which shares nothing with our library, finds in an MXF file. */
namespace reference {

/// Key offset and value length of every packet that it parsed outside of the essence, and of the essence packets that
/// it met on the way.
struct Packet {
    uint64_t offset;
    uint64_t length;
    auto operator<=>(const Packet&) const = default;
};

struct Partition {
    uint64_t offset;
    uint64_t previous;
    uint64_t footer;
    uint32_t indexSID;
    uint32_t bodySID;
    auto operator<=>(const Partition&) const = default;
};

struct Structure {
    std::vector<Packet> packets;
    std::vector<Partition> partitions; // in file order
};
Structure StructureOf(const std::string& path);

/// One demuxed essence packet. `position` is where its key stands.
struct EssencePacket {
    int stream;
    int64_t position;
    bool keyFrame;
    std::vector<uint8_t> bytes;
};
struct Essence {
    struct Stream {
        bool video;
        uint32_t trackID;
        int32_t rateNumerator;
        int32_t rateDenominator;
    };
    std::vector<Stream> streams;
    std::vector<EssencePacket> packets; // in file order
};
Essence EssenceOf(const std::string& path);

} // namespace reference
