#include "importer/support/HostedClip.h"

#include "HSX/File.h"
#include "host/FrameCache.h"
#include "host/ResultCodes.h"
#include "support/TestClips.h"

#include <atomic>
#include <stdexcept>

namespace test_support {
namespace {

uint32_t MakeImporterID() {
    static std::atomic<uint32_t> latest{9000};
    return ++latest;
}

} // namespace

HostedImporter::HostedImporter() : mApplication(BuildFolder() + "/Zarquin.so") {
    host::ImportInformationRecord record{};
    if (Call(0, &record) != host::kStarted) throw std::runtime_error("the importer does not start");
}

HostedImporter::~HostedImporter() { Call(1); }

HostedClip::HostedClip(const HostedImporter& hostedImporter, const std::string& file)
    : importer(hostedImporter), path(HSX::FromSystemPath(file)), importerID(MakeImporterID()) {}

HostedClip::~HostedClip() {
    if (instance) importer.Call(9, nullptr, instance);
    ReleasePrivateData();
    host::FrameCache::Instance().PurgeImporter(importerID);
}

int32_t HostedClip::Open() {
    uint64_t fileHandle = 0;
    host::OpenFileRecord record{};
    record.importId = record.importerId = importerID;
    record.path = path.c_str();
    record.instance = instance;
    const int32_t result = importer.Call(39, &fileHandle, &record);
    instance = record.instance;
    return result;
}

int32_t HostedClip::Describe() {
    ReleasePrivateData();
    *information = {};
    return DescribeAgain();
}

int32_t HostedClip::DescribeAgain() {
    host::FileAccessRecord access{};
    access.importId = importerID;
    access.path = path.c_str();
    information->instance = instance;
    const int32_t result = importer.Call(81, &access, information.get());
    instance = information->instance;
    return result;
}

void HostedClip::ReleasePrivateData() {
    host::GetStandardParameters()->suites->memory->Release(information->privateData);
    information->privateData = nullptr;
}

} // namespace test_support
