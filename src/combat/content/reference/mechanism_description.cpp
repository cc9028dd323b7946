/*
 * Writes the reference of mechanism texts: for each id a title line with the number of values,
 * then one indented line for each value that is read. DescribeMechanisms takes ids from the
 * catalog and from the enemy trait rows and calls Describe for each source of their class.
 * Describe merges families that have one row for the id into a shared TextDescription and prints
 * the rows of other families apart. The content checker searches the result by title and
 * indentation, so a change of layout has to be made there too.
 */
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/reference/mechanism_families.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/base/format.h"

#include <map>

namespace game {
namespace {

struct KindOfValue {
    ReadAs as;
    const char* text;
};
constexpr KindOfValue kKinds[] = {
    {ReadAs::Number, "number"},
    {ReadAs::NonNegativeNumber, "number, 0 or more"},
    {ReadAs::PositiveNumber, "number above 0"},
    {ReadAs::Integer, "whole number"},
    {ReadAs::NonNegativeInteger, "whole number, 0 or more"},
    {ReadAs::PositiveInteger, "whole number, 1 or more"},
    {ReadAs::Rounded, "number, rounded"},
    {ReadAs::Truncated, "number, fraction dropped"},
    {ReadAs::Text, "text"},
};

// For these types a written negative is an error instead of being raised to the limit.
bool IsBelowZeroRefused(ReadAs as) {
    return as == ReadAs::NonNegativeInteger || as == ReadAs::PositiveInteger ||
           as == ReadAs::NonNegativeNumber || as == ReadAs::PositiveNumber;
}

std::string TypeAndBounds(const MechanismFamily& family, const MechanismRead& read) {
    std::string text;
    for (const KindOfValue& kind : kKinds)
        if (kind.as == read.as) text = kind.text;
    const auto [least, most] = family.LimitsOf(read);
    // A least of 0 is left out where the type already says "0 or more" or stricter. On a plain
    // number it is told, because a written -2 is silently raised to 0; a least of 1 on "0 or more"
    // is told as well.
    const bool hasLeast =
        read.as != ReadAs::Text && least > -kNoLimit && !(least <= 0 && IsBelowZeroRefused(read.as));
    const auto number = [](double value) { return ToText(static_cast<float>(value)); };
    if (hasLeast && most < kNoLimit)
        text += ", kept within " + number(least) + " and " + number(most);
    else if (hasLeast)
        text += ", at least " + number(least) + " whatever is written";
    if (read.isOptional) text += "; left out: " + number(read.otherwise);
    return text;
}

// All that is known of one id and one of its texts.
class TextDescription {
public:
    void Add(const MechanismFamily& family, const MechanismRow& row) {
        isKnown_ = true;
        // The list has to suit every family added, so the largest least and the smallest most win.
        // A negative most means no upper limit: "2 or more" joined with "1 to 4" gives "2 to 4".
        least_ = std::max(least_, row.count.least);
        if (row.count.most >= 0) most_ = most_ < 0 ? row.count.most : std::min(most_, row.count.most);
        for (const MechanismRead& read : row.reads) {
            // An unnamed value asks for a list that reaches it, just as reading does: position 3
            // raises the least to 4.
            if (read.name.empty()) least_ = std::max(least_, read.position + 1);
            lines_.emplace(read.position, Format("  {0}  {1}  ({2})\n", read.position,
                                                 family.Describe(row, read), TypeAndBounds(family, read)));
        }
    }
    bool IsKnown() const { return isKnown_; }
    std::string Text(std::string_view id, std::string_view field) const {
        std::string text = Format("{0} {1}: {2}\n", id, field, Count());
        for (const auto& [position, line] : lines_) text += line;
        return text;
    }

private:
    std::string Count() const {
        // Asked first, as an empty list would otherwise read "exactly 0". The next test can't
        // match an unlimited count, since most_ is then -1 and least_ is never below 0.
        if (most_ == 0) return "must be empty";
        if (most_ == least_) return Format("exactly {0}", most_);
        if (most_ > 0) return Format("{0} to {1}", least_, most_);
        return least_ > 0       ? Format("at least {0}", least_)
               : lines_.empty() ? "nothing is read"
                                : "may be empty";
    }

    bool isKnown_ = false;
    std::int32_t least_ = 0, most_ = -1;
    // Sorted by position whatever the order of the reads. Two families that read the same position
    // keep a line each, in the order they were added.
    std::multimap<std::int32_t, std::string> lines_;
};

// Rows of one id and family that differ in length are alternatives, each described on its own.
std::string Describe(std::string_view id, const MechanismSource& source) {
    TextDescription common;
    std::string alternatives;
    for (const MechanismFamily* family : source.families()) {
        std::vector<const MechanismRow*> rows = family->Rows();
        std::erase_if(rows, [&](const MechanismRow* row) {
            return std::find(row->ids.begin(), row->ids.end(), id) == row->ids.end();
        });
        // A family without a row for the id adds nothing, and one with several goes to the
        // alternatives.
        if (rows.size() == 1) common.Add(*family, *rows[0]);
        if (rows.size() < 2) continue;
        for (const MechanismRow* row : rows) {
            TextDescription alternative;
            alternative.Add(*family, *row);
            alternatives += alternative.Text(id, source.field);
        }
    }
    if (common.IsKnown()) return common.Text(id, source.field) + alternatives;
    // A tower without tag rows gets no TagParams line at all, while other texts without a row
    // still get a line that says so.
    if (!alternatives.empty() || source.field == "TagParams") return alternatives;
    const bool isObstacle = source.className == "ObstacleDataSO";
    return Format("{0} {1}: {2}\n", id, source.field, isObstacle ? "must be empty" : "nothing is read");
}

}  // namespace

std::string DescribeMechanisms() {
    std::string text =
        "Values stand between semicolons, each as type,value: \"float,1.5;int,3\". Positions count from "
        "0.\n\n";
    const auto describe = [&](std::string_view id, std::string_view className) {
        for (const MechanismSource& source : MechanismSources())
            if (source.className == className) text += Describe(id, source);
    };
    // The class follows from the first letter, with anything but T and P taken as an obstacle, so
    // an id must not be empty.
    for (const std::string_view id : CombatContentDefinitionCatalog::AllContentIds())
        describe(id, id[0] == 'T' ? "TowerDataSO" : id[0] == 'P' ? "GeneDataSO" : "ObstacleDataSO");
    // Trait ids come from the rows, and only the first id of a row is described. BuffParams has no
    // entry although it shares the table, so the checker finds no "Wanted" words for it.
    for (const MechanismSource& source : MechanismSources())
        if (source.className == "EnemyTag" && source.field == "Params")
            for (const MechanismFamily* family : source.families())
                for (const MechanismRow* row : family->Rows()) text += Describe(row->ids[0], source);
    return text;
}

}  // namespace game
