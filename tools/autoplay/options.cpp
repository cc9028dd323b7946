/*
 * Turns command line words into Options and back again. Both ways go through one table, which
 * pairs the name of each switch with a pointer to the member that it sets, and the help text is
 * built from the same table. A parent settles what is left to chance with Decided, writes the
 * outcome with WordsOf, and its child reads those words with ReadOptions, so whatever one side
 * writes the other must be able to read.
 */
#include "options.h"

#include "engine/base/error.h"
#include "engine/base/format.h"
#include "engine/base/random.h"

#include <algorithm>
#include <charconv>
#include <variant>

namespace game::autoplay {
namespace {

using Words = std::vector<std::string>;

// The type of the member pointer decides how a switch is read: a bool takes no word after it, a
// number is parsed, a string is kept as it is. Choices may only go with a string member, because
// Decided fetches that alternative from the variant.
struct Switch {
    std::string_view name, meaning;
    std::variant<bool Options::*, int Options::*, std::uint32_t Options::*, std::string Options::*> member;
    // Where it is not empty, these and "any" are all that is allowed.
    Words choices = {};
};

// The order matters beyond the help text: Decided draws for the rows with choices from top to
// bottom, so adding, moving or removing such a row, or changing its choices, can change what an
// old seed stands for.
const std::vector<Switch>& Switches() {
    // Supervise's threads get here at the same time; the language lets just one of them build a
    // local static while the others wait.
    static const std::vector<Switch> switches{
        {"--count", "so many trials, with one seed after the other", &Options::count},
        {"--seed", "the first seed", &Options::seed},
        {"--player", "who plays", &Options::player, {"weak", "middling", "good"}},
        {"--map", "where", &Options::map, {"Forest", "Desert", "Snow", "Crystal"}},
        {"--weapon",
         "with what",
         &Options::weapon,
         {"Gun", "SwordAndShield", "Bow", "Laser", "MagicWand", "Orb", "Shovel", "SledgeHammer"}},
        {"--mode", "by which rules", &Options::mode, {"Standard", "NoConnector", "Pure", "Survivor"}},
        {"--tier",
         "the difficulty",
         &Options::tier,
         {"0", "1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12", "13", "14", "15"}},
        {"--unlocked", "the profile owns all that the camp sells", &Options::isUnlocked},
        {"--gifts", "a run begins with so many units of the whole catalogue, and half as many skills",
         &Options::gifts},
        {"--rounds", "stop after so many rounds; above 12 the run goes on into endless play",
         &Options::rounds},
        {"--language", "of the texts", &Options::language, {"en", "zh-Hans"}},
        {"--family",
         "the player owns its things, is offered its token first, and sticks to it",
         &Options::family,
         {"Blood", "Bullet", "Coating", "Connect", "Defend", "Explosive", "Freeze", "Guard", "Heavy", "Laser",
          "Mana", "Nature", "Poison", "Wealth"}},
        {"--minutes", "of game time for each monkey", &Options::minutes},
        {"--repeats", "runs of a memory trial, kills of a kill trial", &Options::repeats},
        {"--most-runs", "after which a journey gives up", &Options::mostRuns},
        {"--last-run", "with which a journey ends, whatever it still wants", &Options::lastRun},
        {"--other", "another build of this tool, for a repeat trial to compare with", &Options::otherProgram},
        {"--pictures", "a folder for a picture of each phase", &Options::pictures},
        {"--jobs", "trials at once; all cores if left open", &Options::jobs},
        {"--workers", "threads within a trial", &Options::workers},
        {"--verbose", "tell each round", &Options::isVerbose},
        {"--guns", "end with a table of the damage that each gun deals for its price", &Options::showsGuns},
        {"--data-dir", "keep the saves there", &Options::dataFolder},
        {"--here", "play one trial in this process, for a debugger or a profiler", &Options::isChild},
        {"--help", "this text", &Options::showsHelp},
    };
    return switches;
}

void Read(const Switch& option, const std::string& word, std::string& value) {
    // A switch without choices takes any word literally, even "any", which Decided then leaves
    // alone.
    if (!option.choices.empty() && word != "any" && std::ranges::count(option.choices, word) == 0)
        throw engine::Error(engine::ErrorKind::Argument,
                            engine::Format("{0} knows no '{1}'.", option.name, word));
    value = word;
}

// Serves int and std::uint32_t; for a string member the overload above wins, since a plain
// function is preferred to an equally good template.
template <class Number>
void Read(const Switch& option, const std::string& word, Number& value) {
    // The whole word must be used up: "12x" stops at the x and is refused, as are an empty word
    // and a number too big for its type. The test for '-' is there for int, which would otherwise
    // accept "-3".
    const auto [end, failure] = std::from_chars(word.data(), word.data() + word.size(), value);
    if (failure != std::errc() || end != word.data() + word.size() || word.starts_with('-'))
        throw engine::Error(engine::ErrorKind::Argument, engine::Format("{0} needs a number.", option.name));
}

}  // namespace

Options ReadOptions(const Words& words) {
    Options options;
    auto word = words.begin();
    // Only the first word can name the trial; a bare word further on is looked up as a switch and
    // refused. Whether the trial exists is left to main.
    if (word != words.end() && !word->starts_with("--")) options.trial = *word++;
    while (word != words.end()) {
        const auto option = std::ranges::find(Switches(), *word, &Switch::name);
        if (option == Switches().end())
            throw engine::Error(engine::ErrorKind::Argument, "There is no option " + *word + "; see --help.");
        ++word;
        std::visit(
            [&]<class Value>(Value Options::*member) {
                // A bool can only be switched on, and the next word stays for the next round of
                // the loop. For the others a missing word counts as an empty one, which numbers
                // and switches with choices refuse. Where a switch is given twice, the later one
                // wins.
                if constexpr (std::is_same_v<Value, bool>)
                    options.*member = true;
                else
                    Read(*option, word == words.end() ? "" : *word++, options.*member);
            },
            option->member);
    }
    return options;
}

// The trial is written even when it is the default, because ReadOptions looks for it in first
// place. Seed 7 on the map Snow gives runs, --seed, 7, --map, Snow.
Words WordsOf(const Options& options) {
    const Options defaults;
    Words words{options.trial};
    for (const Switch& option : Switches())
        std::visit(
            [&]<class Value>(Value Options::*member) {
                // Leaves the lambda only, and the loop goes on with the next switch. Every bool
                // starts as false, so one that differs is true and its name alone says so.
                if (options.*member == defaults.*member) return;
                words.emplace_back(option.name);
                if constexpr (!std::is_same_v<Value, bool>)
                    words.push_back(engine::Format("{0}", options.*member));
            },
            option.member);
    return words;
}

Options Decided(Options options) {
    engine::Random random(options.seed);
    for (const Switch& option : Switches()) {
        if (option.choices.empty()) continue;
        // Drawn even when the choice is already fixed, so that fixing the map doesn't shift the
        // draws for weapon, mode or tier under the same seed.
        const std::string drawn = random.Pick(option.choices);
        if (std::string& value = options.*std::get<std::string Options::*>(option.member); value == "any")
            value = drawn;
    }
    return options;
}

std::string Help() {
    // Must not be less than the longest name, or the unsigned difference below would wrap. The
    // longest now is --most-runs with 11 letters, which leaves two spaces.
    constexpr std::size_t kNameWidth = 13;
    std::string text =
        "autoplay TRIAL [options] plays the real game without a window, by pointer and keys.\n\n"
        "  runs     whole runs, from the title to the settlement and back to the camp\n"
        "  resume   the same; each checkpoint is also continued in a new process, and must come back as it "
        "was\n"
        "  repeat   the same run with one worker and with eight, and by --other: all must come out the same\n"
        "  monkey   clicks, drags and presses anything, now and then relieved by a player\n"
        "  kill     kills a playing game again and again; the profile must stay whole and no crystal be "
        "lost\n"
        "  journey  from an empty profile, through the tutorial, until everything that the camp has is had\n"
        "  memory   many runs in one process; memory and what is alive must stay level\n\n";
    for (const Switch& option : Switches()) {
        text += engine::Format("  {0}{1}{2}", option.name, std::string(kNameWidth - option.name.size(), ' '),
                               option.meaning);
        for (const std::string& choice : option.choices)
            text += (&choice == &option.choices[0] ? ": " : " ") + choice;
        text += option.choices.empty() ? "\n" : " any\n";
    }
    return text;
}

}  // namespace game::autoplay
