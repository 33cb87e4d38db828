#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace host {
struct FileCopyRequest;
}

/** Clips on a Canon XF card: ROOT/CONTENTS/CLIPS001 holds the clip index INDEX.MIF, and the clips' files directly or in
 *  a folder for each clip (AA0001). Names are compared exactly, letter case included. */
namespace Zarquin {

bool IsCanonXFCardPath(const std::u16string& path);
/// The clip's folder or, where the file's name says more, the file's name without extension. Empty outside a card.
std::u16string GetCanonXFClipName(const std::u16string& path);
/// Replaces the list by all files in the folder of a card's clip: media first, then clip information and sidecars.
void AppendCanonXFClipFiles(const std::u16string& path, std::vector<std::u16string>& files);
/// The card's list of its clips. Empty for a path that does not lie as deep as the files of a card do.
std::u16string GetCanonXFIndexPath(const std::u16string& path);

/** Where a copy must go so that the card's tree arises below the requested folder. The file keeps its name, by which
 * the card's lists know it. Other files go where requested. */
std::u16string GetCanonXFCopyDestinationPath(const host::FileCopyRequest& request);
/** Copies a card's clip into the card tree at the destination, or any other file with its sidecar. Nothing is
 *  overwritten, and no half file stays behind. Media that are there already must be the same, other files stay as they
 *  are. Answers `host::kNoError`, `kCopyStopped` or `kCopyFailed`. */
int32_t CopyClipToCardStructure(const host::FileCopyRequest& request);

/// False when the file does not lie as deep as the files of a card do.
bool FindCanonXFCardRoot(const std::u16string& path, std::u16string& root);
bool IsCanonXFCardRoot(const std::u16string& root);
bool IsCanonXFContentsFolder(const std::u16string& contentsFolder);
/// `flat`: the clips' files lie together in CLIPS001, and `folder` is CONTENTS; else `folder` is CLIPS001.
bool HasCanonXFClipFolders(const std::u16string& folder, bool flat);
std::u16string JoinPath(const std::u16string& folder, const std::u16string& name);

} // namespace Zarquin
