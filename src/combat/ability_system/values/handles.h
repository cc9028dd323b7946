#pragma once

#include <compare>
#include <concepts>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace game {

// Every name in the ability system is a small value without a pointer. The table that issued it decides
// whether it still means anything; a default one never does.

constexpr std::int32_t CombineHash(std::int32_t hash, std::int32_t next) {
    return static_cast<std::int32_t>((static_cast<std::uint32_t>(hash) * 397u) ^
                                     static_cast<std::uint32_t>(next));
}

// One entity of one world: the owner of one AbilitySystemComponent. The identities of sources that are gone
// have a negative index.
struct EntityHandle {
    std::int32_t worldId = 0;
    std::int32_t index = 0;
    std::int32_t generation = 0;

    constexpr EntityHandle() = default;
    constexpr EntityHandle(std::int32_t index_, std::int32_t generation_, std::int32_t worldId_)
        : worldId(worldId_), index(index_), generation(generation_) {}

    // Says nothing about whether the entity still lives: the registry knows.
    constexpr bool IsValid() const { return generation > 0; }
    constexpr bool operator==(const EntityHandle&) const = default;
    constexpr std::int32_t GetHashCode() const {
        return CombineHash(CombineHash(worldId, index), generation);
    }
    // "Entity(world:index:generation)" or "Entity(Invalid)".
    std::string ToString() const;
};

std::string FormatSlotHandle(std::string_view name, std::int32_t index, std::int32_t generation);

// A slot of one table. Only together with that table's owner does it name one thing.
template <class Name>
struct SlotHandle {
    std::int32_t index = 0;
    std::int32_t generation = 0;

    constexpr SlotHandle() = default;
    constexpr SlotHandle(std::int32_t index_, std::int32_t generation_)
        : index(index_), generation(generation_) {}

    constexpr bool IsValid() const { return generation > 0; }
    constexpr bool operator==(const SlotHandle&) const = default;
    constexpr std::int32_t GetHashCode() const { return CombineHash(index, generation); }
    // "Effect(index:generation)" or "Effect(Invalid)", for the kinds that have a name.
    std::string ToString() const requires requires { Name::kText; }
    { return FormatSlotHandle(Name::kText, index, generation); }
};

struct AbilityHandleName {
    static constexpr std::string_view kText = "Ability";
};
struct AbilityExecutionHandleName {
    static constexpr std::string_view kText = "Execution";
};
struct EffectHandleName {
    static constexpr std::string_view kText = "Effect";
};

using AbilityHandle = SlotHandle<AbilityHandleName>;
using AbilityExecutionHandle = SlotHandle<AbilityExecutionHandleName>;
using EffectHandle = SlotHandle<EffectHandleName>;
using ModifierHandle = SlotHandle<struct ModifierHandleName>;
using CueHandle = SlotHandle<struct CueHandleName>;
using EventListenerHandle = SlotHandle<struct EventListenerHandleName>;
using SchedulerHandle = SlotHandle<struct SchedulerHandleName>;
using ProjectileHandle = SlotHandle<struct ProjectileHandleName>;

// A place in a catalog, from 1 in the order of registration; 0 is none.
template <class Name>
struct CatalogId {
    std::int32_t value = 0;

    constexpr CatalogId() = default;
    constexpr explicit CatalogId(std::int32_t value_) : value(value_) {}

    constexpr bool IsValid() const { return value > 0; }
    constexpr auto operator<=>(const CatalogId&) const = default;
    constexpr std::int32_t GetHashCode() const { return value; }
};

using GameplayTagId = CatalogId<struct GameplayTagIdName>;
using GameplayAttributeId = CatalogId<struct GameplayAttributeIdName>;
using IntegerAttributeId = CatalogId<struct IntegerAttributeIdName>;
using AbilityRuntimeId = CatalogId<struct AbilityRuntimeIdName>;
using EffectRuntimeId = CatalogId<struct EffectRuntimeIdName>;
using GameplayCueId = CatalogId<struct GameplayCueIdName>;
// An entry of the projectile catalog.
using ProjectileId = CatalogId<struct ProjectileIdName>;
// Given out by the host's services, not by a catalog.
using TargetQueryId = CatalogId<struct TargetQueryIdName>;
using GameplayInputId = CatalogId<struct GameplayInputIdName>;
using AnimationSignalId = CatalogId<struct AnimationSignalIdName>;
using GameplayAnimationId = CatalogId<struct GameplayAnimationIdName>;

// One record in a table of the effect configuration store.
struct EffectConfigHandle {
    std::int32_t typeId = 0;
    std::int32_t index = 0;
    std::int32_t generation = 0;

    constexpr EffectConfigHandle() = default;
    constexpr EffectConfigHandle(std::int32_t typeId_, std::int32_t index_, std::int32_t generation_)
        : typeId(typeId_), index(index_), generation(generation_) {}

    constexpr bool IsValid() const { return typeId >= 1 && generation > 0; }
    constexpr bool operator==(const EffectConfigHandle&) const = default;
    constexpr std::int32_t GetHashCode() const { return CombineHash(CombineHash(typeId, index), generation); }
};

template <class T>
concept HasGameplayHash = requires(const T& value) {
    { value.GetHashCode() } -> std::same_as<std::int32_t>;
};

}  // namespace game

// Everything here can be a key.
template <game::HasGameplayHash T>
struct std::hash<T> {
    std::size_t operator()(const T& value) const noexcept {
        return static_cast<std::uint32_t>(value.GetHashCode());
    }
};
