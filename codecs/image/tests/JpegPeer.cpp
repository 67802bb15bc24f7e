/*
 * Encodes planes to JPEG with libjpeg, decodes JPEG files back to planes, makes synthetic pictures
 * and measures how far two sets of planes differ. Both encoding entry points share one function,
 * which feeds libjpeg either interleaved full-size scanlines or raw rows that already have the
 * file's sampling. Decoding takes raw planes too, so no upsampling or colour conversion gets
 * between the file and a comparison. A fatal libjpeg error goes to its standard handler, which
 * exits the process.
 */
#include "codecs/image/tests/JpegPeer.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>

#include <jpeglib.h>

namespace codecs::test {
namespace {

// Rows of a plane as libjpeg wants them: beyond the picture its last column and row go on.
struct PaddedRows {
    // Both coordinates are clamped, so `first` may even lie below the plane: a row past the end
    // repeats the last one. The extra width is there because libjpeg reads raw samples in whole
    // blocks, past the picture's right edge.
    PaddedRows(const Plane& plane, int first, int count) {
        const int width = plane.width + 32;
        // Sized once before the row pointers are taken, since growing it later would leave them
        // dangling. Moving the struct is fine, because a moved vector keeps its buffer; a copy
        // would still point into the old one.
        samples.resize(static_cast<std::size_t>(width * count));
        for (int y = 0; y < count; ++y) {
            std::uint8_t* const row = &samples[static_cast<std::size_t>(y * width)];
            for (int x = 0; x < width; ++x)
                row[x] = plane.at(std::min(x, plane.width - 1), std::min(first + y, plane.height - 1));
            pointers.push_back(row);
        }
    }
    std::vector<std::uint8_t> samples;
    std::vector<JSAMPROW> pointers;
};

std::vector<std::uint8_t> encode(const PeerFile& options, const Planes& planes, bool isRaw) {
    jpeg_compress_struct info{};
    jpeg_error_mgr errors{};
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* out = nullptr;
    unsigned long size = 0;
    // With a null buffer and size zero libjpeg allocates the output itself and enlarges it as
    // needed.
    jpeg_mem_dest(&info, &out, &size);
    const int count = static_cast<int>(planes.size());
    info.image_width = static_cast<JDIMENSION>(planes[0].width);
    info.image_height = static_cast<JDIMENSION>(planes[0].height);
    info.input_components = count;
    // Input and file have the same colour space, so libjpeg codes the samples without converting
    // them.
    info.in_color_space = count == 1 ? JCS_GRAYSCALE : JCS_YCbCr;
    // Needs the input colour space, and resets quality, sampling, scans and restart interval. The
    // options therefore have to be applied after it.
    jpeg_set_defaults(&info);
    jpeg_set_quality(&info, options.quality, TRUE);
    info.dct_method = static_cast<J_DCT_METHOD>(options.dct);
    info.comp_info[0].h_samp_factor = options.horizontal;
    info.comp_info[0].v_samp_factor = options.vertical;
    info.restart_interval = static_cast<unsigned>(options.restartInterval);
    if (options.isProgressive) jpeg_simple_progression(&info);
    // Static because libjpeg keeps a pointer to the script while it compresses. Each scan holds
    // one component with coefficients 0 to 63, so this needs three planes. Set after the
    // progressive script, it replaces that one when both options are on.
    static constexpr jpeg_scan_info kSeparate[] = {
        {1, {0}, 0, 63, 0, 0}, {1, {1}, 0, 63, 0, 0}, {1, {2}, 0, 63, 0, 0}};
    if (options.hasSeparateScans) {
        info.scan_info = kSeparate;
        info.num_scans = 3;
    }
    info.arith_code = options.isArithmetic;
    info.raw_data_in = isRaw;
    jpeg_start_compress(&info, TRUE);
    if (isRaw) {
        // One turn hands over one row of MCUs: 8 * vertical luma rows and 8 rows of each other
        // plane. With vertical = 2 and y = 32 the unit is 2, so luma starts at row 32 and chroma
        // at row 16.
        for (int y = 0; y < planes[0].height; y += 8 * options.vertical) {
            std::vector<PaddedRows> rows;
            for (std::size_t i = 0; i < planes.size(); ++i) {
                const int count = 8 * (i ? 1 : options.vertical);
                rows.emplace_back(planes[i], y / (8 * options.vertical) * count, count);
            }
            std::vector<JSAMPARRAY> arrays;
            for (PaddedRows& of : rows) arrays.push_back(of.pointers.data());
            jpeg_write_raw_data(&info, arrays.data(), static_cast<JDIMENSION>(8 * options.vertical));
        }
    } else {
        std::vector<std::uint8_t> line(static_cast<std::size_t>(planes[0].width * count));
        for (int y = 0; y < planes[0].height; ++y) {
            for (int x = 0; x < planes[0].width; ++x)
                for (int i = 0; i < count; ++i)
                    line[static_cast<std::size_t>(x * count + i)] =
                        planes[static_cast<std::size_t>(i)].at(x, y);
            JSAMPROW row = line.data();
            jpeg_write_scanlines(&info, &row, 1);
        }
    }
    jpeg_finish_compress(&info);
    // The final address and length are known only after jpeg_finish_compress has flushed the rest.
    std::vector<std::uint8_t> file(out, out + size);
    jpeg_destroy_compress(&info);
    // jpeg_destroy_compress doesn't release the memory destination's buffer; it came from malloc
    // and belongs to the caller.
    std::free(out);
    return file;
}

}  // namespace

// The noise is seeded from width and height alone, so the same arguments give the same picture
// again.
Planes makePicture(int width, int height, int count, int divideX, int divideY) {
    std::mt19937 random(static_cast<unsigned>(width * 31 + height));
    Planes planes;
    for (int i = 0; i < count; ++i) {
        const int dx = i ? divideX : 1, dy = i ? divideY : 1;
        // Rounds up, as JPEG does for subsampled components: 113 columns divided by 2 give 57.
        Plane plane((width + dx - 1) / dx, (height + dy - 1) / dy);
        for (int y = 0; y < plane.height; ++y) {
            for (int x = 0; x < plane.width; ++x) {
                // Multiplying by dx and dy goes back to full-size coordinates, so a smaller plane
                // shows the same shapes in the same places.
                const double soft = 90 * std::sin((x * dx + 40 * i) / 37.0) * std::cos(y * dy / 29.0);
                // Tiles of 24 by 40 full-size samples; those whose tile column and row add up to a
                // multiple of 5 are brighter. Plane 0 gets 60 more, plane 1 gets 30 and plane 2
                // gets 20.
                const int edge = (x * dx / 24 + y * dy / 40) % 5 == 0 ? 60 : 0;
                const int noise = static_cast<int>(random() % 9) - 4;
                // The clamp is needed: 128 + 89 + 60 + 4 = 281 would wrap around in a byte.
                plane.at(x, y) = static_cast<std::uint8_t>(
                    std::clamp(128 + static_cast<int>(soft) + edge / (i + 1) + noise, 0, 255));
            }
        }
        planes.push_back(std::move(plane));
    }
    return planes;
}

// 1000 can't be mistaken for a real result, as two bytes differ by 255 at most.
int largestDifference(const Planes& a, const Planes& b) {
    if (a.size() != b.size()) return 1000;
    int largest = 0;
    for (std::size_t i = 0; i < a.size(); ++i) {
        if (a[i].width != b[i].width || a[i].height != b[i].height) return 1000;
        for (std::size_t k = 0; k < a[i].samples.size(); ++k)
            largest = std::max(largest, std::abs(a[i].samples[k] - b[i].samples[k]));
    }
    return largest;
}

// Pools the samples of the planes both sets have, so larger planes weigh more. Planes of `b` must
// be at least as large as those of `a`, whose sizes steer the loop.
double psnr(const Planes& a, const Planes& b) {
    double sum = 0, count = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
        for (std::size_t k = 0; k < a[i].samples.size(); ++k) {
            const double difference = a[i].samples[k] - b[i].samples[k];
            sum += difference * difference;
            ++count;
        }
    }
    // Equal planes give 99 instead of a division by zero. A difference of 1 in every sample gives
    // about 48.1 dB.
    return sum > 0 ? 10 * std::log10(255.0 * 255.0 * count / sum) : 99;
}

std::vector<std::uint8_t> peerFile(const PeerFile& options, const Planes& picture) {
    return encode(options, options.isGrey ? Planes{picture[0]} : picture, false);
}

// Here the number of planes alone decides between grey and colour; isGrey isn't consulted.
std::vector<std::uint8_t> peerFileOfRawPlanes(const PeerFile& options, const Planes& planes) {
    return encode(options, planes, true);
}

Planes peerPlanes(std::span<const std::uint8_t> file, int dct) {
    jpeg_decompress_struct info{};
    jpeg_error_mgr errors{};
    info.err = jpeg_std_error(&errors);
    // Silences warnings about damaged data, and also the text of a fatal error.
    errors.output_message = [](j_common_ptr) {};
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, file.data(), file.size());
    jpeg_read_header(&info, TRUE);
    // These settings must come between reading the header, which sets their defaults, and starting
    // to decompress. Block smoothing would make up missing coefficients of progressive files from
    // neighbouring blocks.
    info.raw_data_out = TRUE;
    info.do_block_smoothing = FALSE;
    info.dct_method = static_cast<J_DCT_METHOD>(dct);
    info.out_color_space = info.jpeg_color_space;
    jpeg_start_decompress(&info);

    const auto step = static_cast<JDIMENSION>(8 * info.max_v_samp_factor);
    Planes planes;
    std::vector<std::vector<std::uint8_t>> lines;
    std::vector<std::vector<JSAMPROW>> rows;
    for (int i = 0; i < info.num_components; ++i) {
        const jpeg_component_info& component = info.comp_info[i];
        planes.emplace_back(static_cast<int>(component.downsampled_width),
                            static_cast<int>(component.downsampled_height));
        // libjpeg writes whole blocks, so a row needs more room than the plane's own width.
        const std::size_t pitch = std::size_t{component.width_in_blocks} * 8 + 64;
        lines.emplace_back(pitch * static_cast<std::size_t>(8 * component.v_samp_factor));
        rows.emplace_back();
        // The pointers stay good while `lines` grows, because moving the inner vectors keeps their
        // buffers.
        for (int y = 0; y < 8 * component.v_samp_factor; ++y)
            rows.back().push_back(lines.back().data() + static_cast<std::size_t>(y) * pitch);
    }
    std::vector<JSAMPARRAY> arrays;
    for (auto& of : rows) arrays.push_back(of.data());
    while (info.output_scanline < info.output_height) {
        const int unit = static_cast<int>(info.output_scanline / step);
        jpeg_read_raw_data(&info, arrays.data(), step);
        for (std::size_t i = 0; i < planes.size(); ++i) {
            const int count = static_cast<int>(rows[i].size());
            // Drops the padding rows of the last unit. For 90 rows with vertical factor 2, unit 5
            // starts at luma row 80 and copies 10 of 16; chroma with 45 rows starts at 40 and
            // copies 5 of 8.
            for (int y = 0; y < count && unit * count + y < planes[i].height; ++y)
                std::copy_n(rows[i][static_cast<std::size_t>(y)], planes[i].width,
                            &planes[i].at(0, unit * count + y));
        }
    }
    jpeg_abort_decompress(&info);
    jpeg_destroy_decompress(&info);
    return planes;
}

}  // namespace codecs::test
