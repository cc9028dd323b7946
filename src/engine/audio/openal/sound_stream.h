#pragma once

#include "engine/audio/wave_file.h"

#include <AL/al.h>

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

namespace engine {

// How a source is heard: with a place, or on both sides as it was recorded. The library spreads a single
// channel over both sides more softly than two, so what has no place is always given two.
enum class Hearing { AsRecorded, FromItsPlace };
void FillBuffer(ALuint buffer, const SoundFormat& format, std::span<const std::int16_t> samples, Hearing how);

// Music on its way from the disk to a source, some pieces ahead.
class SoundStream {
public:
    SoundStream(ALuint source, std::unique_ptr<WaveFile> file, bool isLooping, Hearing how);
    ~SoundStream();

    void SetRunning(bool isRunning);
    bool HasEnded() const;
    // From any thread; the next Feed lets go of the source.
    void End();
    // Refills what was played. False when the stream is over and done with.
    bool Feed();

private:
    static constexpr std::size_t kPieceCount = 4;
    static constexpr double kPieceSeconds = 0.25;

    bool Fill(ALuint buffer);

    const ALuint source_;
    const std::unique_ptr<WaveFile> file_;
    const bool isLooping_;
    const Hearing how_;
    std::array<ALuint, kPieceCount> buffers_{};
    std::vector<std::int16_t> piece_;
    bool isFileOver_ = false;

    // Guards what follows, and the source's starts and stops; never held while the disk is read.
    mutable std::mutex mutex_;
    bool isRunning_ = false, isEnded_ = false, isOver_ = false;
};

// Keeps all streams fed. With a thread of its own music plays on while the game loads a scene.
class StreamFeeder {
public:
    explicit StreamFeeder(bool hasThread);
    ~StreamFeeder();
    void Add(std::shared_ptr<SoundStream> stream);
    void FeedAll();

private:
    std::mutex mutex_;
    std::condition_variable wake_;
    std::vector<std::shared_ptr<SoundStream>> streams_;
    bool isStopping_ = false;
    std::thread thread_;
};

}  // namespace engine
