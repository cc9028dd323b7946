#pragma once

#include <set>

#include "meta/unlocks/unlock_window.h"

namespace game {

// The blacksmith's window of weapons, or the antiquarian's of tokens. Owned tokens can be switched off, down
// to a least number.
class CollectionUnlockPanel final : public UnlockWindow {
public:
    enum class CollectionMode : std::int32_t { Token, CharacterWeapon };
    struct EntryConfig {
        std::string id;
        // 0 or less is free.
        std::int32_t unlockCost = 100;
        bool unlockedByDefault = false;
    };

    CollectionMode mode = CollectionMode::Token;
    std::int32_t minimumEnabledTokens = 5;
    // For what `entries` doesn't name.
    std::int32_t fallbackUnlockCost = 100;
    std::vector<EntryConfig> entries;
    Ref<Label> titleText, captionText;
    // Its first child is the model of all icons.
    Ref<SceneObject> relatedIconsRoot;

    // Null when the template is missing.
    static CollectionUnlockPanel* FindOrCreate(CollectionMode mode);
    // What isn't listed comes last.
    static std::int32_t GetDisplayOrder(CollectionMode mode, std::string_view id);

    CollectionMode Mode() const { return mode; }
    // Only once its keeper's function has been bought.
    void Open();
    void CloseForPresentation() { ClosePanel(); }
    bool IsUnlockFeedbackPlaying() const;
    void UnlockSelected() override;
    void SetTokenEnabled(const std::string& id, bool isEnabled);

    void OnEnable() override;

private:
    struct Entry {
        // The name and the description are those of the record, for a language without its own.
        std::string Id, Name, Description;
        Ref<Sprite> Icon;
        std::int32_t UnlockCost = 0;
        bool UnlockedByDefault = false;
    };

    void Initialize() override;
    void LoadState() override;
    void RefreshCard(UnlockCard& card) override;
    void RefreshDetails() override;

    bool IsWeapons() const { return mode == CollectionMode::CharacterWeapon; }
    bool IsFunctionAvailable() const;
    static std::vector<Entry> LoadEntries(CollectionMode mode);
    const Entry* FindEntry(std::string_view id) const;
    std::string NameOf(const Entry& entry) const;
    std::string DescriptionOf(const Entry& entry) const;
    // A last line for a weapon that can't be carried yet.
    std::string MissingTokenOf(const Entry& entry) const;
    bool IsForgeBlocked(const Entry& entry) const;
    std::size_t DisableLimit() const;
    void ForgeWeapon(const Entry& entry, const std::set<std::string>& ownedBefore);
    void RefreshRelatedIcons();

    std::vector<Entry> allEntries_;
    // Tokens for weapons, and weapons for tokens.
    std::vector<Entry> relatedEntries_;
    std::set<std::string> unlockedIds_, disabledIds_;
};

}  // namespace game
