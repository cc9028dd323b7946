#pragma once

#include "engine/platform/accounts.h"
#include "engine/platform/consent.h"

#include <memory>

namespace engine {

class World;

// The services of the machine the game runs on: world.Module<Platform>(). Local versions, until others take
// their place.
class Platform {
public:
    explicit Platform(World& world);

    // Built with its assertions, for those who work on it.
    static constexpr bool IsDevelopmentBuild() {
#ifdef NDEBUG
        return false;
#else
        return true;
#endif
    }

    // A phone or tablet.
    static constexpr bool IsMobile() {
#ifdef __ANDROID__
        return true;
#else
        return false;
#endif
    }

    AccountService& Accounts() {
        return *accounts_;
    }
    void SetAccounts(std::unique_ptr<AccountService> accounts) {
        accounts_ = std::move(accounts);
    }
    ConsentSource& Consent() {
        return *consent_;
    }

private:
    std::unique_ptr<AccountService> accounts_;
    std::unique_ptr<ConsentSource> consent_;
};

}  // namespace engine
