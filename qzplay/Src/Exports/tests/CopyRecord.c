/* copy_record TARGET: copies the first record of the first recorder disk, as any program in C would. */

#include <stdio.h>

#include "FileReader.h"
#include "vexo.h"

/* Finds one record on the first recorder disk, builds the path by which the library opens it and
   copies its bytes to the target. The reader comes from VEXO_CreateInstance and is used through
   its table of calls. A step that fails prints its name and makes the exit status 1. */
static int fail(const char* what) {
    fprintf(stderr, "%s\n", what);
    return 1;
}

static int copy(VEXO_FileReader* reader, const char* path, const char* target) {
    static char buffer[100000];
    VEXO_FileStat stat;
    FILE* file;
    int64_t left;
    int read;
    if (!reader->calls->OpenEx(reader, path, 1, NULL)) return fail("OpenEx");
    if (!reader->calls->GetStat(reader, &stat)) return fail("GetStat");
    file = fopen(target, "wb");
    if (!file) return fail("target");
    left = stat.size;
    while ((read = reader->calls->Read(reader, buffer, sizeof buffer)) > 0) {
        fwrite(buffer, 1, (size_t)read, file);
        left -= read;
    }
    fclose(file);
    /* Read ends the loop with 0 or less, so only the count of bytes left tells a whole copy from
       one that broke off. */
    return reader->calls->Close(reader) && left == 0 ? 0 : fail("Read");
}

int main(int count, char** arguments) {
    static const uint8_t id[16] = VEXO_FILE_READER_ID;
    VEXO_FILE_INFO record;
    /* Goes in as the room in record, which is one entry. */
    uint32_t found = 1;
    char path[256];
    void* reader;
    int result;
    if (count != 2) return fail("copy_record TARGET");
    if (VEXO_InitDisk() < 1) return fail("VEXO_InitDisk");
    if (VEXO_QueryFileList(-1, 0, 0xFFFFFFFF, &found, &record, 0, 0, 0) != 0)
        return fail("VEXO_QueryFileList");
    sprintf(path, "/mnt/%s/%.28s/date/channel/time/type/%u/%u.zav", record.devicePath, record.partitionName,
            (unsigned)record.kibibytes, (unsigned)record.firstCluster);
    if (!VEXO_CreateInstance(id, &reader)) return fail("VEXO_CreateInstance");
    result = copy(reader, path, arguments[1]);
    VEXO_Release(reader);
    return result;
}
