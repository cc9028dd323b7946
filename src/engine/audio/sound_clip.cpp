/*
 * Finds wave files for the asset system and holds what is known of each sound. A clip from a file
 * first reads its format and length; its samples follow at the first call of Samples, while
 * OpenFile gives a stream a reader of its own.
 */
#include "engine/audio/sound_clip.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"

namespace engine {
namespace {

// In seconds; a sound of exactly this length still counts as short.
constexpr double kLongestInMemory = 8;

class SoundClipLoader : public AssetLoader {
public:
    std::unique_ptr<Tracked> Begin(const std::string& path, const ContentFiles& files) override {
        const ContentFile* file = files.TryFind(path, "wav");
        return file ? std::make_unique<SoundClip>(file->file) : nullptr;
    }
    std::unique_ptr<Tracked> MakeStandIn(const std::string& path) override {
        LogWarning("There is no sound '" + path + "'.");
        return std::make_unique<SoundClip>(SoundFormat(), std::vector<std::int16_t>());
    }
    std::vector<std::string> List(std::string_view folder, const ContentFiles& files) override {
        return ListFiles(folder, "wav", files);
    }
};
REGISTER_ASSET_LOADER(SoundClip, SoundClipLoader);

}  // namespace

SoundClip::SoundClip(SoundFormat format, std::vector<std::int16_t> samples)
    : format_(format),
      frameCount_(static_cast<std::int64_t>(samples.size()) / format.channels),
      samples_(std::move(samples)) {}

SoundClip::SoundClip(const FilePath& waveFile) : path_(waveFile) {
    const WaveFile file(waveFile);
    format_ = file.Format();
    frameCount_ = file.FrameCount();
}

bool SoundClip::IsStreamed() const {
    // A sound made in memory has no path to read from, so it is not streamed however long it is.
    return !path_.empty() && Seconds() > kLongestInMemory;
}

const std::vector<std::int16_t>& SoundClip::Samples() const {
    // Read once and then kept, so the reference holds as long as the clip. Nothing locks here: the
    // first call must not run on two threads at once.
    if (!samples_) {
        WaveFile file(path_);
        samples_.emplace(static_cast<std::size_t>(frameCount_ * format_.channels));
        // Cut to what was really read, in case the file gives less than its length promised.
        samples_->resize(file.Read(*samples_));
    }
    return *samples_;
}

std::unique_ptr<WaveFile> SoundClip::OpenFile() const {
    return path_.empty() ? nullptr : std::make_unique<WaveFile>(path_);
}

}  // namespace engine
