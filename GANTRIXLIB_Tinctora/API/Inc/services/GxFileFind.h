#pragma once

#include "foundation/GxString.h"
#include "foundation/GxTime.h"
#include "services/GxNetworkEnumerator.h"

#include <cstdint>
#include <optional>
#include <vector>

/** Walks the entries of one folder that match a pattern, sorted without regard to case.
 *
 *      for (CGxFileFind find(sGxJoinPath(sFolder, "*.cube;*.3dl"), false); find.bFindNext();) Load(find.sGetPath());
 *
 *  Folders match like files, "." and ".." too, and a link counts as what it leads to. Names with a backslash are left
 *  out, since no path of the engine can hold them. The first `bFindNext` reads the whole folder, so it may be changed
 *  during the walk. One thread uses a finder at a time.
 *
 *  A folder that begins with two backslashes browses the network. Where it is there, the finder writes as a browse
 *  folder: "\\\usage|remote name|local name|provider:" and the names that led to it. */
class CGxFileFind {
public:
    /// The pattern is a folder followed by what `CGxString::bMatchWildcards` takes. Names that begin with a dot are
    /// hidden. The enumerator must outlive the finder.
    CGxFileFind(const CGxString& sPattern, bool bIncludeHidden, const CGxNetworkEnumerator* poNetwork = nullptr);
    virtual ~CGxFileFind() = default;

    /// Hides one more name, in any case.
    void HideName(const CGxString& sName);

    /// Goes to the next entry; false when there is none.
    bool bFindNext();

    // The present entry. Without one the answers are false, empty, 0 and invalid.

    /// Also every network entry.
    bool bIsFolder() const;
    bool bIsDots() const;
    bool bIsNetworkEntry() const;
    /// Whether it is a printer of the network.
    bool bIsSpoolResource() const;
    CGxString sGetName() const;
    /// For a share its remote name, for another network entry a browse folder that can be searched in turn.
    CGxString sGetPath() const;
    uint64_t nGetSize();
    /// As `CGxFile::tGetCreationTime`.
    CGxTime tGetCreationTime();
    CGxTime tGetModificationTime();

private:
    struct SEntry {
        CGxString name;
        bool folder = false;
        std::optional<SGxNetworkResource> resource;
    };
    struct SDetails {
        uint64_t size = 0;
        CGxTime created{CGxTime::kInvalid};
        CGxTime modified{CGxTime::kInvalid};
    };

    void ListFolder();
    void BrowseNetwork();
    bool bIsWanted(const SEntry& entry) const;
    const SDetails& GetDetails();

    CGxString mNamePattern;
    CGxString mFolder;
    CGxString mBrowseSuffix;
    bool mIncludeHidden;
    const CGxNetworkEnumerator* mNetwork;
    std::vector<CGxString> mHiddenNames;

    bool mStarted = false;
    std::vector<SEntry> mEntries;
    size_t mNext = 0;
    SEntry mCurrent;
    std::optional<SDetails> mDetails;
};
