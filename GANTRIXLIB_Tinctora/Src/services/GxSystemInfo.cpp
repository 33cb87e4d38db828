#include "services/GxSystemInfo.h"

#include "services/GxHeap.h"
#include "services/GxSystemFiles.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

namespace fs = std::filesystem;
using GxSystemFiles::Read;

namespace {

constexpr char kDisplayFolder[] = "/sys/class/drm";

uint64_t GetBytesOfPages(int question) { return uint64_t(sysconf(question)) * sysconf(_SC_PAGESIZE); }

/// Free pages alone would leave out the file cache, which the system gives up at once.
uint64_t GetAvailableBytes() {
    constexpr std::string_view kField = "MemAvailable:";
    std::ifstream counters("/proc/meminfo");
    for (std::string line; std::getline(counters, line);)
        if (line.starts_with(kField)) return std::strtoull(line.c_str() + kField.size(), nullptr, 10) * 1024;
    return GetBytesOfPages(_SC_AVPHYS_PAGES);
}

CGxString OrUnknown(const CGxString& name) { return name.bIsEmpty() ? "(Unknown)" : name; }

struct HostNames {
    CGxString computer, domain;
};

/// Asks no name server: that could take seconds.
HostNames FindHostNames() {
    utsname system{};
    uname(&system);
    const CGxString host = system.nodename, directory = system.domainname;
    if (const int dot = host.nFindChar('.'); dot >= 0) return {host.sMid(0, dot), host.sMid(dot + 1)};
    return {host, directory == "(none)" ? CGxString() : directory};
}

CGxString FindUserName() {
    constexpr size_t kRoomForEntry = 16384;
    std::vector<char> texts(kRoomForEntry);
    passwd entry{}, *found = nullptr;
    getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found);
    return found ? found->pw_name : "";
}

/// The devices behind "card0", "card1" and so on. The connectors, such as "card0-DP-1", lie beside them.
std::vector<fs::path> ListDisplayAdapters(const char* systemFolder) {
    std::vector<fs::path> adapters;
    for (const fs::path& entry : GxSystemFiles::List(systemFolder)) {
        CGxString name = entry.filename().c_str();
        if (name.bCutPrefix("card") && name.bConsistsOf("0123456789")) adapters.push_back(entry / "device");
    }
    return adapters;
}

} // namespace

uint64_t nGxGetMemoryMB(bool bAvailable) {
    constexpr uint64_t kMebibyte = 1 << 20;
    if (!bAvailable) return GetBytesOfPages(_SC_PHYS_PAGES) / kMebibyte;
    return (Tinctora::CGxHeap::nGetWorkingSetSize() + GetAvailableBytes()) / kMebibyte;
}

const CGxString& sGxGetComputerName() {
    static const CGxString name = OrUnknown(FindHostNames().computer);
    return name;
}

const CGxString& sGxGetDomainName() {
    static const CGxString name = OrUnknown(FindHostNames().domain);
    return name;
}

const CGxString& sGxGetUserName() {
    static const CGxString name = OrUnknown(FindUserName());
    return name;
}

const CGxString& sGxGetDisplayDevice() {
    static const CGxString device = sGxFindDisplayDevice(kDisplayFolder);
    return device;
}

const CGxString& sGxGetDisplayDriver(CGxString deviceId) {
    static const CGxString driver = sGxFindDisplayDriver(kDisplayFolder, deviceId);
    return driver;
}

CGxString sGxFindDisplayDevice(const char* systemFolder) {
    // The primary adapter is the one that the machine started on. Not every machine marks one: then it is the first.
    CGxString first;
    for (const fs::path& adapter : ListDisplayAdapters(systemFolder)) {
        const CGxString id = Read(adapter / "modalias");
        if (!id.bIsEmpty() && Read(adapter / "boot_vga") == "1") return id;
        if (first.bIsEmpty()) first = id;
    }
    return first.bIsEmpty() ? "Display not detectable" : first;
}

CGxString sGxFindDisplayDriver(const char* systemFolder, const CGxString& deviceId) {
    CGxString driver = "Driver not detectable";
    const std::vector<fs::path> adapters = ListDisplayAdapters(systemFolder);
    for (auto adapter = adapters.rbegin(); adapter != adapters.rend(); ++adapter) {
        std::error_code unbound;
        const fs::path module = fs::read_symlink(*adapter / "driver", unbound);
        if (unbound || !deviceId.bStartsWith(Read(*adapter / "modalias"), false)) continue;

        driver = module.filename().c_str();
        const CGxString version = Read(*adapter / "driver/module/version");
        if (!version.bIsEmpty()) return driver + ", Version: " + version;
    }
    return driver;
}
