#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// Chooses the GPU that the game is drawn with. It works on plain descriptions.
namespace qv_display {

enum class Kind : std::uint8_t { Discrete, Integrated, Virtual, Cpu, Other };
enum class Api : std::uint8_t { Vulkan, Dx12, Metal, Gl, WebGpu, Other };

// One adapter, as one graphics interface shows it. Its index is its place in the list.
struct AdapterDesc {
    std::string name;
    std::string driver;  // name and version
    std::uint32_t vendor = 0;
    bool compatible = true;  // can show pictures in the window
    Kind kind = Kind::Other;
    Api api = Api::Other;

    Kind effective_kind() const;       // software renderers are `Cpu` whatever they say of themselves
    std::pair<int, int> rank() const;  // the smaller, the better
    std::string line() const;
};

std::string_view name_of(Kind kind);
std::string_view name_of(Api api);

std::vector<std::string> listing(std::span<const AdapterDesc> adapters);  // one line each, with its index

// What the user asks for.
struct Pref {
    struct Auto {
        bool operator==(const Auto&) const = default;
    };
    struct Name {  // part of an adapter's name, in any case
        std::string text;
        bool operator==(const Name&) const = default;
    };
    struct Index {
        std::uint64_t index = 0;
        bool operator==(const Index&) const = default;
    };

    std::variant<Auto, Name, Index> wish;

    bool operator==(const Pref&) const = default;
    static Pref parse(std::string_view text);
    static Pref from_sources(const std::optional<std::string>& first, const std::optional<std::string>& second);
};

std::string debug(const Pref& preference);

enum class SelectError { Empty, NoneCompatible };
std::string_view name_of(SelectError error);

struct Selection {
    std::size_t index = 0;
    std::string report;  // one line: which, and why
};

// A wish that cannot be met is told in the report, and the best adapter is taken instead.
std::expected<Selection, SelectError> select(std::span<const AdapterDesc> adapters, const Pref& preference);

}  // namespace qv_display
