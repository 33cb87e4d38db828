#pragma once

#include "foundation/GxList.h"
#include "frame_buffers/GxFrameBufferFormat.h"

namespace Tinctora {

class CGxComplexFrameBuffer;

/** One way from a format of the complex frame buffer to another. Converters have no state: any thread may use them. */
class CGxFrameBufferConverter {
public:
    virtual ~CGxFrameBufferConverter() = default;

    /// As `bCanConvert`, but also the row order must stay, and lines must not grow, nor shrink by more than 1 : 1.3.
    virtual bool bCanConvertInPlace(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target,
                                    uint32_t width) const;
    virtual bool bCanConvert(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const = 0;
    /// Converts every row into the row of the same number. The target has its format, its memory and the source's size;
    /// it is made unique, and only its pixels change. False, with nothing written, for want of memory.
    virtual bool bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const = 0;

    bool bConvertIfSupported(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const;
    /// Gives the buffer the format, in its own memory. False, and it keeps format and picture, when that cannot be.
    bool bConvertInPlace(CGxComplexFrameBuffer& buffer, const SGxFrameBufferFormat& format) const;
};

/** Changes the precision of RGB and RGBA of up to 16 bits through tables, which round. Two ways to 8 bits truncate
 *  instead: from 10-bit words without alpha, and from 16-bit integers to RGBA where the strides are whole units. */
class CGxDefaultChannelConverter : public CGxFrameBufferConverter {
public:
    bool bCanConvert(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const override;
    bool bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const override;

    /// The entries of a table from this precision; 0 for one that has none.
    static uint32_t nGetLookupTableSize(uint32_t precision);
    /// Makes a table, to be freed with `GxAlignedFree`. Entries are components of the target, and 32-bit numbers for
    /// 10 bits. Half infinities and not-a-numbers of either sign count as 1e9.
    static bool bBuildLookupTable(uint32_t sourcePrecision, uint32_t targetPrecision, void** table);
    /// The table of each channel, built on first use and kept for good. All four are the same one, exchanged or not.
    static bool bGetLookupTables(uint32_t sourcePrecision, uint32_t targetPrecision, bool exchange, const void** table0,
                                 const void** table1, const void** table2, const void** table3);
};

/** Keeps the high bytes of one channel of little-endian 16-bit integers. */
class CGxScalarFrameBufferConverter : public CGxFrameBufferConverter {
public:
    bool bCanConvert(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const override;
    bool bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const override;
};

/** Takes every pair among RGB and RGBA, and every pair of one type: by moving bytes where that does, else through the
 *  optimized converter or through floats, which truncates to 8 bits. */
class CGxFallbackFrameBufferConverter : public CGxFrameBufferConverter {
public:
    bool bCanConvert(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const override;
    /// Also false when it would need floats of a format that is unknown.
    bool bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const override;
    /// Whether moving bytes does.
    bool bHasDirectPath(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const;
};

/** Rounds little-endian float RGBA to 8 or 10 bits, ties to even, and truncates 16-bit RGBA to 8-bit RGBA. */
class CGxOptimizedFrameBufferConverter : public CGxFrameBufferConverter {
public:
    /// Never: only the fallback converter uses this one.
    bool bCanConvert(const SGxFrameBufferFormat&, const SGxFrameBufferFormat&) const override { return false; }
    /// False, with nothing written, unless all rows of both start at multiples of 16 and have room for whole groups.
    bool bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const override;
};

/** The converters in the order in which they are asked: default, scalar, fallback. */
class CGxChannelConverterList : public CGxDeletingList<CGxFrameBufferConverter> {
public:
    static const CGxChannelConverterList& Get();

    /// The first that takes the pair, or null.
    const CGxFrameBufferConverter* poFind(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) const;
    const CGxFrameBufferConverter* poFindInPlace(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target,
                                                 uint32_t width) const;

private:
    CGxChannelConverterList();
};

} // namespace Tinctora
