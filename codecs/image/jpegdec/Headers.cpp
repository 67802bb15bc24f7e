/*
 * Reads the header segments of a JPEG picture and keeps what the decoding of its scans asks for.
 * Quantisation and Huffman tables last from picture to picture, while beginPicture clears the
 * frame and what hangs on it. The frame has to come before its scans, which look up their
 * components in it. Adobe and comment segments only leave hints, which count if they come before
 * the frame, where the picture type is settled. Frame and scan are built in local objects and
 * stored after all checks, so a refused one doesn't replace the last.
 */
#include "codecs/image/jpegdec/Headers.h"

#include <algorithm>
#include <string_view>

#include "infra/Utils/ByteReader.h"

namespace codecs {
namespace {

using Quzon::Infra::ByteReader;

// What libjpeg would stumble over, too; decoding goes on with what the table has.
void checkTable(const HuffmanTable& table, HuffmanClass kind) {
    // Counts how far the codes of each length reach, doubling with each further bit. There is room
    // for 2 codes of one bit, 4 of two bits and so on, hence 2 << i. Counts of 0, 1, 5 give 0, 1,
    // 7 against 2, 4, 8 and fit; three codes of one bit give 3 against 2 and don't.
    std::uint32_t code = 0;
    for (std::size_t i = 0; i < table.counts.size(); ++i) {
        code = 2 * code + table.counts[i];
        if (code > 2U << i) {
            kDecoderConsole.warn("JERR_BAD_HUFF_TABLE,code error.\n");
            return;
        }
    }
    // Only the symbols in use are looked at. The caller has made sure that their number fits the
    // array.
    const auto end = table.symbols.begin() + static_cast<std::ptrdiff_t>(table.size());
    // In a DC table a symbol is the bit length of a difference.
    if (kind == HuffmanClass::Dc &&
        std::any_of(table.symbols.begin(), end, [](int size) { return size > 15; }))
        kDecoderConsole.warn("JERR_BAD_HUFF_TABLE,sym error.\n");
}

}  // namespace

// Fills all places with the standard tables, so that pictures without Huffman tables of their own,
// as in many motion JPEG streams, can be decoded.
JpegHeaders::JpegHeaders(int maxWidth, int maxHeight) : maxWidth_(maxWidth), maxHeight_(maxHeight) {
    for (std::size_t kind = 0; kind < 2; ++kind) {
        for (std::size_t i = 0; i < 4; ++i) {
            // Places 0 and 2 get the first standard table of the kind, 1 and 3 the second.
            huffman_[kind][i] = kStandardHuffman[kind][i & 1];
            decoders_[kind][i] = HuffmanDecoder(huffman_[kind][i]);
        }
    }
}

void JpegHeaders::beginPicture() {
    // Sets the component count to 0, by which hasFrame tells that a new frame may come.
    frame_ = {};
    hints_ = {};
    restartInterval_ = 0;
    isCoded_ = {};
}

// Looks the table up at the time of the call, so one that was redefined since the frame counts.
// The index is in range because readFrame refuses numbers above 3.
const QuantisationTable& JpegHeaders::quantisation(int component) const {
    const FrameComponent& c = frame_.components[static_cast<std::size_t>(component)];
    return quantisation_[static_cast<std::size_t>(c.quantisation)];
}

int JpegHeaders::readQuantisation(std::span<const std::uint8_t> segment) {
    ByteReader reader(segment);
    // A segment may hold several tables, each a head byte and 64 values. Two tables of 8-bit
    // values take 130 bytes. A rest too short for another table is passed over without an error.
    while (reader.left() > kBlockSize) {
        const int head = reader.u8();
        // The upper four bits give the precision and the lower four the place: 0x11 means 16-bit
        // values for table 1.
        const int precision = head >> 4;
        const auto index = static_cast<std::size_t>(head & 15);
        if (index > 3) {
            return kDecoderConsole.error(JpegDecError::TooManyTables,
                                         "dqt: unsupported the number of dqt more than 4\n");
        }
        // The head is already taken, so a 16-bit table needs 128 more bytes.
        if (precision > 1 || (precision == 1 && reader.left() < 2 * kBlockSize)) {
            return kDecoderConsole.error(JpegDecError::TablePrecision,
                                         "dqt: unsupported dqt precision,only support 0 or 1.\n");
        }
        // The values come in zigzag order and are stored row by row. They go straight into place,
        // so tables before a faulty one in the segment stay changed.
        for (std::size_t i = 0; i < kBlockSize; ++i)
            quantisation_[index][kRasterOfZigzag[i]] = precision ? reader.be<std::uint16_t>() : reader.u8();
    }
    return 0;
}

int JpegHeaders::readHuffman(std::span<const std::uint8_t> segment) {
    // Prints the detail first, then the general message, whose code becomes the result.
    const auto fail = [](const char* format, int value) {
        kDecoderConsole.error(0, format, value);
        return kDecoderConsole.error(JpegDecError::Huffman, "huffman table decode error\n");
    };
    ByteReader reader(segment);
    while (reader.left() > 0) {
        // A head byte and the 16 counts of codes by length.
        if (reader.left() < 17)
            return fail("huffman table error: curr data len is %d,need at least 17 byte.\n",
                        static_cast<int>(reader.left()));
        const int head = reader.u8();
        if (head >> 4 > 1)
            return fail("huffman table error:curr class_id num is %d,only support two classes,ac or dc!\n",
                        head >> 4);
        HuffmanTable table;
        std::ranges::copy(reader.take(table.counts.size()), table.counts.begin());
        const auto index = static_cast<std::size_t>(head & 15);
        // All sizes are checked before the symbols are copied: the counts can add up to 16 * 255 =
        // 4080, far more than the table or the segment may hold.
        if (index > 3 || table.size() > table.symbols.size() || table.size() > reader.left())
            return fail("huffman table information error\n", 0);
        std::ranges::copy(reader.take(table.size()), table.symbols.begin());

        const auto kind = static_cast<std::size_t>(head >> 4);
        // A repeated table isn't checked again either, so a warning about it appears once and not
        // with each picture.
        if (table == huffman_[kind][index]) continue;  // as most cameras repeat it with each picture
        checkTable(table, static_cast<HuffmanClass>(kind));
        // Table and decoder have to change together, since the comparison above takes an equal
        // table to mean that its decoder is ready.
        huffman_[kind][index] = table;
        decoders_[kind][index] = HuffmanDecoder(table);
    }
    return 0;
}

// Checks the numbers of the frame before its components are read. The count must be at most 4, as
// it becomes the bound of loops over arrays of that size.
int JpegHeaders::checkSize(const FrameHeader& frame) const {
    if (frame.precision < 1 || frame.precision > 16) return JpegDecError::Precision;
    if (frame.width <= 0 || frame.height <= 0 || frame.width > maxWidth_ || frame.height > maxHeight_) {
        return kDecoderConsole.error(JpegDecError::Size, "picture size invalid (%ux%u)\n",
                                     static_cast<unsigned>(frame.width), static_cast<unsigned>(frame.height));
    }
    if (frame.count < 1 || frame.count > 4) {
        return kDecoderConsole.error(JpegDecError::ComponentCount,
                                     "Picture components number invalid (%u)\nThe number of color components "
                                     "that are currently supported "
                                     "is 1,3 and 4.\n",
                                     static_cast<unsigned>(frame.count));
    }
    // With JPEG-LS, more than 8 bits are accepted for a single component only.
    if (frame.process == JpegProcess::JpegLs && frame.precision > 8 && frame.count > 1) {
        return kDecoderConsole.error(JpegDecError::Combination,
                                     "JPEG-LS that is not <= 8 bits/component or 16-bit gray.bits:%d.\n",
                                     frame.precision);
    }
    return 0;
}

int JpegHeaders::readFrame(int process, std::span<const std::uint8_t> segment) {
    if (hasFrame()) return JpegDecError::Misplaced;  // planes are laid out for the first one
    ByteReader reader(segment);
    FrameHeader frame;
    frame.process = process;
    frame.precision = reader.u8();
    frame.height = reader.be<std::uint16_t>();
    frame.width = reader.be<std::uint16_t>();
    frame.count = reader.u8();
    if (const int result = checkSize(frame); result < 0) return result;

    for (std::size_t i = 0; i < static_cast<std::size_t>(frame.count); ++i) {
        FrameComponent& component = frame.components[i];
        component.id = reader.u8();
        // Horizontal in the upper four bits, vertical in the lower: 0x21 means 2 across and 1
        // down.
        const int sampling = reader.u8();
        component.horizontal = sampling >> 4;
        component.vertical = sampling & 15;
        component.quantisation = reader.u8();
        // Keeps the later lookup in quantisation() within its four tables.
        if (component.quantisation > 3) {
            return kDecoderConsole.error(JpegDecError::ComponentTable, "components Index invalid (%u)\n",
                                         static_cast<unsigned>(component.quantisation));
        }
        const auto isFactor = [](int factor) { return factor >= 1 && factor <= 4; };
        if (!isFactor(component.horizontal) || !isFactor(component.vertical)) return JpegDecError::Sampling;
        frame.maxHorizontal = std::max(frame.maxHorizontal, component.horizontal);
        frame.maxVertical = std::max(frame.maxVertical, component.vertical);
    }
    // A segment that was too short is refused here at the latest, before anything of it is kept.
    if (!reader.ok()) return JpegDecError::Size;
    // Uses the hints gathered so far, and the sampling factors as the file gives them, before
    // those of a single component are reset.
    frame.type = pictureTypeOf(frame, hints_);
    if (frame.type < 0) return frame.type;
    // A lone component is coded block by block whatever its factors say, so 2 x 2 becomes 1 x 1.
    if (frame.count == 1) {  // nothing to be sampled against
        frame.components[0].horizontal = frame.components[0].vertical = 1;
        frame.maxHorizontal = frame.maxVertical = 1;
    }
    frame_ = frame;
    return 0;
}

// The place in the frame, -1 for an unknown identifier.
int JpegHeaders::componentOf(int id) const {
    // If two components share an identifier, the first one is found.
    for (int i = 0; i < frame_.count; ++i)
        if (frame_.components[static_cast<std::size_t>(i)].id == id) return i;
    return -1;
}

int JpegHeaders::readScan(std::span<const std::uint8_t> segment) {
    ByteReader reader(segment);
    ScanHeader scan;
    scan.count = reader.u8();
    // One byte for the count, two for each component and three at the end: a scan of three
    // components takes 1 + 6 + 3 = 10 bytes. The message adds 2 for the length field, which JPEG
    // counts as part of the segment.
    if (scan.count < 1 || scan.count > 4 || segment.size() != 4 + 2 * static_cast<std::size_t>(scan.count)) {
        return kDecoderConsole.error(JpegDecError::ScanHeader, "decode_sos: invalid len (%d)\n",
                                     static_cast<int>(segment.size()) + 2);
    }
    for (std::size_t i = 0; i < static_cast<std::size_t>(scan.count); ++i) {
        const int id = reader.u8();
        const int tables = reader.u8();
        // Without a frame there are no components to find, so a scan that comes too early is
        // refused below.
        const int index = componentOf(id);
        // Once is enough: scans that repeat a component would only cost time.
        if (index < 0 || isCoded_[static_cast<std::size_t>(index)]) {
            return kDecoderConsole.error(JpegDecError::ScanComponent,
                                         "decode_sos: index(%d) out of components\n", id);
        }
        // The DC table stands in the upper four bits, the AC table in the lower; there are four
        // places for each.
        if (tables >> 4 > 3 || (tables & 15) > 3)
            return kDecoderConsole.error(JpegDecError::ScanTable, "decode_sos: ac/dc index out of range\n");
        isCoded_[static_cast<std::size_t>(index)] = true;
        scan.components[i] = {index, tables >> 4, tables & 15};
    }
    // Passes over the first of the three closing bytes. The second is the interleave mode in
    // JPEG-LS, where 0 and 1 are accepted; for other processes its value is ignored.
    reader.u8();
    const int interleave = reader.u8();
    if (frame_.process == JpegProcess::JpegLs && interleave > 1) {
        return kDecoderConsole.error(JpegDecError::Interleave,
                                     interleave == 2 ? "Sample interleaved images,lib not support.\n"
                                                     : "Unknown interleaved images,lib not support.\n");
    }
    scan_ = scan;
    return 0;
}

void JpegHeaders::readRestartInterval(std::span<const std::uint8_t> segment) {
    // A segment of another length leaves the interval as it was. An interval of 0 means that there
    // are no restart markers.
    if (segment.size() == 2) restartInterval_ = Quzon::Infra::getBe<std::uint16_t>(segment.data());
}

void JpegHeaders::readAdobe(std::span<const std::uint8_t> segment) {
    constexpr std::string_view kName = "Adobe";
    constexpr std::size_t kTransform = 11;
    // The transform follows the name (5 bytes), a version and two sets of flags (2 bytes each),
    // thus at 11. The length is tested first, so that neither the comparison nor the access below
    // runs past the segment.
    if (segment.size() <= kTransform || !std::equal(kName.begin(), kName.end(), segment.begin())) {
        kDecoderConsole.warn("Start of APP14 does not match Adobe, or too short.\n");
        return;
    }
    hints_.hasAdobe = true;
    hints_.adobeTransform = segment[kTransform];
}

void JpegHeaders::readComment(std::span<const std::uint8_t> segment) {
    std::string_view text(reinterpret_cast<const char*>(segment.data()), segment.size());
    // Some end as text in memory does, some as a line.
    while (!text.empty() && (text.back() == '\0' || text.back() == '\n')) text.remove_suffix(1);
    // The whole text has to match. Other comments leave the hint alone, so a later one doesn't
    // undo it.
    if (text == "CS=ITU601") hints_.isLimitedRange = true;
}

}  // namespace codecs
