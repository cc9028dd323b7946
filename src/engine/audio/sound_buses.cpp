/*
 * Keeps the channels of the mix by path and works out what a sound on one of them is multiplied
 * by. No tree is stored: BusAbove shortens a path to the one above, and Add and MixOf climb that
 * way until it is empty. Settings and the changes of snapshots are kept apart, so ClearChanges
 * leaves volume and mute alone.
 */
#include "engine/audio/sound_buses.h"

#include "engine/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {

// Empty above the topmost.
std::string_view BusAbove(std::string_view path) {
    // "bus:/SFX/Fight" gives "bus:/SFX", that gives "bus:/", and that gives nothing, which ends
    // the climb.
    const std::size_t last = path.rfind('/');
    if (last == std::string_view::npos || last + 1 == path.size()) return {};
    // The topmost one keeps its slash.
    return path.substr(0, last == path.find('/') ? last + 1 : last);
}

}  // namespace

SoundBuses::SoundBuses() {
    Add("bus:/BGM");
    Add("bus:/SFX");
}

void SoundBuses::Add(const std::string& path) {
    // try_emplace leaves a bus that is already there as it is, with its volume and mute.
    for (std::string_view at = path; !at.empty(); at = BusAbove(at)) buses_.try_emplace(std::string(at));
}

void SoundBuses::SetVolume(std::string_view path, float volume) {
    if (std::isnan(volume)) return;
    if (Bus* bus = TryFind(path)) bus->volume = std::max(volume, 0.0f);
}

void SoundBuses::SetMuted(std::string_view path, bool isMuted) {
    if (Bus* bus = TryFind(path)) bus->isMuted = isMuted;
}

void SoundBuses::ClearChanges() {
    for (auto& [path, bus] : buses_) bus.change = {};
}

void SoundBuses::Change(std::string_view path, float volume, float treble, float strength) {
    Bus* bus = TryFind(path);
    if (!bus) return;
    // Changes add up by multiplying: a volume of 0.2 at strength 0.5 gives 0.6, and a second one
    // like it 0.36.
    bus->change.volume *= Lerp(1, volume, strength);
    bus->change.treble *= Lerp(1, treble, strength);
}

SoundBuses::Mix SoundBuses::MixOf(std::string_view path) const {
    Mix mix;
    for (; !path.empty(); path = BusAbove(path)) {
        const auto found = buses_.find(path);
        // An unknown bus is skipped, yet those above it still count.
        if (found == buses_.end()) continue;
        const Bus& bus = found->second;
        mix.volume *= bus.isMuted ? 0 : bus.volume * bus.change.volume;
        mix.treble *= bus.change.treble;
    }
    return mix;
}

SoundBuses::Bus* SoundBuses::TryFind(std::string_view path) {
    const auto found = buses_.find(path);
    return found == buses_.end() ? nullptr : &found->second;
}

}  // namespace engine
