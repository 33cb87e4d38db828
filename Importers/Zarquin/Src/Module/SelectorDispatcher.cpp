/*
 * Maps each selector number of the host to the code that answers it. A row tells where the
 * instance is found in the two parameters, holds a result code and names a handler taking a
 * SelectorCall. Small templates turn member functions into such handlers, casting the raw
 * parameters to the record type the member expects. Selectors that can arrive before an instance
 * exists have no place for one and call static functions or CallWithInstance. The table is handed
 * out through GetSelectors.
 */
#include "Module/Zarquin.h"

namespace Zarquin {
namespace {

using Call = SelectorCall<Zarquin>;

// Ignores its call, so it suits a row with any instance place.
int32_t Unsupported(const Call&) { return host::kUnsupported; }

template <int32_t answer>
int32_t Always(const Call&) {
    return answer;
}

// Ends the life of the instance, so the pointer the host still has must not come back in a later
// call.
int32_t DeleteInstance(const Call& call) {
    delete call.instance;
    return host::kNoError;
}

// Fails without writing an answer when the record already carries an instance.
int32_t AnswerSelector38(const Call& call) {
    auto& record = call.Second<host::Selector38Record>();
    if (record.instance) return host::kFailed;
    record.answer = 0;
    return host::kNoError;
}

/// Passes the record behind parameter 1 or 2 to a handler of the instance, whose argument tells its type.
template <auto handler>
int32_t OnFirst(const Call& call) {
    // The lambda's parameter has no name because it is there just to deduce Record from the
    // handler's type; the call itself uses the template argument. A handler must therefore be a
    // non-const member that takes one record by reference and returns int32_t. Others, such as
    // OnGetNativePixelFormat with its index, need a lambda of their own in the table.
    return [&]<class Record>(int32_t (Zarquin::*)(Record&)) {
        return (call.instance->*handler)(call.First<Record>());
    }(handler);
}
template <auto handler>
int32_t OnSecond(const Call& call) {
    // Same deduction as in OnFirst. The record type is not checked against what the host sends, so
    // a handler in the wrong row would read foreign memory.
    return [&]<class Record>(int32_t (Zarquin::*)(Record&)) {
        return (call.instance->*handler)(call.Second<Record>());
    }(handler);
}

/// For handlers that need no instance.
template <class Record, int32_t (*handler)(Record&)>
int32_t OnSecondAlone(const Call& call) {
    // Record has to be spelled out in the row, as nothing deduces it here.
    return handler(call.Second<Record>());
}

template <Zarquin::ColorTable table>
int32_t GetColorDescription(const Call& call) {
    // The table is a template argument, so selectors 73 and 85 share this code and differ only in
    // source or working.
    return call.instance->OnGetColorDescription(call.Index(), call.Second<host::ColorSpaceRecord>(), table);
}

template <Zarquin::ColorTable table>
int32_t QueryColorSpace(const Call& call) {
    return call.instance->OnQueryColorSpace(static_cast<host::SourceSettingsRecord*>(call.parameter1),
                                            call.Second<host::ColorSpaceRecord>(), table);
}

constexpr InstancePlace kNone{};
// Here the second parameter is the instance, not a record that contains it.
constexpr InstancePlace kSecondItself{InstancePlace::kSecond, InstancePlace::kItself};
// The offset is where the instance pointer lies within the record behind the parameter. It has to
// follow the host's record layout, since the compiler does not compare it with the record type
// used by the handler.
constexpr InstancePlace First(size_t offset) { return {InstancePlace::kFirst, offset}; }
constexpr InstancePlace Second(size_t offset) { return {InstancePlace::kSecond, offset}; }

// Rows are sorted by selector and each number occurs once; keep both when adding one. A handler
// that uses call.instance does so without a null check, so its row must name a place and not
// kNone. For instance, row 66 looks at offset 0x0c of the second record, and OnSecond then hands
// that same record to OnRefreshSourceSettings.
const SelectorRow<Zarquin> kSelectors[] = {
    {0, kNone, 0,
     [](const Call& call) {
         return Zarquin::OnStart(call.First<host::ImportInformationRecord>(), *call.standardParameters);
     }},
    {1, kNone, 0, [](const Call&) { return Zarquin::OnShutDown(); }},
    {8, kSecondItself, host::kFailed, [](const Call& call) { return call.instance->OnQuietFile(); }},
    {9, kSecondItself, host::kUnsupported, DeleteInstance},
    {12, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnGetAnalysis>},
    {14, kNone, 0,
     [](const Call& call) { return Zarquin::OnGetIndFormat(call.Index(), call.Second<host::FormatRecord>()); }},
    {25, Second(0x14), host::kFailed, OnSecond<&Zarquin::OnReadAudio>},
    {27, Second(0x00), host::kFailed,
     [](const Call& call) {
         return call.instance->OnGetNativePixelFormat(call.Index(), call.Second<host::NativeFormatRecord>());
     }},
    {28, kNone, 0, Always<host::kAnswerTo28>},
    {36, kNone, 0, Always<host::kAnswerTo36>},
    {37, kNone, 0,
     [](const Call& call) {
         // The answer is kUnsupported in any case, yet the instance is to be kept.
         return CallWithInstance<KeepInstance::always>(call, call.Second<host::FileInformationRecord>(),
                                                       [](Zarquin&) { return host::kUnsupported; });
     }},
    {38, kNone, 0, AnswerSelector38},
    {39, kNone, 0,
     [](const Call& call) {
         auto& record = call.Second<host::OpenFileRecord>();
         // A clip that could not be opened is not kept. The handle the open writes comes from the
         // first parameter, the record from the second.
         return CallWithInstance<KeepInstance::unlessFailed>(
             call, record, [&](Zarquin& clip) { return clip.OnOpenFile(&call.First<uint64_t>(), record); });
     }},
    {45, First(0x00), host::kFailed, OnFirst<&Zarquin::OnGetFrameSize>},
    {46, First(0x00), host::kFailed, OnFirst<&Zarquin::OnCreateAsyncImporter>},
    {47, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnGetSourceVideo>},
    {51, First(0x00), host::kFailed, OnFirst<&Zarquin::OnCopyFile>},
    {52, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnGetTimeInfo>},
    {56, First(0x00), host::kFailed, OnFirst<&Zarquin::OnQueryDestinationPath>},
    {57, kNone, 0,
     [](const Call& call) { return Zarquin::OnQueryContentState(call.First<host::ContentStateRecord>()); }},
    {58, Second(0x00), host::kFailed, Unsupported},
    {59, First(0x00), host::kFailed, OnFirst<&Zarquin::OnQueryInputFileList>},
    {60, First(0x00), host::kFailed, Unsupported},
    {61, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnInitiateAsyncClosedCaptionScan>},
    {62, Second(0x00), host::kFailed, OnSecondAlone<host::CaptionPacketRecord, Zarquin::OnGetNextClosedCaption>},
    {63, Second(0x00), host::kFailed, OnSecondAlone<host::CaptionScanRecord, Zarquin::OnCloseClosedCaptionScan>},
    {64, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnGetChannelLabels>},
    {65, Second(0x40), host::kFailed, Unsupported},
    {66, Second(0x0c), host::kUnsupported, OnSecond<&Zarquin::OnRefreshSourceSettings>},
    {67, Second(0x00), host::kFailed, Unsupported},
    {68, Second(0x00), host::kFailed, Unsupported},
    {69, Second(0x00), host::kFailed, Unsupported},
    {70, Second(0x00), host::kFailed, Unsupported},
    {71, kNone, 0, Always<host::kAnswerTo71>},
    {72, Second(0x00), host::kUnsupported, OnSecond<&Zarquin::OnSourceSettingsDialog>},
    {73, Second(0x00), host::kFailed, GetColorDescription<Zarquin::ColorTable::source>},
    {74, Second(0x00), host::kFailed, Unsupported},
    {75, Second(0x00), host::kFailed, Unsupported},
    {76, Second(0x00), host::kFailed, OnSecond<&Zarquin::OnGetCaptionData>},
    {77, Second(0x00), host::kFailed, Unsupported},
    {78, Second(0x00), host::kFailed, Unsupported},
    {79, Second(0x00), host::kFailed, Unsupported},
    {80, kNone, 0,
     [](const Call& call) { return Zarquin::OnGetStreamCodecFlags(call.First<host::StreamCodecFlagsRecord>()); }},
    {81, kNone, 0,
     [](const Call& call) {
         auto& record = call.Second<host::FileInformationRecord>();
         // Kept even when OnGetInfo8 fails, unlike an instance made for opening.
         return CallWithInstance<KeepInstance::always>(call, record, [&](Zarquin& clip) {
             return clip.OnGetInfo8(call.First<host::FileAccessRecord>(), record);
         });
     }},
    {82, Second(0x00), host::kFailed, Unsupported},
    {83, Second(0x40), host::kFailed, OnSecond<&Zarquin::OnSelectDecodeFormat>},
    {84, Second(0x00), host::kFailed, QueryColorSpace<Zarquin::ColorTable::source>},
    {85, Second(0x00), host::kFailed, GetColorDescription<Zarquin::ColorTable::working>},
    {86, Second(0x00), host::kFailed, QueryColorSpace<Zarquin::ColorTable::working>},
};

} // namespace

// The span stays valid for the whole run because the table is static.
std::span<const SelectorRow<Zarquin>> Zarquin::GetSelectors() { return kSelectors; }

} // namespace Zarquin
