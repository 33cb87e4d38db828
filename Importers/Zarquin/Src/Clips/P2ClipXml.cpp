/*
 * Reads the XML description of a P2 clip, once as a record of how the clip hangs together with
 * others and once as text for display. GetP2ClipRecord keeps the records in a cache and at the
 * same time fills an index from global identifiers to media files. FindP2ClipPath answers from
 * that index alone, so it knows only clips whose record was read before. Cache and index are
 * written under the same mutex.
 */
#include "Clips/P2ClipXml.h"

#include "Clips/P2Cache.h"
#include "DOMUtils.h"
#include "HSX/File.h"
#include "HSX/ReadWatch.h"
#include "zelcore/Strings.h"

#include <xercesc/dom/DOM.hpp>

#include <algorithm>

namespace Zarquin {

using namespace DOMUtils;

namespace {

// The cache finds this by media path and media file time. The XML file changes independently, so
// its own time is kept to compare; it is 0 if the file was not there.
struct KnownClip {
    P2ClipRecord mRecord;
    std::u16string mXmlPath;
    uint64_t mXmlTime;
};

P2Cache<KnownClip>& P2ClipRecordCache() {
    static P2Cache<KnownClip> cache;
    return cache;
}

/// Global clip identifier -> media file. Guarded by P2CacheMutex.
std::map<std::u16string, std::u16string>& P2ClipPathIndex() {
    static std::map<std::u16string, std::u16string> index;
    return index;
}

/// 0 for a file that is not there.
uint64_t GetModificationTime(const std::u16string& path) {
    uint64_t time = 0;
    return HSX::File::GetLastModificationTime(path, time) < 0 ? 0 : time;
}

/// Holds all that the system reads; null for other documents.
const DOMElement* GetClipContent(const std::shared_ptr<DOMDocument>& document) {
    return FindChildElement(document ? document->getDocumentElement() : nullptr, u"ClipContent");
}

/// One line for each value below the element, and a heading for each group of them.
void WriteP2MetadataTree(const DOMNode& element, zelcore::UTF16StringStream& stream, uint32_t depth) {
    constexpr uint32_t kDeepestIndentation = 5;
    for (const DOMNode* child = element.getFirstChild(); child; child = child->getNextSibling()) {
        const DOMNode* const content = child->getFirstChild();
        // Nodes without children have nothing to show: empty elements, and the white space between
        // elements.
        if (!content) continue;
        // A single child with a value is text, and makes a line. An element has no node value, so
        // a group with just one element still gets its heading. Date within Shot gives "Shot:" and
        // below it an indented "Date: ..." line.
        if (!content->getNextSibling() && content->getNodeValue()) {
            for (uint32_t i = 0; i < std::min(depth, kDeepestIndentation); ++i) stream << u"    ";
            stream << child->getNodeName() << u": " << content->getNodeValue() << u"\n";
        } else if (child->getNodeType() == DOMNode::ELEMENT_NODE) {
            stream << u"\n" << child->getNodeName() << u":\n";
            WriteP2MetadataTree(*child, stream, depth + 1);
        }
    }
}

} // namespace

P2ClipRecord ReadP2ClipXml(const std::u16string& clipXmlPath) {
    P2ClipRecord record;
    // The document owns the elements found below, so it must live as long as they are used.
    const auto document = ParseFile(clipXmlPath);
    const DOMElement* clip = GetClipContent(document);
    GetChildText(clip, u"GlobalClipID", record.mGlobalClipID);
    const DOMElement* relation = FindChildElement(clip, u"Relation");
    if (!relation) return record; // a clip of its own, whose length its media file tells
    GetChildInt(relation, u"OffsetInShot", record.mOffsetInShot);
    GetChildInt(clip, u"Duration", record.mDuration);
    const DOMElement* connection = FindChildElement(relation, u"Connection");
    const DOMElement* top = FindChildElement(connection, u"Top");
    GetChildText(top, u"GlobalClipID", record.mTopGlobalClipID);
    GetChildText(top, u"ClipName", record.mTopClipName);
    const DOMElement* next = FindChildElement(connection, u"Next");
    GetChildText(next, u"GlobalClipID", record.mNextGlobalClipID);
    GetChildText(next, u"ClipName", record.mNextClipName);
    return record;
}

P2ClipRecord GetP2ClipRecord(const std::u16string& mediaPath) {
    const uint64_t time = GetModificationTime(mediaPath);
    if (const auto known = P2ClipRecordCache().Find(mediaPath, time)) {
        // The camera writes the XML file behind the media file, and again when the recording goes on in another clip.
        const uint64_t xmlTime = GetModificationTime(known->mXmlPath);
        // A description that cannot be found now does not discard what is known. If it was missing
        // at first, the stored time is 0, and its appearance makes the times differ and leads to a
        // new reading.
        if (xmlTime == 0 || xmlTime == known->mXmlTime) return known->mRecord;
    }
    const std::u16string xmlPath = MakeP2ClipFilePath(mediaPath, P2Place::existing, u"XML");
    // Taken before the reading: if the file is rewritten meanwhile, the stored time is the older
    // one and the next call reads again.
    const uint64_t xmlTime = GetModificationTime(xmlPath);
    const HSX::ReadWatch reads;
    const P2ClipRecord record = ReadP2ClipXml(xmlPath);
    // After a failed read the record may be incomplete. It is returned but not stored, so the next
    // call tries again.
    if (reads.HasSeenFailure()) return record;
    // Taken only now, so that other threads need not wait while the file is parsed.
    zelcore::threads::ScopedLock lock(P2CacheMutex());
    // Where two media files carry one identifier, the one read last is found.
    if (!record.mGlobalClipID.empty()) P2ClipPathIndex()[record.mGlobalClipID] = mediaPath;
    P2ClipRecordCache().Store(mediaPath, time, {record, xmlPath, xmlTime});
    return record;
}

std::u16string FindP2ClipPath(const std::u16string& globalClipID) {
    zelcore::threads::ScopedLock lock(P2CacheMutex());
    const auto entry = P2ClipPathIndex().find(globalClipID);
    return entry == P2ClipPathIndex().end() ? std::u16string() : entry->second;
}

// Without metadata the text is empty and clipName is left as it came.
std::u16string GetP2MetadataDetails(const std::u16string& mediaPath, std::u16string& clipName) {
    const auto document = ParseFile(MakeP2ClipFilePath(mediaPath, P2Place::existing, u"XML"));
    const DOMElement* clip = GetClipContent(document);
    const DOMElement* metadata = FindChildElement(clip, u"ClipMetadata");
    if (!metadata) return {};

    zelcore::UTF16StringStream text;
    text << u"\n"
         << zelcore::config::Localizer::Get().Lookup(
                "$$$/Halvorn/Importers/Zarquin/kResP2MetadataDetailsCaption=P2 Metadata details:")
         << u"\n";
    WriteP2MetadataTree(*metadata, text, 0);

    std::u16string identifier;
    GetChildText(clip, u"GlobalClipID", identifier);
    GetChildText(metadata, u"UserClipName", clipName);
    // Cameras fill in the identifier when the user gave no name.
    if (clipName == identifier) GetChildText(clip, u"ClipName", clipName);
    return text.str();
}

} // namespace Zarquin
