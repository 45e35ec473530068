/*
 * Builds manifests from three small archives, for textures, models and streams, and checks how
 * entries are tied together by the hashes of their paths. Models must find their companions and
 * textures their full-size images; what belongs to nothing is listed as stray, and what cannot be
 * read as a failure. The last test patches archives so that many records share the same bytes, and
 * checks that reading them stays cheap.
 */
#include "qv-assets/level.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"
#include "writers/archive.hpp"
#include "writers/models.hpp"
#include "writers/textures.hpp"

namespace {

using demo::Bytes;
using demo::archive::path_hash;
using qv_assets::ark::Kind;
using qv_assets::ark::MemArk;
using qv_assets::level::Manifest;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

// The archives and the bytes under them are gone when this returns, so the tests look at a
// manifest that has outlived its sources.
Manifest build(const std::vector<demo::ArchiveEntry>& textures, const std::vector<demo::ArchiveEntry>& models,
               const std::vector<demo::ArchiveEntry>& streams) {
    const Bytes files[] = {demo::archive::write(textures), demo::archive::write(models), demo::archive::write(streams)};
    return Manifest::build(*MemArk::create(files[0]), *MemArk::create(files[1]), *MemArk::create(files[2]));
}

TEST(LevelManifest, KnowsModelsAndTheirCompanions) {
    demo::ModelPart wall = {.material = "brick"};
    wall.box({0, 1, 0}, {2, 1, 3});
    const auto streamed = demo::models::write_streamed({wall});
    // "far" and "lost" hold the same bytes and differ just in that the streams have a companion
    // for "far". "bad" is no model, which leaves three of the four.
    const Manifest manifest =
        build({},
              {{"near.model", demo::models::write({wall})},
               {"far.model", streamed.model},
               {"lost.model", streamed.model},
               {"bad.model", demo::to_bytes("no model")}},
              {{"far.model.stream", streamed.companion}, {"what.is.this", demo::to_bytes("twelve bytes and more")}});

    ASSERT_EQ(manifest.models.size(), 3u);
    for (const auto& model : manifest.models) {
        const bool is_near = model.hash == path_hash("near.model");
        EXPECT_EQ(model.location.where == qv_assets::model::StreamLocation::Where::InEntry, is_near);
        EXPECT_EQ(model.companion_exists, model.hash == path_hash("far.model"));
        EXPECT_THAT(model.materials, ElementsAre(demo::models::material_hash("brick")));
        ASSERT_TRUE(model.bounds);
        // box() takes a centre and half the size on each axis: 0 + 2, 1 + 1 and 0 + 3.
        EXPECT_EQ(model.bounds->max, (qv_math::V3{2, 2, 3}));
    }
    // A model that fails is left out of the models and listed here with the reason, without
    // stopping the others.
    EXPECT_THAT(manifest.failures, ElementsAre(Pair(path_hash("bad.model"), "magic @0x0")));
    EXPECT_THAT(manifest.stray, ElementsAre(path_hash("what.is.this")));
}

TEST(LevelManifest, GivesTexturesTheirFullSizeImages) {
    const Bytes small = demo::textures::dds(demo::DdsHeader{}, Bytes(8));
    demo::ByteBuilder streamed_image;
    // In the stream archive the image stands behind its own size.
    streamed_image.u32(static_cast<std::uint32_t>(small.size())).append(small);
    // Two textures are announced with a streamed image each, but the bin below holds one image.
    // "road" comes first and gets it; "wall" is left without a bin, and the manifest reports that
    // the halves do not match.
    const Bytes container =
        demo::textures::streamed_container({{{5, "road", small}, small}, {{6, "wall", small}, small}}).container;
    const Manifest manifest = build({{"level.textures", container}, {"a.txt", demo::to_bytes("text")}}, {},
                                    {{"level.streamtex.000", streamed_image.bytes}});

    EXPECT_THAT(manifest.kinds, UnorderedElementsAre(Pair(path_hash("level.textures"), Kind::Sxet),
                                                     Pair(path_hash("a.txt"), Kind::Text)));
    // Each texture of the container gives two rows: 0 and 1 belong to "road", 2 and 3 to "wall".
    // The stream bin is looked for at the second row of a pair.
    ASSERT_EQ(manifest.textures.size(), 4u);
    EXPECT_EQ(manifest.textures[0].image, 0u);
    EXPECT_EQ(manifest.textures[0].stream_bin, std::nullopt);
    EXPECT_EQ(manifest.textures[1].name, "road");
    EXPECT_EQ(manifest.textures[1].stream_bin, path_hash("level.streamtex.000"));
    EXPECT_EQ(manifest.textures[3].name, "wall");
    EXPECT_EQ(manifest.textures[3].stream_bin, std::nullopt);
    EXPECT_TRUE(manifest.halves_mismatch);
    EXPECT_TRUE(manifest.stray.empty());
}

// Writes the lowest byte first, as load() reads it. Neither checks the range, so the four bytes
// must lie within the file.
void store(Bytes& file, std::size_t at, std::uint32_t word) {
    for (std::size_t i = 0; i < 4; ++i) file[at + i] = static_cast<std::uint8_t>(word >> (8 * i));
}
std::uint32_t load(const Bytes& file, std::size_t at) {
    std::uint32_t word = 0;
    for (std::size_t i = 0; i < 4; ++i) word |= std::uint32_t{file[at + i]} << (8 * i);
    return word;
}

// 500 textures that all show the one image with a name of 40,000 letters.
Bytes one_long_name() {
    const Bytes image = demo::textures::dds(demo::DdsHeader{}, Bytes(8));
    std::vector<demo::textures::Texture> textures(500, {7, "", image});
    textures[0].name = std::string(40'000, 'x');
    Bytes container = demo::textures::container(textures);
    // For 500 textures this is 40 + 32,000 + 16 = 32,056. The directory's entries are 12 bytes
    // long.
    const std::size_t directory = 40 + 64 * textures.size() + 16;
    // Copies the third word of the first entry into all the others, so that their names lead to
    // the same 40,000 letters. A copy of the name for each texture would take 20,000,000 bytes.
    for (std::size_t i = 1; i < textures.size(); ++i)
        store(container, directory + 12 * i + 8, load(container, directory + 8));
    return demo::archive::write({{"names.textures", container}});
}

// 2,000 names for the same container of 200 textures.
Bytes one_container_for_all() {
    const Bytes image = demo::textures::dds(demo::DdsHeader{}, Bytes(8));
    const Bytes container = demo::textures::container(std::vector<demo::textures::Texture>(200, {7, "", image}));
    std::vector<demo::ArchiveEntry> entries(2000, {"a", {}});
    entries.push_back({"a", container});
    Bytes archive = demo::archive::write(entries);
    const std::size_t table = 24, record = 20;
    // The container was added last, so its bytes end the archive and its place follows from the
    // two sizes.
    const auto container_at = static_cast<std::uint32_t>(archive.size() - container.size());
    // Points all 2,001 records at the one container. Read anew for each of them, its 200 textures
    // would become 400,200.
    for (std::size_t i = 0; i < entries.size(); ++i) {
        store(archive, table + record * i + 4, container_at);
        store(archive, table + record * i + 8, static_cast<std::uint32_t>(container.size()));
    }
    return archive;
}

TEST(LevelManifest, StaysSmallWhenEntriesShareWhatTheyHold) {
    for (const Bytes& archive : {one_long_name(), one_container_for_all()}) {
        // One archive plays all three parts. The callback gives true just when textures come out,
        // which tells a cheap reading from an early refusal.
        qv_base::expect_reads_cheaply(archive, [](auto bytes) {
            const auto source = MemArk::create(bytes);
            return source && !Manifest::build(*source, *source, *source).textures.empty();
        });
    }
}

}  // namespace
