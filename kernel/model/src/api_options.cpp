/*
 * Options for API calls: every object owns a journal from construction on, but it counts as
 * switched on only after start_journal.
 */
#include "kernel/model/api_options.hpp"

#include "kernel/model/journal.hpp"

namespace qel {

OrvoOptions::OrvoOptions() : journal_(std::make_unique<OrvoJournal>()) {}

OrvoOptions::OrvoOptions(OrvoVersion const& version) : OrvoOptions() { version_ = version; }

OrvoOptions::~OrvoOptions() = default;

void OrvoOptions::start_journal(char const* file_name) {
  get_journal().set_file_name(file_name ? file_name : "");
  journal_on_ = true;
}

}  // namespace qel
