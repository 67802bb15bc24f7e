/*
 * play-record [NUMBER]: lists the records on recorder disks and plays one in a window. An example of a
 * program on top of qzplay; window.c is about X11 alone.
 */

#include <stdio.h>
#include <stdlib.h>

#include "vexo.h"
#include "window.h"

/* ---- Records ---- */

typedef struct Records {
    VEXO_FILE_INFO* list;
    uint32_t count;
} Records;

/* Those of all disks, by start time. */
static Records findRecords(void) {
    Records records = {NULL, 0};
    uint32_t room = 1024;
    do {
        room *= 2;
        records.count = room;
        records.list = realloc(records.list, room * sizeof *records.list);
        if (!records.list) abort();
        VEXO_QueryFileList(-1, 0, UINT32_MAX, &records.count, records.list, 0, 0, 0);
    } while (records.count == room); /* there may be more */
    return records;
}

typedef struct Time {
    unsigned year, month, day, hour, minute, second;
} Time;

static Time unpack(VEXO_PACKED_TIME packed) {
    const Time time = {2000 + (packed >> 26), packed >> 22 & 15, packed >> 17 & 31,
                       packed >> 12 & 31,     packed >> 6 & 63,  packed & 63};
    return time;
}

static void printRecord(const Records* records, uint32_t i) {
    const VEXO_FILE_INFO* record = &records->list[i];
    const Time from = unpack(record->startTime), to = unpack(record->endTime);
    printf("%4u   %u-%02u-%02u   %02u:%02u:%02u to %02u:%02u:%02u   camera %d\n", i + 1, from.year,
           from.month, from.day, from.hour, from.minute, from.second, to.hour, to.minute, to.second,
           record->channel + 1);
}

/* The path by which qzplay opens a record. */
static void findPath(const VEXO_FILE_INFO* record, char path[256]) {
    const Time from = unpack(record->startTime), to = unpack(record->endTime);
    snprintf(path, 256, "/mnt/%s/%s/%u-%02u-%02u/%03d/%02u.%02u.%02u-%02u.%02u.%02u/%d/%u/%u.zav",
             record->devicePath, record->partitionName, from.year, from.month, from.day, record->channel + 1,
             from.hour, from.minute, from.second, to.hour, to.minute, to.second, record->type,
             record->kibibytes, record->firstCluster);
}

/* ---- Playing ---- */

typedef struct Player {
    int port;
    int isPaused;
    int isBackward;
} Player;

/* Comes on a thread of the library. */
static void onEnd(int port, intptr_t user) {
    (void)port, (void)user;
    printf("           the end\n");
}

static int play(Player* player, const VEXO_FILE_INFO* record, uintptr_t window) {
    char path[256];
    findPath(record, path);
    player->isPaused = player->isBackward = 0;
    player->port = VEXO_CreateFile(path);
    if (player->port == 0) return 0;
    VEXO_SetFileEndCallBack(player->port, onEnd, 0);
    VEXO_PlaySound(player->port);
    return VEXO_Play(player->port, window);
}

static int skip(int port, int milliseconds) {
    const int time = VEXO_GetPlayedTimeEx(port) + milliseconds;
    return VEXO_SetPlayedTimeEx(port, time > 0 ? time : 0);
}

static const char kKeys[] =
    "\n"
    "space      pause, go on      right, left    5 seconds on, back\n"
    "up, down   faster, slower    point, comma   one picture on, back\n"
    "r          turn round        0 to 9         to the beginning, to one tenth …\n"
    "n          next record       q              quit\n\n";

/* Does what a key stands for and tells it; NULL for other keys. */
static const char* control(Player* player, uint32_t key, int* isDone) {
    const int port = player->port;
    switch (key) {
        case ' ':
            player->isPaused = !player->isPaused;
            *isDone = VEXO_Pause(port, player->isPaused);
            return player->isPaused ? "pause" : "go on";
        case KEY_UP:
            *isDone = VEXO_Fast(port);
            return "faster";
        case KEY_DOWN:
            *isDone = VEXO_Slow(port);
            return "slower";
        case 'r':
            *isDone = VEXO_SetPlayDirection(port, !player->isBackward);
            if (*isDone) player->isBackward = !player->isBackward;
            return "turn round";
        case KEY_RIGHT:
            *isDone = skip(port, 5000);
            return "5 seconds on";
        case KEY_LEFT:
            *isDone = skip(port, -5000);
            return "5 seconds back";
        case '.':
            player->isPaused = 1;
            *isDone = VEXO_OneByOne(port);
            return "one picture on";
        case ',':
            player->isPaused = 1;
            *isDone = VEXO_OneByOneBack(port);
            return "one picture back";
        default:
            if (key < '0' || key > '9') return NULL;
            *isDone = VEXO_SetPlayPos(port, (float)(key - '0') / 10);
            return "jump";
    }
}

/* Until the next record is wanted: 1, or the end: 0. */
static int obeyKeys(Player* player, Window* window) {
    uint32_t key;
    while ((key = waitForKey(window)) != 'q' && key != 'n') {
        int time[6] = {0};
        int isDone = 0;
        const char* what;
        if (player->port == 0) continue; /* nothing plays */
        /* When the picture was recorded that is on the screen. */
        VEXO_QueryInfo(player->port, VEXO_QUERY_TIME, time, sizeof time, NULL);
        what = control(player, key, &isDone);
        if (!what) continue;
        /* A line at once: the end may be told meanwhile. */
        if (isDone)
            printf("%02d:%02d:%02d   %s\n", time[3], time[4], time[5], what);
        else
            printf("%02d:%02d:%02d   %s: not possible, error %d\n", time[3], time[4], time[5], what,
                   VEXO_GetLastErrorEx());
    }
    return key == 'n';
}

int main(int count, char** arguments) {
    uint32_t i;
    const uint32_t wanted = count > 1 ? (uint32_t)strtoul(arguments[1], NULL, 10) : 1;
    Records records;
    Window* window;
    int goesOn = 1;

    setvbuf(stdout, NULL, _IOLBF, 0);
    VEXO_InitDisk();
    records = findRecords();
    for (i = 0; i < records.count; ++i) printRecord(&records, i);
    if (records.count == 0) {
        printf("No recorder disk with records was found that may be read.\n");
        return 1;
    }
    if (wanted < 1 || wanted > records.count) {
        printf("There is no record %u.\n", wanted);
        return 1;
    }
    window = openWindow("play-record", 960, 540);
    if (!window) {
        printf("There is no screen to play on.\n");
        return 1;
    }
    printf("%s", kKeys);
    for (i = wanted - 1; goesOn; i = (i + 1) % records.count) {
        Player player;
        printRecord(&records, i);
        if (!play(&player, &records.list[i], windowHandle(window)))
            printf("           can't be played, error %d\n", VEXO_GetLastErrorEx());
        goesOn = obeyKeys(&player, window);
        VEXO_DestroyFile(player.port);
    }
    closeWindow(window);
    free(records.list);
    return 0;
}
