#include "engine/platform/accounts.h"

#include "engine/time/waits.h"

namespace engine {
namespace {
const Account kPlayer{"local-player"};
}

Task<Account> LocalAccounts::LogIn(std::vector<std::string>) {
    isLoggedIn_ = true;
    return TaskFromResult(kPlayer);
}

Task<std::optional<Account>> LocalAccounts::CurrentAccount() {
    return TaskFromResult(isLoggedIn_ ? std::optional(kPlayer) : std::nullopt);
}

void LocalAccounts::StartCompliance(const std::string& unionId) {
    if (unionId.empty()) ThrowArgument("The compliance check needs an account.", "unionId");
    check_ = std::make_shared<int>(0);
    Answer(this, check_).Detach();
}

void LocalAccounts::ExitCompliance() {
    check_.reset();
}

// In a later frame, as a real platform does: whoever starts the check isn't ready for the answer yet. The
// check ends with this object, so `self` is good as long as it is there.
Task<> LocalAccounts::Answer(LocalAccounts* self, std::weak_ptr<int> check) {
    co_await NextFrame();
    if (check.expired()) co_return;
    const ComplianceCallback callback = self->callback_;
    if (callback) callback(kLetIn, "");
}

}  // namespace engine
