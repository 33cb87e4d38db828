#include "services/GxStorageSubLevel.h"

CGxStorageSubLevel::CGxStorageSubLevel(CGxStorage* parent, const CGxString& prefix)
    : mParent(*parent), mPrefix(prefix + ".") {
    AddClassId<CGxStorageSubLevel>();
}

uint32_t CGxStorageSubLevel::nGetUInt(const CGxString& key, uint32_t fallback) const {
    return mParent.nGetUInt(mPrefix + key, fallback);
}

int32_t CGxStorageSubLevel::nGetInt(const CGxString& key, int32_t fallback) const {
    return mParent.nGetInt(mPrefix + key, fallback);
}

uint8_t CGxStorageSubLevel::nGetByte(const CGxString& key, uint8_t fallback) const {
    return mParent.nGetByte(mPrefix + key, fallback);
}

double CGxStorageSubLevel::dGetDouble(const CGxString& key, double fallback) const {
    return mParent.dGetDouble(mPrefix + key, fallback);
}

bool CGxStorageSubLevel::bGetBool(const CGxString& key, bool fallback) const {
    return mParent.bGetBool(mPrefix + key, fallback);
}

uint64_t CGxStorageSubLevel::nGetUInt64(const CGxString& key, uint64_t fallback) const {
    return mParent.nGetUInt64(mPrefix + key, fallback);
}

uint32_t CGxStorageSubLevel::nGetColor(const CGxString& key, uint32_t fallback) const {
    return mParent.nGetColor(mPrefix + key, fallback);
}

CGxString CGxStorageSubLevel::sGetString(const CGxString& key, const CGxString& fallback) const {
    return mParent.sGetString(mPrefix + key, fallback);
}

GxIntPair CGxStorageSubLevel::GetIntPair(const CGxString& key, const GxIntPair& fallback) const {
    return mParent.GetIntPair(mPrefix + key, fallback);
}

GxIntQuad CGxStorageSubLevel::GetIntQuad(const CGxString& key, const GxIntQuad& fallback) const {
    return mParent.GetIntQuad(mPrefix + key, fallback);
}

CGxTimeCode CGxStorageSubLevel::GetTimeCode(const CGxString& key, const CGxTimeCode& fallback) const {
    return mParent.GetTimeCode(mPrefix + key, fallback);
}

uint32_t CGxStorageSubLevel::nGetOrAddUInt(const CGxString& key, uint32_t fallback) {
    return mParent.nGetOrAddUInt(mPrefix + key, fallback);
}

int32_t CGxStorageSubLevel::nGetOrAddInt(const CGxString& key, int32_t fallback) {
    return mParent.nGetOrAddInt(mPrefix + key, fallback);
}

uint8_t CGxStorageSubLevel::nGetOrAddByte(const CGxString& key, uint8_t fallback) {
    return mParent.nGetOrAddByte(mPrefix + key, fallback);
}

double CGxStorageSubLevel::dGetOrAddDouble(const CGxString& key, double fallback) {
    return mParent.dGetOrAddDouble(mPrefix + key, fallback);
}

bool CGxStorageSubLevel::bGetOrAddBool(const CGxString& key, bool fallback) {
    return mParent.bGetOrAddBool(mPrefix + key, fallback);
}

uint64_t CGxStorageSubLevel::nGetOrAddUInt64(const CGxString& key, uint64_t fallback) {
    return mParent.nGetOrAddUInt64(mPrefix + key, fallback);
}

uint32_t CGxStorageSubLevel::nGetOrAddColor(const CGxString& key, uint32_t fallback) {
    return mParent.nGetOrAddColor(mPrefix + key, fallback);
}

CGxString CGxStorageSubLevel::sGetOrAddString(const CGxString& key, const CGxString& fallback) {
    return mParent.sGetOrAddString(mPrefix + key, fallback);
}

GxIntPair CGxStorageSubLevel::GetOrAddIntPair(const CGxString& key, const GxIntPair& fallback) {
    return mParent.GetOrAddIntPair(mPrefix + key, fallback);
}

GxIntQuad CGxStorageSubLevel::GetOrAddIntQuad(const CGxString& key, const GxIntQuad& fallback) {
    return mParent.GetOrAddIntQuad(mPrefix + key, fallback);
}

CGxTimeCode CGxStorageSubLevel::GetOrAddTimeCode(const CGxString& key, const CGxTimeCode& fallback) {
    return mParent.GetOrAddTimeCode(mPrefix + key, fallback);
}

uint32_t CGxStorageSubLevel::nGetBinarySize(const CGxString& key) const {
    return mParent.nGetBinarySize(mPrefix + key);
}

bool CGxStorageSubLevel::bGetBinary(const CGxString& key, void* buffer, uint32_t size, uint8_t fill) const {
    return mParent.bGetBinary(mPrefix + key, buffer, size, fill);
}

void CGxStorageSubLevel::SetTimeCode(const CGxString& key, const CGxTimeCode& value) {
    mParent.SetTimeCode(mPrefix + key, value);
}

void CGxStorageSubLevel::SetIntQuad(const CGxString& key, const GxIntQuad& value) {
    mParent.SetIntQuad(mPrefix + key, value);
}

void CGxStorageSubLevel::SetIntPair(const CGxString& key, const GxIntPair& value) {
    mParent.SetIntPair(mPrefix + key, value);
}

void CGxStorageSubLevel::SetBinary(const CGxString& key, const void* data, uint32_t size) {
    mParent.SetBinary(mPrefix + key, data, size);
}

void CGxStorageSubLevel::SetValue(const CGxString& key, const CGxValue& value) {
    mParent.SetValue(mPrefix + key, value);
}

void CGxStorageSubLevel::SetString(const CGxString& key, const CGxString& value) {
    mParent.SetString(mPrefix + key, value);
}

void CGxStorageSubLevel::SetUInt64(const CGxString& key, uint64_t value) { mParent.SetUInt64(mPrefix + key, value); }

void CGxStorageSubLevel::SetBool(const CGxString& key, bool value) { mParent.SetBool(mPrefix + key, value); }

void CGxStorageSubLevel::SetDouble(const CGxString& key, double value) { mParent.SetDouble(mPrefix + key, value); }

void CGxStorageSubLevel::SetByte(const CGxString& key, uint8_t value) { mParent.SetByte(mPrefix + key, value); }

void CGxStorageSubLevel::SetInt(const CGxString& key, int32_t value) { mParent.SetInt(mPrefix + key, value); }

void CGxStorageSubLevel::SetUInt(const CGxString& key, uint32_t value) { mParent.SetUInt(mPrefix + key, value); }

void CGxStorageSubLevel::SetColor(const CGxString& key, uint32_t value) { mParent.SetColor(mPrefix + key, value); }

bool CGxStorageSubLevel::bLoad() { return mParent.bLoad(); }

bool CGxStorageSubLevel::bSave(bool /*sorted*/) { return mParent.bSave(false); }

const CGxValue* CGxStorageSubLevel::poFindValue(const CGxString& key) const {
    return mParent.poFindValue(mPrefix + key);
}

CGxValue* CGxStorageSubLevel::poFindValue(const CGxString& key) { return mParent.poFindValue(mPrefix + key); }

void CGxStorageSubLevel::RemoveAll() { mParent.RemoveBranch(mPrefix); }

const IGxXMLObject* CGxStorageSubLevel::poFindXMLObject(const CGxString& key) const {
    return mParent.poFindXMLObject(mPrefix + key);
}

IGxXMLObject* CGxStorageSubLevel::poFindXMLObject(const CGxString& key) {
    return mParent.poFindXMLObject(mPrefix + key);
}

bool CGxStorageSubLevel::RegisterXMLObject(const CGxString& key, IGxXMLObject* object) {
    return mParent.RegisterXMLObject(mPrefix + key, object);
}

IGxXMLObject* CGxStorageSubLevel::poUnregisterXMLObject(const CGxString& key) {
    return mParent.poUnregisterXMLObject(mPrefix + key);
}
