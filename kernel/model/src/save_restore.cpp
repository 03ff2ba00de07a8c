/*
 * Writes entities as numbered text records and reads them back. In saving, write_ptr() adds each
 * newly met entity to the list that write_records() is walking, so the list grows until nothing
 * new is reached. Restoring takes two passes: make_blanks() creates an entity for each record,
 * then read_model() fills in the fields, while read_entity_ptr() turns numbers into those blanks.
 * Nesting and links are checked before any entity is fixed. Both directions reach their records
 * through file-wide pointers that current_scope sets and resets.
 */
#include "kernel/model/save_restore.hpp"

#include <charconv>
#include <functional>
#include <map>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/src/link_agreement.hpp"
#include "kernel/model/src/whole_files.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr char format_word[] = "orx";
constexpr char record_end[] = "#";
constexpr char file_end[] = "end";
constexpr char pointer_mark = '$';
constexpr int null_record = -1;
constexpr int max_attribute_nesting = 64;

struct known_class {
  entity_type const* type;
  ENTITY* (*make_blank)();
};

// Built on first use, within the constructor of a restore_def. A static restore_def is therefore
// destroyed before the map, and its destructor can still use it.
std::map<std::string, known_class, std::less<>>& known_classes() {
  static std::map<std::string, known_class, std::less<>> classes;
  return classes;
}

// Joins the identifiers of the class and its ancestors, nearest first, without the root at level
// 0: a class C whose parent B is at level 1 gives "C-B".
std::string record_name(entity_type const& type) {
  std::string name = type.identifier;
  for (entity_type const* base = type.parent; base && base->level > 0; base = base->parent) {
    (name += '-') += base->identifier;
  }
  return name;
}

// Points a variable at a value for the length of a scope and then puts the old pointer back, also
// when an exception ends the scope. Scopes can thus nest.
template <class T>
class current_scope {
 public:
  current_scope(T*& current, T& value) : current_(current), outer_(std::exchange(current, &value)) {}
  current_scope(current_scope const&) = delete;
  current_scope& operator=(current_scope const&) = delete;
  ~current_scope() { current_ = outer_; }

 private:
  T*& current_;
  T* outer_;
};

struct restored_records {
  std::vector<ENTITY*> entities;
  std::vector<bool> referred_to;
};

ENTITY_LIST* records_to_save = nullptr;
restored_records* records_read = nullptr;

// What fails this test gets no record, and pointers to it are written as null.
bool is_saved(ENTITY const* entity) { return entity && !entity->is_lost() && entity->savable(); }

// Gives the text of the records; the list grows to all that they lead to.
std::string write_records(ENTITY_LIST& records) {
  text_writer writer;
  current_scope const saving(records_to_save, records);
  // The count is read anew each round, because save() may append entities through write_ptr(). An
  // entity's place in the list is its record number.
  for (int number = 0; number < records.count(); ++number) {
    write_int(number);
    write_word(record_name(records[number]->type()));
    entity_access::save(*records[number]);
    write_word(record_end);
    write_newline();
  }
  return std::move(writer.text);
}

// A first pass over the records, so that every pointer has its target before any field is read.
std::vector<ENTITY*> make_blanks(std::string_view text, int count) {
  text_reader reader(text);
  std::vector<ENTITY*> blanks;
  for (int number = 0; number < count; ++number) {
    // A range of a single value: a record must bear the number of its own place.
    read_int(number, number);
    std::string_view const name = read_word();
    auto const known = known_classes().find(name);
    ENTITY* const blank = known == known_classes().end() ? nullptr : known->second.make_blank();
    if (!blank || !blank->savable()) restore_failed("unknown record '" + std::string(name) + "'");
    blanks.push_back(blank);
    // Skips the fields for now, up to the first word that is just "#".
    while (read_word() != record_end) {
    }
  }
  expect_word(file_end);
  if (!reader.at_end()) restore_failed("text follows the end");
  return blanks;
}

// Counts attributes on the way up the owners: 64 in a row pass, the 65th fails. The limit also
// ends the walk when they form a ring.
void check_attribute_nesting(ENTITY const* entity) {
  for (int depth = 0; is_ATTRIB(entity); entity = entity->owner()) {
    if (++depth > max_attribute_nesting) restore_failed("attributes own each other");
  }
}

ENTITY_LIST read_model(std::string_view text) {
  text_reader reader(text);
  expect_word(format_word);
  reader.version = read_int();
  if (reader.version < oldest_save_version || reader.version > newest_save_version) sys_error(MODEL_BAD_SAVE_VERSION);
  int const count = read_count();
  // The entities asked for come first. With 5 records of which 2 are at the top, records 2 to 4
  // must each be named by an earlier one.
  int const top_count = read_int(0, count);

  // make_blanks() reads the rest of the text with a reader of its own, so this one still stands at
  // the first record afterwards.
  restored_records records{make_blanks(reader.rest, count), std::vector<bool>(count)};
  current_scope const restoring(records_read, records);
  for (int number = 0; number < count; ++number) {
    // Records are numbered as they are met, so one that no earlier record names could be reached by nobody.
    if (number >= top_count && !records.referred_to[number]) restore_failed("nothing leads to a record");
    // The number and the class name were checked in the first pass and are only stepped over.
    read_int();
    read_word();
    entity_access::read(*records.entities[number]);
    expect_word(record_end);
  }
  for (ENTITY const* entity : records.entities) check_attribute_nesting(entity);
  if (char const* const contradiction = contradiction_in_links(records.entities)) restore_failed(contradiction);
  for (ENTITY* entity : records.entities) entity_access::fix(*entity);
  // The others need not be returned, as each can be reached from these.
  records.entities.resize(top_count);
  return ENTITY_LIST(records.entities);
}

std::string read_text(FILE* file) {
  if (!file) sys_error(MODEL_CANNOT_READ);
  std::string text;
  char block[BUFSIZ];
  while (std::size_t const length = std::fread(block, 1, sizeof block, file)) {
    if (text.empty()) {  // A device that is no file may never end.
      text_reader const start(std::string_view(block, length));
      expect_word(format_word);
    }
    text.append(block, length);
  }
  // fread() gives 0 at the end and on an error alike. Without this test a file read in part would
  // pass for a whole one.
  if (std::ferror(file)) sys_error(MODEL_CANNOT_READ);
  return text;
}

std::string text_of_all(ENTITY_LIST const& entities) {
  check_not_empty(entities);
  for (ENTITY const* entity : entities) check_entity(entity);
  return save_to_string(entities);
}

outcome restore_in_frame(char const* name, FILE* file, ENTITY_LIST& entities, OrvoOptions* options) {
  ENTITY_LIST extended;
  outcome const result = api_frame(name, options, [&] {
    // The new entities go into a copy, so the caller's list changes only if the whole restore
    // succeeds.
    extended = entities;
    extended.add(read_model(read_text(file)));
  });
  if (result.ok()) entities = std::move(extended);
  return result;
}

}  // namespace

restore_def::restore_def(entity_type const& type, ENTITY* (*make_blank)()) : type_(type) {
  // The first class registered under a name keeps it; try_emplace() ignores a later one.
  known_classes().try_emplace(record_name(type), known_class{&type, make_blank});
}

restore_def::~restore_def() {
  auto const known = known_classes().find(record_name(type_));
  // The entry may belong to another class that took the name first, and must then stay.
  if (known != known_classes().end() && known->second.type == &type_) known_classes().erase(known);
}

void write_ptr(ENTITY const* entity) {
  if (!records_to_save) sys_error(MODEL_NO_STREAM);
  // The entity's place in the list becomes the text: "$3" for record 3, "$-1" for null or an
  // entity that is not saved.
  int const number = is_saved(entity) ? records_to_save->add(const_cast<ENTITY*>(entity)) : null_record;
  write_word(pointer_mark + std::to_string(number));
}

ENTITY* read_entity_ptr(entity_type const& expected) {
  if (!records_read) sys_error(MODEL_NO_STREAM);
  std::string_view const word = read_word();
  char const* const word_end = word.data() + word.size();
  int number = 0;
  auto const [end, error] = std::from_chars(word.data() + 1, word_end, number);
  // The number must fill the rest of the word: "$12" gives 12, but "$12x" fails because parsing
  // stops before the end.
  if (word.front() != pointer_mark || error != std::errc() || end != word_end) restore_failed("expected a pointer");
  if (number == null_record) return nullptr;
  if (number < 0 || number >= std::ssize(records_read->entities)) restore_failed("a pointer names no record");

  ENTITY* const target = records_read->entities[number];
  // The target may still be a blank, but its class is known. It is compared at the level of the
  // expected class, so derived classes pass; an expected level of 0 accepts any entity.
  if (expected.level > 0 && target->identity(expected.level) != expected.number) {
    restore_failed(std::string("a pointer to a ") + expected.identifier + " names a " + target->type_name());
  }
  records_read->referred_to[number] = true;
  return target;
}

std::string save_to_string(ENTITY_LIST const& entities) {
  ENTITY_LIST records;
  for (ENTITY* entity : entities) {
    if (is_saved(entity)) records.add(entity);
  }
  int const top_count = records.count();
  // The records are written before the header, which needs their final count, known only when all
  // pointers have been followed.
  std::string const body = write_records(records);

  text_writer writer;
  write_word(format_word);
  write_int(get_save_version_number());
  write_int(records.count());
  write_int(top_count);
  write_newline();
  writer.text += body;
  write_word(file_end);
  write_newline();
  return std::move(writer.text);
}

std::string save_to_string(ENTITY const* entity) { return save_to_string(ENTITY_LIST{const_cast<ENTITY*>(entity)}); }

ENTITY_LIST restore_from_string(std::string_view text) {
  bulletin_board board;
  ENTITY_LIST entities = read_model(text);
  board.keep();
  return entities;
}

BODY* restore_body_from_string(std::string_view text) {
  bulletin_board board;
  ENTITY_LIST const entities = read_model(text);
  // Tested before keep(), so that text holding anything but one body leaves the board unkept.
  if (entities.count() != 1 || !is_BODY(entities.first())) restore_failed("the text does not hold one body");
  board.keep();
  return static_cast<BODY*>(entities.first());
}

outcome api_save_entity_list(FILE* file, ENTITY_LIST const& entities, OrvoOptions* options) {
  return api_frame("api_save_entity_list", options, [&] { write_text(file, text_of_all(entities)); });
}

outcome api_save_entity_list_file(char const* path, ENTITY_LIST const& entities, OrvoOptions* options) {
  // The text is complete before write_whole_file() is called, so a failure in making it comes
  // before the file is touched.
  return api_frame("api_save_entity_list_file", options, [&] { write_whole_file(path, text_of_all(entities)); });
}

outcome api_restore_entity_list(FILE* file, ENTITY_LIST& entities, OrvoOptions* options) {
  return restore_in_frame("api_restore_entity_list", file, entities, options);
}

outcome api_restore_entity_list_file(char const* path, ENTITY_LIST& entities, OrvoOptions* options) {
  // A null path is treated like a file that cannot be opened: read_text() gets null and reports
  // MODEL_CANNOT_READ within the frame.
  open_file const file(path ? std::fopen(path, "rb") : nullptr);
  return restore_in_frame("api_restore_entity_list_file", file.get(), entities, options);
}

void debug_entity(ENTITY const* entity, FILE* file) {
  ENTITY_LIST connected{const_cast<ENTITY*>(entity)};
  // The list grows during the loop as copy_scan() adds what a member leads to. A lost member is
  // printed, but its links are not followed.
  for (ENTITY* member : connected) {
    member->debug_ent(file);
    debug_newline(file);
    if (!member->is_lost()) member->copy_scan(connected, SCAN_COPY);
  }
}

}  // namespace qel
