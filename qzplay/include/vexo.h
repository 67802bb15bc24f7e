#ifndef VEXO_H
#define VEXO_H

/* The exported interface of qzplay, the play library, for programs in C and C++. */

#ifdef __cplusplus
extern "C" {
#endif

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
    void *(*Open)(void);
    /*
     * Decrypts in place. The encrypted part begins offset bytes into the payload and always lies within it.
     * length holds the length of the payload; it may be made smaller. Above 0: done. Else the frame is
     * dropped.
     */
    int (*Decrypt)(void *handle, unsigned char *payload, int *length, int offset, int encryptedLength);
    void (*Close)(void *handle);
} DecryptHook;

#ifdef __cplusplus
}
#endif

#endif
