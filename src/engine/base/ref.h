#pragma once

#include "engine/base/error.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>
#include <utility>

namespace engine {

class Tracked;

// Says whether its owner still lives. Shared by the owner and everybody who remembers it; main thread only.
class Life {
public:
    Life() = default;
    explicit Life(std::int32_t id, Tracked* owner) : block_(new Block{1, id, true, owner}) {}
    Life(const Life& other) : block_(other.block_) { Hold(); }
    Life(Life&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
    Life& operator=(Life other) noexcept {
        std::swap(block_, other.block_);
        return *this;
    }
    ~Life() {
        if (block_ && --block_->references == 0) delete block_;
    }

    bool IsAlive() const { return block_ && block_->isAlive; }
    // An empty Life belongs to nobody, and so never ends.
    bool HasOwner() const { return block_ != nullptr; }
    std::int32_t Id() const { return block_ ? block_->id : 0; }
    Tracked* Owner() const { return IsAlive() ? block_->owner : nullptr; }
    void End() {
        if (block_) block_->isAlive = false;
    }
    bool operator==(const Life& other) const { return block_ == other.block_; }

private:
    struct Block {
        std::int32_t references;
        std::int32_t id;
        bool isAlive;
        Tracked* owner;
    };
    void Hold() {
        if (block_) ++block_->references;
    }
    Block* block_ = nullptr;
};

// A plain object that listens to events: its subscriptions are skipped once it is gone.
class Receiver {
public:
    Receiver() : life_(0, nullptr) {}
    Receiver(const Receiver&) : Receiver() {}
    Receiver& operator=(const Receiver&) { return *this; }
    ~Receiver() { life_.End(); }
    const Life& GetLife() const { return life_; }

private:
    Life life_;
};

// Base of objects, components and assets: all that Ref<T> can remember. Ids are never reused. Those of
// objects and components count up from 1 in one series for the whole process. Content counts down from -1:
// what a drawn picture loads must not change the ids, and with them the course, of a run.
class Tracked {
public:
    Tracked();
    Tracked(const Tracked&) = delete;
    Tracked& operator=(const Tracked&) = delete;
    virtual ~Tracked();

    std::int32_t InstanceId() const { return life_.Id(); }
    // True once its last hook has run. Its memory may outlive that by a frame.
    bool IsDestroyed() const { return !life_.IsAlive(); }
    const Life& GetLife() const { return life_; }
    // For logs and reports: "Turret on 'Field/T_Pistol'". Readable until the memory is freed.
    virtual std::string Description() const;

protected:
    struct ContentSeries {};
    explicit Tracked(ContentSeries);
    void EndLife() { life_.End(); }

private:
    Life life_;
};

// Remembers an object, component or asset without owning it. Tests false once the target is destroyed, yet
// stays usable as a key: equality, order and hash go by the target's id. T may also be an interface that the
// target implements.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* target) : target_(target) {
        if (!target) return;
        if constexpr (std::is_base_of_v<Tracked, T>)
            life_ = static_cast<const Tracked*>(target)->GetLife();
        else
            life_ = LifeBehind(dynamic_cast<const Tracked*>(target));
    }
    Ref(T& target) : Ref(&target) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> Ref(const Ref<U>& other)
        : target_(other.Get()), life_(other.life_) {}

    explicit operator bool() const { return life_.IsAlive(); }
    T* operator->() const { return &**this; }
    T& operator*() const {
        if (!life_.IsAlive()) ThrowDead();
        return *target_;
    }
    // Null when the target is gone.
    T* Get() const { return life_.IsAlive() ? target_ : nullptr; }
    // 0 = never pointed anywhere.
    std::int32_t Id() const { return life_.Id(); }

    // The same target as a class derived from T, which the caller knows it to be. A dead one keeps its id.
    template <class U>
    Ref<U> StaticCast() const {
        Ref<U> cast;
        cast.target_ = static_cast<U*>(Get());
        cast.life_ = life_;
        return cast;
    }
    // From an interface to its component or object; null when it is none, or gone.
    template <class U>
    U* As() const {
        return dynamic_cast<U*>(life_.Owner());
    }

    template <class U>
    bool operator==(const Ref<U>& other) const {
        return Id() == other.Id();
    }
    // Against a bare pointer or null a dead reference counts as none.
    bool operator==(const T* other) const { return Get() == other; }
    bool operator==(std::nullptr_t) const { return !life_.IsAlive(); }
    template <class U>
    std::strong_ordering operator<=>(const Ref<U>& other) const {
        return Id() <=> other.Id();
    }

private:
    template <class>
    friend class Ref;
    static Life LifeBehind(const Tracked* tracked) {
        if (!tracked)
            throw Error(ErrorKind::InvalidCast, "Only components, objects and assets can be remembered.");
        return tracked->GetLife();
    }
    [[noreturn]] static void ThrowDead() {
        throw Error(ErrorKind::NullReference, "The referenced object is missing or has been destroyed.");
    }
    T* target_ = nullptr;
    Life life_;
};

}  // namespace engine

template <class T>
struct std::hash<engine::Ref<T>> {
    std::size_t operator()(const engine::Ref<T>& ref) const noexcept {
        return std::hash<std::int32_t>{}(ref.Id());
    }
};
