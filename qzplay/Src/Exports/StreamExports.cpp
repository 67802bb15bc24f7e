// Exported functions for streams that the caller pushes.

#include <algorithm>
#include <cstdint>
#include <vector>

#include "qzplay/Src/Exports/GraphCall.h"

using namespace qzplay;
using namespace Quzon::Infra;

int VEXO_OpenStream(int port, const void* header, int headerSize, int bufferSize) {
    // The header and its size are only logged; the graph gets just the buffer size, so a null
    // header is as good as any other.
    return Call(port)
        .enter(".port:%d, header:%p, size:%d, poolsize:%d", port, header, headerSize, bufferSize)
        .rule(PortRules::OpenStream)
        .forward(&CPlayGraph::OpenStream, bufferSize);
}

int VEXO_OpenStreamEx(int port, const void* header, int headerSize, int bufferSize) {
    // Only logs this entry point. The work and the result come from VEXO_OpenStream, which logs
    // its own entry as well.
    ExportCall().enter(".port:%d", port);
    return VEXO_OpenStream(port, header, headerSize, bufferSize);
}

int VEXO_CreateStream(int bufferSize) {
    return ExportCall().enter(".poolsize:%d", bufferSize).run([bufferSize] {
        int port = 0;
        if (!VEXO_GetFreePort(&port)) {
            QZ_LOG(kExportLog, LogLevel::Error, "no free port.\n");
        } else if (VEXO_OpenStream(port, nullptr, 0, bufferSize)) {
            return port;
        } else {
            // The port needs no release here: the OpenStream rule puts it back to Free when
            // opening fails.
            QZ_LOG(kExportLog, LogLevel::Error, "open stream failed.port:%d\n", port);
        }
        return 0;
    });
}

int VEXO_CloseStream(int port) {
    // VEXO_StopSoundShare goes along with the close so that a port in the shared sound list can be
    // taken off it.
    return Call(port)
        .enter()
        .rule(PortRules::CloseStream)
        .close(&CPlayGraph::CloseStream, VEXO_StopSoundShare);
}

int VEXO_CloseStreamEx(int port) {
    ExportCall().enter(".port:%d", port);
    return VEXO_CloseStream(port);
}

int VEXO_DestroyStream(int port) {
    // Success returns at once; the ExportCall below exists only to log the failure.
    if (VEXO_CloseStream(port)) return 1;
    return ExportCall().run([] {
        QZ_LOG(kExportLog, LogLevel::Error, "close stream failed.\n");
        return 0;
    });
}

int VEXO_InputData(int port, const void* data, int size) {
    constexpr int kFramedPort = 100;  // what comes there has no headers of its own
    const auto input = [=](CPlayGraph& graph) {
        auto& stream = graph.Get<CStreamInput>();
        // Other ports get the data as it is, and so do null or empty buffers on the framed port,
        // which leaves the answer to them to InputData. Otherwise eight bytes are put in front,
        // the last two being the size with its low byte first: 300 is 0x012C and becomes 0x2C,
        // 0x01.
        if (port != kFramedPort || !data || size <= 0) return stream.InputData(data, size);
        // The header goes in one piece with its data: all of it is taken or nothing.
        std::vector<std::uint8_t> framed{
            0, 0, 1, 0xF0, 0x1E, 2, static_cast<std::uint8_t>(size), static_cast<std::uint8_t>(size >> 8)};
        const auto* bytes = static_cast<const std::uint8_t*>(data);
        framed.insert(framed.end(), bytes, bytes + size);
        // The stream sees size + 8 bytes. The vector ends with this lambda, so the pointer is good
        // only during the call.
        return stream.InputData(framed.data(), static_cast<int>(framed.size()));
    };
    return Call(port).enterTrace(".port:%d, size:%d", port, size).rule(PortRules::InputData).forward(input);
}

int VEXO_InputVideoData(int port, const void* data, int size) {
    // Carries no rule, so the port state does not refuse it as it does in VEXO_InputData, and
    // nothing is framed here. Video and audio both end in the same CStreamInput::InputData.
    return Call(port)
        .enterTrace(".port:%d, size:%d", port, size)
        .forward(of(&CStreamInput::InputData), data, size);
}

int VEXO_InputAudioData(int port, const void* data, int size) {
    return Call(port)
        .enterTrace(".port:%d, size:%d", port, size)
        .forward(of(&CStreamInput::InputData), data, size);
}

int VEXO_SetStreamOpenMode(int port, int mode) {
    return Call(port)
        .enter(".port:%d, mode:%d", port, mode)
        .rule(PortRules::SetStreamOpenMode)
        .forward(of(&CStreamInput::SetOpenMode), mode);
}

int VEXO_GetStreamOpenMode(int port) { return Call(port).forward(of(&CStreamInput::GetOpenMode)); }

// ---- Buffers ----

int VEXO_GetSourceBufferRemain(int port) {
    // Asks the stream source directly, while VEXO_GetBufferValue asks the stream input and picks a
    // buffer by type.
    return Call(port).rule(PortRules::GetSourceBufferRemain).forward(of(&CNetStreamSource::GetBufferSize));
}

int VEXO_ResetSourceBuffer(int port) {
    return Call(port).enter().rule(PortRules::ResetSourceBuffer).forward(of(&CNetStreamSource::ClearBuffer));
}

int VEXO_ResetBuffer(int port, int type) {
    return Call(port)
        .enter(".port:%d, type:%d", port, type)
        .rule(PortRules::ResetBuffer)
        .forward(of(&CStreamInput::ResetBuffer), type);
}

int VEXO_GetBufferValue(int port, int type) {
    return Call(port)
        .enterTrace(".port:%d, type:%d", port, type)
        .rule(PortRules::GetBufferValue)
        .forward(of(&CStreamInput::GetBufferValue), type);
}

int VEXO_SetDisplayBuf(int port, int count) {
    return Call(port).enter(", port %d, num %d.", port, count).ask([=](CPlayGraph& graph) {
        graph.Get<CPlayMethod>().SetDisplayBufferCount(count);
        // The setter gives no result to pass on, so 1 reports that the graph was reached.
        return 1;
    });
}

// Flushing is requested by writing 1 to a property, not by calling a method.
int VEXO_Flush(int port) { return Call(port).enter().setInt32(PropertyId::Flush, 1); }

int VEXO_ResetSourceBufFlag(int /*port*/) {
    return VEXO_NOT_SUPPORTED("NotSupport VEXO_ResetSourceBufFlag.\n");
}
int VEXO_GetDisplayBuf(int /*port*/) { return VEXO_NOT_SUPPORTED("NotSupport VEXO_GetDisplayBuf.\n"); }

// ---- Delay ----

int VEXO_SetPlayMethod(int port, int start, int slow, int fast, int failed) {
    return Call(port)
        .enter(".port:%d, start:%d, slow:%d, fast:%d, failed:%d", port, start, slow, fast, failed)
        .forward(of(&CStreamInput::SetPlayMethod), start, slow, fast, failed);
}

int VEXO_SetDelayTime(int port, int delay, int threshold) {
    // The pairs 0, 0 and 1, 1 are presets, not times. The first gives start 120 and the second
    // start 0; both give fast 240 and failed 1920. Any other pair is taken literally: 200, 500
    // gives start 200, fast 500 and failed 4000. A mixed pair such as 1, 0 is no preset either.
    const bool isUsual = delay == 0 && threshold == 0;
    const bool isAtOnce = delay == 1 && threshold == 1;
    const int start = isUsual ? 120 : isAtOnce ? 0 : delay;
    const int fast = isUsual || isAtOnce ? 240 : threshold;
    // Clamped before multiplying so that the product fits an int: the largest value is 268435455 *
    // 8 = 2147483640. A negative threshold gives failed 0, although fast itself is passed on
    // unclamped.
    const int failed = std::clamp(fast, 0, INT32_MAX / 8) * 8;
    // Ends in the same method as VEXO_SetPlayMethod with slow fixed at 0, so the later of the two
    // calls replaces the earlier.
    return Call(port)
        .enter(".port:%d, delay:%d, threshold:%d", port, delay, threshold)
        .forward(of(&CStreamInput::SetPlayMethod), start, 0, fast, failed);
}

int VEXO_AdjustFluency(int port, int level) {
    return Call(port)
        .enter(".port:%d, level:%d", port, level)
        .forward(of(&CStreamInput::AdjustFluency), level);
}

int VEXO_SetCacheMode(int port, int mode) {
    // Goes to the stream source, whereas the fluency level above goes to the stream input.
    return Call(port)
        .enter(".port:%d, mode:%d", port, mode)
        .forward(of(&CNetStreamSource::SetCacheMode), mode);
}

int VEXO_SetAudioPlayMethod(int port, int clearTime) {
    return Call(port).enter(".port:%d, cleartime:%d", port, clearTime).forward([=](CPlayGraph& graph) {
        graph.Get<CPlayMethod>().SetAudioClearTime(clearTime);
        // Reports success for each clearTime, because the setter returns nothing that is checked.
        return 1;
    });
}
