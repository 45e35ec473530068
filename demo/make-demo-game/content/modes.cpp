/*
 * Fills the resident archive with the parameter texts of the game modes, of the trucks and the
 * helicopter, of the opponents and of wrecks. One function for each subject returns a list of
 * groups, each a directory with its entries; small helpers make the groups that several modes
 * share. text_of() or long_text_of() turns such a list into text, and add_modes() stores it under
 * its path. The functions share no changing state, but some names and numbers have to agree
 * between them, such as the helicopter's file and the numbering of scores.
 */
#include <algorithm>
#include <cmath>
#include <string>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/params.hpp"

// The rules of every game mode, and what the computer's drivers reach in them on the demo's track.
namespace demo {

namespace {

using Groups = std::vector<ParameterGroup>;

// These texts quote only what needs it: the engine finds one of them by its "Type = Race;".
std::string text_of(const std::string& directory, const Groups& groups) {
    // Digits, spaces and dots are no letters, so 'Race' becomes Race, while 'Time Trial' and
    // 'HelicopterTemplate.params' keep their quotes.
    const auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const Bytes quoted = params::write(directory, groups);
    std::string text;
    for (auto rest = quoted.begin(); rest != quoted.end();) {
        // At a quote, this looks ahead over the letters that follow; they are a word if the next
        // character is a quote again. Otherwise one character is copied and the search goes on
        // behind it. A closing quote is tried in the same way, and stays unless letters alone and
        // another quote follow it.
        const auto end = *rest == '\'' ? std::find_if_not(rest + 1, quoted.end(), is_letter) : rest;
        const bool is_word = end != rest && end != quoted.end() && *end == '\'';
        text.append(is_word ? rest + 1 : rest, is_word ? end : rest + 1);
        // Behind a word this also skips its closing quote, which would otherwise be taken for an
        // opening one.
        rest = is_word ? end + 1 : rest + 1;
    }
    return text;
}

// The settings of power plays have no place of their own: the engine looks into every long text for them.
std::string long_text_of(const std::string& directory, const Groups& groups) {
    // Whole comment lines are added until the text is long enough, so it may end a little above
    // this size. A text that has it already stays as it is.
    constexpr std::size_t shortest = 3000;
    std::string text = text_of(directory, groups);
    while (text.size() < shortest) text += "# The engine finds these settings in texts of 3000 bytes and more.\n";
    return text;
}

ParameterGroup mode(const std::string& type) {
    return {"Game Mode", {{"Type", type}}};
}

ParameterGroup players(int most) {
    return {"Players", {{"Max players", most}, {"Fill remaining slots with dummy players", false}}};
}

// The number is part of the group's name, so each ranking of a mode needs one of its own, counted
// from 0.
ParameterGroup ranking(int number, const std::string& key, bool highest_first) {
    return {"Logic/Ranking/Ranking " + std::to_string(number),
            {{"Rank By", key}, {"Sort By", highest_first ? "Highest First" : "Lowest First"}}};
}

// Copies the lists one behind the other. Groups of the same name are not merged.
Groups joined(std::initializer_list<Groups> parts) {
    Groups all;
    for (const Groups& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

// ---- Races ----

// What fills the power bar.
Groups power_scoring() {
    // Drifting, jumping and drafting each have a switch of their own besides the general one in
    // the first group.
    return {
        {"Scoring", {{"Power enabled", true}}},
        {"Scoring/Drifting",
         {{"Power enabled", true},
          {"Speed in mph (min)", 30},
          {"Angle in degrees (min)", 10},
          {"Drifting Power Per Meter", 0.07},
          {"Drifting Power Per Meter Increase Multi", 0.0012},
          {"Drifting Power Per Meter Increase Power", 1.9}}},
        {"Scoring/Jumping",
         {{"Power enabled", true},
          {"Power per second (min)", 10},
          {"Power per second (max)", 25},
          {"Speed in mph (min)", 40},
          {"Speed in mph (max)", 120}}},
        {"Scoring/Drafting",
         {{"Power enabled", true},
          {"Power per second (min)", 5},
          {"Power per second (max)", 20},
          {"Distance from opponent (min)", 1},
          {"Distance from opponent (max)", 30},
          {"Half Cone angle (deg)", 15},
          {"Speed in mph (min)", 60},
          {"Time in secs (min)", 3},
          {"Debounce Time", 0.2}}},
        {"Scoring/NearMiss/Environmental", {{"Power awarded", 5}}},
    };
}

// Three of the texts in add_modes() are made from this: quickrace, champrace and finalchamprace. A
// change here reaches each of them.
Groups race() {
    return joined({{mode("Race"),
                    players(8),
                    {"Logic/Laps", {{"Override Default Number of Laps", false}, {"Number of Laps", 3}}},
                    {"Logic/EndGame", {{"End Condition Laps", true}}},
                    {"Logic/TriggeredPowerPlay", {{"Enabled", true}}},
                    ranking(0, "Distance Raced", true)},
                   power_scoring()});
}

Groups elimination() {
    Groups groups = {
        mode("Elimination"),
        players(8),
        {"Logic/EndGame",
         {{"End Condition Elimination", true},
          {"End Condition Last x Num Player", true},
          {"Num Players To End Race", 1}}},
        {"Logic/Elimination", {{"Delay before player is eliminated", 1}}},
        {"Logic/Elimination/Time Based", {{"Enabled", true}, {"Start Time Delay", 5}}},
        ranking(0, "Disqualified", false),
        ranking(1, "Distance Raced", true),
    };
    // The fifth group above, "Logic/Elimination/Time Based". A group put in before it would shift
    // this number, and the times would land in the wrong place.
    std::vector<ParameterEntry>& times = groups[4].entries;
    // Seven eliminations leave one of eight players, which is the number that ends the race. The
    // first time is 30 and the other six are 20, which makes 150 together.
    for (int i = 1; i <= 7; ++i) times.push_back({"Elimination Time " + std::to_string(i), i == 1 ? 30 : 20});
    return groups;
}

Groups time_trial() {
    // The single lap is set over the default, so the total race time by which this mode ranks is
    // the time of one lap; opponents() works out the time to beat for the same distance.
    return {mode("Time Trial"),
            players(1),
            {"Logic/Laps", {{"Override Default Number of Laps", true}, {"Number of Laps", 1}}},
            {"Logic/EndGame", {{"End Condition Laps", true}}},
            ranking(0, "Total Race Time", false)};
}

// ---- Survival ----

Groups survival() {
    // Eight trucks at equal steps of 180: the first at 100, the second at 280, the last at 100 + 7
    // * 180 = 1360.
    const auto trucks = [] {
        ParameterGroup group = {"Nemesis/Demolition", {}};
        for (int i = 0; i < 8; ++i)
            group.entries.push_back({std::to_string(i) + " Initial distance from racing line", 100 + 180 * i});
        return group;
    };
    // A wrecked car goes on behind the next truck, which may be a long way ahead: this has to cost more than braking.
    ParameterGroup wreck = {
        "WreckSequence",
        {{"Wreck time in seconds", 2}, {"Wreck time for AI in seconds", 2}, {"Post-crash rolling start speed", 20}}};
    // The same scale for each of the eight places, so being ahead or behind does not change how
    // long a wreck takes.
    for (int place = 1; place <= 8; ++place)
        wreck.entries.push_back({"Wreck time scale for Position " + std::to_string(place), 1});
    // Two things limit a game here: three lives, and a countdown that starts at 60 and gets more
    // time with each truck overtaken.
    return {
        mode("Survival"),
        players(1),
        {"Logic/Lives",
         {{"Enabled", true},
          {"Starting Number of Lives", 3},
          {"Show Damage Critical Message", true},
          {"Show DNF If Out Of Lives", false}}},
        {"Logic/Lives/Sudden Death",
         {{"Disable Component When Countdown Time Left", true}, {"Maximum Sudden Death Duration", 1}}},
        {"Logic/Countdown", {{"Enabled", true}, {"Initial Countdown", 60}}},
        {"Logic/Countdown/Truck Overtake",
         {{"Enabled", true},
          {"Time Increase Per Overtake", 10},
          {"Percentage Time Award Reduction", 0.9},
          {"Round time up to nearest", 1}}},
        {"Logic/EndGame", {{"Wait Time Before Ending Game", 2}}},
        {"Scoring/TrucksOvertaken",
         {{"Enabled (Score)", true}, {"Base Value", 1000}, {"Per Overtake Increase (multiple of base value)", 0.1}}},
        {"Scoring/DistanceRaced", {{"Enabled (Score)", true}, {"Earn X Score", 10}, {"Every Y Meters", 100}}},
        trucks(),
        wreck,
    };
}

Groups truck() {
    // An overtake adds one level and a wreck takes one away. The speedup starts at 1 and grows by
    // 0.075 for each level, so it meets its limit of 1.3 after four levels, as 4 * 0.075 = 0.3.
    return {
        {"cNemesisLevelComponent/Trucks Overtake", {{"Level Increase Per Overtake", 1}}},
        {"cNemesisLevelComponent/Player Wrecked", {{"Levels To Lose When Player Wrecked", 1}}},
        {"cNemesisLevelComponent/Player Max Speed Adjust", {{"80 MPH Percentage", 0.9}, {"160 MPH Percentage", 1.3}}},
        {"cNemesisTruckAIComponent",
         {{"Drive Speed", 55},
          {"Slowdown multiplier", 0.6},
          {"Initial Speedup multiplier", 1},
          {"Per Level Speedup multiplier increase", 0.075},
          {"Max Speedup multiplier", 1.3}}}};
}

// ---- Helicopter ----

constexpr const char* helicopter_file = "HelicopterTemplate.params";

Groups helicopter_mode(const std::string& type) {
    // Compared letter by letter: a type spelled in another way gets the rules of the air strike.
    const bool is_revenge = type == "Air Revenge";
    // One table serves both modes. What follows is_revenge is the power bar with its missile
    // waves, and the end of the game when the helicopter is destroyed; running out of lives ends
    // either mode. Selection0 names the text that add_modes() stores as
    // "nemesis/helicoptertemplate", so the two have to change together.
    return {
        mode(type),
        players(1),
        {"Nemesis", {{"Selection0", helicopter_file}}},
        {"Logic/Lives", {{"Enabled", true}, {"Starting Number of Lives", 3}, {"Show Damage Critical Message", true}}},
        {"Logic/EndGame",
         {{"End Condition Lives", true},
          {"End Condition Nemesis Destroyed", is_revenge},
          {"Wait Time Before Ending Game", 3}}},
        {"Logic/PowerBar", {{"Enabled", is_revenge}}},
        {"Logic/PowerBar/MissileWave", {{"Enabled", is_revenge}, {"Missile Dodge", 4}, {"Perfect Wave Bonus", 20}}},
        {"Logic/PowerBar/Wrecked", {{"Lose All Power if Wrecked", true}}},
        {"Scoring/MissileWave",
         {{"Enabled", true},
          {"Score for SURVIVED", 100},
          {"Score for GOOD", 250},
          {"Score for PERFECT", 500},
          {"Average speed (bad)", 50},
          {"Average speed (good)", 80}}},
        {"Scoring/Combo",
         {{"Actions per level", 3},
          {"multiplier - level 1", 1},
          {"multiplier - level 2", 1.5},
          {"multiplier - level 3", 2},
          {"multiplier - level 4", 3}}},
        {"Scoring/HelicopterDestroyed", {{"Enabled (Score)", false}}},
    };
}

// How the helicopter flies and throws. In an air revenge it can be hit back.
Groups helicopter(const std::string& root, bool is_revenge) {
    // The root comes first in each name, which lets the settings for both modes stand in one text
    // without clashing.
    const std::string missile = root + "/cNemesisThrowDebrisComponent/Release Mechanics/ReleaseMechanicMissile";
    const std::string flight = root + "/cNemesisHelicopterAIComponent";
    const std::string level = root + "/cNemesisLevelComponent";
    // A life of 16 lasts for sixteen power plays of level one, at a damage of 1, or four of level
    // two, at 4. With rising difficulty the missiles in a salvo go from 3 to 8 while the time
    // between salvos falls from 8 to 5. The 20 and the 180 that close these two curves are the
    // same numbers as the highest level and the time until it in "LinearTime", further down. A
    // wreck costs two levels here, where a truck's costs one.
    return {
        {root + "/cNemesisPlayerTriggerableComponent",
         {{"HelicopterLife", 16},
          {"DamageForLevelOnePowerplay", 1},
          {"DamageForLevelTwoPowerplay", 4},
          {"IsDestroyable", is_revenge}}},
        {missile,
         {{"Seconds for the Missile to Explode infront of player", 1},
          {"Reaction Time", 1.5},
          {"Player Attacking Chopper Enabled", is_revenge}}},
        {missile + "/Difficulty",
         {{"NumberToThrowGraph", ParameterCurve{"NumToThrow", "Ordinate", {3, 5, 8}, 20}},
          {"TimingBetweenSalvosGraph", ParameterCurve{"Time", "Ordinate", {8, 6, 5}, 180}}}},
        // A missile flies to where the car will be in a second: it misses a car that swerves.
        {missile + "/Collisions", {{"Radius", 2}, {"Radius for Minor", 2}}},
        {missile + "/BeforePlayer",
         {{"Number of Missiles Before Player as Ratio", 0.3}, {"Range of Time Before Player", 1.25}}},
        {root + "/cNemesisThrowDebrisComponent/MissileDamageVsSpeed",
         {{"RadiusVsSpeed Multiplier", std::vector<double>{1.2, 1, 0.6}}}},
        {level + "/Helicopter Wave", {{"Enabled", true}, {"Waves per Level", 2}}},
        {level + "/LinearTime", {{"Enabled", true}, {"Max Level", 20}, {"Time Until Max Level", 180}}},
        {level + "/Player Wrecked", {{"Levels To Lose When Player Wrecked", 2}}},
        {flight, {{"Target Distance Interpolation", 0.07}}},
        {flight + "/States/Raining Death", {{"Minimum Target Distance", 50}, {"Maximum Target Distance", 100}}},
        {flight + "/Height", {{"Vehicle Height", 8}}},
        {root + "/cNemesisAirEngineComponent/Movement/Velocity",
         {{"Time To Get To Target", 0.35}, {"Max Velocity", 150}}},
        {root + "/cNemesisTriggerableComponent/Minimum Time",
         {{"Min Time Before Triggerable", 5}, {"Wait Time After Respots", 4}}},
    };
}

// ---- What the opponents reach on the track ----

// One entry for each place, from the best score down by equal steps.
std::vector<ParameterEntry> scores(int first_number, const std::string& name, int best) {
    std::vector<ParameterEntry> entries;
    // Eight entries, as many as a race has players.
    for (int player = 1; player <= 8; ++player) {
        // The caller picks the first number so that one stays free for an entry of its own, see
        // opponents().
        const std::string number = std::to_string(first_number + player - 1);
        // The number is filled up with zeros to three digits, as in "001;"; one of four digits
        // would make the count of zeros wrap around. The score is multiplied before it is divided,
        // so that whole numbers lose nothing too early: a best of 24000 gives 24000, 21000 and so
        // on down to 3000.
        entries.push_back(
            {std::string(3 - number.size(), '0') + number + ";" + name + " Score for player " + std::to_string(player),
             best * (9 - player) / 8});
    }
    return entries;
}

Groups opponents() {
    constexpr float good_speed = 35;  // m/s, round the lap from a standing start
    // Follows the track, so a longer lap gives more time: 2100 m would give 60 s. It is rounded to
    // whole seconds.
    const double best_lap = std::round(lap_length() / good_speed);
    // Puts one more entry behind the scores. Its number need not be the highest, as it is part of
    // the entry's name.
    const auto with = [](std::vector<ParameterEntry> entries, ParameterEntry last) {
        entries.push_back(std::move(last));
        return entries;
    };
    // The numbers in front of the names must not meet within a group. Survival's scores take 001
    // to 008, which leaves 000 for the episode; those of the air strike start at 0 and take 000 to
    // 007, which leaves 008 for the randomness.
    return {
        {"DCB/TimeTrial",
         {{"000;Time difference for last AI vs DCB", ParameterCurve{"Abscissa", "Ordinate", {14, 10, 6}, 1}},
          {"001;Time trial max randomness (in seconds)", 1.5},
          {"002;Time to beat in Season Mode (in seconds)", best_lap}}},
        {"DCB/Survival", {{"000;Survival max randomness (in points)", 500}}},
        {"DCB/Survival/Scores1", scores(1, "Survival", 24000)},
        {"DCB/Survival/Scores2", with(scores(1, "Survival", 30000), {"000;Episode where this scores apply", 1})},
        {"DCB/AirStrike", with(scores(0, "Air Strike", 8000), {"008;Air Strike max randomness (in points)", 300})},
        {"DCB/AirRevenge",
         {{"000;Air Revenge  times vs DCB", ParameterCurve{"Abscissa", "Ordinate", {60, 45, 30}, 1}},
          {"001;Air Revenge max randomness (in seconds)", 5},
          {"002;Air Revenge Time to beat in Season Mode (in seconds)", 90}}},
        {"AI/PowerplayChances", {{"Default Min Skill Chances", 0.1}, {"Default Max Skill Chances", 0.5}}},
    };
}

// With this text, hits wreck the player's car in a survival. What it leaves out are the engine's own values; with these
// alone a wreck would hardly spin or roll over, and after a slow or a head-on crash it would just stop.
Groups wrecks() {
    // This and the next entry go into each slide and each roll below, so that slow and head-on
    // crashes set them off too.
    const ParameterEntry after_slow_crash = {"Triggering linear speed fraction minimum", 0};
    const ParameterEntry after_head_on_crash = {"Triggering collision - Head-on", true};
    Groups groups = {{"Common", {{"Centre of mass.y", 0.6}}}};
    // The three slides are alike, and so are the three rolls; whichever of them is used, the wreck
    // has the same force.
    for (const std::string number : {"1", "2", "3"}) {
        const std::string slide = "Collision yaw and slide " + number, roll = "Collision roll " + number;
        groups.push_back(
            {slide, {{"Initial yaw revs", 0.8}, {"Slide speed", 25}, after_slow_crash, after_head_on_crash}});
        // The limit is above the initial turns of the slide, 1 against 0.8, and in the same way
        // 2.5 against 2.2 for the roll. A stronger spin needs a higher limit as well.
        groups.push_back({slide + "/RevLimits", {{"Initial value.y", 1}, {"Final value.y", 1}}});
        groups.push_back(
            {roll, {{"Initial roll revs", 2.2}, {"Launch angle", 60}, after_slow_crash, after_head_on_crash}});
        groups.push_back({roll + "/RevLimits", {{"Initial value.z", 2.5}, {"Final value.z", 2.5}}});
    }
    return groups;
}

}  // namespace

void add_modes(Game& game) {
    auto& resident = game.archives[resident_archive];
    // For texts below "gamelogic/"; the path comes without its ending.
    const auto add = [&](const std::string& path, const std::string& text) {
        resident.push_back({"gamelogic/" + path + ".params", to_bytes(text)});
    };
    // The same rules as the next two, but long enough for the engine to find the settings of power
    // plays in them.
    add("gamemodes/quickrace", long_text_of("/RaceSetup", race()));
    add("gamemodes/champrace", text_of("/RaceSetup", race()));
    add("gamemodes/finalchamprace", text_of("/RaceSetup", race()));
    add("gamemodes/elimination", text_of("/RaceSetup", elimination()));
    add("gamemodes/timetrial", text_of("/RaceSetup", time_trial()));
    add("gamemodes/nemesis", text_of("/RaceSetup", survival()));
    add("gamemodes/helicoptersurvival", text_of("/RaceSetup", helicopter_mode("Air Strike")));
    add("gamemodes/helicopterrevenge", text_of("/RaceSetup", helicopter_mode("Air Revenge")));

    add("nemesis/trucktemplate", text_of("/GameLogic/Nemesis/TruckTemplate", truck()));
    // Both helicopters share one text, and the first part of the group names keeps them apart. The
    // names have to be those that the engine looks for in each mode.
    add("nemesis/helicoptertemplate", text_of("/GameLogic/Nemesis", joined({helicopter("HelicopterSurvival", false),
                                                                            helicopter("HelicopterRevenge", true)})));
    // The path contains the level's name, so these results belong to this one track. The text is
    // long because it has the chances of power plays.
    add("tracks/" + std::string(first_level) + "/params/racesetupoverlay_a",
        long_text_of("/RaceSetupOverlay", opponents()));

    // Stored as params::write() gives it, with its quotes, and outside "gamelogic/", so it does
    // not go through add().
    resident.push_back(
        {"vehicles/crashstate/generic.params", params::write("/Vehicles/CrashState/Config/Generic", wrecks())});
}

}  // namespace demo
