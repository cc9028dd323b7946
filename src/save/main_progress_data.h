#pragma once

#include "engine/base/ordered_map.h"
#include "save/save_record.h"

namespace game {

struct EnemyHandbookSaveData;
struct InRunEventPermanentState;

// The fields that can be committed.
enum class MainProgressField : std::int32_t {
#define PROFILE_FIELD(Name, ...) Name,
#include "save/format/profile_fields.inl"
};
std::string_view ProgressFieldKey(MainProgressField field);

// The crystals that each run has been credited already, by its id.
using SettlementLedger = OrderedMap<std::string, std::int32_t>;

// The permanent progress of a profile, or a patch of it. Unlock lists and skins are in `Inputs`.
class MainProgressData : public ProgressRecord {
public:
    MainProgressData() : ProgressRecord(false) {}

#define PROFILE_FIELD(Name, Type, key, ...) SAVE_FIELD(Name, Type, key)
#define PROFILE_INPUT(...)
#define PROFILE_LEDGER(Name, key, ...) SAVE_FIELD(Name, SettlementLedger*, key)
#include "save/format/profile_fields.inl"

    // The areas are "weapon", "item" and "teleport"; any other reads false and is ignored.
    bool GetCampDialogue(std::string_view area) const;
    void SetCampDialogue(std::string_view area, bool isTriggered);
};

}  // namespace game
