#include "save/save_record.h"

#include "engine/base/error.h"
#include "engine/base/log.h"
#include "save/format/save_fields.h"

#include <algorithm>

namespace game {
namespace {

const std::vector<const SaveField*>& FieldsOfFile(bool isRun) {
    static const std::vector<const SaveField*> main = MainSaveFields(), run = RunFileFields();
    return isRun ? run : main;
}

void RequireType(std::string_view key, const SaveValue& value, const ValueType& type) {
    if (value.HasValue() && value.Type() != &type)
        throw Error(ErrorKind::InvalidCast, std::string(key) + " can't hold a " + FullTypeName(value) + ".");
    if (!value.HasValue() && !SaveFormat::MayBeNothing(type))
        throw Error(ErrorKind::NullReference, std::string(key) + " needs a value.");
}

}  // namespace

bool ListHolds(const IdList* list, std::string_view id) {
    return list && std::ranges::find(*list, id) != list->end();
}

std::string RunProgressInputs::GetSelectedSkin(SkinSelectionOwner owner) const {
    return owner == SkinSelectionOwner::Princess ? SelectedPrincessSkinId() : SelectedDragonSkinId();
}

void RunProgressInputs::SetSelectedSkin(SkinSelectionOwner owner, std::string id) {
    if (owner == SkinSelectionOwner::Princess)
        SetSelectedPrincessSkinId(std::move(id));
    else
        SetSelectedDragonSkinId(std::move(id));
}

const SaveValue* ProgressRecord::TryGetValue(std::string_view key) const {
    const SaveValue* own = fields_.TryGetValue(key);
    return own ? own : Inputs.fields_.TryGetValue(key);
}

void ProgressRecord::Remove(std::string_view key) {
    fields_.Remove(key);
    Inputs.fields_.Remove(key);
}

SaveFieldBuffer ProgressRecord::ToFields() const {
    SaveFieldBuffer buffer;
    buffer.ProfileId = ProfileId;
    buffer.IsRunCheckpoint = isRun_;
    for (const SaveField* field : FieldsOfFile(isRun_))
        if (const SaveValue* value = TryGetValue(field->key)) buffer.Save(field->key, *value);
    for (const auto& [key, value] : fields_.Enumerate())
        if (value.TryGet<OpaqueSaveValue>()) buffer.Save(key, value);
    return buffer;
}

void ProgressRecord::Apply(std::string_view key, SaveValue value) {
    const auto& fields = FieldsOfFile(isRun_);
    const auto field = std::ranges::find(fields, key, &SaveField::key);
    if (field == fields.end()) {
        if (value.TryGet<OpaqueSaveValue>())
            fields_.Save(key, std::move(value));
        else if (value.HasValue() && !TryGetSaveFieldType(key))
            LogError("The save key '" + std::string(key) + "' isn't registered, so its value is lost.");
        return;
    }
    RequireType(key, value, (*field)->type());
    // The main save keeps which tiers are open; what was chosen belongs to a run.
    if (const auto* difficulty = value.TryGet<DifficultyFileData>(); difficulty && !isRun_)
        value =
            DifficultyFileData{{}, difficulty->MaxUnlockedLinearTierIndex, difficulty->CustomModeUnlocked};
    (IsInKeySet(key, RunInputKeys) ? Inputs.fields_ : fields_).Save(key, std::move(value));
}

void ProgressRecord::ApplyAll(const SaveFieldBuffer& buffer) {
    ProfileId = buffer.ProfileId;
    for (auto& [key, value] : buffer.Enumerate()) Apply(key, std::move(value));
}

}  // namespace game
