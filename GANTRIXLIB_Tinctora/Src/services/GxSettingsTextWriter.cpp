#include "services/GxSettingsText.h"

#include "services/GxQuotedText.h"
#include "zelcore/Trace.h"

#include <algorithm>

namespace GxSettingsText {
namespace {

constexpr unsigned kIndentStep = 2;

bool IsName(std::string_view text) {
    return !text.empty() && bStartsName(text.front()) && std::all_of(text.begin(), text.end(), bContinuesName);
}

void TraceLeftOut(const CGxString& what) {
    ZEL_TRACE("Tinctora.Settings", 1, "The settings file cannot hold '" << what.View() << "': it is not saved");
}

/// One segment of the keys, with all that lies below it.
class CValueTreeNode {
public:
    explicit CValueTreeNode(const CGxString& name) : mName(name) {}
    virtual ~CValueTreeNode() = default;

    void Insert(const CGxString& key, const CGxValue* value) {
        if (CValueTreeNode* leaf = MakeLeaf(key)) leaf->mValue = value;
    }

    void Insert(const CGxString& key, const IGxXMLObject* object) {
        if (CValueTreeNode* leaf = MakeLeaf(key)) leaf->mObject = object;
    }

    void Write(CGxString& out, unsigned indent, SStyle style) const {
        if (!IsName(mName))
            TraceLeftOut(mName);
        else if (!mChildren.bIsEmpty())
            WriteGroup(out, indent, style);
        else if (mValue && (style.withEmptyValues || !mValue->sGetString().bIsEmpty()))
            WriteValue(out, indent);
        else if (mObject)
            WriteObject(out, indent);
    }

private:
    /// Null for a key that the reader would refuse. Empty segments vanish.
    CValueTreeNode* MakeLeaf(const CGxString& key) {
        std::vector<CGxString> segments;
        for (CGxString rest = key, segment; rest.bExtractToken(".", segment);) segments.push_back(segment);
        if (segments.empty() || segments.size() >= kMostLevels || key.nGetLength() > kLongestKey) {
            TraceLeftOut(key);
            return nullptr;
        }
        CValueTreeNode* node = this;
        for (const CGxString& segment : segments) node = node->MakeChild(segment);
        return node;
    }

    CValueTreeNode* MakeChild(const CGxString& name) {
        if (CValueTreeNode* present = mChildren.poFind(name)) return present;
        auto child = std::make_unique<CValueTreeNode>(name);
        mChildren.bSet(name, child.get());
        return child.release();
    }

    void WriteGroup(CGxString& out, unsigned indent, SStyle style) const {
        std::vector<const CValueTreeNode*> children;
        for (const auto& entry : mChildren) children.push_back(entry.poElement);
        // Names with and without numbers are in no strict order, which would lead std::sort astray.
        if (style.sorted)
            std::stable_sort(children.begin(), children.end(), [](const CValueTreeNode* a, const CValueTreeNode* b) {
                return a->mName.nCompare(b->mName, CGxString::kCompareNoCase, /*bNumeric=*/true) < 0;
            });

        out += CGxString(' ', indent) + "<" + mName + ">\n";
        for (const CValueTreeNode* child : children) child->Write(out, indent + kIndentStep, style);
        out += CGxString(' ', indent) + "</" + mName + ">\n";
    }

    void WriteValue(CGxString& out, unsigned indent) const {
        out += CGxString::sXMLElement(mName, indent, sGxEscapeQuotes(mValue->sGetString()));
    }

    void WriteObject(CGxString& out, unsigned indent) const {
        CGxString text;
        mObject->WriteXML(text, indent);
        out += text;
    }

    CGxString mName;
    const CGxValue* mValue = nullptr;
    const IGxXMLObject* mObject = nullptr;
    CGxDeletingIndex<CValueTreeNode, 0> mChildren;
};

} // namespace

CGxString sWrite(const CGxString& rootName, const CGxIndex<CGxValue, 0>& values,
                 const CGxIndex<IGxXMLObject, 0>& objects, SStyle style) {
    CValueTreeNode root(rootName);
    for (const auto& entry : values) root.Insert(*entry.psKey, entry.poElement);
    for (const auto& entry : objects) root.Insert(*entry.psKey, entry.poElement);
    CGxString text = kDeclaration;
    root.Write(text, 0, style);
    return text;
}

} // namespace GxSettingsText
