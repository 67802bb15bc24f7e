// Exported functions for decoding: settings, engines, keys.

#include <algorithm>
#include <array>
#include <cstdint>

#include "qzplay/Src/Exports/GraphCall.h"
#include "qzplay/Src/PlayGraph/HookDecryptor.h"

using namespace qzplay;
using namespace Quzon::Infra;

int VEXO_SetInt32(int port, int id, int value) {
    return Call(port).enter(".port:%d, type:%d, value:%d", port, id, value).setInt32(id, value);
}

int VEXO_GetInt32(int port, int id, int* value) {
    return Call(port).enter(".port:%d, type:%d", port, id).forward([=](CPlayGraph& graph) {
        return value ? graph.Properties().GetInt32(id, value) : 0;
    });
}

int VEXO_SetDecCBStream(int port, int stream) {
    return Call(port)
        .enter(".port:%d, stream:%d", port, stream)
        .setInt32(PropertyId::DecodeCallbackStream, stream);
}

int VEXO_ChooseFrame(int port, int frame) {
    return Call(port).enter(".port:%d, frame:%d", port, frame).setInt32(PropertyId::FrameChoice, frame);
}

int VEXO_SetDecodeThreadNum(int port, int threads) {
    return Call(port).enter(".port:%d, num:%d", port, threads).setInt32(PropertyId::DecodeThreads, threads);
}

int VEXO_SetDecodeStrategy(int port, int strategy) {
    return Call(port)
        .enter(".port:%d, strategy:%d", port, strategy)
        .setInt32(PropertyId::DecodeStrategy, strategy);
}

int VEXO_SetEngine(int port, int decodeType, int renderType) {
    return Call(port)
        .enter(".port:%d, decodetype:%d, rendertype:%d", port, decodeType, renderType)
        .forward([=](CPlayGraph& graph) {
            Property& settings = graph.Properties();
            if (decodeType != 0 && settings.SetInt32(PropertyId::DecoderType, decodeType) <= 0) {
                QZ_LOG(kExportLog, LogLevel::Debug, "SetDecodeEngine failed.\n");
                return 0;
            }
            if (renderType != 0 && settings.SetInt32(PropertyId::RenderType, renderType) <= 0) {
                QZ_LOG(kExportLog, LogLevel::Debug, "SetRenderMode failed.\n");
                return 0;
            }
            return 1;
        });
}

int VEXO_SetAVSyncType(int port, int type) {
    return Call(port).enter(".port:%d, type:%d", port, type).forward(of(&CPlayMethod::SetAVSyncType), type);
}

float VEXO_GetPossibleSpeed(int port) { return Call(port).ask(of(&CFramePath::PossibleSpeed)); }

int VEXO_EnableLargePicAdjustment(int port, unsigned mode) {
    return Call(port)
        .enter(".port:%d, mode:%u", port, mode)
        .check(mode <= 4)
        .forward(&CPlayGraph::SetDecodeMode, static_cast<int>(mode));
}

int VEXO_SetPrivacyRecover(int port, int on) {
    return Call(port).enter(".port:%d, enable:%d", port, on).forward(notAvailable);
}

// ---- Keys. They never reach the log ----

int VEXO_SetDecodeKey(int port, const char* key, int length) {
    return Call(port)
        .enter(".port:%d, length:%d", port, length)
        .forward(of(&CPlayKeys::SetDecodeKey), key, length);
}

int VEXO_SetSecurityKey(int port, const void* key, int length) {
    return Call(port)
        .enter(".port:%d, length:%d", port, length)
        .forward(of(&CPlayKeys::SetSecurityKey), key, length);
}

namespace {

// One record of the keys that a stream names by an id, as the demux library takes them: 1, the id, the key.
int setNamedKey(CPlayKeys& keys, const VEXO_DECRYPT_PARAM& param) {
    constexpr std::size_t kIdLength = 16, kKeyLength = 32;
    const auto fits = [](const unsigned char* data, int length, std::size_t room) {
        return length >= 0 && static_cast<std::size_t>(length) <= room && (data || length == 0);
    };
    if (!fits(param.vector, param.vectorLength, kIdLength) || !fits(param.key, param.keyLength, kKeyLength))
        return failWith(VEXO_ERROR_ARGUMENT);
    std::array<std::uint8_t, 1 + kIdLength + kKeyLength> block{1};
    std::copy_n(param.vector, param.vectorLength, block.begin() + 1);
    std::copy_n(param.key, param.keyLength, block.begin() + 1 + kIdLength);
    return keys.SetSecurityKey(block.data(), block.size());
}

}  // namespace

int VEXO_SetSecurityKeyEx(int port, int type, const VEXO_DECRYPT_PARAM* param, int length) {
    return Call(port).enter(".port:%d, length:%d", port, length).forward([=](CPlayGraph& graph) {
        if (!param) {
            QZ_LOG(kExportLog, LogLevel::Error, "DECRYPT_PARAM is NULL.port:%d\n", port);
            return 0;
        }
        auto& keys = graph.Get<CPlayKeys>();
        if (type == 1) return keys.SetSecurityKey(param->key, param->keyLength);
        if (type == 2) return setNamedKey(keys, *param);
        if (type >= 3 && type <= 7) return keys.SetSecurityKeyEx(type, param, length);
        return failWith(VEXO_ERROR_NOT_SUPPORTED);
    });
}

int VEXO_Register3rdDecryptHook(const DecryptHook* hook) {
    return ExportCall().run([hook] { return RegisterDecryptHook(hook) ? 1 : failWith(VEXO_ERROR_ARGUMENT); });
}

int VEXO_InitThirdPartyLibrary(int port, const char* /*server*/, int serverPort, const char* /*mac*/) {
    return Call(port).enter(".port:%d, serverPort:%d", port, serverPort).forward(notAvailable);
}
