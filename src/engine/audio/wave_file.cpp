/*
 * Streams 16-bit samples out of a RIFF file. The constructor walks the chunks up to the sound
 * data, takes the format and the loop's start from those before it, and leaves the stream at the
 * first sample. Read goes on from there and advances position_, which counts frames rather than
 * bytes. Rewind moves the stream and position_ together to the loop's start.
 */
#include "engine/audio/wave_file.h"

#include "engine/base/error.h"

#include <algorithm>
#include <array>
#include <bit>

namespace engine {
namespace {

static_assert(std::endian::native == std::endian::little, "wave files hold little-endian samples");

constexpr std::uint32_t kPlainSamples = 1;
// Of the part that tells of loops: up to the first one's start, and up to its end.
constexpr std::uint32_t kBytesBeforeLoop = 44, kBytesWithLoop = 60;

// Puts the first letter in the lowest byte, as ReadNumber does with the bytes it reads, so the two
// compare directly.
std::uint32_t Tag(const char (&letters)[5]) {
    std::uint32_t tag = 0;
    for (int i = 0; i < 4; ++i) tag |= static_cast<std::uint32_t>(letters[i]) << (8 * i);
    return tag;
}

}  // namespace

WaveFile::WaveFile(const FilePath& path) : name_(path.filename().string()), file_(path, std::ios::binary) {
    if (ReadNumber(4) != Tag("RIFF")) Fail("is no wave file");
    ReadNumber(4);
    if (ReadNumber(4) != Tag("WAVE")) Fail("is no wave file");
    bool hasFormat = false;
    while (file_) {
        const std::uint32_t tag = ReadNumber(4), length = ReadNumber(4);
        // Reading past the end yields zeros and sets the stream's fail state, so the tag means
        // nothing until this has passed.
        if (!file_) break;
        if (tag == Tag("data")) {
            // The frame count below divides by the channels, which hold only a default until the
            // format was read.
            if (!hasFormat) Fail("doesn't say how its sound is written");
            start_ = file_.tellg();
            // A file that was cut off plays as far as it goes.
            const std::int64_t most = static_cast<std::int64_t>(std::filesystem::file_size(path)) - start_;
            // Bytes to frames, two bytes per sample: 1000 bytes in stereo are 250 frames. An
            // incomplete last frame is dropped.
            frameCount_ = std::min<std::int64_t>(length, most) / (2 * format_.channels);
            // A loop starting at or past the end would leave nothing to play after Rewind.
            if (loopStart_ >= frameCount_) loopStart_ = 0;
            return;
        }
        // Chunks are padded to an even length, so one of 5 bytes takes 6. Worked out before the
        // chunk is read, so it doesn't matter how far ReadFormat or ReadLoop moves the stream.
        const auto next = std::int64_t{file_.tellg()} + length + length % 2;
        if (tag == Tag("fmt ")) {
            ReadFormat(length);
            hasFormat = true;
        } else if (tag == Tag("smpl")) {
            ReadLoop(length);
        }
        file_.seekg(next);
    }
    Fail("holds no sound");
}

void WaveFile::ReadFormat(std::uint32_t length) {
    if (length < 16) Fail("is damaged");
    const std::uint32_t kind = ReadNumber(2), channels = ReadNumber(2), rate = ReadNumber(4);
    ReadNumber(4);
    ReadNumber(2);
    const std::uint32_t bits = ReadNumber(2);
    if (kind != kPlainSamples || bits != 16 || channels < 1 || channels > 2 || rate < 1000 || rate > 192000)
        Fail("must hold 16-bit samples, mono or stereo");
    format_ = {static_cast<int>(channels), static_cast<int>(rate)};
}

void WaveFile::ReadLoop(std::uint32_t length) {
    // Too short to name a loop: loopStart_ stays as it is.
    if (length < kBytesWithLoop) return;
    file_.seekg(kBytesBeforeLoop, std::ios::cur);
    loopStart_ = ReadNumber(4);
}

std::size_t WaveFile::Read(std::span<std::int16_t> samples) {
    const auto channels = static_cast<std::size_t>(format_.channels);
    const auto frames =
        std::min<std::int64_t>(static_cast<std::int64_t>(samples.size() / channels), frameCount_ - position_);
    if (frames <= 0) return 0;
    file_.read(reinterpret_cast<char*>(samples.data()), frames * static_cast<std::int64_t>(2 * channels));
    // A short read counts by what arrived, in whole frames.
    const auto read = static_cast<std::size_t>(file_.gcount()) / (2 * channels);
    position_ += static_cast<std::int64_t>(read);
    return read * channels;
}

void WaveFile::Rewind() {
    // A read that hit the end leaves the fail state set, and seekg would then do nothing.
    file_.clear();
    file_.seekg(start_ + loopStart_ * 2 * format_.channels);
    position_ = loopStart_;
}

// Lowest byte first, four bytes at most. Bytes that aren't read stay 0, so a two-byte number needs
// no case of its own.
std::uint32_t WaveFile::ReadNumber(int bytes) {
    std::array<unsigned char, 4> read{};
    file_.read(reinterpret_cast<char*>(read.data()), bytes);
    return static_cast<std::uint32_t>(read[0]) | static_cast<std::uint32_t>(read[1]) << 8 |
           static_cast<std::uint32_t>(read[2]) << 16 | static_cast<std::uint32_t>(read[3]) << 24;
}

void WaveFile::Fail(const std::string& message) const {
    throw Error(ErrorKind::BadContent, name_ + " " + message + ".");
}

}  // namespace engine
