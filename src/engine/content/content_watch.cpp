/*
 * Takes a snapshot of each loaded asset and compares it with the asset's later state. The
 * constructor learns what is loaded already, then registers to hear of later loads. A record is
 * kept as a copy of its fields, an object tree as one sum of memory for each part, and a question
 * can cover what neither sees. Accept takes the snapshots of new entries afresh, and FindChanges
 * tells what differs.
 */
#include "engine/content/content_watch.h"

#include "engine/registry/type_info.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"

#include <malloc.h>

#include <array>
#include <cstring>
#include <iterator>
#include <optional>

namespace engine {
namespace {

// A record's fields, compared with a copy.
struct RecordCopy {
    // The copy is created through `type`, so `type` must stay declared before `copy`: members are
    // initialised in the order of declaration. Where no copy can be created, AddChanges reports
    // nothing.
    explicit RecordCopy(DataAsset& record) : type(TypeInfo::Get(typeid(record))), copy(type.CreateAsset()) {
        if (copy) type.CopyFields(type.From(*copy), type.From(record));
    }
    void AddChanges(const std::string& path, DataAsset& record, std::vector<std::string>& changes) const {
        if (!copy) return;
        for (const FieldInfo& field : type.Fields())
            if (!field.Equals(type.From(*copy), type.From(record)))
                changes.push_back(path + ": " + field.Name());
    }

    const TypeInfo& type;
    std::unique_ptr<DataAsset> copy;
};

class Sum {
public:
    void Add(const void* at, std::size_t size) {
        // Takes whole 8-byte words only: of 20 bytes the first 16 count. Callers with smaller
        // values have to fill them up.
        for (std::size_t i = 0; i + sizeof value_ <= size; i += sizeof value_) {
            std::uint64_t word;
            std::memcpy(&word, static_cast<const char*>(at) + i, sizeof word);
            value_ = (value_ ^ word) * 0x9E3779B97F4A7C15u;
            // A product carries changes only towards the higher bits, so the upper half is folded
            // back into the lower one before the next word.
            value_ ^= value_ >> 32;
        }
    }
    template <class T>
    void Add(const T& value) {
        Add(&value, sizeof value);
    }
    std::uint64_t Value() const { return value_; }

private:
    std::uint64_t value_ = 1;
};

// An object's or component's own memory, without what it points to.
std::uint64_t SumOf(const Tracked& part) {
    // Gives the start of the complete object, whichever base `part` refers to. malloc_usable_size
    // takes nothing but the start of a heap block, so a component must have an allocation of its
    // own.
    const void* begin = dynamic_cast<const void*>(&part);
    Sum sum;
    const auto* object = dynamic_cast<const SceneObject*>(&part);
    if (!object) {
        sum.Add(begin, malloc_usable_size(const_cast<void*>(begin)));
        return sum.Value();
    }
    // A transform remembers its place in the world once somebody has asked for it.
    const Transform& pose = object->Transform();
    // The raw bytes end where the transform begins, which must therefore be a member of the
    // object. Its local values are added one by one below, so that a remembered world pose doesn't
    // pass for a change.
    sum.Add(begin,
            static_cast<std::size_t>(reinterpret_cast<const char*>(&pose) - static_cast<const char*>(begin)));
    // Three floats are 12 bytes, of which Add would take 8 and leave out z; a fourth one makes two
    // whole words.
    for (const Vector3 vector : {pose.LocalPosition(), pose.LocalScale()})
        sum.Add(std::array<float, 4>{vector.x, vector.y, vector.z});
    sum.Add(pose.LocalRotation());
    if (const RectTransform* rect = const_cast<Transform&>(pose).TryRect())
        for (const Vector2 vector : {rect->AnchorMin(), rect->AnchorMax(), rect->Pivot(),
                                     rect->AnchoredPosition(), rect->SizeDelta()})
            sum.Add(vector);
    return sum.Value();
}

}  // namespace

struct ContentWatch::Known {
    Known(std::string name, Tracked& tracked, Question question)
        : path(std::move(name)), life(tracked.GetLife()), isUnchanged(std::move(question)) {
        if (auto* asset = dynamic_cast<DataAsset*>(&tracked)) record.emplace(*asset);
        if (auto* root = dynamic_cast<SceneObject*>(&tracked)) {
            root->VisitBelow([this](SceneObject& part) {
                Remember(part);
                for (std::size_t i = 0; i < part.ComponentCount(); ++i) Remember(part.ComponentAt(i));
            });
        }
    }
    void Remember(const Tracked& part) { parts.emplace_back(&part, SumOf(part)); }
    void AddChanges(std::vector<std::string>& changes) const {
        // Forgotten since.
        if (!life.IsAlive()) return;
        if (record) record->AddChanges(path, dynamic_cast<DataAsset&>(*life.Owner()), changes);
        if (isUnchanged && !isUnchanged()) changes.push_back(path);
        // A part that is gone was preceded by its object, which has changed.
        for (const auto& [part, sum] : parts)
            if (SumOf(*part) != sum) {
                changes.push_back(path + ": " + part->Description());
                // Stops at the first difference: later parts may have been destroyed with this
                // one, and summing them would read freed memory.
                return;
            }
    }

    std::string path;
    Life life;
    Question isUnchanged;
    std::optional<RecordCopy> record;
    std::vector<std::pair<const Tracked*, std::uint64_t>> parts;
};

ContentWatch::ContentWatch(std::function<Question(Tracked&)> ask) : ask_(std::move(ask)) {
    const auto learn = [this](const std::string& path, Tracked& asset) { Learn(path, asset); };
    detail::VisitLoadedAssets(learn);
    detail::SetAssetVisitor(learn);
}

ContentWatch::~ContentWatch() {
    // The visitor holds this object's address, so it must not outlive the watch.
    detail::SetAssetVisitor({});
}

void ContentWatch::Learn(const std::string& path, Tracked& asset) {
    known_.push_back(std::make_unique<Known>(path, asset, ask_ ? ask_(asset) : Question()));
}

void ContentWatch::Accept() {
    // Accepted entries keep their old snapshots, so a change in them is still reported. With 5
    // entries and firstNew_ at 3, the last two are moved out and learned again; if one of the
    // first three has died, 4 remain and firstNew_ becomes 4.
    const std::vector<std::unique_ptr<Known>> fresh(
        std::make_move_iterator(known_.begin() + static_cast<std::ptrdiff_t>(firstNew_)),
        std::make_move_iterator(known_.end()));
    // Has to come before erase_if, which would otherwise follow the null pointers that the move
    // left behind.
    known_.resize(firstNew_);
    std::erase_if(known_, [](const auto& known) { return !known->life.IsAlive(); });
    for (const auto& known : fresh)
        if (known->life.IsAlive()) Learn(known->path, *known->life.Owner());
    firstNew_ = known_.size();
}

std::vector<std::string> ContentWatch::FindChanges() const {
    std::vector<std::string> changes;
    for (const auto& known : known_) known->AddChanges(changes);
    return changes;
}

}  // namespace engine
