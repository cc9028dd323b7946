#pragma once

#include "engine/base/event.h"
#include "meta/skin_selection_catalog.h"
#include "save/main_progress_data.h"

namespace game {

// Which skins the player owns and wears. It keeps nothing itself: all of it is permanent progress.
class SkinSelectionSaveService {
public:
    static Event<SkinSelectionOwner> OnSkinSelected;
    // The owned skins have changed, other than by a claim.
    static Event<> OnCollectionChanged;

    static bool IsOwned(const SkinDefinition* skin);
    static bool IsAchievementCompleted(const SkinDefinition* skin);
    static bool CanClaim(const SkinDefinition* skin);
    // Skin and price change in one commit, or not at all. It doesn't select the skin.
    static bool TryClaim(const SkinDefinition* skin);
    static std::int32_t GetOwnedCount(SkinSelectionOwner owner);

    // The default one when the saved choice is unknown, the other owner's or not owned.
    static const SkinDefinition* GetSelectedDefinition(SkinSelectionOwner owner);
    // Empty when the content has no skins.
    static std::string GetSelectedSkinId(SkinSelectionOwner owner);
    static bool Select(const SkinDefinition* skin);
    static void SelectTogether(std::span<const SkinDefinition* const> skins);
    static MainProgressField GetSelectedProgressField(SkinSelectionOwner owner);

    static bool HasMissingIllusionistGifts();
    // Nothing before the illusionist has been introduced in the camp.
    static void GrantIllusionistGifts();

    static bool UnlockAndSelectForDebug(const SkinDefinition* skin);
    static bool SetAllSkinsForDebug(bool unlock);
};

}  // namespace game
