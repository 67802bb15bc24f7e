/* A program that has functions of the same names loads the library, binds all that vexo_sm.h declares, and
 * runs its self test, which must call its own. */

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>

#include "vexo_sm.h"

/* This body and the two below abort, so if the library's own call to sm3 were bound to the
   program's definition, the self test would die at once instead of going on with a digest that was
   not written. */
void sm3(const void* data, uint32_t length, uint8_t* digest) {
    (void)data, (void)length, (void)digest;
    abort();
}
int genrandom(void* out, uint32_t length) {
    (void)out, (void)length;
    abort();
}
int SM2_Sign(int flag, const SM2PrivateKeyRecord* privateKey, const void* data, uint32_t length,
             SM2SignatureRecord* signature) {
    (void)flag, (void)privateKey, (void)data, (void)length, (void)signature;
    abort();
}

static const char* const kNames[] = {
    "SM2_Init_ECCParameter",
    "SM2_Init_ECCParameter_ex",
    "SM2_GenerateKeyPair",
    "SM2_Sign",
    "SM2_Verify",
    "SM2_Encrypt",
    "SM2_Decrypt",
    "EncodePublicKey",
    "DecodePublicKey",
    "EncodeECCSignature",
    "DecodeECCSignature",
    "EncodeECCCipher",
    "DecodeECCCipher",
    "SM2_Sm3HashGall",
    "SM2_Sm3Hash",
    "sm3_starts",
    "sm3_update",
    "sm3_finish",
    "wc_sm3_compress_ex",
    "sm3",
    "sm3_hmac_starts",
    "sm3_hmac_update",
    "sm3_hmac_finish",
    "sm3_hmac",
    "sm3kdf",
    "genrandom",
    "SM2_Test",
    "SM2_KeyComponent1Dec",
    "SM2_GenKeyComponent1",
    "SM2_GenKeyComponent2",
    "SM2_KeyComponent1Sign",
    "SM2_KeyComponent2Sign",
    "SM2_KeyComponent3Sign",
    "SM2_KeyComponent2Dec",
    "SM2_KeyComponent3Dec",
    "sm3_file",
};

int main(int argc, char** argv) {
    /* RTLD_NOW resolves the library's undefined functions while loading, so a missing one gives
       null here and not a crash later. A run without an argument ends the same way. */
    void* const library = argc > 1 ? dlopen(argv[1], RTLD_NOW | RTLD_GLOBAL) : NULL;
    if (!library) return printf("no library\n"), 1;
    size_t i;
    /* Looking up through the handle searches the library and what it depends on, so the program's
       own sm3, genrandom and SM2_Sign cannot stand in for a missing export. */
    for (i = 0; i < sizeof(kNames) / sizeof(*kNames); ++i)
        if (!dlsym(library, kNames[i])) return printf("no %s\n", kNames[i]), 1;
    /* Stored through a void** because ISO C defines no conversion from an object pointer to a
       function pointer. */
    int (*test)(void) = NULL;
    *(void**)&test = dlsym(library, "SM2_Test");
    return test();
}
