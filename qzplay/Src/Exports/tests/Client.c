/* A caller that knows nothing but vexo.h. */

#include <pthread.h>
#include <stdio.h>
#include <string.h>

#include "vexo.h"

/* Checks the exported functions from plain C and counts mismatches, which become the exit status.
   A table of simple calls runs first, one new thread per row, so that each starts with no stored
   error. Then main takes two ports by hand, and four threads take the rest at once, each counting
   into a row of its own. The order matters: the final sums rely on just two ports being gone
   before the threads start. */
static int failures = 0;

static void expect(const char* what, int got, int want) {
    if (got == want) return;
    printf("%s: %d, not %d\n", what, got, want);
    ++failures;
}

/* These wrappers give functions with other parameters the shape that kCalls needs; the comma drops
   the unused port. */
static int getSdkVersion(int port) { return (void)port, VEXO_GetSdkVersion(); }
static int initDDraw(int port) { return (void)port, VEXO_InitDDraw(0); }
static int realeseDDraw(int port) { return (void)port, VEXO_RealeseDDraw(); }
static int getCaps(int port) { return (void)port, VEXO_GetCaps(); }
static int getFreePortNowhere(int port) { return (void)port, VEXO_GetFreePort(NULL); }
static int quietLog(int port) { return (void)port, VEXO_SetPrintLogLevel(1); }

static const struct {
    const char* name;
    int (*call)(int port);
    int result;
    int error; /* 0: none is stored */
} kCalls[] = {
    {"VEXO_GetSdkVersion", getSdkVersion, 34244596, 0},
    {"VEXO_InitDDraw", initDDraw, 1, 0},
    {"VEXO_RealeseDDraw", realeseDDraw, 1, 0},
    {"VEXO_GetCaps", getCaps, 0, 0},
    {"VEXO_ReleasePort", VEXO_ReleasePort, 1, 0},
    {"VEXO_GetLastError", VEXO_GetLastError, 0, 0},
    {"VEXO_SetPrintLogLevel", quietLog, 0, 0},
    {"VEXO_GetFreePort(NULL)", getFreePortNowhere, 0, VEXO_ERROR_ARGUMENT},
};

/* On a new thread each, because success leaves the error of the thread as it was. */
static void* callOnce(void* index) {
    /* Port 101 is the first that VEXO_GetFreePort gives, 5 lies below it and 600 above the last
       one, 511. The table expects the same answer for all three. */
    const int ports[] = {5, 600, 101};
    const size_t i = (size_t)(intptr_t)index;
    size_t p;
    for (p = 0; p < sizeof ports / sizeof *ports; ++p) {
        expect(kCalls[i].name, kCalls[i].call(ports[p]), kCalls[i].result);
        expect(kCalls[i].name, VEXO_GetLastErrorEx(), kCalls[i].error);
    }
    return NULL;
}

enum { kGiven = 411, kThreads = 4 };

static void* reserveAll(void* taken) {
    char* const mine = taken;
    /* No port has the number -7. It is put back after each success, so the check after the loop
       shows that the refused call wrote nothing. */
    int port = -7;
    while (VEXO_GetFreePort(&port)) {
        ++mine[port];
        port = -7;
    }
    expect("out value of a refused call", port, -7);
    expect("VEXO_GetFreePort without free ports", VEXO_GetLastErrorEx(), VEXO_ERROR_IN_USE);
    return NULL;
}

int main(void) {
    static char taken[kThreads][512];
    pthread_t threads[kThreads];
    int port = 0;
    int total = 0;
    int i;
    size_t call;

    for (call = 0; call < sizeof kCalls / sizeof *kCalls; ++call) {
        pthread_create(&threads[0], NULL, callOnce, (void*)(intptr_t)call);
        pthread_join(threads[0], NULL);
    }
    expect("VEXO_SetPrintLogLevel(4) tells the length of a line", VEXO_SetPrintLogLevel(4) > 20, 1);
    VEXO_SetPrintLogLevel(1);

    expect("VEXO_GetFreePort", VEXO_GetFreePort(&port), 1);
    expect("first port", port, 101);
    /* Releasing 101 does not make it free again: the next call gives 102, and the sums below
       expect that no thread gets 101 either. */
    VEXO_ReleasePort(port);
    expect("VEXO_GetFreePort", VEXO_GetFreePort(&port), 1);
    expect("a port that was not closed", port, 102);

    for (i = 0; i < kThreads; ++i) pthread_create(&threads[i], NULL, reserveAll, taken[i]);
    for (i = 0; i < kThreads; ++i) pthread_join(threads[i], NULL);
    for (port = 0; port < 512; ++port) {
        int times = 0;
        for (i = 0; i < kThreads; ++i) times += taken[i][port];
        /* A port given to two threads would count 2 here. Up to 102 the count must be 0. */
        expect("times that a port was given", times, port > 102);
        total += times;
    }
    /* Ports 101 to 511 make 411; without the two that main took, 409 are left for the threads. */
    expect("ports given", total, kGiven - 2);
    expect("error of a thread without failures", VEXO_GetLastErrorEx(), 0);
    return failures != 0;
}
