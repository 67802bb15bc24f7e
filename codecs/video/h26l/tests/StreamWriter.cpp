/*
 * Turns source pictures into coded packets for the tests, each with the picture that a decoder has
 * to make of it. writeStream brings the sources into the order of coding and passes them one by
 * one to a FrameWriter. That codes a frame as one field or two through PictureWriter, wraps the
 * bytes in a header and keeps the last two frames that aren't bidirectional as references. The
 * frames of a stream therefore have to pass through one FrameWriter in order.
 */
#include "codecs/video/h26l/tests/StreamWriter.h"

#include <algorithm>

#include "codecs/video/h26l/tests/PictureWriter.h"

namespace h26ltest {

namespace {

class FrameWriter {
public:
    explicit FrameWriter(const Stream& stream) : stream_(stream), random_(stream.seed) {}

    Packet write(FrameType type, const Picture& source) {
        const Format& format = stream_.format;
        // Bidirectional frames of a group count 1, 2 and so on; any other frame starts again at 0.
        positionInGroup_ = type == FrameType::Bidirectional ? positionInGroup_ + 1 : 0;
        Packet packet;
        packet.type = type;
        packet.picture = blankPicture(format.width, format.height);
        std::vector<std::uint8_t> payload;
        std::size_t firstField = 0;
        int quantiser = stream_.quantiser;
        std::array<Reference, 2> written;
        for (int field = 0; field < (format.interlaced ? 2 : 1); ++field) {
            PictureTask task = taskOf(type, field);
            const Picture rows = format.interlaced ? fieldOf(source, field) : source;
            task.source = &rows;
            // The second field of an intra frame is predicted from the first, which so far is only
            // in `written`: latest_ still holds the frame before.
            if (type == FrameType::Intra && field == 1) {  // it refers to the first one
                task.type = FrameType::Predicted;
                task.forward = &written[0];
            }
            PictureWriter writer(task, quantiser, random_);
            writer.write();
            quantiser = writer.quantiser();
            written[field] = writer.result();
            payload.insert(payload.end(), writer.payload().begin(), writer.payload().end());
            if (field == 0) firstField = payload.size();
            if (format.interlaced)
                putField(packet.picture, field, written[field].picture);
            else
                packet.picture = written[field].picture;
        }
        packet.bytes = wrap(format, stream_.quantiser, payload, format.interlaced ? firstField : 0);
        // Bidirectional frames never become references. The older pair has to move to earlier_
        // before latest_ is overwritten.
        if (type != FrameType::Bidirectional) {
            earlier_ = std::move(latest_);
            latest_ = std::move(written);
        }
        return packet;
    }

private:
    PictureTask taskOf(FrameType type, int field) const {
        PictureTask task{.format = stream_.format, .type = type, .style = stream_.style};
        if (task.format.interlaced) task.format.height /= 2;
        // In the order of coding the future frame has already been written, so a bidirectional
        // frame finds it in latest_ and the past one in earlier_. A predicted frame looks back to
        // latest_.
        task.forward = type == FrameType::Bidirectional ? &earlier_[field] : &latest_[field];
        task.backward = &latest_[field];
        task.position = positionInGroup_;
        task.distance = stream_.between + 1;
        return task;
    }

    const Stream& stream_;
    std::mt19937 random_;
    int positionInGroup_ = 0;
    std::array<Reference, 2> latest_, earlier_;  // by field; frames have only the first
};

}  // namespace

std::vector<Packet> writeStream(const Stream& stream, const std::vector<Picture>& sources) {
    FrameWriter writer(stream);
    std::vector<Packet> packets;
    const auto write = [&](FrameType type, std::size_t shown) {
        packets.push_back(writer.write(type, sources[shown]));
        packets.back().shown = shown;
    };
    int others = 0;
    // Five sources with `between` = 2 are coded as 0, 3, 1, 2, 4: after 3 comes no whole group, so
    // 4 is a predicted frame of its own.
    for (std::size_t next = 0; next < sources.size();) {
        // What the bidirectional frames refer to comes before them. The last ones may be too few for a group.
        const std::size_t between = next > 0 && next + stream.between < sources.size() ? stream.between : 0;
        write(others++ % stream.intraEvery == 0 ? FrameType::Intra : FrameType::Predicted, next + between);
        for (std::size_t i = 0; i < between; ++i) write(FrameType::Bidirectional, next + i);
        next += between + 1;
    }
    return packets;
}

std::vector<std::uint8_t> wrap(const Format& format, int quantiser, std::span<const std::uint8_t> payload,
                               std::size_t firstField) {
    std::vector<std::uint8_t> bytes(20 + payload.size());
    std::ranges::copy(payload, bytes.begin() + 20);
    // Lowest byte first: 300 becomes 2C 01 00 00.
    const auto put = [&](std::size_t at, std::size_t value) {
        for (int i = 0; i < 4; ++i) bytes[at + i] = std::uint8_t(value >> 8 * i);
    };
    put(4, firstField);
    // Quarter samples and interlacing alone give 2 + 32 = 34.
    put(8, format.oddVectors | format.quarterSamples << 1 | format.bigBlocks << 3 | format.interlaced << 5);
    // A negative quantiser is kept as its two's complement, −8 as 248.
    bytes[12] = std::uint8_t(quantiser);
    put(16, payload.size());
    return bytes;
}

std::vector<Picture> spottedPictures(const Format& format, int count, unsigned seed) {
    std::mt19937 random(seed);
    // A plain remainder, because the standard distributions may give other numbers with another
    // library, and a seed should always mean the same pictures.
    const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    std::vector<Picture> pictures(count, blankPicture(format.width, format.height));
    for (Picture& picture : pictures)
        for (Plane& plane : picture)
            for (int spots = 0; spots < 60; ++spots) {
                const int left = below(plane.width), top = below(plane.height);
                // Sides are 1 to 32 samples. A noise of 8 adds −4 to 3 to the value, hence the
                // clipping below.
                const int size = 1 << below(6), value = below(256), noise = 1 + below(below(2) ? 8 : 256);
                for (int y = top; y < std::min(plane.height, top + size); ++y)
                    for (int x = left; x < std::min(plane.width, left + size); ++x)
                        plane.at(x, y) = std::uint8_t(clipSample(value + below(noise) - noise / 2));
            }
    return pictures;
}

}  // namespace h26ltest
