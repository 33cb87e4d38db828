#include "GxDictionaryFile.h"

#include "services/GxFile.h"
#include "services/GxHeapBuffer.h"

#include <charconv>

namespace {

using namespace std::string_view_literals;

constexpr uint64_t kShortestFile = 4;
constexpr uint64_t kLongestFile = 200 << 20;

enum ByteOrder { kLittleEndian, kBigEndian };

template <class Unit>
std::vector<Unit> Units(std::string_view bytes, ByteOrder order) {
    std::vector<Unit> units(bytes.size() / sizeof(Unit));
    for (size_t i = 0; i < units.size() * sizeof(Unit); ++i) {
        const size_t place = order == kLittleEndian ? i % sizeof(Unit) : sizeof(Unit) - 1 - i % sizeof(Unit);
        units[i / sizeof(Unit)] |= uint32_t{static_cast<uint8_t>(bytes[i])} << 8 * place;
    }
    return units;
}

CGxString FromUTF8(std::string_view bytes) { return CGxString(bytes); }

template <ByteOrder order>
CGxString FromUTF16(std::string_view bytes) {
    const auto units = Units<char16_t>(bytes, order);
    return CGxString(units.data(), units.size());
}

template <ByteOrder order>
CGxString FromUTF32(std::string_view bytes) {
    const auto units = Units<uint32_t>(bytes, order);
    CGxString text;
    text.SetUTF32(units.data(), units.size());
    return text;
}

struct Encoding {
    std::string_view byteOrderMark;
    CGxString (*decode)(std::string_view bytes);
};

constexpr Encoding kEncodings[] = {
    {"\xEF\xBB\xBF"sv, FromUTF8},
    {"\xFF\xFE\0\0"sv, FromUTF32<kLittleEndian>}, // before the mark that it begins with
    {"\xFF\xFE"sv, FromUTF16<kLittleEndian>},
    {"\xFE\xFF"sv, FromUTF16<kBigEndian>},
    {"\0\0\xFE\xFF"sv, FromUTF32<kBigEndian>},
};

CGxString Decode(std::string_view bytes) {
    for (const Encoding& encoding : kEncodings)
        if (bytes.starts_with(encoding.byteOrderMark))
            return encoding.decode(bytes.substr(encoding.byteOrderMark.size()));
    return FromUTF8(bytes);
}

/// Takes two characters off `rest`, and appends their byte if both are hexadecimal digits.
void TakeHexEscape(std::string_view& rest, std::string& resolved) {
    const std::string_view digits = rest.substr(0, 2);
    rest.remove_prefix(digits.size());
    uint8_t byte = 0;
    const char* const end = std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16).ptr;
    if (end - digits.data() == 2) resolved += static_cast<char>(byte);
}

CGxString ResolveEscapes(std::string_view rest) {
    std::string resolved;
    const auto take = [&rest] {
        const char c = rest.front();
        rest.remove_prefix(1);
        return c;
    };
    while (!rest.empty()) {
        const char c = take();
        if (c != '\\' || rest.empty()) {
            resolved += c;
            continue;
        }
        switch (const char escaped = take()) {
        case 'n':
            resolved += '\n';
            break;
        case 'r':
            resolved += '\r';
            break;
        case 't':
            resolved += '\t';
            break;
        case 'x':
            TakeHexEscape(rest, resolved);
            break;
        default:
            resolved += escaped;
        }
    }
    return CGxString(resolved);
}

std::string_view WithoutQuotes(std::string_view line) {
    return line.size() >= 2 && line.front() == '"' && line.back() == '"' ? line.substr(1, line.size() - 2) : line;
}

} // namespace

std::optional<SGxKeyText> GxSplitKeyText(std::string_view keyText) {
    const size_t sign = keyText.starts_with("$$$/") ? keyText.find('=') : std::string_view::npos;
    if (sign == std::string_view::npos) return std::nullopt;
    return SGxKeyText{keyText.substr(0, sign), keyText.substr(sign + 1)};
}

std::optional<std::vector<SGxDictionaryEntry>> GxReadDictionaryFile(const CGxString& path) {
    CGxFile file;
    Tinctora::CGxHeapBuffer bytes;
    if (!file.bOpen(path) || !bytes.bReadFromFile(file, 0, Tinctora::CGxHeapBuffer::kWholeFile, 0, kLongestFile) ||
        bytes.nGetSize() < kShortestFile)
        return std::nullopt;

    std::vector<SGxDictionaryEntry> entries;
    CGxString text = Decode({reinterpret_cast<const char*>(bytes.pGetData()), bytes.nGetSize()});
    for (CGxString line; text.bExtractToken("\n", line);) {
        line.Trim();
        if (const auto entry = GxSplitKeyText(WithoutQuotes(line)))
            entries.push_back({CGxString(entry->key), ResolveEscapes(entry->text)});
    }
    return entries;
}
