#pragma once

#include "mxf/Partitions.h"

namespace Zarquin {

/// The reader of one file's partitions. It also finds out whether the file got its footer since it was opened.
class CustomReader : public MSDK::Pro::MXFIO::Reader2 {
public:
    static constexpr uint32_t kBlockSize = 65536;

    CustomReader(std::shared_ptr<MSDK::Pro::DataIO::RandomAccessDataSource> source,
                 std::shared_ptr<const MSDK::Pro::MetaMetadata::Dictionary> dictionary)
        : Reader2(std::move(source), std::move(dictionary), kBlockSize) {}

    using Reader2::lastPartitionFromHeaderFooterOffset;
};

} // namespace Zarquin
