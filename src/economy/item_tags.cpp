/*
 * Builds an index of tags from the catalog and keeps a running count of the tags on registered
 * units. A holder takes its id from its entity at the first frame and registers; the manager adds
 * the unit's tags and keeps a copy of what it added. Unregistering takes off that same copy, so
 * the counts stay balanced even if the unit's tags have changed since.
 */
#include "catalog/black_board/game_black_board.h"
#include "economy/item_record.h"
#include "economy/item_tag_holder.h"
#include "economy/item_tag_manager.h"
#include "engine/registry/register.h"
#include "field/entities/entity_with_data.h"
#include "mechanics/links/linkable.h"

namespace game {

REGISTER_TYPE(ItemTagManager);
REGISTER_TYPE(ItemTagHolder);

void ItemTagManager::OnCreate() {
    Singleton::OnCreate();
    Init();
}

void ItemTagManager::Init() {
    // Counts of units are dropped along with the catalog data, so a later call forgets the units
    // registered so far.
    tags_.clear();
    idsByTag_.clear();
    registeredInstanceTags_.clear();
    takenTagCounts_.clear();
    const GameBlackBoard* board = GameBlackBoard::Instance();
    if (!board) return;
    for (const auto& ids : {board->GetAllTowersID(), board->GetAllGenesID()})
        for (const std::string& id : ids)
            if (const auto record = ItemRecord::TryFind(id))
                RegisterTagData(id, record->rarity, record->tags);
}

void ItemTagManager::RegisterTagData(const std::string& id, EItemRarity rarity,
                                     std::span<const EItemTag> tags) {
    if (id.empty()) return;
    InitTagDic(id, rarity, tags);
    for (const EItemTag tag : tags) InitTagToIdsDic(tag, id);
}

void ItemTagManager::InitTagDic(const std::string& id, EItemRarity rarity, std::span<const EItemTag> tags) {
    // TryAdd leaves an entry that already exists untouched.
    tags_.TryAdd(id, {rarity, {tags.begin(), tags.end()}});
}

bool ItemTagManager::Register(ItemTagHolder* holder) {
    const ItemTag* content = holder ? tags_.Find(holder->ID()) : nullptr;
    // A holder whose id isn't in the catalog is refused, and so is one already counted, which
    // would otherwise count twice.
    if (!content || registeredInstanceTags_.Contains(holder->InstanceId())) return false;
    std::vector<EItemTag> counted = content->tags;
    // A linkable unit's present tags replace those of the catalog; the two lists aren't merged.
    if (auto* unit = holder->TryGet<ILinkable>()) counted.assign(unit->Tags().begin(), unit->Tags().end());
    for (const EItemTag tag : counted) ++takenTagCounts_[tag];
    registeredInstanceTags_.TryAdd(holder->InstanceId(), std::move(counted));
    return true;
}

void ItemTagManager::Unregister(ItemTagHolder* holder) {
    const auto* counted = holder ? registeredInstanceTags_.Find(holder->InstanceId()) : nullptr;
    if (!counted) return;
    // A count that falls from 2 to 1 stays, while one that falls to 0 is removed, so that a tag in
    // the dictionary means that some unit has it.
    for (const EItemTag tag : *counted)
        if (std::int32_t* count = takenTagCounts_.Find(tag); count && --*count == 0)
            takenTagCounts_.Remove(tag);
    // This comes last because the loop above reads the list inside this entry.
    registeredInstanceTags_.Remove(holder->InstanceId());
}

void ItemTagHolder::OnStart() {
    if (entityId_.empty()) Init();
}

void ItemTagHolder::Init() {
    const auto* entity = TryGet<EntityWithData>();
    const EntityDataSO* record = entity ? entity->GetEntityData() : nullptr;
    // Without a record the id stays empty and the unit isn't counted.
    if (!record) return;
    entityId_ = record->ID;
    Register();
}

void ItemTagHolder::Register() {
    if (isRegistered_) return;
    manager_ = ItemTagManager::TryGetExisting();
    // The flag takes the manager's answer, so a refused holder can try again later.
    isRegistered_ = manager_ && manager_->Register(this);
}

void ItemTagHolder::RefreshRegistration() {
    if (!isRegistered_ || !manager_) return;
    // The old tags must come off first: the manager refuses a holder that it still has on its
    // list.
    Unregister();
    Register();
}

void ItemTagHolder::Unregister() {
    // The flag is cleared on the way, so a second call takes nothing off.
    if (std::exchange(isRegistered_, false) && manager_) manager_->Unregister(this);
}

}  // namespace game
