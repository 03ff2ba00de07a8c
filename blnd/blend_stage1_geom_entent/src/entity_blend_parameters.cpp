// What a blend between two supports works out for itself: convexity and help point before it has its geometry, and then
// how that lies against its earmark and the edges that it came from.
#include <algorithm>
#include <optional>

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_geom_entent/help_position.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The first spring that is a curve; null when both are points.
curve const* spring_of(support_entity const* first) {
  // The order matters: geom_sense has to take the earmark's position on the same support as the
  // spring found here.
  for (support_entity const* support = first; support; support = support->next()) {
    if (support->point_curve && support->point_curve->cur()) return support->point_curve->cur();
  }
  return nullptr;
}

// Of a ball that is held to a line, about the distance of that line from the farther face.
std::optional<double> typical_radius(ATT_BL_ENT_ENT const& blend, FACE* first, FACE* second) {
  // Empty for a variable radius that is not held to a line, and then missing parameters cannot be
  // worked out.
  if (auto const* round = entity_cast<ATT_BL_CR>(&blend)) return round->radius();
  auto const* variable = entity_cast<ATT_BL_VR>(&blend);
  auto const* held = variable ? dynamic_cast<var_rad_holdline const*>(variable->left_radius()) : nullptr;
  if (!held || !held->holdline()) return {};
  // The line may be long, so its distance is taken near the faces, at the foot of the point midway
  // between their boxes. Distances of 2 and 3 to the faces give 3.
  QELposition const middle = interpolate(0.5, get_face_box(first).mid(), get_face_box(second).mid());
  QELposition const on_line = held->holdline()->eval_position(held->holdline()->foot_param(middle));
  double radius = 0.0;
  for (FACE const* face : {first, second})
    radius = std::max(radius, distance(on_line, face->geometry()->equation().find_foot(on_line).point));
  return radius;
}

int sign_of(bool positive) { return positive ? 1 : -1; }

// Springs that are cut to less than a ring keep to one turn, which may begin at the very place.
double on_turn_of(curve const* spring, double t) {
  // For a spring cut to the range 5 to 8 with period 6.283, a parameter of 0.5 becomes 6.783.
  // Closed springs and those without a period keep their value.
  if (!spring || spring->closed() || !(spring->natural_period() > 0.0)) return t;
  return reduce_to_range(spring->param_range(), spring->natural_period(), t);
}

}  // namespace

// Returns false as soon as something needed cannot be found.
bool ATT_BL_ENT_ENT::establish_parameters() {
  if (!ATT_BL_ENT::establish_parameters()) return false;
  // Values given beforehand are kept. Filling a gap takes two faces, so a blend on an edge or
  // vertex must already have its convexity and either an earmark or a help point.
  if (convexity() == bl_convexity_unknown || (!earmark() && !help_pos())) {
    auto* const first = dynamic_cast<support_face*>(support_chain());
    auto* const second = first ? dynamic_cast<support_face*>(first->next()) : nullptr;
    std::optional<double> const radius = second ? typical_radius(*this, first->face(), second->face()) : std::nullopt;
    if (!radius) return false;
    if (convexity() == bl_convexity_unknown) set_convexity(get_ff_bl_convexity(first->face(), second->face(), *radius));
    if (!earmark() && !help_pos()) help_pos_ = get_help_position(*this, *radius, first, second);
  }
  for (support_entity* support = support_chain(); support; support = support->next()) {
    if (!support->establish_parameters()) return false;
  }
  return true;
}

// The value is computed once and stored as it comes. It is brought onto the spring's turn on each
// call instead, so a spring that has been cut since still gets a parameter within its range.
double ATT_BL_ENT_ENT::ref_param() {
  if (ref_param_ == QELnull && geometry())
    set_ref_param(geometry()->ref_param(earmark() ? earmark()->cross_ref_pos : help_pos().value_or(QELposition())));
  return geometry() ? on_turn_of(spring_of(support_chain()), ref_param_) : ref_param_;
}

// Tells whether the geometry runs with the earmark's cross_dir (1) or against it (-1). The 0 for a
// missing earmark is not stored, so one that is added later still counts.
int ATT_BL_ENT_ENT::geom_sense() {
  if (!earmark()) return 0;
  if (geom_sense_ != sense_unset) return geom_sense_;
  QELunit_vector along;
  // On a sphere the direction is read from a spring, at the earmark's position on that spring's
  // support.
  if (is_sphere(&geometry()->sf())) {
    support_entity const* const first = support_chain();
    bool const on_first = first->point_curve->cur();
    curve const* const spring = spring_of(first);
    if (spring) along = spring->point_direction(on_first ? earmark()->first.position : earmark()->second.position);
  } else {
    geometry()->eval_ent_ent(ref_param(), NULL_REF, NULL_REF, along);
  }
  set_geom_sense(sign_of(dot(along, earmark()->cross_dir) > 0.0));
  return geom_sense_;
}

int ATT_BL_ENT_ENT::seq_sense() {
  bl_parent_seq_info const* const parent = parent_seq();
  if (!parent || !parent->seq_edge) return 0;
  if (seq_sense_ != sense_unset) return seq_sense_;
  int sense = 0;
  if (earmark()) {
    // Two senses that agree give 1, even when both are -1; if they differ the result is -1. An
    // earmark without a sense leaves 0.
    if (earmark()->sense != 0) sense = sign_of((geom_sense() == 1) == (earmark()->sense == 1));
  } else if (curve const* const spring = spring_of(support_chain())) {
    blend_edge const& blended = *parent->seq_edge;
    // Without an earmark, the spring is compared with the edge at the middle of the edge. A spring
    // that runs against a reversed edge runs with the sequence and gives 1.
    bool const with_edge = dot(spring->point_direction(edge_mid_pos(blended.edge)), edge_mid_dir(blended.edge)) > 0.0;
    sense = sign_of(with_edge != (blended.sense == REVERSED));
  }
  set_field(seq_sense_, sense);
  return sense;
}

// The sense that the base class reports is replaced by that of the geometry, unless the base class
// fails.
bool ATT_BL_ENT_ENT::add_markers(blend_int*& contact, int& sense) {
  if (!ATT_BL_ENT::add_markers(contact, sense)) return false;
  sense = geom_sense();
  return true;
}

}  // namespace qel
