/*
 * Turns the results of trials into text for the console. Describe words a single trial, choosing
 * the form by which members its JSON has, while Tabulate sorts all runs into groups by player,
 * map, weapon and the like and prints averages for each. The groups hold pointers into the
 * caller's trials and copy no result. WarningTally stands apart and gathers warnings from the
 * logs, by text and seed.
 */
#include "report.h"

#include "engine/base/format.h"

#include <algorithm>
#include <sstream>

namespace game::autoplay {
namespace {

using engine::Format;
using engine::JsonValue;
using Runs = std::vector<const JsonValue*>;

// Other trials may give results without the members that Row and StrongestSource follow unchecked,
// so this must be asked first.
bool IsRun(const JsonValue& result) {
    return result.Find("cleared") != nullptr;
}

std::string Columns(const std::string& name, std::initializer_list<std::string> cells) {
    constexpr std::size_t kNameWidth = 22, kCellWidth = 9;
    // The min keeps the unsigned difference from wrapping. A name longer than its column isn't
    // cut, but pushes the rest of the line to the right.
    std::string line = name + std::string(kNameWidth - std::min(kNameWidth, name.size()), ' ');
    for (const std::string& cell : cells)
        line += std::string(kCellWidth - std::min(kCellWidth, cell.size()), ' ') + cell;
    return line + "  ";
}

// Needs at least one run, since it divides by their number; Tabulate makes a group only when it
// adds a run to it. Four runs that cleared 12, 12, 12 and 8 rounds, three of them won, give 75 %,
// an average of 11.0 and the tail 8×1 12×3.
std::string Row(const std::string& name, const Runs& runs) {
    std::map<int, int> lastRounds;
    double wins = 0, cleared = 0, crystals = 0;
    for (const JsonValue* run : runs) {
        wins += run->Find("won")->AsBool();
        cleared += run->Find("cleared")->AsDouble();
        crystals += run->Find("crystals")->AsDouble();
        ++lastRounds[run->Find("cleared")->AsInt32()];
    }
    const auto count = static_cast<double>(runs.size());
    std::string row = Columns(name, {Format("{0}", runs.size()), Format("{0:0} %", 100 * wins / count),
                                     Format("{0:0.0}", cleared / count), Format("{0:0}", crystals / count)});
    for (const auto& [round, times] : lastRounds) row += Format(" {0}×{1}", round, times);
    return row + '\n';
}

std::string StrongestSource(const JsonValue& run) {
    const auto& sources = run.Find("damage")->Members();
    // Of several equal sources the first wins.
    const auto best =
        std::ranges::max_element(sources, {}, [](const auto& each) { return each.value.AsDouble(); });
    return best == sources.end() ? "nobody" : best->name;
}

// Sums up over all trials before dividing, so that fights with little due don't weigh too much. A
// share of 30 for a due of 20 and a share of 10 for a due of 60 make 40 / 80, which is 50 %, and
// not the mean of 150 % and 17 %.
std::string TabulateGuns(const std::vector<Finished>& trials) {
    struct Sum {
        double fights = 0, share = 0, due = 0;
    };
    std::map<std::string, Sum> sums;
    for (const Finished& trial : trials)
        for (const auto& [id, entry] : trial.result.Find("guns")->Members()) {
            sums[id].fights += entry.Find("fights")->AsDouble();
            sums[id].share += entry.Find("share")->AsDouble();
            sums[id].due += entry.Find("due")->AsDouble();
        }
    std::multimap<double, std::string> rows;
    // The negative key puts the strongest gun first, and the multimap keeps guns that have the
    // same ratio.
    for (const auto& [id, sum] : sums)
        rows.emplace(-sum.share / sum.due, Columns(id, {Format("{0:0}", sum.fights),
                                                        Format("{0:0} %", 100 * sum.share / sum.due)}));
    std::string table = Columns("", {"fights", "damage"}) + "(100 % is what its price and rank promise)\n";
    for (const auto& [order, row] : rows) table += row + '\n';
    return table + '\n';
}

}  // namespace

std::string Describe(const Finished& trial) {
    const Options& options = trial.options;
    if (const JsonValue* diary = trial.result.Find("diary")) {
        // A copy, so that the diary can be taken out and printed as plain text; within JSON its
        // line breaks would be escaped.
        JsonValue figures = trial.result;
        figures.Remove("diary");
        return Format("seed {0}: {1}\n{2}", options.seed, engine::WriteJson(figures), diary->AsText());
    }
    if (!IsRun(trial.result)) return Format("seed {0}: {1}", options.seed, engine::WriteJson(trial.result));
    return Format("seed {0}, {1}, {2}, {3}, {4}, tier {5}: {6}, {7} rounds cleared, most damage by {8}",
                  options.seed, options.player, options.map, options.weapon, options.mode, options.tier,
                  trial.result.Find("won")->AsBool() ? "won" : "not won",
                  trial.result.Find("cleared")->AsInt32(), StrongestSource(trial.result));
}

std::string Tabulate(const std::vector<Finished>& trials) {
    // One for each entry of names below, and the last for the tokens; a new entry needs a larger
    // array and moves the 6.
    std::map<std::string, Runs> groups[7];
    for (const auto& [options, result] : trials) {
        if (!IsRun(result)) continue;
        // The tier gets two digits because the map sorts by text: otherwise tier 10 would come
        // before tier 2.
        const std::string names[] = {options.player,
                                     options.map,
                                     options.weapon,
                                     options.mode,
                                     Format("tier {0:00}", std::stoi(options.tier)),
                                     options.family};
        for (std::size_t kind = 0; kind < std::size(names); ++kind)
            groups[kind][names[kind]].push_back(&result);
        // A run counts once under each token listed, so the rows of this group may add up to more
        // than all runs.
        for (const JsonValue& token : result.Find("tokens")->Items())
            groups[6][token.AsText()].push_back(&result);
    }
    if (groups[0].empty()) return {};
    std::string table = Columns("", {"runs", "won", "cleared", "crystals"}) + " rounds cleared × runs\n";
    for (const auto& kind : groups) {
        // Where all runs share one map, its single row would only repeat the totals. The players'
        // group is printed even then, so that the totals appear at least once.
        if (kind.size() < 2 && &kind != &groups[0]) continue;
        for (const auto& [name, runs] : kind) table += Row(name, runs);
        table += '\n';
    }
    // The first trial speaks for all, since Supervise derives them from the same options. There is
    // one, or the groups would have been empty.
    return trials.front().options.showsGuns ? table + TabulateGuns(trials) : table;
}

// Has no lock of its own; Supervise calls it while holding the output lock. The whole line is the
// key, so warnings that differ in a single number are listed apart.
void WarningTally::Add(std::uint32_t seed, const std::string& log) {
    std::istringstream lines(log);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("[Warning] ")) seedsByText_[line].insert(seed);
}

std::string WarningTally::Describe() const {
    std::string text;
    for (const auto& [warning, seeds] : seedsByText_)
        text += Format("{0} ({1} trials, first with seed {2})\n", warning, seeds.size(), *seeds.begin());
    return text;
}

}  // namespace game::autoplay
