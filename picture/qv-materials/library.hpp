#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-materials/cxf.hpp"
#include "qv-materials/irds.hpp"
#include "qv-materials/rdhs.hpp"

namespace qv_materials {

// A pair of shaders in a library. It borrows from the library.
struct ShaderRef {
    const cxf::Cxf* cxf = nullptr;
    const cxf::Block* block = nullptr;

    std::span<const std::uint8_t> vs_code() const { return cxf->code(block->vertex); }
    std::span<const std::uint8_t> ps_code() const { return cxf->code(block->pixel); }
};

// All materials of one archive. It is filled once and then only read; what it hands out lives as long as it stays where
// it is.
class Library {
public:
    enum class Kind : std::uint8_t { Irds, Rdhs, Cxf };

    // Where something lies: the index of a record, and the index inside it.
    using Place = std::pair<std::size_t, std::size_t>;

    struct Failure {
        std::uint32_t entry = 0;  // the hash under which the archive lists it
        Kind kind = Kind::Irds;
        std::string text;
    };

    // Takes every material record of an archive. What cannot be read is left out: see `errors`.
    static Library from_ark(const qv_assets::ark::ArkSource& archive);

    void add(Kind kind, std::uint32_t entry, std::vector<std::uint8_t> bytes);

    struct FoundShader {
        ShaderRef shader;
        bool is_variant = false;
    };
    // The shader of this name, or rather its variant when there is one: "3wall" for "0wall" and variant 3. Only the
    // last digit of the variant counts.
    std::optional<FoundShader> shader(std::string_view name, std::uint8_t variant) const;

    const rdhs::Block* schema(std::string_view name) const;                 // null when there is none
    const irds::Record* record(std::uint32_t hash) const;                   // the first one, or null
    std::vector<const irds::Record*> candidates(std::uint32_t hash) const;  // all of them, in the order added

    // Of things that exist twice the first one counts.
    std::vector<irds::Irds> irds;
    std::vector<rdhs::Rdhs> rdhs;
    std::vector<cxf::Cxf> cxf;
    std::vector<Failure> errors;
    std::uint32_t repeated_records = 0;                   // materials whose hash was there before
    std::uint32_t differing_records = 0;                  // those among them that are not the same as the first
    std::uint32_t differing_shaders = 0;                  // shaders whose name was there before, with other code
    std::map<std::uint32_t, std::vector<Place>> records;  // by the material's hash
    std::map<std::string, Place, std::less<>> shaders;    // by name
    std::map<std::string, Place, std::less<>> schemas;    // by the shader's name

private:
    void file(irds::Irds record);
    void file(rdhs::Rdhs record);
    void file(cxf::Cxf record);
};

}  // namespace qv_materials
