#include "codecs/image/jpegenc/FileHeaders.h"

#include "codecs/image/jpegenc/ArithmeticEncoder.h"

namespace codecs {
namespace {

void writeTable(const HuffmanTable& table, int id, OutputBuffer& out) {
    out.put(id);
    out.put(table.counts);
    out.put(std::span(table.symbols).first(table.size()));
}

void writeHuffman(const HuffmanTables& tables, bool oneSegment, OutputBuffer& out) {
    constexpr int kTableHead = 17;
    if (oneSegment) {
        std::size_t values = 0;
        for (const auto& kind : tables)
            for (const HuffmanTable& table : kind) values += table.size();
        out.put16(0xFFC4);
        out.put16(2 + 4 * kTableHead + static_cast<int>(values));
    }
    for (int kind = 0; kind < 2; ++kind) {
        for (int i = 0; i < 2; ++i) {
            const HuffmanTable& table = tables[static_cast<std::size_t>(kind)][static_cast<std::size_t>(i)];
            if (!oneSegment) {
                out.put16(0xFFC4);
                out.put16(2 + kTableHead + static_cast<int>(table.size()));
            }
            writeTable(table, kind << 4 | i, out);
        }
    }
}

void writeConditioning(int count, OutputBuffer& out) {
    out.put16(0xFFCC);
    out.put16(2 + 4 * count);
    for (int i = 0; i < count; ++i) {
        out.put(i);
        out.put(kDcConditioning);
        out.put(0x10 + i);
        out.put(kAcConditioning);
    }
}

void writeFrame(const FileOptions& file, OutputBuffer& out) {
    const int count = file.layout.count;
    out.put16(file.tables ? 0xFFC0 : 0xFFC9);
    out.put16(8 + 3 * count);
    out.put(8);
    out.put16(file.height);
    out.put16(file.width);
    out.put(count);
    for (int i = 0; i < count; ++i) {
        out.put(i + 1);
        out.put(i ? 0x11 : file.layout.horizontal << 4 | file.layout.vertical);
        out.put(i ? 1 : 0);
    }
}

void writeScan(int count, OutputBuffer& out) {
    out.put16(0xFFDA);
    out.put16(6 + 2 * count);
    out.put(count);
    for (int i = 0; i < count; ++i) {
        out.put(i + 1);
        out.put(i ? 0x11 : 0);
    }
    out.put(0);
    out.put(kBlockSize - 1);
    out.put(0);
}

}  // namespace

void writeHeaders(const FileOptions& file, const ForwardDct& dct, OutputBuffer& out) {
    static constexpr std::uint8_t kJfif[] = {0xFF, 0xE0, 0, 16, 'J', 'F', 'I', 'F', 0,
                                             1,    1,    0, 0,  1,   0,   1,   0,   0};
    out.put16(0xFFD8);
    if (file.layout.hasJfif) out.put(kJfif);
    out.put16(0xFFDB);
    out.put16(2 + 2 * (1 + kBlockSize));
    for (int i = 0; i < 2; ++i) {
        out.put(i);
        out.put(dct.quantisation(i));
    }
    writeFrame(file, out);
    if (file.tables)
        writeHuffman(*file.tables, file.oneTableSegment, out);
    else
        writeConditioning(file.layout.count, out);
    writeScan(file.layout.count, out);
}

void writeEnd(OutputBuffer& out) { out.put16(0xFFD9); }

}  // namespace codecs
