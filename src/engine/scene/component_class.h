#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

namespace engine {

class Component;

enum HookFlag : std::uint32_t {
    kHookCreate = 1,
    kHookEnable = 2,
    kHookStart = 4,
    kHookFixedUpdate = 8,
    kHookUpdate = 16,
    kHookLateUpdate = 32,
    kHookDisable = 64,
    kHookDestroy = 128,
    kHookApplication = 256,
};

// Numbers each type that somebody looks components up by.
using QueryId = std::int32_t;
QueryId NextQueryId();
template <class T>
QueryId QueryIdOf() {
    static const QueryId id = NextQueryId();
    return id;
}

// What the engine knows about one class of components: which hooks it overrides, so that unused ones cost
// nothing, its place among the others, and to which other types it answers.
//
// A class sets its place with `static constexpr int kOrder = -100;`: lower numbers run first in every hook.
class ComponentClass {
public:
    template <class T>
    static ComponentClass& Of();

    // The class's name without namespaces, for logs and scene files.
    const std::string& Name() const { return name_; }
    std::uint32_t Hooks() const { return hooks_; }
    int Order() const { return order_; }
    std::int32_t Index() const { return index_; }
    std::unique_ptr<Component> Create() const { return create_(); }
    static const std::vector<ComponentClass*>& All();

    // The component as a T, or null. Looked up once for each pair of classes, then a table read.
    template <class T>
    static T* Cast(Component* component);

private:
    ComponentClass(const char* mangledName, std::uint32_t hooks, int order,
                   std::unique_ptr<Component> (*create)());

    static constexpr std::int32_t kUnknown = INT32_MIN;
    static constexpr std::int32_t kNo = INT32_MIN + 1;
    std::int32_t& OffsetFor(QueryId query) {
        const auto index = static_cast<std::size_t>(query);
        return index < offsets_.size() ? offsets_[index] : GrowOffsetsToReach(index);
    }
    std::int32_t& GrowOffsetsToReach(std::size_t index);

    std::string name_;
    std::uint32_t hooks_;
    int order_;
    std::int32_t index_;
    std::unique_ptr<Component> (*create_)();
    // Bytes from the component to the queried type inside it.
    std::vector<std::int32_t> offsets_;
};

}  // namespace engine
