/*
 * Lists the records on recorder disks and plays them in a window. An example of a program on top of qzplay;
 * window.c is about X11 alone.
 */

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "vexo.h"
#include "window.h"

static const char kUsage[] =
    "play-record            lists the records on all recorder disks and plays them, the first one first\n"
    "play-record NUMBER     begins with that one\n"
    "play-record FILE.zav   plays a record that was copied off a disk\n";

/* ---- Records ---- */

typedef struct Records {
    /* Grown by realloc in findRecords and freed at the end of main. */
    VEXO_FILE_INFO* list;
    uint32_t count;
} Records;

enum { SNAPSHOTS = 5 }; /* a record's type: pictures that the recorder took, and nothing to play */

/* Those of all disks, by start time. */
static Records findRecords(void) {
    Records records = {NULL, 0};
    uint32_t room = 1024, found, i;
    do {
        /* Begins at 2048 and doubles as long as the list comes back full. With 3000 records the
           first round fills all 2048 places, and the second, with 4096, has room to spare and ends
           the loop. */
        room *= 2;
        /* Set anew in each round: the call takes the room from it and leaves the number found in
           it. */
        records.count = room;
        records.list = realloc(records.list, room * sizeof *records.list);
        if (!records.list) abort();
        VEXO_QueryFileList(-1, 0, UINT32_MAX, &records.count, records.list, 0, 0, 0);
    } while (records.count == room); /* there may be more */
    found = records.count;
    records.count = 0;
    /* Filters in place. The place written to is never ahead of the one being read, so no entry is
       lost before it was looked at. */
    for (i = 0; i < found; ++i)
        if (records.list[i].type != SNAPSHOTS) records.list[records.count++] = records.list[i];
    return records;
}

typedef struct Time {
    unsigned year, month, day, hour, minute, second;
} Time;

/* From the top: 6 bits for the years since 2000, 4 for the month, 5 for the day, 5 for the hour
   and 6 each for minute and second. The time 09:07:01 fills the low 17 bits with 9 * 4096 + 7 * 64
   + 1 = 37313. */
static Time unpack(VEXO_PACKED_TIME packed) {
    const Time time = {2000 + (packed >> 26), packed >> 22 & 15, packed >> 17 & 31,
                       packed >> 12 & 31,     packed >> 6 & 63,  packed & 63};
    return time;
}

static void printRecord(const Records* records, uint32_t i) {
    const VEXO_FILE_INFO* record = &records->list[i];
    const Time from = unpack(record->startTime), to = unpack(record->endTime);
    /* The number shown is the one to give on the command line, one more than the index. Channels
       count from 0 inside and from 1 here. */
    printf("%4u   %u-%02u-%02u   %02u:%02u:%02u to %02u:%02u:%02u   channel %d\n", i + 1, from.year,
           from.month, from.day, from.hour, from.minute, from.second, to.hour, to.minute, to.second,
           record->channel + 1);
}

/* ---- Disks without records ---- */

static int holdsRecords(const VEXO_DISK_INFO* disk, const Records* records) {
    uint32_t i;
    for (i = 0; i < records->count; ++i)
        if (strcmp(records->list[i].devicePath, disk->devicePath) == 0) return 1;
    return 0;
}

/* Says of each disk what is missing in the list. */
static void explainDisks(int disks, const Records* records) {
    VEXO_DISK_INFO disk;
    int i;
    for (i = 0; i < disks; ++i) {
        if (!VEXO_GetDiskInfo(i, &disk)) continue;
        if (disk.records == VEXO_RECORDS_NONE)
            printf("%s: a recorder's disk, but its list of records can't be read yet\n", disk.device);
        else if (disk.records == VEXO_RECORDS_SOME)
            printf("%s: damaged, there may be more records on it\n", disk.device);
        else if (disk.records == VEXO_RECORDS_ALL_WITHOUT_END)
            printf("%s: its end can't be reached, nor what is recorded there\n", disk.device);
        else if (!holdsRecords(&disk, records))
            printf("%s: a recorder's disk without any video\n", disk.device);
    }
}

/* The computer's own drives matter only when nothing else was found. */
static int matters(const VEXO_DRIVE_INFO* drive, const Records* records) {
    if (drive->named) return 1;
    if (drive->error == 0) return 0;
    return records->count == 0 || drive->error == VEXO_DRIVE_PARTITIONED ||
           VEXO_GetDriveUse(drive->device) == VEXO_USE_NONE;
}

/* The command is copied into a shell: a name that means something else there gets none. */
static void explainRight(const VEXO_DRIVE_INFO* drive) {
    static const char plain[] = "/-_0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const char* device = drive->device;
    printf("%s, %s: you may not read it\n", device, drive->model);
    /* strspn counts the leading characters that are plain, so the string must end just there. For
       "/dev/sd b" it stops at 7, where the blank is, and no command is printed. */
    if (strncmp(device, "/dev/", 5) == 0 && device[strspn(device, plain)] == '\0')
        printf("    If it is the recorder's disk, this allows it: sudo chmod o+r %s\n", device);
}

static void explainOtherDrives(const Records* records) {
    VEXO_DRIVE_INFO drives[32];
    const int count = VEXO_QueryOtherDrives(drives, 32);
    int i;
    for (i = 0; i < count; ++i) {
        const VEXO_DRIVE_INFO* drive = &drives[i];
        if (!matters(drive, records)) continue;
        /* Only a drive that was named gets here without an error; matters has left out the others. */
        if (drive->error == 0)
            printf("%s: not a recorder's disk\n", drive->device);
        else if (drive->error == VEXO_DRIVE_PARTITIONED)
            printf("%s: was a recorder's disk, and a PC has written on it\n", drive->device);
        else if (drive->error == ENOTBLK)
            printf("%s: neither a disk nor the image of one\n", drive->device);
        else if (drive->error != EACCES)
            printf("%s: %s\n", drive->device, strerror(drive->error));
        else if (VEXO_GetDriveUse(drive->device) == VEXO_USE_OWN)
            printf("%s, %s: this computer uses it\n", drive->device, drive->model);
        else
            explainRight(drive);
    }
}

/* ---- Playing ---- */

/* The path by which qzplay opens a record. */
static void findPath(const VEXO_FILE_INFO* record, char path[256]) {
    const Time from = unpack(record->startTime), to = unpack(record->endTime);
    /* Cut off at 256 bytes with the zero at the end, never written beyond. ReadsRecordsOnADisk in
       the watermark tests builds the same form of path. */
    snprintf(path, 256, "/mnt/%s/%s/%u-%02u-%02u/%03d/%02u.%02u.%02u-%02u.%02u.%02u/%d/%u/%u.zav",
             record->devicePath, record->partitionName, from.year, from.month, from.day, record->channel + 1,
             from.hour, from.minute, from.second, to.hour, to.minute, to.second, record->type,
             record->kibibytes, record->firstCluster);
}

typedef struct Player {
    /* 0 when the record couldn't be opened. */
    int port;
    int isPaused;
    int isBackward;
} Player;

/* Comes on a thread of the library. */
static void onEnd(int port, intptr_t user) {
    (void)user;
    /* The end also comes for a file without a single frame, so the number of frames decides which
       of the two is told. */
    printf("           %s\n",
           VEXO_GetFileTotalFrames(port) > 0 ? "the end" : "holds nothing that can be played");
}

/* Returns 0 on failure. The port may be open even then, if only VEXO_Play failed; show closes it
   either way. */
static int play(Player* player, const char* path, uintptr_t window) {
    player->isPaused = player->isBackward = 0;
    player->port = VEXO_CreateFile(path);
    if (player->port == 0) return 0;
    /* Set before the start, so that the end of a very short record isn't missed. */
    VEXO_SetFileEndCallBack(player->port, onEnd, 0);
    VEXO_PlaySound(player->port);
    return VEXO_Play(player->port, window);
}

/* Stops at the beginning: 5 seconds back from 3000 ms gives -2000, which becomes 0. There is no
   such limit at the end. */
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
            /* Turned only if the library did it, so that the next press asks for the right
               direction. */
            if (*isDone) player->isBackward = !player->isBackward;
            return "turn round";
        case KEY_RIGHT:
            *isDone = skip(port, 5000);
            return "5 seconds on";
        case KEY_LEFT:
            *isDone = skip(port, -5000);
            return "5 seconds back";
        case '.':
            /* A single step leaves the picture standing, so the next press of space has to go on,
               not pause. */
            player->isPaused = 1;
            *isDone = VEXO_OneByOne(port);
            return "one picture on";
        case ',':
            player->isPaused = 1;
            *isDone = VEXO_OneByOneBack(port);
            return "one picture back";
        default:
            /* A digit is a tenth of the record: '3' gives 0.3, and '0' the beginning. */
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
        /* Goes on waiting, so that n and q still work after a record that can't be played. */
        if (player->port == 0) continue; /* nothing plays */
        /* When the picture was recorded that is on the screen. */
        VEXO_QueryInfo(player->port, VEXO_QUERY_TIME, time, sizeof time, NULL);
        /* The time was asked for before this, so the line tells where the key was pressed and not
           where a jump led. */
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

/* Plays a record until the next one is wanted: 1, or the end: 0. */
static int show(const char* path, Window* window) {
    Player player;
    int goesOn;
    /* A failure is told, but the window stays, and the user decides with a key what comes next. */
    if (!play(&player, path, windowHandle(window)))
        printf("           can't be played, error %d\n", VEXO_GetLastErrorEx());
    goesOn = obeyKeys(&player, window);
    VEXO_DestroyFile(player.port);
    return goesOn;
}

/* Goes round without end until q is pressed. It needs at least one record, for the remainder by a
   count of 0 is undefined; main makes sure of that. */
static void showAll(const Records* records, uint32_t first, Window* window) {
    uint32_t i = first;
    char path[256];
    do {
        printRecord(records, i);
        findPath(&records->list[i], path);
        /* Moved on before the record is shown. With 3 records, index 2 is followed by 0. */
        i = (i + 1) % records->count;
    } while (show(path, window));
}

int main(int count, char** arguments) {
    const char* wanted = count > 1 ? arguments[1] : "1";
    char* end;
    const unsigned long number = strtoul(wanted, &end, 10);
    /* Whatever isn't a number to its last character is taken as a file: "12" is record 12, but
       "12.zav" leaves end at the point. */
    const char* file = *end ? wanted : NULL;
    Records records = {NULL, 0};
    Window* window;

    /* Writes out each line as it ends, even into a pipe, so that the lines from the library's
       thread appear at once. */
    setvbuf(stdout, NULL, _IOLBF, 0);
    if (count > 2 || strcmp(wanted, "--help") == 0) {
        printf("%s", kUsage);
        return count > 2 ? 2 : 0;
    }
    if (!file) {
        /* Comes before the search and tells how many disks explainDisks has to ask about. */
        const int disks = VEXO_InitDisk();
        uint32_t i;
        records = findRecords();
        for (i = 0; i < records.count; ++i) printRecord(&records, i);
        explainDisks(disks, &records);
        explainOtherDrives(&records);
        /* Checked after the lists were printed, so a wrong number still shows which ones there
           are. It also keeps showAll from starting with an empty list. */
        if (number < 1 || number > records.count) {
            if (records.count == 0)
                printf("There are no records to play.\n");
            else
                printf("There is no record %s.\n", wanted);
            return 1;
        }
    }
    /* Opened last, so the records are listed even where there is no screen. */
    window = openWindow("play-record", 960, 540);
    if (!window) {
        printf("There is no screen to play on.\n");
        return 1;
    }
    printf("%s", kKeys);
    /* With a single file, n plays the same one again. */
    if (file)
        while (show(file, window)) continue;
    else
        showAll(&records, (uint32_t)number - 1, window);
    closeWindow(window);
    /* The list is NULL if a file was given, and free takes that. */
    free(records.list);
    return 0;
}
