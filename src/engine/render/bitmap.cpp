/*
 * Makes, reads and writes pictures as RGBA pixels. Reading and writing both use libpng's
 * simplified interface through a PngReader, which frees its state on return and on throw, and both
 * turn the rows over with the same negative stride. Load and Save add only the file access around
 * them.
 */
#include "engine/render/bitmap.h"

#include "engine/base/error.h"
#include "engine/storage/files.h"

#include <png.h>

namespace engine {
namespace {

// Frees libpng's own memory on every way out.
struct PngReader {
    png_image picture{};
    // libpng needs the version set and the rest zeroed before its first call.
    PngReader() { picture.version = PNG_IMAGE_VERSION; }
    ~PngReader() { png_image_free(&picture); }
};

// libpng counts rows from the top; a negative stride turns them over.
png_int_32 UpwardStride(int width) {
    // Four bytes a pixel: a width of 100 gives -400.
    return -4 * width;
}

}  // namespace

Color32 Bitmap::At(int x, int y) const {
    // Places outside give clear black, so a caller may ask beyond the rim.
    if (x < 0 || y < 0 || x >= width || y >= height) return {0, 0, 0, 0};
    return pixels[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) +
                  static_cast<std::size_t>(x)];
}

Bitmap Bitmap::Plain(int width, int height) {
    constexpr Color32 kRim{42, 31, 51, 255}, kDark{122, 106, 140, 255}, kLight{150, 134, 166, 255};
    Bitmap plain{width, height, {}};
    // Four squares a side, however large it is.
    const int square = std::max(1, std::min(width, height) / 4), rim = std::max(1, square / 4);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const bool isRim = x < rim || y < rim || x >= width - rim || y >= height - rim;
            // At 64 by 64 the squares are 16 wide and the rim 4. Both are at least 1, so sides
            // below 4 don't lead to a division by 0. Pixels are added row by row, the order At
            // counts in.
            plain.pixels.push_back(isRim ? kRim : (x / square + y / square) % 2 == 0 ? kDark : kLight);
        }
    return plain;
}

Bitmap Bitmap::FromPng(ByteSpan data, std::string_view name) {
    PngReader reader;
    const auto fail = [&] {
        throw Error(ErrorKind::BadContent, std::string(name) + ": " + reader.picture.message);
    };
    // This reads only the header, so the size can be checked before memory is taken for the
    // pixels.
    if (!png_image_begin_read_from_memory(&reader.picture, data.data(), data.size())) fail();
    // A page of pictures is at most this large; more is a damaged file that would eat all memory.
    constexpr png_uint_32 kLargest = 16384;
    if (reader.picture.width > kLargest || reader.picture.height > kLargest)
        throw Error(ErrorKind::BadContent, std::string(name) + ": larger than 16384 pixels");
    // libpng converts grey, palette and other pictures to this format, so four bytes a pixel holds
    // for all of them.
    reader.picture.format = PNG_FORMAT_RGBA;
    Bitmap image;
    image.width = static_cast<int>(reader.picture.width);
    image.height = static_cast<int>(reader.picture.height);
    image.pixels.resize(static_cast<std::size_t>(image.width) * static_cast<std::size_t>(image.height));
    if (!png_image_finish_read(&reader.picture, nullptr, image.pixels.data(), UpwardStride(image.width),
                               nullptr))
        fail();
    return image;
}

Bitmap Bitmap::Load(const std::filesystem::path& file) {
    return FromPng(ReadBinaryFile(file), file.string());
}

Bytes Bitmap::ToPng() const {
    if (IsEmpty()) ThrowInvalidOperation("There is no picture to write.");
    PngReader writer;
    writer.picture.width = static_cast<png_uint_32>(width);
    writer.picture.height = static_cast<png_uint_32>(height);
    writer.picture.format = PNG_FORMAT_RGBA;
    // An upper limit for the buffer; writing replaces it with the true size, to which the data is
    // then cut.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(writer.picture);
    Bytes data(size);
    if (!png_image_write_to_memory(&writer.picture, data.data(), &size, 0, pixels.data(), UpwardStride(width),
                                   nullptr))
        throw Error(ErrorKind::IO, writer.picture.message);
    data.resize(size);
    return data;
}

void Bitmap::Save(const std::filesystem::path& file) const {
    // The picture is encoded first, so a failure there leaves the file untouched.
    WriteFile(file, ToPng());
}

}  // namespace engine
