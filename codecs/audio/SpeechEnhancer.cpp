#include "codecs/audio/SpeechEnhancer.h"

#include <webrtc/modules/audio_processing/include/audio_processing.h>
#include <webrtc/modules/interface/module_common_types.h>

#include <algorithm>

namespace codecs {

struct SpeechEnhancer::Suppressor {
    std::unique_ptr<webrtc::AudioProcessing> processing;
    webrtc::AudioFrame block;
    std::size_t filled = 0;  // samples of the block
};

SpeechEnhancer::SpeechEnhancer() = default;
SpeechEnhancer::~SpeechEnhancer() = default;

int SpeechEnhancer::setFormat(int sampleRate, int level) {
    suppressor_.reset();
    if (sampleRate != 8000 && sampleRate != 16000 && sampleRate != 32000 && sampleRate != 48000) return -7;
    if (level < 0 || level > 4) return -9;

    auto made = std::make_unique<Suppressor>();
    made->processing.reset(webrtc::AudioProcessing::Create());
    if (!made->processing) return -1;
    auto* noise = made->processing->noise_suppression();
    const auto strength = static_cast<webrtc::NoiseSuppression::Level>(std::min(level, 3));
    if (noise->set_level(strength) != 0 || noise->Enable(true) != 0) return -1;
    made->block.sample_rate_hz_ = sampleRate;
    made->block.num_channels_ = 1;
    made->block.samples_per_channel_ = static_cast<std::size_t>(sampleRate / 100);
    suppressor_ = std::move(made);
    return 0;
}

int SpeechEnhancer::process(const AudioCodecBuffer& in, AudioCodecBuffer& out) {
    if (in.channels != 1) return -5;
    if (in.length < 1) return -4;
    if (in.bits != 16) return -6;
    if (!suppressor_) return -8;
    auto& [processing, block, filled] = *suppressor_;
    if (in.sampleRate != block.sample_rate_hz_) return -7;
    if (!in.data || !out.data) return -3;

    out.length = 0;
    for (int at = 0; at + 2 <= in.length; at += 2) {
        block.data_[filled++] = static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(in.data + at));
        if (filled < block.samples_per_channel_) continue;
        filled = 0;
        // A block that fails stays as it was.
        processing->ProcessStream(&block);
        for (std::size_t i = 0; i < block.samples_per_channel_; ++i) out.put(block.data_[i]);
    }
    return 0;
}

}  // namespace codecs
