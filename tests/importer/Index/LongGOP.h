#pragma once

#include "mxf/testing/MxfTestWriter.h"
#include "zelcore/Trace.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Zarquin {
class IndexTable;
}

/** The pictures of a long-GOP clip, as somebody knows them who has never seen its index. */
struct LongGOP {
    struct Picture {
        std::vector<uint8_t> bytes;
        bool isIFrame;
        int64_t display;
    };

    /// What ffmpeg reads from a file.
    static LongGOP Read(const std::string& path);
    /// What the test writer is told.
    explicit LongGOP(const std::vector<mxf_testing::AccessUnit>& pictures);

    int64_t GetStored(int64_t display) const;
    /// Where decoding must start: pictures shown before the I frame behind which they are stored need the one before.
    int64_t GetKeyFrame(int64_t display) const;
    /// In display order, from a picture on; -1 when there is none.
    int64_t GetNextIFrame(int64_t display) const;

    std::vector<Picture> stored;

private:
    LongGOP() = default;
};

/// Pictures by their types in display order, such as "IBBPBBP BBIBBP", in the order in which they are stored.
std::vector<mxf_testing::AccessUnit> MakePictures(std::string_view displayed);

/// Compares every mapping of the table, and the packets that it finds, for the first `count` pictures of the clip.
/// `offsetInShot` is that of the table.
void ExpectAgreement(Zarquin::IndexTable& table, const LongGOP& clip, const std::string& path, int64_t count,
                     int64_t offsetInShot = 0);

/// No traces while it lives: damaged files give thousands.
struct QuietTraces {
    QuietTraces() {
        zelcore::debug::SetTraceSink([](const char*, int, std::string_view) {});
    }
    ~QuietTraces() { zelcore::debug::SetTraceSink({}); }
};

/// Asks the table of a damaged file for everything. Only exceptions of the MXF library may come of it.
void TryEverything(Zarquin::IndexTable& table, const std::string& path);
