/*
 * Writes and reads values as words parted by blanks, through the text_writer or text_reader
 * constructed last; calls that need one raise MODEL_NO_STREAM if there is none. Destroying a
 * writer or reader makes the outer one current again, so they must end in the reverse order of
 * their making. Values are read in the order in which they were written, and text that does not
 * fit raises MODEL_DAMAGED_FILE. A shared object is written out once and later named by its
 * number.
 */
#include "kernel/base/save_stream.hpp"

#include <charconv>
#include <cmath>

#include "kernel/base/enum_table.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/text_error_info.hpp"
#include "kernel/base/values.hpp"

namespace qel {

namespace {

constexpr int max_nesting = 64;
// Serves both for the length of a direction and for the right angles between the axes of a
// transform.
constexpr double unit_length_slack = 1.0e-6;

// A string is one word: this mark, then its bytes, with the unprintable ones as '%' and two hexadecimal digits.
constexpr char string_mark = '@';
constexpr char escape_mark = '%';

// Belongs to no writer, so a nested writer goes on with the version that is set.
int save_version = newest_save_version;
text_writer* current_writer = nullptr;
text_reader* current_reader = nullptr;

std::string& output() {
  if (!current_writer) sys_error(MODEL_NO_STREAM);
  return current_writer->text;
}

text_reader& input() {
  if (!current_reader) sys_error(MODEL_NO_STREAM);
  return *current_reader;
}

bool is_blank(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }

template <class Number>
void write_number(Number value) {
  // Without a precision, to_chars gives the shortest text that reads back as the same value. For a
  // double that is at most 24 characters, so the buffer is large enough.
  char digits[32];
  write_word({digits, std::to_chars(digits, digits + sizeof digits, value).ptr});
}

template <class Number, class... Base>
bool parse(std::string_view word, Number& value, Base... base) {
  auto const [end, error] = std::from_chars(word.data(), word.data() + word.size(), value, base...);
  // The whole word must be used up: "12x" fails, although from_chars finds 12 in it.
  return error == std::errc() && end == word.data() + word.size();
}

[[noreturn]] void unexpected_word(std::string_view wanted, std::string_view found) {
  constexpr std::size_t longest_quote = 40;
  restore_failed("expected " + std::string(wanted) + ", found '" + std::string(found.substr(0, longest_quote)) + "'");
}

}  // namespace

int get_save_version_number() { return save_version; }

save_version_scope::~save_version_scope() { set_save_version_number(outer_); }

void set_save_version_number(int version) {
  if (version < oldest_save_version || version > newest_save_version) sys_error(MODEL_BAD_SAVE_VERSION);
  save_version = version;
}

int get_restore_version_number() { return current_reader ? current_reader->version : newest_save_version; }

text_writer::text_writer() : outer_(std::exchange(current_writer, this)) {}

text_writer::~text_writer() { current_writer = outer_; }

text_reader::text_reader(std::string_view text, int text_version)
    : rest(text), version(text_version), outer_(std::exchange(current_reader, this)) {}

text_reader::~text_reader() { current_reader = outer_; }

bool text_reader::at_end() {
  while (!rest.empty() && is_blank(rest.front())) rest.remove_prefix(1);
  return rest.empty();
}

void write_word(std::string_view word) {
  std::string& text = output();
  // The blank goes before a word and not after it, so lines neither begin nor end with one: 1, 2
  // and a newline give "1 2\n".
  if (!text.empty() && text.back() != '\n') text += ' ';
  text += word;
}

void write_string(std::string_view text) {
  constexpr char hex_digits[] = "0123456789abcdef";
  std::string word(1, string_mark);
  for (unsigned char const c : text) {
    // Blanks are escaped since they would end the word, and '%' since it starts an escape: "a b%"
    // becomes "@a%20b%25". An empty string is the mark alone.
    if (c > ' ' && c <= '~' && c != escape_mark) {
      word += static_cast<char>(c);
    } else {
      word += {escape_mark, hex_digits[c / 16], hex_digits[c % 16]};
    }
  }
  write_word(word);
}

void write_int(int value) { write_number(value); }

void write_real(double value) {
  // Infinities and NaN are refused here because read_real would not take them back.
  if (!std::isfinite(value)) sys_error(MODEL_UNSAVABLE_VALUE);
  if (!digests_for_shared_objects::any()) return write_number(value);
  // Nobody reads it, and to find the digits takes many times as long.
  output().append(reinterpret_cast<char const*>(&value), sizeof value);
}

void write_reals(std::span<double const> values) {
  write_int(static_cast<int>(values.size()));
  for (double const value : values) write_real(value);
}

void write_logical(bool value, char const* false_word, char const* true_word) {
  write_word(value ? true_word : false_word);
}

void write_logical(bool value, int first_version_with_words, char const* false_word, char const* true_word) {
  // Older versions get 0 or 1, which read_logical accepts as well as the words.
  if (save_version < first_version_with_words) return write_int(value);
  write_logical(value, false_word, true_word);
}

void write_enum(int value, enum_table const& table) {
  char const* name = table.string(value);
  if (name) return write_word(name);
  write_int(value);
}

void write_position(QELposition const& position) { write_vector(position.from_origin()); }

void write_vector(QELvector const& vector) {
  for (int axis = 0; axis < 3; ++axis) write_real(vector[axis]);
}

void write_interval(QELinterval const& interval) {
  write_real(interval.start_pt());
  write_real(interval.end_pt());
}

// Thirteen numbers: three axes of three, the scale, then the translation. read_transf relies on
// this order.
void write_transf(QELtransf const& transform) {
  for (int axis = 0; axis < 3; ++axis) write_vector(transform.axis_image(axis));
  write_real(transform.scaling());
  write_vector(transform.translation());
}

void write_newline() { output() += '\n'; }

std::string_view read_word() {
  text_reader& reader = input();
  // Because of this a word is never empty, and read_string may look at its first character
  // unchecked.
  if (reader.at_end()) restore_failed("the text ends too soon");
  std::size_t length = 0;
  while (length < reader.rest.size() && !is_blank(reader.rest[length])) ++length;
  // A view into the reader's text, not a copy, so that text must outlive it.
  std::string_view const word = reader.rest.substr(0, length);
  reader.rest.remove_prefix(length);
  return word;
}

void expect_word(std::string_view word) {
  std::string_view const found = read_word();
  if (found != word) unexpected_word("'" + std::string(word) + "'", found);
}

std::string read_string() {
  std::string_view const word = read_word();
  if (word.front() != string_mark) unexpected_word("a string", word);
  std::string text;
  for (std::size_t i = 1; i < word.size(); ++i) {
    unsigned char c = word[i];
    if (c == escape_mark) {
      // Both digits must be there and be hexadecimal: "%4" at the end of a word fails, and so does
      // "%4g".
      if (i + 2 >= word.size() || !parse(word.substr(i + 1, 2), c, 16)) unexpected_word("a string", word);
      i += 2;
    }
    text += static_cast<char>(c);
  }
  return text;
}

int read_int() {
  std::string_view const word = read_word();
  int value = 0;
  if (!parse(word, value)) unexpected_word("an integer", word);
  return value;
}

int read_int(int low, int high) {
  int const value = read_int();
  if (value < low || value > high) restore_failed(std::to_string(value) + " is out of range");
  return value;
}

// Checks a count against the text that is left, before a caller makes room for that many items.
// With 10 characters left, 5 passes and 6 fails.
int read_count() {
  int const count = read_int();
  // Each item takes a blank and a character at least.
  if (count < 0 || static_cast<std::size_t>(count) > input().rest.size() / 2) restore_failed("impossible count");
  return count;
}

double read_real() {
  std::string_view const word = read_word();
  double value = 0.0;
  // from_chars also reads "inf" and "nan", so a parsed value must still be tested.
  if (!parse(word, value) || !std::isfinite(value)) unexpected_word("a real number", word);
  return value;
}

std::vector<double> read_reals() {
  std::vector<double> values(read_count());
  for (double& value : values) value = read_real();
  return values;
}

bool read_logical(char const* false_word, char const* true_word) {
  std::string_view const word = read_word();
  if (word == true_word) return true;
  if (word == false_word || word == "0") return false;
  if (word != "1") unexpected_word(std::string(false_word) + " or " + true_word, word);
  return true;
}

int read_enum(enum_table const& table) {
  std::string_view const word = read_word();
  if (std::optional<int> const named = table.value(word)) return *named;
  int value = 0;
  if (!parse(word, value) || !table.string(value)) unexpected_word("a known name", word);
  return value;
}

QELposition read_position() { return QELposition(read_vector()); }

// Braces make the three reads run from left to right. With parentheses the order would be open and
// the coordinates could be swapped; the interval and the transform below depend on the same rule.
QELvector read_vector() { return QELvector{read_real(), read_real(), read_real()}; }

QELunit_vector read_unit_vector() {
  QELvector const vector = read_vector();
  // A null direction passes here, so a caller that cannot use one must test for it, as read_transf
  // does.
  bool const is_null = vector.len_sq() == 0.0;
  if (!is_null && std::fabs(vector.len() - 1.0) > unit_length_slack) restore_failed("direction is not of unit length");
  return QELunit_vector::from_unit(vector);
}

QELinterval read_interval() { return QELinterval{interval_finite, read_real(), read_real()}; }

QELtransf read_transf() {
  QELtransf const transform{read_unit_vector(), read_unit_vector(), read_unit_vector(), read_real(), read_vector()};
  for (int axis = 0; axis < 3; ++axis) {
    QELvector const& image = transform.axis_image(axis);
    // Each axis is compared with the next, which covers the pairs 0-1, 1-2 and 2-0.
    if (image.is_zero() || !perpendicular(image, transform.axis_image((axis + 1) % 3), unit_length_slack)) {
      restore_failed("the axes of a transform are not square");
    }
  }
  if (transform.scaling() <= 0.0) restore_failed("the scale of a transform is not positive");
  return transform;
}

void restore_failed(std::string_view reason) {
  sys_error(MODEL_DAMAGED_FILE, new text_error_info(MODEL_DAMAGED_FILE, std::string(reason)));
}

restore_nesting::restore_nesting() {
  // Limits how deep reading can recurse on damaged text. The test comes before the increment: if
  // it throws, the destructor does not run, and the depth is still right.
  if (input().depth >= max_nesting) restore_failed("geometry is nested too deeply");
  ++input().depth;
}

// The reader that was current at construction must be current again here, or another one's depth
// would change.
restore_nesting::~restore_nesting() { --current_reader->depth; }

// Writes an object in full through write_out when this writer first meets it, and after that only
// as the reference word and its number.
void write_shared(use_counted const* object, std::function<void()> const& write_out) {
  std::string& text = output();
  text_writer& writer = *current_writer;
  auto const write_reference = [](std::size_t number) {
    write_word(shared_reference_word);
    write_number(number);
  };
  if (auto const known = writer.shared_numbers.find(object); known != writer.shared_numbers.end())
    return write_reference(known->second);

  std::size_t const start = text.size();
  write_out();
  // Taken after write_out, because objects nested in this one have joined the list by then: if the
  // first object holds another, the inner one gets 0 and the outer one 1. A reader must call
  // note_shared_read in the same order, inner objects first, or the references will point to the
  // wrong objects.
  std::size_t number = writer.shared.size();
  // With digests the text just written gives way to a reference with its hash as the number, so
  // objects with equal text leave equal output.
  if (digests_for_shared_objects::any()) {
    std::string_view written = std::string_view(text).substr(start);
    if (written.starts_with(' ')) written.remove_prefix(1);  // unless it stands at the start of a line
    number = std::hash<std::string_view>()(written);
    // Only now may the text be cut, since the hashed view pointed into it.
    text.resize(start);
    write_reference(number);
  }
  writer.shared_numbers[object] = number;
  writer.shared.emplace_back(object);
}

use_counted* read_shared_reference() {
  // With nothing read yet the upper limit is -1, so every number is refused.
  return input().shared[read_int(0, static_cast<int>(input().shared.size()) - 1)].get();
}

void note_shared_read(use_counted* object) { input().shared.emplace_back(object); }

}  // namespace qel
