// The last argument of every exported operation, which may be null: the algorithmic version and the journal.
#pragma once

#include <memory>
#include <optional>

#include "kernel/base/version.hpp"

namespace qel {

class OrvoJournal;

class OrvoOptions {
 public:
  OrvoOptions();
  explicit OrvoOptions(OrvoVersion const& version);
  virtual ~OrvoOptions();

  // Null unless one was set: the call then keeps the version in force.
  virtual OrvoVersion const* get_version() const { return version_ ? &*version_ : nullptr; }
  void set_version(OrvoVersion const& version) { version_ = version; }

  virtual OrvoJournal& get_journal() { return *journal_; }
  bool journal_on() const { return journal_on_; }
  void set_journal_on(bool on) { journal_on_ = on; }
  // Names the file that records are appended to, and turns journaling on.
  void start_journal(char const* file_name);

 private:
  std::optional<OrvoVersion> version_;
  std::unique_ptr<OrvoJournal> journal_;
  bool journal_on_ = false;
};

inline bool journal_wanted(OrvoOptions const* options) { return options && options->journal_on(); }

}  // namespace qel
