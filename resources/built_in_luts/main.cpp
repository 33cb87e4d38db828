// For the build: writes the built-in LUTs into the folder that it is given.

#include "grading/GxBuiltInLUTs.h"
#include "services/GxFileOperations.h"
#include "services/GxPaths.h"

#include <cstdio>

int main(int argc, char** argv) {
    const CGxString folder = argc == 2 ? FromSystemPath(argv[1]) : CGxString();
    bool written = !folder.bIsEmpty() && bGxCreateFolder(folder);
    for (const Tinctora::SGxBuiltInLUTFile& file : Tinctora::GxMakeBuiltInLUTFiles())
        written = written && file.sText.bWriteFile(sGxJoinPath(folder, file.sName), /*bBinary=*/true);
    if (!written) std::fputs("usage: make_built_in_luts FOLDER, which must be writable\n", stderr);
    return written ? 0 : 1;
}
