/*
 * Keeps each playing sound in a map under a number, and hands out handles that carry just that
 * number and look the sound up again on each call. Update drives everything: the clock and the
 * output go first, then a lost device is replaced, sounds advance, released ones that have stopped
 * are erased, and the rest are mixed. Starting goes through Start, which asks MakeRoomFor whether
 * one more effect may be heard. Voices belong to an output, so whatever replaces or destroys the
 * output has to take the sounds off it first.
 */
#include "engine/audio/sound_system.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

constexpr const char* kEventFolder = "Audio/Events";
// Of effects at the same time; more is only noise.
constexpr int kMostEffects = 32;
// Opening a device takes a moment, which would be seen more often.
constexpr double kSearchSeconds = 2;

// Never used twice, also not by another system: old handles stay invalid.
std::uint64_t NextId() {
    static std::uint64_t last = 0;
    return ++last;
}

}  // namespace

SoundSystem::SoundSystem() : output_(SoundOutput::OpenSilent()) {}

// Members die in reverse order, so the output would go before the sounds. Clearing them here ends
// their voices while it still exists.
SoundSystem::~SoundSystem() {
    sounds_.clear();
}

SoundSystem& SoundSystem::Shared() {
    static SoundSystem system;
    return system;
}

// The unscaled delta keeps fades moving when the time scale is 0. The world is captured by
// reference.
void SoundSystem::ConnectTo(World& world) {
    world.AddToFrame(FramePlace::End, 0,
                     [&world] { Shared().Update(static_cast<double>(world.Clock().UnscaledDelta())); });
}

void SoundSystem::SetOutput(std::unique_ptr<SoundOutput> output, Opener reopen) {
    MoveTo(std::move(output));
    reopen_ = std::move(reopen);
    nextSearch_ = std::numeric_limits<double>::infinity();
}

// The order matters: voices leave the old output before it is destroyed, and released sounds that
// stopped by leaving are erased before the others enter the new one.
void SoundSystem::MoveTo(std::unique_ptr<SoundOutput> output) {
    for (auto& [id, sound] : sounds_) sound.LeaveOutput();
    std::erase_if(sounds_, [](const auto& entry) {
        return entry.second.isReleased && entry.second.State() == SoundState::Stopped;
    });
    output_ = std::move(output);
    for (auto& [id, sound] : sounds_) sound.EnterOutput(*output_, random_);
    MixAll();
}

void SoundSystem::ReplaceLostOutput() {
    if (reopen_ && output_->IsLost()) {
        LogWarning("The sound card is gone: the game is silent until there is one again.");
        // The old device must be closed before another is opened.
        MoveTo(SoundOutput::OpenSilent());
        // The first search comes in this same call, and further ones follow every two seconds
        // until a device is found.
        nextSearch_ = now_;
    }
    if (now_ < nextSearch_) return;
    nextSearch_ = now_ + kSearchSeconds;
    auto found = reopen_();
    if (!found) return;
    MoveTo(std::move(found));
    nextSearch_ = std::numeric_limits<double>::infinity();
}

void SoundSystem::SetPaused(bool isPaused) {
    if (isPaused == isPaused_) return;
    isPaused_ = isPaused;
    for (auto& [id, sound] : sounds_) sound.SetHeld(*output_, isPaused);
}

void SoundSystem::Update(double seconds) {
    now_ += seconds;
    output_->Update(seconds);
    ReplaceLostOutput();
    // Once the listener is gone, its last position stays in use.
    if (listener_) listenerPosition_ = listener_->Transform().Position();
    for (auto& [id, sound] : sounds_) sound.Advance(static_cast<float>(seconds));
    std::erase_if(sounds_, [](const auto& entry) {
        return entry.second.isReleased && entry.second.State() == SoundState::Stopped;
    });
    MixAll();
}

// Two passes, because a snapshot may stand behind the sounds that it changes: the buses must be
// complete before the first sound is mixed.
void SoundSystem::MixAll() {
    buses_.ClearChanges();
    for (const auto& [id, sound] : sounds_)
        if (sound.State() != SoundState::Stopped)
            for (const BusChange& change : sound.Event().changes)
                buses_.Change(change.bus, change.volume, change.treble, sound.Strength());
    for (auto& [id, sound] : sounds_) sound.Mix(buses_, listenerPosition_);
}

// Of two events with the same id the first one stays. Null entries are skipped.
void SoundSystem::AddBank(const SoundBank& bank) {
    for (const auto& event : bank.events) {
        if (!event) continue;
        if (!events_.try_emplace(event->id, Known{event}).second)
            LogError("Two sound events have the id of '" + event->path + "'.");
        buses_.Add(event->bus);
    }
}

// The folder is loaded only while no event is known, so a bank added beforehand keeps the game's
// own events out.
SoundSystem::Known* SoundSystem::TryFind(const SoundEventId& id) {
    if (events_.empty())
        for (const Ref<SoundBank>& bank : LoadAll<SoundBank>(kEventFolder)) AddBank(*bank);
    const auto found = events_.find(id);
    return found == events_.end() ? nullptr : &found->second;
}

SoundInstance SoundSystem::Create(const SoundEventId& id) {
    const Known* known = TryFind(id);
    return known ? Create(known->event) : SoundInstance();
}

// A new sound catches up on what was set for the whole game before it existed.
SoundInstance SoundSystem::Create(std::shared_ptr<const SoundEvent> event) {
    const std::uint64_t id = NextId();
    PlayingSound& sound = sounds_.emplace(id, PlayingSound(std::move(event))).first->second;
    for (const auto& [name, value] : parameters_)
        sound.SetParameter(name, value, PlayingSound::Source::WholeGame);
    return SoundInstance(id);
}

// Release has to come after Start, since it erases a stopped sound at once. A start that was
// refused is thus cleaned up here too.
void SoundSystem::PlayOnce(const SoundEventId& id, Vector3 position) {
    const SoundInstance sound = Create(id);
    sound.SetPosition(position);
    sound.Start();
    sound.Release();
}

void SoundSystem::SetParameter(const std::string& name, float value) {
    parameters_[name] = value;
    for (auto& [id, sound] : sounds_) sound.SetParameter(name, value, PlayingSound::Source::WholeGame);
}

int SoundSystem::PlayingCount() const {
    return static_cast<int>(std::ranges::count_if(sounds_, [](const auto& entry) {
        return entry.second.IsUnderWay() && !entry.second.Event().IsSnapshot();
    }));
}

// Stopped first, so that a sound started again isn't counted against its own limits. After a
// refusal it stays stopped.
void SoundSystem::Start(PlayingSound& sound) {
    sound.Stop(SoundStop::AtOnce);
    if (sound.Event().IsEffect() && !MakeRoomFor(sound)) return;
    sound.SetHeld(*output_, isPaused_);
    sound.Start(*output_, random_);
    sound.Mix(buses_, listenerPosition_);
}

// A start that comes too soon is refused first. Then an event at its own limit gives up its oldest
// sound: with mostVoices 4, the fifth start drops the first. Only otherwise does the limit for all
// effects count, where the quietest goes unless the newcomer is quieter still; a tie favours the
// newcomer. A refused start leaves lastStart as it was.
bool SoundSystem::MakeRoomFor(PlayingSound& sound) {
    const SoundEvent& event = sound.Event();
    Known* known = TryFind(event.id);
    if (known && now_ - known->lastStart < static_cast<double>(event.shortestInterval)) return false;
    // Mixed before it starts, so that its loudness at its place can be compared below.
    sound.Mix(buses_, listenerPosition_);
    int alike = 0, all = 0;
    PlayingSound *oldest = nullptr, *quietest = nullptr;
    for (auto& [id, other] : sounds_) {
        if (!other.IsUnderWay() || !other.Event().IsEffect()) continue;
        ++all;
        if (!quietest || other.Loudness() < quietest->Loudness()) quietest = &other;
        if (&other.Event() != &event) continue;
        ++alike;
        // The map runs by rising id, so the first match is the one created earliest.
        if (!oldest) oldest = &other;
    }
    if (event.mostVoices > 0 && alike >= event.mostVoices) {
        oldest->Drop();
    } else if (all >= kMostEffects) {
        if (quietest->Loudness() > sound.Loudness()) return false;
        quietest->Drop();
    }
    if (known) known->lastStart = now_;
    return true;
}

// ---- handles

PlayingSound* SoundInstance::Find() const {
    // A number that was erased is never given out again, so an old handle finds nothing rather
    // than another sound.
    auto& sounds = SoundSystem::Shared().sounds_;
    const auto found = sounds.find(id_);
    return found == sounds.end() ? nullptr : &found->second;
}

bool SoundInstance::IsValid() const {
    return Find() != nullptr;
}

SoundState SoundInstance::State() const {
    const PlayingSound* sound = Find();
    return sound ? sound->State() : SoundState::Stopped;
}

void SoundInstance::Start() const {
    if (PlayingSound* sound = Find()) SoundSystem::Shared().Start(*sound);
}

void SoundInstance::Stop(SoundStop how) const {
    PlayingSound* sound = Find();
    if (!sound) return;
    // A released sound that this stops at once is erased right here, not at the next Update.
    sound->Stop(how);
    if (sound->isReleased) Release();
}

void SoundInstance::Release() const {
    PlayingSound* sound = Find();
    if (!sound) return;
    sound->isReleased = true;
    if (sound->State() == SoundState::Stopped) SoundSystem::Shared().sounds_.erase(id_);
}

void SoundInstance::SetPaused(bool isPaused) const {
    if (PlayingSound* sound = Find()) sound->SetPaused(*SoundSystem::Shared().output_, isPaused);
}

void SoundInstance::SetParameter(std::string_view name, float value) const {
    if (PlayingSound* sound = Find()) sound->SetParameter(name, value);
}

void SoundInstance::SetVolume(float volume) const {
    if (PlayingSound* sound = Find()) sound->volume = volume;
}

void SoundInstance::SetPitch(float pitch) const {
    if (PlayingSound* sound = Find()) sound->pitch = pitch;
}

void SoundInstance::SetPosition(Vector3 position) const {
    if (PlayingSound* sound = Find()) sound->position = position;
}

void SoundInstance::Follow(SceneObject& object) const {
    if (PlayingSound* sound = Find()) {
        sound->followed = object;
        sound->position = object.Transform().Position();
    }
}

}  // namespace engine
