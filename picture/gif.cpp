/*
 * Paints the first frame of a GIF into an image that already has its size, and ignores later
 * frames. giflib reads strictly forwards through readBytes, so the order is fixed: findFrame
 * passes the extensions and reads the frame's descriptor, then DecodeGif fetches line after line
 * and puts each into the row that rowsOf names.
 */
#include <gif_lib.h>

#include <memory>

#include "picture/codecs.h"

namespace picture {
namespace {

// GifErrorString gives null for a code it doesn't know.
base::Error failure(int code) {
    const char* why = GifErrorString(code);
    return base::Error(std::string("gif: ") + (why ? why : "damaged"));
}

// UserData points to DecodeGif's own view of the bytes, which shrinks with each read. A count
// below size tells giflib that the input has ended.
int readBytes(GifFileType* gif, GifByteType* to, int size) {
    auto& rest = *static_cast<std::string_view*>(gif->UserData);
    const auto taken = rest.copy(reinterpret_cast<char*>(to), static_cast<std::size_t>(size));
    rest.remove_prefix(taken);
    return static_cast<int>(taken);
}

// Reads up to the first frame's pixels, and tells which of its colours is the transparent one.
base::Result<int> findFrame(GifFileType* gif) {
    GraphicsControlBlock control{.TransparentColor = NO_TRANSPARENT_COLOR};
    for (;;) {
        GifRecordType record;
        if (!DGifGetRecordType(gif, &record)) return failure(gif->Error);
        if (record == IMAGE_DESC_RECORD_TYPE) break;
        if (record != EXTENSION_RECORD_TYPE) return failure(D_GIF_ERR_NO_IMAG_DSCR);
        int kind = 0;
        GifByteType* block = nullptr;
        if (!DGifGetExtension(gif, &kind, &block)) return failure(gif->Error);
        // The first byte of a block is its length, the data follows. A block of the wrong length
        // leaves control as it was.
        if (kind == GRAPHICS_EXT_FUNC_CODE && block) DGifExtensionToGCB(block[0], block + 1, &control);
        // The remaining blocks have to be read too, or the next record would be looked for in the
        // middle of this extension.
        while (block)
            if (!DGifGetExtensionNext(gif, &block)) return failure(gif->Error);
    }
    if (!DGifGetImageDesc(gif)) return failure(gif->Error);
    return control.TransparentColor;
}

// A frame's rows, in the order in which they are stored.
std::vector<int> rowsOf(const GifImageDesc& frame) {
    using pass = std::pair<int, int>;  // first row and step
    // An interlaced frame of 10 rows is stored as 0, 8, 4, 2, 6, 1, 3, 5, 7, 9.
    const auto passes =
        frame.Interlace ? std::vector<pass>{{0, 8}, {4, 8}, {2, 4}, {1, 2}} : std::vector<pass>{{0, 1}};
    std::vector<int> rows;
    for (const auto& [first, step] : passes)
        for (int row = first; row < frame.Height; row += step) rows.push_back(row);
    return rows;
}

}  // namespace

base::Result<> DecodeGif(std::string_view bytes, Image& into) {
    int error = 0;
    auto close = [](GifFileType* gif) { DGifCloseFile(gif, nullptr); };
    const std::unique_ptr<GifFileType, decltype(close)> gif(DGifOpen(&bytes, readBytes, &error));
    if (!gif) return failure(error);

    const int transparent = TRY(findFrame(gif.get()));
    const auto& frame = gif->Image;
    // A frame's own palette goes before the one shared by the file.
    const auto* palette = frame.ColorMap ? frame.ColorMap : gif->SColorMap;
    if (!palette) return failure(D_GIF_ERR_NO_COLOR_MAP);
    // The loop below writes without further checks, so the whole frame must fit here.
    if (frame.Width <= 0 || frame.Left + frame.Width > into.Width || frame.Top + frame.Height > into.Height)
        return base::Error("gif: the frame lies outside the picture");

    std::vector<GifPixelType> line(static_cast<std::size_t>(frame.Width));
    for (const int row : rowsOf(frame)) {
        if (!DGifGetLine(gif.get(), line.data(), frame.Width)) return failure(gif->Error);
        auto* pixel = &into.Pixels[(static_cast<std::size_t>(frame.Top + row) * into.Width + frame.Left) * 4];
        for (const int index : line) {
            // A transparent index, or one beyond the palette, leaves the pixel as it was.
            if (index != transparent && index < palette->ColorCount) {
                pixel[0] = palette->Colors[index].Red;
                pixel[1] = palette->Colors[index].Green;
                pixel[2] = palette->Colors[index].Blue;
                pixel[3] = 255;
            }
            pixel += 4;
        }
    }
    return {};
}

}  // namespace picture
