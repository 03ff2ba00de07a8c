// What the levels of the checker share.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/topology/checker.hpp"

namespace qel {

class EDGE;

class fault_log {
 public:
  explicit fault_log(BODY const* body) : body_(body) {}
  enum class errors { raised, logged };
  fault_log(BODY const* body, errors what_becomes) : body_(body), errors_(what_becomes) {}

  // The message reads "<entity> <complaint> <other>, at <where>".
  void add(fault_kind kind, ENTITY const* entity, std::string const& complaint, ENTITY const* other = nullptr,
           std::optional<QELposition> where = std::nullopt);
  // Runs a test of an entity, which may raise.
  template <class Test>
  void examine(ENTITY const* entity, Test const& test) {
    if (errors_ == errors::raised) return test();
    if (outcome const done = trap_errors(test); !done.ok())
      add(fault_kind::not_examined, entity, std::string("cannot be examined: ") + done.message());
  }
  bool clean() const { return report_.ok(); }
  check_report const& report() const { return report_; }

 private:
  std::string name_of(ENTITY const* entity);

  BODY const* body_;
  errors errors_ = errors::raised;
  check_report report_;
  std::vector<std::pair<int, ENTITY_LIST>> numberings_;
};

std::string as_text(double number);

void check_links(BODY const* body, fault_log& log);
void check_geometry(std::span<EDGE* const> edges, fault_log& log);
// Given suspects, only crossings with one of those edges are sought.
void check_loops(FACE const* face, fault_log& log, ENTITY_LIST const* suspects = nullptr);
void check_shell_nesting(BODY const* body, fault_log& log);

}  // namespace qel
