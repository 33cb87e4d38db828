/*
 * Finds the object that a selector call is meant for, and turns exceptions into reports and, for
 * handlers, an error code. ReportHandlerException has to run inside a catch block, since it
 * rethrows the current exception to learn its type. Both reporting functions pass through Report,
 * which swallows its own failures, so a failing report does not replace the error being reported.
 */
#include "SelectorTable.h"

#include "zelcore/Debug.h"

#include <cstring>
#include <new>
#include <sstream>
#include <string>

namespace {

constexpr char kSourceFile[] = "Importers/Inc/VmImportModule";

/// Never throws: a report of an exhausted memory may well fail itself.
template <class Write>
void Report(int line, const char* className, const char* function, Write write) noexcept {
    try {
        std::ostringstream message;
        write(message);
        const std::string name = std::string("VmImportModule<class ") + className + ">::" + function;
        zelcore::debug::ReportFailedCondition(kSourceFile, line, name.c_str(), "false", message.str());
    } catch (...) {
    }
}

} // namespace

void* InstancePlace::Find(void* parameter1, void* parameter2) const {
    void* const record = parameter == kFirst ? parameter1 : parameter2;
    if (!record || offset == kItself) return record;
    void* instance;
    // Copied as bytes, so the record needs no known type or alignment. With an offset of 8 the
    // instance pointer is read from the ninth byte on.
    std::memcpy(&instance, static_cast<const char*>(record) + offset, sizeof(instance));
    return instance;
}

int32_t ReportHandlerException(const char* className, int32_t selector, const void* instance) noexcept {
    const auto report = [&](int line, const char* event, const char* reason) {
        Report(line, className, "ImportEntry", [&](std::ostream& message) {
            // Back to decimal after the address, or selector 26 would be printed as 1a.
            message << "plugin.VmImportModule  importmod:0x" << std::hex << reinterpret_cast<uintptr_t>(instance)
                    << std::dec << event << " selector:" << selector;
            // Left out when null, for a null text must not be streamed.
            if (reason) message << ". what() returned " << reason;
        });
    };
    try {
        throw;
    } catch (const std::bad_alloc&) {
        report(1319, " Threw a bad_alloc during ", nullptr);
        return host::kOutOfMemory;
    } catch (const std::exception& exception) {
        report(1328, " Threw an EXCEPTION during ", exception.what());
    } catch (...) {
        report(1336, " Threw an unknown EXCEPTION during ", nullptr);
    }
    return host::kFailed;
}

void ReportCreationException(const char* className, const std::exception& exception) noexcept {
    Report(314, className, "CreateImportModuleInstance", [&](std::ostream& message) {
        message << "<plugin.VmImportModule> An exception occured creating ImportModule class " << className
                << " what() returned " << exception.what();
    });
}
