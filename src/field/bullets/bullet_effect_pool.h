#pragma once

#include "engine/base/error.h"
#include "field/bullets/bullet_runtime_effect.h"

namespace game {

// Base of effects that are rented for one bullet and go back to their pool when it is recycled.
class PooledBulletEffect : public IBulletRuntimeEffect,
                           public IBulletRuntimeRecycleEffect,
                           public std::enable_shared_from_this<PooledBulletEffect> {
public:
    bool IsRented() const { return isRented_; }
    // Changes with every rent and return. An effect that calls out notes it first, and stops when it differs
    // afterwards: its bullet is gone.
    std::uint64_t RentalVersion() const { return rentalVersion_; }

    // Also for a renter whose shot has refused the effect. A second call does nothing.
    void Recycle();
    void OnBulletRuntimeRecycled() final { Recycle(); }

protected:
    // Forgets the bullet that it has served.
    virtual void Reset() = 0;

private:
    template <class>
    friend class BulletEffectPool;
    using Shelf = std::vector<std::shared_ptr<PooledBulletEffect>>;

    std::weak_ptr<Shelf> ownerPool_;
    std::uint64_t rentalVersion_ = 0;
    bool isRented_ = false;
};

// The idle effects of one class, for one combat session. Effects that return after its shutdown are freed.
template <class T>
class BulletEffectPool {
public:
    void Initialize(int initialCount) {
        shelf_ = std::make_shared<PooledBulletEffect::Shelf>();
        for (int i = 0; i < initialCount; ++i) shelf_->push_back(std::make_shared<T>());
    }
    void Shutdown() { shelf_.reset(); }
    std::size_t Count() const { return shelf_ ? shelf_->size() : 0; }

    std::shared_ptr<T> Rent() {
        if (!shelf_) ThrowInvalidOperation("会话对象池尚未初始化或已经停机。");
        if (shelf_->empty()) shelf_->push_back(std::make_shared<T>());
        std::shared_ptr<PooledBulletEffect> effect = std::move(shelf_->back());
        shelf_->pop_back();
        effect->ownerPool_ = shelf_;
        effect->isRented_ = true;
        ++effect->rentalVersion_;
        return std::static_pointer_cast<T>(std::move(effect));
    }

private:
    std::shared_ptr<PooledBulletEffect::Shelf> shelf_;
};

}  // namespace game
