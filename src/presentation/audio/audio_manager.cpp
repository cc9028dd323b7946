/*
 * Plays sounds by key through the shared sound system, and looks after one piece of music and the
 * snapshots of the mix. The constructor copies the database into a map, where the playing methods
 * look up their key; a key without an event is passed over silently. The music's key and
 * parameters are kept beside its instance and have to change together with it. Snapshots are held
 * by path, while volumes and mutes go straight to the buses.
 */
#include "presentation/audio/audio_manager.h"

#include "core/logging/game_log.h"
#include "engine/content/assets.h"
#include "engine/registry/type_info.h"
#include "engine/scene/process_hooks.h"
#include "presentation/audio/audio_event_database.h"

namespace game::Audio {
namespace {

constexpr const char* kDatabase = "Audio/AudioEventDatabase";
constexpr const char* kMasterBus = "bus:/";

SoundSystem& Sounds() {
    return SoundSystem::Shared();
}

std::unique_ptr<AudioManager> instance;
// Manager and sound system are dropped together, so no handle of the old system is left in a
// living manager.
REGISTER_HOOK(ProcessStage::Reset, "AudioManager", [] {
    instance.reset();
    Sounds() = SoundSystem();
});

}  // namespace

// Built on first use, and again after a Reset, so a reference must not be kept across one.
AudioManager& AudioManager::Instance() {
    if (!instance) instance = std::make_unique<AudioManager>();
    return *instance;
}

AudioManager::AudioManager() {
    const Ref<AudioEventDatabase> database = Load<AudioEventDatabase>(kDatabase);
    // The map then stays empty, and every lookup by key finds nothing instead of failing.
    if (!database) {
        GameLog::LogError("[AudioManager] The resources hold no AudioEventDatabase.");
        return;
    }
    // try_emplace keeps the first event of a key; a second one is only reported.
    for (const AudioEventEntry& entry : database->events)
        if (!eventMap.try_emplace(entry.Key, entry.EventReference).second)
            GameLog::LogWarning("[AudioManager] The database has two events for " + EnumName(entry.Key) +
                                ".");
    GameLog::LogFormat("[AudioManager] {0} events initialised.", eventMap.size());
}

// The result points into the map. Null means that there is nothing to play.
const SoundEventId* AudioManager::TryFindEvent(AudioKey key) const {
    const auto found = eventMap.find(key);
    return found == eventMap.end() ? nullptr : &found->second;
}

void AudioManager::PlayOneShotSFX(AudioKey key) {
    const SoundEventId* event = TryFindEvent(key);
    if (!event) return;
    // A fight plays hundreds of sounds a second, so they are told only with the other traces of hot paths.
    if (GameLog::EnableCombatHotPathLogs) engine::LogInfo("[AudioManager] Playing SFX: " + EnumName(key));
    Sounds().PlayOnce(*event);
}

void AudioManager::PlayOneShotSFXAtPoint(AudioKey key, Vector3 position) {
    if (const SoundEventId* event = TryFindEvent(key)) Sounds().PlayOnce(*event, position);
}

void AudioManager::PlayCheckBoxSFX(bool isOn) {
    PlayOneShotSFX(isOn ? AudioKey::_SFX_Interact_OnCheckBoxClick : AudioKey::_SFX_Interact_OnCheckBoxClose);
}

// The caller owns the handle and needs it to stop the loop. It is null for a key without an event.
std::unique_ptr<AudioInstance> AudioManager::PlayLoopingSFX(AudioKey key, Transform* parent) {
    const SoundEventId* event = TryFindEvent(key);
    if (!event) return nullptr;
    const SoundInstance instance = Sounds().Create(*event);
    // Attached before the start, so the sound is at its parent from the first moment.
    if (parent) instance.Follow(parent->Object());
    instance.Start();
    return std::make_unique<AudioInstance>(instance);
}

// ---- music

void AudioManager::EndBGM(bool fadeOut) {
    // PlayBGM and ReleaseAll come here without asking whether music exists, so both calls must
    // accept an empty handle.
    bgmInstance.Stop(StopKind(fadeOut));
    bgmInstance.Release();
}

void AudioManager::PlayBGM(AudioKey key, bool fadeOutCurrent) {
    const SoundEventId* event = TryFindEvent(key);
    // Leaves before EndBGM, so an unknown key does not silence the current music.
    if (!event) return;
    // The key is not compared with the current one: asking for the same piece starts it anew.
    // IsCurrentBGM tells a caller beforehand.
    EndBGM(fadeOutCurrent);
    bgmInstance = Sounds().Create(*event);
    currentBgmKey = key;
    // The values belonged to the previous piece, and TryGetBGMParameter would otherwise still
    // report them.
    bgmParameters.clear();
    bgmInstance.Start();
}

void AudioManager::StopBGM(bool fadeOut) {
    if (!bgmInstance.IsValid()) return;
    EndBGM(fadeOut);
    currentBgmKey.reset();
    bgmParameters.clear();
}

void AudioManager::PauseBGM() {
    bgmInstance.SetPaused(true);
}

void AudioManager::ResumeBGM() {
    bgmInstance.SetPaused(false);
}

bool AudioManager::IsBGMPlaying() const {
    const SoundState state = bgmInstance.State();
    return state != SoundState::Stopped && state != SoundState::Stopping;
}

bool AudioManager::IsCurrentBGM(AudioKey key) const {
    // The key alone does not suffice, since it stays set when a piece ends by itself.
    return currentBgmKey == key && IsBGMPlaying();
}

void AudioManager::SetBGMParameter(const std::string& paramName, float value) {
    if (!bgmInstance.IsValid()) {
        GameLog::LogWarning("[AudioManager] Cannot set BGM parameter '" + paramName +
                            "': BGM instance is not valid!");
        return;
    }
    bgmInstance.SetParameter(paramName, value);
    // Remembered for TryGetBGMParameter, which thus knows only what was set here for the current
    // piece.
    bgmParameters[paramName] = value;
}

bool AudioManager::TryGetBGMParameter(std::string_view paramName, float& value) const {
    const float* found = bgmParameters.Find(paramName);
    // If nothing was set under this name, value keeps what the caller put there.
    if (found) value = *found;
    return found != nullptr;
}

// ---- the mix

void AudioManager::SetMasterVolume(float volume) {
    Sounds().Buses().SetVolume(kMasterBus, volume);
}

void AudioManager::SetBGMVolume(float volume) {
    Sounds().Buses().SetVolume("bus:/BGM", volume);
}

void AudioManager::SetSFXVolume(float volume) {
    Sounds().Buses().SetVolume("bus:/SFX", volume);
}

void AudioManager::MuteAll() {
    Sounds().Buses().SetMuted(kMasterBus, true);
}

void AudioManager::UnmuteAll() {
    Sounds().Buses().SetMuted(kMasterBus, false);
}

// Goes to the sound system as a whole, not to the music, and is not remembered here.
void AudioManager::SetParameter(const std::string& paramName, float value) {
    Sounds().SetParameter(paramName, value);
}

// ---- snapshots

std::shared_ptr<SnapshotInstance> AudioManager::StartSnapshot(const std::string& snapshotPath,
                                                              float intensity) {
    // There is one snapshot to a path: a second start returns the one already held and only
    // changes its intensity.
    std::shared_ptr<SnapshotInstance> snapshot = GetActiveSnapshot(snapshotPath);
    if (!snapshot) {
        const SoundInstance instance = Sounds().Create(snapshotPath);
        instance.Start();
        snapshot = std::make_shared<SnapshotInstance>(instance, snapshotPath);
        activeSnapshots[snapshotPath] = snapshot;
    }
    snapshot->SetIntensity(intensity);
    return snapshot;
}

void AudioManager::StopSnapshot(std::string_view snapshotPath, bool fadeOut) {
    const std::shared_ptr<SnapshotInstance> snapshot = GetActiveSnapshot(snapshotPath);
    if (!snapshot) return;
    snapshot->Stop(fadeOut);
    // The local pointer keeps the snapshot alive, and with it the path handed to Remove, while the
    // map gives up its entry.
    activeSnapshots.Remove(snapshot->SnapshotPath());
}

void AudioManager::SetSnapshotIntensity(std::string_view snapshotPath, float intensity) {
    if (const auto snapshot = GetActiveSnapshot(snapshotPath)) snapshot->SetIntensity(intensity);
}

void AudioManager::StopAllSnapshots(bool fadeOut) {
    for (const auto& [path, snapshot] : activeSnapshots) snapshot->Stop(fadeOut);
    // Emptied only after the loop, which still walks the map. Whoever else shares a snapshot is
    // left with a stopped one.
    activeSnapshots.clear();
    GameLog::LogInfo("[AudioManager] Stopped all Snapshots");
}

bool AudioManager::IsSnapshotActive(std::string_view snapshotPath) const {
    const auto snapshot = GetActiveSnapshot(snapshotPath);
    // Being in the map is not enough, because a snapshot that ended by itself stays there until it
    // is stopped.
    return snapshot && snapshot->IsActive();
}

std::shared_ptr<SnapshotInstance> AudioManager::GetActiveSnapshot(std::string_view snapshotPath) const {
    const auto* found = activeSnapshots.Find(snapshotPath);
    return found ? *found : nullptr;
}

// Cuts snapshots and music off without a fade. Loops from PlayLoopingSFX belong to their callers
// and are not touched.
void AudioManager::ReleaseAll() {
    StopAllSnapshots(false);
    EndBGM(false);
    currentBgmKey.reset();
    bgmParameters.clear();
}

}  // namespace game::Audio
