// Makes one request at one size after another, each time on a copy of the body, and measures what it comes to.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/model/entity_list.hpp"
#include "tests/stress/size_curve.hpp"
#include "tests/stress/unsized_requests.hpp"
#include "tests/support/scenario.hpp"

namespace qel {

namespace stress {

constexpr double largest_step = 0.01;  // Of what the blend takes away or adds.

// Edges that blends meet along, by their places in the request.
using blend_network = std::vector<int>;

std::vector<blend_network> networks_of(edge_array const& edges);

class sized_request {
 public:
  sized_request(BODY const* body, unsized_request const& wanted);

  BODY const* body() const { return body_; }
  unsized_request const& wanted() const { return wanted_; }
  double volume() const { return volume_; }

  sized_trial made_at(double size) const;

  // Nothing where it is refused.
  owned_body blended(double size) const;

  // What it does to the volume if its networks are made one after the other. Nothing where one is refused. All are
  // marked first, as in one call, so that none uses up the edge of another one unseen.
  std::optional<double> change_in_turn(std::vector<blend_network> const& in_turn, double size) const;

  struct attempt {
    owned_body body;  // A copy.
    std::vector<scenarios::statement> steps;
    ENTITY_LIST edges;
  };
  // Still to be made.
  attempt attempt_at(double size) const { return attempt_of(sized(wanted_, as_text(size))); }

  double change_of(owned_body const& blended) const;

 private:
  attempt attempt_of(std::string const& statements) const;

  BODY const* body_;
  unsized_request const& wanted_;
  double const volume_;
  double nominal_ = 0, balance_ = 0;
};

}  // namespace stress

}  // namespace qel
