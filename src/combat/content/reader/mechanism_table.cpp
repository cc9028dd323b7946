/*
 * Turns a list of content values into the fields of a record by following the reads of a row, and
 * runs the same reads again to list what is wrong. Fill checks the length of the list, then takes
 * each read through Read, clamping, conversion and storing, and ends with the family's limits.
 * Check shares Read with Fill but catches each Error, so its messages are those that reading
 * throws. LimitsOf joins the bounds that Fill and KeepLimits apply.
 */
#include "combat/content/reader/mechanism_table.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace game {

std::string MechanismRead::FailureName(bool isCapital) const {
    if (name.empty()) return "value" + std::to_string(position);
    std::string written(name);
    if (isCapital) written.replace(0, 1, ToUpper(written.substr(0, 1)));
    return written;
}

ReadValue MechanismFamily::Read(std::string_view id, MechanismValues values,
                                const MechanismRead& read) const {
    const bool isMissing = static_cast<std::size_t>(read.position) >= values.size();
    // A present value still goes through the reader even when the read is optional. Fill clamps,
    // converts and stores the fallback like a written value.
    if (read.isOptional && isMissing) return {read.otherwise};
    // Rows of unnamed values ask for no count as a whole: each value asks that the list reaches to it.
    const CombatConfigurationReader reader(id, values, read.name.empty() ? read.position + 1 : 0);
    const std::string field = read.FailureName(traits_.hasCapitalNames);
    const std::int32_t at = read.position;
    const auto number = [](float value) { return ReadValue{static_cast<double>(value)}; };
    const auto whole = [](std::int32_t value) { return ReadValue{static_cast<double>(value)}; };
    switch (read.as) {
        case ReadAs::Number: return number(reader.Number(at, field));
        case ReadAs::NonNegativeNumber: return number(reader.NonNegativeNumber(at, field));
        case ReadAs::PositiveNumber: return number(reader.PositiveNumber(at, field));
        case ReadAs::Integer: return whole(reader.Integer(at, field));
        case ReadAs::NonNegativeInteger: return whole(reader.NonNegativeInteger(at, field));
        case ReadAs::PositiveInteger: return whole(reader.PositiveInteger(at, field));
        case ReadAs::Rounded: return whole(RoundToInt(reader.Number(at, field)));
        case ReadAs::Truncated: return whole(ToInt32(static_cast<double>(reader.Number(at, field))));
        case ReadAs::Text: return {0, reader.Text(at, field)};
    }
    return {};
}

void MechanismFamily::Fill(const MechanismRow& row, std::string_view id, MechanismValues values,
                           void* record) const {
    // Built for its check of the count alone. It comes before the first store, so a list of the
    // wrong length leaves the record as it was.
    const CombatConfigurationReader countCheck(id, values, row.count.least, row.count.most);
    for (const MechanismRead& read : row.reads) {
        ReadValue value = Read(id, values, read);
        // Clamping comes before convert, so these bounds are in the units of the written value,
        // while KeepLimits works on the stored field. With a family least of 0 and none on the
        // read, a written -3 reaches convert as 0.
        value.number = Clamp(value.number, std::max(read.least, traits_.least), read.most);
        if (read.convert) value.number = static_cast<double>(read.convert(static_cast<float>(value.number)));
        read.store(record, value);
    }
    KeepLimits(record);
}

void MechanismFamily::KeepLimits(void* record) const {
    for (const FieldLimit& limit : traits_.limits) limit.apply(record, limit.least, limit.most);
}

std::string WordsOf(std::string_view name) {
    std::string words;
    for (const char letter : name) {
        // Each capital starts a word of its own: "maxHP" becomes "max h p".
        const bool isCapital = letter >= 'A' && letter <= 'Z';
        if (isCapital && !words.empty()) words += ' ';
        words += isCapital ? static_cast<char>(letter - 'A' + 'a') : letter;
    }
    return words;
}

std::string MechanismFamily::Describe(const MechanismRow&, const MechanismRead& read) const {
    return std::string(traits_.title) + ": " + WordsOf(read.field);
}

std::pair<double, double> MechanismFamily::LimitsOf(const MechanismRead& read) const {
    // Bounds only ever narrow: a read kept within 0 and 100 and a field limit of 1 to 50 give 1 to
    // 50.
    double least = std::max(read.least, traits_.least), most = read.most;
    for (const FieldLimit& limit : traits_.limits) {
        if (limit.field != read.field || limit.part != read.part) continue;
        least = std::max(least, limit.least);
        most = std::min(most, limit.most);
    }
    return {least, most};
}

std::vector<MechanismFault> MechanismFamily::Check(std::string_view id, MechanismValues values) const {
    const MechanismRow* row = TryFindRow(id, values.size());
    // An unknown id is no fault here; callers find that out through TryFindRow.
    if (!row) return {};
    std::vector<MechanismFault> faults;
    const auto check = [&](std::optional<std::int32_t> position, auto&& look) {
        try {
            look();
        } catch (const Error& failure) {
            faults.push_back({position, failure.Message()});
        }
    };
    check({}, [&] { CombatConfigurationReader(id, values, row->count.least, row->count.most); });
    // A short list says so once, not for each value that it lacks.
    if (!faults.empty()) return faults;
    // Each read has its own try, so one bad value doesn't hide the next. Results are dropped:
    // nothing is converted or stored, and the table's finish doesn't run.
    for (const MechanismRead& read : row->reads) check(read.position, [&] { Read(id, values, read); });
    return faults;
}

}  // namespace game
