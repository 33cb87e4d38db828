// The least that a host does: it tells of a clip, and writes its first picture as bytes in the order B, G, R, A.
#include "HSX/File.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "host/HostApplication.h"
#include "host/QPix.h"

#include <filesystem>
#include <iostream>

// Gives 2 for a wrong argument count, 1 for a failure and 0 otherwise. Messages go to stderr,
// because stdout carries nothing but the picture's bytes.
int main(int count, char** arguments) {
    if (count != 3) return std::cerr << "firstpicture PLUGIN CLIP > PICTURE\n", 2;
    const std::u16string path = HSX::FromSystemPath(std::filesystem::absolute(arguments[2]).string());
    const host::HostApplication importer(arguments[1]);
    host::ImportInformationRecord abilities{};
    if (importer.Call(0, &abilities) != 400) return std::cerr << "the importer doesn't start\n", 1;

    uint64_t fileHandle = 0;
    host::OpenFileRecord open{};
    // The record holds only this pointer, and `access` takes it over below, so `path` has to
    // outlive the use of both.
    open.path = path.c_str();
    open.importId = open.importerId = 1;
    int32_t result = importer.Call(39, &fileHandle, &open);
    host::FileAccessRecord access{open.importId, {}, open.path};
    host::FileInformationRecord clip{};
    clip.instance = open.instance;
    if (result == 0) result = importer.Call(81, &access, &clip);

    if (result == 0 && clip.hasVideo) {
        std::cerr << clip.video.width << " x " << clip.video.height << ", " << clip.videoDuration << " pictures\n";
        const int width = clip.video.width, height = clip.video.height;
        const uint32_t bgra = MakePixelFormatName("bgra");
        const host::FrameFormat format{uint32_t(width), uint32_t(height), bgra};
        QPixHandle picture = nullptr;
        host::SourceVideoRecord request{};
        request.instance = clip.instance;
        request.formats = &format;
        request.formatCount = 1;
        request.frame = &picture;
        result = importer.Call(47, nullptr, &request);
        if (picture) { // in the format that was asked for, or, if it needed others, in the clip's own
            const host::Picture& pixels = host::GetPicture(picture);
            // `size_t(4)` comes first so that the whole product is computed in size_t: 40000 x
            // 20000 needs 3,200,000,000 bytes, more than a 32-bit int holds.
            std::string bytes(size_t(4) * width * height, '\0');
            // The source steps by its own `rowBytes`, while the output rows are packed: a width of
            // 1920 puts 7680 bytes between them.
            SV_Convert(pixels.pixels.get(), pixels.rowBytes, SV_ZELPixelFormatToSVPixelFormat(pixels.pixelFormat),
                       bytes.data(), 4 * width, SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat(bgra)), width,
                       height, 4);
            std::cout << bytes;
        }
        host::DisposeQPix(picture);
    }
    // The cleanup runs after a failure too, and leaves `result` alone, so that the earlier failure
    // is the one reported.
    if (open.instance) importer.Call(9, nullptr, open.instance);
    host::GetStandardParameters()->suites->memory->Release(clip.privateData);
    importer.Call(1);
    if (result != 0) std::cerr << "failed with " << result << "\n";
    // Tests the stream's state, so a failed write above is caught as well as a failed flush.
    if (!std::cout.flush()) return std::cerr << "the picture cannot be written\n", 1;
    return result != 0;
}
