#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <functional>

class CGxByteSink;

// Whole files and folders. A name is never a pattern here. Failure shows in the result alone.

/// Whether the file opens for reading; with `bScan`, also whether its folder holds anything of that name but a folder.
bool bGxFileExists(const CGxString& sPath, bool bScan);
/// Whether it is a folder that can be listed.
bool bGxFolderExists(CGxString sPath);

/// Deletes a file or a link. One that stays is tried again for about a second; a missing one gives false.
bool bGxDeleteFile(const CGxString& sPath);
/// Removes an empty folder, or with `bRecursive` also all in it, up to the first failure. A link is never entered:
/// `bRecursive` deletes the link itself.
bool bGxRemoveFolder(const CGxString& sPath, bool bRecursive);
/// Creates every missing level. True when the folder is there afterwards.
bool bGxCreateFolder(CGxString sPath);

/// Has `write` write a file anew, from start to end, as `HSX::FileWriter` does: it is whole afterwards, or as it was.
bool bGxWriteWholeFile(const CGxString& sPath, const std::function<bool(CGxByteSink&)>& write);
/// The same with the content of another file. A file is never copied onto itself.
bool bGxCopyFile(const CGxString& sSource, const CGxString& sDestination, bool bFailIfExists);
/// The same for large files: `nChunkSize` bytes at a time, around the system's cache. `bVerify` reads the source a
/// second time and fails when the two readings differ.
bool bGxCopyFileChunked(const CGxString& sSource, const CGxString& sDestination, bool bFailIfExists,
                        uint64_t nChunkSize, bool bVerify);

/// Creates the file when it is missing.
bool bGxCanAppendToFile(const CGxString& sPath);
/// Finds out by creating and deleting the file ".gantrix.test" in it.
bool bGxIsFolderWritable(const CGxString& sFolder);
