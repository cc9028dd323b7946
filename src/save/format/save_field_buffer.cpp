/*
 * Keeps entries in a vector of slots and finds them through a map from key to slot index. Save and
 * Remove change both together, so a key in the map points to a used slot, and freed_ lists the
 * emptied ones for reuse. Enumerate and Clone walk the slots, which gives entries a fixed order
 * that the hash map lacks.
 */
#include "save/format/save_field_buffer.h"

#include "engine/base/error.h"

#include <cmath>

namespace game {
namespace {

// Only numbers that aren't finite have no place in a file.
bool HoldsOnlyFinite(const ValueType& type, const void* value) {
    if (type.Kind() == ValueKind::Float) return std::isfinite(*static_cast<const float*>(value));
    if (type.Kind() == ValueKind::Double) return std::isfinite(*static_cast<const double*>(value));
    bool isFinite = true;
    // Members of a float-element type are read as one contiguous float array; other parts are
    // reached by the recursion below.
    if (!type.Members().empty() && type.Element()->Kind() == ValueKind::Float)
        for (std::size_t i = 0; i < type.Members().size(); ++i)
            isFinite &= std::isfinite(static_cast<const float*>(value)[i]);
    type.VisitParts(value, [&](std::string_view, const ValueType& partType, const void* part) {
        isFinite = isFinite && HoldsOnlyFinite(partType, part);
    });
    return isFinite;
}

}  // namespace

// An absent value counts as copyable. On failure copy is cleared, so no earlier content survives
// in it.
bool TryCloneSaveValue(const SaveValue& value, SaveValue& copy) {
    const bool canBeCopied = !value.HasValue() || HoldsOnlyFinite(*value.Type(), value.Data());
    copy = canBeCopied ? value : SaveValue();
    return canBeCopied;
}

void SaveFieldBuffer::Save(std::string_view key, SaveValue value) {
    if (const auto found = places_.find(key); found != places_.end()) {
        // Replacing a value keeps its slot, and with it the key's position in Enumerate.
        slots_[found->second].entry.second = std::move(value);
        return;
    }
    std::size_t place = slots_.size();
    if (freed_.empty()) {
        slots_.emplace_back();
    } else {
        // With A, B, C saved and A then B removed, a new D takes B's slot and the next key, E,
        // takes A's: the order becomes E, D, C.
        place = freed_.back();
        freed_.pop_back();
    }
    slots_[place] = {{std::string(key), std::move(value)}, true};
    places_.emplace(key, place);
}

bool SaveFieldBuffer::Remove(std::string_view key) {
    const auto found = places_.find(key);
    if (found == places_.end()) return false;
    slots_[found->second] = {};
    freed_.push_back(found->second);
    // Erased last, because found still supplies the slot index above.
    places_.erase(found);
    return true;
}

// The pointer is good only until the buffer changes: a new key may make slots_ reallocate, and
// Remove empties the slot.
const SaveValue* SaveFieldBuffer::TryGetValue(std::string_view key) const {
    const auto found = places_.find(key);
    return found == places_.end() ? nullptr : &slots_[found->second].entry.second;
}

std::vector<SaveFieldBuffer::Entry> SaveFieldBuffer::Enumerate() const {
    std::vector<Entry> entries;
    entries.reserve(Count());
    for (const Slot& slot : slots_)
        if (slot.isUsed) entries.push_back(slot.entry);
    return entries;
}

SaveFieldBuffer SaveFieldBuffer::Clone() const {
    SaveFieldBuffer clone;
    clone.IsRunCheckpoint = IsRunCheckpoint;
    clone.ProfileId = ProfileId;
    for (const auto& [key, value] : Enumerate()) {
        SaveValue copy;
        if (!TryCloneSaveValue(value, copy))
            ThrowInvalidOperation("SaveFieldBuffer.Clone 无法隔离键 " + key + "，类型 " +
                                  FullTypeName(value));
        clone.Save(key, std::move(copy));
    }
    return clone;
}

}  // namespace game
