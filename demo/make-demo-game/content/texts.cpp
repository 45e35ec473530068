/*
 * Holds the translated texts of the interface and writes them out as one dictionary per language,
 * next to the font library that the movies share. A single table keeps the translations of an
 * identifier side by side, and add_texts reads it column by column. The position of a language in
 * `languages` is also its column in the table, and nothing but that order connects the two.
 */
#include <array>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/screen_sheet.hpp"
#include "writers/dictionary.hpp"

// What menus, results and races say, in the five languages of the game, and the letters that they say it in.
namespace demo {

namespace {

// These serve as file names without their ending, so the spelling, suffix included, ends up in the
// archive. Moving an entry means moving the matching column in the whole table below; adding one
// widens each row by a column.
constexpr std::array languages = {"english_zgzpysr", "french_mfotupz", "german_eenmamx", "spanish_sffryia",
                                  "italian_qlpynl"};

// One row of the table: an identifier, which is the same in each language, and what it reads as in
// each of them.
struct Text {
    const char* identifier;
    // Sized by the list of languages, so a row with too many translations doesn't compile. One
    // with too few does, and leaves null pointers in its last columns, so count them when adding a
    // row.
    std::array<const char*, languages.size()> in;
};
// Columns run English, French, German, Spanish, Italian. Where a language has no wording of its
// own the text is repeated, as with "OPTIONS" in French, since a column can't be left out. The
// suffixes of positions differ by language: first place takes "ST" in English, "ER" in French and
// a plain "." in German, and they are given for places 1 to 8. Episode names have three rows each,
// and the second and third hold the word BLANK in all five columns.
constexpr Text texts[] = {
    // The title and the main menu.
    {"TEXT_SEASON", {"SEASON", "SAISON", "SAISON", "TEMPORADA", "STAGIONE"}},
    {"TEXT_SEASON_HELP",
     {"Win episodes, earn credits, open new cars", "Gagnez les épisodes, débloquez des voitures",
      "Gewinne Episoden und neue Autos", "Gana episodios y nuevos coches", "Vinci episodi e nuove auto"}},
    {"TEXT_QUICKPLAY", {"QUICK RACE", "COURSE RAPIDE", "SCHNELLES RENNEN", "CARRERA RÁPIDA", "GARA VELOCE"}},
    {"TEXT_QUICKPLAY_HELP",
     {"One race, any track", "Une course, au choix", "Ein Rennen, freie Wahl", "Una carrera a tu gusto",
      "Una gara a scelta"}},
    {"TEXT_OPTIONS", {"OPTIONS", "OPTIONS", "OPTIONEN", "OPCIONES", "OPZIONI"}},
    {"TEXT_OPTIONS_HELP",
     {"Picture, graphics card, controllers", "Image, carte graphique, manettes", "Bild, Grafikkarte, Controller",
      "Imagen, tarjeta gráfica, mandos", "Immagine, scheda grafica, controller"}},
    {"TEXT_QUIT", {"QUIT", "QUITTER", "BEENDEN", "SALIR", "ESCI"}},
    {"TEXT_QUIT_HELP",
     {"Leave the game", "Quitter le jeu", "Das Spiel verlassen", "Salir del juego", "Lascia il gioco"}},
    {"TEXT_PRESS_START",
     {"PRESS ENTER OR START", "ENTRÉE OU START", "ENTER ODER START", "PULSA ENTER O START", "PREMI INVIO O START"}},
    {"TEXT_MAIN_MENU", {"MAIN MENU", "MENU PRINCIPAL", "HAUPTMENÜ", "MENÚ PRINCIPAL", "MENU PRINCIPALE"}},
    // Prompts and titles of the lists.
    {"TEXT_SELECT", {"SELECT", "CHOISIR", "WÄHLEN", "ELEGIR", "SCEGLI"}},
    {"TEXT_BACK", {"BACK", "RETOUR", "ZURÜCK", "ATRÁS", "INDIETRO"}},
    {"TEXT_CHOOSE_NEXT_EPISODE",
     {"CHOOSE AN EPISODE", "CHOISISSEZ UN ÉPISODE", "EPISODE WÄHLEN", "ELIGE UN EPISODIO", "SCEGLI UN EPISODIO"}},
    {"TEXT_CHOOSE_GAMEMODE",
     {"CHOOSE A MODE", "CHOISISSEZ UN MODE", "MODUS WÄHLEN", "ELIGE UN MODO", "SCEGLI UNA MODALITÀ"}},
    {"TEXT_CHOOSE_TRACK",
     {"CHOOSE A TRACK", "CHOISISSEZ UN CIRCUIT", "STRECKE WÄHLEN", "ELIGE UN CIRCUITO", "SCEGLI UN CIRCUITO"}},
    {"TEXT_PLAYER_X_SELECT_VEHICLE",
     {"CHOOSE YOUR CAR", "CHOISISSEZ VOTRE VOITURE", "AUTO WÄHLEN", "ELIGE TU COCHE", "SCEGLI LA TUA AUTO"}},
    {"TEXT_GAMEMODE_NAME_RACE", {"RACE", "COURSE", "RENNEN", "CARRERA", "GARA"}},
    // Results.
    {"TEXT_CONTINUE", {"CONTINUE", "CONTINUER", "WEITER", "CONTINUAR", "CONTINUA"}},
    {"TEXT_RESTART", {"RACE AGAIN", "RECOMMENCER", "NOCHMAL FAHREN", "REPETIR", "RIPETI"}},
    {"TEXT_GO_TO_STATS", {"STATISTICS", "STATISTIQUES", "STATISTIK", "ESTADÍSTICAS", "STATISTICHE"}},
    {"TEXT_EVENT_RESULTS", {"RESULTS", "RÉSULTATS", "ERGEBNIS", "RESULTADOS", "RISULTATI"}},
    {"TEXT_TIME", {"TIME", "TEMPS", "ZEIT", "TIEMPO", "TEMPO"}},
    {"TEXT_LOBBY_POINTS", {"POINTS", "POINTS", "PUNKTE", "PUNTOS", "PUNTI"}},
    {"TEXT_TARGET_TIME", {"TO BEAT", "À BATTRE", "ZU SCHLAGEN", "A BATIR", "DA BATTERE"}},
    {"TEXT_STANDINGS", {"STANDINGS", "CLASSEMENT", "GESAMTSTAND", "CLASIFICACIÓN", "CLASSIFICA"}},
    {"TEXT_EPISODE", {"EPISODE", "ÉPISODE", "EPISODE", "EPISODIO", "EPISODIO"}},
    // The race.
    {"TEXT_LAP", {"LAP", "TOUR", "RUNDE", "VUELTA", "GIRO"}},
    {"TEXT_POSITION_1_SUFFIX", {"ST", "ER", ".", ".º", "º"}},
    {"TEXT_POSITION_2_SUFFIX", {"ND", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_3_SUFFIX", {"RD", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_4_SUFFIX", {"TH", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_5_SUFFIX", {"TH", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_6_SUFFIX", {"TH", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_7_SUFFIX", {"TH", "E", ".", ".º", "º"}},
    {"TEXT_POSITION_8_SUFFIX", {"TH", "E", ".", ".º", "º"}},
    {"TEXT_ELIMINATION_IN", {"ELIMINATION IN", "ÉLIMINATION DANS", "AUS IN", "ELIMINACIÓN EN", "ELIMINAZIONE IN"}},
    {"TEXT_COUNTDOWN", {"TIME LEFT", "TEMPS RESTANT", "RESTZEIT", "TIEMPO", "TEMPO"}},
    {"TEXT_OVERTAKE", {"OVERTAKEN!", "DÉPASSÉ !", "ÜBERHOLT!", "¡ADELANTADO!", "SORPASSO!"}},
    // Episodes: up to three lines each.
    {"TEXT_EPISODE1_NAME_LINE1", {"FIRST LIGHT", "PREMIÈRE LUEUR", "ERSTES LICHT", "PRIMERA LUZ", "PRIMA LUCE"}},
    {"TEXT_EPISODE1_NAME_LINE2", {"BLANK", "BLANK", "BLANK", "BLANK", "BLANK"}},
    {"TEXT_EPISODE1_NAME_LINE3", {"BLANK", "BLANK", "BLANK", "BLANK", "BLANK"}},
    {"TEXT_EPISODE2_NAME_LINE1", {"HIGH NOON", "PLEIN MIDI", "HIGH NOON", "PLENO DÍA", "MEZZOGIORNO"}},
    {"TEXT_EPISODE2_NAME_LINE2", {"BLANK", "BLANK", "BLANK", "BLANK", "BLANK"}},
    {"TEXT_EPISODE2_NAME_LINE3", {"BLANK", "BLANK", "BLANK", "BLANK", "BLANK"}},
    // Entries that only pictures of single layers show.
    {"TEXT_ONLINE", {"ONLINE", "EN LIGNE", "ONLINE", "EN LÍNEA", "ONLINE"}},
    {"TEXT_LAN", {"LOCAL NETWORK", "RÉSEAU LOCAL", "LOKALES NETZ", "RED LOCAL", "RETE LOCALE"}},
    {"TEXT_PROFILE", {"PROFILE", "PROFIL", "PROFIL", "PERFIL", "PROFILO"}},
    {"TEXT_SPLIT_SCREEN",
     {"SPLIT SCREEN", "ÉCRAN PARTAGÉ", "GETEILTER BILDSCHIRM", "PANTALLA PARTIDA", "SCHERMO DIVISO"}},
    {"TEXT_CONTROLS", {"CONTROLS", "COMMANDES", "STEUERUNG", "CONTROLES", "COMANDI"}},
    {"TEXT_EXTRAS", {"EXTRAS", "BONUS", "EXTRAS", "EXTRAS", "EXTRA"}},
};

}  // namespace

// Appends to the game's archives and replaces nothing there, so calling it twice would leave each
// dictionary in the resident archive twice.
void add_texts(Game& game) {
    // Stands outside the loop because one library of letters serves all five languages. A
    // translation with a new letter therefore concerns this library as well as the table.
    add_movie(game, "ui/fonts/gfxfontlib.gfx", font_library());
    // The index is needed rather than the name alone, as it selects both the file name and the
    // column.
    for (std::size_t language = 0; language < languages.size(); ++language) {
        // Begins empty for each language, so no text of the previous one is carried over.
        dictionary::Texts all;
        // Identifiers keep the order of the table, and each dictionary gets the full set of them.
        // In the pass for German, index 2, TEXT_LAP is paired with "RUNDE".
        for (const Text& text : texts) all.emplace_back(text.identifier, text.in[language]);
        // Index 2 gives "ui/text/german_eenmamx.txt". The first part has to be a std::string,
        // because two plain character pointers can't be joined with +.
        game.archives[resident_archive].push_back(
            {std::string("ui/text/") + languages[language] + ".txt", dictionary::write(all)});
    }
}

}  // namespace demo
