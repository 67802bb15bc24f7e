/*
 * Collects samples until a block of 10 ms is full, has the library suppress its noise in place and
 * appends the result to the output. Two forms of Noise hide the library's two interfaces behind
 * the same start(), samples() and suppress(); the header found at compile time picks one.
 * setFormat() must have succeeded before process(), and an unfinished block waits in the
 * Suppressor for the next call.
 */
#include "codecs/audio/SpeechEnhancer.h"

#include <algorithm>
#include <array>

// The noise suppression of webrtc-audio-processing, for one block of 10 ms after the other. Version 1 has
// another interface than those before.
#if __has_include(<webrtc/modules/audio_processing/include/audio_processing.h>)
#include <webrtc/modules/audio_processing/include/audio_processing.h>
#include <webrtc/modules/interface/module_common_types.h>

class codecs::SpeechEnhancer::Noise {
public:
    // The level must be 0 to 3, as it is cast to the library's enumeration unchanged; setFormat()
    // turns 4 into 3 for that.
    bool start(int sampleRate, int level) {
        block_.sample_rate_hz_ = sampleRate;
        block_.num_channels_ = 1;
        block_.samples_per_channel_ = static_cast<std::size_t>(sampleRate / 100);
        // When this fails, setFormat() keeps no Suppressor, so suppress() need not ask again.
        if (!processing_) return false;
        auto* noise = processing_->noise_suppression();
        return noise->set_level(static_cast<webrtc::NoiseSuppression::Level>(level)) == 0 &&
               noise->Enable(true) == 0;
    }
    std::int16_t* samples() { return block_.data_; }
    void suppress() { processing_->ProcessStream(&block_); }

private:
    std::unique_ptr<webrtc::AudioProcessing> processing_{webrtc::AudioProcessing::Create()};
    webrtc::AudioFrame block_;
};

#else
#include <modules/audio_processing/include/audio_processing.h>

class codecs::SpeechEnhancer::Noise {
public:
    bool start(int sampleRate, int level) {
        format_ = webrtc::StreamConfig(sampleRate, 1);
        if (!processing_) return false;
        using Level = webrtc::AudioProcessing::Config::NoiseSuppression::Level;
        webrtc::AudioProcessing::Config config;
        config.noise_suppression.enabled = true;
        config.noise_suppression.level = static_cast<Level>(level);
        config.residual_echo_detector.enabled = false;
        processing_->ApplyConfig(config);
        return true;
    }
    std::int16_t* samples() { return block_.data(); }
    void suppress() { processing_->ProcessStream(samples(), format_, format_, samples()); }

private:
    rtc::scoped_refptr<webrtc::AudioProcessing> processing_{webrtc::AudioProcessingBuilder().Create()};
    webrtc::StreamConfig format_;
    // Room for the largest block: 48000 / 100 samples.
    std::array<std::int16_t, 480> block_;
};
#endif

namespace codecs {

struct SpeechEnhancer::Suppressor {
    Noise noise;
    int sampleRate;
    int filled = 0;  // samples of the block
};

SpeechEnhancer::SpeechEnhancer() = default;
SpeechEnhancer::~SpeechEnhancer() = default;

int SpeechEnhancer::setFormat(int sampleRate, int level) {
    // Done before the checks: a refused format leaves none at all, not the old one.
    suppressor_.reset();
    if (sampleRate != 8000 && sampleRate != 16000 && sampleRate != 32000 && sampleRate != 48000) return -7;
    if (level < 0 || level > 4) return -9;

    auto made = std::make_unique<Suppressor>();
    made->sampleRate = sampleRate;
    if (!made->noise.start(sampleRate, std::min(level, 3))) return -1;
    suppressor_ = std::move(made);
    return 0;
}

int SpeechEnhancer::process(const AudioCodecBuffer& in, AudioCodecBuffer& out) {
    if (in.channels != 1) return -5;
    if (in.length < 1) return -4;
    if (in.bits != 16) return -6;
    if (!suppressor_) return -8;
    // These are references, so filled counts on in the Suppressor itself from call to call.
    auto& [noise, sampleRate, filled] = *suppressor_;
    if (in.sampleRate != sampleRate) return -7;
    if (!in.data || !out.data) return -3;

    out.length = 0;
    // An odd last byte is left out.
    for (int at = 0; at + 2 <= in.length; at += 2) {
        noise.samples()[filled++] =
            static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(in.data + at));
        // At 8000 Hz a block has 80 samples: with 79 held, one more sample of 2 bytes brings out
        // 160 bytes.
        if (filled < sampleRate / 100) continue;
        noise.suppress();  // a block that fails stays as it was
        for (int i = 0; i < filled; ++i) out.put(noise.samples()[i]);
        filled = 0;
    }
    return 0;
}

}  // namespace codecs
