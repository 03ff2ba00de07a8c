/*
 * Appends the arguments of API calls to a text file as Scheme definitions. Plain values become
 * literals, while an entity is saved with its owner in a model file beside the journal and then
 * named by its place in that owner. A file name comes first, then start or resume opens the file,
 * the writers add lines, and end closes it. The saved owners are shared by the writers between one
 * start and the next, so entities of one owner refer to one model.
 */
#include "kernel/model/journal.hpp"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"

namespace qel {

namespace {

constexpr char scheme_false[] = "#f";

// Scheme knows no decimal comma, whatever the locale.
std::string real_text(double value) {
  // Seventeen significant digits bring any double back exactly: 0.1 is written as
  // 0.10000000000000001. The longest result has 24 characters, and since to_chars adds no
  // terminating null, the returned pointer ends the string.
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 17).ptr};
}

std::string triple_text(char const* maker, QELvector const& v) {
  return std::string("(") + maker + ' ' + real_text(v.x()) + ' ' + real_text(v.y()) + ' ' + real_text(v.z()) + ')';
}

std::string position_text(QELposition const& position) { return triple_text("position", position.from_origin()); }

std::string string_text(std::string const& text) {
  std::string literal = "\"";
  for (char const c : text) {
    // Without the backslash a quote would end the literal early, and the path C:\m, written here
    // as "C:\\m", would lose its separator.
    if (c == '"' || c == '\\') literal += '\\';
    literal += c;
  }
  return literal + '"';
}

template <class Items, class Text>
std::string list_text(Items const& items, Text text_of) {
  std::string text = "(list";
  // Each item brings its own leading space, so an empty range gives (list), which is still valid
  // Scheme.
  for (auto const& item : items) (text += ' ') += text_of(item);
  return text + ')';
}

void define(FILE* file, std::string const& name, std::string const& value) {
  orvo_fprintf(file, "(define %s %s)\n", name.c_str(), value.c_str());
}

// How Scheme finds the entity in its owner; null for a class that it cannot list.
char const* lister_of(ENTITY const* entity) {
  constexpr std::pair<int, char const*> listers[] = {{LUMP_TYPE, "entity:lumps"}, {SHELL_TYPE, "entity:shells"},
                                                     {WIRE_TYPE, "entity:wires"}, {FACE_TYPE, "entity:faces"},
                                                     {LOOP_TYPE, "entity:loops"}, {COEDGE_TYPE, "entity:coedges"},
                                                     {EDGE_TYPE, "entity:edges"}, {VERTEX_TYPE, "entity:vertices"}};
  for (auto const& [type, lister] : listers) {
    if (entity->identity(1) == type) return lister;
  }
  return nullptr;
}

std::string owner_variable(int number) { return "owner" + std::to_string(number); }

}  // namespace

void OrvoJournal::set_file_name(std::string name) {
  // Closes the file of the old name first, since resuming keeps whatever file is already open.
  end_api_journal();
  file_name_ = std::move(name);
  saved_count_ = 0;
}

void OrvoJournal::start_api_journal(char const* name) {
  resume_api_journal();
  // An owner may change between two calls, so a model saved for an earlier one must not stand for
  // it now.
  saved_owners_.clear();
  orvo_fprintf(file(), "\n; %s\n", name ? name : "");
}

void OrvoJournal::resume_api_journal() {
  block_started_ = true;
  if (file_ || file_name_.empty()) return;
  FILE* const opened = std::fopen(file_name_.c_str(), "a");
  if (!opened) return sys_warning(MODEL_CANNOT_WRITE);
  // The stream closes when the last holder of the pointer lets go, hence the explicit flush at the
  // end of a journal.
  file_.reset(opened, [](FILE* finished) { std::fclose(finished); });
}

void OrvoJournal::end_api_journal() {
  if (file_) std::fflush(file());
  file_.reset();
  saved_owners_.clear();
  block_started_ = false;
}

// Returns Scheme text for the entity, and may first write the definitions which that text relies
// on. Null and lost entities become #f.
std::string OrvoJournal::expression_for(ENTITY const* entity) {
  if (!entity || entity->is_lost()) return scheme_false;
  char const* const lister = lister_of(entity);
  // An entity whose class has no lister is saved as its own owner, and its variable alone names
  // it.
  ENTITY* const owner = lister ? get_owner(entity) : const_cast<ENTITY*>(entity);

  auto saved = std::ranges::find(saved_owners_, owner, &std::pair<ENTITY const*, int>::first);
  if (saved == saved_owners_.end()) {
    // The journal is appended to, so the models of its earlier records must stay.
    std::string path;
    // If the look-up itself fails, exists returns false, so the search for a free name ends
    // instead of throwing. With m.1.orx and m.2.orx on disk, the journal m goes on with m.3.orx
    // and owner3.
    std::error_code ignored;
    do {
      path = file_name_ + '.' + std::to_string(++saved_count_) + ".orx";
    } while (std::filesystem::exists(path, ignored));
    if (!api_save_entity_list_file(path.c_str(), {owner}).ok()) sys_warning(MODEL_CANNOT_WRITE);
    define(file(), owner_variable(saved_count_), "(orvo:restore " + string_text(path) + ")");
    define(file(), "entityOwner", owner_variable(saved_count_));
    // Growing may move the vector's elements, so the iterator is taken anew from emplace.
    saved = saved_owners_.emplace(saved_owners_.end(), owner, saved_count_);
  }
  std::string const variable = owner_variable(saved->second);
  if (entity == owner) return variable;

  // The index holds only while the Scheme lister and get_entities_of_type go through the owner in
  // the same order. A face at index 2 of owner1 becomes (list-ref (entity:faces owner1) 2), as
  // list-ref also counts from zero.
  ENTITY_LIST siblings;
  get_entities_of_type(entity->identity(1), owner, siblings);
  return "(list-ref (" + std::string(lister) + ' ' + variable + ") " + std::to_string(siblings.lookup(entity)) + ')';
}

std::string OrvoJournal::number_text(double value) {
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::scientific, 20).ptr};
}

void OrvoJournal::write_ENTITY(char const* name, ENTITY const* entity) {
  // The expression is complete before define prints its line, so any owner definitions precede
  // their use. Without an open file no model is saved either.
  if (file_) define(file(), name, expression_for(entity));
}

void OrvoJournal::write_ENTITY_LIST(char const* name, ENTITY_LIST const& entities) {
  if (file_) define(file(), name, list_text(entities, [this](ENTITY const* entity) { return expression_for(entity); }));
}

void OrvoJournal::write_float_to_scm(char const* name, double value) { define(file(), name, real_text(value)); }

void OrvoJournal::write_logical_to_scm(char const* name, bool value) {
  define(file(), name, value ? "#t" : scheme_false);
}

void OrvoJournal::write_position_to_scm(char const* name, QELposition const& position) {
  define(file(), name, position_text(position));
}

void OrvoJournal::write_vector_to_scm(char const* name, QELvector const& vector) {
  define(file(), name, triple_text("gvector", vector));
}

void OrvoJournal::write_float_array_to_scm(char const* name, std::span<double const> values) {
  define(file(), name, list_text(values, real_text));
}

void OrvoJournal::write_position_array_to_scm(char const* name, std::span<QELposition const> positions) {
  define(file(), name, list_text(positions, position_text));
}

void OrvoJournal::write_orvo_options(OrvoOptions const* options) {
  // The line is put together in pieces: a version 1.2.3 gives (define ao (orvo:options "version" 1
  // 2 3)), and without a version the parentheses close at once.
  orvo_fprintf(file(), "(define ao (orvo:options");
  if (OrvoVersion const* version = options ? options->get_version() : nullptr) {
    orvo_fprintf(file(), " \"version\" %d %d %d", version->major_number(), version->minor_number(),
                 version->point_number());
  }
  orvo_fprintf(file(), "))\n");
}

// Returns the name of the variable just defined, or an empty text, with nothing written, if there
// is no version to pass on.
char const* OrvoJournal::write_orvo_options_nd(OrvoOptions const* options) {
  if (!options || !options->get_version()) return "";
  write_orvo_options(options);
  return "ao";
}

}  // namespace qel
