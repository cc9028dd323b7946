#pragma once

#include "engine/storage/files.h"

#include <cstdint>
#include <fstream>
#include <span>

namespace engine {

struct SoundFormat {
    int channels = 1;
    int rate = 44100;
    bool operator==(const SoundFormat&) const = default;
};

// Reads a wave file of 16-bit samples piece by piece. A frame is one sample for each channel.
class WaveFile {
public:
    // A BadContent error for anything else than such a file.
    explicit WaveFile(const FilePath& path);

    const SoundFormat& Format() const { return format_; }
    std::int64_t FrameCount() const { return frameCount_; }
    // Whole frames; returns how many samples there were, 0 at the end.
    std::size_t Read(std::span<std::int16_t> samples);
    // To where its loop begins: the file may name a later place than its start.
    void Rewind();

private:
    std::uint32_t ReadNumber(int bytes);
    void ReadFormat(std::uint32_t length);
    void ReadLoop(std::uint32_t length);
    [[noreturn]] void Fail(const std::string& message) const;

    std::string name_;
    std::ifstream file_;
    SoundFormat format_;
    std::int64_t start_ = 0, frameCount_ = 0, position_ = 0, loopStart_ = 0;
};

}  // namespace engine
