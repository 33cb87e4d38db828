#pragma once

#include "mxf/IndexTables.h"

namespace Zarquin {

/** An index-table segment read item by item, which takes segments of some writers that the library refuses: items in
 *  any order, unknown items, arrays longer than their item says. It gets an InstanceUID of its own.
 *  It is used through its base. */
class CustomIndexTableSegment final : public MSDK::Pro::IndexTables::IndexTableSegment {
public:
    /** Reads the packet's value from where it stands to its end. Throws InvalidIndexSegment for what it cannot read,
     *  NotEnoughData where the value ends within an item's tag and length. */
    explicit CustomIndexTableSegment(MSDK::Pro::KLV::Packet& packet);

private:
    struct Item;
    static const Item kItems[];

    void ReadDeltaEntries(MSDK::Pro::KLV::Value& value);
    void ReadIndexEntries(MSDK::Pro::KLV::Value& value);
};

} // namespace Zarquin
