// The table that is baked into a look document.

#include "grading/GxLUTForms.h"

#include "foundation/GxAscii.h"
#include "grading/GxTextScanner.h"
#include "services/GxXMLFile.h"

#include <algorithm>

namespace Tinctora::GxLUTForms {

namespace {

bool bIsLook(std::string_view text) {
    constexpr size_t kBytesThatTell = 1024;
    constexpr std::string_view kDeclaration = "<?xml";
    // Only the first 1024 bytes are searched. A look tag that comes later does not count, and the
    // text is then taken for another form.
    const std::string_view start = GxTrimmed(text.substr(0, kBytesThatTell));
    return bGxEqualNoCase(start.substr(0, kDeclaration.size()), kDeclaration) && start.find("<look>") != start.npos;
}

bool bEnterLUT(CGxXMLFile& reader) {
    while (!(reader.bReadChild() && reader.bIsTag("look")))
        if (reader.bIsEndOfText()) return false;
    // Returns with the reader still on the LUT element, so that bReadLUT can go on with its
    // children.
    for (; reader.bReadChild(); reader.bSkipElement())
        if (reader.bIsTag("LUT")) return true;
    return false;
}

/// Upper-case digits, with anything between them.
bool bReadData(CGx3DLUT& lut, uint32_t size, std::string_view text) {
    // Two digits for a byte and three floats for an entry make 24 digits. A table with 8 entries
    // needs exactly 192; one digit more or less and the data is refused.
    constexpr size_t kDigitsPerEntry = 2 * 3 * sizeof(float);
    const auto isDigit = [](char c) { return bGxIsDigit(c) || (c >= 'A' && c <= 'F'); };
    const size_t digits = std::count_if(text.begin(), text.end(), isDigit);
    if (!bMakeTable(lut, size, /*is3D=*/true, digits / kDigitsPerEntry) ||
        digits != lut.nGetEntryCount() * kDigitsPerEntry)
        return false;

    float* const table = lut.pfGetWritableTable();
    uint8_t* const bytes = reinterpret_cast<uint8_t*>(table);
    size_t count = 0;
    uint8_t lastTwo = 0;
    for (const char c : text) {
        if (!isDigit(c)) continue;
        // The shift pushes the older digit out, so lastTwo holds the latest two. Each byte is
        // written twice: for 3F the first write stores an unfinished value, and the second, at the
        // same index, replaces it with 0x3F.
        lastTwo = uint8_t(lastTwo << 4 | (bGxIsDigit(c) ? c - '0' : c - 'A' + 10));
        // Bytes are stored in the order of the text, so the floats follow the byte order of the
        // machine: 0000803F is 1.0 on a little-endian one.
        bytes[count++ / 2] = lastTwo;
    }
    // So far the triples lie packed in the first three quarters of the table. Source and target
    // are the same pointer, so the expansion has to work in place.
    CGx3DLUT::ExpandRGBToRGBA(table, table, lut.nGetEntryCount(), 1);
    return true;
}

bool bReadLUT(CGx3DLUT& lut, CGxXMLFile& reader) {
    uint32_t size = 0;
    CGx3DLUT::Float4 minimum = {0, 0, 0, 1}, maximum = {1, 1, 1, 1};
    const auto readChild = [&] {
        if (reader.bIsTag("size")) return reader.sGetValue().bGetUInt(size, 2, CGx3DLUT::kMax3DSize);
        if (reader.bIsTag("domainmin")) return reader.sGetValue().bGetFloat4(minimum.data());
        if (reader.bIsTag("domainmax")) return reader.sGetValue().bGetFloat4(maximum.data());
        // The data is checked against the size read so far, so the size element has to come first.
        // Tags not listed here are passed over.
        return !reader.bIsTag("data") || bReadData(lut, size, reader.ValueView());
    };
    for (; reader.bReadChild(); reader.bSkipElement())
        if (!readChild()) return false;
    lut.SetDomain(minimum, maximum);
    return lut.nGetSize() > 0;
}

} // namespace

EResult ReadLook(CGx3DLUT& lut, std::string_view text, SRequest) try {
    // Text without the marks of a look is turned away before the XML reader sees it, so a parse
    // error below means a broken look and not another form.
    if (!bIsLook(text)) return EResult::kOtherForm;
    CGxXMLFile reader;
    reader.bOpen(CGxString(text), /*isFile=*/false);
    return ResultOf(bEnterLUT(reader) && bReadLUT(lut, reader));
} catch (const CGxXMLParseError&) {
    return EResult::kFailed;
}

} // namespace Tinctora::GxLUTForms
