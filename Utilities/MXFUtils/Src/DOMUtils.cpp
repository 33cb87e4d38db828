/*
 * Parses XML into Xerces-C documents, writes them back, and reads or builds their elements through
 * small helpers. All input goes through ParseMemory, whose parser refuses documents that nest too
 * deeply or expand too much. The reading helpers look at direct children and attributes, take the
 * text they find and convert it to the type of the output argument. A name or place that the
 * document does not accept makes the creating helpers return null instead of throwing.
 * AppendIndexedObjectElement also enters elements in a registry shared by the whole process, if
 * one was set beforehand.
 */
#include "DOMUtils.h"

#include "HSX/WholeFile.h"
#include "zelcore/Strings.h"

#include <xercesc/dom/DOM.hpp>
#include <xercesc/framework/MemBufFormatTarget.hpp>
#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/framework/StdOutFormatTarget.hpp>
#include <xercesc/parsers/XercesDOMParser.hpp>
#include <xercesc/sax/HandlerBase.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/SecurityManager.hpp>
#include <xercesc/util/XMLEntityResolver.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <algorithm>

namespace DOMUtils {

using namespace XERCES_CPP_NAMESPACE;

namespace {

/// Larger than any description of a clip by far.
constexpr uint32_t kLargestFile = 64 * 1024 * 1024;
constexpr XMLSize_t kMostEntityExpansions = 100;
/// What walks a document calls itself for each level.
constexpr uint32_t kDeepestElement = 1000;

/// Xerces-C as long as this library is loaded. Other users in the process have their own.
class Session {
public:
    Session() { XMLPlatformUtils::Initialize(); }
    ~Session() { XMLPlatformUtils::Terminate(); }
};

/// Gives an empty file for each one that a document names.
class NothingElse : public XMLEntityResolver {
public:
    // The parser deletes the source it receives, hence the `new`. An outer entity thus adds no
    // content, and its file is not opened.
    InputSource* resolveEntity(XMLResourceIdentifier*) override {
        return new MemBufInputSource(reinterpret_cast<const XMLByte*>(""), 0, "nothing");
    }
};

/// Thrown at a document that would cost far more than its length.
struct TooCostly {};

// Builds the DOM but gives up early on expensive input: the overrides throw TooCostly, which
// ParseMemory turns into null. An instance is meant for one parse, because `mDepth` is not set
// back after an exception.
class Parser : public XercesDOMParser {
public:
    Parser() {
        // Nobody asks whether a document is valid, and only without validation an outer DTD is left unread.
        setValidationScheme(Val_Never);
        setLoadExternalDTD(false);
        // Prefixes stay part of the element names, so FindElement has to be given "p:Name" to find
        // <p:Name>.
        setDoNamespaces(false);
        setDoSchema(false);
        setValidationSchemaFullChecking(false);
        setCreateEntityReferenceNodes(true);
        setDisableDefaultEntityResolution(true);
        // The parser keeps plain pointers to the resolver, the security manager and the error
        // handler without owning them. They are members so that they live as long as it needs
        // them.
        setXMLEntityResolver(&mResolver);
        mSecurityManager.setEntityExpansionLimit(kMostEntityExpansions);
        setSecurityManager(&mSecurityManager);
        setErrorHandler(&mErrorHandler);
    }

    void startElement(const XMLElementDecl& declaration, unsigned int uri, const XMLCh* prefix,
                      const RefVectorOf<XMLAttr>& attributes, XMLSize_t attributeCount, bool isEmpty,
                      bool isRoot) override {
        // The root is level 1, so level 1000 still passes and level 1001 throws. Counting comes
        // before the base call, which keeps the element that is too deep out of the tree.
        if (++mDepth > kDeepestElement) throw TooCostly();
        XercesDOMParser::startElement(declaration, uri, prefix, attributes, attributeCount, isEmpty, isRoot);
    }
    void endElement(const XMLElementDecl& declaration, unsigned int uri, bool isRoot, const XMLCh* prefix) override {
        --mDepth;
        XercesDOMParser::endElement(declaration, uri, isRoot, prefix);
    }

    // The limit of expansions holds for what follows the DTD, not within it. Nor is there one for the attributes that
    // elements get without naming them.
    void entityDecl(const DTDEntityDecl& entity, const bool isParameter, const bool isIgnored) override {
        // Ordinary entities may be declared, since their use in the content counts towards
        // kMostEntityExpansions. A single parameter entity is enough to refuse the document.
        if (isParameter) throw TooCostly();
        XercesDOMParser::entityDecl(entity, isParameter, isIgnored);
    }
    void startAttList(const DTDElementDecl&) override { throw TooCostly(); }

private:
    NothingElse mResolver;
    HandlerBase mErrorHandler; ///< throws when the text is no XML; without it a part of the document would result
    SecurityManager mSecurityManager;
    uint32_t mDepth = 0;
};

// Lets unique_ptr hold the serializer and the output, which Xerces-C wants freed through `release`
// and not `delete`.
struct Release {
    void operator()(auto* object) const { object->release(); }
};

bool Write(DOMNode& document, XMLFormatTarget& target) {
    constexpr char16_t kFeature[] = u"LS";
    constexpr char16_t kLineFeed[] = u"\n";
    try {
        auto* const implementation = DOMImplementationRegistry::getDOMImplementation(kFeature);
        const std::unique_ptr<DOMLSSerializer, Release> serializer(implementation->createLSSerializer());
        const std::unique_ptr<DOMLSOutput, Release> output(implementation->createLSOutput());
        // A line feed on every platform, so that the same document gives the same bytes
        // everywhere.
        serializer->setNewLine(kLineFeed);
        output->setEncoding(XMLUni::fgUTF8EncodingString);
        DOMConfiguration& configuration = *serializer->getDomConfig();
        // Asking first matters: setting a parameter that the serializer does not support throws a
        // DOMException, and the whole write would fail over mere formatting.
        for (const XMLCh* parameter : {XMLUni::fgDOMWRTSplitCdataSections, XMLUni::fgDOMWRTDiscardDefaultContent,
                                       XMLUni::fgDOMWRTFormatPrettyPrint})
            if (configuration.canSetParameter(parameter, true)) configuration.setParameter(parameter, true);
        output->setByteStream(&target);
        return serializer->write(&document, output.get());
    } catch (const XMLException&) {
    } catch (const DOMException&) {
    }
    return false;
}

/// The value of the node's first child; null when there is none.
const char16_t* GetText(const DOMNode* node) {
    // Only the first child counts: <a>x<b/>y</a> gives "x". When the first child is an element the
    // result is null as well, because elements have no node value.
    const DOMNode* const text = node ? node->getFirstChild() : nullptr;
    return text ? text->getNodeValue() : nullptr;
}

const char16_t* GetTextOfChild(const DOMNode* parent, const std::u16string& name) {
    return GetText(FindChildElement(parent, name));
}

/// Null when the element lacks the attribute.
const char16_t* GetAttribute(const DOMElement* element, const std::u16string& name) {
    // Asks for the node and not the value, because `getAttribute` returns an empty string for a
    // missing attribute. This way an empty attribute and a missing one stay distinct.
    const DOMAttr* const attribute = element ? element->getAttributeNode(name.c_str()) : nullptr;
    return attribute ? attribute->getValue() : nullptr;
}

// This overload and the next are no templates and so win over the `auto` one below: strings are
// copied whole, and booleans do not pass through the stream.
void Convert(const char16_t* text, std::u16string& out) { out = text; }
// The match is exact: "True", "1" and " true" all give false.
void Convert(const char16_t* text, bool& out) { out = std::u16string_view(text) == u"true"; }
void Convert(const char16_t* text, auto& out) { zelcore::UTF16StringStream(text) >> out; }

// Without a text `out` keeps its value. Callers of the getters can therefore store a default first
// and have it survive a missing child or attribute.
template <class T>
void ConvertIfPresent(const char16_t* text, T& out) {
    if (text) Convert(text, out);
}

/// Null when the document refuses what `build` does, for instance a name that XML does not allow.
template <class Operation>
DOMElement* Build(Operation operation) {
    try {
        return operation();
    } catch (const DOMException&) {
        return nullptr;
    }
}

DOMElement* FindElement(DOMNode* node, const std::u16string& name) {
    // The search starts with `node` itself and follows siblings, not descendants. A null start
    // gives null, which lets callers pass on the result of `getFirstChild` unchecked. The cast
    // below holds because the loop stops only at null or at an element.
    while (node && (node->getNodeType() != DOMNode::ELEMENT_NODE || node->getNodeName() != name))
        node = node->getNextSibling();
    return static_cast<DOMElement*>(node);
}

template <class Operation>
void ForEachChildElement(const DOMNode* parent, Operation operation) {
    // The next sibling is read after `operation` has run, so `operation` must not take the node
    // out of the tree.
    for (DOMNode* node = parent ? parent->getFirstChild() : nullptr; node; node = node->getNextSibling())
        if (node->getNodeType() == DOMNode::ELEMENT_NODE) operation(static_cast<const DOMElement&>(*node));
}

// Neither pointer owns what it refers to. Whoever set them has to set them back to null before the
// registry or the root goes away, and threads that build documents at the same time share them
// without a lock.
ObjectRegistry* gRegistry = nullptr;
DOMNode* gRegistryRoot = nullptr;

} // namespace

// ---- Parsing and writing

std::shared_ptr<DOMDocument> ParseFile(const std::u16string& path) {
    std::vector<uint8_t> bytes;
    // A file that cannot be read gives null, just like one that is no XML; the caller cannot tell
    // them apart.
    return HSX::ReadWholeFile(path, kLargestFile, bytes) < 0 ? nullptr : ParseMemory(bytes.data(), bytes.size());
}

std::shared_ptr<DOMDocument> ParseMemory(const void* bytes, size_t size) {
    // Has to come before the parser is made, since Xerces-C must be initialized first. Being a
    // static local, it is set up by the first parse and serves all later ones.
    static const Session session;
    try {
        const auto parser = std::make_shared<Parser>();
        parser->parse(MemBufInputSource(static_cast<const XMLByte*>(bytes), size, "XML in memory"));
        DOMDocument* const document = parser->getDocument();
        // The document belongs to the parser. The pointer returned shares ownership of the parser
        // but points to the document, so both live until the last copy is gone; with a plain
        // pointer the document would die at the end of this function.
        return document ? std::shared_ptr<DOMDocument>(parser, document) : nullptr;
    } catch (const XMLException&) {
    } catch (const SAXException&) {
    } catch (const DOMException&) {
    } catch (const TooCostly&) {
    }
    return nullptr;
}

bool WriteToFile(DOMNode& document, const std::u16string* path) {
    // No path means standard output.
    if (!path) {
        StdOutFormatTarget target;
        return Write(document, target);
    }
    std::string text;
    // The text is complete in memory before the file is touched, so a document that fails to
    // serialize leaves an existing file as it was.
    return WriteToString(document, text) && HSX::WriteWholeFile(*path, text.data(), text.size()) >= 0;
}

bool WriteToString(DOMNode& document, std::string& text) {
    MemBufFormatTarget target;
    // Cleared before the attempt, so that after a failure the caller holds an empty text and not
    // an old one.
    text.clear();
    if (!Write(document, target)) return false;
    text.assign(reinterpret_cast<const char*>(target.getRawBuffer()), target.getLen());
    return true;
}

// ---- Finding direct children

DOMElement* FindChildElement(const DOMNode* parent, const std::u16string& name) {
    return FindElement(parent ? parent->getFirstChild() : nullptr, name);
}

DOMElement* GetChildElement(const DOMNode* parent, const std::u16string& name) {
    return FindChildElement(parent, name);
}

DOMElement* FindNextSiblingElement(const DOMNode* node, const std::u16string& name) {
    // Starts behind `node`. Passing each result back in with the same name visits repeated
    // children one after the other until null comes back.
    return FindElement(node ? node->getNextSibling() : nullptr, name);
}

uint32_t CountChildElements(const DOMNode* parent) {
    uint32_t count = 0;
    ForEachChildElement(parent, [&](const DOMElement&) { ++count; });
    return count;
}

// ---- The text of a named child

void GetChildText(const DOMNode* parent, const std::u16string& name, std::u16string& out) {
    // Unlike the getters for numbers, this one does not keep the caller's value: a missing child
    // gives an empty text.
    out.clear();
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void CopyChildText(const DOMNode* parent, const std::u16string& name, char16_t* out, size_t capacity) {
    if (capacity == 0) return;
    std::u16string text;
    GetChildText(parent, name, text);
    // `copy` returns how many characters it took, and that is where the terminator goes. With
    // capacity 4, "abcdef" becomes "abc" and a 0 at index 3. Capacity 0 has returned above, as
    // there would be no room even for the terminator and `capacity - 1` would wrap.
    out[text.copy(out, capacity - 1)] = 0;
}

void GetChildSignedInt(const DOMNode* parent, const std::u16string& name, int32_t& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void GetChildInt(const DOMNode* parent, const std::u16string& name, uint32_t& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void GetChildLong(const DOMNode* parent, const std::u16string& name, int32_t& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void GetChildInt64(const DOMNode* parent, const std::u16string& name, int64_t& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void GetChildFloat(const DOMNode* parent, const std::u16string& name, float& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void GetChildBool(const DOMNode* parent, const std::u16string& name, bool& out) {
    ConvertIfPresent(GetTextOfChild(parent, name), out);
}

void IsChildTrue(const DOMNode* parent, const std::u16string& name, bool& out) {
    // A missing child counts as false here, whereas GetChildBool alone would leave the caller's
    // value.
    out = false;
    GetChildBool(parent, name, out);
}

// ---- Attributes

void GetAttributeText(const DOMElement* element, const std::u16string& name, std::u16string& out) {
    // A missing attribute leaves `out` untouched, unlike GetChildText, which empties it.
    ConvertIfPresent(GetAttribute(element, name), out);
}

void GetAttributeInt(const DOMElement* element, const std::u16string& name, int32_t& out) {
    ConvertIfPresent(GetAttribute(element, name), out);
}

void GetAttributeUInt(const DOMElement* element, const std::u16string& name, uint32_t& out) {
    ConvertIfPresent(GetAttribute(element, name), out);
}

void GetAttributeBool(const DOMElement* element, const std::u16string& name, bool& out) {
    ConvertIfPresent(GetAttribute(element, name), out);
}

// ---- Building

DOMElement* CreateElement(DOMNode& node, const std::u16string& name, const std::u16string& text) {
    // The new element belongs to the document but has no place in the tree yet;
    // InsertChildElementBefore gives it one.
    return Build([&] {
        // A document has no owner: it is one.
        DOMDocument* const owner = node.getOwnerDocument();
        DOMDocument& document = owner ? *owner : static_cast<DOMDocument&>(node);
        DOMElement* const element = document.createElement(name.c_str());
        // Without text no text node is made, so GetText later returns null for this element and
        // not an empty string.
        if (!text.empty()) element->appendChild(document.createTextNode(text.c_str()));
        return element;
    });
}

DOMElement* AppendChildElement(DOMNode& parent, const std::u16string& name, const std::u16string& text,
                               const std::u16string& version) {
    // A null reference makes `insertBefore` append at the end.
    DOMElement* const element = InsertChildElementBefore(parent, nullptr, name, text);
    if (element && !version.empty()) element->setAttribute(u"Version", version.c_str());
    return element;
}

DOMElement* InsertChildElementBefore(DOMNode& parent, DOMNode* reference, const std::u16string& name,
                                     const std::u16string& text) {
    return Build([&]() -> DOMElement* {
        DOMElement* const element = CreateElement(parent, name, text);
        // This can throw even though the element was created, for instance when `reference` is no
        // child of `parent` or a document would get a second root. The outer Build turns that into
        // null.
        if (element) parent.insertBefore(element, reference);
        return element;
    });
}

void SetNodeText(DOMNode* node, const std::u16string& text) {
    if (DOMNode* const child = node ? node->getFirstChild() : nullptr) child->setNodeValue(text.c_str());
}

DOMElement* SetChildText(DOMNode* parent, const std::u16string& name, const std::u16string& text) {
    if (!parent) return nullptr;
    // The first child of that name is changed; further ones with the same name stay as they are.
    DOMElement* const child = FindChildElement(parent, name);
    if (!child) return AppendChildElement(*parent, name, text);
    SetNodeText(child, text);
    return child;
}

// ---- Elements that refer to each other

DOMElement* AppendIndexedObjectElement(DOMNode& parent, const std::u16string& name, const std::u16string& reference) {
    DOMElement* const element = AppendChildElement(parent, name, {});
    if (!element) return nullptr;
    // Must follow the append, because the index is worked out from a count that includes the new
    // element.
    SetElementIndex(parent, *element);
    element->setAttribute(u"ObjectRef", reference.c_str());
    // Only elements placed directly under the registered root are entered; the same call on a
    // deeper parent just sets the attributes.
    if (gRegistry && &parent == gRegistryRoot) gRegistry->emplace(reference, element);
    return element;
}

void SetElementIndex(const DOMNode& parent, DOMElement& element) {
    zelcore::UTF16StringStream index;
    // Counts from 0 and assumes that `element` is already the last child: as the third element it
    // gets 3 - 1 = 2. Text and comments between the elements do not count.
    index << static_cast<int32_t>(CountChildElements(&parent)) - 1;
    element.setAttribute(u"Index", index.str().c_str());
}

void CollectObjectRefs(const DOMNode* parent, std::vector<int32_t>& out) {
    ForEachChildElement(parent, [&](const DOMElement& element) {
        // An element without the attribute adds 0 and is not skipped, so the new entries match the
        // child elements one to one. They go behind what `out` already holds.
        int32_t reference = 0;
        GetAttributeInt(&element, u"ObjectRef", reference);
        out.push_back(reference);
    });
}

void CollectObjectRefStrings(const DOMNode* parent, std::vector<std::u16string>& out) {
    ForEachChildElement(parent, [&](const DOMElement& element) {
        std::u16string reference;
        GetAttributeText(&element, u"ObjectRef", reference);
        // ObjectRef has precedence; ObjectURef is read only when the former is missing or empty.
        // With neither, an empty string keeps the place of the element.
        if (reference.empty()) GetAttributeText(&element, u"ObjectURef", reference);
        out.push_back(reference);
    });
}

// Null switches registration off.
void SetObjectRegistry(ObjectRegistry* registry) { gRegistry = registry; }
ObjectRegistry* GetObjectRegistry() { return gRegistry; }
void SetObjectRegistryRoot(DOMNode* root) { gRegistryRoot = root; }

} // namespace DOMUtils
