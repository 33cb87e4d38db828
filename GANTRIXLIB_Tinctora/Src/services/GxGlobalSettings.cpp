/*
 * Turns four root folders into the paths of settings files and search folders, loads the user's
 * settings, and hands both out through one object for the process. The constructor does the
 * groundwork in a fixed order: it creates the user's folders, reads the settings, limits the CPU
 * features, and then chooses files and lists folders. In these choices the user's copy comes
 * before the shipped one. Saving goes through a hash of the file on disk, so that changes made
 * there by others are not overwritten. The project folder and the burn-in list can change later
 * and are guarded by mLock.
 */
#include "services/GxGlobalSettings.h"

#include "foundation/GxCPUInfo.h"
#include "services/GxFileFind.h"
#include "services/GxFileOperations.h"
#include "services/GxPaths.h"
#include "services/GxProfilingManager.h"

#include <algorithm>
#include <filesystem>
#include <mutex>

namespace Tinctora {
namespace {

constexpr char kProductName[] = "Tinctora";
constexpr char kUserSubPath[] = "Halvorn/Tinctora/";
constexpr char kCommonLUTSubPath[] = "Halvorn/Common/LUTs";
// Has backslashes like the separator that Below inserts; Below normalizes the joined path.
constexpr char kCommonDataFolder[] = "\\usr\\local\\share";
constexpr char kUserSettingsFile[] = "settings/User_Settings.xml";
constexpr char kStereoNamingFile[] = "settings/StereoNaming.qmst";

/// In the order of ESettingsFile.
constexpr const char* kSettingsFiles[] = {
    "settings/Crop.qmst",        "settings/RenderSizes.qmst", "settings/Resample.qmst",
    "settings/AspectRatio.qmst", "settings/ZoomSteps.qmst",   "settings/Overlays.qmst",
    "settings/ColorRanges.qmst", "settings/Resolutions.qmst", "settings/AnnotationColors.qmst",
    "settings/FilmTypes.qmst",   "settings/Default.look"};
// Catches a file added to the enum but not here, or the reverse. A wrong order still compiles.
static_assert(std::size(kSettingsFiles) == static_cast<size_t>(CGxGlobalSettings::ESettingsFile::Count));

constexpr int kUnusedCpuFeatures[] = {CGxCPUInfo::kSSE42, CGxCPUInfo::kSSE4A,  CGxCPUInfo::kAES,   CGxCPUInfo::kPOPCNT,
                                      CGxCPUInfo::kUAL,   CGxCPUInfo::kRDTSCP, CGxCPUInfo::kRDRAND};

// Weights of red, green and blue. The row number is the value of the user's setting, so new rows
// belong at the end. Each row adds up to 1, which makes the luma column of the matrix below 1 for
// green as well.
constexpr float kLumaWeights[][3] = {
    {0.299f, 0.587f, 0.114f},    // ITU-R BT.601
    {0.212f, 0.701f, 0.087f},    // SMPTE 240M
    {0.2125f, 0.7154f, 0.0721f}, // ITU-R BT.709
    {0.3f, 0.59f, 0.11f},        // FCC (1953)
};

/// Empty below a folder that is not known: a relative path would lead into the host's current folder.
CGxString Below(const CGxString& folder, const char* relative) {
    if (folder.bIsEmpty()) return {};
    // With an empty relative part this just adds a missing separator at the end before
    // normalizing.
    CGxString path = folder.bEndsWith("\\") ? folder + relative : folder + "\\" + relative;
    path.NormalizePath();
    return path;
}

/// A link that leads nowhere can be written through, as the system does.
bool IsNothingThere(const CGxString& path) {
    // The overload with an error code does not throw. A failure such as a missing permission is
    // not reported as not_found, so the answer is then false and the file counts as present.
    std::error_code error;
    return std::filesystem::status(GxGetDiskPath(path), error).type() == std::filesystem::file_type::not_found;
}

/// Appends `first` as it is, and the folders that semicolons part in `others`.
void AddSearchFolders(std::vector<CGxString>& folders, const CGxString& first, CGxString others) {
    if (!first.bIsEmpty()) folders.push_back(first);
    // The loop uses up its own copy of the list. Blank entries are dropped: "/a; ;/b" adds two
    // folders.
    for (CGxString folder; others.bExtractToken(";", folder);) {
        folder.Trim();
        if (!folder.bIsEmpty()) folders.push_back(Below(folder, ""));
    }
}

void LimitCpuFeatures(const CGxString& names) {
    CGxCPUInfo& cpu = GetEngineCpuInfo();
    // An empty setting is not passed on as a list of features, so it does not replace what the CPU
    // info holds.
    if (!names.bIsEmpty()) {
        cpu.SetFeatureList(names);
        cpu.SetFeatureList2(names);
    }
    // Comes after the user's list, so that a name in the settings cannot switch one of these on
    // again.
    for (const int feature : kUnusedCpuFeatures) cpu.bDisableFeature(feature);
}

// Reads one pair of names from each line, parted by a blank or tab. Lines without a second name
// are skipped.
std::vector<CGxGlobalSettings::SStereoNaming> ParseStereoNaming(CGxString text) {
    std::vector<CGxGlobalSettings::SStereoNaming> pairs;
    for (CGxString first, second; text.bExtractToken("\n", second);) {
        second.bExtractToken(" \t", first);
        first.Trim();
        second.Trim();
        if (first.bIsEmpty() || second.bIsEmpty()) continue;
        // A pair goes in front of the first one that it contains, so that a search from the front
        // meets the longer name first. After "L R", the line "Left Right" finds "L" within "Left"
        // and is put before it. A match in either half is enough; without one the pair goes to the
        // end.
        const auto contained = std::find_if(pairs.begin(), pairs.end(), [&](const auto& pair) {
            return first.nFind(pair.sFirst) >= 0 || second.nFind(pair.sSecond) >= 0;
        });
        pairs.insert(contained, {first, second});
    }
    return pairs;
}

} // namespace

CGxGlobalSettings* CGxGlobalSettings::poGetInstance() {
    // Never destroyed, like all that a render needs: threads may render while the process ends.
    static auto* const settings =
        new CGxGlobalSettings({sGxGetExecutableFolder(), sGxGetSpecialFolder(kGxSettingsFolder), kCommonDataFolder,
                               sGxGetSpecialFolder(kGxDesktopFolder)});
    // Runs after the settings exist, and other callers wait until it is done. Activate must not
    // call poGetInstance itself, as call_once would then wait for its own end. A profiling manager
    // that does not exist at the first call is not activated here later.
    static std::once_flag activated;
    std::call_once(activated, [] {
        if (CGxProfilingManager::bExists()) CGxProfilingManager::poGetInstance()->Activate();
    });
    return settings;
}

// The initializer of mUserSettings calls sUserPath, which reads mUserDataFolder, so that member
// must stay declared before mUserSettings.
CGxGlobalSettings::CGxGlobalSettings(const SRoots& roots)
    : mProductName(kProductName),
      mExecutableFolder(Below(roots.sExecutable, "")),
      mUserDataFolder(Below(roots.sApplicationData, kUserSubPath)),
      mUserSettings(sUserPath(kUserSettingsFile), "values", /*writeEmptyValues=*/true),
      mProjectFolder(roots.sDesktop) {
    bGxCreateFolder(sGetLogsFolder());
    bGxCreateFolder(sGetSettingsFolder());
    // Read and hashed before bLoad. If the file changes between the two, the hash belongs to the
    // older text and a later save is refused.
    const CGxString text = sReadUserSettings();
    mUserSettingsOnDisk = text.nGetHash(/*bIgnoreCase=*/false);
    const bool hasRemarks = text.nFind("<!") >= 0;
    // A file that loads may be saved over unless it contains "<!", as XML comments do. One that
    // does not load may be saved only if nothing is there, so a damaged file is kept for its owner
    // to repair.
    mMaySaveUserSettings = mUserSettings.bLoad() ? !hasRemarks : IsNothingThere(sUserPath(kUserSettingsFile));
    LimitCpuFeatures(mUserSettings.sGetString("System.CPU.Features", CGxString()));

    for (size_t i = 0; i < mSettingsFiles.size(); ++i) {
        const CGxString users = sUserPath(kSettingsFiles[i]);
        // The choice is made once, here. The shipped path is taken without a check that its file
        // exists.
        mSettingsFiles[i] = bGxFileExists(users, /*bScan=*/true) ? users : sShippedPath(kSettingsFiles[i]);
    }

    // The order matters: FillLUTIndex keeps the first file found under a name, so the common
    // folders win over the user's and shipped ones added next.
    for (const CGxString& root : {roots.sCommonData, roots.sApplicationData})
        AddSearchFolders(mLUTFolders, Below(root, kCommonLUTSubPath), Below(root, kCommonLUTSubPath));
    AddUserAndShippedFolder(mLUTFolders, "Tinctora/LUTs");
    AddUserAndShippedFolder(mBurnInFolders, "settings/burn-in");
    AddUserAndShippedFolder(mScriptFolders, "scripts");
    AddUserAndShippedFolder(mOutputFolders, "settings/output");

    CGxString naming;
    // The shipped file is read only if the user's cannot be; the two are not merged.
    if (naming.bReadFile(sUserPath(kStereoNamingFile), /*bBinary=*/false) ||
        naming.bReadFile(sShippedPath(kStereoNamingFile), /*bBinary=*/false))
        mStereoNaming = ParseStereoNaming(std::move(naming));
}

CGxString CGxGlobalSettings::sUserPath(const char* relative) const { return Below(mUserDataFolder, relative); }

CGxString CGxGlobalSettings::sShippedPath(const char* relative) const { return Below(mExecutableFolder, relative); }

void CGxGlobalSettings::AddUserAndShippedFolder(std::vector<CGxString>& folders, const char* relative) const {
    AddSearchFolders(folders, sUserPath(relative), sShippedPath(relative));
}

CGxString CGxGlobalSettings::sReadUserSettings() const {
    CGxString text;
    // Binary, so that the hash is taken from the bytes as they lie on the disk.
    text.bReadFile(sUserPath(kUserSettingsFile), /*bBinary=*/true);
    return text;
}

// Refuses if the file on disk is no longer the one last read or written here. The hash is then
// taken from the file again, since it must match what bSave has actually written.
bool CGxGlobalSettings::bSaveUserSettings() {
    const auto hash = [this] { return sReadUserSettings().nGetHash(/*bIgnoreCase=*/false); };
    if (!mMaySaveUserSettings || hash() != mUserSettingsOnDisk || !mUserSettings.bSave(/*sorted=*/true)) return false;
    mUserSettingsOnDisk = hash();
    return true;
}

// These getters just build paths and do not check that the folder exists. Each answers an empty
// string if its root folder is unknown.
CGxString CGxGlobalSettings::sGetDictionaryFolder() const { return sShippedPath("resources/dict/"); }
CGxString CGxGlobalSettings::sGetResourcesFolder() const { return sShippedPath("resources/"); }
CGxString CGxGlobalSettings::sGetEngineFolder() const { return sShippedPath("Tinctora/"); }
CGxString CGxGlobalSettings::sGetInterfaceFolder() const { return sShippedPath("UI/"); }
CGxString CGxGlobalSettings::sGetLookExamplesFolder() const { return sShippedPath("Look Examples/"); }
CGxString CGxGlobalSettings::sGetShippedLooksFolder() const { return sShippedPath("settings/looks/"); }
CGxString CGxGlobalSettings::sGetJobsFolder() const { return sUserPath("jobs/"); }
CGxString CGxGlobalSettings::sGetLogsFolder() const { return sUserPath("logs/"); }
CGxString CGxGlobalSettings::sGetSettingsFolder() const { return sUserPath("settings/"); }

CGxString CGxGlobalSettings::sGetProjectFolder() const {
    // The copy is made under the lock, because bSetProjectFolder may replace the string on another
    // thread.
    const CGxScopedLock lock(mLock);
    return mProjectFolder;
}

// The setting keeps the path as it was given, while the member holds the normalized one. The
// setting is written even if the folder turns out to be the same and the answer is false. It
// reaches the disk with bSaveUserSettings.
bool CGxGlobalSettings::bSetProjectFolder(CGxString path) {
    mUserSettings.SetString("Timeline.ProjectPath", path);
    path.NormalizePath();
    const CGxScopedLock lock(mLock);
    if (path.nCompare(mProjectFolder, CGxString::kComparePaths) == 0) return false;
    mProjectFolder = std::move(path);
    return true;
}

// An absolute name comes back unchecked, and a name found nowhere comes back as it was, so the
// result alone does not prove that the script exists. The user's folder is searched before the
// shipped one.
CGxString CGxGlobalSettings::sFindScript(const CGxString& name) const {
    if (bGxIsAbsolutePath(name)) return name;
    for (const CGxString& folder : mScriptFolders) {
        const CGxString candidate = sGxMakeAbsolutePath(name, folder);
        if (bGxFileExists(candidate, /*bScan=*/true)) return candidate;
    }
    return name;
}

std::shared_ptr<const std::vector<CGxString>> CGxGlobalSettings::poGetBurnInFiles() {
    const CGxScopedLock lock(mLock);
    // A list with files in it is kept and handed out again; an empty one is not, so the folders
    // are searched at every call until a file turns up. Callers share ownership of a constant
    // list, which stays valid for them if the member is replaced.
    if (mBurnInFiles && !mBurnInFiles->empty()) return mBurnInFiles;

    std::vector<CGxString> files;
    for (const CGxString& folder : mBurnInFolders) {
        if (!bGxIsAbsolutePath(folder)) continue;
        for (CGxFileFind find(sGxJoinPath(folder, "*.burnin"), /*bIncludeHidden=*/false); find.bFindNext();)
            if (!find.bIsFolder()) files.push_back(find.sGetPath());
    }
    mBurnInFiles = std::make_shared<const std::vector<CGxString>>(std::move(files));
    return mBurnInFiles;
}

const float* CGxGlobalSettings::pfGetYUVCoefficients() const {
    const size_t row = mUserSettings.nGetUInt("ColorTransforms.YUV.Coefficients", 0);
    // A number past the table takes the last row: 7 becomes 3.
    return kLumaWeights[std::min(row, std::size(kLumaWeights) - 1)];
}

// Gives the caller twelve values: three rows for red, green and blue, each with the factors of Y,
// U and V and then an offset.
std::unique_ptr<double[]> CGxGlobalSettings::poCreateYUVToRGBMatrix() const {
    const float* weights = pfGetYUVCoefficients();
    const double kr = weights[0], kg = weights[1], kb = weights[2];
    // With the first row of weights, blue is 0.114 * 0.886 / 0.587 = 0.172 and red is 0.299 *
    // 0.701 / 0.587 = 0.357.
    const double blue = kb * (1 - kb) / kg, red = kr * (1 - kr) / kg;
    // clang-format off
    return std::unique_ptr<double[]>(new double[]{
        // The offsets take out a chroma midpoint of 0.5. With kr = 0.299, red is Y + 1.402 V -
        // 0.701, so V = 0.5 leaves Y alone.
        1,                  0,            2 * (1 - kr), -(1 - kr),
        (1 - kr - kb) / kg, -2 * blue,    -2 * red,     blue + red,
        1,                  2 * (1 - kb), 0,            -(1 - kb)});
    // clang-format on
}

} // namespace Tinctora
