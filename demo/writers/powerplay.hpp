#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "writers/route.hpp"
#include "writers/xml.hpp"

// The files of a level's power plays. Names refer to each other by their hashes, which the writers fill in.
namespace demo::powerplay {

// What a timeline does from one moment to another.
struct Effect {
    std::string name;
    int type;                           // 4 plays another timeline, 5 shows a model, 9 pushes, 13 marks a dangerous box
    float start, end;                   // s
    Point position = {};                // within the power play
    std::string event = {};             // events name the model by it; the name of a push's area
    float stretch = 1;                  // it takes so many times its own time
    std::vector<XmlElement> more = {};  // what the type needs
};
struct Timeline {
    std::string id;
    float seconds;
    std::vector<Effect> effects;
    bool looping = false;
};
Bytes timeline(const Timeline& timeline);

struct PowerPlay {
    std::string id;
    std::string title;  // as players read it
    Point position;
    std::vector<std::string> timelines;  // their paths without ".xml"
    int power_level = 1;                 // 1 to 3: how full the power bar must be
    bool repeatable = false;
    bool changes_route = false;
};
Bytes definitions(const std::vector<PowerPlay>& plays);  // .powerplays

// Where drivers can set off a power play.
struct Trigger {
    std::string id;
    std::string powerplay;
    std::vector<std::string> timelines;
    Point position;
    float scale = 1;
    bool enabled = true;
    bool automatic = false;  // goes off when a car comes
};
Bytes triggers(const std::vector<Trigger>& triggers);

// A model that stands in the level before its power play is set off, or from then on.
struct PlacedModel {
    std::string name;
    Point position;
    bool before;
    std::uint32_t subtracks = 1;  // a bit for each letter, "a" the lowest
};
Bytes placed_models(const std::vector<PlacedModel>& models);  // _powerplayinfo.dat

// What plays when a car hits an object.
struct CollisionTimeline {
    std::string object;
    std::string timeline;
    float magnitude;  // of the collision that it takes
    bool single_use = true;
};
Bytes collision_timelines(const std::vector<CollisionTimeline>& timelines);

// Something that an effect tells when it starts, such as {"HidePreTimelineModels", {{"Model0", "tower"}}}.
XmlElement event(const std::string& type, const std::vector<std::pair<std::string, std::string>>& params = {});

// Four rows as elements: three axes and a position.
XmlElement matrix(const std::string& name, Point position);

}  // namespace demo::powerplay
