/*
 * Reads the program's arguments in one pass from left to right, and writes the help text. A few
 * options are handled here and the others go to sandbox::Args, together with a supplier that
 * fetches a value on demand. The supplier moves the loop's own position, so a value taken from the
 * next argument is not read again as an option.
 */
#include "qv-native/command_line.hpp"

#include <string_view>

namespace qv_native {

std::expected<CommandLine, std::string> parse_args(std::span<const std::string> arguments) {
    CommandLine line;
    for (std::size_t next = 0; next < arguments.size();) {
        const std::string& argument = arguments[next++];
        if (!argument.starts_with("--")) {
            // The first plain argument wins; later ones are ignored.
            if (!line.archive) line.archive = argument;
            continue;
        }
        const auto equals = argument.find('=');
        const auto name = argument.substr(0, equals);

        // The text after "=", else the next argument.
        const sandbox::Args::Value value = [&]() -> std::expected<std::string, std::string> {
            // Only the first "=" splits, so a value may contain more of them.
            if (equals != argument.npos) return argument.substr(equals + 1);
            if (next < arguments.size()) return arguments[next++];
            return std::unexpected(name + " needs a value");
        };

        if (name == "--help") {
            // Returns at once, so mistakes after --help go unreported.
            line.help = true;
            return line;
        }
        if (name == "--no-log") {
            line.no_log = true;
        } else if (name == "--adapter" || name == "--display-rate") {
            auto text = value();
            if (!text) return std::unexpected(text.error());
            (name == "--adapter" ? line.adapter : line.display_rate) = std::move(*text);
        } else {
            const auto taken = line.args.take(name, value);
            if (!taken) return std::unexpected(taken.error());
            // False means that the table does not know the name either.
            if (!*taken) return std::unexpected("unknown option " + argument);
        }
    }
    return line;
}

std::string help() {
    return "Usage: qv-native [options] [archive.ark to list]\n\n" + sandbox::describe_player_options() +
           "  --display-rate RATE      pictures a second: original (30), match (the monitor), uncapped, or a number\n"
           "  --adapter WHICH          the graphics card: auto, part of its name, or its number in the printed list\n"
           "  --no-log                 write no session log\n\n"
           "For work on the engine, see ARCHITECTURE.md:\n" +
           sandbox::name_other_options();
}

}  // namespace qv_native
