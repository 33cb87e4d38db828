/*
 * Writes a LUT as XML and reads it back, with a shaper nested inside as an element of the same
 * kind. The reader gathers the children of a level in an SElement and builds the LUT once the
 * level ends, so their order does not matter. A LUT that the cache knows by its digest is taken
 * from there, and the hexadecimal data is decoded otherwise.
 */
#include "grading/Gx3DLUT.h"

#include "grading/GxLUTForms.h"
#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"

namespace Tinctora {

namespace {

/// Shapers of shapers: each level is a call, in the reader and in every look-up.
constexpr uint32_t kMostLevels = 16;

// What the text leaves out keeps these defaults, such as a domain from 0 to 1. The data is a view,
// so the text behind it has to last until poMakeLUT has run.
struct SElement {
    double minimum[3] = {0, 0, 0};
    double maximum[3] = {1, 1, 1};
    CGxString fileName;
    CGxString hash;
    uint32_t size = 0;
    bool is3D = false;
    std::string_view data;
    std::unique_ptr<CGx3DLUT> shaper;
};

CGxString sDomainElement(std::string_view name, uint32_t indent, const CGx3DLUT::Float4& corner) {
    const double triple[] = {corner[0], corner[1], corner[2]};
    return CGxString::sXMLElementDoubleTriple(name, indent, triple);
}

// Alpha is 1 in both corners, which makes its range 0; SetDomain copes with that.
CGx3DLUT::Float4 Corner(const double (&triple)[3]) { return {float(triple[0]), float(triple[1]), float(triple[2]), 1}; }

// Unknown tags are passed over. What fails the whole LUT is a number, triple or flag that cannot
// be parsed.
bool bReadValue(CGxXMLFile& reader, SElement& element) {
    if (reader.bIsTag("min")) return reader.sGetValue().bGetDoubleTriple(element.minimum);
    if (reader.bIsTag("max")) return reader.sGetValue().bGetDoubleTriple(element.maximum);
    if (reader.bIsTag("size")) return reader.sGetValue().bGetUInt(element.size);
    if (reader.bIsTag("is3d")) return reader.sGetValue().bGetBool(element.is3D);
    if (reader.bIsTag("filename")) element.fileName = sGxUnescapeQuotes(reader.sGetValue());
    if (reader.bIsTag("hash")) element.hash = reader.sGetValue();
    if (reader.bIsTag("data")) element.data = reader.ValueView();
    return true;
}

std::unique_ptr<CGx3DLUT> poMakeLUT(const SElement& element) {
    auto lut = std::make_unique<CGx3DLUT>();
    // On a hit the rest of the element is ignored, its data, domain and path included.
    if (lut->bShareFromCache(element.hash)) return lut;

    constexpr size_t kDigitsPerEntry = 2 * CGx3DLUT::kEntryBytes;
    // An entry of 16 bytes takes 32 digits, so a cube of size 2 needs exactly 8 * 32 = 256.
    // Shorter or longer data is refused.
    if (!GxLUTForms::bMakeTable(*lut, element.size, element.is3D, element.data.size() / kDigitsPerEntry) ||
        element.data.size() != lut->nGetEntryCount() * kDigitsPerEntry ||
        !CGxString(element.data).bGetBinary(lut->pfGetWritableTable(), unsigned(element.data.size() / 2)))
        return nullptr;
    lut->SetFilePath(element.fileName);
    lut->SetShaper(element.shaper.get());
    lut->SetDomain(Corner(element.minimum), Corner(element.maximum));
    // Lengthening a row changes its table and so its digest, which is why it comes before the LUT
    // enters the cache under that digest.
    if (!lut->bUpsample1D()) return nullptr;
    lut->AddToCache(lut->sGetHashText());
    return lut;
}

std::unique_ptr<CGx3DLUT> poReadLevel(CGxXMLFile& reader, uint32_t level) {
    if (level > kMostLevels) return nullptr;
    SElement element;
    while (reader.bReadChild()) {
        if (reader.bIsTag("sublut")) {
            // A second shaper at the same level is an error. The nested call has already read its
            // element to the end, so the loop goes on without skipping it.
            if (element.shaper || !(element.shaper = poReadLevel(reader, level + 1))) return nullptr;
            continue;
        }
        if (!bReadValue(reader, element)) return nullptr;
        reader.bSkipElement();
    }
    return poMakeLUT(element);
}

} // namespace

// The path is left out when empty, and the digest is not written at all.
void CGx3DLUT::WriteXML(CGxString& out, uint32_t indent) const {
    if (!mFilePath.bIsEmpty()) out += CGxString::sXMLElement("filename", indent, sGxEscapeQuotes(mFilePath));
    out += CGxString::sXMLElementBool("is3d", indent, mIs3D);
    out += CGxString::sXMLElementUInt("size", indent, mSize);
    out += sDomainElement("min", indent, mDomain.minimum);
    out += sDomainElement("max", indent, mDomain.maximum);
    CGxString digits;
    digits.SetBinary(mTable.get(), unsigned(nGetEntryCount() * kEntryBytes), /*bHex=*/true);
    out += CGxString::sXMLElement("data", indent, digits);
    if (!mShaper) return;
    out += CGxString(' ', indent) + "<sublut>\n";
    mShaper->WriteXML(out, indent + 2);
    out += CGxString(' ', indent) + "</sublut>\n";
}

std::unique_ptr<CGx3DLUT> CGx3DLUT::poReadXML(CGxXMLFile& reader) { return poReadLevel(reader, 1); }

} // namespace Tinctora
