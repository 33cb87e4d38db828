/*
 * Replaces texts that carry a key and a default with their loaded translations. sLocalize splits
 * such a text, consults the answers already given, then the dictionary, and falls back to the
 * default. LocalizeQuotedKeys does this for quoted literals inside a longer text, the form that
 * the file and folder name methods produce. Lookups and loading share the tables under one mutex.
 */
#include "services/GxLocalizationDictionary.h"

#include "GxDictionaryFile.h"
#include "foundation/GxAscii.h"
#include "foundation/GxCRC32CheckSum.h"
#include "services/GxPaths.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <unordered_map>

namespace {

constexpr size_t kNone = std::string_view::npos;
constexpr std::string_view kQuotedKeyStart = "\"$$$/";

/// From the percent sign at the start through the first letter; empty without a letter.
std::string_view sGetFormatToken(std::string_view text) {
    // "%5.2f m" gives "%5.2f", so width and precision are compared along with the letter.
    const auto letter = std::find_if(text.begin(), text.end(), bGxIsLetter);
    return letter == text.end() ? std::string_view() : text.substr(0, letter - text.begin() + 1);
}

/// As far as both texts have placeholders. A percent sign before a blank in the original is prose.
bool PlaceholdersAgree(std::string_view original, std::string_view translation) {
    // Percent signs are paired by position, and surplus ones in the longer text go unchecked. A
    // prose sign skipped in the original uses up one in the translation too.
    for (size_t p = original.find('%'), q = translation.find('%'); p != kNone && q != kNone;
         p = original.find('%', p + 1), q = translation.find('%', q + 1)) {
        if (original.substr(p).starts_with("% ")) continue;
        if (!bGxEqualNoCase(sGetFormatToken(original.substr(p)), sGetFormatToken(translation.substr(q)))) return false;
    }
    return true;
}

size_t FindClosingQuote(std::string_view text, size_t opening) {
    // Starts behind the opening characters, which also keeps the two looks backward inside the
    // text. A quote behind a single backslash belongs to the literal.
    size_t quote = text.find('"', opening + kQuotedKeyStart.size());
    while (quote != kNone && text[quote - 1] == '\\' && text[quote - 2] != '\\') quote = text.find('"', quote + 1);
    return quote;
}

// The name a=b in a group G gives "$$$/G/a/b=a=b", quotes included. Quotes in the name are escaped
// before it is copied, so key and default both carry the escapes that LocalizeQuotedKeys removes.
CGxString QuotedKey(const char* group, CGxString name) {
    if (name.bIsEmpty()) return name;
    name.bReplace("\"", "\\\"");
    // An equals sign would end the key. No name holds a slash, so the key stays this name's alone.
    CGxString key = name;
    key.nReplaceChar('=', '/');
    return CGxString(kQuotedKeyStart) + group + "/" + key + "=" + name + "\"";
}

struct HashOfText {
    size_t operator()(const CGxString& text) const { return nGxHashBytes(text); }
};

// SameKey ignores case, so keys that differ only in case must hash alike, or lookups would miss
// them.
struct HashOfKey {
    size_t operator()(const CGxString& key) const { return nGxHashName(key); }
};

struct SameKey {
    bool operator()(const CGxString& a, const CGxString& b) const { return bGxEqualNoCase(a, b); }
};

} // namespace

struct CGxLocalizationDictionary::STables {
    /// A text that it replaces lives on, because callers may still refer to it.
    const CGxString& Store(std::string_view key, std::string_view text) {
        return *(byKey[CGxString(key)] = &texts.emplace_back(text));
    }

    std::mutex mutex;
    // The maps point at these strings. Appending to a deque leaves its elements in place, whereas
    // a growing vector would move them.
    std::deque<CGxString> texts;
    std::unordered_map<CGxString, const CGxString*, HashOfKey, SameKey> byKey;
    std::unordered_map<CGxString, const CGxString*, HashOfText> results; ///< by the whole text that was asked for
};

CGxLocalizationDictionary::CGxLocalizationDictionary() : mTables(std::make_unique<STables>()) {}

CGxLocalizationDictionary::~CGxLocalizationDictionary() = default;

CGxLocalizationDictionary* CGxLocalizationDictionary::poGetInstance() {
    // Never destroyed: other objects of the process may still report an error while they are.
    static auto* const instance = new CGxLocalizationDictionary;
    return instance;
}

const CGxString& CGxLocalizationDictionary::sLocalize(const CGxString& text) {
    const std::optional<SGxKeyText> asked = GxSplitKeyText(text);
    if (!asked) return text;

    const std::lock_guard lock(mTables->mutex);
    // Finds by the whole text, so two texts with the same key but different defaults each get
    // their own placeholder check.
    if (const auto known = mTables->results.find(text); known != mTables->results.end()) return *known->second;
    const auto entry = mTables->byKey.find(CGxString(asked->key));
    const bool usable = entry != mTables->byKey.end() && PlaceholdersAgree(asked->text, *entry->second);
    // Without a usable translation the default is stored under the key, replacing an entry whose
    // placeholders disagree.
    const CGxString& result = usable ? *entry->second : mTables->Store(asked->key, asked->text);
    mTables->results.emplace(text, &result);
    return result;
}

void CGxLocalizationDictionary::LocalizeQuotedKeys(CGxString& text) {
    CGxString done;
    // This view refers to text, which therefore must not change until the loop is done.
    std::string_view rest = text;
    for (size_t opening; (opening = rest.find(kQuotedKeyStart)) != kNone;) {
        const size_t closing = FindClosingQuote(rest, opening);
        // A literal that is never closed stays in the text as it is.
        if (closing == kNone) break;
        CGxString literal(rest.substr(opening + 1, closing - opening - 1));
        literal.bReplace("\\\"", "\"");
        done += rest.substr(0, opening);
        // sLocalize takes the mutex itself, so it must not be held here.
        done += sLocalize(literal);
        rest.remove_prefix(closing + 1);
    }
    // An unchanged length means that no literal was cut out, and text keeps its content.
    if (rest.size() == text.nGetLength()) return;
    done += rest;
    text = std::move(done);
}

bool CGxLocalizationDictionary::bLoad(const CGxString& path) {
    // Reading comes before the lock and the clearing, so an unreadable file leaves the current
    // dictionary in use and lookups are not held up.
    const auto entries = GxReadDictionaryFile(path);
    if (!entries) return false;

    const std::lock_guard lock(mTables->mutex);
    // Earlier answers go as well, or texts asked for before would keep their old translation.
    mTables->results.clear();
    mTables->byKey.clear();
    mTables->texts.clear();
    for (const SGxDictionaryEntry& entry : *entries) mTables->Store(entry.key, entry.text);
    return true;
}

CGxString CGxLocalizationDictionary::sGetLocalizedFileNameKey(const CGxString& path) {
    return QuotedKey("LocalizedFileNames", sGxGetFileNamePart(path));
}

CGxString CGxLocalizationDictionary::sGetLocalizedFolderNameKey(const CGxString& path) {
    return QuotedKey("LocalizedFolderNames", sGxGetLastPathComponent(path));
}

CGxString CGxLocalizationDictionary::sGetFallbackLanguage(const CGxString& locale) {
    constexpr std::pair<const char*, const char*> kFallbacks[] = {
        {"fr_CA", "fr_FR"}, {"fr_MA", "fr_FR"}, {"es_MX", "es_ES"}};
    for (const auto& [regional, language] : kFallbacks)
        if (bGxEqualNoCase(locale, regional)) return language;
    // This also answers a locale that is itself a fallback, such as fr_FR.
    return "en_US";
}
