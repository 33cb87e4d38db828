#include "services/GxStorageValidated.h"

#include <algorithm>

CGxStorageValidated::CGxStorageValidated(const CGxString& path, const CGxString& rootName, bool writeEmptyValues)
    : CGxStorageXMLFile(path, rootName, writeEmptyValues) {
    AddClassId<CGxStorageValidated>();
}

CGxStorageValidated::CGxStorageValidated(CGxString* text, const CGxString& rootName, bool writeEmptyValues)
    : CGxStorageXMLFile(text, rootName, writeEmptyValues) {
    AddClassId<CGxStorageValidated>();
}

void CGxStorageValidated::AddNotify(INotify* listener) {
    const CGxScopedLock lock(mLock);
    mListeners.emplace(mNextRegistration++, listener);
}

void CGxStorageValidated::RemoveNotify(INotify* listener) {
    const CGxScopedLock lock(mLock);
    const auto first = std::find_if(mListeners.begin(), mListeners.end(),
                                    [&](const auto& registration) { return registration.second == listener; });
    if (first != mListeners.end()) mListeners.erase(first);
}

void CGxStorageValidated::Notify(const CGxString& key, CGxValue& value) {
    const CGxScopedLock lock(mLock);
    CGxString message;
    IValidator* validator = mValidator;
    const bool accepted = !validator || validator->bValidate(key, *this, value, message);
    NotifyAccepted(key, value, message, accepted);
}

void CGxStorageValidated::NotifyAccepted(const CGxString& key, CGxValue& value, CGxString& message, bool accepted) {
    const CGxScopedLock lock(mLock);
    const uint64_t firstNewRegistration = mNextRegistration;
    for (auto next = mListeners.begin(); next != mListeners.end() && next->first < firstNewRegistration;) {
        const auto [registration, listener] = *next;
        listener->OnValueChanged(key, *this, value, accepted, message);
        next = mListeners.upper_bound(registration);
    }
}

void CGxStorageValidated::OnValueSet(const CGxString& key, CGxValue& value) { Notify(key, value); }

void CGxStorageValidated::OnFallbackStored(const CGxString& key, CGxValue& value) {
    CGxString message;
    NotifyAccepted(key, value, message, /*accepted=*/true);
}
