// What is to be annotated of the corners where convex and concave blends meet, once these are made.
#pragma once

#include <vector>

#include "blnd/blend_api/mixed_continuation.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/annotation.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// It records nothing while annotations are off.
class corner_log {
 public:
  explicit corner_log(ENTITY_LIST const& edges) : wanted_(annotations.on()) {
    if (!wanted_) return;
    for (ENTITY* edge : edges) requested_.push_back(tag(edge));
  }

  void add_corner(VERTEX* vertex) {
    if (wanted_) corners_.push_back({.vertex_tag = tag(vertex), .position = vertex->position()});
  }

  void add_edge(EDGE* edge, bool mix) {
    if (wanted_) (mix ? corners_.back().mix_edge : corners_.back().base_edge) = tag(edge);
  }

  void annotate(ENTITY const* body) const {
    if (wanted_) annotate_mixed_convexity_vertices(body, corners_, requested_);
  }

  // After a failure the roll-back does this.
  void lose_tags() const {
    for (ATTRIB_TAG* made : tags_) made->lose();
  }

 private:
  ATTRIB_TAG* tag(ENTITY* entity) { return tags_.emplace_back(copy_ATTRIB_TAG(entity, entity)); }

  bool wanted_;
  std::vector<QELmixed_convexity_anno> corners_;
  std::vector<ATTRIB_TAG*> requested_;
  std::vector<ATTRIB_TAG*> tags_;
};

}  // namespace qel
