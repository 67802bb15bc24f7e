/*
 * Times the decoders of G.711 A-law and Microsoft ADPCM against FFmpeg, and that of G.726 against
 * spandsp. Both sides of a comparison decode the same pseudo-random bytes, made by speech and cut
 * into frames of a fixed length. againstFFmpeg keeps one Peer for all rounds and takes our decoder
 * as a function. G.726 has a function of its own, as its state runs on from frame to frame and has
 * to begin anew in each round.
 */
#include <spandsp.h>

#include <memory>
#include <random>
#include <vector>

#include "benchmarks/Bench.h"
#include "codecs/audio/Adpcm.h"
#include "codecs/audio/G711.h"
#include "codecs/audio/G726.h"
#include "codecs/audio/tests/FFmpegAudio.h"

// Sound is decoded frame by frame: 20 ms of 8 kHz speech at a time, for ten minutes of it.
namespace {

// 30,000 frames of 160 samples are 4,800,000 samples, which at 8,000 a second last 600 seconds.
constexpr int kFrames = 30'000;
constexpr int kSamples = 160;

std::vector<std::uint8_t> speech(std::size_t frameBytes) {
    // A fixed seed, so every run decodes the same bytes.
    std::mt19937 random(1);
    std::vector<std::uint8_t> bytes(kFrames * frameBytes);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

// One context of FFmpeg's, its packet and frame reused as a player would.
class Peer {
public:
    Peer(AVCodecID id, int blockBytes)
        : context_(ffmpeg::open(avcodec_find_decoder(id), 1, blockBytes)),
          packet_(av_packet_alloc()),
          frame_(av_frame_alloc()) {}

    void decode(std::uint8_t* bytes, std::size_t length) {
        // The packet merely points to the caller's bytes and owns nothing, so they have to stay
        // valid during the call.
        packet_->data = bytes;
        packet_->size = static_cast<int>(length);
        // Expects one frame for every packet at once. A decoder that asked for more input first
        // would count as failed here.
        if (avcodec_send_packet(context_.get(), packet_.get()) != 0 ||
            avcodec_receive_frame(context_.get(), frame_.get()) != 0)
            std::exit(1);
    }

private:
    std::unique_ptr<AVCodecContext, ffmpeg::Free> context_;
    std::unique_ptr<AVPacket, ffmpeg::Free> packet_;
    std::unique_ptr<AVFrame, ffmpeg::Free> frame_;
};

template <typename Decode>
void againstFFmpeg(const char* name, AVCodecID id, std::size_t frameBytes, Decode decode) {
    auto bytes = speech(frameBytes);
    // A mono block of Microsoft ADPCM begins with the number of its predictor, and a random byte
    // could lie outside the table. For A-law the change does no harm, since every byte is a valid
    // sample there.
    for (std::size_t at = 0; at < bytes.size(); at += frameBytes) bytes[at] %= codecs::kMicrosoftPredictors;
    std::vector<std::uint8_t> pcm(4096);
    Peer peer(id, static_cast<int>(frameBytes));
    const auto each = [&](auto work) {
        for (std::size_t at = 0; at < bytes.size(); at += frameBytes) work(bytes.data() + at);
    };
    bench::compare(
        name,
        [&] {
            each([&](const std::uint8_t* frame) {
                // Made anew for each frame, so that each is written to the start of pcm with the
                // full capacity.
                codecs::AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
                decode(frame, out);
            });
        },
        "FFmpeg", [&] { each([&](std::uint8_t* frame) { peer.decode(frame, frameBytes); }); });
}

void g726(int codeBits) {
    // 160 samples at 2, 4 or 5 bits are 40, 80 or 100 bytes, so a frame always ends on a whole
    // byte.
    const std::size_t frameBytes = static_cast<std::size_t>(kSamples * codeBits / 8);
    const auto bytes = speech(frameBytes);
    std::vector<std::uint8_t> pcm(4096);
    const std::string name = "10 min of G.726, " + std::to_string(codeBits * 8) + " kbit/s";
    bench::compare(
        name.c_str(),
        [&] {
            codecs::G726Decoder decoder;
            decoder.setFormat(codeBits, 0);
            for (std::size_t at = 0; at < bytes.size(); at += frameBytes) {
                codecs::AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
                decoder.decode(bytes.data() + at, static_cast<int>(frameBytes), out);
            }
        },
        "spandsp",
        [&] {
            // Given no state, spandsp allocates one, which g726_free below has to release. The
            // rate is in bits a second: 4 bits at 8,000 samples give 32,000.
            g726_state_t* const state =
                g726_init(nullptr, codeBits * 8000, G726_ENCODING_LINEAR, G726_PACKING_LEFT);
            for (std::size_t at = 0; at < bytes.size(); at += frameBytes)
                g726_decode(state, reinterpret_cast<std::int16_t*>(pcm.data()), bytes.data() + at,
                            static_cast<int>(frameBytes));
            g726_free(state);
        });
}

}  // namespace

int main() {
    av_log_set_level(AV_LOG_QUIET);
    againstFFmpeg("10 min of G.711", AV_CODEC_ID_PCM_ALAW, kSamples,
                  [](const std::uint8_t* frame, auto& out) { codecs::decodeALaw(frame, kSamples, out); });
    // A block of 86 bytes also holds 160 samples: 7 bytes of header with the first two, then 79
    // bytes with two each.
    againstFFmpeg("10 min of Microsoft ADPCM", AV_CODEC_ID_ADPCM_MS, 86,
                  [](const std::uint8_t* frame, auto& out) {
                      codecs::decodeMicrosoftBlock({frame, 86}, 1, out);
                  });
    for (const int codeBits : {2, 4, 5}) g726(codeBits);
}
