/*
 * Times the engine's tag reader beside a Xerces SAX parser on one generated document. Both count
 * the property elements, and a count other than 100,000 throws, so neither can win by skipping
 * text.
 */
#include "Benchmark.h"

#include "foundation/GxCRC32CheckSum.h"
#include "services/GxXMLFile.h"

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/parsers/SAXParser.hpp>
#include <xercesc/sax/HandlerBase.hpp>

#include <stdexcept>

namespace {

constexpr size_t kProperties = 100'000;

CGxString Document() {
    CGxString text = "<properties>\n";
    for (size_t i = 0; i < kProperties; ++i) {
        text += "  <property>\n" + CGxString::sXMLElement("name", 4, "Src.Metadata.Item" + CGxString(i));
        text += CGxString::sXMLElementDouble("value", 4, i * 0.37, 5, false) + "  </property>\n";
    }
    return text + "</properties>\n";
}

/// As the engine's readers do: each tag is hashed, and each value is taken as a string.
size_t CountWithTagReader(const CGxString& text) {
    CGxXMLFile reader;
    reader.bOpen(text, false);
    size_t count = 0;
    while (!reader.bIsEndOfText()) {
        // A false result does not end the loop; only the end of the text does.
        if (!reader.bReadChild()) continue;
        // The comparison adds 1 or 0. The root does not count, since its tag is properties.
        count += reader.nGetTagCRC() == nGxHashName("property");
        reader.sGetValue();
    }
    return count;
}

size_t CountWithXerces(const CGxString& text) {
    struct : xercesc::HandlerBase {
        void startElement(const XMLCh* name, xercesc::AttributeList&) override {
            // Only start tags arrive here, so an element counts once. Xerces passes names as
            // UTF-16, hence the u literal.
            count += xercesc::XMLString::equals(name, u"property");
        }
        size_t count = 0;
    } handler;
    xercesc::SAXParser parser;
    parser.setDocumentHandler(&handler);
    // The source reads the string's own buffer without a copy, so text must outlive the parse.
    parser.parse(
        xercesc::MemBufInputSource(reinterpret_cast<const XMLByte*>(text.pcGetText()), text.nGetLength(), "text"));
    return handler.count;
}

void Check(size_t count) {
    if (count != kProperties) throw std::runtime_error("properties were lost");
}

void Run() {
    const CGxString text = Document();
    // Xerces must be initialised before a parser is made and terminated after the last is gone.
    // The parsers are locals of CountWithXerces, which keeps that order.
    xercesc::XMLPlatformUtils::Initialize();
    benchmark::Compare(
        "tags of 100,000 properties", [&] { Check(CountWithTagReader(text)); }, [&] { Check(CountWithXerces(text)); },
        "Xerces SAX");
    xercesc::XMLPlatformUtils::Terminate();
}

const benchmark::Group kGroup("engine.tags", Run);

} // namespace
