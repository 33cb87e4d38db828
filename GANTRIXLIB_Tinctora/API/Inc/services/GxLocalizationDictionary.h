#pragma once

#include "foundation/GxString.h"

#include <memory>

/** Turns key texts into the texts to show.
 *
 *  A key text carries its own default: "$$$/Errors/Expected=Expected". Keys compare without regard to case.
 *  Any thread may call every operation, but bLoad ends the life of earlier results: load before localising. */
class CGxLocalizationDictionary {
public:
    CGxLocalizationDictionary();
    ~CGxLocalizationDictionary();

    /// The dictionary of the process; never null.
    static CGxLocalizationDictionary* poGetInstance();

    /** The key's translation if its printf placeholders agree with the default's, else the default. The first default
     *  met for a key stands for all later ones. What is no key text comes back as the same object; every other result
     *  lives until the next bLoad. A result may come from a file: never use it as a printf format. */
    const CGxString& sLocalize(const CGxString& text);

    /// Replaces every key text between double quotes, and the quotes, by its localised form. \" is a quote inside it.
    void LocalizeQuotedKeys(CGxString& text);

    /** Replaces all entries by those of a file: one key text a line, perhaps between double quotes, with the escapes
     *  \n, \r, \t and \xHH. The file is UTF-8, or UTF-16 or UTF-32 with a byte order mark.
     *  False, with nothing changed, when it is unreadable, shorter than 4 bytes or longer than 200 MiB. */
    bool bLoad(const CGxString& path);

    /// A quoted key text whose default is the path's file name, or its last folder; empty when there is no such name.
    static CGxString sGetLocalizedFileNameKey(const CGxString& path);
    static CGxString sGetLocalizedFolderNameKey(const CGxString& path);

    /// The language whose dictionary stands in for `locale`: "fr_FR" for "fr_CA", and "en_US" for most.
    static CGxString sGetFallbackLanguage(const CGxString& locale);

private:
    struct STables;
    std::unique_ptr<STables> mTables;
};

/// A copy of what the dictionary of the process makes of a key text, to keep or to append to.
inline CGxString sGxLocalize(const CGxString& text) {
    return CGxLocalizationDictionary::poGetInstance()->sLocalize(text);
}
