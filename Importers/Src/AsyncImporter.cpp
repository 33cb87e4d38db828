/*
 * Routes the host's numbered calls to the virtual handlers of one importer object. The number
 * decides how the record pointer is read: as the object itself, or as a record whose first field
 * points to it. A standard exception from a handler ends here, is logged and becomes kRefused. The
 * delete call ends the object's life, so no call may follow it.
 */
#include "AsyncImporter.h"

#include "host/HostRecords.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <exception>

namespace Importer {
namespace {

// The order is the numbering the host uses, from kInitiate as 0 to kSelector7 as 7, and
// kSelectorCount serves the range check.
enum Selector { kInitiate, kCancel, kFlush, kSelector3, kDelete, kSelector5, kAlias, kSelector7, kSelectorCount };

} // namespace

int32_t AsyncImporter::AsyncEntry(int32_t selector, void* record) {
    if (!record || selector < 0 || selector >= kSelectorCount) return host::kNoError;
    const bool isImporter = selector == kFlush || selector == kDelete;
    auto* const importer = static_cast<AsyncImporter*>(isImporter ? record : *static_cast<void**>(record));
    if (!importer) return host::kNoError;

    auto& entry = *static_cast<host::AsyncEntryRecord*>(record);
    try {
        switch (selector) {
        case kInitiate:
            return importer->OnInitiateAsyncIO(entry.video);
        case kCancel:
            return importer->OnCancelAsyncIO(entry.video);
        case kFlush:
            return importer->OnFlush();
        case kSelector3:
            return importer->OnAsyncSelector3(entry);
        case kDelete:
            delete importer;
            return host::kNoError;
        case kSelector5:
            return importer->OnAsyncSelector5(entry.video);
        case kAlias:
            return importer->OnAliasRequest(*static_cast<host::AliasRecord*>(record));
        default:
            return importer->OnAsyncSelector7(entry);
        }
    } catch (const std::exception& exception) { // the host cannot catch it
        zelcore::logging::LogException(exception, "Importer::AsyncImporter::AsyncEntry");
        return kRefused;
    }
}

} // namespace Importer
