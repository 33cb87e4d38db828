/*
 * Prints what the importer reports of a clip, as one JSON object or as labelled lines. Both forms
 * start from the clip's information record and ask the importer for the timecode and the analysis
 * text. The JSON object is complete before it is printed, so a refused selector prints none of it,
 * and it has the same keys for every clip. The lines are printed as the answers come, with the
 * picture and sound parts left out where the clip has none.
 */
#include "Information.h"

#include "zelcore/Json.h"
#include "zelcore/ResultCodes.h"

#include <iostream>
#include <numeric>

namespace {

// The ratio isn't divided: 24000/1001 stays exact, and a denominator of 0 does no harm.
std::string Fraction(uint32_t numerator, uint32_t denominator) {
    return std::to_string(numerator) + "/" + std::to_string(denominator);
}

/// Selector 12.
std::string GetAnalysis(const Clip& clip) {
    // The importer writes into this buffer, so it has its full capacity before the call.
    std::string text(host::kAnalysisTextCapacity, '\0');
    host::AnalysisRecord record{};
    record.instance = clip.GetInstance();
    record.text = text.data();
    Check(clip.GetImporter().Call(12, nullptr, &record), 12, clip.GetPath());
    // Going through the C string cuts the text at its first zero and drops the unused rest of the
    // buffer.
    return text.c_str();
}

/// Selector 52; empty texts for a clip without timecode.
host::TimeInfoRecord GetTimeInfo(const Clip& clip) {
    host::TimeInfoRecord record{};
    record.instance = clip.GetInstance();
    // The lack of a timecode is an answer and passes; any other result goes to Check.
    if (const int32_t result = clip.GetImporter().Call(52, nullptr, &record); result != host::kNoTimecode)
        Check(result, 52, clip.GetPath());
    return record;
}

/// The stream's codec, as selector 80 wants it; 0 for a clip without pictures.
uint32_t GetCodec(const Clip& clip) { return clip.GetInformation().video.subtypeCode; }

void PrintJSON(const Clip& clip) {
    const host::FileInformationRecord& record = clip.GetInformation();
    zelcore::serialization::Variant object;
    const auto add = [&](const char* key, const auto& value) {
        zelcore::serialization::AddToObject(object, key, value);
    };
    // The braces fix the type of each JSON number and don't compile if a field would lose digits
    // in it. The sample rate needs a real cast, which drops a fraction.
    add("width", int32_t{record.video.width});
    add("height", int32_t{record.video.height});
    add("pixelAspect", Fraction(record.video.pixelAspectNum, record.video.pixelAspectDen));
    add("frameRate", Fraction(record.frameRateNum, record.frameRateDen));
    add("frames", int64_t{record.videoDuration});
    add("startTimecode", std::string(GetTimeInfo(clip).startTimecode));
    add("fieldType", int32_t{record.video.fieldType});
    add("codec", FourCharacters(GetCodec(clip), true));
    add("audioChannels", uint32_t{record.audioChannels});
    add("audioSampleRate", static_cast<uint32_t>(record.audioSampleRate));
    add("audioFrames", int64_t{record.audioDuration});
    add("unfinished", record.isGrowing != 0);
    add("analysis", GetAnalysis(clip));
    std::cout << zelcore::serialization::GetJSONUTF8String(object, true) << "\n";
}

void PrintPicture(const Clip& clip) {
    const host::FileInformationRecord& record = clip.GetInformation();
    constexpr const char* kFieldTypes[] = {"progressive", "upper field first", "lower field first"};
    // The field type is the index of its name: 1 gives "upper field first". As size_t a negative
    // value becomes huge, so one comparison catches both ends, and 3 prints "unknown fields".
    const size_t fieldType = record.video.fieldType;
    std::cout << "picture    " << record.video.width << " x " << record.video.height << ", pixel aspect "
              << Fraction(record.video.pixelAspectNum, record.video.pixelAspectDen) << ", "
              << (fieldType < std::size(kFieldTypes) ? kFieldTypes[fieldType] : "unknown fields") << "\n"
              << "frames     " << record.videoDuration << " at " << Fraction(record.frameRateNum, record.frameRateDen)
              << " a second\n";

    // This request carries no instance: the importer answers from the capabilities and codec that
    // the clip reported.
    host::StreamCodecFlagsRecord flags{};
    flags.flags = record.capabilities;
    flags.codec = GetCodec(clip);
    Check(clip.GetImporter().Call(80, &flags), 80, clip.GetPath());
    // std::cout keeps its number base, so std::dec must follow, or the sizes and rates after it
    // would come out in hexadecimal.
    std::cout << "codec      " << FourCharacters(flags.codec, true) << ", capabilities 0x" << std::hex
              << flags.capabilities << std::dec << "\n";

    std::cout << "delivers  ";
    for (const host::FrameFormat& format : clip.GetFormatsOnOffer())
        std::cout << " " << FourCharacters(format.pixelFormat, false) << " " << format.width << " x " << format.height
                  << ";";
    std::cout << "\n";

    const host::TimeInfoRecord time = GetTimeInfo(clip);
    // A first character of zero means that there is no text, and then no line is printed.
    if (time.startTimecode[0]) std::cout << "starts at  " << time.startTimecode << "\n";
    if (time.tapeName[0]) std::cout << "tape       " << time.tapeName << "\n";
}

void PrintSound(const Clip& clip) {
    const host::FileInformationRecord& record = clip.GetInformation();
    std::cout << "sound      " << record.audioChannels << " channels, " << record.audioDuration << " samples at "
              << record.audioSampleRate << " Hz";
    host::ChannelLabelsRecord labels{};
    labels.instance = clip.GetInstance();
    Check(clip.GetImporter().Call(64, nullptr, &labels), 64, clip.GetPath());
    // The first two labels decide: 100 followed by 101 is named, and any other pair adds nothing
    // to the line.
    constexpr uint32_t kLeft = 100, kRight = 101;
    if (labels.labels[0] == kLeft && labels.labels[1] == kRight) std::cout << ", left and right";
    std::cout << "\n";
}

} // namespace

void PrintInformation(const Clip& clip, bool json) {
    if (json) return PrintJSON(clip);

    host::FormatRecord format{};
    // Asked before anything is printed, so that a refusal here leaves no half line.
    Check(clip.GetImporter().Call(14, nullptr, &format), 14, clip.GetPath());
    std::cout << "file       " << clip.GetPath() << " (" << format.name << ")\n";
    if (clip.GetInformation().isGrowing) std::cout << "state      unfinished: still being written, or cut off\n";
    if (!clip.GetInformation().clipName.IsEmpty())
        std::cout << "clip       " << zelcore::string::UTF16ToUTF8String(clip.GetInformation().clipName.Get()) << "\n";
    // Without pictures the codec is 0, and the selector that wants one is never called.
    if (clip.GetInformation().hasVideo) PrintPicture(clip);
    if (clip.GetInformation().hasAudio) PrintSound(clip);
    std::cout << GetAnalysis(clip) << "\n";
}
