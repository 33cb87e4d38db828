#pragma once

#include <cstdint>
#include <string_view>

/// The bytes of a text, as a set that answers in one step.
class CGxByteSet {
public:
    constexpr explicit CGxByteSet(std::string_view bytes) {
        for (const unsigned char byte : bytes) mBits[byte / 64] |= uint64_t{1} << byte % 64;
    }
    constexpr bool bHas(unsigned char byte) const { return mBits[byte / 64] >> byte % 64 & 1; }

    /// The first position from `nStart` on whose byte is, or is not, in the set; else the size of the text.
    constexpr size_t nFindMember(std::string_view text, size_t nStart) const {
        while (nStart < text.size() && !bHas(text[nStart])) ++nStart;
        return nStart;
    }
    constexpr size_t nSkipMembers(std::string_view text, size_t nStart) const {
        while (nStart < text.size() && bHas(text[nStart])) ++nStart;
        return nStart;
    }

private:
    uint64_t mBits[4] = {};
};
