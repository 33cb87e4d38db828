#pragma once

#include "host/HostRecords.h"
#include "zelcore/ResultCodes.h"

#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <stdexcept>

/// Where the host's records hold the importer's instance.
struct InstancePlace {
    enum Parameter : uint8_t { kNone, kFirst, kSecond };
    static constexpr size_t kItself = SIZE_MAX; ///< the parameter is the instance, not a record with it

    Parameter parameter = kNone;
    size_t offset = 0;

    /// Null without a record.
    void* Find(void* parameter1, void* parameter2) const;
};

/// One call of the host, as its handler sees it.
template <class Module>
struct SelectorCall {
    host::StandardParameters* standardParameters;
    void* parameter1;
    void* parameter2;
    Module* instance; ///< never null when the selector's row says where it lies

    /// The records behind the parameters. They throw when the host gave none.
    template <class Record>
    Record& First() const {
        return Get<Record>(parameter1);
    }
    template <class Record>
    Record& Second() const {
        return Get<Record>(parameter2);
    }
    /// Parameter 1 of the selectors that ask by number.
    int32_t Index() const { return static_cast<int32_t>(reinterpret_cast<intptr_t>(parameter1)); }

private:
    template <class Record>
    static Record& Get(void* parameter) {
        if (!parameter) throw std::invalid_argument("the host gave no record");
        return *static_cast<Record*>(parameter);
    }
};

/// How a module serves one selector.
template <class Module>
struct SelectorRow {
    int32_t selector;
    InstancePlace place;
    int32_t withoutInstance; ///< the answer when there is none where it should lie
    int32_t (*handler)(const SelectorCall<Module>& call);
};

/// Whether a record keeps the instance that was made for it when the first call on it fails.
enum class KeepInstance { always, unlessFailed };

/** For the selectors that may come before there is an instance: runs `handler` on the record's one or on a new one,
 *  which the record then keeps. */
template <KeepInstance keep, class Module, class Record, class Handler>
int32_t CallWithInstance(const SelectorCall<Module>& call, Record& record, Handler handler) {
    if (record.instance) return handler(*static_cast<Module*>(record.instance));

    std::unique_ptr<Module> instance = Module::CreateImportModuleInstance(call.standardParameters);
    if (!instance) return host::kNoInstance;
    const int32_t result = handler(*instance);
    if (keep == KeepInstance::always || result == host::kNoError) record.instance = instance.release();
    return result;
}

/** Tells the host's assertion facility about the exception that is being handled, which a selector's handler threw,
 *  and returns the selector's answer. */
int32_t ReportHandlerException(const char* className, int32_t selector, const void* instance) noexcept;
void ReportCreationException(const char* className, const std::exception& exception) noexcept;
