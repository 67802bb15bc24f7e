#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>

#include "security/SPAes.h"
#include "security/SPDecrypt.h"
#include "security/StreamKeyRing.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"

namespace Quzon::StreamParser {

// Frames of the recorders' own format (infra/Records/QzavFrame.h). Protected payloads are decrypted where
// they stand in the input, as far as keys are there; a frame whose key is missing is handed on as it is.
class CQZAVStream : public CStreamParseBase {
public:
    // Sub type of the data frames that carry keys for the frames behind them.
    static constexpr int kKeyDistribution = 25;

    // Others build their frames in the same way (ZUVE/ZUVEStream.h). This is what differs.
    struct Make {
        std::uint32_t header, trailer;  // as windows
        int streamType;
        // A frame whose end has another length, or whose check value is wrong, is handed on and says so.
        bool keepsFaulty;
        bool hasKeysInStream;
    };

    CQZAVStream();
    int GetStreamType() const override { return make_->streamType; }
    int SetDecryptKey(int type, const void* key, int length) override;
    bool SetParam(std::string_view name, std::int64_t value) override;
    void Reset() override;
    int FlushRemainder(CLogicData& input, IFrameCallBack& callback) override;

    // Describes one whole frame that was read back from a file. What only the frames before it told, such as
    // the picture size of a predicted frame, is in the record already and stays. Ok or BadArgument.
    int ParseRecord(std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame);

    // See Format::detect.
    static std::size_t Detect(Bytes head);

protected:
    explicit CQZAVStream(const Make& make) : make_(&make) {}
    static std::size_t Detect(Bytes head, const Make& make);

    bool IsStartCode(std::uint32_t window) override;
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    // A damaged frame is four bytes long: what it hides is found behind them.
    bool FindFrameEnd(const CLogicData&, std::size_t, SP_FRAME_INFO&) override { return true; }
    void PassOver(Bytes bytes, std::int64_t offset) override;

private:
    bool HasSoundHeader(const std::uint8_t* header) const;
    int CodecOf(const SP_FRAME_INFO& frame) const;
    static std::optional<std::int64_t> FindHeaderBefore(const CLogicData& input, std::size_t trailer);
    void TellUnknownBeginning(const CLogicData& input, std::size_t first, const SP_FRAME_INFO& frame);
    bool FindHole(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame);
    bool TryChecks(const CLogicData& input, std::size_t first);
    static bool FindZerosAt(const CLogicData& input, std::size_t start, std::size_t length,
                            SP_FRAME_INFO& frame);
    bool CheckEnd(const CLogicData& input, std::size_t start, std::size_t body, SP_FRAME_INFO& frame);
    void Describe(Bytes bytes, SP_FRAME_INFO& frame);
    void Unlock(SP_FRAME_INFO& frame);
    void Decrypt(SP_FRAME_INFO& frame);
    bool DecryptRegion(SP_FRAME_INFO& frame);
    void LearnKeys(Bytes payload);
    void Inherit(SP_FRAME_INFO& frame);
    void CheckNumber(const SP_FRAME_INFO& frame);
    struct Between;
    void TellGap(const SP_FRAME_INFO& next, const Between& before, bool lacksPictures = true);
    void FindReordered(SP_FRAME_INFO& frame);

    const Make* make_;
    CSPAes aes_;
    CSPDecrypt decrypt_;
    CStreamKeyRing ring_;
    bool keysInStream_ = false;

    bool checks_ = false;              // kChecksFrames
    std::optional<bool> fitsChecks_;   // whether pictures fit their check values, once that is known
    std::optional<SP_TIME> lastTime_;  // of the last sound header, for damage behind it
    bool hasSteppedOver_ = false;      // a trailer, or what was damaged

    std::optional<std::uint32_t> lastNumber_;  // of a video frame
    bool hasDamage_ = false;                   // behind that
    // Between frames, since the last picture. Zeros there may fill up: they are a hole where they cut a frame
    // off, or where pictures are missing.
    struct Between {
        std::size_t zeros = 0;               // in a row
        std::optional<std::int64_t> sector;  // the offset of the first whole one
        bool endsInZeros = false;
        bool hasCut = false, hasCutPicture = false;
    } between_;
    std::map<std::uint8_t, SP_FRAME_INFO> keyFrames_;  // the last one of each group of frames
    const SP_FRAME_INFO* lastKey_ = nullptr;           // in keyFrames_

    // How the pictures of a group of frames are shown.
    struct Order {
        std::unique_ptr<CESParser> parser;
        DisplayPlace latest;
        bool isLost = false;  // in a hole of the last picture
    };
    std::map<std::uint8_t, Order> orders_;
};

}  // namespace Quzon::StreamParser
