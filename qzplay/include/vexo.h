#ifndef VEXO_H
#define VEXO_H

/*
 * The exported interface of qzplay, the play library, for programs in C and C++.
 *
 * A port is one player. It has a number from 0 to 511: VEXO_GetFreePort reserves one from 101 up, those from
 * 0 to 100 are free for callers that choose for themselves. Calls for one port wait for each other, calls for
 * several ports run side by side, and every function can be called from every thread.
 *
 * Functions that return int give 1 for success and 0 for failure unless told otherwise. After a failure
 * VEXO_GetLastErrorEx tells the reason on the same thread.
 *
 * Callbacks run on threads of the library. What they are passed is valid until they return, and `user` is the
 * value that came with the function. A callback must not wait for a thread that is inside a function for the
 * same port. A function that was taken away (NULL in its place) may still finish a call that had begun.
 */

#include <stdint.h>

#define VEXO_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Errors ---- */

enum {
    VEXO_ERROR_FAILED = 1,   /* a file, stream, sound device or recorder failed */
    VEXO_ERROR_ARGUMENT = 2, /* an argument is missing or out of range */
    VEXO_ERROR_STATE = 3,    /* not possible in the present state of the port */
    VEXO_ERROR_IN_USE = 4,   /* the port is open already, or no port is free */
    VEXO_ERROR_CLOSED = 5,   /* the port is closed */
    VEXO_ERROR_PORT = 6,     /* no such port */
    VEXO_ERROR_IN_GROUP = 7, /* the port is in the play group already */
    VEXO_ERROR_OPEN = 8,     /* the file can't be opened */
    VEXO_ERROR_NOT_SUPPORTED = 9,
    VEXO_ERROR_WINDOW = 10,           /* no such window */
    VEXO_ERROR_PLAY = 11,             /* playing did not start */
    VEXO_ERROR_SPEED = 12,            /* speeds go from 1/64 to 64 */
    VEXO_ERROR_NO_FILE = 13,          /* only for ports that play a file */
    VEXO_ERROR_STREAM_MODE = 14,      /* wrong stream mode, or not for this stream mode */
    VEXO_ERROR_NO_FRAME = 15,         /* there is no picture yet */
    VEXO_ERROR_NO_INDEX = 16,         /* the file is still being indexed */
    VEXO_ERROR_INDEX_FILLED = 17,     /* the file has an index already */
    VEXO_ERROR_POSITION = 18,         /* the position can't be told or reached */
    VEXO_ERROR_THREAD = 19,           /* the system has no thread to give */
    VEXO_ERROR_EVENT = 20,            /* the system has no event to give */
    VEXO_ERROR_SOUND_MODE = 21,       /* one port alone has the sound, or several share it: not both */
    VEXO_ERROR_SOUND_SHARED = 22,     /* the port shares the sound already; the call succeeded */
    VEXO_ERROR_SOUND_NOT_SHARED = 23, /* the port does not share the sound */
    VEXO_ERROR_FOLDER = 24,           /* the folder of a picture can't be made */
    VEXO_ERROR_WRITE = 25,            /* a file can't be made or written */
    VEXO_ERROR_NO_LAST_FRAME = 26,    /* there is no last picture to copy */
    VEXO_ERROR_JPEG = 27,             /* the picture can't be turned into a JPEG */
    VEXO_ERROR_BMP = 28,              /* … into a BMP */
    VEXO_ERROR_PICTURE_FORMAT = 29,   /* … into another format */
    VEXO_ERROR_NO_PICTURE = 30,       /* there is no picture to capture */
    VEXO_ERROR_REGION = 31,           /* a display region can't be set up */
    VEXO_ERROR_INDEX_FORMAT = 32,     /* files of this format have no index to export */
    VEXO_ERROR_NOT_RECORDING = 33,
    VEXO_ERROR_RECORD_TYPE = 34,   /* nothing records this type */
    VEXO_ERROR_RECORD_OPEN = 35,   /* the recorder can't open its file, or there is no picture of that time */
    VEXO_ERROR_FRAME_RATE = 36,    /* the frame rate is not known yet */
    VEXO_ERROR_CAPTURE = 37,       /* no sound to capture from */
    VEXO_ERROR_CAPTURE_START = 38, /* the sound capture did not start */
    VEXO_ERROR_KEY = 39,           /* the key can't be used */
    VEXO_ERROR_BUFFER_FULL = 40,   /* nothing of the data was taken: give it again later */
    VEXO_ERROR_MEMORY = 41
};

/* ---- Records ---- */

typedef struct VEXO_TIME {
    int year, month, day, hour, minute, second, millisecond;
} VEXO_TIME;

/* What the bytes of a callback are. */
enum {
    VEXO_DATA_I420 = 3,   /* a picture: all of Y, then U, then V, without gaps */
    VEXO_DATA_PCM8 = 100, /* sound in signed samples, channels in turn */
    VEXO_DATA_PCM16 = 101
};

typedef struct VEXO_FRAME_INFO {
    int width;     /* sound: channels */
    int height;    /* sound: bits a sample */
    int timeStamp; /* ms */
    int type;      /* VEXO_DATA_… */
    int frameRate; /* sound: samples a second */
} VEXO_FRAME_INFO;

/* A picture where it lies, in the planes Y, U and V, or a piece of sound. */
typedef struct VEXO_DECODE_INFO {
    int isSound;
    const unsigned char* planes[3]; /* NULL while a graphics card has the picture */
    int strides[3];                 /* bytes from row to row */
    int widths[3];
    int heights[3];
    int fullRange; /* luma from 0 to 255, not from 16 to 235 */
    int bt709;     /* the colour matrix of high definition, not that of BT.601 */
    const unsigned char* pcm;
    int pcmLength;
    int sampleRate;
    int bitsPerSample;
    int channels;
} VEXO_DECODE_INFO;

typedef struct VEXO_DECODE_FRAME {
    int number;
    VEXO_TIME time; /* on the recorder's clock */
    int timeStamp;  /* ms */
    int frameRate;
    int subType; /* pictures: 0, 8, 18 and 20 are key frames */
    int encodeType;
    int delay; /* shown pictures of a pushed stream: µs that wait behind this one */
} VEXO_DECODE_FRAME;

/* A frame before it is decoded. */
typedef struct VEXO_DEMUX_INFO {
    int type; /* 1 video, 2 sound, 3 data */
    int subType;
    int encodeType;
    int number;
    int timeStamp; /* ms */
    int width;
    int height;
    int frameRate;
    int sampleRate;
    int bitsPerSample;
    int channels;
    int drop; /* set it to anything but 0, and the frame goes no further */
} VEXO_DEMUX_INFO;

typedef struct VEXO_DEMUX_INFO_EX {
    VEXO_TIME time;             /* on the recorder's clock */
    int streamType;             /* the container or stream format */
    int encryption;             /* 0: the payload is clear */
    const unsigned char* frame; /* the payload with its headers */
    int frameLength;
} VEXO_DEMUX_INFO_EX;

/* Where a frame stands in its file. */
typedef struct VEXO_FRAME_POSITION {
    int64_t position;
    int length;
    int number;
    int time;              /* ms after the first frame */
    uint32_t absoluteTime; /* seconds since 1970, local time */
    int last;              /* 1: no frame follows */
} VEXO_FRAME_POSITION;

typedef struct VEXO_IMAGE {
    int kind; /* as it was asked for */
    const unsigned char* data;
    int size;
} VEXO_IMAGE;

/* Sound on its way to the loudspeaker, and room for what shall be heard in its place. */
typedef struct VEXO_SOUND {
    unsigned char* data;
    int length;
    int capacity;
    int sampleRate;
    int bitsPerSample;
    int channels;
} VEXO_SOUND;

/* The picture as the window will show it, to draw over. Pixels are blue, green, red and an unused byte. */
typedef struct VEXO_CANVAS {
    unsigned char* pixels;
    int width;
    int height;
    int stride; /* bytes from row to row */
} VEXO_CANVAS;

typedef struct VEXO_DECODER_INFO {
    int type;
    int value;
    const void* data;
} VEXO_DECODER_INFO;

/* Small records of analysis data, of the kinds VEXO_IVS_TRIPLE and VEXO_IVS_FIELDS. */
typedef struct VEXO_IVS_TRIPLE_DATA {
    unsigned char values[3];
} VEXO_IVS_TRIPLE_DATA;
typedef struct VEXO_IVS_FIELDS_DATA {
    uint16_t first, second;
    unsigned char third, fourth;
    uint32_t fifth;
} VEXO_IVS_FIELDS_DATA;

/*
 * A key with its companions. What a type does not use stays 0. Functions that take the record also take its
 * length: VEXO_DECRYPT_PARAM_LENGTH, whatever sizeof says.
 */
typedef struct VEXO_DECRYPT_PARAM {
    const unsigned char* key;
    int keyLength;
    const unsigned char* vector; /* initialisation vector, at most 16 bytes */
    int vectorLength;
    const unsigned char* publicKey; /* 64 bytes */
} VEXO_DECRYPT_PARAM;
#define VEXO_DECRYPT_PARAM_LENGTH 44

/*
 * Date and time in 32 bits: seconds in the bits 0 to 5, minutes 6 to 11, hours 12 to 16, day 17 to 21, month
 * 22 to 25, year minus 2000 in 26 to 31. Two of them compare as numbers.
 */
typedef uint32_t VEXO_PACKED_TIME;

/* A record on a recorder disk. */
typedef struct VEXO_FILE_INFO {
    int32_t channel;
    uint8_t type; /* 5: a snapshot */
    uint8_t isProtected;
    uint8_t bits;
    uint8_t flags;
    VEXO_PACKED_TIME startTime;
    VEXO_PACKED_TIME endTime;
    uint32_t kibibytes;
    uint32_t firstCluster;
    uint32_t indexValue;
    char devicePath[32];
    char partitionName[28];
    uint8_t unused[104];
} VEXO_FILE_INFO;

/* ---- Callbacks ---- */

/* Decoded pictures and sound. `frame` is the number of the frame. */
typedef void (*VEXO_DecCallBack)(int port, const unsigned char* data, int size, const VEXO_FRAME_INFO* info,
                                 intptr_t user, int frame);
typedef void (*VEXO_DecodeCallBack)(int port, const VEXO_DECODE_INFO* decoded, const VEXO_DECODE_FRAME* frame,
                                    intptr_t user);
typedef void (*VEXO_MultiFrameDecCallBack)(int port, int decoder, const unsigned char* data, int size,
                                           const VEXO_FRAME_INFO* info, intptr_t user, int reserved);

/* What is shown and heard. `type` is a VEXO_DATA_…, `timeStamp` in ms. */
typedef void (*VEXO_DisplayCallBack)(int port, const unsigned char* picture, int size, int width, int height,
                                     int timeStamp, int type, intptr_t user);
typedef void (*VEXO_DoubleVisibleDecCallBack)(int port, const unsigned char* picture, int size, int width,
                                              int height, const unsigned char* secondPicture, int secondSize,
                                              int secondWidth, int secondHeight, intptr_t user);
typedef void (*VEXO_AudioCallBack)(int port, const unsigned char* pcm, int size, int timeStamp, int type,
                                   intptr_t user);
/* Writes what shall be heard into target->data, at most target->capacity bytes, and its length. */
typedef void (*VEXO_DecodeDataProcessCallBack)(int port, const VEXO_SOUND* source, VEXO_SOUND* target,
                                               intptr_t user);
typedef void (*VEXO_DrawCallBack)(int port, const VEXO_CANVAS* canvas, intptr_t user);
typedef void (*VEXO_DrawCallBackEx)(int port, int region, const VEXO_CANVAS* canvas, intptr_t user);

/* The stream. */
typedef void (*VEXO_DemuxCallBack)(int port, const unsigned char* payload, int length, VEXO_DEMUX_INFO* info,
                                   const VEXO_DEMUX_INFO_EX* more, intptr_t user);
/* Little of what was pushed is left: `remaining` bytes. */
typedef void (*VEXO_SourceBufCallBack)(int port, int remaining, intptr_t user);
typedef void (*VEXO_EncTypeChangeCallBack)(int port, intptr_t user);
typedef void (*VEXO_EncTypeChangeCallBackEx)(int port, intptr_t user, int width, int height);
/* A frame could not be decrypted. */
typedef void (*VEXO_DigitalSignCallBack)(int port, int frame, int result, intptr_t user);
typedef void (*VEXO_DecInfoCallBack)(int port, const VEXO_DECODER_INFO* info, intptr_t user, int reserved);
typedef void (*VEXO_264EncodeInfoCallBack)(int port, int value, int kind, intptr_t user);

/* The file. Times are in seconds since 1970, local time; the index's progress goes to 1, percents to 100. */
typedef void (*VEXO_FileRefCallBack)(int port, intptr_t user);
typedef void (*VEXO_FileRefCallBackEx)(int port, int result, intptr_t user);
typedef void (*VEXO_FileIndexProgressCallBack)(int port, float progress, intptr_t user);
typedef void (*VEXO_FileTimeDoneCallBack)(int port, uint32_t startTime, uint32_t endTime, intptr_t user);
typedef void (*VEXO_PercentCallBack)(int port, int percent, intptr_t user);
typedef void (*VEXO_AnalyzePositionCallback)(int port, const VEXO_FRAME_POSITION* position, intptr_t user);
typedef void (*VEXO_FileInfoFrameCallback)(int port, const VEXO_IMAGE* image,
                                           const VEXO_FRAME_POSITION* position, intptr_t user);
/*
 * The file has been played to its end. May call every function for its port. Other threads wait with theirs
 * until it returns, so that none of it runs once the port is closed.
 */
typedef void (*VEXO_FileEndCallBack)(int port, intptr_t user);

/* What recorders put beside picture and sound. */
typedef void (*VEXO_OSDInfoCallBack)(int port, int value, int kind, intptr_t user);
typedef void (*VEXO_FishEyeInfoCallBack)(int port, const int values[9], intptr_t user);
typedef void (*VEXO_MultiSensorCallBack)(int port, int sensors, int first, int second, int value1, int value2,
                                         intptr_t user);
typedef void (*VEXO_DataCallBack)(int port, const unsigned char* data, int length, intptr_t user);
typedef void (*VEXO_GPSCallBack)(const unsigned char* data, int length, intptr_t user);
/*
 * While one of these is set, frames go to it and nowhere else. `result` is 0 or 1 for frames that tell
 * whether the picture is genuine, else -1. The length comes twice.
 */
typedef void (*VEXO_WaterMarkCallBack)(const unsigned char* data, int result, int length, int lengthToo,
                                       int type, intptr_t user);
typedef void (*VEXO_WaterMarkCallBackEx)(int port, const unsigned char* data, VEXO_PACKED_TIME time,
                                         int result, int length, int lengthToo, int type, intptr_t user);
/*
 * Results of video analysis. `frame` is the number of the picture they belong to. `detail` is the kind again;
 * for VEXO_IVS_TRIPLE and VEXO_IVS_FIELDS it is the address of their record.
 */
enum { VEXO_IVS_TRIPLE = 11, VEXO_IVS_FIELDS = 12 };
typedef void (*VEXO_IVSCallBack)(const unsigned char* data, int kind, int length, int frame, intptr_t detail,
                                 intptr_t user);

/* Recording. */
enum { VEXO_CONVERT_FRAME_RATE = 1, VEXO_CONVERT_PICTURE_SIZE = 2 };
/*
 * The stream has changed in a way that the file being written can't follow. To go on in another file, write
 * its name into name[512] and 1 into *newFile.
 */
typedef void (*VEXO_ConvertCallBack)(int port, int change, intptr_t user, int* newFile, char* name);
typedef void (*VEXO_RecordDataCallBack)(int port, const unsigned char* data, int length, int64_t position,
                                        intptr_t user);
typedef void (*VEXO_SegmentRecordCallBack)(int port, const char* file, int64_t size, intptr_t user);

/*
 * A decryption of the caller's own, for streams whose encryption the library does not know. The library
 * copies the table; its functions must stay valid as long as the process plays. Each port that meets such a
 * stream calls Initialise, Open, then Decrypt for every frame, and at its end Close and Release, all from its
 * own threads: with several ports, calls for different handles come at the same time.
 */
typedef struct DecryptHook {
    /* The encryption method served, 4 or more, as the frames of the stream name it. */
    int (*Type)(void);
    /* Above 0: ready. */
    int (*Initialise)(void);
    void (*Release)(void);
    /* What the other two get as their first argument. NULL: not possible now, the frame is dropped. */
    void* (*Open)(void);
    /*
     * Decrypts in place. The encrypted part begins offset bytes into the payload and always lies within it.
     * length holds the length of the payload; it may be made smaller. Above 0: done. Else the frame is
     * dropped.
     */
    int (*Decrypt)(void* handle, unsigned char* payload, int* length, int offset, int encryptedLength);
    void (*Close)(void* handle);
} DecryptHook;

/* ---- Library and ports ---- */

/* 34244596 for version 3.42.2.44596. */
VEXO_API int VEXO_GetSdkVersion(void);

/* A VEXO_ERROR_…: why the last failed call of this thread failed. 0 when none has failed yet. */
VEXO_API int VEXO_GetLastErrorEx(void);
/* Always 0: use VEXO_GetLastErrorEx. */
VEXO_API int VEXO_GetLastError(int port);

/*
 * Reserves the lowest free port from 101 up. It stays reserved until it is closed: VEXO_ReleasePort does not
 * give it back.
 */
VEXO_API int VEXO_GetFreePort(int* port);
/* Does nothing and returns 1. */
VEXO_API int VEXO_ReleasePort(int port);

/*
 * Which lines the log gets: 0 none, 1 fatal (the start value), 2 errors, 3 warnings, 4 every call, 5 also
 * every piece of data, 6 the same. The log stands in the folder vexosdk_log beside the library. The key
 * loglevel in the section [DEBUG] of a file PlayConfig.ini there sets another start value.
 * Returns the length of the line that it logs, 0 when the level leaves that out.
 */
VEXO_API int VEXO_SetPrintLogLevel(int level);

/* These need no preparation here: 1, and nothing happens. */
VEXO_API int VEXO_InitDDraw(uintptr_t window);
VEXO_API int VEXO_RealeseDDraw(void);
/* Always 0. */
VEXO_API int VEXO_GetCaps(void);

/* ---- Recorder disks ---- */

/*
 * These have no port and store no error. Disks are numbered from 0, in the order of the computer's drives.
 * Call VEXO_InitDisk first, and again when a disk was plugged in or out; records that are open stay open.
 */

/* Looks for recorder disks; returns how many there are. */
VEXO_API int VEXO_InitDisk(void);
/* Gives a disk back to the computer: everything on it is lost. Nothing happens unless confirm is 1. */
VEXO_API int VEXO_FormatDisk(int disk, int confirm);

/*
 * Lists the records of all disks that end at `start` or later and begin before `end`, by start time. `type`
 * is the type of the records, -1 for all. `count` holds the room in `records` and becomes the number written.
 * 0: there are some. 5: there are none. The last three arguments mean nothing.
 */
VEXO_API int VEXO_QueryFileList(int type, VEXO_PACKED_TIME start, VEXO_PACKED_TIME end, uint32_t* count,
                                VEXO_FILE_INFO* records, int unused1, int unused2, int unused3);

/* What recorders keep beside the records, as they wrote it. */
typedef struct VEXO_TAG_INFO {
    uint8_t head[32];
    uint8_t text[256];
} VEXO_TAG_INFO;
#define VEXO_CHANNEL_INFO_LENGTH 0x100000 /* for each partition */
#define VEXO_EVENT_RECORD_LENGTH 0x80000

/* Returns the number of tags written, at most `capacity`. */
VEXO_API int VEXO_QueryTagInfo(int disk, VEXO_TAG_INFO* tags, uint32_t capacity);
/*
 * Writes VEXO_CHANNEL_INFO_LENGTH bytes for each partition of the disk that has such a table, of which there
 * are at most 34, usually up to 4. Returns their number in units of 512 bytes.
 */
VEXO_API int VEXO_QueryChannelInfo(int disk, void* channels);
/*
 * Writes the events that a record brings along, at most VEXO_EVENT_RECORD_LENGTH bytes. A record without any
 * leaves `events` as it is. Always 1.
 */
VEXO_API int VEXO_QueryEventRecord(const char* path, void* events);
/* Always 1, and writes nothing. */
VEXO_API int VEXO_GetDriveSpaceInfo(uint32_t* total, uint32_t* free);

/*
 * Makes an object that is used through an interface of its own. Known is VEXO_FILE_READER_ID: a reader of
 * records, see FileReader.h.
 */
#define VEXO_FILE_READER_ID \
    { 0xD2, 0x2A, 0x3B, 0xB7, 0x36, 0x3E, 0xDA, 0x46, 0x8A, 0x1C, 0x7E, 0x3D, 0xFD, 0xFE, 0x35, 0xD2 }
VEXO_API int VEXO_CreateInstance(const uint8_t id[16], void** object);
/* Ends such an object; NULL is fine. */
VEXO_API void VEXO_Release(void* object);

#ifdef __cplusplus
}
#endif

#endif
