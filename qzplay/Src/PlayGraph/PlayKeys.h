#pragma once

#include "qzplay/include/vexo.h"

namespace qzplay {

class CFileStreamSource;
class CFramePath;
class CNetStreamSource;

// The keys of encrypted records, for every part of a port that decrypts. Results are those of the exported
// functions.
class CPlayKeys {
public:
    CPlayKeys(CFramePath& frames, CFileStreamSource& fileSource, CNetStreamSource& netSource)
        : frames_(frames), fileSource_(fileSource), netSource_(netSource) {}

    int SetDecodeKey(const void* key, int length);
    int SetSecurityKey(const void* key, int length);
    int SetSecurityKeyEx(int type, const VEXO_DECRYPT_PARAM* param, int length);

private:
    CFramePath& frames_;
    CFileStreamSource& fileSource_;
    CNetStreamSource& netSource_;
};

}  // namespace qzplay
