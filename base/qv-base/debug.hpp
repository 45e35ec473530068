#pragma once

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>

// Values as reports and logs show them, so that a text cannot be taken for a number or an absent value for an empty
// one: 3, 1.0, true, "a \"quoted\" text", 'c', Some(3), None, [1, 2], (1, "two"), Size { width: 4, height: 3 }.
//
// A type of another library takes part by having its own `std::string debug(const Type&)` in its namespace.
namespace qv_base {

std::string debug_text(std::string_view text);
std::string debug_character(char32_t character);
std::string debug_number(float value);  // with an exponent below 0.0001 and from 1e16 on: "1e-5"
std::string debug_number(double value);

struct DebugField {
    std::string_view name;
    std::string value;  // in debug form
};
std::string debug_record(std::string_view type, std::initializer_list<DebugField> fields);

template <typename T>
std::string debug(const T& value) {
    if constexpr (std::same_as<T, bool>) {
        return value ? "true" : "false";
    } else if constexpr (std::same_as<T, char> || std::same_as<T, char32_t>) {
        return debug_character(static_cast<char32_t>(value));
    } else if constexpr (std::integral<T>) {
        return std::to_string(value);
    } else if constexpr (std::floating_point<T>) {
        return debug_number(value);
    } else if constexpr (std::convertible_to<const T&, std::string_view>) {
        return debug_text(value);
    } else if constexpr (requires { value.has_value(); }) {
        return value.has_value() ? "Some(" + debug(*value) + ")" : "None";
    } else if constexpr (requires { value.begin() != value.end(); }) {
        static_assert(!std::same_as<std::remove_cvref_t<decltype(*value.begin())>, T>,
                      "a path is not a list; give its text");
        std::string list;
        for (const auto& element : value) list += (list.empty() ? "" : ", ") + debug(element);
        return "[" + list + "]";
    } else {
        std::string list;
        const auto append = [&](const auto& element) { list += (list.empty() ? "" : ", ") + debug(element); };
        std::apply([&](const auto&... elements) { (append(elements), ...); }, value);
        return "(" + list + ")";
    }
}

}  // namespace qv_base
