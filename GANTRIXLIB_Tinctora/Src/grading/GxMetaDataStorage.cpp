/*
 * Keeps named values in a counted data block that storages and undo steps can share. Copying a
 * storage or taking its undo data only adds a reference; every method that changes values or hands
 * out a writable one calls MakeDataUnique first, which clones a shared block. The block owns its
 * values, so a pointer to one lasts only until that value is replaced or removed or its block is
 * released. A storage can also be turned into a single line of text and back, but defaults are
 * lost on the way and numbers return as text.
 */
#include "grading/GxMetaDataStorage.h"

namespace Tinctora {

namespace {

constexpr uint32_t kUndoBytesPerValue = 112;
constexpr char kBlankInName[] = "$$_";
constexpr char kQuoteInText[] = "$$'";

template <class Source>
std::unique_ptr<CGxValue> poMakeValue(const CGxString& name, const Source& source, const CGxString& defaultText) {
    auto value = std::make_unique<CGxValue>(name, source);
    value->SetDefault(defaultText);
    return value;
}

} // namespace

CGxMetaDataStorage::CData::CData() { AddClassId<CData>(); }

// Delegating to the empty constructor keeps the list of pointers from being copied. Each value is
// then duplicated, since two blocks with the same pointers would both delete them.
CGxMetaDataStorage::CData::CData(const CData& other) : CData() {
    for (const SEntry& entry : other) poStore(std::make_unique<CGxValue>(*entry.poElement));
}

CGxMetaDataStorage::CData::~CData() { DeleteAll(); }

CGxRef<CGxMetaDataStorage::CData> CGxMetaDataStorage::CData::poClone() const {
    return CGxRef<CData>::Adopt(new CData(*this));
}

uint32_t CGxMetaDataStorage::CData::nGetUndoSize() const {
    uint32_t bytes = 0;
    for (const SEntry& entry : *this)
        bytes += kUndoBytesPerValue + entry.poElement->sGetName().nGetCapacity() +
                 entry.poElement->sGetStoredText().nGetCapacity();
    // The cost is split among all holders: two values take 224 bytes, and with 76 bytes of text
    // capacity that makes 300, of which each of three holders reports 100.
    return bytes / nGetRefCount();
}

CGxValue* CGxMetaDataStorage::CData::poStore(std::unique_ptr<CGxValue> value) {
    // Has to be looked up before bSet puts the new value under the same name. The old value is
    // deleted only when the list no longer points to it.
    CGxValue* const replaced = poFind(value->sGetName());
    bSet(value->sGetName(), value.get());
    delete replaced;
    // Ownership is let go only here, so the value is still freed if bSet throws.
    return value.release();
}

CGxMetaDataStorage::CGxMetaDataStorage() : CGxMetaDataStorage(CGxRef<CData>::Adopt(new CData)) {}
CGxMetaDataStorage::CGxMetaDataStorage(CGxRef<CData> data) : mData(std::move(data)) {
    AddClassId<CGxMetaDataStorage>();
}
CGxMetaDataStorage::CGxMetaDataStorage(const CGxMetaDataStorage& other) : CGxMetaDataStorage(other.mData) {}

CGxRef<CGxMetaDataStorage::CData> CGxMetaDataStorage::poCreateData() const { return CGxRef<CData>::Adopt(new CData); }

void CGxMetaDataStorage::MakeDataUnique() {
    // After a clone, pointers fetched earlier still refer to the old block, which its other
    // holders keep, and no longer show changes made here.
    if (mData->nGetRefCount() > 1) mData = mData->poClone();
}

// The snapshot is the live block with one more reference, which the caller takes over. No values
// are copied until the next change finds the block shared.
CGxUndoData* CGxMetaDataStorage::poGetUndoData() { return CGxRef(mData).poDetach(); }

void CGxMetaDataStorage::poSetUndoData(CGxUndoData* data) {
    // Data of another class is ignored. The snapshot is shared and not taken over, so later
    // changes clone it and leave the undo step intact.
    if (CData* snapshot = poGxCast<CData>(data)) mData = CGxRef<CData>::Share(snapshot);
}

void CGxMetaDataStorage::SetDouble(const CGxString& name, double value, const CGxString& defaultText) {
    MakeDataUnique();
    mData->poStore(poMakeValue(name, value, defaultText));
}

void CGxMetaDataStorage::SetString(const CGxString& name, const CGxString& text, const CGxString& defaultText) {
    MakeDataUnique();
    mData->poStore(poMakeValue(name, text, defaultText));
}

void CGxMetaDataStorage::RemoveValues(const CGxString& patterns) {
    const CGxString kept = patterns; // it may be the name of a value that goes
    MakeDataUnique();
    // Counting down means that a removal moves only entries that were already looked at.
    for (uint32_t i = mData->nGetCount(); i-- > 0;)
        if (mData->poGetAt(i)->sGetName().bMatchWildcards(kept)) delete mData->poRemoveAt(i);
}

const CGxValue* CGxMetaDataStorage::poGetValue(const CGxString& name) const { return mData->poFind(name); }

const CGxValue* CGxMetaDataStorage::poGetValueAt(uint32_t index) const {
    return index < mData->nGetCount() ? mData->poGetAt(index) : nullptr;
}

CGxValue* CGxMetaDataStorage::poGetWritableValue(const CGxString& name, const CGxMetaDataStorage* defaults) {
    MakeDataUnique();
    if (CGxValue* value = mData->poFind(name)) return value;
    // A value that is missing here is copied from the defaults together with its default text. If
    // they lack it too, or none were given, the result is null.
    const CGxValue* const model = defaults ? defaults->poGetValue(name) : nullptr;
    return model ? mData->poStore(poMakeValue(name, *model, model->sGetDefault())) : nullptr;
}

CGxValue* CGxMetaDataStorage::poGetWritableValueAt(uint32_t index) {
    MakeDataUnique();
    return index < mData->nGetCount() ? mData->poGetAt(index) : nullptr;
}

// Not just a getter: if the name is missing, the caller's number is stored under it, and the next
// call finds it. A stored value overwrites the caller's number instead.
void CGxMetaDataStorage::GetDouble(const CGxString& name, double& value, const CGxString& defaultText) {
    if (const CGxValue* found = poGetValue(name))
        value = found->dGetDouble(0);
    else
        SetDouble(name, value, defaultText);
}

void CGxMetaDataStorage::GetString(const CGxString& name, CGxString& text, const CGxString& defaultText) {
    if (const CGxValue* found = poGetValue(name))
        text = found->sGetString();
    else
        SetString(name, text, defaultText);
}

// A value My Gain with the text a"b becomes My$$_Gain="a$$'b"; in the line. The marks keep a quote
// inside the text from looking like its end.
CGxString CGxMetaDataStorage::sToString() const {
    CGxString line;
    for (const CData::SEntry& entry : *mData) {
        CGxString name = entry.poElement->sGetName(), text = entry.poElement->sGetString();
        name.bReplace(" ", kBlankInName);
        text.bReplace("\"", kQuoteInText);
        line += name + "=\"" + text + "\";";
    }
    return line;
}

std::unique_ptr<CGxMetaDataStorage> CGxMetaDataStorage::poFromString(const CGxString& text) {
    auto storage = std::make_unique<CGxMetaDataStorage>();
    for (CGxString rest = text, pair, name; rest.bExtractToken(";", pair, /*bQuotes=*/true);) {
        pair.Trim();
        // A piece without an equals sign is skipped. Otherwise the name is cut off the front, and
        // pair keeps only the quoted text.
        if (pair.nFindChar('=') < 0 || !pair.bExtractToken("=", name, /*bQuotes=*/true)) continue;
        name.Trim();
        name.bReplace(kBlankInName, " ");
        // The outer quotes must go before the marks are turned back, or a real quote at either end
        // of the text would be trimmed as well. The name follows the same order with its blanks.
        pair.Trim("\"");
        pair.bReplace(kQuoteInText, "\"");
        storage->SetString(name, pair, CGxString());
    }
    return storage->nGetValueCount() > 0 ? std::move(storage) : nullptr;
}

} // namespace Tinctora
