/*
 * Turns the words of the command line into StartOptions and builds the help text, both from one
 * table. ReadStartOptions looks each option up there and lets the entry's own function check the
 * value and write it into the result. StartHelp lists the same entries, so an option added to the
 * table is understood and explained at once. Unknown options, missing values and values out of
 * range end in ThrowArgument.
 */
#include "app/start_options.h"

#include "engine/base/error.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"

#include <algorithm>
#include <functional>

namespace game {
namespace {

using namespace engine;

// The largest picture that every graphics driver we run on can draw.
constexpr int kLargestSide = 8192;

struct Option {
    const char* name;
    // What follows it; null for a switch.
    const char* value;
    const char* help;
    // Gets the word that follows the option, or an empty string for a switch.
    std::function<void(StartOptions&, const std::string&)> apply;
};

// The name serves only the message. 0 is refused too, so "--frames 0" is an error although 0 is
// the field's default.
int Positive(const std::string& name, std::string_view text) {
    std::int32_t number = 0;
    if (!TryParseDigits(text, number) || number <= 0)
        ThrowArgument(name + " takes a number above 0, not '" + std::string(text) + "'.");
    return number;
}

// Built on the first call and kept until the program ends, so the pointers that ReadStartOptions
// takes into it stay valid.
const std::vector<Option>& Options() {
    static const std::vector<Option> options{
        {"--scene", "NAME", "start with this scene, for example Gallery; Gameplay and Camp end a saved run",
         [](StartOptions& o, const std::string& v) { o.scene = v; }},
        {"--headless", nullptr, "no window; each frame counts as 1/60 s",
         [](StartOptions& o, const std::string&) { o.isHeadless = true; }},
        {"--frames", "N", "end after so many frames",
         [](StartOptions& o, const std::string& v) { o.frames = Positive("--frames", v); }},
        {"--seed", "N", "begin the random generator here, so that a run repeats",
         [](StartOptions& o, const std::string& v) {
             // Read as 64 bits, so that the whole unsigned 32-bit range fits: 4294967295 passes,
             // and 4294967296 is refused instead of wrapping round to 0.
             std::int64_t seed = 0;
             if (!TryParseDigits(v, seed) || seed > 0xFFFFFFFFll)
                 ThrowArgument("--seed takes a whole number up to 4294967295, not '" + v + "'.");
             o.seed = static_cast<std::uint32_t>(seed);
         }},
        {"--screenshot", "FILE.png", "write the last frame's picture",
         [](StartOptions& o, const std::string& v) { o.screenshot = v; }},
        {"--size", "WIDTHxHEIGHT", "of the picture, 1280x720 unless told otherwise",
         [](StartOptions& o, const std::string& v) {
             // "1280x720" gives the two parts 1280 and 720; "1280" and "1x2x3" give one and three
             // and are refused.
             const auto parts = Split(v, "x");
             if (parts.size() != 2)
                 ThrowArgument("--size takes two numbers such as 1280x720, not '" + v + "'.");
             o.width = Positive("--size", parts[0]);
             o.height = Positive("--size", parts[1]);
             // The larger side decides: 8192x8192 passes, 8193x1 doesn't.
             if (std::max(o.width, o.height) > kLargestSide)
                 ThrowArgument("--size takes at most " + std::to_string(kLargestSide) +
                               " pixels a side, not '" + v + "'.");
         }},
        {"--data-dir", "FOLDER", "saves, settings and logs go there",
         [](StartOptions& o, const std::string& v) { o.dataFolder = v; }},
        {"--content-list", "FILE",
         "first look whether the content is whole, by what tools/setup/contents wrote",
         [](StartOptions& o, const std::string& v) { o.contentList = v; }},
        {"--fail-on-error", nullptr, "end with code 1 when an error was logged",
         [](StartOptions& o, const std::string&) { o.failsOnError = true; }},
        {"--verbose", nullptr, "print all that the log file gets, not only warnings and errors",
         [](StartOptions& o, const std::string&) { o.isVerbose = true; }},
        {"--list-mechanisms", nullptr, "print what the mechanism texts of all content mean",
         [](StartOptions& o, const std::string&) { o.listsMechanisms = true; }},
        {"--help", nullptr, "print this", [](StartOptions& o, const std::string&) { o.showsHelp = true; }},
    };
    return options;
}

}  // namespace

StartOptions ReadStartOptions(const std::vector<std::string>& words) {
    // Null when the word is no option. Names are compared by content, since the word is a
    // std::string, and must match whole.
    const auto tryFind = [](const std::string& word) -> const Option* {
        const auto found = std::ranges::find(Options(), word, &Option::name);
        return found == Options().end() ? nullptr : &*found;
    };
    StartOptions options;
    for (std::size_t i = 0; i < words.size(); ++i) {
        const Option* found = tryFind(words[i]);
        if (!found) ThrowArgument("There is no option '" + words[i] + "'; --help lists them.");
        // A script's empty variable must not lead to the player's own saves.
        if (found->value && (i + 1 == words.size() || words[i + 1].empty() || tryFind(words[i + 1])))
            ThrowArgument(words[i] + " needs " + found->value + ".");
        // Taking the value moves i on, so the loop continues behind it: of "--frames 60
        // --headless" it looks at words 0 and 2. The check above makes sure that the word exists.
        // An option given twice keeps its last value.
        found->apply(options, found->value ? words[++i] : std::string());
    }
    return options;
}

std::string StartHelp() {
    std::string text = "wyrmhearth [options]\n";
    for (const Option& option : Options()) {
        std::string line =
            "  " + std::string(option.name) + (option.value ? " " + std::string(option.value) : "");
        // Pads to 28 characters so that the help texts line up, with at least two spaces after a
        // long entry: 12 characters grow to 28, 27 would grow to 29.
        line.resize(std::max<std::size_t>(line.size() + 2, 28), ' ');
        text += line + option.help + "\n";
    }
    return text;
}

}  // namespace game
