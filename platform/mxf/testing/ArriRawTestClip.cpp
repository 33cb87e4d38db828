/*
 * Builds ARRIRAW test clips in the SMPTE mapping or the maker's older one. WriteArriRaw pads the
 * frames, lets PlanClip turn the options into a ClipOptions, and hands both to WriteOP1a;
 * callbacks in that plan supply the frame metadata and fill in the descriptor. The SMPTE variants
 * put the camera settings into sub-descriptors and a packet for each frame. The older one puts
 * them into a single frame header, and its descriptor key is patched once the file is on disk.
 */
#include "mxf/testing/ArriRawTestClip.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <stdexcept>

namespace mxf_testing {

namespace {

/// The bytes of `prefix`, then `rest`, then zeros.
UniversalLabel Label(std::string_view prefix, const Bytes& rest = {}) {
    Bytes bytes = ToBytes(UniversalLabel(prefix)) + rest;
    // Cuts as well as pads: whatever of `rest` goes beyond the label's size is dropped silently.
    bytes.resize(UniversalLabel::kSize);
    return UniversalLabel(std::span<const uint8_t>(bytes));
}

// The prefixes of these three helpers have ten bytes, which leaves six for `rest`: {1, 1, 1} ends
// the label in 01.01.01.00.00.00.
UniversalLabel SetKey(const Bytes& rest) { return Label("06.0e.2b.34.02.53.01.01.0e.17", rest); }
UniversalLabel ItemLabel(const Bytes& rest) { return Label("06.0e.2b.34.01.01.01.0e.0e.17", rest); }
Bytes ValueLabel(const Bytes& rest) { return ToBytes(Label("06.0e.2b.34.04.01.01.0d.0e.17", rest)); }
// Goes through Number so that a float gets the same byte order as the integers beside it.
Bytes Float(float value) { return Number(std::bit_cast<uint32_t>(value), 4); }

ArriRawOptions::Window DisplayOf(const ArriRawOptions& options) {
    // Width alone decides: with a width of 0 the window's left, top and height are ignored too.
    return options.display.width ? options.display : ArriRawOptions::Window{0, 0, options.width, options.height};
}

UniversalLabel CodingOf(const ArriRawOptions& options) {
    const bool isHde = options.container == ArriRawContainer::smpteHde;
    uint8_t last = 1;
    // The last byte numbers the packings differently in the two containers: reversed12 is 2 in
    // plain SMPTE but 3 in HDE, bits13 the other way round.
    if (options.packing == ArriRawPacking::reversed12) last = isHde ? 3 : 2;
    if (options.packing == ArriRawPacking::bits13) last = isHde ? 2 : 3;
    return Label("06.0e.2b.34.04.01.01.0d.04.01.02.01.02.01", {static_cast<uint8_t>(isHde ? 2 : 1), last});
}

void DescribeGeometry(Set& descriptor, const ArriRawOptions& options) {
    const ArriRawOptions::Window display = DisplayOf(options);
    // Scaling by 100 keeps two decimals of the squeeze in an integer ratio. A 64 x 32 window gives
    // 6400/3200, or 2:1, with squeeze 1, and 12800/3200, or 4:1, with squeeze 2.
    Types::Rational aspect(static_cast<int32_t>(std::lround(100 * options.squeeze) * display.width),
                           static_cast<int32_t>(100 * display.height));
    aspect.normalise();
    descriptor.Put("SampledWidth", options.width)
        .Put("SampledHeight", options.height)
        .Put("DisplayXOffset", display.left)
        .Put("DisplayYOffset", display.top)
        .Put("DisplayWidth", display.width)
        .Put("DisplayHeight", display.height)
        .Put("AspectRatio", aspect)
        .Put("ImageStartOffset", options.imageStartOffset)
        .Put("ImageEndOffset", options.imageEndOffset);
}

void AddSubDescriptors(Metadata& metadata, Set& descriptor, const ArriRawOptions& options) {
    const std::vector<std::string> layouts{"GRBG", "GBRG", "BGGR", "RGGB", "none"};
    // Position in the list plus one, so "GRBG" gives 1, "RGGB" 4 and "none" 5. The order of the
    // list is thus part of the format. A name that is not in it gives 6.
    const auto layout = static_cast<uint8_t>(std::ranges::find(layouts, options.layout) - layouts.begin() + 1);
    // This reference is used again after the second Add below, so sets must stay where they are
    // when Metadata grows.
    Set& raw = metadata.Add(SetKey({1, 1, 1}))
                   .PutItem(ItemLabel({1, 1, 1, 1}), ValueLabel({1, 1, 1, layout}))
                   .PutItem(ItemLabel({1, 1, 1, 2}), {0xca, 0x11})
                   .PutItem(ItemLabel({1, 2, 1, 1}), ValueLabel({1, 2, 1, static_cast<uint8_t>(options.generation)}))
                   .PutItem(ItemLabel({1, 2, 1, 2}), ValueLabel({1, 2, 2, 1}))
                   .PutItem(ItemLabel({1, 2, 1, 3}), {options.flip})
                   .PutItem(ItemLabel({1, 2, 1, 4}), {options.flop});
    const bool isSecondKind = options.generation == 3;
    Set& texture = metadata.Add(SetKey({1, 2, static_cast<uint8_t>(isSecondKind ? 4 : 3)}));
    texture.PutItem(ItemLabel({1, 2, 2, 2}), {1});
    if (isSecondKind)
        texture.PutItem(ItemLabel({1, 2, 4, 1}), {0x7e, 0x87});
    else
        texture.PutItem(ItemLabel({1, 2, 3, 1}), {1})
            .PutItem(ItemLabel({1, 2, 3, 2}), Float(0.5f))
            .PutItem(ItemLabel({1, 2, 3, 3}), Float(0.25f))
            .PutItem(ItemLabel({1, 2, 3, 4}), Float(2.5f));
    descriptor.Put("SubDescriptors", {&raw, &texture});
    if (options.primaries.size()) descriptor.Put("ColorPrimaries", options.primaries);
    if (options.curve.size()) descriptor.Put("CaptureGamma", options.curve);
    // Comes last so that the hook sees both sets finished and linked to the descriptor, and can
    // override anything set above.
    if (options.adjustSubDescriptors) options.adjustSubDescriptors(metadata, raw, texture);
}

Bytes MakeFrameMetadata(const ArriRawShot& shot) {
    // The colour temperature takes two bytes here, but four in the older container's frame header.
    const Bytes items = Packet(ItemLabel({1, 2, 0x0e, 3}), Number(shot.exposureIndex, 4)) +
                        Packet(ItemLabel({1, 2, 0x0e, 5}), Number(shot.kelvin, 2), 1) +
                        Packet(ItemLabel({1, 2, 0x0e, 6}), Float(shot.tint));
    // Cameras write other sets too, such as that of the lens.
    const Bytes sets = Packet(Label("06.0e.2b.34.02.01.01.01.0e.17.01.02.0f"), Bytes(24)) +
                       Packet(Label("06.0e.2b.34.02.01.01.01.0e.17.01.02.0e"), items);
    return Packet(KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.0f.01"), sets);
}

Bytes MakeFrameHeader(const ArriRawOptions& options) {
    Bytes header(4096);
    // Copies four bytes as they lie in memory, so numbers take the byte order of the host: on a
    // little-endian one 0x78563412 becomes 12 34 56 78. Values must have at least four bytes; of
    // "ARRI" the terminating zero is left out.
    const auto put = [&](size_t offset, const auto& value) { std::memcpy(&header[offset], &value, 4); };
    const ArriRawOptions::Window display = DisplayOf(options);
    // There is one header for the whole clip, so only the first shot counts. Without shots its
    // fields are zero.
    const ArriRawShot shot = options.shots.empty() ? ArriRawShot{0, 0, 0} : options.shots.front();
    const std::pair<size_t, uint32_t> words[] = {{4, 0x78563412},
                                                 {8, 4096},
                                                 {12, 3},
                                                 {20, options.width},
                                                 {24, options.height},
                                                 {28, static_cast<uint32_t>(options.packing)},
                                                 {36, display.left},
                                                 {40, display.top},
                                                 {44, display.width},
                                                 {48, display.height},
                                                 {92, shot.kelvin},
                                                 {116, shot.exposureIndex}};
    for (const auto& [offset, word] : words) put(offset, word);
    put(0, "ARRI");
    put(96, shot.tint);
    put(196, options.squeeze);
    std::copy_n(options.layout.begin(), std::min<size_t>(options.layout.size(), 4), &header[316]);
    return header;
}

void AddFrameHeader(Metadata& metadata, const ArriRawOptions& options) {
    metadata.Add(Label("06.0e.2b.34.02.13.01.0d.0f.01.04.02.01.01.01"))
        .PutItem(Label("06.0e.2b.34.01.01.01.0d.0f.01.04.01.01.01.01"), MakeFrameHeader(options));
}

/// The maker's own descriptor has the properties of the generic one.
void GiveDescriptorPrivateKey(const std::filesystem::path& path) {
    const Bytes generic = ToBytes(Label("06.0e.2b.34.02.53.01.01.0d.01.01.01.01.01.27"));
    const Bytes own = ToBytes(Label("06.0e.2b.34.02.53.01.0d.0f.01.01.01.01.01.01"));
    // Only the start of the file is searched, up to 64 KiB. The limit by file size matters because
    // a read that comes up short would throw below.
    Bytes start(std::min<uint64_t>(std::filesystem::file_size(path), 1 << 16));
    std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
    // Throws at once if the file could not be opened, and later if reading, seeking or writing
    // fails.
    file.exceptions(std::ios::failbit);
    file.read(reinterpret_cast<char*>(start.data()), std::ssize(start));
    const auto found = std::ranges::search(start, generic);
    if (found.empty()) throw std::runtime_error("no picture descriptor in " + path.string());
    // Both keys have the same length, so overwriting in place moves nothing and offsets in the
    // file stay valid. Only the first match is changed. The seek is also what allows the stream to
    // turn from reading to writing.
    file.seekp(found.begin() - start.begin()).write(reinterpret_cast<const char*>(own.data()), std::ssize(own));
}

// The callbacks keep references to `options`, not copies, so it must outlive the returned plan's
// use. Settings of the caller's clip that are not assigned here pass through unchanged.
ClipOptions PlanClip(const ArriRawOptions& options) {
    const bool isOlder = options.container == ArriRawContainer::older;
    const uint8_t wrapping = options.container == ArriRawContainer::smpteHde ? 2 : 1;
    ClipOptions clip = options.clip;
    clip.company = u"ARRI";
    clip.pictureDescriptor = "GenericPictureEssenceDescriptor";
    clip.width = options.width;
    clip.height = options.height;
    clip.lengthFieldSize = 9;
    clip.pictureCoding = isOlder ? Label("06.0e.2b.34.04.01.01.0d.0f.01.02.02.01.01.01") : CodingOf(options);
    clip.pictureContainer = isOlder ? Label("06.0e.2b.34.04.01.01.0d.0f.01.02.01.01.01.01")
                                    : Label("06.0e.2b.34.04.01.01.0d.0d.01.03.01.02.22", {wrapping});
    clip.pictureKey = isOlder ? KLV::Key("06.0e.2b.34.01.02.01.0d.0f.01.03.01.01.01.01.00")
                              : KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.15.01.1c.01");
    if (!isOlder && !options.shots.empty())
        clip.behindPicture = [&shots = options.shots](uint32_t frame) {
            // Frames past the end of the list repeat its last shot: with three shots, frame 5 uses
            // shot 2. The check for an empty list above keeps `size() - 1` from wrapping around.
            return MakeFrameMetadata(shots[std::min<size_t>(frame, shots.size() - 1)]);
        };
    clip.adjust = [&options, isOlder](Metadata& metadata) {
        // The lookup works for the older container too, as its descriptor still has the generic
        // key at this stage.
        Set& descriptor = metadata["GenericPictureEssenceDescriptor"];
        DescribeGeometry(descriptor, options);
        isOlder ? AddFrameHeader(metadata, options) : AddSubDescriptors(metadata, descriptor, options);
        // The caller's hook runs after everything else, so it can overrule the geometry and the
        // sub-descriptors.
        if (options.clip.adjust) options.clip.adjust(metadata);
    };
    return clip;
}

} // namespace

Bytes PackArriRaw12(std::span<const uint16_t> codes) {
    // Eight samples are 96 bits, exactly three 32-bit words, so no bits are left over at the end.
    // An even count also keeps `i ^ 1` within the span.
    if (codes.size() % 8 != 0) throw std::invalid_argument("ARRIRAW samples come in groups of eight");
    Bytes bytes;
    bytes.reserve(codes.size() * 3 / 2);
    uint64_t pending = 0;
    int pendingBits = 0;
    for (size_t i = 0; i < codes.size(); ++i) {
        // Samples are taken in swapped pairs, 1, 0, 3, 2 and so on, each entering below the bits
        // still waiting. Old bits shifted out at the top have already been written.
        pending = pending << 12 | (codes[i ^ 1] & 0xfff);
        pendingBits += 12;
        if (pendingBits < 32) continue;
        pendingBits -= 32;
        // Writes the oldest 32 bits, lowest byte first. Codes 1 to 8 line up as 002 001 004 003
        // 006 005 008 007, which makes the words 00200100, 40030060 and 05008007; the first is
        // stored as 00 01 20 00.
        for (int shift = 0; shift < 32; shift += 8)
            bytes.push_back(static_cast<uint8_t>(pending >> (pendingBits + shift)));
    }
    return bytes;
}

void WriteArriRaw(const std::filesystem::path& path, const std::vector<Bytes>& frames, const ArriRawOptions& options) {
    std::vector<AccessUnit> pictures;
    // The filler differs before and after the picture, so a reader that applies an offset wrongly
    // picks up recognisable bytes. The descriptor states the same two lengths.
    for (const Bytes& frame : frames)
        pictures.emplace_back(Bytes(options.imageStartOffset, 0xaa) + frame + Bytes(options.imageEndOffset, 0x55));
    WriteOP1a(path, pictures, options.sound, PlanClip(options));
    if (options.container == ArriRawContainer::older) GiveDescriptorPrivateKey(path);
}

} // namespace mxf_testing
