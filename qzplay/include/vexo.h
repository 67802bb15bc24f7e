#ifndef VEXO_H
#define VEXO_H

/*
 * The exported interface of qzplay, the play library, for programs in C and C++. The smallest player:
 *
 *     int port = VEXO_CreateFile("/videos/record.zav");
 *     if (port == 0 || !VEXO_Play(port, window)) printf("error %d\n", VEXO_GetLastErrorEx());
 *     ...
 *     VEXO_DestroyFile(port);
 *
 * `scripts/build release -- qzplay` makes build/release/qzplay/libqzplay.so. A program is linked with it so:
 *
 *     cc player.c -I qzplay/include -L build/release/qzplay -lqzplay -Wl,-rpath,$PWD/build/release/qzplay
 *
 * A port is one player. It has a number from 0 to 511: VEXO_GetFreePort reserves one from 101 up, those from
 * 0 to 100 are free for callers that choose for themselves. Calls for one port wait for each other, calls for
 * several ports run side by side, and every function can be called from every thread.
 *
 * Functions that return int give 1 for success and 0 for failure unless told otherwise. After a failure
 * VEXO_GetLastErrorEx tells the reason on the same thread. Settings by number and those of the decoder store
 * none when they are refused: it then tells of an earlier failure.
 *
 * Windows are those of the X server that DISPLAY names, by their ids, whoever made them. A new one must have
 * reached the server before the library gets it: call XSync first. Where one is closed, its port plays on
 * unseen.
 *
 * Callbacks run on threads of the library. What they are passed is valid until they return, and `user` is the
 * value that came with the function. A function that was taken away (NULL in its place) may still finish a
 * call that had begun.
 *
 * VEXO_Stop and other functions wait for callbacks of their port that still run. A callback that calls a
 * function for its port at that moment waits for its turn, and both wait for ever; so they do where a
 * callback waits for a lock that the other thread holds. Leave control to threads of your own. Questions that
 * wait for no turn are safe in every callback: VEXO_QueryInfo and those from VEXO_GetPlayPos to
 * VEXO_GetPictureSize.
 *
 * Only the callback for the end of a file may close its port. Others get VEXO_ERROR_STATE; so do those for
 * frames that are not shown yet when they stop it. All may end the process with exit().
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

/*
 * Time stamps are those of the stream, in ms. Recorders count 16 bits: after 65,535 they begin anew with 0.
 * Pictures without a container have none: theirs are all 0.
 */

/*
 * A date by its fields, as the clock of the recorder showed it.
 *
 * Where a date is a number of seconds since 1970, localtime turns that into the fields. One hour a year it
 * can't: when summer time begins on this computer, the hour that is left out has the numbers of the one
 * behind it, but recorders may have gone through it. These functions tell dates by their fields:
 *
 *     the times of a file, and VEXO_FRAME_POSITION     VEXO_GetFrameDate
 *     the picture that is shown                        VEXO_QueryInfo with VEXO_QUERY_TIME
 *     the part that VEXO_SetPercentCallBack plays      VEXO_SetPlayRange
 */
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
    /* How wide and high all of the picture is to be shown, in whatever measure: 16 and 9, say. 0 where the
     * stream doesn't tell, or its pixels are square. */
    int shapeWidth;
    int shapeHeight;
} VEXO_DECODE_INFO;

/* What `encodeType` says of a picture. Three numbers stand for H.264, whoever sent it: they are all the same.
 */
enum {
    VEXO_VIDEO_MPEG4 = 1,
    VEXO_VIDEO_H264 = 2,
    VEXO_VIDEO_H264_HIGH = 4,
    VEXO_VIDEO_H264_OTHER = 8,
    VEXO_VIDEO_MJPEG = 3,
    VEXO_VIDEO_MPEG2 = 9,
    VEXO_VIDEO_SVAC = 11,
    VEXO_VIDEO_H265 = 12,
    VEXO_VIDEO_SVAC2 = 13
};
/* And of a piece of sound, for which the same numbers mean something else. */
enum {
    VEXO_AUDIO_PCM8 = 7,
    VEXO_AUDIO_PCM16 = 12,
    VEXO_AUDIO_PCM16_OTHER = 16,
    VEXO_AUDIO_G711U = 10,
    VEXO_AUDIO_G711U_OTHER = 22,
    VEXO_AUDIO_G711A = 14,
    VEXO_AUDIO_AAC = 26,
    VEXO_AUDIO_G726_40 = 27, /* kbit/s */
    VEXO_AUDIO_G726_32 = 28,
    VEXO_AUDIO_G726_24 = 29,
    VEXO_AUDIO_G726_16 = 30,
    VEXO_AUDIO_MP2 = 31,
    VEXO_AUDIO_MP3 = 33,
    VEXO_AUDIO_OPUS = 38
};
/* What `streamType` says of the stream. Numbers above 128 are formats of other recorders. */
enum {
    VEXO_FORMAT_PS = 7,
    VEXO_FORMAT_ZAV = 8,
    VEXO_FORMAT_ASF = 9,
    VEXO_FORMAT_TS = 12,
    VEXO_FORMAT_AVI = 14,
    VEXO_FORMAT_MP4 = 15,
    VEXO_FORMAT_WAV = 17,
    VEXO_FORMAT_FLV = 18,
    VEXO_FORMAT_MPEG4 = 21, /* from here on pictures without a container */
    VEXO_FORMAT_H264 = 22,
    VEXO_FORMAT_H265 = 23,
    VEXO_FORMAT_MPEG2 = 25,
    VEXO_FORMAT_SVAC = 26
};

typedef struct VEXO_DECODE_FRAME {
    int number;
    VEXO_TIME time; /* on the recorder's clock */
    int timeStamp;  /* ms */
    int frameRate;
    int subType;    /* pictures: 0, 8, 18 and 20 are key frames */
    int encodeType; /* VEXO_VIDEO_… or VEXO_AUDIO_… */
    int delay;      /* shown pictures of a pushed stream: µs that wait behind this one */
} VEXO_DECODE_FRAME;

/* A frame before it is decoded. */
typedef struct VEXO_DEMUX_INFO {
    int type; /* 1 video, 2 sound, 3 data */
    int subType;
    int encodeType; /* VEXO_VIDEO_… or VEXO_AUDIO_… */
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
    int streamType;             /* VEXO_FORMAT_… */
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

/* The planes Y, U and V of a picture in memory. */
typedef struct VEXO_YUV_FRAME {
    const unsigned char* planes[3];
    int strides[3]; /* bytes from row to row */
    int widths[3];
    int heights[3];
    int fullRange; /* as in VEXO_DECODE_INFO */
    int bt709;
    VEXO_TIME time; /* on the recorder's clock */
} VEXO_YUV_FRAME;

/* From the left and upper edge up to the right and lower one, in pixels. */
typedef struct VEXO_RECT {
    int left, top, right, bottom;
} VEXO_RECT;
typedef struct VEXO_SIZE {
    int width, height;
} VEXO_SIZE;

/* Type VEXO_DECODER_SCENE: `value` are the kinds found, and `data` is an SvacExtData; VEXO_DECODER_SCENE2: a
   Svac2ExtensionRecord. */
typedef struct VEXO_DECODER_INFO {
    int type;
    int value;
    const void* data;
} VEXO_DECODER_INFO;
#define VEXO_DECODER_SCENE 11
#define VEXO_DECODER_SCENE2 13

/* What a camera tells about the scene beside its SVAC pictures. Only what `kinds` names is new. */
#define VEXO_SCENE_TIME 0x2
#define VEXO_SCENE_PLATE 0x20
#define VEXO_SCENE_CARD 0x40
#define VEXO_SCENE_PERIMETER 0x80
#define VEXO_SCENE_WIFI 0x100
#define VEXO_SCENE_BLOCK 0x1000
typedef struct VEXO_SCENE_ADDRESS {
    unsigned char address[6];
    uint16_t value;
} VEXO_SCENE_ADDRESS;
typedef struct VEXO_SCENE_BLOCK_DATA {
    uint16_t value;
    unsigned char bytes[256];
} VEXO_SCENE_BLOCK_DATA;
typedef struct SvacExtData {
    uint32_t kinds; /* VEXO_SCENE_... */
    struct {
        int year; /* 0: month and day aren't told */
        int month, day, hour, minute, second, fraction, last;
    } time;
    int plateCount;
    unsigned char plates[20][32];
    int cardCount;
    unsigned char cards[20][182]; /* 164 bytes are told of each */
    uint32_t blockMask;           /* bit 0 to 2: which blocks are new */
    VEXO_SCENE_BLOCK_DATA blocks[3];
    struct {
        int fields[8]; /* as coded: two bytes, three bits, four numbers, four bits */
        int ruleCount;
        int rules[32][11];
    } perimeter;
    int addressCount;
    VEXO_SCENE_ADDRESS addresses[100];
} SvacExtData;

/* The same beside SVAC2 pictures. Fields without a name stand in the order of the stream. */
#define VEXO_SCENE2_TIME 0x1
#define VEXO_SCENE2_POSITION 0x2
#define VEXO_SCENE2_ANALYSIS 0x4
#define VEXO_SCENE2_TEXT 0x8
typedef struct VEXO_SCENE2_REGION {
    unsigned char flags[3];
    uint16_t values[4];
} VEXO_SCENE2_REGION;
typedef struct VEXO_SCENE2_REGIONS {
    int count;
    VEXO_SCENE2_REGION entries[255];
} VEXO_SCENE2_REGIONS;
typedef struct VEXO_SCENE2_TEXTS {
    int count;
    struct {
        uint16_t id;
        unsigned char length;
        char text[256];
    } entries[255];
} VEXO_SCENE2_TEXTS;
typedef struct Svac2ExtensionRecord {
    uint32_t kinds; /* VEXO_SCENE2_... */
    struct {
        unsigned char id, hour, minute, second;
        uint16_t fraction;
        int year; /* 0: month and day aren't told */
        unsigned char month, day;
    } time;
    struct {
        unsigned char id;
        struct {
            unsigned char sign, degrees;
            uint32_t fraction;
        } places[2];
        int16_t height;
        unsigned char speed;
        uint16_t direction;
        unsigned char last;
    } position;
    struct {
        uint16_t id;
        unsigned char times[4][5];
        int itemCount;
        struct {
            unsigned char type, form;
            uint16_t length;
            unsigned char bytes[256]; /* of items that aren't taken apart below */
        } items[63];

        uint32_t types; /* bit k - 1: an item of type k was taken apart */
        struct {
            uint16_t values[3];
            uint32_t number;
            unsigned char flags[5];
        } summary; /* type 1 */
        struct {
            int count;
            struct {
                uint16_t values[4];
                unsigned char id, kind;
                unsigned char details[2]; /* of kind 3 */
                uint16_t motion[4];       /* 0 where it isn't told */
            } entries[255];
        } objects;                  /* type 2 */
        VEXO_SCENE2_TEXTS texts[2]; /* types 3 and 4 */
        struct {
            int count;
            struct {
                uint16_t id;
                unsigned char value;
            } entries[255];
        } numbers; /* type 5 */
        struct {
            int count;
            struct {
                unsigned char flags[4];
                uint32_t values[2];
            } entries[255];
        } counters;                     /* type 6 */
        VEXO_SCENE2_REGIONS regions[6]; /* types 7 to 12 */
        struct {
            uint32_t numbers[2];
            uint16_t values[5];
            unsigned char flags[10];
            uint16_t more[3];
            unsigned char last;
        } vehicle; /* type 13 */
    } analysis;
    struct {
        unsigned char fields[10];
        uint32_t value;
        unsigned char length;
        char text[244];
    } text;
} Svac2ExtensionRecord;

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
    const unsigned char* vector; /* the id by which frames name the key */
    int vectorLength;
    const unsigned char* publicKey; /* 64 bytes */
} VEXO_DECRYPT_PARAM;
#define VEXO_DECRYPT_PARAM_LENGTH 44

/*
 * Date and time in 32 bits: seconds in the bits 0 to 5, minutes 6 to 11, hours 12 to 16, day 17 to 21, month
 * 22 to 25, year minus 2000 in 26 to 31. Two of them compare as numbers.
 */
typedef uint32_t VEXO_PACKED_TIME;

/* What VEXO_QueryInfo tells of the picture that is shown, and the type that it writes. */
enum {
    VEXO_QUERY_TIME = 1,          /* int[6]: year, month, day, hour, minute, second of the recorder's clock */
    VEXO_QUERY_FRAME_RATE = 2,    /* int */
    VEXO_QUERY_FRAME = 3,         /* VEXO_FRAME_STATE */
    VEXO_QUERY_FRAME_NUMBER = 4,  /* int, as the stream counts */
    VEXO_QUERY_TIME_EX = 5,       /* VEXO_TIME_STATE */
    VEXO_QUERY_SECONDS = 6,       /* int: seconds since 1970, local time; years after 2037 count as 2037 */
    VEXO_QUERY_PLAYED_FRAMES = 7, /* int */
    VEXO_QUERY_TIME_STAMP = 8     /* int, ms */
};
typedef struct VEXO_FRAME_STATE {
    int timeStamp; /* ms */
    int number;
    int width;
    int height;
    int frameRate;
    int encodeType; /* VEXO_VIDEO_… */
} VEXO_FRAME_STATE;
typedef struct VEXO_TIME_STATE {
    VEXO_TIME time;
    int timeStamp; /* ms */
    int number;
} VEXO_TIME_STATE;

/*
 * A record on a recorder disk. VEXO_OpenFile plays it by the path
 *     /mnt/devicePath/partitionName/date/channel/time/type/kibibytes/firstCluster.zav
 * whose date, channel, time and type are for people alone: any text will do.
 */
typedef struct VEXO_FILE_INFO {
    int32_t channel; /* from 0 on */
    uint8_t type;    /* 5: a snapshot */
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
/* A frame could not be decrypted. Its time passes without a picture. */
typedef void (*VEXO_DigitalSignCallBack)(int port, int frame, int result, intptr_t user);
typedef void (*VEXO_DecInfoCallBack)(int port, const VEXO_DECODER_INFO* info, intptr_t user, int reserved);
typedef void (*VEXO_264EncodeInfoCallBack)(int port, int value, int kind, intptr_t user);

/*
 * The file. Times are in seconds since 1970, local time; the index's progress goes to 1, percents to 100. -1
 * tells of a place that can't be read; play goes on behind it. Where no 100 follows that, the rest of the
 * file is lost, as when its disk was taken away: the port comes to an end, but its position stays where it
 * was. Places that were left out of the index already are told once, right before the 100.
 */
typedef void (*VEXO_FileRefCallBack)(int port, intptr_t user);
/* `result` 0: nothing that plays was found in the file. To open it and to play it succeeds all the same. */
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
 * Tell whether a record is as its recorder wrote it. While one of these is set, frames go to it and nowhere
 * else, each with a `type` that says what was found. The length comes twice, and the time is 0 until a frame
 * tells it.
 *
 * Only pushed streams are held against their check values, and damaged frames of theirs come, too. So push
 * the bytes of a file to check it, from its first frame on. Of one that VEXO_OpenFile has opened nobody
 * checks anything: its pictures and sound come with VEXO_WATERMARK_NO_VALUE.
 */
enum {
    VEXO_WATERMARK_UNKNOWN = 0, /* cut off where the record begins or ends; or its format can't be checked */
    VEXO_WATERMARK_SOUND = 1,
    VEXO_WATERMARK_MARK = 2,      /* such a text or picture was changed */
    VEXO_WATERMARK_DATA = 3,      /* the frame was changed */
    VEXO_WATERMARK_LOSS = 4,      /* pictures before this one are missing */
    VEXO_WATERMARK_TRAILER = 6,   /* the frame that ends here has lost its beginning */
    VEXO_WATERMARK_ENCRYPTED = 7, /* sound, but it can't be decrypted */
};
/*
 * Their `result`. Nobody can tell whether a picture or sound without a check value was changed: its type is
 * that of a sound one. A record is as its recorder wrote it only if none of them has VEXO_WATERMARK_NO_VALUE.
 */
enum {
    VEXO_WATERMARK_TEXT = 0,    /* was put beside the record to mark it */
    VEXO_WATERMARK_PICTURE = 1, /* so was this */
    VEXO_WATERMARK_FRAME = -1,
    VEXO_WATERMARK_NO_VALUE = -2, /* picture or sound without a check value, with one of an unknown kind, or
                                     of a file that is played */
    VEXO_WATERMARK_BESIDE = -3,   /* has none, either, and needs none */
    VEXO_WATERMARK_HOLE = -4 /* zeros stand in its place, or before it, as rescue tools leave them where a
                                disk couldn't be read, or the record begins with what is no frame: whatever
                                the type, nobody needs to have changed it */
};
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

/* How play goes. Times are in microseconds. */
enum {
    VEXO_STATISTIC_INPUT_INTERVAL = 1, /* between two pushes of data */
    VEXO_STATISTIC_STAMP_INTERVAL = 3, /* between the time stamps of two pictures */
    VEXO_STATISTIC_DECODE_TIME = 4,
    VEXO_STATISTIC_SHOW_INTERVAL = 5, /* between two shown pictures */
    VEXO_STATISTIC_RENDER_TIME = 6,
    /* A frame is damaged, or its key is wrong; the value is below 0. Decoding goes on. */
    VEXO_STATISTIC_DECODE_ERROR = 1000
};
typedef void (*VEXO_StatisticCallBack)(int port, int kind, int value, intptr_t user);

/* Recording. */
enum { VEXO_CONVERT_FRAME_RATE = 1, VEXO_CONVERT_PICTURE_SIZE = 2, VEXO_CONVERT_TIME = 3 };
/*
 * The pictures that are recorded have another size or rate from now on. To go on in another file, write its
 * name into name[512] and 1 into *newFile; else nothing more is recorded. Without this function the same file
 * goes on.
 *
 * VEXO_CONVERT_TIME: they were recorded at another time than the file can tell, behind a long pause or when
 * the recorder's clock had been set. Here the same file goes on unless there is another name.
 */
typedef void (*VEXO_ConvertCallBack)(int port, int change, intptr_t user, int* newFile, char* name);
typedef void (*VEXO_RecordDataCallBack)(int port, const unsigned char* data, int length, int64_t position,
                                        intptr_t user);
typedef void (*VEXO_SegmentRecordCallBack)(int port, const char* file, int64_t size, intptr_t user);
typedef int (*VEXO_LeadInCallBack)(const unsigned char* frames, int length, intptr_t user);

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
 * Reserves the lowest free port from 101 up. It stays reserved until it is closed, or a VEXO_OpenFile or
 * VEXO_OpenStream for it fails: VEXO_ReleasePort does not give it back.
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
 * These have no port and, but for VEXO_FormatDisk, store no error. Disks are numbered from 0, in the order of
 * the computer's drives. Call VEXO_InitDisk first, and again when a disk was plugged in or out; records that
 * are open stay open.
 *
 * VEXO_InitDisk can write to a disk: where its partition table or a superblock is damaged, the sound copy
 * that the disk has of it is put in its place. A write-protected disk or image is read just as well, and
 * stays as it was.
 *
 * VEXO_InitDisk numbers the disks anew. A disk's devicePath stays, and no other disk ever gets it while the
 * program runs: a record's path leads to the disk that was listed, or nowhere.
 */

/* Looks for recorder disks; returns how many there are. */
VEXO_API int VEXO_InitDisk(void);

/* A recorder disk that VEXO_InitDisk found. */
typedef struct VEXO_DISK_INFO {
    char device[4096];   /* what the system calls it, such as "/dev/sdb", or the path of an image */
    char model[128];     /* the file name of an image */
    char devicePath[32]; /* as in VEXO_FILE_INFO */
    int64_t size;        /* bytes */
    int records;         /* VEXO_RECORDS_... */
} VEXO_DISK_INFO;
/* How many of a disk's records VEXO_QueryFileList gives. */
enum {
    VEXO_RECORDS_NONE = 0, /* the lists on the disk are of unknown make, or none can be read */
    VEXO_RECORDS_SOME = 1, /* something on the disk is damaged: there may be more */
    VEXO_RECORDS_ALL = 2,
    VEXO_RECORDS_ALL_WITHOUT_END = 3 /* all, but the end of the disk can't be reached, nor what lies there */
};
/* 0 when there is no such disk. */
VEXO_API int VEXO_GetDiskInfo(int disk, VEXO_DISK_INFO* info);
/*
 * The number of the disk that has this devicePath, or had it until it was unplugged: what comes back gets a
 * new one. -1 when it isn't there.
 */
VEXO_API int VEXO_FindDisk(const char* devicePath);

/* A drive on which VEXO_InitDisk found no recorder disk. */
typedef struct VEXO_DRIVE_INFO {
    char device[4096];
    char model[128];
    int error; /* why it can't be read, an errno: EACCES when this user may not. 0: it is something else */
    char group[64]; /* with EACCES: whose members may read it; empty when nobody else may */
    int named;      /* 1 when VAULTINE_DISKS names it, 0 for the computer's own */
} VEXO_DRIVE_INFO;
/* As `error`: it was a recorder's disk, and a PC has made partitions over it. The records may still be there.
 */
#define VEXO_DRIVE_PARTITIONED (-1)
/* Writes at most `capacity` of them, and returns how many there are: up to 32. */
VEXO_API int VEXO_QueryOtherDrives(VEXO_DRIVE_INFO* drives, uint32_t capacity);
/* What this computer has on one of them, which it also tells where the drive can't be read. */
enum {
    VEXO_USE_NONE = 0,       /* nothing that is known */
    VEXO_USE_PARTITIONS = 1, /* partitions that a PC has made: seldom a recorder's disk */
    VEXO_USE_OWN = 2         /* it is mounted or part of a volume, as a whole or in parts */
};
VEXO_API int VEXO_GetDriveUse(const char* device);

/*
 * Gives a disk back to the computer: it counts as empty then, and no search finds it. Its recordings stay on
 * it, and may be recovered, until something is written over them. Nothing happens unless confirm is 1.
 * VEXO_ERROR_WRITE: it broke off, and records may be lost. With other errors the disk is as it was.
 * VEXO_ERROR_OPEN: this user may not write to it.
 */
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
 * Makes an object that is used through an interface of its own. Known are VEXO_FILE_READER_ID, a reader of
 * records, see FileReader.h, VEXO_FISHEYE_ID, which flattens single pictures, see Fisheye.h, and
 * VEXO_RECORD_CHECK_ID, which tells what is missing in a record, see RecordCheck.h.
 */
#define VEXO_FILE_READER_ID \
    { 0xD2, 0x2A, 0x3B, 0xB7, 0x36, 0x3E, 0xDA, 0x46, 0x8A, 0x1C, 0x7E, 0x3D, 0xFD, 0xFE, 0x35, 0xD2 }
#define VEXO_FISHEYE_ID \
    { 0xE3, 0x9D, 0x68, 0xE7, 0x8D, 0x96, 0x91, 0x47, 0x91, 0x6C, 0xB4, 0x72, 0x25, 0x17, 0xA9, 0x55 }
#define VEXO_RECORD_CHECK_ID \
    { 0x9E, 0xA0, 0xCD, 0x0C, 0x33, 0x44, 0x00, 0x7A, 0x58, 0x17, 0xA1, 0x94, 0x1B, 0x5B, 0xC8, 0x94 }
VEXO_API int VEXO_CreateInstance(const uint8_t id[16], void** object);
/* Ends such an object; NULL is fine. */
VEXO_API void VEXO_Release(void* object);

/* ---- Playing files ---- */

/*
 * Opens a file, a record on a recorder disk ("/mnt/...") or a file on a storage server ("efs://..."). Its
 * index is built from now on, while it plays already: VEXO_SetFileRefCallBackEx tells when it is complete.
 * Callbacks for the file are set before it is opened, or they may miss that. What was set on the port stays
 * until it is closed. A file that still grows ends where it ended when it was opened. Pipes are refused.
 *
 * Where it fails, the port is free again, as if it had been closed: its callbacks and settings are gone, and
 * others may get its number. Reserve a port anew for the next file, and set all anew.
 */
VEXO_API int VEXO_OpenFile(int port, const char* path);
/*
 * When a file without dates was recorded, such as an AVI file. Set before it is opened, its pictures have
 * dates for all functions and in play groups. Those of other files stay as they are. NULL: unknown.
 */
VEXO_API int VEXO_SetFileStart(int port, const VEXO_TIME* start);
VEXO_API int VEXO_CloseFile(int port);
/* The same with a free port: returns the port, or 0. */
VEXO_API int VEXO_CreateFile(const char* path);
VEXO_API int VEXO_DestroyFile(int port);

/*
 * Plays into a window, which the picture always fills. 0 plays without one, as fast as possible: all pictures
 * are decoded, but only some count as shown. -1 plays without one in time. A port that plays already goes on
 * at normal speed where it is. A pause ends with it, also one from before: pause behind it.
 */
VEXO_API int VEXO_Play(int port, uintptr_t window);
VEXO_API int VEXO_Stop(int port);
VEXO_API int VEXO_Pause(int port, int pause);
/*
 * From 1/64 to 64 times as fast; the next two double and halve it. A real-time stream keeps its own pace:
 * there these, too, return 1 and change nothing.
 */
VEXO_API int VEXO_SetPlaySpeed(int port, float speed);
VEXO_API int VEXO_Fast(int port);
VEXO_API int VEXO_Slow(int port);
/* So many pictures a second. */
VEXO_API int VEXO_ChangeRate(int port, int rate);
/* 0 forward, 1 backward. Fails when play has that direction already. */
VEXO_API int VEXO_SetPlayDirection(int port, int direction);
/*
 * Pause, and show the next picture or the one before. They return when it is shown. VEXO_ERROR_STATE, and
 * play goes on: it would never be, as inside a callback for frames, pictures or sound, or while a recording
 * or a watermark function gets all that comes. VEXO_ERROR_NO_FRAME: there is no other picture.
 */
VEXO_API int VEXO_OneByOne(int port);
VEXO_API int VEXO_OneByOneBack(int port);
VEXO_API int VEXO_BackOne(int port); /* the same */
VEXO_API int VEXO_Back(int port);    /* not supported */

/*
 * Where play is in a file, and how it gets elsewhere: from 0 to 1, in milliseconds, by the number of the
 * picture, by the recorder's clock, by bytes. Seeks find exactly that picture and return at once.
 *
 * VEXO_SetCurrentFrameNum and VEXO_GetCurrentFrameNum count from 0, as pictures lie in the file. Where B
 * pictures are among them they are shown in another order: 42, 43, 44 can be the pictures 44, 42, 43 on the
 * screen.
 */
VEXO_API int VEXO_SetPlayPos(int port, float position);
VEXO_API int VEXO_SetPlayedTimeEx(int port, int time);
VEXO_API int VEXO_SetCurrentFrameNum(int port, int number);
VEXO_API int VEXO_SetPlayedAbsTime(int port, const VEXO_TIME* time);
VEXO_API int VEXO_SetPlayPosByFileOffset(int port, int64_t offset);
VEXO_API float VEXO_GetPlayPos(int port);
/*
 * Cameras may take a picture every few seconds or minutes, which counts until the next one is due. 1: seeks
 * by the recorder's clock lead to the picture that the camera had at that time, in play groups, too. 0, as at
 * first: to the next one, as they do where the recording paused.
 */
VEXO_API int VEXO_SeekToShown(int port, int on);
/*
 * Whether the camera had a picture at that time, so that the recording didn't pause. VEXO_ERROR_NO_INDEX: the
 * index doesn't tell yet.
 */
VEXO_API int VEXO_HasPictureAt(int port, const VEXO_TIME* time);
/*
 * Whether what was sought last is still to come. It isn't any more in the callback that gets its picture, or
 * its sound where a file has no pictures.
 */
VEXO_API int VEXO_IsSeeking(int port);
VEXO_API int VEXO_GetPlayedTime(int port);   /* seconds */
VEXO_API int VEXO_GetPlayedTimeEx(int port); /* ms */
VEXO_API int VEXO_GetFileTime(int port);     /* seconds */
/*
 * What the recorder's clock showed when a picture of the file was taken. 0 is the first one, -1 the last:
 * these two are known when VEXO_FileTimeDoneCallBack comes, others with the file's index.
 */
VEXO_API int VEXO_GetFrameDate(int port, int number, VEXO_TIME* time);
VEXO_API int VEXO_GetPlayedFrames(int port);
VEXO_API int VEXO_GetFileTotalFrames(int port);
VEXO_API int VEXO_GetCurrentFrameNum(int port);

VEXO_API int VEXO_GetCurrentFrameRate(int port);
VEXO_API float VEXO_GetCurrentFrameRateEx(int port);
VEXO_API int VEXO_GetRealFrameBitRate(int port, double* bitRate); /* units of 1024 bits a second */
VEXO_API int VEXO_GetPictureSize(int port, int* width, int* height);
/* Writes what `type`, a VEXO_QUERY_..., stands for, and its size into *returned, which can be NULL. */
VEXO_API int VEXO_QueryInfo(int port, int type, void* buffer, int size, int* returned);

/*
 * The key frame from which a picture decodes, and the one after it. `kind` 1: value is a picture's number, 2:
 * milliseconds. Behind the last key frame there is none, and the second function gives the last one again:
 * who goes from one to the next ends where the position stays the same.
 */
VEXO_API int VEXO_GetKeyFramePos(int port, int value, int kind, VEXO_FRAME_POSITION* position);
VEXO_API int VEXO_GetNextKeyFramePos(int port, int value, int kind, VEXO_FRAME_POSITION* position);
/* The same by the recorder's clock; *time becomes that of the key frame. */
VEXO_API int VEXO_GetKeyFramePosByAbsTime(int port, VEXO_TIME* time, VEXO_FRAME_POSITION* position);
VEXO_API int VEXO_GetNextKeyFramePosByAbsTime(int port, VEXO_TIME* time, VEXO_FRAME_POSITION* position);

/*
 * The index of a file, to be kept beside it. With a NULL buffer *size becomes the size needed, else the size
 * written. Given back before VEXO_OpenFile, it spares the search. The short one tells the same in a tenth of
 * the room: the whole one of a day has more than a gigabyte. The last one has the key frames alone.
 */
VEXO_API int VEXO_GetRefValue(int port, void* buffer, int* size);
VEXO_API int VEXO_GetShortRefValue(int port, void* buffer, int* size);
VEXO_API int VEXO_GetIRefValue(int port, void* buffer, int* size);
VEXO_API int VEXO_SetRefValue(int port, const void* buffer, int size);

/* Tells the place of every frame to the function of VEXO_SetAnalyzePositionCallback. `search` is not used. */
VEXO_API int VEXO_StartFileFrameDetect(int port, const void* search);
VEXO_API int VEXO_StopFileFrameDetect(int port);

/* ---- Playing pushed streams ---- */

/*
 * `bufferSize`: how many bytes may wait to be played. The header is not needed and can be NULL. The first
 * data show which container or codec the stream has, which holds until it is closed, also behind VEXO_Flush:
 * where another one follows, nothing of that plays before the stream is closed and opened again. Where it
 * fails, the port is free again, as with VEXO_OpenFile.
 */
VEXO_API int VEXO_OpenStream(int port, const void* header, int headerSize, int bufferSize);
VEXO_API int VEXO_OpenStreamEx(int port, const void* header, int headerSize, int bufferSize);
VEXO_API int VEXO_CreateStream(int bufferSize); /* returns a port, or 0 */
VEXO_API int VEXO_CloseStream(int port);
VEXO_API int VEXO_CloseStreamEx(int port);
VEXO_API int VEXO_DestroyStream(int port);
/*
 * 0, the start value: a real-time stream, played a short time after it comes. 1: a stream that is pushed as
 * fast as the port takes it, with speeds, both directions and seeks as far as the buffer reaches. Before
 * play.
 */
VEXO_API int VEXO_SetStreamOpenMode(int port, int mode);
VEXO_API int VEXO_GetStreamOpenMode(int port); /* -1 for a file */

/*
 * Any piece of the stream. VEXO_ERROR_BUFFER_FULL: nothing was taken, give it again later.
 *
 * 1 says that the data were taken, not that they play. A stream is one of VEXO_FORMAT_…: RTP packets don't
 * play, nor do units of H.264 and H.265 without start codes (00 00 00 01) before them. Sound needs a
 * container: G.711 that is pushed beside bare pictures isn't heard.
 */
VEXO_API int VEXO_InputData(int port, const void* data, int size);
/* The same, also while the port doesn't play yet. */
VEXO_API int VEXO_InputVideoData(int port, const void* data, int size);
VEXO_API int VEXO_InputAudioData(int port, const void* data, int size);

/* Drops all that was pushed and not shown yet. */
VEXO_API int VEXO_Flush(int port);
/* What waits: 1 and 2 bytes of the stream, 3 pictures, 4 pieces of sound. The second one drops it. */
VEXO_API int VEXO_GetBufferValue(int port, int type);
VEXO_API int VEXO_ResetBuffer(int port, int type);
VEXO_API int VEXO_GetSourceBufferRemain(int port); /* bytes */
VEXO_API int VEXO_ResetSourceBuffer(int port);
/* Called when less than a quarter of the buffer is left to play. `threshold` and `reserved` are not used. */
VEXO_API int VEXO_SetSourceBufCallBack(int port, int threshold, VEXO_SourceBufCallBack function,
                                       intptr_t user, void* reserved);

/*
 * How far a real-time stream may be behind, in ms: play begins when `start` waits, slows down below `slow`,
 * hurries above `fast`, and takes nothing more above `failed`. That becomes 8 times `fast` with the first
 * picture. While the port records, all is taken: play leaves out what would be too much, and goes on with a
 * key frame.
 */
VEXO_API int VEXO_SetPlayMethod(int port, int start, int slow, int fast, int failed);
/* `delay` to begin with, `threshold` before it hurries. 0 and 0 are the usual; with 1 and 1 nothing waits. */
VEXO_API int VEXO_SetDelayTime(int port, int delay, int threshold);
VEXO_API int VEXO_AdjustFluency(int port, int level); /* the same, in steps of 40 ms */
VEXO_API int VEXO_SetCacheMode(int port, int mode);   /* 0: a stream of mode 1 keeps nothing for going back */
VEXO_API int VEXO_SetAudioPlayMethod(int port, int clearTime); /* ms that sound of a talk may wait */
VEXO_API int VEXO_SetDisplayBuf(int port, int count);          /* pictures decoded ahead, 2 to 12 */

VEXO_API int VEXO_ResetSourceBufFlag(int port); /* not supported */
VEXO_API int VEXO_GetDisplayBuf(int port);      /* not supported */

/* ---- Callbacks of a port. NULL takes one away ---- */

VEXO_API int VEXO_SetDecCallBack(int port, VEXO_DecCallBack function);
VEXO_API int VEXO_SetDecCallBackEx(int port, VEXO_DecCallBack function, intptr_t user);
VEXO_API int VEXO_SetDecodeCallBack(int port, VEXO_DecodeCallBack function, intptr_t user);
VEXO_API int VEXO_SetMultiFrameDecCallBack(int port, VEXO_MultiFrameDecCallBack function, intptr_t user);
/* Which of them get decoded frames: 1 pictures, 2 sound, 3 both. */
VEXO_API int VEXO_SetDecCBStream(int port, int stream);

VEXO_API int VEXO_SetDisplayCallBack(int port, VEXO_DisplayCallBack function, intptr_t user);
VEXO_API int VEXO_SetVisibleDecCallBack(int port, VEXO_DecCallBack function, intptr_t user);
VEXO_API int VEXO_SetVisibleDecodeCallBack(int port, VEXO_DecodeCallBack function, intptr_t user);
/* While VEXO_FisheyeSecondRegion shows a second picture. */
VEXO_API int VEXO_SetDoubleVisibleDecCallBack(int port, VEXO_DoubleVisibleDecCallBack function,
                                              intptr_t user);
VEXO_API int VEXO_SetAudioCallBack(int port, VEXO_AudioCallBack function, intptr_t user);
/* `type` 1: the function changes sound before it is heard, until play stops. */
VEXO_API int VEXO_SetDecodeDataProcessCallBack(int port, int type, VEXO_DecodeDataProcessCallBack function,
                                               intptr_t user);
/* Draw over the pictures of the port's window, or of one region. */
VEXO_API int VEXO_RigisterDrawFun(int port, VEXO_DrawCallBack function, intptr_t user);
VEXO_API int VEXO_RigisterDrawFunEx(int port, int region, VEXO_DrawCallBackEx function, intptr_t user);

VEXO_API int VEXO_SetDemuxCallBack(int port, VEXO_DemuxCallBack function, intptr_t user);
VEXO_API int VEXO_SetEncTypeChangeCallBack(int port, VEXO_EncTypeChangeCallBack function, intptr_t user);
VEXO_API int VEXO_SetEncTypeChangeCallBackEx(int port, VEXO_EncTypeChangeCallBackEx function, intptr_t user);
VEXO_API int VEXO_SetDigitalSignCallBack(int port, VEXO_DigitalSignCallBack function, intptr_t user);
VEXO_API int VEXO_SetDecInfoCallBack(int port, VEXO_DecInfoCallBack function, intptr_t user);
/* Not called yet: no decoder here tells that about itself. */
VEXO_API int VEXO_Set264EncodeInfoCallBack(int port, VEXO_264EncodeInfoCallBack function, intptr_t user);

VEXO_API int VEXO_SetFileRefCallBack(int port, VEXO_FileRefCallBack function, intptr_t user);
VEXO_API int VEXO_SetFileRefCallBackEx(int port, VEXO_FileRefCallBackEx function, intptr_t user);
VEXO_API int VEXO_SetFileIndexProgressCallBack(int port, VEXO_FileIndexProgressCallBack function,
                                               intptr_t user);
VEXO_API int VEXO_SetFileTimeDoneCallBack(int port, VEXO_FileTimeDoneCallBack function, intptr_t user);
VEXO_API int VEXO_SetFileEndCallBack(int port, VEXO_FileEndCallBack function, intptr_t user);
/*
 * Plays a part of the file, from one second to another, and tells how much of that was read. The last second
 * is played, too; there play ends. Seconds are those that VEXO_FileTimeDoneCallBack was told: since 1970, or
 * from the beginning of a file without dates. 0 and 0 are the whole file. Any other part needs the file's
 * index; when there is nothing in it, all stays as it was.
 */
VEXO_API int VEXO_SetPercentCallBack(int port, int from, int to, VEXO_PercentCallBack function,
                                     intptr_t user);
/* Chooses such a part by the recorder's clock, for the function that is set. 0: nothing was recorded then. */
VEXO_API int VEXO_SetPlayRange(int port, const VEXO_TIME* from, const VEXO_TIME* to);
VEXO_API int VEXO_SetAnalyzePositionCallback(int port, VEXO_AnalyzePositionCallback function, intptr_t user);
/* Not available yet. `kind` is a VEXO_PICTURE_... */
VEXO_API int VEXO_SetFileInfoFrameCallback(int port, VEXO_FileInfoFrameCallback function, int kind,
                                           intptr_t user);

VEXO_API int VEXO_SetOSDInfoCallBack(int port, VEXO_OSDInfoCallBack function, intptr_t user);
VEXO_API int VEXO_SetFishEyeInfoCallBack(int port, VEXO_FishEyeInfoCallBack function, intptr_t user);
VEXO_API int VEXO_SetMultiSensorCallBack(int port, VEXO_MultiSensorCallBack function, intptr_t user);
VEXO_API int VEXO_SetDataCallBack(int port, VEXO_DataCallBack function, intptr_t user);
VEXO_API int VEXO_SetGPSCallBack(int port, VEXO_GPSCallBack function, intptr_t user);
VEXO_API int VEXO_SetIVSCallBack(int port, VEXO_IVSCallBack function, intptr_t user);
VEXO_API int VEXO_SetWaterMarkCallBack(int port, VEXO_WaterMarkCallBack function, intptr_t user);
VEXO_API int VEXO_SetWaterMarkCallBackEx(int port, VEXO_WaterMarkCallBackEx function, intptr_t user);

/* One function a port. It goes with the port, as all others do. */
VEXO_API int VEXO_SetStatisticCallBack(int port, VEXO_StatisticCallBack function, intptr_t user);

/*
 * Messages to a window: the file has ended, the picture has another size. They come as client messages of the
 * type "VEXO_MESSAGE" with five 32-bit values: message, port, 0, port, 0.
 */
VEXO_API int VEXO_SetFileEndMsg(int port, uintptr_t window, unsigned message);
VEXO_API int VEXO_SetEncChangeMsg(int port, uintptr_t window, unsigned message);

VEXO_API int VEXO_SetVerifyCallBack(int port, unsigned from, unsigned to, void (*function)(void),
                                    intptr_t user);                                       /* not supported */
VEXO_API int VEXO_SetMultiFrameCallBack(int port, void (*function)(void), intptr_t user); /* not supported */

/* ---- Decoding ---- */

/*
 * Decoder: 1 software, 2 hardware, 3 hardware that shows its pictures, 4 media library. Renderer: 1 the
 * simplest one, 2 and 3 one that can do all that is told of regions; so does 4, for want of its own. 0 leaves
 * it as it is.
 */
VEXO_API int VEXO_SetEngine(int port, int decodeType, int renderType);
/* At least so many; -1 for a number below 0. */
VEXO_API int VEXO_SetDecodeThreadNum(int port, int threads);
/* For decoders that have a choice; those there are have none. */
VEXO_API int VEXO_SetDecodeStrategy(int port, int strategy);
VEXO_API int VEXO_ChooseFrame(int port, int frame);
/* 0 pictures by their intervals, 1 led by the sound. */
VEXO_API int VEXO_SetAVSyncType(int port, int type);
/*
 * What is left out when play is faster than decoding: 0 nothing, 1 all but key frames when it is very fast, 2
 * all but key frames, 3 and 4 as many pictures as it takes.
 */
VEXO_API int VEXO_EnableLargePicAdjustment(int port, unsigned mode);
/*
 * How fast the port could play with all pictures, by what reading and decoding them has taken lately; 0 while
 * nobody knows. Whoever holds it back changes nothing. While key frames alone are shown it is found out anew
 * every few seconds.
 */
VEXO_API float VEXO_GetPossibleSpeed(int port);
VEXO_API int VEXO_SetPrivacyRecover(int port, int on); /* not supported */
/*
 * Settings by their number. For 1154 to 1156, 1159, 2177 and 8359 there are functions of their own. The
 * others:
 *
 * - 258, 0: a picture no longer stays for those that are missing before it, too. Until play stops.
 * - 641, 0: a pushed stream ends here for now. Without that its last pictures never come, for more could
 * follow.
 * - 641, 1: drops all that was pushed, as VEXO_Flush does.
 */
VEXO_API int VEXO_SetInt32(int port, int id, int value);
VEXO_API int VEXO_GetInt32(int port, int id, int* value);

/* The key of an encrypted record, before it is opened or while it plays. */
VEXO_API int VEXO_SetSecurityKey(int port, const void* key, int length);
/*
 * `type` 1: the key alone; 2: a key of up to 32 bytes with an id of up to 16; 3: a key that decrypts others
 * in the stream; 4 to 7: a key of at least 16 bytes for frames encrypted with SM4, with an id of up to 20.
 * Without an id it serves the frames that name none of the others.
 */
VEXO_API int VEXO_SetSecurityKeyEx(int port, int type, const VEXO_DECRYPT_PARAM* param, int length);
VEXO_API int VEXO_SetDecodeKey(int port, const char* key, int length);
/*
 * For all ports that begin a stream from now on. One table a method, of which there are up to 8: the last one
 * holds. VEXO_ERROR_ARGUMENT: the table lacks something.
 */
VEXO_API int VEXO_Register3rdDecryptHook(const DecryptHook* hook);
/* Not available yet: keys from a server that manages them. */
VEXO_API int VEXO_InitThirdPartyLibrary(int port, const char* server, int serverPort, const char* mac);

/* ---- Display ---- */

/* Shows the last picture again, on a thread of the library: they don't wait for functions that draw. */
VEXO_API int VEXO_RefreshPlay(int port);
VEXO_API int VEXO_RefreshPlayEx(int port, int region); /* the same, whatever the region */

/*
 * Shows a part of the picture in a window of its own, which it fills; NULL is the whole picture. `region` is
 * a number from 0 to 63 that the caller chooses. Region 0 is the window of VEXO_Play: with it the port zooms
 * in. With `enable` 0 a region ends; all do when play stops. VEXO_ERROR_WINDOW: no such window.
 */
VEXO_API int VEXO_SetDisplayRegion(int port, int region, const VEXO_RECT* source, uintptr_t window,
                                   int enable);
/*
 * Fills a part of the window, in its pixels. What lies around it stays as it is. Renderer 1 always fills the
 * window.
 */
VEXO_API int VEXO_SetDisplayRegionEx(int port, int region, const VEXO_RECT* source,
                                     const VEXO_RECT* destination, uintptr_t window, int enable);

/*
 * These change the pictures that are decoded from now on, in all regions, callbacks and picture files and in
 * recordings that are encoded anew, until the port is closed. Colours go from 0 to 128; 64 is as recorded.
 */
VEXO_API int VEXO_SetColor(int port, int region, unsigned brightness, unsigned contrast, unsigned saturation,
                           unsigned hue);
VEXO_API int VEXO_GetColor(int port, int region, int* brightness, int* contrast, int* saturation, int* hue);
/* 0 to 3 right angles clockwise, from the next key frame on; -1: as the recorder says. */
VEXO_API int VEXO_SetRotateAngle(int port, int angle);
/* 1: raises the contrast of the luma a little. */
VEXO_API int VEXO_SetPicQuality(int port, int high);
VEXO_API int VEXO_GetPictureQuality(int port, int* high);
/* Larger pictures get this size; 0 and 0: none do. */
VEXO_API int VEXO_ResolutionScale(int port, int width, int height);

/*
 * Fills the region's window with a colour, each part from 0 to 255. Every region of the port is left in the
 * one given last. Not with renderer 1.
 */
VEXO_API int VEXO_CleanScreen(int port, float red, float green, float blue, float alpha, int region);

/*
 * For renderers that can do it. There is none yet: they succeed, and nothing changes. What they return for a
 * value is 0.
 */
VEXO_API int VEXO_VerticalSyncEnable(int port, int enable);
VEXO_API int VEXO_AntiAliasEnable(int port, int enable);
VEXO_API int VEXO_ViewResolutionChanged(int port, int width, int height, int region);
VEXO_API int VEXO_Scale(int port, float scale, int region);
VEXO_API int VEXO_Translate(int port, float x, float y, int region);
VEXO_API int VEXO_SetIdentity(int port, int region); /* neither scaled nor translated */
VEXO_API double VEXO_GetScale(int port, int region);
VEXO_API double VEXO_GetTranslateX(int port, int region);
VEXO_API double VEXO_GetTranslateY(int port, int region);
VEXO_API int VEXO_SetViewProportion(int port, float proportion, int region); /* always 0 */
/* The view of a fisheye picture in space. */
VEXO_API int VEXO_SetStereoPerspectiveFovy(int port, int region, float fovy);
VEXO_API int VEXO_SetStereoEyeMoveDistance(int port, int region, int axis, float distance);
VEXO_API int VEXO_SetStereoRotate(int port, int region, float x, float y, float z);
VEXO_API int VEXO_SetStereoView(int port, int region, float x, float y);
VEXO_API int VEXO_SetStereoViewMode(int port, int region, int mode);
VEXO_API int VEXO_SetCalibratMode(int port, int mode);

/* ---- Effects on pictures ---- */

/*
 * They show at once, also while paused, in all windows and in the callbacks for shown pictures; not in
 * picture files and recordings. They stay until the port is closed.
 */

/*
 * Parts that shall not be recognised. The function names them for each picture, again and again for one that
 * stays. Blocks have a side of `blockSize` pixels, raised to a multiple of 4. A region may reach beyond the
 * picture. The mosaic ends when play stops.
 */
typedef struct VEXO_MOSAIC {
    int blockSize;
    int count;
    VEXO_RECT regions[32];
} VEXO_MOSAIC;
typedef void (*VEXO_MosaicCallBack)(int port, int frame, VEXO_MOSAIC* mosaic, intptr_t user);
enum {
    VEXO_MOSAIC_SHOWN = 1,      /* as the other effects */
    VEXO_MOSAIC_EVERYWHERE = 2, /* also in picture files and in recordings that are encoded anew */
};
/*
 * Takes the place of the one before. With VEXO_MOSAIC_EVERYWHERE the function can also run on the caller's
 * thread, within this one and within those that step, seek and take pictures.
 */
VEXO_API int VEXO_StartMosaic(int port, int type, VEXO_MosaicCallBack function, intptr_t user);
VEXO_API int VEXO_StopMosaic(int port);

/*
 * The whole picture and enlarged areas of it, side by side in one picture of the same size. 0 ends it. The
 * modes:
 *   1  four quarters: the picture, then 3 areas
 *   2  5 areas to the right of the picture and below it, which has two thirds of width and height
 *   3  2 areas below the picture; an empty one leaves its place to the other
 *   4  as 1, with more room for the picture
 *   5  as 2, with 6 areas
 *   6  as 3, divided at the height of the first area's upper edge
 */
VEXO_API int VEXO_SplitProc(int port, int mode);
/* As many areas as the mode has. Until then, and while one of them leaves the picture, it stays whole. */
VEXO_API int VEXO_SplitProcUpdate(int port, const VEXO_RECT* areas);

/*
 * Fog. `light` is its brightness, from 1 to 255; with 0, with `autoLight` and until it is told, it is looked
 * for in each picture. `autoRun` isn't read.
 */
VEXO_API int VEXO_StartDeHaze(int port);
VEXO_API int VEXO_SetDehazeParams(int port, int light, int autoLight, int autoRun);
VEXO_API int VEXO_StopDeHaze(int port);
/* Soft edges. `level` is 0, which changes nothing, to 6; another call changes it. `mode` isn't read. */
VEXO_API int VEXO_StartEdgeEnhance(int port, int level, int mode);
VEXO_API int VEXO_StopEdgeEnhance(int port);
/* A shaking camera. Where it turns slowly the picture follows. */
VEXO_API int VEXO_StartVideoStable(int port);
VEXO_API int VEXO_StopVideoStable(int port);

/* ---- Text on pictures ---- */

/*
 * Becomes a part of the pictures that are decoded from now on, and of the one that stands there while paused:
 * also in picture files and in recordings that are encoded anew. It stays until the port is closed; NULL
 * takes it away. Texts are UTF-8. VEXO_ERROR_OPEN: the font file can't be read.
 */

enum { VEXO_OSD_TIME_LINE = 1, VEXO_OSD_FREE_TEXT = 2, VEXO_OSD_CLOCK = 4 };
/* In white, as large as it suits the picture. Needs the file qzplay.font in the folder of the library. */
typedef struct VEXO_OSD_TEXT {
    int parts;          /* VEXO_OSD_…, added up; 0 takes the text away */
    char timeLine[128]; /* in the lower right corner, a line for each part between dashes */
    char text[128];     /* in the lower left corner */
    VEXO_TIME base;     /* what the clock in the upper right corner shows on the first picture */
} VEXO_OSD_TEXT;
VEXO_API int VEXO_SetYUVOSDInfo(int port, const VEXO_OSD_TEXT* text);

enum { VEXO_OSD_LEFT = 0, VEXO_OSD_CENTRE = 1, VEXO_OSD_RIGHT = 2 };
typedef struct VEXO_OSD_ITEM {
    int x, y; /* of the upper edge, in pixels */
    unsigned char red, green, blue;
    unsigned char alignment; /* what stands at x: a VEXO_OSD_… */
    int angle;               /* in degrees, clockwise around x, y */
    const char* text;
    int fontSize; /* from 1 to 144; 24 is clearest */
} VEXO_OSD_ITEM;
typedef struct VEXO_OSD_ITEMS {
    const char* fontFile; /* qzplay.font, or another one of its kind */
    int count;            /* up to 32 */
    const VEXO_OSD_ITEM* items;
} VEXO_OSD_ITEMS;
VEXO_API int VEXO_SetYUVOSDInfoEx(int port, const VEXO_OSD_ITEMS* items);

/* ---- Fisheye pictures ---- */

/*
 * The round picture of a camera that sees a half sphere, as flat views that can be turned and zoomed. The
 * lens has its circle in the middle of the picture, as large as there is room, and the same distance for each
 * degree.
 *
 *   VEXO_StartFisheye(port);
 *   VEXO_FISHEYE_PARAM views = {.mainMountMode = VEXO_MOUNT_CEILING, .mainCalibrateMode = 7};
 *   VEXO_OptFisheyeParams(port, VEXO_FISHEYE_SET, &views);
 *
 * VEXO_SetFishEyeInfoCallBack tells which records are such: the third value isn't 0.
 */
enum { VEXO_MOUNT_CEILING = 1, VEXO_MOUNT_WALL = 2, VEXO_MOUNT_FLOOR = 3 };
enum { VEXO_FISHEYE_SET = 0, VEXO_FISHEYE_GET = 1, VEXO_FISHEYE_VIEWS = 9 };

/* Angles are in 128ths of a degree. */
typedef struct VEXO_FISHEYE_VIEW {
    int panorama;    /* 0: a flat view, as an ordinary camera has it */
    VEXO_RECT place; /* in the picture that is made */
    int pan;   /* to the right, for someone who stands there; 0 is the upper edge of a picture taken from
                  the ceiling, the lower edge of one from the floor, and where a camera on a wall looks */
    int tilt;  /* above the horizon */
    int angle; /* from the left to the right edge */
} VEXO_FISHEYE_VIEW;

/*
 * Views by `mainCalibrateMode`; a panorama has a row of its own:
 *   1              the picture as recorded
 *   3, 4           a panorama             5   two, each of one half
 *   19, 9, 7, 13   1, 2, 4, 9 flat views  8   4
 *   21, 10, 12     a panorama above 2, 3, 4 flat views
 *   11, 14         a panorama above 3, 8
 *   26 to 30       views in space: not available, the picture stays as recorded
 */
typedef struct VEXO_FISHEYE_PARAM {
    int mainMountMode; /* a VEXO_MOUNT_… */
    int mainCalibrateMode;
    /* Of the picture that is made, up to 16384 x 16384; 0 x 0 keeps the one before. It can become smaller. */
    VEXO_SIZE output;
    /* What follows is only told. */
    VEXO_SIZE source;
    int count;
    VEXO_FISHEYE_VIEW views[VEXO_FISHEYE_VIEWS];
} VEXO_FISHEYE_PARAM;

enum {
    VEXO_EPTZ_ZOOM_IN = 1, /* the target, by `value` */
    VEXO_EPTZ_ZOOM_OUT = 2,
    VEXO_EPTZ_DOWN = 3, /* the pictures of all views, by the angle `value`; also the next four */
    VEXO_EPTZ_UP = 4,
    VEXO_EPTZ_LEFT = 5,
    VEXO_EPTZ_RIGHT = 6,
    VEXO_EPTZ_ROTATE = 13, /* clockwise around the middle, where the panorama is above it: to the right */
    VEXO_EPTZ_MOVE = 32,   /* the picture of the target, as far as x and y say */
};
typedef struct VEXO_FISHEYE_EPTZ {
    int command; /* a VEXO_EPTZ_…; 0 does nothing */
    int target;  /* index of a flat view, panoramas not counted */
    int value;
    int x, y; /* in 8191ths of width and height of the picture that is made */
} VEXO_FISHEYE_EPTZ;

VEXO_API int VEXO_StartFisheye(int port);
/* Types and channels aren't read. The picture becomes no larger than `largest`; without it 1280 x 1024. */
typedef struct VEXO_FISHEYE_CHANNELS VEXO_FISHEYE_CHANNELS;
VEXO_API int VEXO_StartFisheyeEx(int port, int startType, int functionType,
                                 const VEXO_FISHEYE_CHANNELS* channels);
VEXO_API int VEXO_StartFisheyeMPTZ(int port, int startType, int functionType,
                                   const VEXO_FISHEYE_CHANNELS* channels, int channelCount,
                                   const VEXO_SIZE* largest);
VEXO_API int VEXO_OptFisheyeParams(int port, unsigned operation, VEXO_FISHEYE_PARAM* parameters);
VEXO_API int VEXO_FisheyeEptzUpdate(int port, const VEXO_FISHEYE_EPTZ* move, int secondRegion);
/* Other views of the same picture in a second window. 0 as window, or as `enable`, ends them. */
VEXO_API int VEXO_FisheyeSecondRegion(int port, uintptr_t window, const VEXO_FISHEYE_PARAM* parameters,
                                      int enable);
VEXO_API int VEXO_StopFisheye(int port);

/* ---- Image processing: not available yet ---- */

/* All of these answer 0 with VEXO_ERROR_NOT_SUPPORTED. */

VEXO_API int VEXO_FisheyeTrancFormCoordinate(const VEXO_FISHEYE_PARAM* parameters, const void* point,
                                             void* result);
VEXO_API int VEXO_FisheyeTrancFormCurve(const VEXO_FISHEYE_PARAM* parameters, const void* points, int count,
                                        void* results, int* resultCount);

typedef struct VEXO_IVSE_PARAM VEXO_IVSE_PARAM;
VEXO_API int VEXO_StartIVSE(int port);
VEXO_API int VEXO_SetIVSEParams(int port, const VEXO_IVSE_PARAM* parameters, int enable);
VEXO_API int VEXO_StopIVSE(int port);
VEXO_API int VEXO_RenderPrivateData(int port, int on, int reserved);

VEXO_API int VEXO_SetDisplayScale(int port, float scale, int region);
VEXO_API int VEXO_GetDoubleRegion(int port, int first, int second, void* region);
VEXO_API int VEXO_OutsideRender(int port, int x, int y, int width, int height, unsigned region);

/* ---- Pictures ---- */

/*
 * Picture files, in the colours of the window. The picture of a port is the one that was shown last, also
 * while it pauses, after a step, and when it plays without a window. After a seek it is the one before until
 * the new one is shown.
 *
 * Paths are absolute; folders that are missing are made. A file appears whole or not at all. Links are
 * followed; a pipe or a device that stands there gets the picture, a disk never does.
 */
enum {
    VEXO_PICTURE_BMP = 0,  /* 32 bits a pixel; so is every kind that isn't here */
    VEXO_PICTURE_JPEG = 1, /* of the best quality, 100 */
    VEXO_PICTURE_JPEG_70 = 2,
    VEXO_PICTURE_JPEG_50 = 3,
    VEXO_PICTURE_JPEG_30 = 4,
    VEXO_PICTURE_JPEG_10 = 5,
    VEXO_PICTURE_BMP_24 = 6,
    VEXO_PICTURE_TIFF = 7
};
VEXO_API int VEXO_CatchPic(int port, const char* file); /* VEXO_PICTURE_BMP */
VEXO_API int VEXO_CatchPicEx(int port, const char* file, int kind);
/* Tells when that picture was recorded, too: a moment later play shows another one. */
VEXO_API int VEXO_CatchDatedPic(int port, const char* file, int kind, VEXO_TIME* time);
/* Stretched to that size. */
VEXO_API int VEXO_CatchResizePic(int port, const char* file, int width, int height, int kind);

/*
 * The same file in a buffer of `size` bytes. VEXO_ERROR_BMP: it doesn't fit. 4 bytes a pixel and 4096 more
 * are always enough. A width and height of 0 are those of the picture; larger ones are refused.
 */
VEXO_API int VEXO_GetPicBMP(int port, void* buffer, int size, int* written);
VEXO_API int VEXO_GetPicBMPEx(int port, void* buffer, int size, int* written, int width, int height,
                              int bits);                                                   /* 24, else 32 */
VEXO_API int VEXO_GetPicJPEG(int port, void* buffer, int size, int* written, int quality); /* 1 to 100 */
VEXO_API int VEXO_GetPicTIFF(int port, void* buffer, int size, int* written);
/* The planes hold until the next call for the port, or until it is closed. */
VEXO_API int VEXO_GetLastYUVFrame(int port, VEXO_YUV_FRAME* frame);

/* Pictures of the caller's, as callbacks give them. `type` is VEXO_DATA_I420. */
VEXO_API int VEXO_ConvertToJpegFile(const void* yuv, int width, int height, int type, int quality,
                                    const char* file);
VEXO_API int VEXO_ConvertToBmpFile(const void* yuv, int size, int width, int height, int type,
                                   const char* file);
VEXO_API int VEXO_ConvertToBmpFileEx(const void* yuv, int size, int width, int height, int type,
                                     const char* file, int bmpType); /* 1: 24 bits a pixel, else 32 */

/* What VEXO_GetTimePicture looks for, and where it leaves the picture file. */
typedef struct VEXO_TIME_PICTURE {
    VEXO_TIME time; /* on the recorder's clock; all 0: the first picture */
    int kind;       /* VEXO_PICTURE_... */
    int size;       /* of the buffer */
    int written;
    void* buffer;
} VEXO_TIME_PICTURE;
/* Needs no port. Width and height are as above. */
VEXO_API int VEXO_GetTimePicture(const char* file, VEXO_TIME_PICTURE* request, int width, int height);

/* ---- Recordings ---- */

/*
 * A port records all that comes while it plays, decrypted but for the first two types. Of a real-time stream
 * that is all that VEXO_InputData took, whatever play does: neither a pause nor a slow computer holds it up,
 * and data are only refused while more than the buffer's size waits to be written. Of files and of streams of
 * mode 1 the first two types get what play reads, and wait in a pause. Missing folders are made, and a file
 * of the same name is overwritten. Recordings begin with a key frame, those of the first two types with
 * whatever comes; headers that the stream has told only before stand in front. Start before VEXO_Play, or
 * before the first data, to miss nothing. A port has one recording at a time: another one ends it, unless
 * that can't begin.
 */
enum {
    VEXO_RECORD_STREAM = 0, /* every byte as it came */
    VEXO_RECORD_FRAMES = 3, /* the same in files of 1760 MiB, which are numbered */
    /*
     * While these are made the port shows and plays nothing: frames are read as fast as they can be written.
     * AVI and ASF files have the pictures as they came and the sound decoded. A ZAV record has all that the
     * recorder told besides, such as dates, positions and marks of fisheye lenses, and its sound in AAC, if
     * it didn't come as MPEG audio.
     *
     * Where the sound changes on the way, it is converted to what the file began with; records keep it as it
     * is. Pictures of another codec don't fit into AVI, ASF and MP4 files: a function that decides is asked
     * for another file as for a new size, without one VEXO_StopDataRecord says that they are missing.
     *
     * Other players don't know the tags that H.265 has in some of these files: FFmpeg and mpv that in ASF,
     * GStreamer that in AVI. For them there is MP4.
     */
    VEXO_RECORD_AVI = 1,
    VEXO_RECORD_ASF = 2,
    VEXO_RECORD_ZAV = 12,
    /* Such a file plays only when the recording has ended. It has the same sound. */
    VEXO_RECORD_MP4 = 5,
    VEXO_RECORD_MP4_SPLIT = 7, /* each frame in a box of its own */
    /*
     * Transport and program streams play while they are written. Their first table names the sound: where
     * none comes, the first ten seconds wait for it.
     */
    VEXO_RECORD_TS = 9,
    VEXO_RECORD_PS = 10,
    /* The same with every picture in MPEG-4, as the others have it where a format can't hold what came. The
     * ZAV record has its sound as it came. */
    VEXO_RECORD_AVI_MPEG4 = 4,
    VEXO_RECORD_MP4_MPEG4 = 6,
    VEXO_RECORD_MP4_SPLIT_MPEG4 = 8,
    VEXO_RECORD_ZAV_MPEG4 = 11
};
/* VEXO_ERROR_RECORD_OPEN: the file can't be made, or this type can't be written yet. */
VEXO_API int VEXO_StartDataRecord(int port, const char* file, int type);
/*
 * `function` gets all that is written by this recording, the last of it inside the function that ends that.
 * So the function of VEXO_SetSegmentRecordData hears of the last file. From there no recording is begun or
 * ended: VEXO_ERROR_STATE.
 */
VEXO_API int VEXO_StartDataRecordEx(int port, const char* file, int type, VEXO_RecordDataCallBack function,
                                    intptr_t user);
/*
 * Recordings that begin from now on are cut at the first key frame behind so many MiB: "door.zav" becomes
 * "door_1.zav", "door_2.zav" and so on. The function hears of each file that is complete, also of the only
 * one.
 */
VEXO_API int VEXO_SetSegmentRecordData(int port, unsigned size, VEXO_SegmentRecordCallBack function,
                                       intptr_t user);
/* Adds data of the caller's to a recording of the types 0 and 3. */
VEXO_API int VEXO_WriteData(int port, const void* data, int size);
/*
 * 1: all that had come is in the file. To record a pushed stream of mode 1 to its end, call it when
 * VEXO_GetSourceBufferRemain says 0. Where pictures are encoded anew and the stream has B pictures, end it
 * before that with VEXO_SetInt32(port, 641, 0): the last ones are in the decoder still. VEXO_ERROR_WRITE: the
 * file couldn't take all; what was written before plays. VEXO_ERROR_NO_FRAME: there was nothing that can be
 * recorded. VEXO_ERROR_FAILED: all is there but for single frames, damaged ones or such that can't be
 * decrypted, and for places of the file that can't be read.
 */
VEXO_API int VEXO_StopDataRecord(int port);
/* The same for VEXO_RECORD_AVI. The function decides what to do when the pictures change. */
VEXO_API int VEXO_StartAVIConvert(int port, const char* file, VEXO_ConvertCallBack function, intptr_t user);
VEXO_API int VEXO_StopAVIConvert(int port);
/* For VEXO_RECORD_AVI_MPEG4, with pictures of that size, up to 8191 x 8191. */
VEXO_API int VEXO_StartAVIResizeConvert(int port, const char* file, int width, int height);
VEXO_API int VEXO_StopAVIResizeConvert(int port);

/*
 * A recording of VEXO_RECORD_FRAMES in one file that begins before its start, with a key frame. The first
 * function has the port keep at least the last seconds, up to 120 and in whole groups of pictures. They lie
 * on the disk of that folder, in files without a name. The last function ends both.
 */
VEXO_API int VEXO_SetupPrepareTime(int port, int seconds, const char* folder);
VEXO_API int VEXO_StartPrepareRecord(int port, const char* file);
VEXO_API int VEXO_StopPrepareRecord(int port);

/*
 * Whoever copies a part out of a record: many recorders tell only once what a player needs from then on, the
 * headers of the pictures and keys. The function gets the frames that have to stand before the part, which
 * begins with the key frame at `position` (VEXO_FRAME_POSITION). Most parts need none. For the others the
 * record is read up to there, on a recorder disk also the beginnings of those before it, and the function is
 * asked with NULL now and then whether that goes on: 0 ends it. VEXO_ERROR_FAILED: something may still be
 * missing, which stands where the file can't be read, or where only the owner of the key can read it.
 */
VEXO_API int VEXO_FindLeadIn(const char* path, int64_t position, VEXO_LeadInCallBack function, intptr_t user);
/*
 * And where a part ends. Up to a key frame it can lack its last pictures: B pictures may stand behind the key
 * frame at `position`, and need it. *end is behind them, or `position` where there are none.
 */
VEXO_API int VEXO_FindGroupEnd(const char* path, int64_t position, int64_t* end);

/* ---- Sound ---- */

/* One port alone is heard: the last one that asked, until VEXO_StopSound, also when it is closed before. */
VEXO_API int VEXO_PlaySound(int port);
VEXO_API int VEXO_StopSound(void);
/* Or several are, side by side. */
VEXO_API int VEXO_PlaySoundShare(int port);
VEXO_API int VEXO_StopSoundShare(int port);
/* From 0 to 65535, for all ports. */
VEXO_API int VEXO_SetVolume(int port, uint16_t volume);
VEXO_API uint16_t VEXO_GetVolume(int port);
/* Makes the sound of the port louder or softer: -100 is silence, 0 as recorded, 100 twice as loud. */
VEXO_API int VEXO_AdjustWaveAudio(int port, int coefficient);
VEXO_API int VEXO_SetAudioRenderScaling(int port, float ratio); /* the same, by a factor */
VEXO_API int VEXO_GetAudioRenderScaling(int port, float* ratio);
/* Recordings can have several sound channels. */
VEXO_API int VEXO_ChooseAudio(int port, int channel, int chosen);
VEXO_API int VEXO_GetAudioChooseState(int port, int channel, int* chosen);
/* Stereo sound: how many sides there are; 0 left and 1 right can be muted. */
VEXO_API int VEXO_GetAudioChannels(int port, int* count);
VEXO_API int VEXO_EnableAudioChannel(int port, int side, int enabled);
/* Takes noise out of speech: -1 not, 0 to 4 ever more. */
VEXO_API int VEXO_SetSEnhanceMode(int port, int mode);

/*
 * Sound of the computer's microphone, one recording at a time, in one channel. Blocks have the length that
 * was asked for, from 320 to 4096 bytes; samples of 8 bits are unsigned. With mode 1 or 2 they are encoded in
 * G.711 (A-law, mu-law) and come as ZAV frames, for two-way talk. The callback may close the recording.
 */
typedef void (*VEXO_AudioRecordCallBack)(const unsigned char* data, int length, intptr_t user);
VEXO_API int VEXO_OpenAudioRecord(VEXO_AudioRecordCallBack function, int bits, int sampleRate, int length,
                                  int mode, intptr_t user);
VEXO_API int VEXO_CloseAudioRecord(void);
/* Kept for callers that set it: the voice stays as it is. */
VEXO_API int VEXO_SpeechChange(int start, int pitch, int quick);
VEXO_API int VEXO_SetAudioRecScaling(float ratio);
VEXO_API int VEXO_GetAudioRecScaling(float* ratio);
/* VEXO_ERROR_NOT_SUPPORTED */
VEXO_API int VEXO_SetSpeakerAutoEnable(int enable);

/* ---- Play groups ---- */

/*
 * Ports that play in step, as the records of several cameras: each shows the second that the others show. A
 * record that begins later waits for the others at its first picture; one that has ended keeps its last one.
 *
 *     void* group = VEXO_OpenPlayGroup();
 *     VEXO_AddToPlayGroup(group, port);
 *     ...
 *     VEXO_SeekPlayGroup(group, &time);
 *     ...
 *     VEXO_ClosePlayGroup(group);
 *
 * A port joins once it is open, and leaves the group when it is closed. As long as it is a member, leave its
 * speed, direction, position and pause to the group. No other call for a group may run when it is closed.
 *
 * No callback of a port may call these functions, but for VEXO_QueryGroupPlayingTime: the group waits for its
 * members while they wait for their callbacks, and both may wait for ever.
 */
VEXO_API void* VEXO_OpenPlayGroup(void); /* NULL when the system has no thread to give */
/* Its ports stay as they are. */
VEXO_API int VEXO_ClosePlayGroup(void* group);
/* The port is brought to where the others are. */
VEXO_API int VEXO_AddToPlayGroup(void* group, int port);
/* The port plays on alone, unless the group is paused. */
VEXO_API int VEXO_DelFromPlayGroup(void* group, int port);

VEXO_API int VEXO_PausePlayGroup(void* group, int pause);
VEXO_API int VEXO_SetPlayGroupSpeed(void* group, float speed);       /* as VEXO_SetPlaySpeed */
VEXO_API int VEXO_SetPlayGroupDirection(void* group, int direction); /* 0 forward, else backward */
VEXO_API int VEXO_StepPlayGroup(void* group); /* pauses, and shows the next picture of each */
/*
 * By the recorders' clock, in whole seconds. The group then plays, also when it was paused.
 * VEXO_ERROR_POSITION: no member has dates, and the group stays where it is; see VEXO_SetFileStart.
 */
VEXO_API int VEXO_SeekPlayGroup(void* group, const VEXO_TIME* time);

/* The others then follow this member, not the slowest one. */
VEXO_API int VEXO_SetPlayGroupBaseChannel(void* group, int port);
/* Where the group is. 0 until its members have shown something. */
VEXO_API int VEXO_QueryGroupPlayingTime(void* group, VEXO_TIME* time);

/* ---- Of no use any more ---- */

/* Programs that were made for these still load: they do nothing and return 0. */
VEXO_API int VEXO_CloseYuvRender(int port);
VEXO_API int VEXO_GetCapsEx(int port);
VEXO_API int VEXO_GetColorKey(int port);
VEXO_API int VEXO_GetDisplayType(int port);
VEXO_API int VEXO_GetOverlayMode(int port);
VEXO_API int VEXO_GetVideoPerTimer(int port);
VEXO_API int VEXO_SetVideoPerTimer(int port);
VEXO_API int VEXO_StartDeNoise(int port);
VEXO_API int VEXO_StopDeNoise(int port);
VEXO_API int VEXO_EnableRecitfy(int port, intptr_t);
VEXO_API int VEXO_SetDDrawDevice(int port, intptr_t);
VEXO_API int VEXO_SetDeNoiseParams(int port, intptr_t);
VEXO_API int VEXO_SetDisplayType(int port, intptr_t);
VEXO_API int VEXO_SetMDThreShold(int port, intptr_t);
VEXO_API int VEXO_SetRenderMode(int port, intptr_t);
VEXO_API int VEXO_SurfaceChange(int port, intptr_t);
VEXO_API int VEXO_ThrowBFrameNum(int port, intptr_t);
VEXO_API int VEXO_GetTimerType(int port, intptr_t, intptr_t);
VEXO_API int VEXO_OpenYuvRender(int port, intptr_t, intptr_t);
VEXO_API int VEXO_SetDDrawDeviceEx(int port, intptr_t, intptr_t);
VEXO_API int VEXO_SetMirelleWaterMarkCallBack(int port, intptr_t, intptr_t);
VEXO_API int VEXO_SetOverlayMode(int port, intptr_t, intptr_t);
VEXO_API int VEXO_SetTimerType(int port, intptr_t, intptr_t);
VEXO_API int VEXO_GetMDPosition(int port, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_SetMDRange(int port, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_CutFileSegment(int port, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_GetDDrawDeviceInfo(int port, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_RenderYuv(int port, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_GetDDrawDeviceTotalNums(void);
VEXO_API int VEXO_GetFileHeadLength(void);
VEXO_API int VEXO_InitDDrawDevice(void);
VEXO_API void VEXO_ReleaseDDrawDevice(void);
VEXO_API int VEXO_SetMemMinimized(int port);
VEXO_API int VEXO_FisheyeTrancFormTrackFrame(int port, intptr_t, intptr_t);
VEXO_API int VEXO_FisheyeGetPosition(int port, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_SetFisheyeParams(int port, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t);
VEXO_API int VEXO_OldFisheyeEptzUpdate(int port, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t, intptr_t,
                                       intptr_t, intptr_t, intptr_t);

#ifdef __cplusplus
}
#endif

#endif
