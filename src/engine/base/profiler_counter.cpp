/*
 * Keeps a list of all living counters: each enters it when built and leaves it when destroyed.
 */
#include "engine/base/profiler_counter.h"

#include <algorithm>
#include <vector>

namespace engine {
namespace {

std::vector<const ProfilerCounter*>& Counters() {
    // Made at first use, so a counter with static lifetime can register whatever the order of
    // initialization.
    static std::vector<const ProfilerCounter*> counters;
    return counters;
}

}  // namespace

ProfilerCounter::ProfilerCounter(std::string_view category, std::string_view name, CounterUnit unit)
    : category_(category), name_(name), unit_(unit) {
    Counters().push_back(this);
}

ProfilerCounter::~ProfilerCounter() {
    std::erase(Counters(), this);
}

std::span<const ProfilerCounter* const> ProfilerCounter::All() {
    // The span looks straight into the list, so making or destroying a counter can invalidate it.
    return Counters();
}

const ProfilerCounter* ProfilerCounter::TryFind(std::string_view name) {
    // If names repeat, the oldest counter wins.
    const auto found = std::ranges::find(Counters(), name, &ProfilerCounter::Name);
    return found == Counters().end() ? nullptr : *found;
}

}  // namespace engine
