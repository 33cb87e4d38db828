#include "services/GxSettingsText.h"

#include "services/GxQuotedText.h"
#include "services/GxXMLFile.h"

#include <algorithm>

namespace GxSettingsText {
namespace {

class Reader {
public:
    Reader(std::string_view text, const CGxString& rootName, const CGxIndex<IGxXMLObjectFactory, 0>& factories)
        : mRest(text), mRootName(rootName), mRootPrefix(rootName + "."), mFactories(factories) {}

    std::optional<SContent> Read() {
        if (mRest.starts_with("\xEF\xBB\xBF")) Take(3); // some editors begin a file with this mark
        for (SkipBlanksAndDeclarations(); !mRest.empty(); SkipBlanksAndDeclarations())
            if (!ReadElement(1, /*inObject=*/false)) return std::nullopt;
        IndexValues();
        return std::move(mContent);
    }

private:
    struct Value {
        uint32_t hash;
        CGxString key;
        std::string_view text;
    };

    char Peek(size_t ahead = 0) const { return ahead < mRest.size() ? mRest[ahead] : '\0'; }

    std::string_view Take(size_t count) {
        const std::string_view taken = mRest.substr(0, count);
        mRest.remove_prefix(taken.size());
        return taken;
    }

    bool Pass(std::string_view expected) { return bGxEqualNoCase(Take(expected.size()), expected); }

    /// Stays where it is when there is no such character.
    bool SkipPast(char c) {
        const size_t at = mRest.find(c);
        if (at != std::string_view::npos) Take(at + 1);
        return at != std::string_view::npos;
    }

    void SkipBlanks() { Take(mRest.find_first_not_of(CGxString::kBlanks)); }

    void SkipBlanksAndDeclarations() {
        do SkipBlanks();
        while (Peek() == '<' && (Peek(1) == '!' || Peek(1) == '?') && SkipPast('>'));
    }

    /// Empty when there is none. Objects may have dots in the names of their elements.
    std::string_view ReadName(bool inObject) {
        if (!bStartsName(Peek())) return {};
        size_t length = 1;
        while (bContinuesName(Peek(length)) || (inObject && Peek(length) == '.' && bContinuesName(Peek(length + 1))))
            ++length;
        return Take(length);
    }

    bool ReadElement(unsigned level, bool inObject) {
        if (level > kMostLevels || !Pass("<")) return false;
        SkipBlanks();
        const std::string_view name = ReadName(inObject);
        if (name.empty() || !SkipPast('>')) return false;
        if (level == 1 && !bGxEqualNoCase(name, mRootName)) return false;
        SkipBlanksAndDeclarations();

        const unsigned parentLength = mPath.nGetLength();
        if (parentLength != 0) mPath += '.';
        mPath += name;
        if (!(Peek() == '<' ? ReadGroup(name, level, inObject) : ReadValue(inObject))) return false;
        mPath.CutRight(mPath.nGetLength() - parentLength);

        if (!Pass("</") || !Pass(name)) return false;
        SkipBlanks();
        return Pass(">");
    }

    bool ReadGroup(std::string_view name, unsigned level, bool inObject) {
        IGxXMLObjectFactory* factory = inObject ? nullptr : mFactories.poFind(name);
        const std::string_view start = mRest;
        for (; Peek() == '<' && Peek(1) != '/'; SkipBlanksAndDeclarations())
            if (!ReadElement(level + 1, inObject || factory)) return false;
        if (!factory || !IsUnderRoot()) return true;
        return KeyFits() && ReadObject(*factory, start.substr(0, start.size() - mRest.size()));
    }

    bool ReadObject(IGxXMLObjectFactory& factory, std::string_view content) {
        try {
            CGxXMLFile reader;
            if (!reader.bOpen(kDeclaration + CGxString(content), /*isFile=*/false)) return false;
            SObject read{GetKey(), nullptr};
            read.object.reset(factory.poReadXML(reader));
            mContent.objects.push_back(std::move(read));
            return true;
        } catch (const CGxXMLParseError&) {
            return false;
        }
    }

    bool ReadValue(bool inObject) {
        const bool quoted = Peek() == '"';
        if (quoted) Take(1);
        const size_t length = mRest.find(quoted ? '"' : '<');
        if (length == std::string_view::npos) return false;
        const std::string_view text = Take(length);
        if (quoted) Take(1);
        SkipBlanks();

        if (inObject) return true;
        if (!IsUnderRoot() || !KeyFits()) return false;
        CGxString key = GetKey();
        mValues.push_back({mContent.values.nHashKey(key), std::move(key), text});
        return true;
    }

    bool IsUnderRoot() const { return mPath.bStartsWith(mRootPrefix, /*bCaseSensitive=*/false); }
    bool KeyFits() const { return mPath.nGetLength() - mRootPrefix.nGetLength() <= kLongestKey; }
    CGxString GetKey() const { return mPath.sMid(mRootPrefix.nGetLength()); }

    void IndexValues() {
        // In the index's own order, each value goes to its end, and none is moved.
        std::stable_sort(mValues.begin(), mValues.end(),
                         [](const Value& a, const Value& b) { return a.hash < b.hash; });
        for (const Value& read : mValues) {
            auto value = std::make_unique<CGxValue>(CGxString(), sGxUnescapeQuotes(CGxString(read.text)));
            const std::unique_ptr<CGxValue> earlier(mContent.values.poFind(read.key));
            mContent.values.bSet(read.key, value.release());
        }
    }

    std::string_view mRest;
    const CGxString& mRootName;
    const CGxString mRootPrefix;
    const CGxIndex<IGxXMLObjectFactory, 0>& mFactories;
    CGxString mPath; ///< the names of the open elements, with dots between them
    std::vector<Value> mValues;
    SContent mContent;
};

} // namespace

std::optional<SContent> Read(const CGxString& text, const CGxString& rootName,
                             const CGxIndex<IGxXMLObjectFactory, 0>& factories) {
    return Reader(text, rootName, factories).Read();
}

} // namespace GxSettingsText
