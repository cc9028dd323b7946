#pragma once

#include "combat/content/reader/mechanism_row.h"
#include "engine/base/numbers.h"

#include <algorithm>
#include <optional>

namespace game {

// A field that is kept within limits also where no value fills it.
struct FieldLimit {
    std::string_view part, field;
    double least = -kNoLimit, most = kNoLimit;
    void (*apply)(void* record, double least, double most) = nullptr;
};
template <auto First, auto... Rest>
constexpr FieldLimit Limit(double least, double most = kNoLimit) {
    const auto read = detail::Read<First, Rest...>(0, ReadAs::Number);
    return {read.part, read.field, least, most, [](void* record, double lowest, double highest) {
                using Record = decltype(detail::OwnerOf(First));
                auto& field = detail::Follow<First, Rest...>(*static_cast<Record*>(record));
                const double limited = Clamp(static_cast<double>(field), lowest, highest);
                field = static_cast<std::remove_reference_t<decltype(field)>>(limited);
            }};
}

// What is the same for all rows of a family.
struct MechanismFamilyTraits {
    // As the printed table calls it: "laser".
    std::string_view title;
    // Failures write its fields as "WeightPerStep".
    bool hasCapitalNames = false;
    // No field that is read ends below this.
    double least = -kNoLimit;
    std::vector<FieldLimit> limits = {};
};

// "toxic acid pool" for "ToxicAcidPool" and "toxicAcidPool".
std::string WordsOf(std::string_view name);

struct MechanismFault {
    // None when the list as a whole is too short or too long.
    std::optional<std::int32_t> position;
    std::string message;
};

// One family of configurations, whatever its record is.
class MechanismFamily {
public:
    explicit MechanismFamily(MechanismFamilyTraits traits) : traits_(std::move(traits)) {}
    virtual ~MechanismFamily() = default;
    MechanismFamily(const MechanismFamily&) = delete;
    MechanismFamily& operator=(const MechanismFamily&) = delete;

    const MechanismFamilyTraits& Traits() const { return traits_; }
    // The row for a list of this length, null when the family doesn't know the id.
    virtual const MechanismRow* TryFindRow(std::string_view id, std::size_t valueCount) const = 0;
    virtual std::vector<const MechanismRow*> Rows() const = 0;
    // What the value is, for those who write content: "explosion: radius".
    virtual std::string Describe(const MechanismRow& row, const MechanismRead& read) const;

    // Everything that is wrong with the list, not just what reading would stumble over first.
    std::vector<MechanismFault> Check(std::string_view id, MechanismValues values) const;
    // The limits of what the value becomes.
    std::pair<double, double> LimitsOf(const MechanismRead& read) const;

protected:
    // `record` already holds the row's fixed values.
    void Fill(const MechanismRow& row, std::string_view id, MechanismValues values, void* record) const;

    void KeepLimits(void* record) const;

private:
    ReadValue Read(std::string_view id, MechanismValues values, const MechanismRead& read) const;

    MechanismFamilyTraits traits_;
};

template <class Record>
class MechanismTable final : public MechanismFamily {
public:
    using Row = MechanismRowOf<Record>;
    using Finish = void (*)(Record& record);
    using Description = std::string (*)(const Record& fixed, const MechanismRead& read);

    // `finish` works out what depends on several fields. `describe` knows more of a value than its field's
    // name.
    MechanismTable(MechanismFamilyTraits traits, std::vector<Row> rows, Finish finish = nullptr,
                   Description describe = nullptr)
        : MechanismFamily(std::move(traits)), rows_(std::move(rows)), finish_(finish), describe_(describe) {}

    // None for an id that the family doesn't know. A list that doesn't fit is an argument error.
    std::optional<Record> TryRead(std::string_view id, MechanismValues values) const {
        const Row* row = FindRow(id, values.size());
        if (!row) return {};
        Record record = row->fixed;
        Fill(*row, id, values, &record);
        if constexpr (requires { record.contentId = id; }) record.contentId = id;
        if (finish_) finish_(record);
        return record;
    }
    // Like TryRead, with an empty record for none: for sets that may hold nothing.
    Record ReadOrEmpty(std::string_view id, MechanismValues values) const {
        return TryRead(id, values).value_or(Record{});
    }

    // What the content has whatever its values are, such as its kind. Null for an id that the family doesn't
    // know.
    const Record* TryFindFixed(std::string_view id) const {
        const Row* row = FindRow(id, 0);
        return row ? &row->fixed : nullptr;
    }

    // A record made by hand, with its fields kept within the family's limits.
    Record Limited(Record record) const {
        KeepLimits(&record);
        return record;
    }

    const MechanismRow* TryFindRow(std::string_view id, std::size_t valueCount) const override {
        return FindRow(id, valueCount);
    }
    std::vector<const MechanismRow*> Rows() const override {
        std::vector<const MechanismRow*> all;
        for (const Row& row : rows_) all.push_back(&row);
        return all;
    }
    std::string Describe(const MechanismRow& row, const MechanismRead& read) const override {
        return describe_ ? describe_(static_cast<const Row&>(row).fixed, read)
                         : MechanismFamily::Describe(row, read);
    }

private:
    // An id may have several rows, for lists of different lengths: the first that takes the list, else the
    // last.
    const Row* FindRow(std::string_view id, std::size_t valueCount) const {
        const Row* found = nullptr;
        for (const Row& row : rows_) {
            if (std::find(row.ids.begin(), row.ids.end(), id) == row.ids.end()) continue;
            found = &row;
            const auto count = static_cast<std::int32_t>(valueCount);
            if (count >= row.count.least && (row.count.most < 0 || count <= row.count.most)) break;
        }
        return found;
    }

    std::vector<Row> rows_;
    Finish finish_;
    Description describe_;
};

}  // namespace game
