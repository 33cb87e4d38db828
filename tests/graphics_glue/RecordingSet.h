/** A component set for tests: Kestrel's component layer, with a recorder for every other method.
 *
 *  Containers, atoms, memory, errors, shared buffers and `FNBaseInterface` are real, and not logged. A recorder logs
 * its call and answers 0, leaving outputs alone, unless the case gave it an answer. */
#pragma once

#include "component_layer/ClientLayer.h"
#include "component_layer/KUBError.h"
#include "support/OwnProcess.h"

#include "Kestrel/Census.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace recording {

using namespace KUB_T_MT;

/// Equals every argument: for the address of an output, say.
inline constexpr struct Any {
} kAny;

/// An argument as it is logged and expected: a number, an address, or the handle of a wrapper.
struct Value {
    template <class T>
    Value(const T& argument) {
        if constexpr (requires { argument.GetHandle(); })
            held = reinterpret_cast<uint64_t>(argument.GetHandle());
        else if constexpr (std::is_floating_point_v<T>)
            held = double(argument);
        else if constexpr (std::is_pointer_v<std::decay_t<T>> || std::is_null_pointer_v<T>)
            held = reinterpret_cast<uint64_t>(argument);
        else if constexpr (!std::is_same_v<T, Any>)
            held = uint64_t(argument);
    }

    std::variant<Any, uint64_t, double> held;
};

struct LoggedCall {
    const Pair* method;
    std::vector<Value> arguments;
};

/// The get-proc function, for a case that starts the layer itself. It starts Kestrel.
EntryPoint GetRecordingProc(Text interface, Text method, Text proc);

/// A container that has every object interface which is not withheld: without a reference, or with one to adopt.
Handle NewCounted();
Handle NewAdopted();
int ReferenceCount(Handle container);
/// With a reference for whoever gets it.
Error NewTestError(const char* message = "refused", const char* component = "TEST", U32 id = 7);

/// The interface of this name is missing until the case ends; "KUB" has the core procs. Like an unregistration, it
/// makes every table stale. A once-only interface can be withheld only before its first use: see `InProcessOfItsOwn`.
void Withhold(const char* interface);
template <class Interface>
void Withhold() {
    Withhold(Interface::kInfo.name);
}
void StopWithholding();

void SetAnswer(const Pair& method, std::shared_ptr<void> function);

/// From now on the method's recorder calls `answer`, which has its signature.
template <class Interface, class Signature>
void Answer(Method<Interface, Signature> method, std::type_identity_t<std::function<Signature>> answer) {
    SetAnswer(method.Names(), std::make_shared<std::function<Signature>>(std::move(answer)));
}

/// The method returns `value`; or, if it returns an error or nothing, writes it to its first output of that type.
template <class Interface, class Result, class... Parameters, class T>
void AnswerWith(Method<Interface, Result(Parameters...)> method, T value) {
    Answer(method, [value](Parameters... arguments) -> Result {
        if constexpr (std::is_same_v<Result, Error> || std::is_void_v<Result>) {
            static_assert((std::is_same_v<Parameters, T*> || ...), "the method has no output of this type");
            const auto write = [&](auto output) {
                if constexpr (std::is_same_v<decltype(output), T*>) *output = value;
                return std::is_same_v<decltype(output), T*>;
            };
            (void)(write(arguments) || ...);
            return Result();
        } else {
            return value;
        }
    });
}

/// The method fails with the error "refused", as its result or in its `Error*`.
template <class Interface, class Result, class... Parameters>
void AnswerWithError(Method<Interface, Result(Parameters...)> method) {
    Answer(method, [](Parameters... arguments) -> Result {
        if constexpr (std::is_same_v<Result, Error>) {
            return NewTestError();
        } else {
            *std::get<Error*>(std::tuple(arguments...)) = NewTestError();
            return Result();
        }
    });
}

/// The calls since the last time, oldest first.
std::vector<LoggedCall> TakeCalls();
/// What `KUBReportError` got since the last time.
std::vector<std::string> TakeReports();

testing::AssertionResult TakeCall(const Pair& method, const std::vector<Value>& arguments);

/// Takes the oldest logged call: `EXPECT_TRUE(Called(I::NewGroup, kAny, 3, 1.5f, wrapper))`.
template <class Interface, class Signature, class... Arguments>
testing::AssertionResult Called(Method<Interface, Signature> method, const Arguments&... arguments) {
    return TakeCall(method.Names(), {Value(arguments)...});
}

/// The `what()` of what `action` throws, or "(nothing thrown)".
std::string MessageOf(const std::function<void()>& action);

using test_support::InProcessOfItsOwn;

/// Starts the layer on the recording set. When a case ends, every object and reference that it made must be gone.
class RecordingTest : public testing::Test {
protected:
    RecordingTest();
    ~RecordingTest() override;

private:
    Census mAtStart;
};

} // namespace recording
