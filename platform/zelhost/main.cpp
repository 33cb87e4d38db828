/*
 * Runs one call of the command line on one clip. The table of commands says which options and how
 * many plain words each call takes; Parse checks the words against it before the importer is
 * loaded. Run then opens the clip, applies the settings actions and hands over to the function in
 * the table. Errors travel as exceptions up to main, which prints them and returns 1, as it does
 * when the importer reported events.
 */
#include "AsyncPlayer.h"
#include "Clip.h"
#include "Files.h"
#include "Information.h"
#include "OutputFile.h"
#include "Pictures.h"
#include "Settings.h"
#include "Sound.h"

#include "host/HostReports.h"
#include "zelcore/Debug.h"
#include "zelcore/Strings.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <iostream>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>

namespace {

/// What the user typed, behind the name of the call.
struct Arguments {
    // The clip comes first, then the others in the order of the usage text. Parse has checked
    // their number, so the calls index them without looking.
    std::vector<std::string> plain;
    // An option without a value is stored with an empty text. Of a repeated option the last one
    // counts.
    std::map<std::string, std::string> options;
    std::vector<SettingsAction> actions; ///< --set and --press, in order

    bool Has(const std::string& option) const { return options.contains(option); }
};

int64_t ParseNumber(std::string_view text) {
    int64_t number = 0;
    // from_chars takes a leading minus, but no plus and no space, and stops at the first strange
    // character; comparing the end refuses "12x".
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (text.empty() || error != std::errc() || end != text.data() + text.size())
        throw std::runtime_error("\"" + std::string(text) + "\" is no number");
    return number;
}

void Info(const Clip& clip, const Arguments& arguments) { PrintInformation(clip, arguments.Has("--json")); }

/// Pictures that end in a file. The importer knows the colours of its clip better than the name of a format tells them.
constexpr uint32_t kWrittenFormat = MakePixelFormatName("bgra");

host::FrameFormat ChooseFormat(const Clip& clip, const Arguments& arguments, uint32_t pixelFormat) {
    const host::FrameFormat full = clip.GetFrameFormat(pixelFormat);
    if (!arguments.Has("--half")) return full;
    // The half is rounded down, so 4095 looks for 2047. The size comes from the offer, the pixel
    // format stays the wanted one, and the first match is taken.
    for (const host::FrameFormat& offered : clip.GetFormatsOnOffer())
        if (offered.width == full.width / 2) return {offered.width, offered.height, full.pixelFormat};
    throw std::runtime_error(clip.GetPath() + ": does not come at half size");
}

void Frame(const Clip& clip, const Arguments& arguments) {
    // Comes before the decoding, so a forbidden output is refused without any work.
    CheckOutput(clip, arguments.plain[2]);
    const host::QPixReference frame =
        clip.GetFrame(ParseNumber(arguments.plain[1]), ChooseFormat(clip, arguments, kWrittenFormat));
    WritePNG(ToPlainPicture(frame.get()), arguments.plain[2]);
}

/// The frames that the options name.
PlayOrder GetPlayOrder(const Clip& clip, const Arguments& arguments) {
    // Without --frames the whole clip is played, from 0 to the last frame.
    int64_t first = 0, last = clip.GetFrameCount() - 1;
    if (last < 0) throw std::runtime_error(clip.GetPath() + ": has no frames");
    if (arguments.Has("--frames")) {
        const std::string& range = arguments.options.at("--frames");
        // Without a dash, find gives npos and min makes it the length, so "7" is both first and
        // last. "10-19" is cut into 10 and 19, and "19-10" plays backwards.
        const size_t dash = std::min(range.find('-'), range.size());
        first = ParseNumber(range.substr(0, dash));
        last = dash < range.size() ? ParseNumber(range.substr(dash + 1)) : first;
        // The larger end is tested, because a backwards range has it in front.
        if (std::max(first, last) >= clip.GetFrameCount())
            throw std::runtime_error(clip.GetPath() + ": there are " + std::to_string(clip.GetFrameCount()) +
                                     " frames from 0 on");
    }
    return {first, last, arguments.Has("--random")};
}

/// A format of pictures, or one of data that the clip comes in.
uint32_t ParsePixelFormat(const Clip& clip, const std::string& text) {
    if (text.size() == 4) {
        const uint32_t format = MakePixelFormatName({text[0], text[1], text[2], text[3], '\0'});
        // Pictures with an '@' lie in the memory of a graphics device.
        if (text[0] != '@' && zelmediatypes::LookupPropertiesForName(format) != 0) return format;
        // Formats that the lookup doesn't know, such as data, pass if this clip offers them.
        if (std::ranges::count(clip.GetFormatsOnOffer(), format, &host::FrameFormat::pixelFormat) > 0) return format;
    }
    throw std::runtime_error("\"" + text + "\" is no pixel format");
}

/// Such as "frames 3, 10-19".
std::string DescribeFrames(const std::set<int64_t>& frames) {
    // The set is sorted, so each frame needs a look at its neighbours alone: the first of a run is
    // printed, the last adds a dash and its number, and those between add nothing. From 3, 10, 11
    // and 12 comes "frames 3, 10-12".
    std::string text = frames.size() == 1 ? "frame" : "frames";
    for (const int64_t frame : frames) {
        if (!frames.contains(frame - 1))
            text += (frame == *frames.begin() ? " " : ", ") + std::to_string(frame);
        else if (!frames.contains(frame + 1))
            text += "-" + std::to_string(frame);
    }
    return text;
}

void Play(const Clip& clip, const Arguments& arguments) {
    // Pictures for a file are BGRA unless --format names something else.
    uint32_t pixelFormat = arguments.Has("--raw") ? kWrittenFormat : 0;
    if (arguments.Has("--format")) pixelFormat = ParsePixelFormat(clip, arguments.options.at("--format"));
    const host::FrameFormat format = ChooseFormat(clip, arguments, pixelFormat);
    const PlayOrder frames = GetPlayOrder(clip, arguments);
    const bool isWritten = arguments.Has("--raw");
    if (isWritten) CheckOutput(clip, arguments.options.at("--raw"));
    // Opened at the first frame that is shown and not here, because its conversion may still
    // throw.
    std::optional<OutputFile> raw;

    const auto start = std::chrono::steady_clock::now();
    // The running count is for a terminal; in a log it would pile up.
    const bool isWatched = isatty(STDERR_FILENO);
    size_t shown = 0;
    // Sorted, whatever the order of playing, as DescribeFrames needs it.
    std::set<int64_t> lost;
    // Stays for frames that cannot be had, so that those behind them keep their places.
    PlainPicture latest = isWritten ? MakeBlackPicture(format.width, format.height) : PlainPicture();
    const auto show = [&](int64_t frame, const host::QPixReference& picture) {
        if (!picture) lost.insert(frame);
        if (isWritten && picture) latest = ToPlainPicture(picture.get());
        // Data are no pictures: an older file stays then.
        if (isWritten && !raw) raw.emplace(arguments.options.at("--raw"));
        // Written for a lost frame too, then with the picture before it or black at the start. The
        // file so holds one picture for each frame shown.
        if (raw) raw->Write(latest.bgra.data(), latest.bgra.size());
        ++shown;
        if (isWatched) std::fprintf(stderr, "\r%zu of %zu frames", shown, frames.size());
    };
    // The player is a temporary and is gone at the end of this statement, before the file is
    // finished and the variables that show refers to are read.
    AsyncPlayer(clip, format).Play(frames, show);
    // Comes before the report of lost frames, so that the file stays even when the call fails.
    if (raw) raw->Finish();

    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    std::fprintf(stderr, "%s%zu frames, %.1f a second\n", isWatched ? "\r" : "", shown, shown / seconds.count());
    if (!lost.empty())
        throw std::runtime_error(clip.GetPath() +
                                 ": cannot be decoded, so the picture before stays: " + DescribeFrames(lost));
}

void Audio(const Clip& clip, const Arguments& arguments) {
    CheckOutput(clip, arguments.plain[1]);
    WriteWAV(clip, arguments.plain[1]);
}
void Captions(const Clip& clip, const Arguments&) { PrintCaptions(clip); }
void Settings(const Clip& clip, const Arguments&) { PrintSettings(clip); }
void Files(const Clip& clip, const Arguments&) { PrintFiles(clip); }
void Copy(const Clip& clip, const Arguments& arguments) { CopyClip(clip, arguments.plain[1]); }

struct Option {
    const char* name;
    bool hasValue;
};

// Named here because both the table and TakeOption need them.
constexpr Option kSet{"--set", true}, kPress{"--press", true};

struct Command {
    const char* name;
    const char* usage;
    const char* purpose;
    // Counts the clip as well: "frame" has 3, for clip, number and output.
    size_t plainArguments;
    std::vector<Option> options;
    // One signature for all calls, so those without arguments of their own take them unnamed.
    void (*run)(const Clip&, const Arguments&);
};

const Command kCommands[] = {
    {"info", "CLIP [--json]", "what the importer says of the clip", 1, {{"--json", false}}, Info},
    {"frame", "CLIP N OUT.png [--half]", "one picture", 3, {{"--half", false}, kSet, kPress}, Frame},
    {"play",
     "CLIP [--raw FILE] [--frames A-B] [--format CODE] [--random] [--half]",
     "every picture, several at a time",
     1,
     {{"--raw", true}, {"--frames", true}, {"--format", true}, {"--random", false}, {"--half", false}, kSet, kPress},
     Play},
    {"settings", "CLIP", "how a raw clip is developed", 1, {kSet, kPress}, Settings},
    {"audio", "CLIP OUT.wav", "all channels, as 32-bit floats", 2, {}, Audio},
    {"captions", "CLIP", "caption packets", 1, {}, Captions},
    {"files", "CLIP", "the files that belong to the clip", 1, {}, Files},
    {"copy", "CLIP FOLDER", "the clip with all its files", 2, {}, Copy},
};

std::string GetUsage() {
    std::string usage = "usage:";
    for (const Command& command : kCommands)
        usage += std::string("\n  zelhost ") + command.name + " " + command.usage + ": " + command.purpose;
    return usage + "\nframe, play and settings take --set ID=VALUE and --press ID, once or more, for the controls that "
                   "settings lists."
                   "\nEvery call takes --debug KEY=VALUE, once or more.";
}

/// Both sides of `KEY=VALUE`.
std::pair<std::string, std::string> SplitAssignment(const std::string& option, const std::string& text) {
    // The first equals sign divides, so a value may contain more: "a=b=c" gives "a" and "b=c".
    // "a=" gives an empty value.
    const size_t equals = text.find('=');
    if (equals == std::string::npos) throw std::runtime_error(option + " wants KEY=VALUE, not \"" + text + "\"");
    return {text.substr(0, equals), text.substr(equals + 1)};
}

void TakeOption(const std::string& option, const std::string& text, Arguments& arguments) {
    if (option == "--debug") {
        const auto [key, value] = SplitAssignment(option, text);
        // Takes effect during parsing, and so before Run creates the importer.
        zelcore::debug::DebugDatabase::Instance().SetEntry(key, value);
    } else if (option == kSet.name) {
        const auto [identifier, value] = SplitAssignment(option, text);
        arguments.actions.push_back({identifier, value});
    } else if (option == kPress.name) {
        // No value marks a press; Act tells the two kinds of action apart by that.
        arguments.actions.push_back({text, std::nullopt});
    } else {
        arguments.options[option] = text;
    }
}

Arguments Parse(const Command& command, const std::vector<std::string>& words) {
    Arguments arguments;
    for (size_t i = 0; i < words.size(); ++i) {
        const std::string& word = words[i];
        // A single "-", which stands for standard output, counts as a plain word.
        if (!word.starts_with("--")) {
            arguments.plain.push_back(word);
            continue;
        }
        const bool isDebug = word == "--debug";
        const auto option = std::ranges::find(command.options, word, &Option::name);
        // --debug stands in no command's list, so option may be the end here. The test of isDebug
        // comes first below, or that end would be dereferenced.
        if (!isDebug && option == command.options.end())
            throw std::runtime_error(std::string(command.name) + " has no option " + word);
        const bool hasValue = isDebug || option->hasValue;
        // Moves on to the value, which is taken as it is, even with dashes in front. For "--frames
        // 3-5" the loop goes on behind "3-5".
        if (hasValue && ++i == words.size()) throw std::runtime_error(word + " wants a value");
        TakeOption(word, hasValue ? words[i] : "", arguments);
    }
    if (arguments.plain.size() != command.plainArguments)
        throw std::runtime_error(std::string("usage: zelhost ") + command.name + " " + command.usage);
    return arguments;
}

void Run(const std::vector<std::string>& words) {
    if (words.empty()) throw std::runtime_error(GetUsage());
    // Found anywhere among the words, it replaces the call.
    if (std::ranges::count(words, "--help") > 0) {
        std::cout << GetUsage() << "\n";
        return;
    }
    const auto command = std::ranges::find(kCommands, words[0], &Command::name);
    if (command == std::end(kCommands)) throw std::runtime_error("there is no call \"" + words[0] + "\"");
    // Typing errors show up here, before the importer and the clip are opened.
    const Arguments arguments = Parse(*command, {words.begin() + 1, words.end()});
    // Declared before the clip, which refers to it, and therefore destroyed after it.
    const Importer importer;
    const Clip clip(importer, arguments.plain[0]);
    // Must come before the call, whose requests are to carry the new settings.
    if (!arguments.actions.empty()) ChangeSettings(clip, arguments.actions);
    command->run(clip, arguments);
}

/// Shows what the importer had to tell the user, each thing once. False when there was nothing.
bool ShowMessages() {
    std::set<std::u16string> shown;
    for (const host::EventReport& event : host::HostReports::Instance().GetEvents())
        if (shown.insert(event.description).second)
            std::fprintf(stderr, "zelhost: %s\n", zelcore::string::UTF16ToUTF8String(event.description).c_str());
    return !shown.empty();
}

} // namespace

int main(int argc, char** argv) {
    try {
        // Leaves out argv[0], the name of the program.
        Run({argv + 1, argv + argc});
        OutputFile("-").Finish(); // text waits in memory, and a full disk shows only now
        // The importer speaks of damaged frames only: what was written is whole, but not all of it is the clip.
        return ShowMessages() ? 1 : 0;
    } catch (const std::exception& exception) {
        // What the importer reported goes first, as it may explain the error below.
        ShowMessages();
        std::fprintf(stderr, "zelhost: %s\n", exception.what());
        return 1;
    }
}
