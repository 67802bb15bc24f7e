/*
 * Decodes the coefficients of a whole picture with libjpeg and sends them through the same
 * InverseDct and OutputPlanes as other pictures. CoefficientReader wraps the library and turns its
 * errors, which arrive as jumps, into false or null. read() has to succeed before row() or info()
 * is used, and the coefficient arrays last as long as the reader does. decodeWithLibjpeg() then
 * goes through the components one block row at a time.
 */
#include "codecs/image/jpegdec/LibjpegScan.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

namespace codecs {
namespace {

// Encoders write about ten. Each one goes over the whole picture, even if it takes no more than a few bytes.
constexpr int kMostScans = 100;

// Compares what libjpeg found in the headers with the frame that the planes were opened for. A
// difference would mean writing blocks for another layout.
bool isSame(const FrameHeader& frame, const jpeg_decompress_struct& info) {
    if (static_cast<int>(info.image_width) != frame.width ||
        static_cast<int>(info.image_height) != frame.height || info.num_components != frame.count)
        return false;
    if (frame.count == 1) return true;  // sampling factors mean nothing then
    for (int i = 0; i < frame.count; ++i) {
        const FrameComponent& component = frame.components[static_cast<std::size_t>(i)];
        if (info.comp_info[i].h_samp_factor != component.horizontal ||
            info.comp_info[i].v_samp_factor != component.vertical)
            return false;
    }
    return true;
}

// libjpeg leaves a call that fails with a jump, so nothing in read() may need a destructor.
class CoefficientReader {
public:
    CoefficientReader() {
        info_.err = jpeg_std_error(&errors_);
        // The handler that libjpeg installs ends the process. This one must not return either, so
        // it jumps back into the method that made the call.
        errors_.error_exit = [](j_common_ptr info) { std::longjmp(of(info).back_, 1); };
        errors_.output_message = [](j_common_ptr) {};
        // libjpeg calls this again and again while it reads, so a picture with too many scans is
        // given up midway, at scan 101.
        progress_.progress_monitor = [](j_common_ptr info) {
            if (of(info).info_.input_scan_number > kMostScans) std::longjmp(of(info).back_, 1);
        };
        // Set before jpeg_create_decompress(), whose own errors already need it to find back_.
        info_.client_data = this;
    }
    ~CoefficientReader() { jpeg_destroy_decompress(&info_); }
    // libjpeg holds pointers to this object and its members, which a copy would leave pointing at
    // the old one.
    CoefficientReader(const CoefficientReader&) = delete;
    CoefficientReader& operator=(const CoefficientReader&) = delete;

    // False also for another picture than that of the frame: it could take any amount of memory.
    bool read(std::span<const std::uint8_t> picture, const FrameHeader& frame) {
        // Each method that calls the library sets its own return point, because a jump into a
        // function that has already returned is undefined.
        if (setjmp(back_)) return false;
        jpeg_create_decompress(&info_);
        info_.client_data = this;
        info_.progress = &progress_;
        jpeg_mem_src(&info_, picture.data(), picture.size());
        jpeg_read_header(&info_, TRUE);
        if (!isSame(frame, info_)) return false;
        // Reads all scans at once. The arrays belong to the memory manager of info_ and go away in
        // the destructor.
        coefficients_ = jpeg_read_coefficients(&info_);
        return coefficients_ != nullptr;
    }
    // One row of blocks.
    JBLOCKROW row(int component, JDIMENSION row) {
        if (setjmp(back_)) return nullptr;
        // Asks for one row, and with FALSE just for reading.
        return *info_.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&info_),
                                              coefficients_[component], row, 1, FALSE);
    }
    const jpeg_decompress_struct& info() const { return info_; }

private:
    static CoefficientReader& of(j_common_ptr info) {
        return *static_cast<CoefficientReader*>(info->client_data);
    }

    jpeg_decompress_struct info_{};
    jpeg_error_mgr errors_{};
    jpeg_progress_mgr progress_{};
    std::jmp_buf back_;
    jvirt_barray_ptr* coefficients_ = nullptr;
};

void storeRow(JBLOCKROW blocks, int component, int row, int count, const InverseDct& dct,
              const OutputPlanes& planes) {
    for (int column = 0; column < count; ++column) {
        alignas(16) std::int16_t block[kBlockSize];
        // libjpeg delivers the levels still quantised, so the multiplication and the bias that
        // InverseDct expects are done here.
        for (std::size_t i = 0; i < kBlockSize; ++i)
            block[i] = static_cast<std::int16_t>(blocks[column][i] * dct.factors[i]);
        block[0] = static_cast<std::int16_t>(block[0] + dct.dcBias);
        // Which rows are zero isn't tracked here, so topHalf stays false.
        planes.store(component, column, row, block, false, dct);
    }
}

}  // namespace

int decodeWithLibjpeg(const FrameHeader& frame, int idctMode, std::span<const std::uint8_t> picture,
                      const OutputPlanes& planes) {
    CoefficientReader reader;
    if (!reader.read(picture, frame))
        return kDecoderConsole.error(JpegDecError::Undecodable, "JERR_BAD_DCT_COEF.\n");
    for (int i = 0; i < frame.count; ++i) {
        const jpeg_component_info& component = reader.info().comp_info[i];
        QuantisationTable table{};
        // Missing when no scan held the component: it is grey then.
        if (component.quant_table) std::copy_n(component.quant_table->quantval, table.size(), table.begin());
        const InverseDct dct(idctMode, table);
        // These counts cover the component itself, without the blocks that pad the last MCU.
        for (JDIMENSION row = 0; row < component.height_in_blocks; ++row) {
            const JBLOCKROW blocks = reader.row(i, row);
            if (!blocks) return JpegDecError::Undecodable;
            storeRow(blocks, i, static_cast<int>(row), static_cast<int>(component.width_in_blocks), dct,
                     planes);
        }
    }
    // What libjpeg has left unread is subtracted from the whole. The min keeps the unsigned
    // difference from wrapping around.
    return static_cast<int>(picture.size() - std::min(picture.size(), reader.info().src->bytes_in_buffer));
}

}  // namespace codecs
