#pragma once

#include "foundation/GxTime.h"
#include "services/GxByteSink.h"

#include <optional>
#include <string>

/** A regular file, read and written at a position of its own. Seeking costs nothing.
 *
 *  A file opened unbuffered for reading goes around the system's cache whenever the address, the count and the position
 *  of a read are all whole sectors, and through the cache for any other read. One thread uses it at a time. */
class CGxFile : public CGxByteSink {
public:
    enum EAccess : uint32_t { kRead = 0, kReadWrite = 1 };
    enum EDisposition : uint32_t { kOpenExisting = 0, kCreateAlways = 1 };

    CGxFile();
    ~CGxFile() override;
    CGxFile(const CGxFile&) = delete;
    CGxFile& operator=(const CGxFile&) = delete;

    /// Closes what was open. An existing file opened for writing stands at its end. For writing, `bUnbuffered` means
    /// that every write waits for the disk. Where the file system cannot go around its cache, the file opens with it.
    bool bOpen(const CGxString& sPath, EAccess eAccess = kRead, EDisposition eDisposition = kOpenExisting,
               bool bUnbuffered = false);
    void Close();
    bool bIsOpen() const { return mDescriptor >= 0; }
    /// Whether reads of whole sectors go around the cache.
    bool bIsUnbuffered() const { return mUnbuffered; }

    /// Answers how many bytes were read: fewer than asked for at the end of the file or at an error.
    uint64_t nRead(void* pvData, uint64_t nCount);
    /// One read of the system that goes on where the last transfer ended, whatever seek came since, and with or without
    /// the cache as that one did. The position moves by the count.
    uint64_t nReadDirect(void* pvData, uint64_t nCount);
    /// Reads up to and with the next line feed, and drops carriage returns. False when the file has nothing more.
    bool bReadLine(CGxString& sLine, bool bStripNewline);

    uint64_t nWrite(const void* pvData, uint64_t nCount) override;
    /// Writes line breaks as CR LF.
    bool bWriteLine(const CGxString& sText, bool bNewline);
    /// Goes to the end and fills the file with zeros up to a multiple of 8,192 bytes.
    bool bPadToBlock();

    /// An unbuffered file refuses an offset that is not whole sectors, and answers the old position.
    uint64_t nSeek(uint64_t nOffset, EOrigin eOrigin) override;
    uint64_t nGetPosition() const override { return mPosition; }
    /// Asked of the system once after opening; from then on only this object's writes raise it.
    uint64_t nGetSize() const override;
    void QuerySize() const;
    /// The path as `bOpen` got it.
    const CGxString& sGetName() const override { return mPath; }

    /// A size that every disk's sectors divide, so no volume needs to be asked.
    static constexpr uint32_t nGetSectorSize() { return 4096; }
    /// Rounded up to whole sectors for an unbuffered file, else unchanged.
    uint64_t nAlignToSector(uint64_t nValue) const;

    /// Fetches the two times of the path. They are invalid until this succeeds, and after it failed.
    bool bGetFileTimes();
    /// The last change of the file's status: the nearest thing that every file system records.
    const CGxTime& tGetCreationTime() const { return mCreated; }
    const CGxTime& tGetModificationTime() const { return mModified; }

private:
    bool bUseCache(bool bCached);
    uint64_t nReadAt(uint64_t nPosition, void* pvData, uint64_t nCount);
    uint64_t nAdvance(uint64_t nCount);
    bool bFillReadAhead();

    CGxString mPath;
    int mDescriptor = -1;
    bool mUnbuffered = false;
    bool mDescriptorCached = true;
    uint64_t mPosition = 0;
    uint64_t mEndOfLastTransfer = 0;
    mutable std::optional<uint64_t> mSize;
    CGxTime mCreated{CGxTime::kInvalid};
    CGxTime mModified{CGxTime::kInvalid};
    /// What `bReadLine` has read of the file, and from where.
    std::string mReadAhead;
    uint64_t mReadAheadPosition = 0;
};
