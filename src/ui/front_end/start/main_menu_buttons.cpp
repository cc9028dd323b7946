/*
 * Handles the title's buttons: starting a new game, opening community links and confirming a
 * character. A click on start may first lead to one question about an unreadable save or a run in
 * progress, and the answer comes back through a callback. The paths that begin a game meet in
 * StartNewGame, which prepares the save before it changes the scene. A failed preparation is
 * logged, raised as a save trouble and leaves the player on the title.
 */
#include "ui/front_end/start/main_menu_buttons.h"

#include "camp/food/camp_food_run_state.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/platform/links.h"
#include "engine/registry/register.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "save/save_troubles.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "ui/front_end/start/main_menu_new_game_confirm_panel.h"
#include "ui/front_end/start/main_menu_panel.h"
#include "ui/front_end/start/publisher_settings.h"
#include "ui/widgets/tabs/ui_page_controller.h"

namespace game {

REGISTER_TYPE(MainMenuStartButton)
    .Field("newGameConfirmPanel", &MainMenuStartButton::newGameConfirmPanel)
    .Field("lostProfilePanel", &MainMenuStartButton::lostProfilePanel);
REGISTER_TYPE(TutorialToggle);
REGISTER_TYPE(SocialLinkButton)
    .Field("highlightColor", &SocialLinkButton::highlightColor)
    .Field("highlightScale", &SocialLinkButton::highlightScale);
REGISTER_TYPE(DiscordButton).Base<SocialLinkButton>();
REGISTER_TYPE(QQButton).Base<SocialLinkButton>();
REGISTER_TYPE(WishlistButton);
REGISTER_TYPE(UISelectCharacterConfirm)
    .Field("pageController", &UISelectCharacterConfirm::pageController)
    .Field("confirmButton", &UISelectCharacterConfirm::confirmButton);

namespace {

void ReportFailedPreparation() {
    GameLog::LogError("[MainMenuStartButton] 新游戏存档准备失败，已取消进入游戏，请检查存档错误日志。");
    SaveTroubles::Occurred.RaiseLogged(SaveTrouble::NewGameIsRefused);
}

}  // namespace

void MainMenuStartButton::OnCreate() {
    if (!newGameConfirmPanel) newGameConfirmPanel = World().FindFirst<MainMenuNewGameConfirmPanel>(true);
    Get<Button>().clicked.listeners.Add(this, &MainMenuStartButton::OnStartButtonClicked);
}

// Without a save manager there is no known run to lose, so the answer is false.
bool MainMenuStartButton::ShouldShowNewGameConfirm() const {
    SaveManager* saves = SaveManager::TryGetExisting();
    return saves && saves->CheckCanContinue();
}

bool MainMenuStartButton::ShouldRestartTutorial() const {
    return SaveManager::TryGetExisting() && !GuideSystemToggleResolver::IsGuideTutorialCompleted();
}

void MainMenuStartButton::OnStartButtonClicked() {
    // The panel keeps the callbacks until the player answers, and this button may be destroyed
    // meanwhile. They hold a Ref and test it instead of using a bare this.
    const Ref<MainMenuStartButton> self(this);
    // The order matters: a lost main save comes first, then a file out of reach, then the run that
    // a new game would replace. Each question returns, so one click asks one thing. Without a
    // lostProfilePanel the first two are skipped.
    if (SaveManager* saves = SaveManager::TryGetExisting(); lostProfilePanel && saves) {
        if (saves->IsMainSaveLost())
            return lostProfilePanel->Ask({"LostProfileTitle", "LostProfileText", "StartNew"}, [self] {
                if (self) self->StartWithFreshProfile();
            });
        // The title has said so already, and the trouble hasn't passed since.
        if (const std::string_view name = saves->FindFileOutOfReach(); !name.empty())
            return AskToGoOnWithout(name);
    }
    if (!ShouldShowNewGameConfirm()) return StartNewGame();
    if (newGameConfirmPanel)
        return newGameConfirmPanel->Show([self] {
            if (self) self->StartNewGame();
        });
    GameLog::LogWarning("[MainMenuStartButton] 未配置新游戏确认面板，直接开始新游戏。");
    StartNewGame();
}

void MainMenuStartButton::AskToGoOnWithout(std::string_view name) {
    using Question = MainMenuNewGameConfirmPanel::Question;
    // An unreadable run gets its own question. For another file the wording depends on whether a
    // good backup exists. The manager is used without a test because the caller has just found it.
    const Question question = name == kAutoSave ? Question{"RunOutOfReachTitle", "RunOutOfReachText", "GoOn"}
                              : SaveManager::TryGetExisting()->HasGoodBackup()
                                  ? Question{"LostProfileTitle", "ProfileOutOfReachText", "GoOn"}
                                  : Question{"LostProfileTitle", "NoBackupText", "StartNew"};
    // The callback stores name as a view, so its characters must outlast the question.
    lostProfilePanel->Ask(question, [self = Ref(this), name] {
        if (self) self->GoOnWithout(name);
    });
}

void MainMenuStartButton::GoOnWithout(std::string_view name) {
    SaveManager* saves = SaveManager::TryGetExisting();
    // The trouble may have passed while the player thought about it.
    const bool isStillSo = saves && saves->FindFileOutOfReach() == name;
    // If the file can be read again, or another one is now out of reach, TryGoOnWithout is not
    // called for the old name.
    if (isStillSo && !SaveManager::TryGoOnWithout(name)) return ReportFailedPreparation();
    // What can be read now may hold a run.
    if (!saves || !saves->CheckCanContinue()) return StartNewGame();
    // A run can be continued now, so nothing is started over it. The menu is refreshed and the
    // choice is left to the player.
    if (MainMenuPanel* menu = World().FindFirst<MainMenuPanel>()) menu->Refresh();
}

void MainMenuStartButton::StartWithFreshProfile() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // The fresh profile must exist before StartNewGame prepares the new game on it.
    if (saves && !saves->TryCreateFreshProfile()) return ReportFailedPreparation();
    StartNewGame();
}

void MainMenuStartButton::StartNewGame() {
    TransitionManager* scenes = TransitionManager::Instance();
    // A click just after "continue" must not delete the run that is being loaded.
    if (!scenes || (scenes->IsTransition() && !scenes->sceneLoaded)) return;
    SaveManager* saves = SaveManager::TryGetExisting();
    // This comes before the session, tutorial and scene steps, so a refusal leaves all of those
    // untouched.
    if (saves && !saves->TryPrepareNewGame()) return ReportFailedPreparation();
    const bool restartsTutorial = ShouldRestartTutorial();
    CampFoodRunState::BeginCampOfferSession();
    // Resets an unfinished tutorial only; a completed one keeps its mark.
    if (restartsTutorial) GuideSystemToggleResolver::ResetTutorialCompletionAndSave();
    // Must follow the reset and precede the reading of the board below, since the guide's flag
    // picks the destination.
    GuideSystemToggleResolver::ApplySavedCompletion();
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    // Without a board the game goes to the camp, as it does when the guide is off.
    scenes->TransByIndex(board && board->GuideSystemEnabled ? scenes->gameplayIndex : scenes->campIndex);
}

void TutorialToggle::OnCreate() {
    GuideSystemToggleResolver::ApplySavedCompletion();
}

void SocialLinkButton::OnCreate() {
    // Returning here leaves the click without a listener and label_ empty.
    if (Url().empty()) return Object().SetActive(false);
    Get<Button>().clicked.listeners.Add(this, [this] {
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
        OpenLink(Url());
    });
    label_ = Object().TryGetBelow<Label>(true);
    if (!label_) return;
    // Taken once, before any hover. The highlight is computed from these values, so repeated
    // entering doesn't add up: a scale of 1 becomes 1.08 each time, and leaving restores 1.
    normalColor_ = label_->Color();
    normalScale_ = label_->Transform().LocalScale();
}

void SocialLinkButton::OnPointerEnter(PointerEvent*) {
    // The sound doesn't depend on the label, so it comes before the test.
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    if (!label_) return;
    label_->SetColor(highlightColor);
    label_->Transform().SetLocalScale(normalScale_ * highlightScale);
}

void SocialLinkButton::OnPointerExit(PointerEvent*) {
    if (!label_) return;
    label_->SetColor(normalColor_);
    label_->Transform().SetLocalScale(normalScale_);
}

const std::string& DiscordButton::Url() const {
    return PublisherSettings::Get().discordUrl;
}

const std::string& QQButton::Url() const {
    return PublisherSettings::Get().qqUrl;
}

void UISelectCharacterConfirm::OnStart() {
    pageController->OnPageEnabled.Add(this,
                                      [this] { pageController->ShowPage(pageController->CurrentPage()); });
    // Pages count from zero: page 0 makes the button usable, page 1 and later ones disable it.
    pageController->OnPageChanged.Add(
        this, [this](std::int32_t page) { confirmButton->SetInteractable(page == 0); });
}

}  // namespace game
