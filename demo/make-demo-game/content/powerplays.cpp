/*
 * Gathers the demo's power plays and writes them out twice over, as definitions for the power play
 * archive and as bodies, triggers and tags for the level's own. One pass over the plays flattens
 * their lists into shared ones, and only then are the files written, since each holds the entries
 * of both plays. A separate helper builds the effects of a timeline that swaps one model for
 * another.
 */
#include "make-demo-game/content/powerplays.hpp"

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/town.hpp"
#include "writers/scenery.hpp"

namespace demo {

namespace {

// The two must be different vectors, as insert may not read from the one that it grows.
template <typename T>
void append(std::vector<T>& all, const std::vector<T>& more) {
    all.insert(all.end(), more.begin(), more.end());
}

// The box's event becomes the trigger's id, which ties the two together. Only the first half
// extent goes into the scale, so the others make no difference here.
powerplay::Trigger trigger_of(const EventBox& box, const powerplay::PowerPlay& play) {
    return {.id = box.event,
            .powerplay = play.id,
            .timelines = play.timelines,
            .position = box.center,
            .scale = box.half_extents[0]};
}

}  // namespace

// With an end of 4, the first event and the first two models run from 0 to 4, and the last event
// and the third model from 4 to 5. Events and model effects both use the stage's name, so they
// refer to the same thing.
std::vector<powerplay::Effect> in_stages(const Stage& before, const Stage& moving, const Stage& after, float end,
                                         const std::vector<powerplay::Effect>& others) {
    constexpr int event = 2, model = 5;
    const float last = end + 1;
    const auto change = [](const std::string& what, const Stage& stage) {
        return std::vector{powerplay::event(what, {{"Model0", stage.name}})};
    };
    std::vector<powerplay::Effect> effects = {
        {.name = "begin", .type = event, .start = 0, .end = end, .more = change("HidePreTimelineModels", before)},
        {.name = before.model, .type = model, .start = 0, .end = end, .event = before.name},
        {.name = moving.model, .type = model, .start = 0, .end = end, .event = moving.name}};
    append(effects, others);
    effects.push_back(
        {.name = "end", .type = event, .start = end, .end = last, .more = change("ShowPostTimelineModels", after)});
    effects.push_back({.name = after.model, .type = model, .start = end, .end = last, .event = after.name});
    return effects;
}

void add_powerplays(Game& game) {
    std::vector<powerplay::PowerPlay> plays;
    std::vector<powerplay::Trigger> triggers;
    std::vector<powerplay::PlacedModel> placed;
    std::vector<EventBox> boxes;
    std::vector<Blast> blasts;
    std::vector<AnimatedModel> models;
    auto& archive = game.archives[powerplay_archive];
    // The order counts: the gas tank has to come first, because plays.front() is taken for it
    // below.
    for (const PowerPlayContent& content : {falling_gas_tank(), swinging_crane()}) {
        plays.push_back(content.play);
        for (const EventBox& box : content.triggers) triggers.push_back(trigger_of(box, content.play));
        append(placed, content.placed);
        append(boxes, content.triggers);
        append(blasts, content.blasts);
        append(models, content.models);
        append(archive, content.entries);
    }

    const std::string level = first_level;
    const std::string folder = "environments/levels/" + level + "/";
    // This refers into the vector, so no play may be added from here on. Its timelines must not be
    // empty either, as the first one is used below.
    const powerplay::PowerPlay& tank = plays.front();
    archive.push_back({folder + "subtracks/a/" + level + ".powerplays", powerplay::definitions(plays)});
    archive.push_back({folder + level + "_powerplayinfo.dat", powerplay::placed_models(placed)});
    archive.push_back({folder + level + "_collision_tl.xml",
                       powerplay::collision_timelines({{"barrel", tank.timelines.front(), 10}})});

    auto& level_entries = game.archives[level_archive(level)];
    // These are the same boxes that the triggers were made from, so the event numbers agree in
    // both files.
    level_entries.push_back(
        {"subtracks/a/" + level + ".hkpps", powerplay_bodies(boxes, blasts, models), Packing::lzss});
    level_entries.push_back(
        {level + ".highlighttags", highlight_tags({{"gas_tank_tag", "explosion", tank.id, tank.position}})});
    level_entries.push_back({"subtracks/a/" + level + ".triggers", powerplay::triggers(triggers)});
}

}  // namespace demo
