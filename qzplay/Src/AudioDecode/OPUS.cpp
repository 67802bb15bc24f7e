/*
 * Decodes Opus through functions looked up at run time. Open binds them and makes a decoder
 * handle, Decode passes on the format when it changes and then the packet, and the destructor
 * gives the handle back. The function pointers belong to the process and the handle to one stream.
 * A library whose four functions were found is not released here, so the pointers stay usable for
 * all streams.
 */
#include "qzplay/Src/AudioDecode/OPUS.h"

#include <mutex>

#include "codecs/audio/lyrawave/Lyrawave.h"
#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ModuleLoader.h"

namespace qzplay {
namespace {

namespace LogLevel = Quzon::Infra::LogLevel;
constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\AudioDecode\\OPUS"};

// The functions of the companion library, bound once for the process. One that is missing is looked for again
// by the next stream.
class COpusDecoderSymbol {
public:
    static COpusDecoderSymbol& Instance() {
        static COpusDecoderSymbol instance;
        return instance;
    }

    bool Load() {
        const std::lock_guard lock(mutex_);
        // Being bound last, deInit is set only when the other three are, so this one test stands
        // for all four. After a failure it is null, and the next call binds everything again.
        if (deInit) return true;
        void* const library = LoadModuleLibrary("Lyrawave.dll");
        const auto bind = [&](auto& function, const char* name) {
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
                DllGetProcAddress(library, name));
            return function != nullptr;
        };
        if (bind(init, "OPUS_Dec_Init") && bind(setFormat, "OPUS_Dec_SetFormat") &&
            bind(decode, "OPUS_Dec_Decode") && bind(deInit, "OPUS_Dec_DeInit"))
            return true;
        if (library) DllFree(library);
        return false;
    }

    decltype(&OPUS_Dec_Init) init = nullptr;
    decltype(&OPUS_Dec_SetFormat) setFormat = nullptr;
    decltype(&OPUS_Dec_Decode) decode = nullptr;
    decltype(&OPUS_Dec_DeInit) deInit = nullptr;  // bound last

private:
    std::mutex mutex_;
};

COpusDecoderSymbol& opus() { return COpusDecoderSymbol::Instance(); }

}  // namespace

COPUS::~COPUS() {
    // A handle comes only from init, which runs after Load succeeded, so deInit is bound here.
    if (handle_) opus().deInit(&handle_);
}

int COPUS::Open() {
    if (!opus().Load()) {
        QZ_LOG(kLog, LogLevel::Error, "load Opus dll failed\n");
        return -1;
    }
    if (opus().init(&handle_) != 0) {
        QZ_LOG(kLog, LogLevel::Error, "OPUS init failed.\n");
        return -1;
    }
    return 1;
}

int COPUS::Decode(SP_FRAME_INFO& frame, AudioDecodeOutput& out) {
    if (!handle_) return -1;
    // Both members start at 0, so the first frame of a real stream sets the format.
    if (frame.sampleRate != sampleRate_ || frame.channels != channels_) {
        const OpusFormat format{frame.sampleRate, frame.channels, 0};
        if (opus().setFormat(&handle_, &format) != 0) {
            QZ_LOG(kLog, LogLevel::Error, "OPUS SetFormat failed.\n");
            return -1;
        }
        // Remembered only after success: a refused format is tried again if it comes again, and a
        // return to the old one needs no call.
        sampleRate_ = frame.sampleRate;
        channels_ = frame.channels;
    }
    codecs::AudioCodecBuffer samples{.data = out.pcm, .capacity = out.capacity};
    opus().decode(&handle_, frame.payload, frame.payloadLength, &samples);
    // What decode returns isn't used; the length that it leaves tells whether there is sound.
    out.length = samples.length;
    out.bits = 16;
    return out.length;
}

}  // namespace qzplay
