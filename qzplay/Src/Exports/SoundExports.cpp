// Exported functions for the sound of ports: one port alone is heard, or several share the loudspeaker.

#include <algorithm>
#include <cmath>

#include "qzplay/Src/AudioRecorder/AudioRecorder.h"
#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;
using namespace Quzon::Infra;

namespace {

CPortMgr& ports() { return CPortMgr::GetInstance(); }
// Ports run from 0 to kPorts - 1. CPortMgr::kNoPort is used elsewhere for having none.
bool isPort(int port) { return port >= 0 && port < CPortMgr::kPorts; }

// The mode named is the one in force, not the one asked for. A single sound port and shared ports
// exclude each other, so callers must stop one kind before they start the other.
int refuse(const char* mode) {
    QZ_LOG(kExportLog, LogLevel::Error, "now is %s mode.\n", mode);
    return failWith(VEXO_ERROR_SOUND_MODE);
}

CAudioRecorder& microphone() { return CAudioRecorder::GetInstance(); }

}  // namespace

int VEXO_PlaySound(int port) {
    const ExportCall call = ExportCall().enter(".port:%d", port);
    return call.run([port] {
        if (!isPort(port)) return failWith(VEXO_ERROR_PORT);
        // Checked before anything is stopped, so a refused call leaves the shared ports sounding.
        if (ports().HasShareSoundPort()) return refuse("sharesound");
        // Silences the port heard so far. Its result is ignored, because having nothing to stop
        // must not keep the new port from being heard.
        VEXO_StopSound();
        return Call(port, "VEXO_PlaySound").forward([port](CPlayGraph& graph) {
            // The port is entered before the sound starts and stays entered if PlaySound fails, so
            // a later VEXO_StopSound still reaches it.
            ports().SetSoundPort(port);
            return graph.Get<CPlaySound>().PlaySound();
        });
    });
}

int VEXO_StopSound(void) {
    const ExportCall call = ExportCall().enter(".");
    return call.run([] {
        if (ports().HasShareSoundPort()) return refuse("sharesound");
        return Call(ports().GetSoundPort(), "VEXO_StopSound").forward([](CPlayGraph& graph) {
            // Cleared before the sound stops, so the single mode ends even if StopSound fails and
            // sharing is possible again.
            ports().SetSoundPort(CPortMgr::kNoPort);
            return graph.Get<CPlaySound>().StopSound();
        });
    });
}

int VEXO_PlaySoundShare(int port) {
    return Call(port).enter().forward([port](CPlayGraph& graph) {
        if (ports().HasSoundPort()) return refuse("sound");
        // A port that already shares is neither started nor added a second time.
        if (ports().IsShareSoundPort(port)) {
            QZ_LOG(kExportLog, LogLevel::Info, "port is already included.port:%d\n", port);
            return failWith(VEXO_ERROR_SOUND_SHARED, 1);
        }
        const int result = graph.Get<CPlaySound>().PlaySound();
        // Entered only after the sound has started, unlike in VEXO_PlaySound: a failed start
        // leaves no trace in the shared ports and so does not block the single mode.
        if (result) ports().AddShareSoundPort(port);
        return result;
    });
}

int VEXO_StopSoundShare(int port) {
    const ExportCall call = ExportCall().enter(".port:%d", port);
    return call.run([port] {
        // The mode is checked before the port number, so in single mode even an invalid port gets
        // the error for the sound mode.
        if (ports().HasSoundPort()) return refuse("sound");
        if (!isPort(port)) return failWith(VEXO_ERROR_PORT);
        if (!ports().IsShareSoundPort(port)) {
            QZ_LOG(kExportLog, LogLevel::Error, "port is not included.port:%d\n", port);
            return failWith(VEXO_ERROR_SOUND_NOT_SHARED);
        }
        return Call(port, "VEXO_StopSoundShare").forward([port](CPlayGraph& graph) {
            const int result = graph.Get<CPlaySound>().StopSound();
            // A port whose sound could not be stopped stays in the list, so the call can be
            // repeated.
            if (result) ports().DelShareSoundPort(port);
            return result;
        });
    });
}

int VEXO_SetVolume(int port, uint16_t volume) {
    return Call(port).enter(".port:%d, volume:%d", port, volume).forward(of(&CPlaySound::SetVolume), volume);
}

uint16_t VEXO_GetVolume(int port) {
    // Only the low 16 bits are kept: 65535 passes unchanged, 70000 would come out as 4464.
    return static_cast<uint16_t>(Call(port).forward(of(&CAudioRender::GetAudioVolume)));
}

int VEXO_AdjustWaveAudio(int port, int coefficient) {
    return Call(port)
        .enter(".port:%d, coefficient:%d", port, coefficient)
        .check(coefficient >= -100 && coefficient <= 100)
        .forward([=](CPlayGraph& graph) {
            // Turns the coefficient into a factor: -100 gives 0.0 for silence, 0 gives 1.0 for no
            // change, 50 gives 1.5 and 100 gives 2.0. Dividing by 100.0 keeps the fraction that an
            // integer division would drop.
            return graph.Properties().SetDouble(PropertyId::AudioScaling, (coefficient + 100) / 100.0);
        });
}

int VEXO_SetAudioRenderScaling(int port, float ratio) {
    return Call(port)
        .enter(".port:%d, ratio:%f", port, static_cast<double>(ratio))
        .forward([=](CPlayGraph& graph) {
            // Written as a negation so that NaN is refused too, since every comparison with it is
            // false. Infinity needs its own test. The property is the one that
            // VEXO_AdjustWaveAudio sets, so the later call of the two wins.
            if (!(ratio > 0) || !std::isfinite(ratio)) return failWith(VEXO_ERROR_ARGUMENT);
            return graph.Properties().SetDouble(PropertyId::AudioScaling, ratio);
        });
}

int VEXO_GetAudioRenderScaling(int port, float* ratio) {
    return Call(port).forward([=](CPlayGraph& graph) {
        double value = 0;
        if (!ratio) return failWith(VEXO_ERROR_ARGUMENT);
        const int result = graph.Properties().GetDouble(PropertyId::AudioScaling, &value);
        // The caller's value is replaced only on success. After VEXO_AdjustWaveAudio with 50 this
        // reads 1.5, as both share one property.
        if (result == 1) *ratio = static_cast<float>(value);
        return result;
    });
}

int VEXO_ChooseAudio(int port, int channel, int chosen) {
    return Call(port)
        .enter(".port:%d, channel:%d, flag:%d", port, channel, chosen)
        .forward(of(&CAudioRender::ChooseAudio), channel, chosen);
}

int VEXO_GetAudioChooseState(int port, int channel, int* chosen) {
    return Call(port)
        .enter(".port:%d, channel:%d", port, channel)
        .forward(of(&CAudioRender::GetAudioChooseState), channel, chosen);
}

int VEXO_GetAudioChannels(int port, int* count) {
    return Call(port).enter().forward(of(&CPlaySound::GetAudioChannels), count);
}

int VEXO_EnableAudioChannel(int port, int side, int enabled) {
    return Call(port)
        .enter(".port:%d, channel:%d, enable:%d", port, side, enabled)
        .forward(of(&CAudioRender::EnableAudioChannel), side, enabled);
}

int VEXO_SetSEnhanceMode(int port, int mode) {
    return Call(port).forward(of(&CAudioRender::SetSEnhanceMode), mode);
}

// ---- Sound of the computer's microphone ----

int VEXO_OpenAudioRecord(VEXO_AudioRecordCallBack function, int bits, int sampleRate, int length, int mode,
                         intptr_t user) {
    const ExportCall call = ExportCall().enter(".proccb:%p, bits:%d, fre:%d, length:%d",
                                               reinterpret_cast<void*>(function), bits, sampleRate, length);
    return call.run([=] {
        // A length out of range does not fail the call: it is moved to the nearest limit and
        // logged, and recording starts with that. Callers must not count on blocks of the length
        // they asked for.
        const int fitting = std::clamp(length, CAudioRecorder::kShortestBlock, CAudioRecorder::kLongestBlock);
        if (fitting != length)
            QZ_LOG(kExportLog, LogLevel::Error, "audio record length %d is invalid,cut length to %d.\n",
                   length, fitting);
        return microphone().Start(function, bits, sampleRate, fitting, mode, user);
    });
}

int VEXO_CloseAudioRecord(void) {
    // There is one recorder for the whole process, so this ends the recording whoever started it.
    return ExportCall().enter(".").run([] { return microphone().Stop(); });
}

int VEXO_SpeechChange(int start, int pitch, int quick) {
    return ExportCall().enter(".start:%d, pitch:%d, quick:%d", start, pitch, quick).run([=] {
        return microphone().SpeechChange(start, pitch, quick);
    });
}

int VEXO_SetAudioRecScaling(float ratio) {
    const ExportCall call = ExportCall().enter(".ratio:%f", static_cast<double>(ratio));
    return call.run([ratio] {
        // NaN fails the comparison and is refused together with zero and negative ratios.
        return ratio > 0 ? microphone().SetAudioRecScaling(ratio) : failWith(VEXO_ERROR_ARGUMENT);
    });
}

int VEXO_GetAudioRecScaling(float* ratio) {
    return ExportCall().run([ratio] {
        if (!ratio) return failWith(VEXO_ERROR_ARGUMENT);
        // Starts at 0 because *ratio is written below whatever the result, unlike in
        // VEXO_GetAudioRenderScaling, which keeps the caller's value on failure.
        double value = 0;
        const int result = microphone().GetAudioRecScaling(&value);
        *ratio = static_cast<float>(value);
        return result;
    });
}

int VEXO_SetSpeakerAutoEnable(int enable) {
    // The value is logged but has no effect: the answer is the same for each enable.
    return ExportCall().enter(".enable:%d", enable).run([] { return failWith(VEXO_ERROR_NOT_SUPPORTED); });
}
