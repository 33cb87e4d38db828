#pragma once

#include "services/GxStorageValidated.h"

#include <array>
#include <atomic>
#include <memory>
#include <vector>

namespace Tinctora {

/** The engine's folders, the user's settings, and the index of LUT files. Any thread may use it.
 *
 *  Folders end in a separator, but for the project folder and some of the search lists. Neither a missing nor a
 * read-only home is an error. */
class CGxGlobalSettings {
public:
    /** The folders of the system from which all others follow. */
    struct SRoots {
        CGxString sExecutable;
        CGxString sApplicationData; ///< the user's; empty where there is no home
        CGxString sCommonData;      ///< that of all users
        CGxString sDesktop;
    };

    /** What tells the files of the two views of a stereo pair apart, such as Left and Right. */
    struct SStereoNaming {
        CGxString sFirst;
        CGxString sSecond;
    };

    enum class ESettingsFile {
        Crop,
        RenderSizes,
        Resample,
        AspectRatio,
        ZoomSteps,
        Overlays,
        ColorRanges,
        Resolutions,
        AnnotationColors,
        FilmTypes,
        DefaultLook,
        Count
    };

    /** The settings of the process, made on the first call. */
    static CGxGlobalSettings* poGetInstance();

    /** Creates the user's settings and log folders, loads the user settings, and limits the process's CPU features to
     *  those in "System.CPU.Features". */
    explicit CGxGlobalSettings(const SRoots& roots);

    CGxStorageValidated* poGetUserSettings() { return &mUserSettings; }
    /** False when the file cannot be written, and when saving would lose what the user wrote there: when it did
     *  not load, holds remarks, or has changed since. */
    bool bSaveUserSettings();
    void SetSettingsValidator(CGxStorageValidated::IValidator* validator) { mUserSettings.SetValidator(validator); }

    const CGxString& sGetProductName() const { return mProductName; }
    const CGxString& sGetExecutableFolder() const { return mExecutableFolder; }
    CGxString sGetDictionaryFolder() const;
    CGxString sGetResourcesFolder() const;
    /** Where the shader templates and the engine's other own files lie. */
    CGxString sGetEngineFolder() const;
    CGxString sGetInterfaceFolder() const;
    CGxString sGetLookExamplesFolder() const;
    CGxString sGetShippedLooksFolder() const;
    /** Empty where there is no home, as are the three below. */
    const CGxString& sGetUserDataFolder() const { return mUserDataFolder; }
    CGxString sGetJobsFolder() const;
    CGxString sGetLogsFolder() const;
    CGxString sGetSettingsFolder() const;
    /** The user's copy if there was one at the start, else the shipped one, whether that exists or not. */
    const CGxString& sGetSettingsFile(ESettingsFile file) const { return mSettingsFiles.at(static_cast<size_t>(file)); }

    /** The desktop until it is set. */
    CGxString sGetProjectFolder() const;
    /** Also stores the path as "Timeline.ProjectPath". False when it is the project folder already. */
    bool bSetProjectFolder(CGxString path);

    /** The file of that name, ignoring case, in "ColorTransforms.LUTPath1", "ColorTransforms.LUTPath2" or the LUT
     *  folders, sub-folders included; the first one wins, and x.ztx stands in for x.cube. Any other name comes back
     *  made absolute against `baseFolder`, if that is given. */
    CGxString sFindLUT(const CGxString& name, const CGxString& baseFolder);
    void RebuildLUTIndex();
    /** Forgets the names and the index, so that the next `sFindLUT` scans the folders again. */
    void ClearLUTIndex();
    /** The names in the index as it stands, in byte order. */
    std::vector<CGxString> GetLUTNames() const;
    std::vector<CGxString> GetLUTFolders() const;
    /** Replaces the first LUT folder and clears the index, unless it is that folder already. */
    void SetFirstLUTFolder(const CGxString& folder);

    /** The first script folder's file of that name, else the name as it is. */
    CGxString sFindScript(const CGxString& name) const;
    /** The "*.burnin" files of the burn-in folders, looked for until there are any. */
    std::shared_ptr<const std::vector<CGxString>> poGetBurnInFiles();
    const std::vector<CGxString>& GetBurnInFolders() const { return mBurnInFolders; }
    const std::vector<CGxString>& GetScriptFolders() const { return mScriptFolders; }
    const std::vector<CGxString>& GetOutputFolders() const { return mOutputFolders; }
    /** A pair comes before those whose fragments its own contain. */
    const std::vector<SStereoNaming>& GetStereoNaming() const { return mStereoNaming; }

    /** The luma weights Kr, Kg, Kb that "ColorTransforms.YUV.Coefficients" chooses. */
    const float* pfGetYUVCoefficients() const;
    /** Three rows of four, which map (Y, Cb, Cr, 1) to (R, G, B). All ranges are 0 to 1, with 0.5 as neutral chroma. */
    std::unique_ptr<double[]> poCreateYUVToRGBMatrix() const;

private:
    CGxString sUserPath(const char* relative) const;
    CGxString sShippedPath(const char* relative) const;
    void AddUserAndShippedFolder(std::vector<CGxString>& folders, const char* relative) const;
    CGxString sReadUserSettings() const;
    std::vector<CGxString> GetChosenLUTFolders() const;
    /** Scans `folders`, then the LUT folders. The lock is held. */
    void FillLUTIndex(std::vector<CGxString> folders);

    const CGxString mProductName;
    const CGxString mExecutableFolder;
    const CGxString mUserDataFolder;
    CGxStorageValidated mUserSettings;
    bool mMaySaveUserSettings = false;
    std::atomic<uint32_t> mUserSettingsOnDisk = 0; ///< the hash of the file as it was loaded or saved last
    std::array<CGxString, static_cast<size_t>(ESettingsFile::Count)> mSettingsFiles;
    std::vector<CGxString> mBurnInFolders;
    std::vector<CGxString> mScriptFolders;
    std::vector<CGxString> mOutputFolders;
    std::vector<SStereoNaming> mStereoNaming;

    /** Guards what follows. The user settings are never called under it, because their listeners may call here. */
    mutable CGxMutex mLock;
    CGxString mProjectFolder;
    std::vector<CGxString> mLUTFolders;
    CGxDeletingIndex<CGxString, 0> mLUTIndex; ///< file name to path
    std::shared_ptr<const std::vector<CGxString>> mBurnInFiles;
};

} // namespace Tinctora
