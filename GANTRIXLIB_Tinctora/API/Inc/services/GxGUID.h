#pragma once

#include "foundation/GxString.h"

#include <array>
#include <cstdint>

/** The plain 16 bytes of an identifier. All zeros is the null identifier. */
struct SGxGUID {
    uint32_t Data1 = 0;
    uint16_t Data2 = 0;
    uint16_t Data3 = 0;
    std::array<uint8_t, 8> Data4{};

    bool operator==(const SGxGUID&) const = default;
};
static_assert(sizeof(SGxGUID) == 16);

/** A 128-bit identifier with its 8-4-4-4-12 text. It starts as the null identifier.
 *  Any number of threads may read one, as long as none changes it. */
class CGxGUID {
public:
    CGxGUID() : CGxGUID(SGxGUID()) {}
    explicit CGxGUID(const SGxGUID& value);

    /** Becomes a new time-based identifier (RFC 4122, version 1). Its node is the first network adapter's address,
     *  else the user setting "System.GUID.NodeID", else random; the first call of a process keeps it in that setting.
     */
    void Generate();
    /** False, and nothing changes, unless all eleven fields are there. What follows the last one is not looked at. */
    bool bParse(const CGxString& text);

    /** The text exactly as it was parsed, else in lower case. */
    const CGxString& sGetString() const { return mText; }
    const SGxGUID& GetValue() const { return mValue; }

private:
    SGxGUID mValue;
    CGxString mText;
};
