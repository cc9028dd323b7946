/*
 * Passes the index of the page chosen in the page controller to the game's black board as the
 * difficulty, listening to the controller from OnStart to OnDestroy.
 */
#include "ui/widgets/looks/ui_difficulty_select.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "ui/widgets/tabs/ui_page_controller.h"

namespace game {

REGISTER_TYPE(UIDifficultySelect).Field("_pageController", &UIDifficultySelect::_pageController);

void UIDifficultySelect::OnStart() {
    // Before the check below, so the difficulty goes back to 0 even without a page controller.
    OnPageChanged(0);
    if (!_pageController) return;
    _pageController->OnPageEnabled.Add(this, &UIDifficultySelect::ShowCurrentPage);
    _pageController->OnPageChanged.Add(this, &UIDifficultySelect::OnPageChanged);
}

void UIDifficultySelect::OnDestroy() {
    // The controller may be gone before this component; then there is nothing left to unsubscribe
    // from.
    if (!_pageController) return;
    _pageController->OnPageEnabled.Remove(this, &UIDifficultySelect::ShowCurrentPage);
    _pageController->OnPageChanged.Remove(this, &UIDifficultySelect::OnPageChanged);
}

void UIDifficultySelect::ShowCurrentPage() {
    _pageController->ShowPage(_pageController->CurrentPage());
}

void UIDifficultySelect::OnPageChanged(std::int32_t index) {
    if (auto* board = GameBlackBoard::Instance()) board->SetDifficulty(index);
}

}  // namespace game
