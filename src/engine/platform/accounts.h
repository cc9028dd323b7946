#pragma once

#include "engine/time/task.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace engine {

// What identifies the game to a platform. It comes from the build's configuration, never from the source.
struct AccountOptions {
    enum class Region { China = 0, Overseas = 1 };
    std::string clientId, clientToken, clientPublicKey;
    Region region = Region::China;
    bool isLogging = false;
};
struct ComplianceOptions {
    bool showsSwitchAccount = true;
    bool usesAgeRange = false;
};

struct Account {
    // The same for all games of one maker; empty = not a valid account.
    std::string unionId;
};

// Logging in on the game's platform, and its check of age and playing time. Main thread only.
class AccountService {
public:
    virtual ~AccountService() = default;

    // Once, and not before the player has consented.
    virtual void Initialize(const AccountOptions& options, const ComplianceOptions& compliance) = 0;
    // Asks the player. Ends as cancelled when he changes his mind.
    virtual Task<Account> LogIn(std::vector<std::string> scopes) = 0;
    // Who is still logged in from an earlier time; none or a failure when nobody is.
    virtual Task<std::optional<Account>> CurrentAccount() = 0;
    virtual void LogOut() = 0;

    // `code` says what to do, for example 500 = let the player in, 1050 = end the game. Later codes may come
    // at any time until the check is left. Takes the place of the callback before.
    using ComplianceCallback = std::function<void(int code, const std::string& message)>;
    virtual void SetComplianceCallback(ComplianceCallback callback) = 0;
    virtual void StartCompliance(const std::string& unionId) = 0;
    virtual void ExitCompliance() = 0;
};

// Where there is no platform: one player, always let in.
class LocalAccounts final : public AccountService {
public:
    static constexpr int kLetIn = 500;

    void Initialize(const AccountOptions&, const ComplianceOptions&) override {}
    Task<Account> LogIn(std::vector<std::string> scopes) override;
    Task<std::optional<Account>> CurrentAccount() override;
    void LogOut() override { isLoggedIn_ = false; }
    void SetComplianceCallback(ComplianceCallback callback) override { callback_ = std::move(callback); }
    void StartCompliance(const std::string& unionId) override;
    void ExitCompliance() override;

private:
    static Task<> Answer(LocalAccounts* self, std::weak_ptr<int> check);

    bool isLoggedIn_ = true;
    ComplianceCallback callback_;
    // The running check; gone when it is left or a new one begins.
    std::shared_ptr<int> check_;
};

}  // namespace engine
