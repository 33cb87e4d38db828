#pragma once

#include "DocumentTesting.h"
#include "support/TestClips.h"

#include <sys/wait.h>

/// Runs the example program, with ffmpeg making and reading its pictures.
class Zelgrade : public document_testing::Files {
protected:
    /// In the test's folder. Gives what it printed, and sets `mExitCode`.
    std::string Shell(const std::string& command) {
        const std::string line = "cd " + mFolder.Path().string() + " && PATH=" + test_support::BuildFolder() +
                                 ":$PATH && (" + command + ") >printed 2>&1";
        const int status = std::system(line.c_str());
        mExitCode = WEXITSTATUS(status);
        return Contents("printed");
    }
    std::string Contents(const std::string& name) {
        std::ifstream file(mFolder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void MakePng(const std::string& format, const std::string& samples, int width) {
        File("in.raw", samples);
        Shell("ffmpeg -y -v error -f rawvideo -pix_fmt " + format + " -s " + std::to_string(width) +
              "x1 -i in.raw in.png");
    }
    /// The samples of the result as they lie in its file.
    std::string Grade(const std::string& options) {
        return Shell("zelgrade in.png out.png " + options + " && ffmpeg -v error -i out.png -f rawvideo -");
    }

    int mExitCode = 0;
};
