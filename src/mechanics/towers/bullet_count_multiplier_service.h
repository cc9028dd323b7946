#pragma once

#include "core/prelude.h"

namespace game {

class TowerBase;

// Decides what a tower's number of bullets is before anything multiplies it.
class IBaseBulletCountProvider {
public:
    virtual float ResolveBaseBulletCount(const TowerBase& tower) const = 0;
    virtual void RefreshBulletCountEffects() = 0;

protected:
    ~IBaseBulletCountProvider() = default;
};

// Stands between the one provider, the directional genes, and those who multiply bullets.
class BulletCountMultiplierService {
public:
    // Takes the place of an earlier provider.
    void RegisterProvider(IBaseBulletCountProvider* provider) {
        if (!disposed_) provider_ = provider;
    }
    void UnregisterProvider(const IBaseBulletCountProvider* provider) {
        if (provider_ == provider) provider_ = nullptr;
    }
    // Without a provider it is the tower's own number. Never negative.
    float GetBaseBulletCount(const TowerBase* tower) const;
    void Refresh() const {
        if (provider_) provider_->RefreshBulletCountEffects();
    }
    void Dispose() {
        disposed_ = true;
        provider_ = nullptr;
    }

private:
    IBaseBulletCountProvider* provider_ = nullptr;
    bool disposed_ = false;
};

}  // namespace game
