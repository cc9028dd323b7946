#pragma once

#include "engine/audio/wave_file.h"
#include "engine/registry/asset.h"

#include <memory>
#include <optional>
#include <vector>

namespace engine {

// A recorded sound: `Load<SoundClip>("Sounds/Coin")`. Short ones lie in memory once they are first played;
// long ones, which is music, are read from disk while they play.
class SoundClip : public Asset {
public:
    SoundClip(SoundFormat format, std::vector<std::int16_t> samples);
    // Reads only how long it is.
    explicit SoundClip(const FilePath& waveFile);

    const SoundFormat& Format() const { return format_; }
    double Seconds() const { return static_cast<double>(frameCount_) / format_.rate; }
    bool IsStreamed() const;
    // The whole sound.
    const std::vector<std::int16_t>& Samples() const;
    // Null for a sound that was made in memory.
    std::unique_ptr<WaveFile> OpenFile() const;

private:
    FilePath path_;
    SoundFormat format_;
    std::int64_t frameCount_;
    mutable std::optional<std::vector<std::int16_t>> samples_;
};

}  // namespace engine
