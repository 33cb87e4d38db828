/*
 * Stands in for the graphics components by giving the client layer a recorder for each method it
 * asks for. The first request starts Kestrel and builds the recorders; a recorder logs its
 * arguments, looks for an answer by the method's names and returns that answer's result or zero.
 * The same recorders are registered for one class, so the containers made here offer the object
 * interfaces, and withholding an interface registers that class anew. The functions share one
 * state under one lock, and the fixture empties its answers, logs and withheld names after each
 * case.
 */
#include "RecordingSet.h"

#include "Kestrel/AllInterfaces.h"
#include "Kestrel/Initializer.h"
#include "Kestrel/component_layer/Registry.h"

#include <deque>
#include <map>
#include <mutex>
#include <set>

namespace recording {
namespace {

constexpr Text kRecordedClass = "recording.Object";

const std::set<std::string_view> kRealInterfaces = {
    core::kInterface,    "KUBContainerInterface",  "KUBStringInterface", "KUBMemoryInterface",
    "KUBErrorInterface", "KUBSharedBuffInterface", "FNBaseInterface"};

struct Recorders {
    const InterfaceInfo* interface;
    // Entry i belongs to pair i of the interface.
    std::vector<EntryPoint> entries;
};

struct State {
    // Recursive, because a function that holds it may start Kestrel, which can come back through
    // Report.
    std::recursive_mutex mutex;
    std::map<std::string_view, Recorders> recorders;
    std::set<std::string, std::less<>> withheld;
    /// By method and proc name, which a port shares with a dictionary.
    std::map<std::string, std::shared_ptr<void>> answers;
    std::deque<LoggedCall> calls;
    std::vector<std::string> reports;
};

// Never destroyed, so a recorder that is called while the process ends still finds it.
State& gState = *new State;

std::string NameOf(const Pair& method) { return std::string(method.method) + " (" + method.proc + ")"; }

/// Logs the call, and gives its answer if there is one.
std::shared_ptr<void> Log(const Pair& method, std::initializer_list<Value> arguments) {
    const std::lock_guard lock(gState.mutex);
    gState.calls.push_back({&method, arguments});
    const auto answer = gState.answers.find(NameOf(method));
    // A copy of the pointer, so an answer that is replaced while it runs stays alive. The lock is
    // gone by then, and the answer may call other methods.
    return answer == gState.answers.end() ? nullptr : answer->second;
}

template <class Result, class... Parameters>
[[gnu::noinline]] Result Record(const Pair& method, Parameters... arguments) {
    const std::shared_ptr<void> answer = Log(method, {Value(arguments)...});
    // The stored type is erased, so this cast holds only because Answer builds the function with
    // the method's own signature. Outputs are logged as addresses before the answer writes to
    // them.
    return answer ? (*static_cast<std::function<Result(Parameters...)>*>(answer.get()))(arguments...) : Result();
}

/// One function for each method; only its address tells which was called.
template <class Interface, size_t index, class Result, class... Parameters>
Result Recorder(Parameters... arguments) {
    return Record<Result>(Interface::kPairs[index], arguments...);
}

template <size_t index, class Interface, class Result, class... Parameters>
EntryPoint RecorderOf(Method<Interface, Result(Parameters...)> method) {
    return method.ToEntryPoint(&Recorder<Interface, index, Result, Parameters...>);
}

// Fills the place of a method that ForEachMethod doesn't supply, so that a call to it fails the
// case.
void WithoutSignature() { ADD_FAILURE() << "a method without a signature was called"; }

void RegisterRecordedClass() {
    // Starts from nothing, so procs of an interface that has since been withheld don't survive.
    kestrel::UnregisterInterface(kRecordedClass);
    for (const auto& [name, recorders] : gState.recorders) {
        if (recorders.interface->kind != InterfaceKind::kObject || gState.withheld.contains(name)) continue;
        for (size_t i = 0; i < recorders.entries.size(); ++i) {
            // Where two interfaces share a proc, one with a signature wins.
            const Pair& names = recorders.interface->pairs[i];
            // Works in either order: a recorder replaces a placeholder that came first, and a
            // placeholder is skipped when FindProc already finds an entry.
            if (recorders.entries[i] != &WithoutSignature || !FindProc(kRecordedClass, names.method, names.proc))
                RegisterProc(kRecordedClass, names, recorders.entries[i]);
        }
    }
}

void Report(Text message) {
    const std::lock_guard lock(gState.mutex);
    gState.reports.push_back(message);
}

void StartRecordingSet() {
    // The recorders are built once per process. Callers hold the lock.
    if (!gState.recorders.empty()) return;
    zelkestrelinitializer::InitKestrelComponents(&Report, zelkestrelinitializer::kTextSubsystems);
    ForEachInterface([]<class Interface>(Interface) {
        Recorders& recorders = gState.recorders[Interface::kInfo.name];
        // Placeholders first, then the loop below replaces those of methods with a signature. The
        // class is registered last, because it reads the finished entries.
        recorders = {&Interface::kInfo, std::vector<EntryPoint>(Interface::kInfo.count, &WithoutSignature)};
        Interface::ForEachMethod(
            [&](auto method, auto index) { recorders.entries[index] = RecorderOf<index()>(method); });
    });
    RegisterRecordedClass();
}

// The kinds must agree too, so an expected 1 doesn't match a logged 1.0. Numbers are widened to 64
// bits by their own type: an expected int of -1 is 2 to the power of 64 minus 1 and differs from a
// logged U32 of 0xFFFFFFFF.
bool Matches(const Value& expected, const Value& actual) {
    if (const auto* number = std::get_if<uint64_t>(&expected.held))
        return actual.held.index() == expected.held.index() && *number == std::get<uint64_t>(actual.held);
    if (const auto* real = std::get_if<double>(&expected.held))
        return actual.held.index() == expected.held.index() && *real == std::get<double>(actual.held);
    return true;
}

// Gives text such as "Method (proc): 3 1.500000 any".
std::string Describe(const Pair& method, const std::vector<Value>& arguments) {
    std::string text = NameOf(method) + ":";
    for (const Value& argument : arguments) {
        const auto* number = std::get_if<uint64_t>(&argument.held);
        const auto* real = std::get_if<double>(&argument.held);
        text += " " + (number ? std::to_string(*number) : real ? std::to_string(*real) : "any");
    }
    return text;
}

} // namespace

EntryPoint GetRecordingProc(Text interface, Text method, Text proc) {
    const std::lock_guard lock(gState.mutex);
    StartRecordingSet();
    // Comes before the real interfaces, so these can be withheld as well.
    if (gState.withheld.contains(interface)) return nullptr;
    if (kRealInterfaces.contains(interface)) return FindProc(interface, method, proc);
    // Throws for an interface name that has no recorders, whereas an unknown method of a known
    // interface gets null.
    const auto& [info, entries] = gState.recorders.at(interface);
    for (size_t i = 0; i < info->count; ++i)
        if (std::string_view(info->pairs[i].method) == method && std::string_view(info->pairs[i].proc) == proc)
            return entries[i];
    return nullptr;
}

Handle NewCounted() { return new Container(kRecordedClass, FirstReference::kCounted); }
Handle NewAdopted() { return new Container(kRecordedClass, FirstReference::kAdopted); }
int ReferenceCount(Handle container) { return container->GetReferenceCount(); }
Error NewTestError(const char* message, const char* component, U32 id) {
    return new ErrorObject(message, component, id);
}

void Withhold(const char* interface) {
    const std::lock_guard lock(gState.mutex);
    StartRecordingSet();
    gState.withheld.insert(interface);
    // Needed even for an interface that containers don't have: the unregistration in it is what
    // makes cached tables stale.
    RegisterRecordedClass();
}

void StopWithholding() {
    const std::lock_guard lock(gState.mutex);
    // The set is emptied before the class is registered, so its interfaces come back. If nothing
    // was withheld, the tables stay valid.
    if (!std::exchange(gState.withheld, {}).empty()) RegisterRecordedClass();
}

void SetAnswer(const Pair& method, std::shared_ptr<void> function) {
    const std::lock_guard lock(gState.mutex);
    gState.answers[NameOf(method)] = std::move(function);
}

std::vector<LoggedCall> TakeCalls() {
    const std::lock_guard lock(gState.mutex);
    const auto calls = std::exchange(gState.calls, {});
    return {calls.begin(), calls.end()};
}

std::vector<std::string> TakeReports() {
    const std::lock_guard lock(gState.mutex);
    return std::exchange(gState.reports, {});
}

testing::AssertionResult TakeCall(const Pair& method, const std::vector<Value>& arguments) {
    const std::lock_guard lock(gState.mutex);
    if (gState.calls.empty()) return testing::AssertionFailure() << "no call, but expected " << NameOf(method);
    const LoggedCall call = std::move(gState.calls.front());
    // The call is taken out before it is compared, so a mismatch uses it up too.
    gState.calls.pop_front();
    if (NameOf(*call.method) == NameOf(method) &&
        std::equal(arguments.begin(), arguments.end(), call.arguments.begin(), call.arguments.end(), Matches))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "\n  called   " << Describe(*call.method, call.arguments) << "\n  expected "
                                       << Describe(method, arguments);
}

// Catches what derives from std::exception; anything else passes through to the caller.
std::string MessageOf(const std::function<void()>& action) try {
    action();
    return "(nothing thrown)";
} catch (const std::exception& exception) {
    return exception.what();
}

RecordingTest::RecordingTest() {
    EXPECT_EQ(InitKUBClientLayer(&GetRecordingProc), 1u);
    // Taken after the start, so the layer's own objects are no leak of the case.
    mAtStart = TakeCensus();
}

RecordingTest::~RecordingTest() {
    // Answers may have captured wrappers, whose references would otherwise show in the census
    // below.
    gState.answers.clear();
    TakeCalls();
    TakeReports();
    StopWithholding();
    // Atoms and memory are left out: the caches keep some for each class that they meet.
    EXPECT_EQ(TakeCensus().objects, mAtStart.objects);
    EXPECT_EQ(TakeCensus().references, mAtStart.references);
}

} // namespace recording
