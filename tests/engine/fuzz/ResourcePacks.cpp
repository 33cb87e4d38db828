/*
 * Opens the input as a resource pack and asks for each entry that its index names. The pack reader
 * takes a path, so the bytes go through a file first. Read walks the same index in memory to learn
 * the names, since made-up ones would seldom match an entry.
 */
#include "FuzzTarget.h"

#include "text/GxResourceFile.h"

namespace {

// A record is a 4-byte type, the name and a 4-byte offset: 4 + 32 + 4 = 40.
constexpr size_t kHeaderSize = 12, kRecordSize = 40, kNameSize = 32;

void Read(std::string_view bytes) {
    CGxResourceFile pack(FromSystemPath(fuzz::AsFile(bytes)));
    for (size_t at = kHeaderSize; at + kRecordSize <= bytes.size(); at += kRecordSize) {
        const CGxString name(bytes.substr(at + 4, kNameSize));
        pack.poGetImage(name);
        pack.poGetFont(name);
        std::vector<char> data(pack.nGetResourceSize(name));
        pack.bReadResource(data.data(), data.size(), name);
    }
}

std::string Word(uint32_t value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

std::vector<std::string> Samples() {
    const std::pair<std::string, std::string> entries[] = {{"SBMPa", Word(1) + Word(2) + Word(3) + "bgr.BGR."},
                                                           {"JPEGa@2X", Word(2) + Word(1) + Word(4) + "bgraBGRA"},
                                                           {"DATAb", "skipdata"},
                                                           {"FONTDejaVuSans", "OTTO and no more"}};
    std::string index = "GXRF" + Word(100) + Word(std::size(entries)), payloads;
    for (auto [record, payload] : entries) {
        record.resize(4 + kNameSize);
        // Offsets count from the start of the pack. With four entries the first payload lies at 12
        // + 4 * 40 = 172, and the second at 192, as the first has 20 bytes.
        index += record + Word(kHeaderSize + kRecordSize * std::size(entries) + payloads.size());
        payloads += payload;
    }
    return {index + payloads};
}

const fuzz::Reader kResourcePacks('%', Read, Samples);

} // namespace
