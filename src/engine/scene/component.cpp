/*
 * Holds the common part of all components and the table of their classes. A class description
 * enters itself in one shared list when it is constructed, and its index is its position there. A
 * component asks its object for transform, world, clock and name, so these calls need it to be
 * attached first. Switching and routines are passed on to the world.
 */
#include "engine/scene/component.h"

#include "engine/base/event.h"
#include "engine/scene/object.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <cxxabi.h>

#include <cstdlib>

namespace engine {
namespace {

std::string PlainName(const char* mangled) {
    int status = 0;
    char* full = abi::__cxa_demangle(mangled, nullptr, nullptr, &status);
    std::string name = status == 0 ? full : mangled;
    // The demangled text is allocated with malloc and belongs to the caller; after a failure it is
    // null, which free accepts.
    std::free(full);
    // Template arguments are cut off before the search, so "a::Box<b::Coin>" becomes
    // "Box<b::Coin>" and not "Coin>".
    const std::size_t colon = name.substr(0, name.find('<')).rfind("::");
    return colon == name.npos ? name : name.substr(colon + 2);
}

}  // namespace

// Counts up from 0 without gaps because the ids serve as indexes into each class's offset table.
QueryId NextQueryId() {
    static QueryId last = 0;
    return last++;
}

ComponentClass::ComponentClass(const char* mangledName, std::uint32_t hooks, int order,
                               std::unique_ptr<Component> (*create)())
    : name_(PlainName(mangledName)), hooks_(hooks), order_(order), create_(create) {
    auto& all = const_cast<std::vector<ComponentClass*>&>(All());
    index_ = static_cast<std::int32_t>(all.size());
    all.push_back(this);
}

const std::vector<ComponentClass*>& ComponentClass::All() {
    static std::vector<ComponentClass*> all;
    return all;
}

std::int32_t& ComponentClass::GrowOffsetsToReach(std::size_t index) {
    // Called only for an index beyond the end, so it never shrinks. Index 20 gives 36 entries,
    // which spares the next queries a reallocation. References to older entries become invalid.
    offsets_.resize(index + 16, kUnknown);
    return offsets_[index];
}

Component::~Component() = default;

class Transform& Component::Transform() const {
    return object_->Transform();
}
class World& Component::World() const {
    return object_->World();
}
const FrameClock& Component::Clock() const {
    return object_->World().Clock();
}
const std::string& Component::Name() const {
    return object_->Name();
}

std::string Component::Description() const {
    return class_->Name() + " on " + object_->Description();
}

bool Component::IsActiveAndEnabled() const {
    return isEnabled_ && object_->IsActive();
}

void Component::SetEnabled(bool enabled) {
    if (isEnabled_ == enabled) return;
    isEnabled_ = enabled;
    // Until the enabled hooks are due, only the flag changes; it is read when their turn comes.
    if (!object_->TryWorld() || !wasCreated_ || awaitsEnable_) return;
    if (enabled && object_->IsActive())
        World().TurnOn(*this);
    else if (!enabled)
        World().TurnOff(*this);
}

RoutineHandle Component::StartRoutine(Routine routine) {
    // The component's own switch doesn't matter here. A refusal is logged, not thrown, and gives
    // an empty handle.
    if (object_->IsActive() && !isEnding_) return World().Routines().Start(*this, std::move(routine));
    LogListenerFailure(std::make_exception_ptr(Error(
        ErrorKind::InvalidOperation, "A routine can't start on '" + object_->Path() + "': it is inactive.")));
    return {};
}

void Component::StopRoutines() {
    if (hasRoutines_) World().Routines().StopAll(*this);
}

}  // namespace engine
