/*
 * Passes keys on to the parts of a port that decrypt. A security key goes to the file source and
 * the network source alike, and frames_.OnNewKey() follows only once both have it.
 */
#include "qzplay/Src/PlayGraph/PlayKeys.h"

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"
#include "qzplay/Src/PlayGraph/FramePath.h"

namespace qzplay {

int CPlayKeys::SetDecodeKey(const void* key, int length) {
    return frames_.Decoder().SetDecodeKey(static_cast<const std::uint8_t*>(key), length);
}

int CPlayKeys::SetSecurityKey(const void* key, int length) {
    if (!key || length <= 0) return failWith(VEXO_ERROR_ARGUMENT);
    fileSource_.SetDecryptKey(key, length);
    netSource_.SetDecryptKey(key, length);
    // The result is kept until the end, so that OnNewKey() also runs when Set() refuses the key:
    // both sources have it by then.
    const bool isSet = frames_.Key().Set(key, length);
    frames_.OnNewKey();
    return isSet || failWith(VEXO_ERROR_KEY);
}

int CPlayKeys::SetSecurityKeyEx(int type, const VEXO_DECRYPT_PARAM* param, int length) {
    // `length` is that of the whole parameter record; the key's own length comes inside it.
    if (!param || length != VEXO_DECRYPT_PARAM_LENGTH) return failWith(VEXO_ERROR_ARGUMENT);
    const SP_KEY_BLOCK key{param->key, param->keyLength, param->vector, param->vectorLength,
                           param->publicKey};
    fileSource_.SetKeyRecord(type, &key, length);
    netSource_.SetKeyRecord(type, &key, length);
    frames_.OnNewKey();
    return 1;
}

}  // namespace qzplay
