/*
 * Brings the importer up when the host starts it and takes it down again. OnStart loads the
 * metadata dictionary, registers the host's suites, describes the importer and creates the decode
 * executor that GetDecodeExecutor shares with other code. OnShutDown first stops new and queued
 * work and then releases what that work may use, so its order has to be kept.
 */
#include "Decoding/DecodeStatistics.h"
#include "Decoding/GOPDecoderManager.h"
#include "Decoding/GroupsInFlight.h"
#include "FileModel/ColorLabelCodes.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "MetadataDictionaries.h"
#include "Module/Zarquin.h"
#include "PakrillDecoderState.h"
#include "mxf/Exceptions.h"
#include "mxf/Types.h"
#include "zelcore/Debug.h"
#include "zelcore/Threads.h"
#include "zelcore/Utility.h"

#include <algorithm>

namespace Zarquin {
namespace {

// Returns a reference so that OnStart can fill the one shared slot and OnShutDown can empty it. It
// is null before the start and after shutdown.
std::shared_ptr<zelcore::threads::AsyncExecutor>& DecodeExecutor() {
    static std::shared_ptr<zelcore::threads::AsyncExecutor> executor;
    return executor;
}

/// False without a dictionary, which would show at the first file otherwise.
bool PrepareMetadata() {
    try {
        MSDK::Pro::Platform::setLocale("en_US.UTF-8");
        MXFUtils::GetDictionary();
        return true;
    } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during InitWithSuites(): " << exception.what());
        return false;
    }
}

/// The channel of the debug monitor that shows how long frames take to decode.
constexpr char kMonitorChannel[] = "Quelvar";

constexpr uint32_t kImporterRank = 25;

void DescribeImporter(host::ImportInformationRecord& record) {
    record.rank34 = kImporterRank;
    record.ability24 = record.ability38 = record.ability48 = record.ability54 = record.ability58 = 1;
    record.ability5c = record.ability64 = record.ability68 = record.ability95 = 1;
}

} // namespace

int32_t Zarquin::OnStart(host::ImportInformationRecord& record, host::StandardParameters& parameters) {
    // Comes first, so that a failure leaves no suites, executor or monitor callback behind.
    if (!PrepareMetadata()) return host::kNotReady;
    RegisterSuiteProvider(GetSuiteProvider(parameters));
    DescribeImporter(record);
    DecodeExecutor() = zelcore::threads::CreateSubExecutor(zelcore::threads::CreateCPUBoundExecutor(),
                                                           GetDecodeWidth(zelcore::utility::CPUCount()));
    zelcore::debug::RegisterDebugMonitorCallback(kMonitorChannel, WriteDecodeStatistics, [] {
        ResetDecodeStatistics();
        return true;
    });
    InitColorLabelMaps();
    return host::kStarted;
}

int32_t Zarquin::OnShutDown() {
    zelcore::debug::UnregisterDebugMonitorCallback(kMonitorChannel);
    GroupsInFlight::GiveUpAll();
    // Emptying the slot first means that GetDecodeExecutor gives null from here on, while the
    // local pointer keeps the executor alive until its queue is done.
    if (const auto executor = std::exchange(DecodeExecutor(), nullptr)) {
        executor->Stop();
        executor->FinishQueuedWork();
    }
    GOPDecoderManager::FinishWork();
    IndexTable::FinishSaving();
    // Dictionaries, label maps and pooled decoders go last, after the waits above, because running
    // jobs could still need them.
    MXFUtils::ReleaseDictionaries();
    ClearColorLabelMaps();
    Pakrill::ReleasePooledDecoders();
    return host::kNoError;
}

std::shared_ptr<zelcore::threads::AsyncExecutor> Zarquin::GetDecodeExecutor() { return DecodeExecutor(); }

uint32_t Zarquin::GetDecodeWidth(uint32_t processors) {
    // The floor of 1 covers a count of 0 or 1.
    const int32_t half = std::max(processors / 2, 1u);
    // Large machines keep a thread or two for everything else.
    const int32_t weight = half - std::min(half / 8, 2);
    // 16 processors give 8 - 1 = 7, and 64 give 32 - 2 = 30. A value in the debug database
    // replaces this weight, but the result never falls below 1.
    return std::max(zelcore::debug::DebugDatabase::Instance().GetInteger("Zarquin.DecodeQueueCPUWeight", weight), 1);
}

} // namespace Zarquin
