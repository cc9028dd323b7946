/*
 * Plays long sounds from disk through an OpenAL source and a small set of buffers that go round.
 * The constructor reads the first pieces and queues them; from then on Feed takes back what the
 * source has finished, refills it from the file and queues it again. StreamFeeder calls Feed on
 * the streams it holds, from its own thread or from whoever calls FeedAll, and lets go of a stream
 * once Feed returns false. File and piece are used without a lock, so one stream must not be fed
 * from two threads at once.
 */
#include "engine/audio/openal/sound_stream.h"

#include <algorithm>

namespace engine {

void FillBuffer(ALuint buffer, const SoundFormat& format, std::span<const std::int16_t> samples,
                Hearing how) {
    // A single channel without a place is written twice: samples 5, 7 become 5, 5, 7, 7 and go out
    // as stereo.
    const bool isDoubled = format.channels == 1 && how == Hearing::AsRecorded;
    std::vector<std::int16_t> both;
    if (isDoubled) {
        both.reserve(2 * samples.size());
        for (const std::int16_t sample : samples) both.insert(both.end(), 2, sample);
        // The span now looks into `both`, which therefore has to live until alBufferData has
        // copied from it.
        samples = both;
    }
    alBufferData(buffer, format.channels == 2 || isDoubled ? AL_FORMAT_STEREO16 : AL_FORMAT_MONO16,
                 samples.data(), static_cast<ALsizei>(samples.size_bytes()), format.rate);
}

SoundStream::SoundStream(ALuint source, std::unique_ptr<WaveFile> file, bool isLooping, Hearing how)
    : source_(source), file_(std::move(file)), isLooping_(isLooping), how_(how) {
    const SoundFormat& format = file_->Format();
    // The cast cuts to whole frames before the channels are counted: 22050 Hz in stereo gives 5512
    // frames, so 11024 samples, and a piece never ends between left and right.
    piece_.resize(static_cast<std::size_t>(format.rate * kPieceSeconds) *
                  static_cast<std::size_t>(format.channels));
    alGenBuffers(static_cast<ALsizei>(buffers_.size()), buffers_.data());
    for (const ALuint buffer : buffers_)
        if (Fill(buffer)) alSourceQueueBuffers(source_, 1, &buffer);
}

SoundStream::~SoundStream() {
    // The stream owns the source. It has to let go of its buffers first, as OpenAL does not delete
    // a buffer that is still attached.
    alSourceStop(source_);
    alSourcei(source_, AL_BUFFER, 0);
    alDeleteSources(1, &source_);
    alDeleteBuffers(static_cast<ALsizei>(buffers_.size()), buffers_.data());
}

void SoundStream::SetRunning(bool isRunning) {
    const std::lock_guard lock(mutex_);
    isRunning_ = isRunning;
}

bool SoundStream::HasEnded() const {
    const std::lock_guard lock(mutex_);
    return isOver_;
}

void SoundStream::End() {
    const std::lock_guard lock(mutex_);
    // Flag and stop share one lock with the restart in Feed, so Feed cannot start the source again
    // after this.
    isEnded_ = true;
    alSourceStop(source_);
}

bool SoundStream::Feed() {
    ALint played = 0;
    alGetSourcei(source_, AL_BUFFERS_PROCESSED, &played);
    for (; played > 0; --played) {
        ALuint buffer = 0;
        alSourceUnqueueBuffers(source_, 1, &buffer);
        if (Fill(buffer)) alSourceQueueBuffers(source_, 1, &buffer);
    }
    ALint queued = 0, state = 0;
    alGetSourcei(source_, AL_BUFFERS_QUEUED, &queued);

    const std::lock_guard lock(mutex_);
    if (isEnded_) return false;
    alGetSourcei(source_, AL_SOURCE_STATE, &state);
    if (queued == 0) {
        // Being over does not remove the stream from its feeder: Feed goes on returning true until
        // End is called.
        isOver_ = true;
    } else if (isRunning_ && state == AL_STOPPED) {
        // The disk was too slow for a moment.
        alSourcePlay(source_);
    }
    return true;
}

bool SoundStream::Fill(ALuint buffer) {
    std::size_t filled = 0;
    // Goes on past the end of a looping file, so that its last and first samples share a buffer
    // and no gap is heard.
    while (filled < piece_.size() && !isFileOver_) {
        const std::size_t read = file_->Read(std::span(piece_).subspan(filled));
        filled += read;
        if (read > 0) continue;
        // A file that gives nothing even from its start is over, too.
        if (isLooping_ && file_->FrameCount() > 0) {
            file_->Rewind();
            const std::size_t again = file_->Read(std::span(piece_).subspan(filled));
            filled += again;
            // Nothing even after a rewind ends the file, or this loop would never finish.
            isFileOver_ = again == 0;
        } else {
            isFileOver_ = true;
        }
    }
    if (filled == 0) return false;
    FillBuffer(buffer, file_->Format(), std::span(piece_).first(filled), how_);
    return true;
}

StreamFeeder::StreamFeeder(bool hasThread) {
    if (!hasThread) return;
    thread_ = std::thread([this] {
        std::unique_lock lock(mutex_);
        while (!isStopping_) {
            // FeedAll takes the same mutex, which cannot be locked twice by one thread.
            lock.unlock();
            FeedAll();
            lock.lock();
            // With nothing to feed it sleeps until something comes.
            if (streams_.empty())
                wake_.wait(lock, [this] { return isStopping_ || !streams_.empty(); });
            else
                wake_.wait_for(lock, std::chrono::milliseconds(60), [this] { return isStopping_; });
        }
    });
}

StreamFeeder::~StreamFeeder() {
    {
        const std::lock_guard lock(mutex_);
        isStopping_ = true;
    }
    wake_.notify_all();
    if (thread_.joinable()) thread_.join();
}

void StreamFeeder::Add(std::shared_ptr<SoundStream> stream) {
    {
        const std::lock_guard lock(mutex_);
        streams_.push_back(std::move(stream));
    }
    wake_.notify_all();
}

void StreamFeeder::FeedAll() {
    std::vector<std::shared_ptr<SoundStream>> streams;
    {
        const std::lock_guard lock(mutex_);
        // The copy keeps the streams alive while they read from disk, and Add need not wait for
        // that.
        streams = streams_;
    }
    for (const auto& stream : streams) {
        if (stream->Feed()) continue;
        const std::lock_guard lock(mutex_);
        std::erase(streams_, stream);
    }
}

}  // namespace engine
