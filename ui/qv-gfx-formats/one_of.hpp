#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>
#include <utility>
#include <variant>

namespace qv_gfx_formats {

namespace one_of_detail {

// Records of more than a few plain bytes lie behind a pointer.
template <typename Record>
using Held = std::conditional_t<std::is_trivially_copyable_v<Record> && sizeof(Record) <= 8, Record,
                                std::shared_ptr<const Record>>;

template <typename Record>
constexpr bool is_shared = !std::is_same_v<Held<Record>, Record>;

}  // namespace one_of_detail

// One record of several kinds, never changed after it was read. A list of them takes little more than its records do,
// although some kinds are large and rare, and a large record can be kept without copying it.
template <typename... Records>
class OneOf {
public:
    OneOf() = default;
    template <typename Record>
    requires(std::is_same_v<std::remove_cvref_t<Record>, Records> || ...) OneOf(Record&& record)
        : held_(hold(std::forward<Record>(record))) {}

    // The record if it is of this kind.
    template <typename Record>
    const Record* as() const {
        const auto* held = std::get_if<one_of_detail::Held<Record>>(&held_);
        if constexpr (one_of_detail::is_shared<Record>)
            return held ? held->get() : nullptr;
        else
            return held;
    }
    template <typename Record>
    std::shared_ptr<const Record> share() const {
        const auto* held = std::get_if<std::shared_ptr<const Record>>(&held_);
        return held ? *held : nullptr;
    }
    std::size_t kind() const { return held_.index(); }  // in the order of the kinds

private:
    template <typename Record>
    static auto hold(Record&& record) {
        using Plain = std::remove_cvref_t<Record>;
        if constexpr (one_of_detail::is_shared<Plain>)
            return std::make_shared<const Plain>(std::forward<Record>(record));
        else
            return record;
    }

    std::variant<one_of_detail::Held<Records>...> held_;
};

}  // namespace qv_gfx_formats
