/*
 * Creates both services at construction, so that Accounts and Consent have an object to refer to
 * from the start.
 */
#include "engine/platform/platform.h"

#include "engine/storage/preferences.h"

namespace engine {
namespace {
constexpr std::int32_t kAgreementVersion = 1;
}

Platform::Platform(World&)
    : accounts_(std::make_unique<LocalAccounts>()),
      consent_(std::make_unique<PreferenceConsent>(Preferences::Shared(), kAgreementVersion)) {}

}  // namespace engine
