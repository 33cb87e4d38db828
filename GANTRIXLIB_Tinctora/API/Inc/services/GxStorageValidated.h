#pragma once

#include "services/GxStorageXMLFile.h"

#include <atomic>
#include <map>

/** A store that tells listeners of every value that a setter or a get-or-add operation stores. Loading, removing and
 *  changes through a value's pointer tell nobody.
 *
 *  Validator and listeners are not owned. They run on the thread that made the change, under the store's lock, and may
 *  use the store, short of removing or reloading the value that they are told of. */
class CGxStorageValidated : public CGxStorageXMLFile {
public:
    class INotify {
    public:
        /** `message` is what the validator and the listeners before this one have left in it. */
        virtual void OnValueChanged(const CGxString& key, CGxStorage& storage, CGxValue& value, bool accepted,
                                    CGxString& message) = 0;

    protected:
        ~INotify() = default;
    };

    class IValidator {
    public:
        /** Asked after a setter. The verdict only goes to the listeners: a refused value stays stored. */
        virtual bool bValidate(const CGxString& key, CGxStorage& storage, CGxValue& value, CGxString& message) = 0;

    protected:
        ~IValidator() = default;
    };

    CGxStorageValidated(const CGxString& path, const CGxString& rootName, bool writeEmptyValues);
    CGxStorageValidated(CGxString* text, const CGxString& rootName, bool writeEmptyValues);

    /** Null removes it. */
    void SetValidator(IValidator* validator) { mValidator = validator; }
    /** Listeners hear in the order of their registrations, once for each. One added during a notification hears from
     *  the next one on. */
    void AddNotify(INotify* listener);
    /** Removes the listener's first registration, at once also during a notification. */
    void RemoveNotify(INotify* listener);

    /** Asks the validator, then tells the listeners. */
    void Notify(const CGxString& key, CGxValue& value);
    /** Tells the listeners this verdict. */
    void NotifyAccepted(const CGxString& key, CGxValue& value, CGxString& message, bool accepted);

private:
    void OnValueSet(const CGxString& key, CGxValue& value) override;
    void OnFallbackStored(const CGxString& key, CGxValue& value) override;

    std::atomic<IValidator*> mValidator = nullptr;
    /** By the number of the registration, with which a walk finds its place again after a listener changed the list. */
    std::map<uint64_t, INotify*> mListeners;
    uint64_t mNextRegistration = 0;
};
