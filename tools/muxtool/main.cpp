// muxtool: makes record files out of bare elementary streams, for tests and sample disks.
#include <getopt.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "infra/Utils/PackedTime.h"
#include "platform/unfinishedfile.h"
#include "streampackage/Src/Package.h"
#include "streamparser/Src/ESParse/DisplayOrder.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "tools/muxtool/Sound.h"

namespace {

using std::runtime_error;

constexpr char kUsage[] =
    "muxtool [OPTION…] VIDEO OUTPUT\n"
    "  VIDEO             an elementary stream, such as in.h264 or in.h265; or sound alone\n"
    "  --type N          container type: 3, a ZAV record file, when not given; 1 ASF (5 as a broadcast),\n"
    "                    2 AVI, 4 FLV, 10 TS, 11 PS, 13 Matroska, 14 MP4, 16 WAV\n"
    "  --audio FILE      sound: .alaw, .mulaw, .aac or .mp2\n"
    "  --start TIME      local time of the first picture, \"2024-03-15 09:00:00\"; now when not given\n"
    "  --key-file FILE   encrypts all frames with the 16, 24 or 32 bytes in it\n"
    "  --watermark TEXT  stands in the record with each key frame\n"
    "  --stall FROM-TO   as over a weak network: what is due between these seconds comes at the second one "
    "and is\n"
    "                    stamped then; 3-5-4.5: and what was due before 4.5 never comes. May be given again\n"
    "  --seconds         time stamps are whole seconds\n";

// In ms.
struct Stall {
    // A frame due from `from` up to, but not at, `to` is stamped `to`; of these, the ones due
    // before `lostUntil` are dropped. With 0 there nothing is lost.
    std::uint32_t from = 0, to = 0, lostUntil = 0;
};

struct Options {
    int type = SGContainer::ZAV;
    std::vector<Stall> stalls;
    bool hasWholeSeconds = false;
    std::string video, output, audio, keyFile, watermark;
    std::int64_t start = Quzon::Infra::toSeconds(Quzon::Infra::localNow());
};

std::int64_t parseTime(const char* text) {
    using namespace Quzon::Infra;
    const auto time = readTime(text);
    if (!time) throw runtime_error(std::string("no time: ") + text);
    // A year that the packed form cannot hold comes back changed from the round trip, and that is
    // how it is found out.
    if (unpackTime(packTime(*time)).year != time->year) throw runtime_error("records are of 2000 to 2063");
    return toSeconds(*time);
}

Stall parseStall(const char* text) {
    double from = 0, to = 0, lostUntil = 0;
    // The third number may be missing: "3-5" gives 2 and leaves lostUntil at 0, "3-5-4.5" gives 3.
    const int numbers = std::sscanf(text, "%lf-%lf-%lf", &from, &to, &lostUntil);
    // The limit of 1e6 seconds makes 1e9 ms, which still fits the 32 bits of a stamp.
    if (numbers < 2 || from < 0 || to < from || to > 1e6 || lostUntil < 0 || lostUntil > to)
        throw runtime_error(std::string("no stall: ") + text);
    const auto milliseconds = [](double seconds) { return static_cast<std::uint32_t>(seconds * 1000); };
    return {milliseconds(from), milliseconds(to), milliseconds(lostUntil)};
}

int parseNumber(const char* text) {
    char* end = nullptr;
    const long number = std::strtol(text, &end, 10);
    // Text without digits leaves end at the start, and "14x" leaves it at the x; both are refused.
    // Whether a muxer exists for the number shows only in the constructor of Muxer.
    if (end == text || *end != 0 || number < 0 || number > 255)
        throw runtime_error(std::string("no type: ") + text);
    return static_cast<int>(number);
}

// The frames of the video, cut by the demultiplexer.
class Video {
public:
    // The parser is created last, because the destructor does not run when a constructor throws: a
    // file refused before that leaves no handle behind.
    explicit Video(const std::string& path) : path_(path) {
        if (!file_.open(path, platform::Access::read, platform::Disposition::openExisting))
            throw runtime_error("cannot read " + path);
        refuseJpeg();
        handle_ = SP_CreateStreamParser(0);
    }
    ~Video() { SP_Destroy(handle_); }
    // A copy would destroy the same parser handle a second time.
    Video(const Video&) = delete;
    Video& operator=(const Video&) = delete;

    // The bytes hold until the next call. False at the end.
    bool next(SP_FRAME_INFO& frame) {
        // Takes out all that the parser has ready before feeding it more. ended_ is looked at only
        // after that, so the frames which the final flush sets free are still handed out.
        for (;;) {
            while (SP_GetOneFrame(handle_, &frame) == ParserResult::Ok)
                if (frame.type == FrameType::Video && frame.payload) return true;
            if (ended_) return false;
            feed();
        }
    }

private:
    // Nothing marks one in a row of them: sooner or later their bytes look like another video's.
    void refuseJpeg() {
        constexpr std::uint8_t kMark[] = {0xFF, 0xD8, 0xFF};
        // Zeros, so that a file of fewer than three bytes does not match the mark.
        std::uint8_t start[std::size(kMark)] = {};
        file_.read(start, sizeof start);
        if (std::ranges::equal(start, kMark)) throw runtime_error(path_ + ": bare JPEG pictures");
        // The parser has to get the bytes just looked at as well.
        file_.seek(0);
    }

    // Gives the parser one block, or flushes it once the file is at its end.
    void feed() {
        const std::size_t length = file_.read(block_.data(), block_.size());
        // A length of 0 means either the end or a failed read; only the error tells them apart.
        if (length == 0 && file_.error() != 0) throw runtime_error("cannot read on in " + path_);
        ended_ = length == 0;
        const int result =
            ended_ ? SP_FlushBuffer(handle_) : SP_InputData(handle_, block_.data(), static_cast<int>(length));
        // Undetected is no failure while more blocks may come, but at the flush it is final.
        if (result != ParserResult::Ok && (ended_ || result != ParserResult::Undetected))
            throw runtime_error(path_ + ": not a stream that can be read, error " + std::to_string(result));
    }

    std::string path_;
    platform::File file_;
    std::vector<std::uint8_t> block_ = std::vector<std::uint8_t>(1 << 20);
    int handle_ = 0;
    bool ended_ = false;
};

// A file whose name appears only when all is written. What is no file, such as /dev/null, is written as it
// is.
class PartFile {
public:
    explicit PartFile(const std::string& path) : path_(path) {
        const bool isThere = std::filesystem::exists(path);
        if (isThere && !std::filesystem::is_regular_file(path)) {
            // From here on file_ points at a member of this object, which is why the class cannot
            // be copied.
            file_ = &device_;
            if (!device_.open(path, platform::Access::write, platform::Disposition::openExisting))
                throw failure(device_.error());
            return;
        }
        // A link to a file, such as /dev/stdout may be, stays one.
        if (isThere) path_ = std::filesystem::canonical(path);
        if (!unfinished_.create(path_)) throw failure(unfinished_.error());
    }
    PartFile(const PartFile&) = delete;
    PartFile& operator=(const PartFile&) = delete;

    // Called by the muxer through the callback in Muxer. It does not throw on a failed write but
    // keeps the error for check(), which Muxer calls after the muxer has returned. The muxer
    // learns from output.length how much was written.
    void take(SGOutputInfo& output) {
        // If the seek fails, nothing is written, as the bytes would land in the wrong place.
        const bool there = file_->seek(output.position, static_cast<platform::From>(output.seekMode));
        const std::size_t written = there ? file_->write(output.data, output.length) : 0;
        if (written != output.length && error_ == 0) error_ = file_->error();
        output.length = static_cast<std::uint32_t>(written);
    }
    void check() const {
        if (error_ != 0) throw failure(error_);
    }
    // The first check stops a file with a failed piece from getting its name; the second reports a
    // failure of closing or renaming itself.
    void finish() {
        check();
        if (file_ == &device_)
            error_ = device_.close() ? 0 : device_.error();
        else
            error_ = unfinished_.finish(platform::UnfinishedFile::Wait::no) ? 0 : unfinished_.error();
        check();
    }

private:
    runtime_error failure(int error) const {
        return runtime_error("cannot write " + path_ + ": " + std::strerror(error));
    }

    std::string path_;
    platform::UnfinishedFile unfinished_;
    platform::File device_;
    platform::File* file_ = &unfinished_.content();  // one of the two
    int error_ = 0;                                  // of the first piece that could not be written
};

// Wraps one muxer handle and the file it writes to. The constructor writes the header, put() adds
// frames in the order they are to stand in the file, and finish() has to come last, or the output
// does not get its name.
class Muxer {
public:
    Muxer(const Options& options, const SGHeaderInfo& header)
        : file_(options.output),
          start_(options.start),
          stalls_(options.stalls),
          hasWholeSeconds_(options.hasWholeSeconds) {
        SGCallbacks callbacks;
        // The muxer keeps this address for its callback, so a Muxer must stay where it was built;
        // run() therefore builds it in place with emplace.
        callbacks.user = &file_;
        callbacks.output = [](SGOutputInfo* output, void* user) {
            static_cast<PartFile*>(user)->take(*output);
        };
        handle_.reset(SG_CreateHandle(options.type, &callbacks));
        if (!handle_) throw runtime_error("no muxer for container type " + std::to_string(options.type));
        if (!options.keyFile.empty()) setKey(options.keyFile);
        check(SG_CreateHeader(handle_.get(), &header));
    }

    // Takes a copy, because the stamp is changed here. With --stall 3-5-4.5 a frame due at 4000 ms
    // is dropped, one due at 4600 is stamped 5000, and one due at 5000 is left as it is.
    void put(SGFrameInfo frame) {
        // Each stall is compared with the time the frame was due, not with a stamp moved by
        // another stall: with 3-5 and 5-7, a frame due at 4000 gets 5000, not 7000.
        for (const Stall& stall : stalls_) {
            if (frame.timeStamp < stall.from || frame.timeStamp >= stall.to) continue;
            if (frame.timeStamp < stall.lostUntil) return;
            arrived_ = stall.to;
        }
        // Frames do not always come in the order of their stamps. A picture due at 2960 that
        // stands behind one held up until 5000 gets 5000 too.
        frame.timeStamp = std::max(frame.timeStamp, arrived_);
        if (hasWholeSeconds_) frame.timeStamp -= frame.timeStamp % 1000;
        // Follows the final stamp, after stalls and rounding, so that both clocks in the record
        // agree.
        frame.wallClock = start_ + frame.timeStamp / 1000;
        frame.isStamped = true;
        if (encrypt_) frame.encryptLength = static_cast<std::uint32_t>(frame.payloadLength);
        check(SG_InputFrame(handle_.get(), &frame));
    }
    void finish() {
        // The trailer is still written through the callback, so the file can be finished only
        // afterwards.
        check(SG_CreateTailer(handle_.get()));
        file_.finish();
    }

private:
    void setKey(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        const std::string key{std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>()};
        // The bytes are taken as they are: a line break at the end of the file counts as part of
        // the key. A file that cannot be opened gives an empty key and ends here as well.
        if (key.empty() || handle_->SetEncrypt(0, key.data(), static_cast<int>(key.size())) != SGResult::Ok)
            throw runtime_error(path + " holds no key of 16, 24 or 32 bytes");
        encrypt_ = true;
    }
    void check(int result) const {
        // A failed write goes first, as the muxer's refusal may only follow from it.
        file_.check();
        if (result != SGResult::Ok) throw runtime_error("the muxer refuses, error " + std::to_string(result));
    }

    struct Destroy {
        void operator()(SGHandle handle) const { SG_DestroyHandle(handle); }
    };
    // Declared before handle_ and so destroyed after it: the callback has a file for as long as
    // the muxer lives.
    PartFile file_;
    std::unique_ptr<Quzon::StreamPackage::CPackage, Destroy> handle_;
    std::int64_t start_;
    const std::vector<Stall> stalls_;
    const bool hasWholeSeconds_;
    std::uint32_t arrived_ = 0;  // nothing comes before what stalled
    bool encrypt_ = false;
};

// Whole frames a second are too coarse for 30000/1001: sound would drift away.
struct Rate {
    // Pictures in `per` seconds, so 30000 and 1001 stand for 29.97 a second.
    std::uint64_t rate = 25;
    std::uint64_t per = 1;
    // The time in ms at which picture number `frame`, counted from 0, is due. It multiplies before
    // it divides, so the error stays below 1 ms however long the film: picture 30 at 30000/1001 is
    // due at 1001.
    std::uint32_t due(std::uint64_t frame) const {
        return static_cast<std::uint32_t>(frame * 1000 * per / rate);
    }
};

// Reads the rate from the first key frame. When that tells no rate, the default of 25 pictures a
// second holds.
Rate rateOf(const SP_FRAME_INFO& key) {
    const auto format = Quzon::StreamParser::FindVideoFormat(key.encodeType, payloadOf(key));
    if (!format || format->FrameRate() == 0) return {};
    // Lowest terms let describe() see whole rates by per == 1 and help the numbers fit 16 bits:
    // 60000/2002 becomes 30000/1001, 50000/2000 becomes 25/1.
    const std::uint64_t common = std::gcd(format->rate, format->per);
    return {format->rate / common, format->per / common};
}

// `place`: how many pictures are before this one.
SGFrameInfo describe(const SP_FRAME_INFO& picture, const Rate& rate, std::uint64_t place) {
    SGFrameInfo frame{picture};
    frame.number = 0;                        // from 1 on, whatever the input counts
    frame.streamType = StreamType::Unknown;  // a film's are stamped as they are shown
    frame.timeStamp = rate.due(place);
    // Rounded to the nearest whole number: (30000 + 500) / 1001 gives 30, where plain division
    // would give 29.
    frame.frameRate = static_cast<int>((rate.rate + rate.per / 2) / rate.per);
    // The fraction is passed on only when the rate is not whole and both numbers fit 16 bits;
    // otherwise both are 0 and frameRate alone tells the rate.
    const bool isExact = rate.per != 1 && std::max(rate.rate, rate.per) <= UINT16_MAX;
    frame.rateNumerator = static_cast<std::uint16_t>(isExact ? rate.rate : 0);
    frame.rateDenominator = static_cast<std::uint16_t>(isExact ? rate.per : 0);
    return frame;
}

// The frame points into `text`, which has to live until the frame is put. It has the stamp of its
// picture, so a stall moves or drops the two together.
SGFrameInfo describeWatermark(const std::string& text, const SGFrameInfo& picture) {
    SGFrameInfo frame;
    frame.payload = reinterpret_cast<const std::uint8_t*>(text.data());
    frame.payloadLength = static_cast<int>(text.size());
    frame.type = FrameType::Data;
    frame.subType = 4;
    frame.timeStamp = picture.timeStamp;
    return frame;
}

void describeSound(const Sound& sound, SGHeaderInfo& header) {
    // Without sound the audio fields keep their defaults. With sound, the first frame speaks for
    // all of them.
    if (sound.frames.empty()) return;
    const SGFrameInfo& first = sound.frames.front();
    header.audioEncodeType = first.encodeType;
    header.sampleRate = first.sampleRate;
    header.bitsPerSample = first.bitsPerSample;
    header.channels = first.channels;
}

SGHeaderInfo headerFor(const SGFrameInfo& picture, const Sound& sound) {
    SGHeaderInfo header;
    header.videoEncodeType = picture.encodeType;
    header.width = picture.width;
    header.height = picture.height;
    header.frameRate = picture.frameRate;
    describeSound(sound, header);
    return header;
}

// The output takes the place of whatever has its name.
void refuseToOverwrite(const Options& options) {
    std::error_code missing;
    // Compares the files themselves, so a link or another spelling of the same path is found too.
    // An output that does not exist yet, or an input that was not given, sets the error code and
    // counts as different.
    for (const std::string& input : {options.video, options.audio, options.keyFile})
        if (std::filesystem::equivalent(input, options.output, missing))
            throw runtime_error("the output would take the place of " + input);
}

// Here the VIDEO argument is the sound file, and the header gets no picture fields.
void packSound(const Options& options) {
    const Sound sound = readSound(options.video);
    if (sound.frames.empty()) throw runtime_error(options.video + ": no sound in it");
    SGHeaderInfo header;
    describeSound(sound, header);
    Muxer muxer(options, header);
    for (const SGFrameInfo& frame : sound.frames) muxer.put(frame);
    muxer.finish();
}

bool isProgramOrTransportStream(int type) {
    constexpr int kTypes[] = {SGContainer::TS,     SGContainer::CdjfTS, SGContainer::TzdzTS,
                              SGContainer::QzTS,   SGContainer::PS,     SGContainer::QzPS,
                              SGContainer::GaysPS, SGContainer::GdPS,   SGContainer::CdjfPS};
    return std::ranges::count(kTypes, type) > 0;
}

bool isRecord(const Options& options) {
    return options.type == SGContainer::ZAV || options.type == SGContainer::ZAVToo;
}

// What a muxer would leave out without a word.
void refuseWhatGetsLost(const Options& options) {
    if (!options.keyFile.empty() && !isRecord(options))
        throw runtime_error("only ZAV records can be encrypted");
    if (!options.watermark.empty() && !isRecord(options))
        throw runtime_error("only ZAV records can be marked");
    const bool takesSoundAlone =
        isRecord(options) || options.type == SGContainer::WAV || isProgramOrTransportStream(options.type);
    if (!takesSoundAlone && isSound(options.video)) throw runtime_error("such a file begins with a picture");
}

void run(const Options& options) {
    // Both refusals come before a Muxer exists, as its constructor already opens the output.
    refuseToOverwrite(options);
    refuseWhatGetsLost(options);
    if (isSound(options.video)) return packSound(options);
    Video video(options.video);
    const Sound sound = options.audio.empty() ? Sound() : readSound(options.audio);
    // Built at the first key frame, since the header needs its codec, size and rate. A video
    // without one therefore creates no output.
    std::optional<Muxer> muxer;
    Rate rate;
    Quzon::StreamParser::CDisplayOrder order;
    std::uint64_t pictures = 0;
    auto heard = sound.frames.begin();
    for (SP_FRAME_INFO picture; video.next(picture);) {
        // Pictures skipped here are not counted, so the record begins at 0 with the key frame.
        if (!muxer && !isKeyFrame(picture)) continue;  // nothing could decode it
        if (!muxer) rate = rateOf(picture);
        // Who reads a record sees each picture at its stamp. Other muxers find out themselves when it is
        // shown.
        const std::int64_t shown = order.NumberOf(picture.encodeType, payloadOf(picture));
        // Counted in file order, so it rises evenly even where the stamps of a record jump, as in
        // 0, 160, 80, 40, 120. That makes it fit for placing the sound between the pictures.
        const std::uint32_t due = rate.due(pictures);
        const SGFrameInfo frame =
            describe(picture, rate, isRecord(options) ? static_cast<std::uint64_t>(shown) : pictures);
        ++pictures;
        if (!muxer) muxer.emplace(options, headerFor(frame, sound));
        // Sound with the same time as a picture goes behind it: the frame at 0 ms follows the
        // first picture, the one at 40 ms follows the second. So the file begins with a picture.
        for (; heard != sound.frames.end() && heard->timeStamp < due; ++heard) muxer->put(*heard);
        muxer->put(frame);
        if (isKeyFrame(picture) && !options.watermark.empty())
            muxer->put(describeWatermark(options.watermark, frame));
    }
    if (!muxer) throw runtime_error(options.video + ": no picture in it");
    // Sound that lasts longer than the pictures is kept to its end.
    for (; heard != sound.frames.end(); ++heard) muxer->put(*heard);
    muxer->finish();
}

[[noreturn]] void refuseUse() {
    std::fputs(kUsage, stderr);
    std::exit(2);
}

// An option given twice takes its last value, except --stall, which adds one more each time.
Options parse(int argc, char** argv) {
    // The empty entry at the end is how getopt_long knows where the table stops.
    constexpr option kLong[] = {{"type", required_argument, nullptr, 't'},
                                {"audio", required_argument, nullptr, 'a'},
                                {"start", required_argument, nullptr, 's'},
                                {"key-file", required_argument, nullptr, 'k'},
                                {"watermark", required_argument, nullptr, 'w'},
                                {"stall", required_argument, nullptr, 'n'},
                                {"seconds", no_argument, nullptr, 'u'},
                                {"help", no_argument, nullptr, 'h'},
                                {}};
    Options options;
    for (int choice; (choice = getopt_long(argc, argv, "", kLong, nullptr)) != -1;) {
        if (choice == 't') options.type = parseNumber(optarg);
        if (choice == 'a') options.audio = optarg;
        if (choice == 's') options.start = parseTime(optarg);
        if (choice == 'k') options.keyFile = optarg;
        if (choice == 'w') options.watermark = optarg;
        if (choice == 'n') options.stalls.push_back(parseStall(optarg));
        if (choice == 'u') options.hasWholeSeconds = true;
        // getopt_long returns this for an unknown option or a missing argument, after printing its
        // own message.
        if (choice == '?') refuseUse();
        if (choice == 'h') {
            std::fputs(kUsage, stdout);
            std::exit(0);
        }
    }
    if (argc - optind != 2) refuseUse();
    options.video = argv[optind];
    options.output = argv[optind + 1];
    return options;
}

}  // namespace

// The try block spans the whole function, so errors in the arguments and errors in the work both
// end as one line on stderr and status 1; wrong use ends with 2.
int main(int argc, char** argv) try {
    run(parse(argc, argv));
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "muxtool: %s\n", error.what());
    return 1;
}
