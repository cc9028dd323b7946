#pragma once

#include "engine/base/enumerators.h"
#include "engine/registry/values.h"

// Makes classes, records and enumerations known by name, in a .cpp file at namespace scope:
//
//   REGISTER_TYPE(Spinner).Field("degreesPerSecond", &Spinner::degreesPerSecond);
//   REGISTER_TYPE(SpriteRenderer)
//       .Property("sprite", &SpriteRenderer::Sprite, &SpriteRenderer::SetSprite)
//       .Operation("Flash", &SpriteRenderer::Flash);
//   REGISTER_TYPE(CannonTower).Base<TowerBase>().Field("recoil", &CannonTower::recoil);
//   REGISTER_ENUM(GridUnitType).All();
//   REGISTER_ENUM(Tools).Value("Hammer", Tools::Hammer).Value("Saw", Tools::Saw).Flags();
//
// Names of classes and enumerations are looked up in any letter case and must differ across the program. One
// that is nested in a class is written with its class: REGISTER_ENUM(Image::Fill) is named "Image.Fill".
#define REGISTER_TYPE(...)                                                              \
    [[maybe_unused]] static const auto ENGINE_REGISTERED(registeredType, __COUNTER__) = \
        ::engine::TypeBuilder<__VA_ARGS__>(#__VA_ARGS__)
#define REGISTER_ENUM(...)                                                              \
    [[maybe_unused]] static const auto ENGINE_REGISTERED(registeredEnum, __COUNTER__) = \
        ::engine::EnumBuilder<__VA_ARGS__>(#__VA_ARGS__)

namespace engine {

namespace detail {

std::string RegisteredName(std::string_view written);
void AddEnum(EnumInfo& info);

// From an object to its part of class Base. Computed on an address that nobody reads.
template <class T, class Base>
std::ptrdiff_t BaseOffset() {
    constexpr std::uintptr_t kAnywhere = 1 << 16;
    T* object = reinterpret_cast<T*>(kAnywhere);
    return static_cast<std::ptrdiff_t>(reinterpret_cast<std::uintptr_t>(static_cast<Base*>(object)) -
                                       kAnywhere);
}

// What a getter's or setter's type is stored as.
template <class V>
struct Stored {
    using Type = V;
};
template <class V>
struct Stored<V*> {
    using Type = Ref<std::remove_const_t<V>>;
};
template <>
struct Stored<std::string_view> {
    using Type = std::string;
};
template <>
struct Stored<const char*> {
    using Type = std::string;
};

template <class To, class V>
decltype(auto) Unstored(V& value) {
    if constexpr (std::is_pointer_v<To>)
        return value.Get();
    else
        return static_cast<V&>(value);
}

template <class T, class V, class Getter, class Setter>
class Property final : public PropertyAccess {
public:
    Property(Getter get, Setter set) : get_(get), set_(set) {}
    void Get(const void* object, FunctionRef<void(void*)> use) const override {
        V value(std::invoke(get_, *const_cast<T*>(static_cast<const T*>(object))));
        use(&value);
    }
    void Set(void* object, void* value) const override {
        T& target = *static_cast<T*>(object);
        V& stored = *static_cast<V*>(value);
        if constexpr (std::is_invocable_v<Setter, T&, V&>)
            std::invoke(set_, target, stored);
        else if constexpr (std::is_invocable_v<Setter, T&, V&&>)
            std::invoke(set_, target, std::move(stored));
        else
            std::invoke(set_, target, stored.Get());
    }

private:
    Getter get_;
    Setter set_;
};

template <class T, class... Args, std::size_t... I, class Function>
void CallOperation(Function function, void* object, [[maybe_unused]] void* const* arguments,
                   std::index_sequence<I...>) {
    std::invoke(function, *static_cast<T*>(object),
                Unstored<std::remove_cvref_t<Args>>(
                    *static_cast<typename Stored<std::remove_cvref_t<Args>>::Type*>(arguments[I]))...);
}

}  // namespace detail

// Registers one class. See REGISTER_TYPE. There are thousands of calls, so what doesn't depend on the types
// is done in the .cpp, and single objects are made by `new`. That saves a third of the time that a file with
// registrations takes to compile.
template <class T>
class TypeBuilder {
public:
    explicit TypeBuilder(std::string_view written) : info_(&TypeInfo::Of<T>()) {
        if constexpr (std::is_base_of_v<Component, T>)
            info_->component_ = []() -> const ComponentClass* { return &ComponentClass::Of<T>(); };
        if constexpr (std::is_base_of_v<Component, T> && !std::is_same_v<Component, T>) Base<Component>();
        if constexpr (std::is_base_of_v<DataAsset, T> && std::is_default_constructible_v<T>)
            info_->createAsset_ = []() -> std::unique_ptr<DataAsset> {
                return std::unique_ptr<DataAsset>(new T());
            };
        if constexpr (std::is_base_of_v<Tracked, T>)
            info_->fromTracked_ = [](Tracked& tracked) -> void* { return dynamic_cast<T*>(&tracked); };
        if constexpr (std::is_default_constructible_v<T>) {
            info_->create_ = []() -> void* { return new T(); };
            if constexpr (!std::is_base_of_v<Tracked, T>) info_->value_ = &ValueTypeOf<T>;
        }
        info_->Register(detail::RegisteredName(written));
    }

    // Its fields and operations come first. The base class is registered too.
    template <class B>
    TypeBuilder& Base() {
        static_assert(std::is_base_of_v<B, T> && !std::is_same_v<B, T>);
        info_->AddBase(TypeInfo::Of<B>(), detail::BaseOffset<T, B>());
        return *this;
    }

    // A public field; the name is the one in files.
    template <class V, class Owner>
    TypeBuilder& Field(const char* name, V Owner::*member) {
        V T::*own = member;
        // A pointer to a data member is its distance from the object's address.
        std::ptrdiff_t offset;
        static_assert(sizeof own == sizeof offset);
        std::memcpy(&offset, &own, sizeof own);
        info_->AddField(name, &ValueTypeOf<V>, offset);
        return *this;
    }

    // A getter and a setter: functions of the class, or lambdas that take the object first. Reading a file
    // calls the setter on an object that no hook has run for yet.
    template <class Getter, class Setter>
    TypeBuilder& Property(const char* name, Getter get, Setter set) {
        using V = typename detail::Stored<std::remove_cvref_t<std::invoke_result_t<Getter, T&>>>::Type;
        info_->AddProperty(
            name, &ValueTypeOf<V>,
            std::unique_ptr<const PropertyAccess>(new detail::Property<T, V, Getter, Setter>(get, set)));
        return *this;
    }

    // Runs when a file has filled the fields, before any hook: for limits, and what the class derives from
    // them.
    template <class Function>
    TypeBuilder& Loaded(Function function) {
        info_->loaded_ = [function](void* object) { std::invoke(function, *static_cast<T*>(object)); };
        return *this;
    }

    // A public function with up to two arguments that scene files may bind to a button or another event.
    template <class R, class Owner, class... Args>
    TypeBuilder& Operation(std::string name, R (Owner::*function)(Args...)) {
        return AddOperation<Args...>(std::move(name), function);
    }
    template <class R, class Owner, class... Args>
    TypeBuilder& Operation(std::string name, R (Owner::*function)(Args...) const) {
        return AddOperation<Args...>(std::move(name), function);
    }
    // A function that takes the object first.
    template <class R, class... Args>
    TypeBuilder& Operation(std::string name, R (*function)(T&, Args...)) {
        return AddOperation<Args...>(std::move(name), function);
    }

private:
    template <class... Args, class Function>
    TypeBuilder& AddOperation(std::string name, Function function) {
        static_assert(sizeof...(Args) <= 2, "events carry at most two arguments");
        info_->ownOperations_.push_back(
            {std::move(name),
             {&ValueTypeOf<typename detail::Stored<std::remove_cvref_t<Args>>::Type>...},
             [function](void* object, void* const* arguments) {
                 detail::CallOperation<T, Args...>(function, object, arguments,
                                                   std::index_sequence_for<Args...>());
             }});
        return *this;
    }

    TypeInfo* info_;
};

// Registers one enumeration. See REGISTER_ENUM.
template <class E>
class EnumBuilder {
public:
    explicit EnumBuilder(std::string_view written) : info_(&detail::EnumInfoOf<E>()) {
        info_->name_ = detail::RegisteredName(written);
        info_->value_ = &ValueTypeOf<E>;
        detail::AddEnum(*info_);
    }
    // Every value by the name that the code has for it, of an enumeration that counts up from 0 without a
    // gap.
    EnumBuilder& All() {
        static_assert(!kEvery<E>.empty());
        for (const E value : kEvery<E>) Value(EnumeratorName(value), value);
        return *this;
    }
    EnumBuilder& Value(std::string_view name, E value) {
        info_->AddMember(name, static_cast<std::int64_t>(value));
        return *this;
    }
    // Its members are bits that may be combined.
    EnumBuilder& Flags() {
        info_->isFlags_ = true;
        return *this;
    }

private:
    EnumInfo* info_;
};

}  // namespace engine
