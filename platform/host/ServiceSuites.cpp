/*
 * Implements small services for plug-ins: frame durations, file manager settings, strings and the
 * choice of render device. The functions share no state of their own; two of them read settings
 * from the debug database and pass a default along. Strings made by `StringFromUTF16` go back
 * through `DisposeString`.
 */
#include "host/SuiteTables.h"
#include "zelcore/ResultCodes.h"

#include "zelcore/Debug.h"
#include "zelmediatypes/Time.h"

#include <new>

namespace host {
namespace {

int64_t GetTicksPerFrame(uint32_t rateNum, uint32_t rateDen) {
    if (rateNum == 0) return 1;
    // A 64-bit tick count times a 32-bit number can exceed 64 bits, hence the wider type. A rate
    // of 30000/1001 gives the ticks of a second times 1001 / 30000, rounded down.
    const auto ticks = static_cast<unsigned __int128>(zelmediatypes::kTicksPerSecond) * rateDen / rateNum;
    // The lower limit keeps a duration from becoming 0, as it would with `rateDen` 0.
    return static_cast<int64_t>(std::clamp<unsigned __int128>(ticks, 1, INT64_MAX));
}

constexpr int32_t kDefaultGrowingFileInterval = 60;

int32_t GetGrowingFileInterval(int32_t* seconds) {
    *seconds =
        zelcore::debug::DebugDatabase::Instance().GetInteger("host.GrowingFileInterval", kDefaultGrowingFileInterval);
    return kNoError;
}

// The host asks for the files themselves when it needs them.
int32_t SetFileCount(uint64_t, uint32_t) { return kNoError; }

int32_t DisposeString(HostString* string) {
    // Matches the `new[]` in `StringFromUTF16`. Clearing the string afterwards makes a second call
    // harmless.
    delete[] string->text;
    *string = {};
    return kNoError;
}

int32_t StringFromUTF16(const char16_t* text, HostString* string) {
    const std::u16string_view source(text);
    // The extra unit is the terminator, already zero through the `()`. "abc" takes 4 units and
    // reports length 3.
    auto* copy = new (std::nothrow) char16_t[source.size() + 1]();
    if (!copy) return kNoBuffer;
    std::copy(source.begin(), source.end(), copy);
    *string = {copy, source.size()};
    return kNoError;
}

int32_t StringToUTF16(const HostString* string, char16_t* buffer, uint32_t* length) {
    // With a null buffer the caller learns just the length. The buffer needs one unit more than
    // that for the terminator.
    if (buffer) {
        std::copy_n(string->text, string->length, buffer);
        buffer[string->length] = 0;
    }
    *length = static_cast<uint32_t>(string->length);
    return kNoError;
}

constexpr char kSoftwareRenderDevice[] = "F33089E2-1EDE-47C1-8A9E-B232BB1CC1A4";

int32_t GetRenderDevice(char* identifier) {
    std::string device = zelcore::debug::DebugDatabase::Instance().GetEntry("host.RenderDevice", kSoftwareRenderDevice);
    // Cuts or zero-pads a configured value to 36 characters, so that the copy below can take 37
    // bytes, terminator included.
    device.resize(sizeof(kSoftwareRenderDevice) - 1);
    std::memcpy(identifier, device.c_str(), sizeof(kSoftwareRenderDevice));
    return kNoError;
}

} // namespace

const LegacySuite kLegacySuite{GetTicksPerFrame};
const ImporterFileManagerSuite kImporterFileManagerSuite{{nullptr}, GetGrowingFileInterval, SetFileCount};
const StringSuite kStringSuite{DisposeString, {nullptr}, StringFromUTF16, StringToUTF16};
const RenderInvocationSuite kRenderInvocationSuite{GetRenderDevice};

} // namespace host
