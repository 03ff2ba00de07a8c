// The journal: a record of API calls as Scheme commands, appended to a file.
//
// Copies share the open file, which closes with the last of them or at the end of a record. With no file name, or a
// file that cannot be opened (a warning), nothing is written and file() is null, which orvo_fprintf accepts.
//
// An entity is defined by its index in its owner. The owner is saved, as it stands, to <file name>.<n>.orx, once for
// each record, and is bound to entityOwner.
#pragma once

#include <cstdio>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace qel {

class ENTITY;
class ENTITY_LIST;
class OrvoOptions;
class QELposition;
class QELvector;

class OrvoJournal {
 public:
  OrvoJournal() = default;
  OrvoJournal(OrvoJournal const&) = default;
  OrvoJournal& operator=(OrvoJournal const&) = default;
  virtual ~OrvoJournal() = default;

  // Empty when there is none.
  std::string const& file_name() const { return file_name_; }
  void set_file_name(std::string name);
  FILE* file() const { return file_.get(); }

  // Opens a record under a heading, or goes on with the last one.
  void start_api_journal(char const* name);
  void resume_api_journal();
  void end_api_journal();

  // With all its digits.
  static std::string number_text(double value);

  // Each binds a Scheme name.
  void write_ENTITY(char const* name, ENTITY const* entity);
  void write_ENTITY_LIST(char const* name, ENTITY_LIST const& entities);
  void write_float_to_scm(char const* name, double value);
  void write_logical_to_scm(char const* name, bool value);
  void write_position_to_scm(char const* name, QELposition const& position);
  void write_vector_to_scm(char const* name, QELvector const& vector);
  void write_float_array_to_scm(char const* name, std::span<double const> values);
  void write_position_array_to_scm(char const* name, std::span<QELposition const> positions);
  // Binds "ao" to the options.
  void write_orvo_options(OrvoOptions const* options);
  // The text that ends a command line: "ao", having bound it, when the options name a version, else nothing.
  char const* write_orvo_options_nd(OrvoOptions const* options);

 private:
  std::string expression_for(ENTITY const* entity);

  std::string file_name_;
  std::shared_ptr<FILE> file_;
  bool block_started_ = false;
  std::vector<std::pair<ENTITY const*, int>> saved_owners_;  // in this record, with their numbers
  int saved_count_ = 0;
};

}  // namespace qel
