// The text layer of the save format (.orx): blank-separated words, written to and read from the current stream.
//
// Reals round-trip exactly. Every reader raises when the next word is not what it expects, so restore code only has to
// check what the words mean (ordered knots, non-zero radii) and call restore_failed() when they are wrong.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/base/counted_scope.hpp"
#include "kernel/base/use_count.hpp"

namespace qel {

class QELinterval;
class QELposition;
class QELtransf;
class QELunit_vector;
class QELvector;
class enum_table;

inline constexpr int oldest_save_version = 100;
inline constexpr int newest_save_version = 1701;
// From here on a marched curve saves its tangent ends, and an n-sided patch its ranges.
inline constexpr int first_version_with_extensions = 1701;

int get_save_version_number();
// Raises for a version outside the supported range.
void set_save_version_number(int version);
// The version of the text being read; the newest when none is.
int get_restore_version_number();

class save_version_scope {
 public:
  explicit save_version_scope(int version) : outer_(get_save_version_number()) { set_save_version_number(version); }
  save_version_scope(save_version_scope const&) = delete;
  save_version_scope& operator=(save_version_scope const&) = delete;
  ~save_version_scope();

 private:
  int outer_;
};

// Collects what the write functions produce while it lives. Writers nest.
class text_writer {
 public:
  text_writer();
  text_writer(text_writer const&) = delete;
  text_writer& operator=(text_writer const&) = delete;
  ~text_writer();

  std::string text;
  std::vector<use_handle<use_counted const>> shared;  // Held, so that no address is used twice.
  std::unordered_map<use_counted const*, std::size_t> shared_numbers;

 private:
  text_writer* outer_;
};

// Feeds the read functions while it lives. The text must outlive it. Readers nest.
class text_reader {
 public:
  explicit text_reader(std::string_view text, int version = newest_save_version);
  text_reader(text_reader const&) = delete;
  text_reader& operator=(text_reader const&) = delete;
  ~text_reader();

  bool at_end();

  std::string_view rest;
  int version;
  int depth = 0;
  std::vector<use_handle<use_counted>> shared;

 private:
  text_reader* outer_;
};

// A word has no blanks in it; a string may hold anything.
void write_word(std::string_view word);
void write_string(std::string_view text);
void write_int(int value);
void write_real(double value);
// The count, then the values.
void write_reals(std::span<double const> values);
void write_logical(bool value, char const* false_word = "F", char const* true_word = "T");
// Writes 0 or 1 before the given save version, and a word from then on.
void write_logical(bool value, int first_version_with_words, char const* false_word, char const* true_word);
void write_enum(int value, enum_table const& table);
void write_position(QELposition const& position);
void write_vector(QELvector const& vector);
void write_interval(QELinterval const& interval);
void write_transf(QELtransf const& transform);
// Layout only: readers take a line break for a blank.
void write_newline();

std::string_view read_word();
// Raises unless the next word is the given one.
void expect_word(std::string_view word);
std::string read_string();
int read_int();
// Raises outside [low, high].
int read_int(int low, int high);
// A number of items still to be read: raises when negative or more than the rest of the text could hold.
int read_count();
// The number is always finite.
double read_real();
std::vector<double> read_reals();
// Accepts the two words, 0 and 1.
bool read_logical(char const* false_word = "F", char const* true_word = "T");
// Accepts a name of the table, or the number of one.
int read_enum(enum_table const& table);
QELposition read_position();
QELvector read_vector();
// Exactly as written; raises when it is neither of unit length nor null.
QELunit_vector read_unit_vector();
QELinterval read_interval();
QELtransf read_transf();

// A shared object is written out once; after that a reference stands for it. The reader notes it, and calls
// read_shared_reference when it has met the word.
inline constexpr std::string_view shared_reference_word = "ref";
void write_shared(use_counted const* object, std::function<void()> const& write_out);
use_counted* read_shared_reference();
void note_shared_read(use_counted* object);

// While one lives, a digest of the text stands for a shared object wherever that is met, and reals are written as they
// lie in memory. So the same geometry gives the same text, whether it is shared or not, but nobody can read it.
class digests_for_shared_objects : public counted_scope<digests_for_shared_objects> {};

// Raises the damaged-file error, with the reason as its detail.
[[noreturn]] void restore_failed(std::string_view reason);

// Held by a reader that can call itself (a curve on a surface on a curve...): raises when the text nests too deeply.
class restore_nesting {
 public:
  restore_nesting();
  restore_nesting(restore_nesting const&) = delete;
  restore_nesting& operator=(restore_nesting const&) = delete;
  ~restore_nesting();
};

}  // namespace qel
