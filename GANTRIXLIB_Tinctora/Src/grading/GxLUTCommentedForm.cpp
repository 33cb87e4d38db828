// ".cub" files, in which all but the numbers is a comment:
//
//     # iDims 3
//     # width 17 17 17
//     # lutLength 101
//     # InputLUT
//     0.0 0.0 0.0
//     # Cube
//     0.0 0.0 0.0

#include "grading/GxLUTForms.h"

#include "foundation/GxAscii.h"
#include "grading/GxTextScanner.h"

#include <algorithm>
#include <cmath>

namespace Tinctora::GxLUTForms {

namespace {

constexpr uint32_t kLongestInputTable = 4096;

// The comparison is negated so that a NaN counts as a difference too.
bool bIsIdentity(const CGx3DLUT& row) {
    constexpr double kTolerance = 0.00001;
    const float* entry = row.pfGetTable();
    for (uint32_t i = 0; i < row.nGetSize(); ++i, entry += 4)
        for (size_t c = 0; c < 3; ++c)
            if (!(std::abs(entry[c] - double(i) / (row.nGetSize() - 1)) <= kTolerance)) return false;
    return true;
}

/// Some programs let the values run from the first to the last point of the cube, others from 0 to 1.
void CountFromZeroToOne(CGx3DLUT& inputTable, uint32_t width) {
    const float lastPoint = float(width - 1);
    float* const table = inputTable.pfGetWritableTable();
    float greatest = 0;
    const auto forEachValue = [&](auto visit) {
        for (size_t i = 0; i < 4 * inputTable.nGetEntryCount(); ++i)
            if (i % 4 < 3) visit(table[i]);
    };
    forEachValue([&](float value) { greatest = std::max(greatest, value); });
    if (std::abs(greatest - lastPoint) < std::abs(greatest - 1))
        forEachValue([&](float& value) { value /= lastPoint; });
}

// Goes through the comments in order, each changing what the next may mean: the length and the
// width must be declared before the table they size. The numbers of a table are taken by the
// comment that announces it, so Read itself meets a line without '#' only where none belongs.
class CCommentedCubeReader {
public:
    CCommentedCubeReader(CGx3DLUT& lut, std::string_view text, SRequest request)
        : mLUT(lut), mRest(text), mRequest(request) {}

    EResult Read() {
        for (std::string_view line; bGxTakeLine(mRest, line);) {
            if (!line.starts_with('#')) return ResultWithoutTable();
            line = GxTrimmed(line.substr(1));
            // A cube without a width cannot be sized, so the reading stops there with what it has,
            // which may be a row from the input table.
            if (bGxEqualNoCase(line, "End") || (bGxEqualNoCase(line, "Cube") && mWidth == 0)) break;
            if (!bReadComment(line)) return EResult::kFailed;
        }
        return mLUT.nGetSize() > 0 ? ResultOf(bFinishGrid(mLUT, mShaper, mRequest)) : ResultWithoutTable();
    }

private:
    // Only the header line makes the file surely this form. Without it, other readers get their
    // turn.
    EResult ResultWithoutTable() const { return mHasHeader ? EResult::kFailed : EResult::kOtherForm; }

    bool bReadComment(std::string_view comment) {
        // False also when the keyword fits but its numbers do not; the comment then goes on to the
        // tests below and may end up ignored.
        const auto matches = [&](std::string_view keyword, auto&... numbers) {
            CGxTextScanner scanner(comment);
            return scanner.bTake(keyword) && scanner.bTakeNumbers(numbers...);
        };
        uint32_t a, b, c;
        if (matches("iDims", a)) return a == 3;
        if (matches("oDims", a)) return a == 3 && mRequest.bAccepts(/*is3D=*/true);
        if (matches("lutLength", mLength)) return mLength >= 2 && mLength <= kLongestInputTable;
        // The width is stored before it is checked, which does no harm because a false answer ends
        // the reading.
        if (matches("width", a, b, c)) return (mWidth = a) == b && a == c && a >= 2 && a <= CGx3DLUT::kMax3DSize;
        if (bGxEqualNoCase(comment, "InputLUT")) return mLength == 0 || bReadInputTable();
        if (bGxEqualNoCase(comment, "Cube")) return bReadTable(mLUT, mWidth, /*is3D=*/true);

        float version;
        CGxTextScanner header(comment);
        mHasHeader |=
            header.bTake("Truelight") && header.bTake("Cube") && header.bTake("v") && header.bTakeNumber(version);
        return true;
    }

    // Without a width the input table is the LUT itself, a row; with one it is the shaper in front
    // of the cube.
    bool bReadInputTable() {
        if (mWidth == 0) return mRequest.bAccepts(/*is3D=*/false) && bReadTable(mLUT, mLength, /*is3D=*/false);
        if (!bReadTable(mShaper, mLength, /*is3D=*/false)) return false;
        CountFromZeroToOne(mShaper, mWidth);
        if (bIsIdentity(mShaper)) {
            // An empty shaper tells bFinishGrid to attach none, which spares a lookup that changes
            // nothing.
            mShaper.Clear();
            return true;
        }
        // The cap never cuts here, since the declared length is at most 4096 and that is a power
        // of two: 101 becomes 128.
        return !mRequest.upsample || bUpsample(mShaper, kLongestInputTable);
    }

    // Each entry needs a line of its own directly after the other. A comment in between, or an
    // early end, fails.
    bool bReadTable(CGx3DLUT& lut, uint32_t size, bool is3D) {
        if (!bMakeTable(lut, size, is3D, nMostTriples(mRest))) return false;
        float* const table = lut.pfGetWritableTable();
        std::string_view line;
        for (size_t i = 0; i < lut.nGetEntryCount(); ++i)
            if (!bGxTakeLine(mRest, line) || !bReadEntry(line, table + 4 * i)) return false;
        return true;
    }

    CGx3DLUT& mLUT;
    std::string_view mRest;
    const SRequest mRequest;
    CGx3DLUT mShaper;
    bool mHasHeader = false;
    uint32_t mLength = 0; ///< this and the width are 0 until they are declared
    uint32_t mWidth = 0;
};

} // namespace

EResult ReadCommentedCube(CGx3DLUT& lut, std::string_view text, SRequest request) {
    return CCommentedCubeReader(lut, text, request).Read();
}

} // namespace Tinctora::GxLUTForms
