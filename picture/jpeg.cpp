/*
 * Measures, decodes and encodes JPEG pictures with libjpeg, and turns the library's failures into
 * results. A guard serves as the library's error handler: calls that may fail run inside its Try,
 * and the codec is destroyed after Try has returned, on success and failure alike. Decoding places
 * each stored row by its orientation, so the image comes out upright.
 */
#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// The library's headers need those above, and each other in this order.
// clang-format off
#include <jpeglib.h>
#include <jerror.h>
// clang-format on

#include "picture/codecs.h"
#include "picture/orientation.h"

namespace picture {
namespace {

constexpr int maxScans = 100;  // real pictures have ten; each one is a pass over all pixels

// The library leaves by longjmp when it fails. Between Try and the library nothing may need a destructor.
class guard : public jpeg_error_mgr {
public:
    guard() {
        jpeg_std_error(this);
        error_exit = leave;
        // Other messages are dropped, so lesser damage doesn't stop the decoding.
        emit_message = [](j_common_ptr codec, int) {
            // For the library only a warning: it would paint the rest grey.
            if (codec->err->msg_code == JWRN_JPEG_EOF) leave(codec);
        };
    }

    template <typename Work>
    base::Result<> Try(Work work) {
        // setjmp returns 0 at first, and 1 when a failure jumps back here with the message already
        // written.
        if (setjmp(back)) return base::Error(std::string("jpeg: ") + message);
        work();
        return {};
    }

    // The library calls this while it works through its passes. A picture of exactly 100 scans
    // still passes.
    static void LimitScans(j_common_ptr codec) {
        if (reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number <= maxScans) return;
        auto* self = static_cast<guard*>(codec->err);
        std::snprintf(self->message, sizeof self->message, "more than %d scans", maxScans);
        std::longjmp(self->back, 1);
    }

private:
    static void leave(j_common_ptr codec) {
        auto* self = static_cast<guard*>(codec->err);
        self->format_message(codec, self->message);
        std::longjmp(self->back, 1);
    }

    std::jmp_buf back;
    char message[JMSG_LENGTH_MAX] = {};
};

// Calls work(codec) once the header is read.
template <typename Work>
base::Result<> withDecoder(std::string_view bytes, Work work) {
    guard errors;
    jpeg_progress_mgr progress{.progress_monitor = guard::LimitScans};
    // Declared outside Try, so that it can be destroyed after a jump. The fields not named are
    // zero, which lets the destroy call work even when creation failed.
    jpeg_decompress_struct codec{.err = &errors};
    auto done = errors.Try([&] {
        jpeg_create_decompress(&codec);
        // Creating the codec clears the struct except for a few fields such as err, so this can't
        // be set earlier.
        codec.progress = &progress;
        jpeg_mem_src(&codec, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
        jpeg_read_header(&codec, TRUE);
        work(codec);
    });
    jpeg_destroy_decompress(&codec);
    return done;
}

// Files made for print hold four inks, each stored inverted.
void inksToColours(Image& image) {
    for (std::size_t at = 0; at < image.Pixels.size(); at += 4) {
        auto* pixel = &image.Pixels[at];
        // The values are inverted, so 255 means no ink, and the fourth byte is black. A colour of
        // 200 under a black of 128 becomes 200 * 128 / 255 = 100.
        for (int i = 0; i < 3; i++) pixel[i] = static_cast<std::uint8_t>(pixel[i] * pixel[3] / 255);
        pixel[3] = 255;
    }
}

}  // namespace

base::Result<Header> MeasureJpeg(std::string_view bytes) {
    Header header{Format::Jpeg};
    const int orientation = OrientationOf(bytes);
    TRY(withDecoder(bytes, [&](jpeg_decompress_struct& codec) {
        header.Width = static_cast<int>(codec.image_width);
        header.Height = static_cast<int>(codec.image_height);
        header.Turned = orientation != 1;
        // From 5 on the picture lies on its side: 400x300 stored with orientation 6 is measured as
        // 300x400.
        if (orientation > 4) std::swap(header.Width, header.Height);
    }));
    return header;
}

base::Result<> DecodeJpeg(std::string_view bytes, Image& into) {
    const int orientation = OrientationOf(bytes);
    return withDecoder(bytes, [&](jpeg_decompress_struct& codec) {
        // libjpeg can't turn four inks into RGB, so they are read as they are and converted at the
        // end. Either way a pixel takes four bytes.
        const bool inks = codec.out_color_space == JCS_CMYK;
        if (!inks) codec.out_color_space = JCS_EXT_RGBA;
        jpeg_start_decompress(&codec);
        // Memory from the codec's pool, freed with the codec. A vector's destructor would be
        // skipped by a longjmp.
        auto* row = static_cast<JSAMPROW>(codec.mem->alloc_large(reinterpret_cast<j_common_ptr>(&codec),
                                                                 JPOOL_IMAGE, codec.output_width * 4));
        while (codec.output_scanline < codec.output_height) {
            // Asked for before the read, which moves output_scanline on to the next row.
            auto [to, step] = PlaceOf(codec.output_scanline, orientation, into);
            jpeg_read_scanlines(&codec, &row, 1);
            for (JDIMENSION x = 0; x < codec.output_width; x++, to += step)
                std::memcpy(&into.Pixels[static_cast<std::size_t>(to) * 4], row + x * 4, 4);
        }
        // Until here the alpha bytes of the image hold black, so this must wait for the last row.
        if (inks) inksToColours(into);
    });
}

base::Result<std::string> EncodeJpeg(const Image& image, int quality) {
    // Made outside Try, since a jump out of it would leak the vector.
    auto flat = FlattenOnWhite(image);
    unsigned char* written = nullptr;
    unsigned long size = 0;
    guard errors;
    jpeg_compress_struct codec{.err = &errors};
    const auto done = errors.Try([&] {
        jpeg_create_compress(&codec);
        jpeg_mem_dest(&codec, &written, &size);
        codec.image_width = static_cast<JDIMENSION>(image.Width);
        codec.image_height = static_cast<JDIMENSION>(image.Height);
        codec.input_components = 3;
        codec.in_color_space = JCS_RGB;
        jpeg_set_defaults(&codec);
        jpeg_set_quality(&codec, quality, TRUE);
        jpeg_start_compress(&codec, TRUE);
        while (codec.next_scanline < codec.image_height) {
            auto* row = &flat[std::size_t{codec.next_scanline} * image.Width * 3];
            jpeg_write_scanlines(&codec, &row, 1);
        }
        jpeg_finish_compress(&codec);
    });
    if (!done && codec.dest) codec.dest->term_destination(&codec);  // only this brings `written` up to date
    jpeg_destroy_compress(&codec);
    // Copied before the buffer is freed. The error is only returned after that, so a failure frees
    // everything too.
    std::string bytes(written, written + size);
    std::free(written);
    TRY(done);
    return bytes;
}

}  // namespace picture
