#pragma once

#include "engine/base/event.h"
#include "engine/registry/values.h"

namespace engine {

// One call that a scene file binds: a registered operation of a component or object, with constant arguments
// or the event's own.
struct BoundOperation {
    Ref<Tracked> target;
    const TypeInfo* type = nullptr;
    const OperationInfo* operation = nullptr;
    // Empty: the event's own arguments are passed on.
    std::vector<std::shared_ptr<void>> constants;

    bool operator==(const BoundOperation& other) const;
};

// What all Operations share.
class OperationListBase {
public:
    // How many calls the scene file binds.
    std::size_t AuthoredCount() const { return authored_.size(); }

    using EventTypes = std::span<const ValueType* const>;
    bool Read(const JsonValue& json, const ReadContext& context, EventTypes eventTypes);
    JsonValue Write(const WriteContext& context) const;
    void Remap(ReferenceMap map);
    bool operator==(const OperationListBase& other) const { return authored_ == other.authored_; }

protected:
    void RunAuthored(void* const* arguments) const;

private:
    std::vector<BoundOperation> authored_;
};

// An event whose listeners a scene file can bind by name, as a registered field:
//
//   "clicked": [ { "target": "Panel/Door", "call": "Door.Open" },
//                { "call": "SceneObject.SetActive", "with": false } ]
//
// "target" is an object's path; without it, the component's own object. "with" is the constant argument, a
// list of them for an operation with two; without it the event's own are passed on. Authored calls run first,
// in their order, and are left out once their target is gone. Copies take over the authored calls, not the
// listeners.
template <class... Args>
class Operations : public OperationListBase {
public:
    Operations() = default;
    Operations(const Operations& other) : OperationListBase(other) {}
    Operations& operator=(const Operations& other) {
        OperationListBase::operator=(other);
        return *this;
    }

    // Added while running; Clear them without touching what the scene file binds.
    Event<Args...> listeners;

    void Run(Args... args) {
        void* const arguments[] = {&args..., nullptr};
        this->RunAuthored(arguments);
        listeners.Raise(args...);
    }
    bool HasAny() const { return AuthoredCount() > 0 || listeners.HasListeners(); }
};

// What buttons and animation events carry.
using OperationList = Operations<>;

template <class... Args>
struct ValueTrait<Operations<Args...>> {
    static constexpr std::string_view kName = "Operations";
    static bool Read(Operations<Args...>& value, const JsonValue& json, const ReadContext& context) {
        const ValueType* const types[] = {&ValueTypeOf<Args>()..., nullptr};
        return value.Read(json, context, {types, sizeof...(Args)});
    }
    static JsonValue Write(const Operations<Args...>& value, const WriteContext& context) {
        return value.Write(context);
    }
    static void Remap(Operations<Args...>& value, ReferenceMap map) { value.Remap(map); }
};

}  // namespace engine
