#include "services/GxStorageXMLFile.h"

#include "services/GxSettingsText.h"
#include "services/GxXMLObject.h"

#include <cstring>

namespace {

// A parser answers whether the text is of its type. Only those of pairs and quads change `value` when it is not.
bool Parse(const CGxString& text, uint32_t& value) { return text.bGetUInt(value); }
bool Parse(const CGxString& text, int32_t& value) { return text.bGetInt(value); }
bool Parse(const CGxString& text, uint8_t& value) { return text.bGetUInt8(value); }
bool Parse(const CGxString& text, double& value) { return text.bGetDouble(value); }
bool Parse(const CGxString& text, bool& value) { return text.bGetBool(value); }
bool Parse(const CGxString& text, uint64_t& value) { return text.bGetUInt64(value); }
bool Parse(const CGxString& text, GxIntPair& value) { return text.bGetIntPair(value.data()); }
bool Parse(const CGxString& text, GxIntQuad& value) { return text.bGetIntQuad(value.data()); }

bool Parse(const CGxString& text, CGxString& value) {
    value = text;
    return true;
}

bool Parse(const CGxString& text, CGxTimeCode& value) {
    const double fps = value.bHasRate() ? value.dGetFPS() : CGxTimeCode::kAssumedFPS;
    const CGxTimeCode read = CGxTimeCode::FromFormattedText(text, fps, value.bIsDropFrame());
    if (!read.bHasError()) value = read;
    return !read.bHasError();
}

bool ParseColor(const CGxString& text, uint32_t& value) {
    uint32_t read = 0;
    if (!text.bGetColor(read)) return false;
    value = read;
    return true;
}

} // namespace

CGxStorageXMLFile::CGxStorageXMLFile(const CGxString& path, const CGxString& rootName, bool writeEmptyValues)
    : CGxStorageXMLFile(nullptr, rootName, writeEmptyValues) {
    mPath = path;
    mPath.NormalizePath();
}

CGxStorageXMLFile::CGxStorageXMLFile(CGxString* text, const CGxString& rootName, bool writeEmptyValues)
    : mBoundText(text), mRootName(rootName), mWriteEmptyValues(writeEmptyValues) {
    AddClassId<CGxStorageXMLFile>();
}

CGxStorageXMLFile::~CGxStorageXMLFile() {
    for (const auto& entry : mObjects) entry.poElement->Release();
}

CGxValue& CGxStorageXMLFile::oAdd(const CGxString& key, std::unique_ptr<CGxValue> value) {
    mValues.bSet(key, value.get());
    return *value.release();
}

CGxValue& CGxStorageXMLFile::oFindOrAdd(const CGxString& key) {
    CGxValue* present = mValues.poFind(key);
    return present ? *present : oAdd(key, std::make_unique<CGxValue>());
}

template <class Result, class Getter>
Result CGxStorageXMLFile::Get(const CGxString& key, Getter getter, const Result& fallback) const {
    const CGxScopedLock lock(mLock);
    const CGxValue* value = mValues.poFind(key);
    return value ? (value->*getter)(fallback) : fallback;
}

template <class Result, class Setter>
Result CGxStorageXMLFile::GetOrAdd(const CGxString& key, Result value, bool (*parse)(const CGxString&, Result&),
                                   Setter setter) {
    const CGxScopedLock lock(mLock);
    const CGxValue* present = mValues.poFind(key);
    if (present && parse(present->sGetString(), value)) return value;

    CGxValue& stored = oFindOrAdd(key);
    (stored.*setter)(value);
    OnFallbackStored(key, stored);
    return value;
}

template <class Setter, class... Arguments>
void CGxStorageXMLFile::Set(const CGxString& key, Setter setter, const Arguments&... arguments) {
    const CGxScopedLock lock(mLock);
    CGxValue& stored = oFindOrAdd(key);
    (stored.*setter)(arguments...);
    OnValueSet(key, stored);
}

uint32_t CGxStorageXMLFile::nGetUInt(const CGxString& key, uint32_t fallback) const {
    return Get(key, &CGxValue::nGetUInt, fallback);
}

int32_t CGxStorageXMLFile::nGetInt(const CGxString& key, int32_t fallback) const {
    return Get(key, &CGxValue::nGetInt, fallback);
}

uint8_t CGxStorageXMLFile::nGetByte(const CGxString& key, uint8_t fallback) const {
    return Get(key, &CGxValue::nGetByte, fallback);
}

double CGxStorageXMLFile::dGetDouble(const CGxString& key, double fallback) const {
    return Get(key, &CGxValue::dGetDouble, fallback);
}

bool CGxStorageXMLFile::bGetBool(const CGxString& key, bool fallback) const {
    return Get(key, &CGxValue::bGetBool, fallback);
}

uint64_t CGxStorageXMLFile::nGetUInt64(const CGxString& key, uint64_t fallback) const {
    return Get(key, &CGxValue::nGetUInt64, fallback);
}

uint32_t CGxStorageXMLFile::nGetColor(const CGxString& key, uint32_t fallback) const {
    return Get(key, &CGxValue::nGetColor, fallback);
}

CGxString CGxStorageXMLFile::sGetString(const CGxString& key, const CGxString& fallback) const {
    const CGxScopedLock lock(mLock);
    const CGxValue* value = mValues.poFind(key);
    return value ? value->sGetString() : fallback;
}

GxIntPair CGxStorageXMLFile::GetIntPair(const CGxString& key, const GxIntPair& fallback) const {
    return Get(key, &CGxValue::GetIntPair, fallback);
}

GxIntQuad CGxStorageXMLFile::GetIntQuad(const CGxString& key, const GxIntQuad& fallback) const {
    return Get(key, &CGxValue::GetIntQuad, fallback);
}

CGxTimeCode CGxStorageXMLFile::GetTimeCode(const CGxString& key, const CGxTimeCode& fallback) const {
    return Get(key, &CGxValue::GetTimeCode, fallback);
}

uint32_t CGxStorageXMLFile::nGetOrAddUInt(const CGxString& key, uint32_t fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetUInt);
}

int32_t CGxStorageXMLFile::nGetOrAddInt(const CGxString& key, int32_t fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetInt);
}

uint8_t CGxStorageXMLFile::nGetOrAddByte(const CGxString& key, uint8_t fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetByte);
}

double CGxStorageXMLFile::dGetOrAddDouble(const CGxString& key, double fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetDouble);
}

bool CGxStorageXMLFile::bGetOrAddBool(const CGxString& key, bool fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetBool);
}

uint64_t CGxStorageXMLFile::nGetOrAddUInt64(const CGxString& key, uint64_t fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetUInt64);
}

uint32_t CGxStorageXMLFile::nGetOrAddColor(const CGxString& key, uint32_t fallback) {
    return GetOrAdd(key, fallback, ParseColor, &CGxValue::SetColor);
}

CGxString CGxStorageXMLFile::sGetOrAddString(const CGxString& key, const CGxString& fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetString);
}

GxIntPair CGxStorageXMLFile::GetOrAddIntPair(const CGxString& key, const GxIntPair& fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetIntPair);
}

GxIntQuad CGxStorageXMLFile::GetOrAddIntQuad(const CGxString& key, const GxIntQuad& fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetIntQuad);
}

CGxTimeCode CGxStorageXMLFile::GetOrAddTimeCode(const CGxString& key, const CGxTimeCode& fallback) {
    return GetOrAdd(key, fallback, Parse, &CGxValue::SetTimeCode);
}

uint32_t CGxStorageXMLFile::nGetBinarySize(const CGxString& key) const {
    const CGxScopedLock lock(mLock);
    const CGxValue* value = mValues.poFind(key);
    return value ? value->nGetBinarySize() : 0;
}

bool CGxStorageXMLFile::bGetBinary(const CGxString& key, void* buffer, uint32_t size, uint8_t fill) const {
    const CGxScopedLock lock(mLock);
    if (const CGxValue* value = mValues.poFind(key)) return value->bGetBinary(buffer, size, fill);
    if (size != 0) std::memset(buffer, fill, size);
    return true;
}

void CGxStorageXMLFile::SetTimeCode(const CGxString& key, const CGxTimeCode& value) {
    Set(key, &CGxValue::SetTimeCode, value);
}

void CGxStorageXMLFile::SetIntQuad(const CGxString& key, const GxIntQuad& value) {
    Set(key, &CGxValue::SetIntQuad, value);
}

void CGxStorageXMLFile::SetIntPair(const CGxString& key, const GxIntPair& value) {
    Set(key, &CGxValue::SetIntPair, value);
}

void CGxStorageXMLFile::SetBinary(const CGxString& key, const void* data, uint32_t size) {
    Set(key, &CGxValue::SetBinary, data, size);
}

void CGxStorageXMLFile::SetValue(const CGxString& key, const CGxValue& value) {
    const CGxScopedLock lock(mLock);
    if (!mValues.poFind(key)) oAdd(key, std::make_unique<CGxValue>(CGxString(), value));
    Set(key, &CGxValue::SetValue, value);
}

void CGxStorageXMLFile::SetString(const CGxString& key, const CGxString& value) {
    Set(key, &CGxValue::SetString, value);
}

void CGxStorageXMLFile::SetUInt64(const CGxString& key, uint64_t value) { Set(key, &CGxValue::SetUInt64, value); }

void CGxStorageXMLFile::SetBool(const CGxString& key, bool value) { Set(key, &CGxValue::SetBool, value); }

void CGxStorageXMLFile::SetDouble(const CGxString& key, double value) { Set(key, &CGxValue::SetDouble, value); }

void CGxStorageXMLFile::SetByte(const CGxString& key, uint8_t value) { Set(key, &CGxValue::SetByte, value); }

void CGxStorageXMLFile::SetInt(const CGxString& key, int32_t value) { Set(key, &CGxValue::SetInt, value); }

void CGxStorageXMLFile::SetUInt(const CGxString& key, uint32_t value) { Set(key, &CGxValue::SetUInt, value); }

void CGxStorageXMLFile::SetColor(const CGxString& key, uint32_t value) { Set(key, &CGxValue::SetColor, value); }

bool CGxStorageXMLFile::bLoad() {
    const CGxScopedLock lock(mLock);
    CGxString fileText;
    if (!mBoundText && (mPath.bIsEmpty() || !fileText.bReadFile(mPath, /*bBinary=*/true) || fileText.bIsEmpty()))
        return false;
    std::optional<GxSettingsText::SContent> content =
        GxSettingsText::Read(mBoundText ? *mBoundText : fileText, mRootName, mFactories);
    if (!content) return false;

    mValues.Swap(content->values);
    for (GxSettingsText::SObject& read : content->objects) {
        IGxXMLObject* earlier = mObjects.poFind(read.key);
        mObjects.bSet(read.key, read.object.release());
        if (earlier) earlier->Release();
    }
    return true;
}

bool CGxStorageXMLFile::bSave(bool sorted) {
    const CGxScopedLock lock(mLock);
    CGxString text = GxSettingsText::sWrite(mRootName, mValues, mObjects, {sorted, mWriteEmptyValues});
    if (!mBoundText) return text.bWriteFile(mPath, /*bBinary=*/true);
    *mBoundText = std::move(text);
    return true;
}

uint32_t CGxStorageXMLFile::nGetCount() const { return mValues.nGetCount(); }

const CGxValue* CGxStorageXMLFile::poFindValue(const CGxString& key) const { return mValues.poFind(key); }

CGxValue* CGxStorageXMLFile::poFindValue(const CGxString& key) { return mValues.poFind(key); }

const CGxValue* CGxStorageXMLFile::poGetValueAt(uint32_t position) const {
    return position < mValues.nGetCount() ? mValues.poGetAt(position) : nullptr;
}

CGxValue* CGxStorageXMLFile::poGetValueAt(uint32_t position) {
    return position < mValues.nGetCount() ? mValues.poGetAt(position) : nullptr;
}

std::unique_ptr<CGxValue> CGxStorageXMLFile::poDetachValueAt(uint32_t position) {
    return std::unique_ptr<CGxValue>(position < mValues.nGetCount() ? mValues.poRemoveAt(position) : nullptr);
}

void CGxStorageXMLFile::RemoveAll() { mValues.DeleteAll(); }

const CGxString* CGxStorageXMLFile::psGetKeyAt(uint32_t position) const {
    return position < mValues.nGetCount() ? &mValues.sGetKey(position) : nullptr;
}

const IGxXMLObject* CGxStorageXMLFile::poFindXMLObject(const CGxString& key) const { return mObjects.poFind(key); }

IGxXMLObject* CGxStorageXMLFile::poFindXMLObject(const CGxString& key) { return mObjects.poFind(key); }

bool CGxStorageXMLFile::RegisterXMLObject(const CGxString& key, IGxXMLObject* object) {
    return mObjects.bSet(key, object);
}

IGxXMLObject* CGxStorageXMLFile::poUnregisterXMLObject(const CGxString& key) {
    IGxXMLObject* object = mObjects.poFind(key);
    mObjects.bSet(key, nullptr);
    return object;
}

void CGxStorageXMLFile::RegisterFactory(const CGxString& elementName, IGxXMLObjectFactory* factory) {
    const CGxScopedLock lock(mLock);
    mFactories.bSet(elementName, factory);
}
