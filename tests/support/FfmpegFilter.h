#pragma once

#include <string>
#include <vector>

struct AVFilterContext;
struct AVFilterGraph;
struct AVFrame;

namespace test_support {

/** One picture and a chain of ffmpeg's filters, on one thread. Pictures are rows of R, G, B, A floats from the top, and
 *  never pass through ffmpeg's own conversions, which spoil floats. Throws when ffmpeg fails. */
class FfmpegFilter {
public:
    /// The planes in which the filter gets the picture. Integers take 0 to 1; grey is red; alpha is left out.
    enum class Planes { Float, Words, Bytes, GreyFloat };

    FfmpegFilter(const std::string& chain, const std::vector<float>& picture, int width, int height,
                 Planes planes = Planes::Float);
    ~FfmpegFilter();
    FfmpegFilter(const FfmpegFilter&) = delete;

    /// Filters the picture once more.
    void Run();
    /// Of a new run, with alpha 1.
    std::vector<float> Result();

private:
    Planes mPlanes;
    AVFilterGraph* mGraph;
    AVFilterContext *mSource = nullptr, *mSink = nullptr;
    AVFrame *mInput, *mOutput;
};

} // namespace test_support
