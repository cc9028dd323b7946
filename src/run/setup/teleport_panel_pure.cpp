// A pure run sells only what the player has picked, so confirming it first leads to the sheet of picks.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "engine/render/sprite.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "run/setup/pure_mode_selection_view.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "ui/handbook/hand_book_panel.h"

namespace game {
namespace {

constexpr const char* kTemplate = "Prefabs/UI/Teleport/PureModeSelectionUI";

// Decides whether a record may be offered. Apart from combinations it must be for sale, and an
// UnlockCost of 1 or more also needs its id among the unlocked items. Without progress inputs only
// those with a cost below 1 pass.
template <class Record>
bool IsSelectable(const Ref<Record>& item, std::string_view excludedId) {
    if (!item || item->ID.empty() || item->ID == excludedId ||
        static_cast<EItemType>(item->ItemType) == EItemType::DIABLE)
        return false;
    if (!item->CanSell && static_cast<EItemType>(item->ItemType) != EItemType::Combination) return false;
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    return item->UnlockCost < 1 || (inputs && ListHolds(inputs->UnlockedItems(), item->ID));
}

// An unknown id, or no board to ask, counts as not a gun.
bool IsGun(const std::string& id) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const auto tower = board ? board->GetTowerData(id) : nullptr;
    return tower && tower->IsGun();
}

// A stored list wins even when it is empty, since the player may have cleared it. Only when
// nothing is stored, or there is no save manager, do the board's picks count.
std::vector<std::string> StoredPicks() {
    if (SaveManager* saves = SaveManager::TryGetExisting())
        if (std::optional<IdList> stored = saves->GetPureModeItemPreferences()) return std::move(*stored);
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board ? board->GetPureModeSelectedItemIds() : std::vector<std::string>();
}

}  // namespace

// ---- opening

void TeleportPanel::RebuildPureModeCandidates() {
    pureModeCandidates_.clear();
    if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        // A generic lambda, because towers and genes are different record types. Both land in one
        // map by id, each kind with one id of its own left out.
        const auto offer = [this](const auto& item, std::string_view excludedId) {
            if (IsSelectable(item, excludedId)) pureModeCandidates_[item->ID] = {item->Sprite, item->Shape};
        };
        for (const std::string& id : board->GetAllTowersID()) offer(board->GetTowerData(id), "T_Princess");
        for (const std::string& id : board->GetAllGenesID()) offer(board->GetGeneData(id), "P_HandGrenade");
    }
    // Stored picks are read the first time only; later the panel's own list is the source. It is
    // copied, because the next line empties the member it may come from.
    const std::vector<std::string> earlier =
        std::exchange(pureModeSelectionInitialized_, true) ? pureModeSelectionOrder_ : StoredPicks();
    pureModeSelectionOrder_.clear();
    // Keeps the order but drops ids no longer offered, repeats, and what goes beyond the maximum.
    // Earlier picks A, B, A, C with C no longer offered become A, B.
    for (const std::string& id : earlier)
        if (pureModeCandidates_.contains(id) && !IsPicked(id) &&
            std::ssize(pureModeSelectionOrder_) < PureModeMaxSelectCount)
            pureModeSelectionOrder_.push_back(id);
}

void TeleportPanel::OpenPureModeSelection(const TeleportSelectionResult& result) {
    if (pureModeView_) return;
    RebuildPureModeCandidates();
    const Ref<SceneObject> sheet = Load<SceneObject>(kTemplate);
    HandBookPanel* book = World().FindFirst<HandBookPanel>(true);
    // Checked before any state changes, so a failure here leaves nothing to undo.
    if (!sheet || !book)
        return engine::LogError(
            "[PureMode] The selection overlay's template or the scene's handbook is missing.");
    pendingPureModeResult_ = result;
    pureModeView_ = &Instantiate(*sheet, {.parent = &Object()}).Get<PureModeSelectionView>();
    pureModeView_->Initialize(PureModeMaxSelectCount);
    const auto back = [this] { AnimateClosePureModeSelection(true); };
    pureModeSubscriptions_ += pureModeView_->BackButton->clicked.listeners.Subscribe(back);
    pureModeSubscriptions_ +=
        pureModeView_->ConfirmButton->clicked.listeners.Subscribe([this] { ConfirmPureModeSelection(); });
    // The texts are set from code, so a change of language has to write them again.
    pureModeSubscriptions_ +=
        pureModeView_->LocaleChanged.Subscribe([this] { RefreshPureModeSelectionState(); });

    HandbookScript::Selection selection{.isSelected = [this](const std::string& id) { return IsPicked(id); },
                                        .toggle = [this](const std::string& id) { TogglePureModeItem(id); }};
    for (const auto& candidate : pureModeCandidates_) selection.candidates.insert(candidate.first);
    // If the book refuses, closing undoes the steps above. pureModeBook_ is set only after
    // success, so EndSelection isn't called for a selection that never began.
    if (!book->BeginSelection(*pureModeView_->BookHost, std::move(selection), back))
        return ClosePureModeSelection(true);
    pureModeBook_ = book;
    for (const std::string& id : pureModeSelectionOrder_) AddPureModeCard(id, false);
    // The panel beneath takes no input while the sheet is up; ClosePureModeSelection decides
    // whether it gets it back.
    SetMainPanelInput(false);
    RefreshPureModeSelectionState();
    pureModeView_->PlayOpen();
}

// ---- picking

bool TeleportPanel::IsPicked(const std::string& id) const {
    return std::ranges::count(pureModeSelectionOrder_, id) > 0;
}

bool TeleportPanel::HasEnoughPicks() const {
    return std::ssize(pureModeSelectionOrder_) >= PureModeMinSelectCount;
}

// The id must be a candidate, as at() throws otherwise. Both callers see to it: the list was
// filtered on opening, and a toggle checks first.
void TeleportPanel::AddPureModeCard(const std::string& id, bool animate) {
    const PureModeCandidate& item = pureModeCandidates_.at(id);
    pureModeView_->AddCard(
        id, item.Sprite, item.Shape, [this, id] { TogglePureModeItem(id); }, animate);
}

void TeleportPanel::TogglePureModeItem(const std::string& id) {
    if (!pureModeView_ || pureModeView_->IsClosing() || id.empty()) return;
    // Removal is tried first, so a pick can be taken back even when the list is full. An addition
    // meets the limit first and then the check for a candidate.
    if (std::erase(pureModeSelectionOrder_, id) > 0) {
        pureModeView_->RemoveCard(id);
    } else {
        if (std::ssize(pureModeSelectionOrder_) >= PureModeMaxSelectCount)
            return pureModeView_->ShowSelectionLimit(PureModeMaxSelectCount);
        if (!pureModeCandidates_.contains(id)) return;
        pureModeSelectionOrder_.push_back(id);
        AddPureModeCard(id, true);
    }
    // Saved after each change, so the picks outlast a sheet that is left without confirming.
    SavePureModePicks();
    if (pureModeBook_) pureModeBook_->content->RefreshLoadoutHighlights();
    RefreshPureModeSelectionState();
}

void TeleportPanel::SavePureModePicks() const {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (saves && !saves->SavePureModeItemPreferences(pureModeSelectionOrder_))
        GameLog::LogError("[TeleportPanel] 纯净模式物品配置保存失败，本次选择仍保留在面板中。");
}

void TeleportPanel::RefreshPureModeSelectionState() {
    if (!pureModeView_) return;
    using View = PureModeSelectionView;
    const bool isAffordable = CanAffordEntry(EGameMode::Pure);
    const auto count = static_cast<std::int32_t>(pureModeSelectionOrder_.size());
    pureModeView_->CountText->SetText(View::Localized("PureSelectionCount", {count, PureModeMaxSelectCount}));
    // The hint about a missing gun appears only once there are enough picks, and it is advice: the
    // confirm button below doesn't depend on it.
    pureModeView_->WarningText->SetText(
        HasEnoughPicks() && std::ranges::none_of(pureModeSelectionOrder_, IsGun)
            ? View::Localized("PureNoGunHint")
            : View::Localized("PureSelectionHint", {PureModeMinSelectCount, PureModeMaxSelectCount}));
    pureModeView_->ConfirmButton->SetInteractable(HasEnoughPicks() && isAffordable);
    // Too few picks are named before a lack of means, so only one reason shows at a time.
    pureModeView_->SetConfirmHint(!HasEnoughPicks()
                                      ? View::Localized("PureMinimumSelectionHint", {PureModeMinSelectCount})
                                  : !isAffordable ? View::Localized("ModeEntryInsufficientHint")
                                                  : "");
}

// ---- closing

void TeleportPanel::ConfirmPureModeSelection() {
    // The frame check lets one confirmation through per frame, so two clicks arriving together
    // can't pay twice.
    if (!isOpen_ || !pureModeView_ || pureModeView_->IsClosing() || lastConfirmationFrame_ == Clock().Frame())
        return;
    lastConfirmationFrame_ = Clock().Frame();
    if (!pendingPureModeResult_) return AnimateClosePureModeSelection(true);
    if (!HasEnoughPicks()) return RefreshPureModeSelectionState();
    SavePureModePicks();
    // The last step that can refuse. The board is written only after payment, and on refusal the
    // sheet stays open with its pending result.
    if (!TryPayEntry(EGameMode::Pure)) return;
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        board->SetPureModeSelectedItemIds(pureModeSelectionOrder_);
        board->SetGameplayMapId(pendingPureModeResult_->SceneId);
    }
    // It is paid for now, so it is handed over even if the window goes before the sheet has faded.
    confirmedResult_ = std::exchange(pendingPureModeResult_, std::nullopt);
    // Closing the sheet clears pendingPureModeResult_, so the result waits in confirmedResult_. It
    // is taken out before it is used, so it is handed over once.
    AnimateClosePureModeSelection(false, [this] {
        if (confirmedResult_) ConfirmSelectionResult(*std::exchange(confirmedResult_, std::nullopt));
    });
}

void TeleportPanel::AnimateClosePureModeSelection(bool returnToMainPanel, std::function<void()> onClosed) {
    if (!pureModeView_) return;
    pureModeView_->PlayClose([this, returnToMainPanel, onClosed = std::move(onClosed)] {
        // Closing destroys the view that was given this callback, so the function is copied to the
        // stack first and called from there.
        const auto then = onClosed;
        ClosePureModeSelection(returnToMainPanel);
        if (then) then();
    });
}

void TeleportPanel::ClosePureModeSelection(bool returnToMainPanel) {
    // The members are emptied before the book is told, so a call that comes back from EndSelection
    // finds no open sheet and stops.
    const Ref<PureModeSelectionView> view = std::exchange(pureModeView_, nullptr);
    if (const Ref<HandBookPanel> book = std::exchange(pureModeBook_, nullptr)) book->EndSelection();
    pureModeSubscriptions_.Clear();
    pendingPureModeResult_.reset();
    // Without a view the main panel's input is left as it was, which makes a repeated call
    // harmless.
    if (!view) return;
    view->Object().SetActive(false);
    World().Destroy(view->Object());
    SetMainPanelInput(returnToMainPanel);
}

}  // namespace game
