/*
 * Reads the fixed header, steps over the list of sources and the extension, and cuts the padding
 * off what is left.
 */
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPacket.h"

#include "infra/Utils/ByteReader.h"

namespace Quzon::StreamParser {

std::optional<RtpPacket> ReadRtpPacket(Bytes data) {
    constexpr int kVersion = 2, kPadded = 0x20, kExtended = 0x10;
    Infra::ByteReader reader(data);
    const int flags = reader.u8(), type = reader.u8();
    RtpPacket packet{
        type & 0x7F, (type & 0x80) != 0, reader.be<std::uint16_t>(), reader.be<std::uint32_t>(), {}};
    reader.skip(4);  // who sends it
    if (!reader.ok() || flags >> 6 != kVersion) return std::nullopt;
    reader.skip(4 * static_cast<std::size_t>(flags & 15));
    if (flags & kExtended) {
        reader.skip(2);
        reader.skip(4 * std::size_t{reader.be<std::uint16_t>()});
    }
    // The last byte of a padded packet counts the padding, itself included: with 20 bytes left and
    // a 4 there, 16 are payload. Padding that takes up everything leaves the payload empty.
    const std::size_t padding = flags & kPadded ? data.back() : 0;
    if (reader.left() > padding) packet.payload = reader.rest().first(reader.left() - padding);
    return packet;
}

}  // namespace Quzon::StreamParser
