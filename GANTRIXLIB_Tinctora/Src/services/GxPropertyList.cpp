/*
 * Keeps named values, owned by the list and found through mEntries, and passes them between lists
 * and XML. A value may be weak, which lets a normal one replace it in a merge even without
 * override. mMutex guards the entries and the cached checksum; several methods call others while
 * holding it, so it has to be re-entrant. Adding or removing a value drops the checksum.
 */
#include "services/GxPropertyList.h"

#include "services/GxError.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxTimeCode.h"
#include "services/GxValue.h"
#include "services/GxXMLFile.h"

#include <vector>

namespace {

constexpr char kUnknownTagInList[] =
    "$$$/Errors/UnknownTagInPropertyListDefinition=Unknown tag in property list definition";
constexpr char kUnknownTagInProperty[] = "$$$/Errors/UnknownTagInPropertyDefinition=Unknown tag in property definition";

bool HasPrefix(const CGxValue& value, const CGxString& prefix) {
    // An empty prefix fits every name, and case does not matter.
    return prefix.bIsEmpty() || value.sGetName().bStartsWith(prefix, false);
}

int Rank(const CGxValue& value) { return value.bIsWeak() ? 0 : 1; }

/// Reads up to the end tag of a property. False, with the reader behind it, at a tag that does not belong there.
bool ReadProperty(CGxXMLFile& reader, CGxValue& property) {
    while (reader.bReadChild()) {
        if (reader.bIsTag("name"))
            property.SetName(CGxString::sUnescapeXML(reader.ValueView()));
        else if (reader.bIsTag("value"))
            property.SetString(CGxString::sUnescapeXML(reader.ValueView()));
        else if (reader.bIsTag("weak"))
            property.SetWeak(reader.sGetValue().bIsTrue());
        else
            return false;
        if (reader.bReadChild()) return false; // all three are leaves
    }
    return true;
}

} // namespace

CGxPropertyList::CGxPropertyList() = default;

CGxPropertyList::~CGxPropertyList() = default;

void CGxPropertyList::AddValue(std::unique_ptr<CGxValue> value) {
    const CGxScopedLock lock(mMutex);
    // Fetched before bSet replaces it, for the list owns its values and must delete the old one.
    const CGxValue* const earlier = mEntries.poFind(value->sGetName());
    mEntries.bSet(value->sGetName(), value.get());
    value.release(); // only now: storing may have thrown
    delete earlier;
    mChecksum.reset();
}

void CGxPropertyList::RemoveValue(const CGxString& name) {
    const CGxScopedLock lock(mMutex);
    const std::unique_ptr<CGxValue> removed(mEntries.poFind(name)); // `name` may be its own
    mEntries.bSet(name, nullptr);
    mChecksum.reset();
}

void CGxPropertyList::RemoveEmptyValues() {
    const CGxScopedLock lock(mMutex);
    // Backwards, because a removal shifts the entries behind it. An empty list ends the loop at
    // once.
    for (uint32_t position = mEntries.nGetCount(); position-- > 0;) {
        if (!mEntries.poGetAt(position)->sGetString().bIsEmpty()) continue;
        delete mEntries.poRemoveAt(position);
        mChecksum.reset();
    }
}

void CGxPropertyList::MarkWeak(const CGxString& prefix) {
    const CGxScopedLock lock(mMutex);
    // The checksum stays valid, as it covers names and texts but not weakness.
    for (const auto& entry : mEntries)
        if (HasPrefix(*entry.poElement, prefix)) entry.poElement->SetWeak(true);
}

void CGxPropertyList::Merge(const CGxPropertyList& source, bool override, const CGxString& prefix, bool excludePrefix) {
    if (&source == this) return;
    // Never both locks at once: a render merges a frame's list into a working picture's, and that one back.
    std::vector<CGxValue> offers;
    source.ForEach([&](const CGxValue& offered) {
        // Without a prefix everything is offered, whatever excludePrefix says; with one,
        // excludePrefix selects the values that lack it.
        if (prefix.bIsEmpty() || HasPrefix(offered, prefix) != excludePrefix) offers.push_back(offered);
    });
    const CGxScopedLock lock(mMutex);
    for (const CGxValue& offered : offers) CopyIfOutranking(offered, override);
}

void CGxPropertyList::UpdateExisting(const CGxPropertyList& source, bool override) {
    const CGxScopedLock lock(mMutex);
    const CGxScopedLock sourceLock(source.mMutex);
    // Only names in both lists matter, so walking the shorter one finds them all with fewer
    // lookups.
    const CGxPropertyList& shorter = source.nGetCount() < nGetCount() ? source : *this;
    // Replacing a value leaves the index's entries where they are.
    for (const auto& entry : shorter.mEntries) {
        const CGxValue* const offered = source.mEntries.poFind(*entry.psKey);
        if (offered && mEntries.poFind(*entry.psKey)) CopyIfOutranking(*offered, override);
    }
}

// Callers hold mMutex, so that the comparison and the replacement are one step.
void CGxPropertyList::CopyIfOutranking(const CGxValue& offered, bool override) {
    const CGxValue* const existing = mEntries.poFind(offered.sGetName());
    if (existing == &offered) return; // a list merged into itself
    // Override lets a value replace one of equal rank, but a weak one still loses against a normal
    // one: 0 + 1 is not above 1. Without override only a normal value replaces a weak one, 1 above
    // 0. An absent name is filled in either case.
    if (!existing || Rank(offered) + (override ? 1 : 0) > Rank(*existing))
        AddValue(std::make_unique<CGxValue>(offered));
}

// The value stays the list's. The lock ends with the call, so the pointer is good only until that
// name is replaced or removed.
CGxValue* CGxPropertyList::poFind(const CGxString& name) const {
    const CGxScopedLock lock(mMutex);
    return mEntries.poFind(name);
}

uint32_t CGxPropertyList::nGetCount() const {
    const CGxScopedLock lock(mMutex);
    return mEntries.nGetCount();
}

// The visitor runs under the lock and must not add or remove values, which would change the
// entries during the walk.
void CGxPropertyList::ForEach(const std::function<void(const CGxValue&)>& visit) const {
    const CGxScopedLock lock(mMutex);
    for (const auto& entry : mEntries) visit(*entry.poElement);
}

int32_t CGxPropertyList::nGetInt(const CGxString& name) const {
    const CGxScopedLock lock(mMutex);
    const CGxValue* const value = mEntries.poFind(name);
    return value ? value->nGetInt(0) : 0;
}

uint32_t CGxPropertyList::nGetUInt(const CGxString& name) const {
    const CGxScopedLock lock(mMutex);
    const CGxValue* const value = mEntries.poFind(name);
    return value ? value->nGetUInt(0) : 0;
}

const CGxString& CGxPropertyList::sGetString(const CGxString& name) const {
    const CGxScopedLock lock(mMutex);
    const CGxValue* const value = mEntries.poFind(name);
    // For a name that exists, the reference points into the value and ends with it.
    return value ? value->sGetString() : CGxString::sEmpty();
}

void CGxPropertyList::GetTimeCode(CGxTimeCode& timeCode, const CGxString& name) const {
    const CGxScopedLock lock(mMutex);
    const CGxValue* const value = mEntries.poFind(name);
    timeCode = value ? value->GetTimeCode(CGxTimeCode()) : CGxTimeCode();
}

uint32_t CGxPropertyList::nGetChecksum(const CGxString& prefix) const {
    const CGxScopedLock lock(mMutex);
    // One result is cached, for the last prefix; asking with another prefix replaces it.
    if (mChecksum && prefix == mChecksumPrefix) return *mChecksum;

    CGxCRC32CheckSum checksum;
    ForEach([&](const CGxValue& value) {
        if (!HasPrefix(value, prefix)) return;
        for (const CGxString* text : {&value.sGetName(), &value.sGetString()})
            checksum.Update(text->pcGetText(), text->nGetLength());
    });
    mChecksumPrefix = prefix;
    return mChecksum.emplace(checksum.nGetValue());
}

// The elements come without an enclosing one; the caller has to write that, as poReadXML reads
// them as children.
void CGxPropertyList::WriteXML(CGxString& out, uint32_t indent) const {
    const CGxString blanks(' ', indent);
    ForEach([&](const CGxValue& value) {
        out += blanks + "<property>\n";
        out += CGxString::sXMLElement("name", indent + 2, CGxString::sEscapeXML(value.sGetName()));
        out += CGxString::sXMLElement("value", indent + 2, CGxString::sEscapeXML(value.sGetString()));
        if (value.bIsWeak()) out += CGxString::sXMLElementText("weak", indent + 2, "1");
        out += blanks + "</property>\n";
    });
}

// The reader must be inside the enclosing element. On failure the result is null and `error` holds
// the message with its place in the source; the values read so far are freed.
std::unique_ptr<CGxPropertyList> CGxPropertyList::poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error) {
    const auto fail = [&](const char* key) {
        error = std::make_unique<CGxError>(sGxLocalize(key), reader.sGetSourceName(), reader.nGetLine(),
                                           reader.nGetColumn(), CGxError::kError);
        return nullptr;
    };
    auto list = std::make_unique<CGxPropertyList>();
    while (reader.bReadChild()) {
        if (!reader.bIsTag("property")) return fail(kUnknownTagInList);
        auto property = std::make_unique<CGxValue>();
        if (!ReadProperty(reader, *property)) return fail(kUnknownTagInProperty);
        // Properties without a name or a text are skipped without an error. A repeated name
        // replaces the earlier value.
        if (!property->sGetName().bIsEmpty() && !property->sGetString().bIsEmpty()) list->AddValue(std::move(property));
    }
    // The loop also ends where the text does, and then the end tag of the enclosing element is
    // missing.
    if (reader.bIsEndOfText()) return fail(kUnknownTagInList);
    return list;
}
