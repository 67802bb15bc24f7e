#ifndef QZPLAY_FILE_READER_H
#define QZPLAY_FILE_READER_H

/*
 * Reads records on recorder disks as files. VEXO_CreateInstance makes such an object for
 * VEXO_FILE_READER_ID, VEXO_Release ends it; between them one thread at a time uses it:
 *
 *   C++:  qzplay::IFileImpl* reader;   reader->OpenEx(path, 1, nullptr);
 *   C:    VEXO_FileReader* reader;     reader->calls->OpenEx(reader, path, 1, NULL);
 *
 * This object only reads. Open and Write always answer 0, and Seek counts from the start of the file alone:
 * with another `whence` than 0 it fails.
 *
 * A record's path is "/mnt/" and eight pieces: disk, partition, date, channel, time span, type, size in KiB,
 * and number with an extension, such as
 * "/mnt/PhysicalDrive0/PhysicalDrive0-0/2024-03-15/001/09.00.00-09.10.00/video/20480/17.zav".
 */

#include <stdint.h>

/* Times in seconds since 1970, 0 where unknown. */
typedef struct VEXO_FileStat {
    int64_t created;
    int64_t modified;
    int64_t size;
} VEXO_FileStat;

#ifdef __cplusplus

namespace qzplay {

/* What VEXO_CreateInstance makes. */
class IInstance {
public:
    virtual ~IInstance() = default;
};

/* Gets the index that a record brings along, while the record is being opened: it may read and seek. */
class IFileIndexListener {
public:
    virtual ~IFileIndexListener() = default;
    virtual void OnIndexDataInfo(const uint8_t* data, uint32_t length, uint64_t fileSize) = 0;
};

/* The order of these functions is fixed: programs that were built earlier call them. */
class IFileImpl : public IInstance {
public:
    /* Mode 1 reads, 2 writes. 0 is failure here and below. */
    virtual int Open(const char* path, int mode) = 0;
    virtual int Close() = 0;
    virtual int GetStat(VEXO_FileStat* stat) = 0;
    /* The bytes moved; 0 at the end of the file and for a place that can't be read. */
    virtual int Read(void* buffer, int length) = 0;
    virtual int Write(const void* buffer, int length) = 0;
    /* From the start with 0, from here with 1; 2 counts back from the end. */
    virtual int Seek(int64_t offset, int whence) = 0;
    virtual int OpenEx(const char* path, int mode, IFileIndexListener* /*listener*/) {
        return Open(path, mode);
    }
};

}  // namespace qzplay

#else

typedef struct VEXO_FileReader VEXO_FileReader;

/* The same functions in the same order. */
struct VEXO_FileReaderCalls {
    void (*reserved[2])(void);
    int (*Open)(VEXO_FileReader* reader, const char* path, int mode);
    int (*Close)(VEXO_FileReader* reader);
    int (*GetStat)(VEXO_FileReader* reader, VEXO_FileStat* stat);
    int (*Read)(VEXO_FileReader* reader, void* buffer, int length);
    int (*Write)(VEXO_FileReader* reader, const void* buffer, int length);
    int (*Seek)(VEXO_FileReader* reader, int64_t offset, int whence);
    int (*OpenEx)(VEXO_FileReader* reader, const char* path, int mode, void* listener);
};
struct VEXO_FileReader {
    const struct VEXO_FileReaderCalls* calls;
};

#endif

#endif
