/*
 * Takes decoded pieces of sound, changes their samples in place and passes them to the render of
 * their channel. A piece goes through the sides, the noise enhancement and the loudness, in that
 * order, and then to the device. Open makes the main channel's render, while the others are made
 * by their first piece; Close drops them all. Settings that concern all channels are atomics, and
 * what belongs to one channel is used under that channel's mutex, so the order between setting a
 * flag and taking a mutex matters in Close and Pause.
 */
#include "qzplay/Src/AudioRender/AudioRender.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioRender\\AudioRender"};
constexpr int kRenderType = 1;

// A side that is off plays what the other one plays.
void muteSides(const AudioDecodeOutput& piece, bool left, bool right) {
    if (piece.channels < 2 || (left && right)) return;
    const int sample = piece.bits / 8;
    // Goes by pairs of samples and leaves an incomplete pair at the end alone: at 16 bits a piece
    // of 10 bytes has pairs at 0 and 4, and its last 2 bytes stay as they are.
    for (int at = 0; sample > 0 && at + 2 * sample <= piece.length; at += 2 * sample) {
        std::uint8_t* const first = piece.pcm + at;
        std::uint8_t* const second = first + sample;
        const auto bytes = static_cast<std::size_t>(sample);
        if (left)
            std::memcpy(second, first, bytes);
        else if (right)
            std::memcpy(first, second, bytes);
        else
            std::memset(first, 0, 2 * bytes);
    }
}

}  // namespace

bool CAudioRender::exists(unsigned channel) const {
    // The index is unsigned, so a negative one arrives as a huge number and this one comparison
    // refuses it too.
    if (channel < MAX_AUDIO_RENDER) return true;
    QZ_LOG(kLog, LogLevel::Error, "nChannelID < 0 || nChannelID >= MAX_AUDIO_RENDER\n");
    return false;
}

// Each under its own mutex.
template <typename Call>
void CAudioRender::forEachRender(Call call) {
    // The call runs with the channel's mutex held, so it must not come back to a method that locks
    // the same channel. Channels without a render are passed over.
    for (Channel& channel : channels_) {
        const std::lock_guard lock(channel.mutex);
        if (channel.render) call(*channel.render);
    }
}

bool CAudioRender::hasMainRender() {
    {
        // The block ends the lock before the return, since callers go on with forEachRender, which
        // takes this mutex again.
        Channel& main = channels_[MAIN_AUDIO_RENDER];
        const std::lock_guard lock(main.mutex);
        if (main.render) return true;
    }
    QZ_LOG(kLog, LogLevel::Error, "m_pRender[MAIN_AUDIO_RENDER] is null\n");
    return false;
}

std::unique_ptr<IKWAudioRender> CAudioRender::create() const {
    auto render = create_(kRenderType);
    // A channel that gets its first piece during a pause has to start out held like the others.
    if (render && paused_) render->Pause(true);
    return render;
}

int CAudioRender::Open() {
    Channel& main = channels_[MAIN_AUDIO_RENDER];
    const std::lock_guard lock(main.mutex);
    if (opened_ || main.render) {
        QZ_LOG(kLog, LogLevel::Error, "KW_NULL != m_pRender[MAIN_AUDIO_RENDER]\n");
        return 0;
    }
    main.render = create();
    if (!main.render) {
        QZ_LOG(kLog, LogLevel::Error, "CreateAudioRender fail\n");
        return -1;
    }
    opened_ = true;
    return 0;
}

int CAudioRender::Close() {
    // Cleared before the channels are visited: a Render that already holds a mutex is finished
    // before its channel is emptied here, and a later one sees the flag and makes no new render.
    opened_ = false;
    for (Channel& channel : channels_) {
        const std::lock_guard lock(channel.mutex);
        channel.render.reset();
        channel.level.Begin();
    }
    // Pause and sides go back to their defaults. The chosen channels, the enhancement mode and the
    // scaling stay for the next Open.
    paused_ = false;
    for (auto& side : sides_) side = true;
    return 0;
}

int CAudioRender::Render(const AudioDecodeOutput& piece) {
    // Copies the description but not the samples: length and format may change here without the
    // caller seeing it, while pcm still points to the caller's buffer.
    AudioDecodeOutput changed = piece;
    if (!exists(piece.channelIndex)) return -1;
    Channel& channel = channels_[piece.channelIndex];
    const std::lock_guard lock(channel.mutex);
    if (!opened_) return -1;  // asked under the mutex: a channel made after Close would play on
    if (!channel.render) channel.render = create();
    if (!channel.render) {
        QZ_LOG(kLog, LogLevel::Error, "KW_NULL == m_pRender[nChannelID %d\n", piece.channelIndex);
        return -1;
    }

    if (changed.pcm) {
        muteSides(changed, sides_[0], sides_[1]);
        const bool enhanced = channel.enhance.Enhance(changed);
        if (enhanced && changed.length == 0) return 0;  // the sound waits there for the next piece
        // A negative length counts as 0, since as a size it would become huge.
        const std::span samples(changed.pcm, static_cast<std::size_t>(std::max(changed.length, 0)));
        // The device goes on where the channel isn't chosen: its time passes like that of the others.
        const double level = channel.chosen ? scaling_.load() : 0;
        channel.level.Apply(samples, changed.bits, changed.channels, changed.sampleRate, level);
    }
    // A piece without samples gets here unchanged, so the render decides about it. Any failure of
    // the render becomes -2, which keeps it apart from the refusals above.
    return channel.render->Render(changed) == 0 ? 0 : -2;
}

int CAudioRender::ClearBuffer() {
    for (Channel& channel : channels_) {
        const std::lock_guard lock(channel.mutex);
        if (channel.render) channel.render->ClearBuffer();
        channel.level.Begin();
    }
    return 1;
}

int CAudioRender::Reset(int flag) { return flag == 1 ? ClearBuffer() : 1; }

int CAudioRender::Pause(bool on) {
    // Set before the loop, so that no channel is missed: a render made earlier is reached by the
    // loop, and one made later reads the flag in create.
    paused_ = on;
    forEachRender([=](IKWAudioRender& render) { render.Pause(on); });
    return 1;
}

int CAudioRender::GetBufferedTime(const AudioDecodeOutput& piece) {
    if (!opened_ || !exists(piece.channelIndex)) return -1;
    Channel& channel = channels_[piece.channelIndex];
    const std::lock_guard lock(channel.mutex);
    return channel.render ? channel.render->GetBufferedTime() : 0;
}

int CAudioRender::GetRenderError(const AudioDecodeOutput& piece) {
    if (!opened_ || !exists(piece.channelIndex)) return 0;
    Channel& channel = channels_[piece.channelIndex];
    const std::lock_guard lock(channel.mutex);
    return channel.render ? channel.render->GetRenderError() : 0;
}

int CAudioRender::GetAudioVolume() {
    if (!hasMainRender()) return failWith(VEXO_ERROR_STATE);
    int volume = 0;  // the same for all
    forEachRender([&](IKWAudioRender& render) { volume = render.GetVolume(); });
    return volume;
}

int CAudioRender::SetAudioVolume(int volume) {
    if (!hasMainRender()) return -1;
    int result = 0;
    // The answer of the last render visited counts; 0 from it becomes -2 for the caller.
    forEachRender([&](IKWAudioRender& render) { result = render.SetAudioVolume(volume); });
    return result ? 0 : -2;
}

int CAudioRender::GetAudioChooseState(unsigned channel, int* chosen) {
    if (!exists(channel) || !chosen) return failWith(VEXO_ERROR_ARGUMENT);
    const std::lock_guard lock(channels_[channel].mutex);
    *chosen = channels_[channel].chosen;
    return 1;
}

int CAudioRender::ChooseAudio(unsigned channel, int chosen) {
    if (!exists(channel)) return failWith(VEXO_ERROR_ARGUMENT);
    const std::lock_guard lock(channels_[channel].mutex);
    channels_[channel].chosen = chosen != 0;
    return 1;
}

int CAudioRender::EnableAudioChannel(unsigned side, int enabled) {
    if (side >= sides_.size()) {
        QZ_LOG(kLog, LogLevel::Error, "nChnNum < 0 || nChnNum > 1\n");
        return failWith(VEXO_ERROR_ARGUMENT);
    }
    // Holds for all channels, from the next piece on; what is already queued keeps its sides.
    sides_[side] = enabled != 0;
    return 1;
}

int CAudioRender::SetSEnhanceMode(int mode) {
    if (mode < -1 || mode > 4) return failWith(VEXO_ERROR_ARGUMENT);
    for (Channel& channel : channels_) {
        const std::lock_guard lock(channel.mutex);
        channel.enhance.SetMode(mode);
    }
    return 1;
}

void CAudioRender::SetAudioClearTime(int time, int value) {
    if (hasMainRender())
        forEachRender([=](IKWAudioRender& render) { render.SetAudioClearTime(time, value); });
}

int CAudioRender::SetDouble(int id, double value) {
    // NaN and infinity are refused because they would spoil each sample they are multiplied with.
    // Zero and negative factors pass.
    if (id != PropertyId::AudioScaling || !std::isfinite(value)) return 0;
    scaling_ = value;
    return 1;
}

int CAudioRender::GetDouble(int id, double* value) {
    if (id != PropertyId::AudioScaling || !value) return 0;
    *value = scaling_;
    return 1;
}

}  // namespace qzplay
