#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

XERCES_CPP_NAMESPACE_BEGIN
class DOMDocument;
class DOMElement;
class DOMNode;
XERCES_CPP_NAMESPACE_END

/** Reads and writes XML files over the Xerces-C document tree.
 *
 *  Elements belong to their document. Names match exactly, with their prefix. Nothing throws: failures answer false or
 *  null, and a text that is no number reads as 0. Documents are independent of each other, so any thread may work on
 *  its own. */
namespace DOMUtils {

using DOMDocument = XERCES_CPP_NAMESPACE::DOMDocument;
using DOMElement = XERCES_CPP_NAMESPACE::DOMElement;
using DOMNode = XERCES_CPP_NAMESPACE::DOMNode;

// ---- Parsing and writing. A document can neither load other files nor grow beyond measure by its entities.

/// Empty when the file is not there or no XML.
std::shared_ptr<DOMDocument> ParseFile(const std::u16string& path);
std::shared_ptr<DOMDocument> ParseMemory(const void* bytes, size_t size);
/// An existing file is replaced only by a whole one. Null writes to standard output.
bool WriteToFile(DOMNode& document, const std::u16string* path);
/// UTF-8.
bool WriteToString(DOMNode& document, std::string& text);

// ---- Finding direct children. A null parent has none.

DOMElement* FindChildElement(const DOMNode* parent, const std::u16string& name);
DOMElement* GetChildElement(const DOMNode* parent, const std::u16string& name);
DOMElement* FindNextSiblingElement(const DOMNode* node, const std::u16string& name);
uint32_t CountChildElements(const DOMNode* parent);

// ---- The text of a named child. The output changes only when the child has a text, unless the comment says otherwise.

/// Emptied when there is no text.
void GetChildText(const DOMNode* parent, const std::u16string& name, std::u16string& out);
/// Cut to the capacity, which counts the final zero; empty when there is no text.
void CopyChildText(const DOMNode* parent, const std::u16string& name, char16_t* out, size_t capacity);
void GetChildSignedInt(const DOMNode* parent, const std::u16string& name, int32_t& out);
void GetChildInt(const DOMNode* parent, const std::u16string& name, uint32_t& out);
void GetChildLong(const DOMNode* parent, const std::u16string& name, int32_t& out);
void GetChildInt64(const DOMNode* parent, const std::u16string& name, int64_t& out);
void GetChildFloat(const DOMNode* parent, const std::u16string& name, float& out);
/// Only "true" is true.
void GetChildBool(const DOMNode* parent, const std::u16string& name, bool& out);
/// False when there is no text.
void IsChildTrue(const DOMNode* parent, const std::u16string& name, bool& out);

// ---- Attributes. The output changes only when the attribute exists.

void GetAttributeText(const DOMElement* element, const std::u16string& name, std::u16string& out);
void GetAttributeInt(const DOMElement* element, const std::u16string& name, int32_t& out);
void GetAttributeUInt(const DOMElement* element, const std::u16string& name, uint32_t& out);
void GetAttributeBool(const DOMElement* element, const std::u16string& name, bool& out);

// ---- Building. An empty text makes no text node.

/// Belongs to the document of `node`, but stands nowhere yet.
DOMElement* CreateElement(DOMNode& node, const std::u16string& name, const std::u16string& text);
/// `version`, when not empty, becomes the attribute "Version".
DOMElement* AppendChildElement(DOMNode& parent, const std::u16string& name, const std::u16string& text,
                               const std::u16string& version = {});
DOMElement* InsertChildElementBefore(DOMNode& parent, DOMNode* reference, const std::u16string& name,
                                     const std::u16string& text);
/// Changes the text that the node has; one without text stays so.
void SetNodeText(DOMNode* node, const std::u16string& text);
/// Makes the child when it is missing. Null for a null parent.
DOMElement* SetChildText(DOMNode* parent, const std::u16string& name, const std::u16string& text);

// ---- Elements that refer to each other: "Index" counts them among their siblings, "ObjectRef" names an object.

using ObjectRegistry = std::map<std::u16string, DOMElement*>;

DOMElement* AppendIndexedObjectElement(DOMNode& parent, const std::u16string& name, const std::u16string& reference);
void SetElementIndex(const DOMNode& parent, DOMElement& element);
/// 0 for a child without the attribute.
void CollectObjectRefs(const DOMNode* parent, std::vector<int32_t>& out);
/// The attribute "ObjectURef" where "ObjectRef" is empty.
void CollectObjectRefStrings(const DOMNode* parent, std::vector<std::u16string>& out);
/// The registry notes the indexed elements that are appended to its root. Neither is owned; null: nothing is noted.
void SetObjectRegistry(ObjectRegistry* registry);
ObjectRegistry* GetObjectRegistry();
void SetObjectRegistryRoot(DOMNode* root);

} // namespace DOMUtils
