/*
 * Checks the pictures that the models behind the menus show. The first part builds texture
 * containers in memory and asks a Bank which one a texture comes from, which GPU slots models
 * share and what a written DDS file holds. The second part feeds small grey videos and a main menu
 * to a card feed, and checks which picture each card gets. Colours serve as labels throughout: a
 * red or grey value tells where a picture came from.
 */
#include "qv-menu/cards.hpp"

#include <gmock/gmock.h>

#include "make-demo-game/content/content.hpp"
#include "qv-assets/texture.hpp"
#include "qv-menu/textures.hpp"
#include "writers/archive.hpp"
#include "writers/models.hpp"
#include "writers/video.hpp"

namespace qv_menu {
namespace {

using qv_world::Image;
using testing::ElementsAre;

// ---- Textures

demo::ArchiveEntry container(const std::string& path,
                             const std::vector<std::pair<std::string, std::uint8_t>>& textures) {
    std::vector<demo::textures::Texture> all;
    for (const auto& [name, red] : textures) {
        // A single pixel is enough, as only its red value is compared.
        const demo::Picture picture = {1, 1, {{red, 0, 0, 255}}};
        all.push_back({demo::models::material_hash(name), name, demo::textures::dds(picture, demo::Pixels::plain)});
    }
    return {path, demo::textures::container(all)};
}

// Goes through Bank::dds, so a texture that is not found is also added to the bank's missing list.
// Plain pixels are stored as blue, green, red, alpha, which puts red at index 2.
std::optional<int> red_of(Bank& bank, const std::string& name) {
    const auto file = bank.dds(demo::models::material_hash(name));
    if (!file) return std::nullopt;
    return qv_assets::texture::Dds::parse(*file)->payload[2];
}

TEST(MenuTextures, ACarLooksIntoItsContainersInOrder) {
    // Red is the container's place in the search order, and each name but the last also stands in
    // the next container. A wrong order would show at once: "race" would give 3 instead of 2.
    const demo::Bytes file =
        demo::archive::write({container("vehicles/frontend/bodies/a/a.textures", {{"own", 1}}),
                              container("vehicles/bodies/a/a.textures", {{"own", 2}, {"race", 2}}),
                              container("vehicles/bodies/a/a_whls.textures", {{"race", 3}, {"wheel", 3}}),
                              container("vehicles/generic/textures/generic.textures", {{"wheel", 4}, {"glass", 4}}),
                              container("ui/frontend/models/fe_merged.textures", {{"glass", 5}, {"common", 5}})});
    const auto archive = *qv_assets::ark::MemArk::create(file);
    Containers cache;
    Bank bank = Bank::open(archive, cache, "vehicles/frontend/bodies/a/a", true);
    EXPECT_EQ(red_of(bank, "own"), 1);
    EXPECT_EQ(red_of(bank, "race"), 2);
    EXPECT_EQ(red_of(bank, "wheel"), 3);
    EXPECT_EQ(red_of(bank, "glass"), 4);
    EXPECT_EQ(red_of(bank, "common"), 5);
    EXPECT_EQ(bank.hash_of("GLASS"), demo::models::material_hash("glass"));
    // Case is ignored but blanks are not.
    EXPECT_FALSE(bank.hash_of("glass "));

    EXPECT_FALSE(red_of(bank, "none"));
    EXPECT_FALSE(red_of(bank, "none"));
    // Both failed requests for "none" count, as the list is not cleared of duplicates.
    EXPECT_EQ(bank.missing().size(), 2u);

    // The archive has no container for this path, yet the bank opens. The cache still holds the
    // common set from the first bank, but this one was opened without it, so "common" can come
    // only from the override and "glass" is not found.
    Bank room = Bank::open(archive, cache, "ui/frontend/models/room", false,
                           {{demo::models::material_hash("common"), dds_bgra8(1, 1, std::array<std::uint8_t, 4>{9})}});
    EXPECT_EQ(red_of(room, "common"), 9);  // a picture that takes its place
    EXPECT_FALSE(red_of(room, "glass"));
}

TEST(MenuTextures, ModelsShareWhatTheyHaveInCommon) {
    const demo::Bytes file =
        demo::archive::write({container("ui/frontend/models/room.textures", {{"wall", 1}}),
                              container("ui/frontend/models/hall.textures", {{"wall", 2}}),
                              container("ui/frontend/models/fe_merged.textures", {{"floor", 3}, {"card", 3}})});
    const auto archive = *qv_assets::ark::MemArk::create(file);
    const std::uint32_t wall = demo::models::material_hash("wall"), floor = demo::models::material_hash("floor"),
                        card = demo::models::material_hash("card");
    Containers cache;
    Bank room = Bank::open(archive, cache, "ui/frontend/models/room", true);
    Bank hall = Bank::open(archive, cache, "ui/frontend/models/hall", true);
    // An override without a picture: the texture belongs to this model alone but starts with the
    // container's picture, hence the 3 at the end.
    Bank other_room = Bank::open(archive, cache, "ui/frontend/models/room", true, {{card, {}}});
    // What comes back is the address of a slot for the GPU texture. It is not null even though
    // nothing has been uploaded yet, and equal addresses mean that two models share the slot.
    EXPECT_TRUE(room.uploaded(floor, false));
    EXPECT_EQ(room.uploaded(floor, false), other_room.uploaded(floor, false));
    // The same texture as sRGB needs a slot of its own.
    EXPECT_NE(room.uploaded(floor, false), room.uploaded(floor, true));
    EXPECT_NE(room.uploaded(wall, false), hall.uploaded(wall, false)) << "only the name is the same";
    EXPECT_FALSE(other_room.uploaded(card, false)) << "its picture will change";
    EXPECT_EQ(red_of(other_room, "card"), 3);
}

// Containers of the interface list all their textures, then all again for the full-size images. No entry has an image
// there, but the names count.
TEST(MenuTextures, KnowNamesWhoseImagesAreElsewhere) {
    // The same file serves as the small and as the full-size image, since only the names matter
    // here.
    const auto texture = [](std::string name) {
        const auto file = demo::textures::dds({1, 1, {{1, 2, 3, 4}}}, demo::Pixels::plain);
        return demo::textures::StreamedTexture{{demo::models::material_hash(name), name, file}, file};
    };
    demo::Bytes apart = demo::textures::streamed_container({texture("a"), texture("b")}).container;
    constexpr std::ptrdiff_t entries = 40, entry_size = 64;
    // The second entry starts at byte 40 + 64 = 104 and the third at 168. Swapping them turns the
    // list a, b, a, b into a, a, b, b, so that "b" is no longer in the first half. A reader that
    // stops halfway would not know it.
    const auto second = apart.begin() + entries + entry_size, third = second + entry_size;
    std::swap_ranges(second, third, third);

    const demo::Bytes file = demo::archive::write({{"ui/frontend/models/card.textures", apart}});
    const auto archive = *qv_assets::ark::MemArk::create(file);
    Containers cache;
    const Bank bank = Bank::open(archive, cache, "ui/frontend/models/card", false);
    EXPECT_EQ(bank.hash_of("b"), demo::models::material_hash("b"));
}

TEST(MenuTextures, PicturesBecomeFilesThatTheGameReads) {
    const std::uint8_t pixels[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};  // the last one is no whole pixel
    const auto file = dds_bgra8(2, 1, pixels);
    const auto image = qv_assets::texture::Dds::parse(file);
    ASSERT_TRUE(image);
    EXPECT_EQ(image->width, 2u);
    EXPECT_EQ(image->height, 1u);
    EXPECT_EQ(image->mip_count, 1u);
    EXPECT_EQ(image->format, qv_assets::texture::Format::Bgra8);
    // Red and blue have changed places in both pixels, alpha has stayed, and the ninth byte is
    // gone.
    EXPECT_THAT(image->payload, ElementsAre(3, 2, 1, 4, 7, 6, 5, 8));
}

// ---- Cards

// What the demo game's main menu is made of.
demo::Bytes menu_archive() {
    demo::Game game;
    demo::add_texts(game);
    demo::add_menu_movies(game);
    return demo::archive::write(game.archives[demo::resident_archive]);
}

// Frames in shades of grey.
demo::Bytes video_of(std::initializer_list<std::uint8_t> greys) {
    std::vector<demo::Picture> frames;
    // Each frame has 16 * 16 = 256 pixels of one grey, so reading the first pixel is enough later.
    for (const std::uint8_t grey : greys)
        frames.push_back({16, 16, std::vector<demo::Colour>(256, {grey, grey, grey, 255})});
    return demo::video(frames, 30);
}

// No picture gives -1, which is far enough from the greys in use to fail a comparison without
// reading an empty optional.
int grey_of(const std::optional<Image>& picture) {
    return picture ? picture->rgba.at(0) : -1;
}

TEST(MenuCards, TheChosenEntryShowsItsOwnVideo) {
    // The two greys tell the still for all entries, 50, from the chosen entry's own video, 200.
    const std::map<std::string, demo::Bytes, std::less<>> files = {
        {"Screens/All/FE_MM_Static.bik", video_of({50})}, {"Screens/MainMenu/FE_MM_Generic4.bik", video_of({200})}};
    int reads = 0;
    // The reader refers to the files and the counter above, so both must outlive it.
    Stills stills([&](std::string_view name) -> std::optional<demo::Bytes> {
        ++reads;
        const auto found = files.find(name);
        return found == files.end() ? std::nullopt : std::optional(found->second);
    });
    // "TEXT_SPLIT_SCREEN" has the video 4, "TEXT_HELP" has none.
    const demo::Bytes archive = menu_archive();
    const auto resident = *qv_assets::ark::MemArk::create(archive);
    const qv_frontend::ResidentSource source(resident);
    const auto assets = qv_frontend::Assets::load(source, 0);
    ASSERT_TRUE(assets);
    auto menu = qv_frontend::MainMenu::create(*assets, source, {{"TEXT_HELP", ""}, {"TEXT_SPLIT_SCREEN", ""}});
    ASSERT_TRUE(menu);
    // Entry 1 is now the chosen one; the feed gets a pointer to this menu, which must stay alive
    // while the feed is used.
    menu->select(1);
    const CardFeed feed = card_feed(stills, &*menu);
    const auto card = [](std::size_t item) { return Inst{.slot = Inst::Slot{0, item}}; };
    const qv_frontend::map::Swap video = {.replacement = "a.bik", .bink = true},
                                 movie = {.replacement = "fe_mediamodule03_movie.GFX"},
                                 name = {.replacement = "VehicleSelectName.gfx"};
    // The video format loses a little, so the greys may be off by 2. Card 0 is not chosen and
    // shows the common still.
    EXPECT_NEAR(grey_of(feed(card(0), video)), 50, 2);
    EXPECT_NEAR(grey_of(feed(card(1), video)), 200, 2);
    EXPECT_NEAR(grey_of(feed(card(1), video)), 200, 2);
    // Three pictures needed two reads: the repeated request for card 1 was answered from what was
    // kept.
    EXPECT_EQ(reads, 2);

    const auto chosen = feed(card(1), movie), other = feed(card(0), movie);
    ASSERT_TRUE(chosen && other);
    EXPECT_EQ(chosen->width, 256u);
    // Both cards show the same movie, so the difference must come from the entry: its text and
    // whether it is chosen.
    EXPECT_NE(chosen->rgba, other->rgba);
    // The menu has the entries 0 and 1 only.
    EXPECT_FALSE(feed(card(2), movie));
    EXPECT_FALSE(feed({}, video));  // no card
    // The name's movie is replaced by one fully transparent pixel, even without a card. An empty
    // result would mean that there is no replacement.
    EXPECT_THAT(feed({}, name)->rgba, ElementsAre(0, 0, 0, 0));
    EXPECT_FALSE(card_feed(stills, nullptr)(card(0), movie));
}

TEST(MenuCards, AVideoGivesTheWantedFrameOrItsLast) {
    const demo::Bytes video = video_of({10, 100, 200});
    EXPECT_NEAR(grey_of(bink_frame(video, 1)), 100, 2);
    // A frame far beyond the third gives the last one instead of failing. Without any data there
    // is no picture.
    EXPECT_NEAR(grey_of(bink_frame(video, 1000)), 200, 2);
    EXPECT_FALSE(bink_frame({}, 0));
}

TEST(MenuCards, PicturesHaveStraightAlpha) {
    qv_hud::Canvas canvas(2, 1);
    const float half[] = {0.5f}, full[] = {1};
    // A grey of 0.5 at half cover must come out as 128 with alpha 128. Had its alpha stayed
    // multiplied in, the grey would be about 64.
    canvas.put_row(0, 0, half, {0.5f, 0.5f, 0.5f}, qv_hud::blend_normal);
    // Adding light leaves alpha at 0, yet the red of 255 must survive, so the conversion cannot
    // simply clear pixels without alpha.
    canvas.put_row(1, 0, full, {1, 0, 0}, qv_hud::blend_add);
    EXPECT_THAT(picture_of(canvas).rgba, ElementsAre(128, 128, 128, 128, 255, 0, 0, 0));
    // An untouched canvas gives 2 * 3 * 4 = 24 zeros; its alpha of 0 must not upset the division.
    EXPECT_EQ(picture_of(qv_hud::Canvas(2, 3)).rgba, std::vector<std::uint8_t>(24));
}

}  // namespace
}  // namespace qv_menu
