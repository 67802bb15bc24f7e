#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac/Result.h"

namespace codecs::svac {

// Decrypts the units of secured streams. Such a stream tells now and then how it is encrypted; that is when a
// new key comes into force. Signatures are not checked: nothing here says that a stream is authentic.
class StreamSecurity {
public:
    explicit StreamSecurity(Messages& messages);
    ~StreamSecurity();

    void setKey(std::span<const std::uint8_t> key);  // empty: none
    Result readParameters(BitReader& reader);
    // A unit that its header calls encrypted. It ends with a whole block afterwards.
    void decrypt(std::vector<std::uint8_t>& payload);

private:
    struct Cipher;
    Result makeCipher(int type);

    Messages& messages_;
    std::vector<std::uint8_t> key_;
    bool isKeyNew_ = false;
    bool isEncrypted_ = false;
    int type_ = -1;  // of the cipher
    std::unique_ptr<Cipher> cipher_;
};

}  // namespace codecs::svac
