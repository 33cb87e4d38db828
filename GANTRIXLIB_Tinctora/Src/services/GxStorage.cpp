#include "services/GxStorage.h"

#include "services/GxPropertyList.h"

#include <vector>

namespace {

/** Copies of the values below `prefix`, named `newPrefix` and the rest of their keys. They are copies because they may
 *  go back into the same store. Empty when a position has no key. */
std::vector<CGxValue> CollectBranch(const CGxStorage& storage, CGxString prefix, const CGxString& newPrefix) {
    if (!prefix.bEndsWith(".")) prefix += '.';
    std::vector<CGxValue> values;
    for (uint32_t position = 0; position < storage.nGetCount(); ++position) {
        const CGxString* key = storage.psGetKeyAt(position);
        if (!key) return {};
        const CGxValue* value = storage.poGetValueAt(position);
        if (value && key->bStartsWith(prefix, /*bCaseSensitive=*/false))
            values.emplace_back(newPrefix + key->sMid(prefix.nGetLength()), *value);
    }
    return values;
}

} // namespace

CGxStorage::CGxStorage() { AddClassId<CGxStorage>(); }

void CGxStorage::SetString(const CGxString& key, const char* value) { SetString(key, CGxString(value)); }

uint32_t CGxStorage::nGetCount() const { return 0; }
const CGxValue* CGxStorage::poFindValue(const CGxString&) const { return nullptr; }
CGxValue* CGxStorage::poFindValue(const CGxString&) { return nullptr; }
const CGxValue* CGxStorage::poGetValueAt(uint32_t) const { return nullptr; }
CGxValue* CGxStorage::poGetValueAt(uint32_t) { return nullptr; }
std::unique_ptr<CGxValue> CGxStorage::poDetachValueAt(uint32_t) { return nullptr; }
void CGxStorage::RemoveAll() {}
const CGxString* CGxStorage::psGetKeyAt(uint32_t) const { return nullptr; }
const IGxXMLObject* CGxStorage::poFindXMLObject(const CGxString&) const { return nullptr; }
IGxXMLObject* CGxStorage::poFindXMLObject(const CGxString&) { return nullptr; }
bool CGxStorage::RegisterXMLObject(const CGxString&, IGxXMLObject*) { return false; }
IGxXMLObject* CGxStorage::poUnregisterXMLObject(const CGxString&) { return nullptr; }

void CGxStorage::RemoveBranch(const CGxString& prefix) {
    const CGxString kept = prefix; // it may be one of the keys that go
    for (uint32_t position = 0; position < nGetCount();) {
        const CGxString* key = psGetKeyAt(position);
        if (!key) return;
        if (!key->bStartsWith(kept, /*bCaseSensitive=*/false) || !poDetachValueAt(position)) ++position;
    }
}

bool CGxStorage::bCopyBranch(CGxStorage& destination, CGxString sourcePrefix,
                             const CGxString& destinationPrefix) const {
    const std::vector<CGxValue> values = CollectBranch(*this, std::move(sourcePrefix), destinationPrefix + ".");
    for (const CGxValue& value : values) destination.SetValue(value.sGetName(), value);
    return !values.empty();
}

bool CGxStorage::bCopyBranchToPropertyList(CGxPropertyList& destination, CGxString sourcePrefix,
                                           const CGxString& destinationPrefix) const {
    const std::vector<CGxValue> values = CollectBranch(*this, std::move(sourcePrefix), destinationPrefix);
    for (const CGxValue& value : values) destination.AddValue(std::make_unique<CGxValue>(value));
    return !values.empty();
}

void CGxStorage::ImportPropertyList(const CGxPropertyList& source, CGxString destinationPrefix,
                                    const CGxString& filter) {
    source.ForEach([&](const CGxValue& value) {
        if (value.sGetName().bStartsWith(filter, /*bCaseSensitive=*/false))
            SetValue(destinationPrefix + value.sGetName().sMid(filter.nGetLength()), value);
    });
}
