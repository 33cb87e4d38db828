/*
 * Drives VmImportModule the way a host does, through ImportEntry with a selector number and two
 * untyped parameters. A small Module with its own selector table stands in for a real importer.
 * The table tells where each selector finds its instance, what to answer without one and which
 * function to run. The tests follow an instance from its making to its deletion, and check the
 * answers for missing parts and for exceptions thrown in a handler.
 */
#include "VmImportModule.h"

#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace VmImportModuleTest {
namespace {

#pragma pack(push, 1)
struct Record {
    // Three bytes and the packing put the pointer at offset 3, so the base class must cope with an
    // instance pointer that is not aligned.
    uint8_t oddOffset[3];
    void* instance;
    int32_t firstAnswer;
};
#pragma pack(pop)

/// Counts its living objects and answers what the record asks for.
class Module : public VmImportModule<Module> {
public:
    static constexpr char kClassName[] = "test::Module";
    // Goes up in the constructor and down in the destructor, so a leaked or doubled instance shows
    // as a wrong count.
    static inline int sAlive = 0;

    Module() { ++sAlive; }
    ~Module() override { --sAlive; }
    // Defined only behind kSelectors, since the table needs the handlers and these need the
    // complete class.
    static std::span<const SelectorRow<Module>> GetSelectors();

    bool KnowsHost() const { return mStdParms; }
};

using Call = SelectorCall<Module>;

constexpr InstancePlace kInRecord{InstancePlace::kSecond, offsetof(Record, instance)};

template <KeepInstance keep>
int32_t Open(const Call& call) {
    auto& record = call.Second<Record>();
    // CallWithInstance passes the module that belongs to the record, making it first if there is
    // none. Whether a new one stays after a failing answer depends on keep.
    return CallWithInstance<keep>(call, record, [&](Module& module) {
        // A module that was not given the host's functions throws, and the exception would turn
        // the expected answer into a failure.
        return module.KnowsHost() ? int32_t{record.firstAnswer} : throw std::logic_error("no host functions");
    });
}

// A row holds the selector, the place of the instance, the answer when that place has none, and
// the handler. Selector 4 gets the instance itself as its second parameter, while 3 and 11 find it
// inside the record.
const SelectorRow<Module> kSelectors[] = {
    {1, {}, 0, Open<KeepInstance::unlessFailed>},
    {2, {}, 0, Open<KeepInstance::always>},
    {3, kInRecord, host::kFailed, [](const Call&) { return int32_t{33}; }},
    {4,
     {InstancePlace::kSecond, InstancePlace::kItself},
     host::kUnsupported,
     [](const Call& call) {
         // The handler ends the life of the instance; the record of the caller still holds the old
         // pointer afterwards.
         delete call.instance;
         return host::kNoError;
     }},
    {10, {}, 0, [](const Call&) -> int32_t { throw std::bad_alloc(); }},
    {11, kInRecord, 0, [](const Call&) -> int32_t { throw std::runtime_error("the reason"); }},
    {12, {}, 0, [](const Call&) -> int32_t { throw 12; }},
    {13, {}, 0, [](const Call& call) -> int32_t { return call.First<Record>().firstAnswer; }},
};

std::span<const SelectorRow<Module>> Module::GetSelectors() { return kSelectors; }

int32_t CallModule(int32_t selector, void* parameter2) {
    host::StandardParameters parameters{};
    // The first parameter is always null here, which selector 13 relies on to ask for a record
    // that is not there.
    return Module::ImportEntry(selector, &parameters, nullptr, parameter2);
}

TEST(VmImportModule, RecordKeepsTheInstanceThatWasMadeForIt) {
    struct Case {
        const char* name;
        int32_t selector, answer;
        bool isKept;
    };
    // An answer other than 0 is a failure. Selector 1 then drops the new instance, as with answer
    // 2, while selector 2 keeps it, as with answer 9.
    constexpr Case kCases[] = {
        {"opened", 1, 0, true},
        {"not opened", 1, 2, false},
        {"described", 2, 0, true},
        {"not described", 2, 9, true},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        Record record{{}, nullptr, test.answer};
        EXPECT_EQ(CallModule(test.selector, &record), test.answer);
        EXPECT_EQ(record.instance != nullptr, test.isKept);
        EXPECT_EQ(Module::sAlive, test.isKept);

        // A later failure leaves an instance where it is, and no second one is made.
        if (!test.isKept) continue;
        // The same selector runs again with a failing answer. The instance was there before the
        // call, so even selector 1 must not drop it.
        record.firstAnswer = 5;
        EXPECT_EQ(CallModule(test.selector, &record), 5);
        // The answer 33 comes from the handler and so proves that the instance was found in the
        // record.
        EXPECT_EQ(CallModule(3, &record), 33);
        EXPECT_EQ(Module::sAlive, 1);
        EXPECT_EQ(CallModule(4, record.instance), 0);
        EXPECT_EQ(Module::sAlive, 0);
    }
}

TEST(VmImportModule, MissingInstancesRecordsAndRowsHaveTheirAnswers) {
    Record empty{};
    // Selector 3 has a row but no instance, first because the pointer in the record is null and
    // then because there is no record. Selector 5 has no row at all and gets kUnsupported.
    EXPECT_EQ(CallModule(3, &empty), host::kFailed);
    EXPECT_EQ(CallModule(3, nullptr), host::kFailed);
    EXPECT_EQ(CallModule(4, nullptr), host::kUnsupported);
    EXPECT_EQ(CallModule(5, &empty), host::kUnsupported);
}

TEST(VmImportModule, NoExceptionReachesTheHost) {
    std::string reports;
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { reports += text; });
    struct Case {
        int32_t selector, answer;
        const char* report;
    };
    // Only selector 11 reports 0xabcd, because its row says where the instance lies. For the
    // others the address is 0x0. The report for 13 is a part of the line, and find accepts that.
    constexpr Case kCases[] = {
        {10, host::kOutOfMemory, "plugin.VmImportModule  importmod:0x0 Threw a bad_alloc during  selector:10"},
        {11, host::kFailed,
         "plugin.VmImportModule  importmod:0xabcd Threw an EXCEPTION during  selector:11. what() returned the reason"},
        {12, host::kFailed, "plugin.VmImportModule  importmod:0x0 Threw an unknown EXCEPTION during  selector:12"},
        {13, host::kFailed, "selector:13. what() returned the host gave no record"},
    };
    for (const Case& test : kCases) {
        reports.clear();
        // The pointer leads to no object. That is allowed here only because the handlers throw
        // before they use the instance.
        Record record{{}, reinterpret_cast<void*>(0xabcd), 0};
        EXPECT_EQ(CallModule(test.selector, &record), test.answer);
        EXPECT_NE(reports.find(test.report), std::string::npos) << reports;
    }
    // The sink refers to the local string, so it must be taken out before the test returns.
    zelcore::debug::SetTraceSink({});
}

} // namespace
} // namespace VmImportModuleTest
