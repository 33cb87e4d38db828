#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <memory>
#include <vector>

/** What a loader or parser reports: a message with its severity, perhaps a place in a file, and the errors that explain
 *  it. The message comes localised; the words around it are localised when it is rendered. */
class CGxError {
public:
    /// Every other number is rendered as kInternalError.
    enum ESeverity : int32_t { kInformation = 0, kWarning = 1, kError = 2, kInternalError = 3 };

    /// A line or column of 0 is not given.
    CGxError(const CGxString& text, const CGxString& file, uint32_t line, uint32_t column, int32_t severity,
             const CGxString& details = CGxString());
    CGxError(const CGxString& text, int32_t severity, const CGxString& details = CGxString());
    /// The same two with a first nested error, which may be null.
    CGxError(std::unique_ptr<CGxError> nested, const CGxString& text, const CGxString& file, uint32_t line,
             uint32_t column, int32_t severity, const CGxString& details = CGxString());
    CGxError(std::unique_ptr<CGxError> nested, const CGxString& text, int32_t severity,
             const CGxString& details = CGxString());
    /// Copies the nested errors too.
    CGxError(const CGxError& other);
    CGxError& operator=(const CGxError&) = delete;

    virtual ~CGxError();
    /// A plain CGxError, also of a derived class.
    virtual std::unique_ptr<CGxError> poClone() const;
    virtual CGxString sGetText() const;
    virtual CGxString sGetFile() const;
    virtual uint32_t nGetLine() const;
    virtual uint32_t nGetColumn() const;
    /// The highest severity of this error and all that are nested in it.
    virtual int32_t nGetSeverity() const;
    /// The report with its nested errors. `isNested` leaves out the line that announces them.
    virtual CGxString sGetHTMLText(bool isNested = false) const;
    virtual CGxString sGetPlainText(uint32_t indent = 0, bool isNested = false) const;

    /// The details of this error and of the nested ones, depth first, each behind an underscore: "_A_B".
    CGxString sGetDetailsChain() const;

    /// Appends an error that explains this one. Null adds nothing.
    void AddNested(std::unique_ptr<CGxError> nested);
    uint32_t nGetNestedCount() const { return static_cast<uint32_t>(mNested.size()); }
    /// Null behind the last.
    const CGxError* poGetNested(uint32_t index) const {
        return index < mNested.size() ? mNested[index].get() : nullptr;
    }

private:
    CGxString sGetHeading() const;
    CGxString sGetPosition(const char* lineBreak, const char* beforeNumber, const char* behindNumber) const;

    CGxString mText;
    CGxString mFile;
    uint32_t mLine;
    uint32_t mColumn;
    int32_t mSeverity;
    CGxString mDetails;
    std::vector<std::unique_ptr<CGxError>> mNested;
};
