/*
 * Reads environment variables as text or as numbers; a lookup asks the system anew at each call,
 * so nothing is remembered between calls.
 */
#include "qv-world/switches.hpp"

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-system/system.hpp"

namespace qv_world {

bool switches::is_set(const char* name) {
    return qv_system::environment(name).has_value();
}

std::optional<std::string> switches::text(const char* name) {
    auto text = qv_system::environment(name);
    return text && qv_base::is_utf8(*text) ? text : std::nullopt;
}

std::optional<float> switches::number(const char* name) {
    const auto text = qv_system::environment(name);
    return text ? qv_base::parse_f32(*text) : std::nullopt;
}

std::vector<float> switches::numbers_in(std::string_view text, Blanks blanks) {
    std::vector<float> numbers;
    for (const std::string_view piece : qv_base::split(text, ',')) {
        const auto number = qv_base::parse_f32(blanks == Blanks::Allowed ? qv_base::trim(piece) : piece);
        // A piece that is no number leaves no gap: "1,x,3" gives two numbers, and a caller who
        // wants exactly three then gets nothing.
        if (number) numbers.push_back(*number);
    }
    return numbers;
}

std::vector<float> switches::numbers(const char* name, Blanks blanks) {
    const auto text = qv_system::environment(name);
    return text ? numbers_in(*text, blanks) : std::vector<float>();
}

}  // namespace qv_world
