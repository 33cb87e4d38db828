#include "services/GxFileFind.h"

#include "foundation/GxAscii.h"
#include "services/GxPaths.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

namespace {

constexpr char kWholeNetwork[] = "\\\\";
constexpr char kBrowsePrefix[] = "\\\\\\";

bool IsDots(const CGxString& name) { return name == "." || name == ".."; }

bool LeadsToFolder(DIR* folder, const dirent& entry) {
    if (entry.d_type != DT_LNK && entry.d_type != DT_UNKNOWN) return entry.d_type == DT_DIR;
    struct stat status;
    return fstatat(dirfd(folder), entry.d_name, &status, 0) == 0 && S_ISDIR(status.st_mode);
}

CGxString FormatBrowseFolder(const SGxNetworkResource& resource) {
    return kBrowsePrefix + CGxString(resource.nUsage) + "|" + resource.sRemoteName + "|" + resource.sLocalName + "|" +
           resource.sProvider;
}

/// The usage comes as text: when it is no number, the browse folder stands for the whole network.
bool ParseBrowseFolder(CGxString folder, CGxString& usage, SGxNetworkResource& resource) {
    if (!folder.bCutPrefix(kBrowsePrefix)) return false;
    if (folder.bEndsWith("\\")) folder.CutRight(1);
    for (CGxString* field : {&usage, &resource.sRemoteName, &resource.sLocalName}) {
        const int end = folder.nFindChar('|');
        if (end < 0) return false;
        *field = folder.sMid(0, end);
        folder.CutLeft(end + 1);
    }
    resource.sProvider = folder;
    return true;
}

CGxString NameOf(const SGxNetworkResource& resource) {
    if (!resource.sRemoteName.bIsEmpty()) return sGxGetFileNamePart(resource.sRemoteName);
    return resource.sLocalName.bIsEmpty() ? resource.sComment : resource.sLocalName;
}

} // namespace

CGxFileFind::CGxFileFind(const CGxString& sPattern, bool bIncludeHidden, const CGxNetworkEnumerator* poNetwork)
    : mNamePattern(sGxGetFileNamePart(sPattern)),
      mFolder(sGxGetFolderPart(sPattern)),
      mIncludeHidden(bIncludeHidden),
      mNetwork(poNetwork) {
    if (mFolder.bIsEmpty() && sPattern.nCompare(mNamePattern, CGxString::kComparePaths) != 0) mNamePattern.Clear();
    const int colon = mFolder.nFindChar(':');
    if (mFolder.bStartsWith(kBrowsePrefix) && colon >= 0) {
        mBrowseSuffix = mFolder.sMid(colon + 1);
        mFolder = mFolder.sMid(0, colon);
    }
}

void CGxFileFind::HideName(const CGxString& sName) { mHiddenNames.push_back(sName); }

void CGxFileFind::ListFolder() {
    const std::string path = mFolder.bIsEmpty() ? "." : GxGetDiskPath(mFolder);
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
    if (!folder) return;
    while (const dirent* entry = readdir(folder.get())) {
        const CGxString name = entry->d_name;
        if (name.nFindChar('\\') < 0 && name.bMatchWildcards(mNamePattern))
            mEntries.push_back({name, LeadsToFolder(folder.get(), *entry), std::nullopt});
    }
    std::sort(mEntries.begin(), mEntries.end(), [](const SEntry& a, const SEntry& b) {
        const int order = nGxCompareNoCase(a.name, b.name);
        return order != 0 ? order < 0 : a.name < b.name;
    });
}

void CGxFileFind::BrowseNetwork() {
    CGxString usage;
    SGxNetworkResource parent;
    if (mFolder != kWholeNetwork && !ParseBrowseFolder(mFolder, usage, parent)) return;

    const CGxNetworkEnumerator system;
    const CGxNetworkEnumerator& network = mNetwork ? *mNetwork : system;
    for (const SGxNetworkResource& resource : network.aoEnumerate(usage.bGetUInt(parent.nUsage) ? &parent : nullptr))
        mEntries.push_back({NameOf(resource), true, resource});
}

bool CGxFileFind::bIsWanted(const SEntry& entry) const {
    if (mIncludeHidden || entry.resource) return true;
    const auto isItsName = [&entry](const CGxString& hidden) { return bGxEqualNoCase(hidden, entry.name); };
    return (entry.name[0] != '.' || IsDots(entry.name)) &&
           std::none_of(mHiddenNames.begin(), mHiddenNames.end(), isItsName);
}

bool CGxFileFind::bFindNext() {
    if (!mStarted) mFolder.bStartsWith(kWholeNetwork) ? BrowseNetwork() : ListFolder();
    mStarted = true;
    mDetails.reset();
    while (mNext < mEntries.size()) {
        mCurrent = std::move(mEntries[mNext++]);
        if (bIsWanted(mCurrent)) return true;
    }
    mCurrent = {};
    return false;
}

bool CGxFileFind::bIsFolder() const { return mCurrent.folder; }

bool CGxFileFind::bIsDots() const { return !bIsNetworkEntry() && IsDots(mCurrent.name); }

bool CGxFileFind::bIsNetworkEntry() const { return mCurrent.resource.has_value(); }

bool CGxFileFind::bIsSpoolResource() const { return bIsNetworkEntry() && mCurrent.resource->bPrinter; }

CGxString CGxFileFind::sGetName() const { return mCurrent.name; }

CGxString CGxFileFind::sGetPath() const {
    if (!bIsNetworkEntry()) return mCurrent.name.bIsEmpty() ? CGxString() : sGxJoinPath(mFolder, mCurrent.name);
    const SGxNetworkResource& resource = *mCurrent.resource;
    if (resource.eKind == SGxNetworkResource::kShare) return resource.sRemoteName;
    return FormatBrowseFolder(resource) + ":" + mBrowseSuffix + mCurrent.name;
}

const CGxFileFind::SDetails& CGxFileFind::GetDetails() {
    if (mDetails) return *mDetails;
    struct stat status;
    if (bIsNetworkEntry() || stat(GxGetDiskPath(sGetPath()).c_str(), &status) != 0) return *(mDetails = SDetails());
    mDetails = SDetails{static_cast<uint64_t>(status.st_size), CGxTime(status.st_ctime), CGxTime(status.st_mtime)};
    return *mDetails;
}

uint64_t CGxFileFind::nGetSize() { return GetDetails().size; }

CGxTime CGxFileFind::tGetCreationTime() { return GetDetails().created; }

CGxTime CGxFileFind::tGetModificationTime() { return GetDetails().modified; }
