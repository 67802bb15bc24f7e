/*
 * Decodes one Huffman-coded scan straight into the output planes. The scan is walked unit by unit;
 * for each block the coefficients are read, multiplied by their factors at once and handed on to
 * the inverse DCT through OutputPlanes. All components share one bit reader and one block, but
 * each has its own DC predictor, which goes back to 0 at a restart. When the data run out, the
 * remaining units become grey and the scan still succeeds; a bad code before that ends it with an
 * error.
 */
#include "codecs/image/jpegdec/SequentialScan.h"

#include <algorithm>

namespace codecs {
namespace {

// Coefficients of one block, row by row.
struct alignas(16) Block {
    std::array<std::int16_t, kBlockSize> values;
    bool topHalf;  // nothing below row 3
};

// One component of a scan: its tables, its predictor and the shape of its units. The tables are
// only pointed to, so they must outlive it. Entries that a scan doesn't use keep null pointers and
// may be restarted, but not decoded.
class ComponentDecoder {
public:
    ComponentDecoder() = default;
    ComponentDecoder(const HuffmanDecoder& dc, const HuffmanDecoder& ac, const InverseDct& dct)
        : dct(&dct), dc_(&dc), ac_(&ac) {}

    void restart() { predictor_ = 0; }
    bool decode(BitReader& bits, Block& block) {
        BitReader local = bits;  // stays in registers meanwhile
        const bool isWhole = decodeFrom(local, block);
        // Written back after a failure too, since Scan then asks the reader whether the data had
        // run out.
        bits = local;
        return isWhole;
    }

    int component = 0;
    int horizontal = 1, vertical = 1;  // blocks in a unit of the scan
    const InverseDct* dct = nullptr;

private:
    bool decodeFrom(BitReader& bits, Block& block);

    const HuffmanDecoder* dc_ = nullptr;
    const HuffmanDecoder* ac_ = nullptr;
    std::int16_t predictor_ = 0;
};

// The rows of a block that the first coefficients lie in are the upper ones.
constexpr int kWithinTopHalf = 10;

inline bool ComponentDecoder::decodeFrom(BitReader& bits, Block& block) {
    block.values.fill(0);
    const auto& factors = dct->factors;
    bits.fill();
    const int size = dc_->symbol(bits);
    if (size < 0 || size > 15) return false;
    // The stream holds differences from the block before; size 0 means none, and the predictor is
    // used again.
    if (size > 0) predictor_ = static_cast<std::int16_t>(predictor_ + bits.takeValue(size));
    // The bias in the first coefficient lifts all samples of the block alike, which saves adding
    // it to each one.
    block.values[0] = static_cast<std::int16_t>(predictor_ * factors[0] + dct->dcBias);

    int at = 1;
    const auto put = [&](int value) {
        const std::size_t place = kRasterOfZigzag[static_cast<std::size_t>(at++)];
        block.values[place] = static_cast<std::int16_t>(value * factors[place]);
    };
    while (at < kBlockSize) {
        // One fill has to last for a code and the value bits behind it, at most 16 + 15.
        bits.fill();
        const HuffmanDecoder::Coefficient next = ac_->coefficient(bits);
        // Here code and value were found in one look, and next.bits covers both. With 0 bits the
        // symbol is decoded the longer way below.
        if (next.bits) [[likely]] {
            bits.drop(next.bits);
            at += next.run;
            put(next.value);
            continue;
        }
        const int symbol = ac_->symbol(bits);
        if (symbol < 0) return false;
        const int run = symbol >> 4;
        const int length = symbol & 15;
        // Run 15 without a value stands for sixteen zeros: 15 are added here and one more at the
        // end. Any other run without a value ends the block.
        if (length == 0 && run != 15) break;  // the rest is zero
        at += run;
        if (length > 0)
            put(bits.takeValue(length));
        else
            ++at;
    }
    // `at` is one past the last place read. Zigzag places 0 to 9 lie in rows 0 to 3, and place 10
    // is the first in row 4.
    block.topHalf = at <= kWithinTopHalf;
    // A value in place 63 leaves 64, which is a full block. Anything larger means that a run led
    // out of the block.
    return at <= kBlockSize;
}

class Scan {
public:
    Scan(const FrameHeader& frame, const ScanHeader& scan, const ScanTables& tables,
         std::span<const std::uint8_t> data, const OutputPlanes& planes);
    int decode();
    const std::uint8_t* position() const { return bits_.position(); }

private:
    bool decodeUnit(int column, int row);
    void storeGrey(int column, int row);

    BitReader bits_;
    const OutputPlanes& planes_;
    const int restartInterval_;
    const int count_;
    int columns_ = 0, rows_ = 0;
    std::array<ComponentDecoder, 4> components_;
    Block block_;
};

Scan::Scan(const FrameHeader& frame, const ScanHeader& scan, const ScanTables& tables,
           std::span<const std::uint8_t> data, const OutputPlanes& planes)
    : bits_(data), planes_(planes), restartInterval_(tables.restartInterval), count_(scan.count) {
    // Rounds up to whole units: a width of 100 with a largest factor of 2 gives (100 + 15) / 16 =
    // 7.
    const auto units = [](int size, int largest, int factor) {
        return (size * factor + 8 * largest - 1) / (8 * largest);
    };
    columns_ = units(frame.width, frame.maxHorizontal, 1);
    rows_ = units(frame.height, frame.maxVertical, 1);
    for (std::size_t i = 0; i < static_cast<std::size_t>(count_); ++i) {
        const ScanHeader::Component& in = scan.components[i];
        const auto component = static_cast<std::size_t>(in.index);
        components_[i] =
            ComponentDecoder(tables.dc[static_cast<std::size_t>(in.dcTable)],
                             tables.ac[static_cast<std::size_t>(in.acTable)], tables.dct[component]);
        components_[i].component = in.index;
        const FrameComponent& sampling = frame.components[component];
        if (count_ > 1) {
            components_[i].horizontal = sampling.horizontal;
            components_[i].vertical = sampling.vertical;
        } else {  // a component alone comes block by block, without those that only fill up the units
            // For the same width, a component with factor 2 has (200 + 15) / 16 = 13 blocks when
            // alone, but 14 in 7 shared units.
            columns_ = units(frame.width, frame.maxHorizontal, sampling.horizontal);
            rows_ = units(frame.height, frame.maxVertical, sampling.vertical);
        }
    }
}

int Scan::decode() {
    int toRestart = restartInterval_;
    int restarts = 0;
    for (int row = 0; row < rows_; ++row) {
        for (int column = 0; column < columns_; ++column) {
            // With an interval of 4, units 0 to 3 count down from 4 and unit 4 finds 0. It belongs
            // to the new interval itself, hence the 3 that is set below.
            if (restartInterval_ > 0 && toRestart-- == 0) {
                // Restart markers are numbered 0 to 7 and then begin again.
                bits_.restart(restarts++ & 7);
                for (ComponentDecoder& component : components_) component.restart();
                toRestart = restartInterval_ - 1;
            }
            // The end is looked at twice: before a unit, so that nothing is decoded from missing
            // data, and after a failure, to tell a cut-off picture from a broken one.
            if (!bits_.isBeyondEnd() && decodeUnit(column, row)) continue;
            if (bits_.isBeyondEnd()) {
                storeGrey(column, row);
            } else {
                return kDecoderConsole.error(JpegDecError::Undecodable, "decode error at mb_y=%d mb_x=%d\n",
                                             row, column);
            }
        }
    }
    if (bits_.isBeyondEnd())
        kDecoderConsole.warn("QZJPEG_DEC_decode_scan_yuv: picture data is not enough to decode all MB!\n");
    return 0;
}

// Components, then rows, then columns is the order of the stream and can't be changed. In unit
// column 3, a component two blocks wide fills block columns 6 and 7. A failure leaves the earlier
// blocks of the unit stored.
bool Scan::decodeUnit(int column, int row) {
    for (int i = 0; i < count_; ++i) {
        ComponentDecoder& component = components_[static_cast<std::size_t>(i)];
        for (int v = 0; v < component.vertical; ++v) {
            for (int h = 0; h < component.horizontal; ++h) {
                if (!component.decode(bits_, block_)) return false;
                planes_.store(component.component, column * component.horizontal + h,
                              row * component.vertical + v, block_.values.data(), block_.topHalf,
                              *component.dct);
            }
        }
    }
    return true;
}

void Scan::storeGrey(int column, int row) {
    // The block may still hold coefficients of the unit that failed. With the bias alone, every
    // sample comes out as the same grey, and blocks already stored for this unit are overwritten.
    block_.values.fill(0);
    for (int i = 0; i < count_; ++i) {
        const ComponentDecoder& component = components_[static_cast<std::size_t>(i)];
        block_.values[0] = static_cast<std::int16_t>(component.dct->dcBias);
        for (int v = 0; v < component.vertical; ++v)
            for (int h = 0; h < component.horizontal; ++h)
                planes_.store(component.component, column * component.horizontal + h,
                              row * component.vertical + v, block_.values.data(), true, *component.dct);
    }
}

}  // namespace

int decodeSequentialScan(const FrameHeader& frame, const ScanHeader& header, const ScanTables& tables,
                         std::span<const std::uint8_t> data, const OutputPlanes& planes) {
    Scan scan(frame, header, tables, data, planes);
    const int result = scan.decode();
    return result < 0 ? result : static_cast<int>(scan.position() - data.data());
}

}  // namespace codecs
