/*
 * Collects the headers a decoder needs before the first picture, parameter sets or a sequence
 * header, and puts them into payloads on demand. Read takes the codec data, then the payload;
 * ReadUnits or ReadSequence cut out the headers, and Keep stores each behind a start code under
 * its kind and number. frame_ counts the payloads and readIn notes which one last brought a
 * header: by comparing them ReadPayload sees what a key frame lacks, and ForgetOldFormats what is
 * outdated. size_ has to follow each change of headers_.
 */
#include "streamparser/Src/ESParse/StreamHeaders.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/MPEG2ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

// The headers of real streams take some hundred bytes.
constexpr std::size_t kMostBytes = 64 * 1024;
constexpr std::uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr int kSequence = 0;  // the one kind that MPEG-4 and MPEG-2 have

bool HasUnits(int encodeType) { return isH264(encodeType) || encodeType == VideoCodec::H265; }

// What such a frame holds can't be read, or it only tells that others are missing.
bool IsUnreadable(const SP_FRAME_INFO& frame) {
    // Encrypted frames count as readable once they are decrypted.
    return frame.status == FrameStatus::NumberGap ||
           (frame.encryption.method != 0 && !frame.encryption.decrypted) ||
           frame.status == FrameStatus::Damaged || frame.status == FrameStatus::HeaderChecksum ||
           frame.status == FrameStatus::DecryptionFailed;
}

// The unit at the start, from its header to its own end.
Bytes WholeUnit(Bytes rest) {
    // Zeros at the end belong to a longer start code behind the unit: 68 CE 00 00 00 01 gives 68
    // CE. If they stayed, Keep would take the same set for a changed one, depending on what
    // follows it.
    Bytes unit = rest.first(FindStartCode(rest));
    while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
    return unit;
}

// Where the sequence header of MPEG-4 or MPEG-2 ends: with the first picture, or the group that it begins.
std::size_t EndOfSequence(int encodeType, Bytes data, bool& isWhole) {
    isWhole = false;
    std::size_t end = data.size();
    for (Bytes rest = data; NextUnit(rest);) {
        const int code = rest[0];
        const bool isMpeg4 = encodeType == VideoCodec::MPEG4;
        if (isMpeg4 ? code == Mpeg4Code::GroupOfPictures || code == Mpeg4Code::Picture
                    : code == Mpeg2Code::GroupOfPictures || code <= Mpeg2Code::LastSlice) {
            // Back to the start code in front of the picture or group: with 60 of 100 bytes left,
            // the header ends at 37. Without either, it reaches to the end of the data, as in
            // codec data.
            end = data.size() - rest.size() - 3;
            break;
        }
        isWhole = isWhole || (isMpeg4 ? code >= Mpeg4Code::FirstLayer && code <= Mpeg4Code::LastLayer
                                      : code == Mpeg2Code::Sequence);
    }
    return end;
}

}  // namespace

void CStreamHeaders::SetCodec(int encodeType) {
    // Kinds and numbers mean something else in another codec, so a change drops everything.
    if (encodeType == encodeType_) return;
    encodeType_ = encodeType;
    headers_.clear();
    kept_.clear();
    size_ = 0;
}

bool CStreamHeaders::Read(const SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || IsUnreadable(frame)) return false;
    SetCodec(frame.encodeType);
    const Bytes apart(frame.codecData, static_cast<std::size_t>(frame.codecDataLength));
    // kept_ holds the codec data last read, so that the same bytes coming with each frame don't
    // throw away what payloads have added since.
    if (!apart.empty() && !std::ranges::equal(apart, kept_)) {
        kept_.assign(apart.begin(), apart.end());
        headers_.clear();  // those replace all others
        size_ = 0;
        Read(frame.encodeType, apart);
    }
    return ReadPayload(frame);
}

bool CStreamHeaders::ReadPayload(const SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || IsUnreadable(frame)) return false;
    SetCodec(frame.encodeType);
    // Counted before reading, so that headers from this payload carry its number.
    ++frame_;
    if (frame.payload) {
        const Bytes payload(frame.payload, static_cast<std::size_t>(frame.payloadLength));
        HasUnits(encodeType_) ? ReadUnits(payload) : ReadSequence(payload);
        ForgetOldFormats();
    }
    // True for a key frame that lacks at least one known header, which PutInto can supply. False
    // as long as none is known.
    return isKeyFrame(frame) && std::ranges::any_of(headers_, [this](const auto& header) {
               return header.second.readIn != frame_;
           });
}

void CStreamHeaders::Read(int encodeType, Bytes headers) {
    SetCodec(encodeType);
    // Number 0 marks headers that came outside a payload; a key frame without them is then
    // reported by ReadPayload. The count goes on afterwards where it was.
    const std::uint64_t frame = std::exchange(frame_, 0);
    HasUnits(encodeType_) ? ReadUnits(headers) : ReadSequence(headers);
    frame_ = frame;
}

void CStreamHeaders::ReadUnits(Bytes data) {
    const bool isH265 = encodeType_ == VideoCodec::H265;
    for (; NextUnit(data);) {
        const int type = isH265 ? H265Unit::TypeOf(data[0]) : data[0] & 0x1F;
        // Parameter sets stand before the slices, so the rest of the frame needn't be searched.
        if (isH265 ? H265Unit::IsSlice(type) : type == H264Unit::Slice || type == H264Unit::IdrSlice) return;
        const bool isSet = isH265 ? type >= H265Unit::Vps && type <= H265Unit::Pps
                                  : type == H264Unit::Sps || type == H264Unit::Pps;
        if (!isSet || (isH265 && !CH265ESParser::IsUnitHeader(data))) continue;
        const Bytes unit = WholeUnit(data);
        CBitReader bits(unit, CBitReader::Kind::Unit);
        bits.GetBits(isH265 ? 16 : 8);
        // number is the set's own, basis that of the set it refers to; Forget follows the latter.
        // H.264 types end at 31, so the two H.265 branches below can't match them.
        std::uint32_t number = 0, basis = 0;
        if (type == H265Unit::Vps) {
            number = bits.GetBits(4);
        } else if (type == H265Unit::Sps) {
            // The number lies behind fields of varying length here, which the full reader gets
            // past.
            const H265SpsResult set = ReadH265Sps(unit);
            if (set.fault) continue;
            number = set.sps.id;
            basis = set.sps.vpsId;
        } else {
            if (type == H264Unit::Sps) bits.GetBits(24);  // profile and level
            number = bits.GetUE();
            if (type != H264Unit::Sps) basis = bits.GetUE();
        }
        constexpr std::uint32_t kMostSets = 256;
        if (bits.Ok() && number < kMostSets) Keep({type, number}, basis, unit);
    }
}

void CStreamHeaders::ReadSequence(Bytes data) {
    if (encodeType_ != VideoCodec::MPEG4 && encodeType_ != VideoCodec::MPEG2) return;
    bool isWhole = false;
    const std::size_t begin = FindStartCode(data), end = EndOfSequence(encodeType_, data, isWhole);
    // Takes everything from behind the first start code up to the picture, inner start codes
    // included: begin 0 and end 37 give 34 bytes. A payload without a sequence or layer header
    // keeps nothing.
    if (isWhole && begin < end) Keep({kSequence, 0}, 0, data.subspan(begin + 3, end - begin - 3));
}

void CStreamHeaders::Keep(const Name& name, std::uint32_t basis, Bytes unit) {
    const auto known = headers_.find(name);
    if (known != headers_.end()) {
        const std::vector<std::uint8_t>& bytes = known->second.bytes;
        if (std::ranges::equal(unit, Bytes(bytes).subspan(std::size(kStartCode)))) {
            // The same bytes again only renew the mark; whatever refers to the set stays.
            known->second.readIn = frame_;
            return;
        }
        // A changed set takes those that refer to it along. Neither known nor bytes may be used
        // after this.
        Forget(known);
    }
    // Bounds the memory when a stream keeps sending new numbers.
    if (size_ + unit.size() > kMostBytes) return;
    Header& added = headers_[name];
    added.bytes.reserve(std::size(kStartCode) + unit.size());
    added.bytes.assign(std::begin(kStartCode), std::end(kStartCode));
    added.bytes.insert(added.bytes.end(), unit.begin(), unit.end());
    added.basis = basis;
    added.readIn = frame_;
    size_ += added.bytes.size();
}

// With a parameter set those that refer to it lose their meaning.
void CStreamHeaders::Forget(std::map<Name, Header>::iterator header) {
    // Copied, because erase destroys the key that the loop still compares with.
    const Name name = header->first;
    size_ -= header->second.bytes.size();
    headers_.erase(header);
    for (auto next = headers_.begin(); next != headers_.end();) {
        // Relies on each kind being one above the kind it refers to. In H.265 a video parameter
        // set thus takes its sequence sets along, and through the recursion their picture sets.
        const bool refers = next->first.kind == name.kind + 1 && next->second.basis == name.number;
        if (!refers) {
            ++next;
            continue;
        }
        Forget(next);
        // The call may have erased any number of entries, the next one too, so the walk starts
        // again.
        next = headers_.begin();
    }
}

// Some encoders give each new format a new number. Behind it nothing refers to the others, and whoever looks
// for the size of the pictures would find theirs.
void CStreamHeaders::ForgetOldFormats() {
    // MPEG-4 and MPEG-2 headers have kind kSequence and match neither value, so nothing is
    // forgotten for them.
    const int kind = encodeType_ == VideoCodec::H265 ? int{H265Unit::Sps} : int{H264Unit::Sps};
    const auto isOfFormat = [&](const auto& header, bool isNew) {
        return header.first.kind == kind && (header.second.readIn == frame_) == isNew;
    };
    // A payload without a format of its own leaves all others valid.
    if (std::ranges::none_of(headers_, [&](const auto& header) { return isOfFormat(header, true); })) return;
    const auto findOld = [&] {
        return std::ranges::find_if(headers_, [&](const auto& header) { return isOfFormat(header, false); });
    };
    // Searched anew after each Forget, which leaves old iterators invalid. Sets from the codec
    // data, read under number 0, are old here as well.
    for (auto old = findOld(); old != headers_.end(); old = findOld()) Forget(old);
}

std::vector<std::uint8_t> CStreamHeaders::All() const {
    std::vector<std::uint8_t> all;
    all.reserve(size_);
    for (const auto& [name, header] : headers_)
        all.insert(all.end(), header.bytes.begin(), header.bytes.end());
    return all;
}

// Looks at the kinds only, not at whether the sets refer to each other. Codecs without headers to
// collect are complete from the start.
bool CStreamHeaders::HasAllKinds() const {
    const auto has = [this](int kind) {
        return std::ranges::any_of(headers_,
                                   [kind](const auto& header) { return header.first.kind == kind; });
    };
    if (isH264(encodeType_)) return has(H264Unit::Sps) && has(H264Unit::Pps);
    if (encodeType_ == VideoCodec::H265)
        return has(H265Unit::Vps) && has(H265Unit::Sps) && has(H265Unit::Pps);
    const bool needsNone = encodeType_ != VideoCodec::MPEG4 && encodeType_ != VideoCodec::MPEG2;
    return needsNone || has(kSequence);
}

std::vector<std::uint8_t> CStreamHeaders::PutInto(Bytes payload) const {
    // Nothing may stand before the mark that a picture begins with.
    std::size_t begin = 0;
    if (Bytes first = payload; HasUnits(encodeType_) && NextUnit(first)) {
        const bool isMark = encodeType_ == VideoCodec::H265
                                ? H265Unit::TypeOf(first[0]) == H265Unit::AccessUnit
                                : (first[0] & 0x1F) == H264Unit::AccessUnit;
        // Sets the place just behind the mark: in 00 00 00 01 09 F0 00 00 00 01 65 the unit begins
        // at 4 and has 2 bytes, so the headers go in at 6.
        if (isMark) begin = payload.size() - first.size() + WholeUnit(first).size();
    }
    std::vector<std::uint8_t> whole;
    whole.reserve(size_ + payload.size());
    whole.assign(payload.begin(), payload.begin() + static_cast<std::ptrdiff_t>(begin));
    for (const auto& [name, header] : headers_)
        whole.insert(whole.end(), header.bytes.begin(), header.bytes.end());
    // The payload is kept whole; headers it has itself follow the stored ones.
    whole.insert(whole.end(), payload.begin() + static_cast<std::ptrdiff_t>(begin), payload.end());
    return whole;
}

}  // namespace Quzon::StreamParser
