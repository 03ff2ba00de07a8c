/*
 * Keeps one table from error codes to identifiers and texts, in which a module enters its rows
 * when constructed and from which it removes them when destroyed. A code that is not in the table
 * gives UNKNOWN_ERROR.
 */
#include "kernel/base/message_module.hpp"

#include <cstdint>
#include <map>
#include <string_view>

namespace qel {

namespace {

constexpr int block_count = 9000;

// Made on first use, so modules constructed during static initialisation find it ready and it
// outlives them.
std::map<int, message_list>& messages() {
  static std::map<int, message_list> table{{0, {"SUCCESS", "no error"}}};
  return table;
}

std::uint32_t hash_text(std::string_view text, std::uint32_t hash) {
  for (char c : text) hash = hash * 31 + static_cast<unsigned char>(c);
  return hash;
}

message_list find_message(int code) {
  auto const found = messages().find(code);
  return found != messages().end() ? found->second : message_list{"UNKNOWN_ERROR", "unknown error"};
}

}  // namespace

message_module::message_module(char const* name, message_list const* rows) : name_(name) {
  std::uint32_t const hash = hash_text(rows->ident ? rows->ident : "", hash_text(name, 0));
  // The hash picks a block of codes, and a block whose first code is taken passes the search to
  // the next, wrapping at the end: from 8999 it goes on to 0.
  for (std::uint32_t probe = 0; probe < block_count; ++probe) {
    first_code_ = (kernel_message_module::max_modules + static_cast<int>((hash + probe) % block_count)) * max_rows;
    if (!messages().contains(first_code_)) break;
  }
  for (; row_count_ < max_rows && rows[row_count_].ident; ++row_count_)
    register_message(message_code(row_count_), rows[row_count_]);
}

message_module::~message_module() {
  for (int row = 0; row < row_count_; ++row) messages().erase(message_code(row));
}

// A code already in the table keeps its old message, and the result is false.
bool register_message(int code, message_list message) { return messages().emplace(code, message).second; }

char const* find_err_ident(int code) { return find_message(code).ident; }

char const* find_err_mess(int code) { return find_message(code).text; }

}  // namespace qel
