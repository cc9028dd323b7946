#include "ui/front_end/title/logo_sequence_controller.h"

#include "core/language/content_variant_localization.h"
#include "engine/bodies/falling_boxes.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "presentation/audio/audio_manager.h"
#include "ui/front_end/start/privacy_agreement_panel.h"
#include "ui/front_end/title/letter.h"

namespace game {

using Logo = LogoSequenceController;
using LogoVariant = Logo::LogoVariant;

REGISTER_TYPE(LogoVariant)
    .Field("upperRow", &LogoVariant::upperRow)
    .Field("lowerRow", &LogoVariant::lowerRow);
REGISTER_TYPE(LogoSequenceController)
    .Field("englishLogo", &Logo::englishLogo)
    .Field("chineseLogo", &Logo::chineseLogo)
    .Field("upperRowDropToLowerRowDelay", &Logo::upperRowDropToLowerRowDelay)
    .Field("lowerRowDropToMenuDelay", &Logo::lowerRowDropToMenuDelay)
    .Field("onUpperRowDropStart", &Logo::onUpperRowDropStart)
    .Field("onLowerRowDropStart", &Logo::onLowerRowDropStart)
    .Field("onSequenceComplete", &Logo::onSequenceComplete);

namespace {

// The fade from black is over by then.
constexpr double kDelayBeforeFirstDrop = 0.75;

}  // namespace

void LogoVariant::Prepare() {
    for (const Ref<RBSetKinematic>& row : {upperRow, lowerRow})
        for (FallingBody* body : row->Object().GetAllBelow<FallingBody>(true))
            starts_.push_back({body, body->Transform().LocalPosition(), body->Transform().LocalRotation()});
    SetActive(false);
}

void LogoVariant::SetActive(bool isActive) const {
    for (const Ref<RBSetKinematic>& row : {upperRow, lowerRow})
        if (row) row->Object().SetActive(isActive);
}

void LogoVariant::ResetForDrop() const {
    for (const auto& [body, position, rotation] : starts_) {
        body->velocity = body->angularVelocity = {};
        body->isKinematic = true;
        body->Transform().SetLocalPosition(position);
        body->Transform().SetLocalRotation(rotation);
        body->Get<Letter>().IsGrounded = false;
    }
    for (const Ref<RBSetKinematic>& row : {upperRow, lowerRow})
        for (ParticleSystem* dust : row->Object().GetAllBelow<ParticleSystem>(true)) dust->StopAndClear();
}

void Logo::OnCreate() {
    englishLogo.Prepare();
    chineseLogo.Prepare();
}

void Logo::OnEnable() {
    Language::Shared().selectedLocaleChanged.Add(this, &Logo::OnLocaleChanged);
    startUp_ = StartRoutine(StartUp());
}

Routine Logo::StartUp() {
    // The scene is the active one from the next frame on, and the consent window belongs into it.
    co_await NextFrame();
    co_await PrivacyAgreementPanel::EnsureAccepted();
    while (!Language::Shared().IsStarted()) co_await NextFrame();
    co_await Delay(kDelayBeforeFirstDrop);
    localeReady_ = true;
    OnLocaleChanged(Language::Shared().Selected());
}

void Logo::OnLocaleChanged(const Locale* locale) {
    if (!localeReady_) return;
    const bool isChinese = locale && (locale->code == "zh-Hans" || locale->code == "zh-Hant" ||
                                      ContentVariantLocalization::IsReviewedLocale(locale));
    LogoVariant* wanted = isChinese ? &chineseLogo : &englishLogo;
    if (wanted == activeLogo_) return;
    Stop();
    if (activeLogo_) activeLogo_->SetActive(false);
    activeLogo_ = wanted;
    Play();
}

void Logo::Play() {
    if (IsPlaying() || !activeLogo_) return;
    activeLogo_->SetActive(false);
    activeLogo_->ResetForDrop();
    activeLogo_->SetActive(true);
    sequence_ = StartRoutine(Drop());
}

Routine Logo::Drop() {
    activeLogo_->upperRow->SetKinematic(false);
    onUpperRowDropStart.Run();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_MainMenu_LogoFall);
    co_await Delay(upperRowDropToLowerRowDelay);
    activeLogo_->lowerRow->SetKinematic(false);
    onLowerRowDropStart.Run();
    co_await Delay(lowerRowDropToMenuDelay);
    if (!std::exchange(hasShownMenu_, true)) onSequenceComplete.Run();
}

void Logo::OnDisable() {
    Language::Shared().selectedLocaleChanged.RemoveAll(this);
    startUp_.Stop();
    Stop();
    activeLogo_ = nullptr;
    localeReady_ = false;
    englishLogo.SetActive(false);
    chineseLogo.SetActive(false);
}

}  // namespace game
