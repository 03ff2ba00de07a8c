/*
 * Reads and edits the blend attributes of faces and tells from them how neighbouring rounds
 * relate. A face leads to its attribute through get_blend_attrib, and what is then read depends on
 * whether that is a face-face blend or a blend on one support. An end is judged in two steps: the
 * defining plane says which end a point is at, and the end condition says whether that end is
 * open. Precedence is either read off the supports or worked out from size and convexity.
 */
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/base/enum_table.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/edge_tangency.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

module_debug bhl_remake_blend_geom_module_header("bhl_remake_blend_geom");

namespace {

constexpr enum_entry prec_rel_names[] = {
    {unknown_precedence, "unknown_precedence"}, {this_precedes_adj, "this_precedes_adj"},
    {adj_precedes_this, "adj_precedes_this"},   {neither_precedes, "neither_precedes"},
    {equal_precedence, "equal_precedence"},     enum_table_end};
constexpr enum_table prec_rel_map(prec_rel_names);

ATTRIB_BLEND* declared_round(ENTITY const* face) {
  if (auto* const round = find<ATTRIB_CONST_ROUND>(face)) return round;
  return find<ATTRIB_CO_RO_FBLEND>(face);
}

// The count returned is that of the whole list, so it includes what `atts` held before the call.
template <class Faces>
int add_declared_rounds(Faces const& faces, ENTITY_LIST& atts) {
  for (ENTITY const* face : faces) atts.add(declared_round(face));
  REBLEND_TRACE(40, "\n\tget_explicit_blend_faces finds ", atts.count(), " blend face", atts.count() == 1 ? "" : "s");
  return atts.count();
}

// An attribute that is not a face-face blend is cast to ATTRIB_FBLEND without a check, so `att`
// must be one of the two kinds and not null.
double blend_size(ATTRIB_BLEND const* att) {
  if (auto const* both = entity_cast<ATTRIB_FFBLEND>(att)) return both->blend_size(true);
  return static_cast<ATTRIB_FBLEND const*>(att)->blend_size(true);
}

}  // namespace

ATTRIB_BLEND* get_blend_attrib(ENTITY const* face) {
  if (auto* const both = find<ATTRIB_FFBLEND>(face)) return both;
  return find<ATTRIB_FBLEND>(face);
}

// Face-face blends are found first, so a face that carries both kinds does not count as a round on
// one support.
bool is_fblend(FACE const* face) { return is_ATTRIB_CO_RO_FBLEND(get_blend_attrib(face)); }

int get_explicit_blend_faces(BODY const* body, ENTITY_LIST& atts) { return add_declared_rounds(faces_of(body), atts); }
int get_explicit_blend_faces(ENTITY_LIST const& faces, ENTITY_LIST& atts) { return add_declared_rounds(faces, atts); }

double bl_att_radius(ATTRIB_BLEND const* att) {
  if (auto const* both = entity_cast<ATTRIB_CONST_ROUND>(att)) return both->radius();
  auto const* const one = entity_cast<ATTRIB_CO_RO_FBLEND>(att);
  return one ? one->radius() : 0.0;
}

void set_bl_att_radius(ATTRIB_BLEND* att, double radius) {
  if (auto* const both = entity_cast<ATTRIB_CONST_ROUND>(att)) both->set_radius(radius);
  if (auto* const one = entity_cast<ATTRIB_CO_RO_FBLEND>(att)) one->set_radius(radius);
}

bool blend_radii_similar(ATTRIB_BLEND const* a, ATTRIB_BLEND const* b, double tol) {
  double const ra = bl_att_radius(a), rb = bl_att_radius(b);
  bool const similar = std::abs(ra - rb) < 0.5 * tol * std::abs(ra + rb);
  if (!similar) REBLEND_TRACE(40, "\n\tblend radii ", ra, " ", rb, " NOT similar");
  return similar;
}

bool is_convex_blend(ATTRIB_BLEND* att) {
  if (auto* const both = entity_cast<ATTRIB_FFBLEND>(att)) return both->convex();
  return static_cast<ATTRIB_FBLEND*>(att)->convex();
}

plane get_def_plane(ATTRIB_BLEND* att) {
  if (auto* const both = entity_cast<ATTRIB_FFBLEND>(att)) return both->def_plane();
  if (auto const* one = entity_cast<ATTRIB_FBLEND>(att)) return one->def_plane();
  return {};
}

bool rests_on(ATTRIB_BLEND const* att, ENTITY const* face) {
  // Null is turned away first, or a blend with a missing support would seem to rest on it.
  return face && std::ranges::count(att->supports(), face) > 0;
}

bool is_spring_coedge(COEDGE const* coedge, ATTRIB_BLEND* att, opt_ref<bool> left) {
  if (!att) att = get_blend_attrib(coedge->face());
  FACE const* const across = face_across(coedge);
  if (!att || !across || !find_support_attrib(across, att)) return false;
  if (auto* const both = entity_cast<ATTRIB_FFBLEND>(att)) {
    left.set(both->left_face() == across);
  } else if (auto* const one = entity_cast<ATTRIB_FBLEND>(att); one && one->support_face() == across) {
    left.set(one->support_on_left());
  }
  // If a blend on one support names another face than the one across, the coedge still counts as a
  // spring and `left` keeps the caller's value.
  return true;
}

bool is_cross_coedge(COEDGE const* coedge, ENTITY_LIST const& faces, std::span<int const> sequences) {
  int const own = faces.lookup(coedge->face()), across = faces.lookup(face_across(coedge));
  // `sequences` runs parallel to `faces`, so a negative index, from a face off the list, has to be
  // ruled out before it is read.
  return own >= 0 && across >= 0 && sequences[own] == sequences[across];
}

bool is_smooth_edge(EDGE const* edge, double tol) {
  COEDGE const* const coedge = edge->coedge();
  if (!coedge || !coedge->partner()) return false;
  if (coedge->face() == coedge->partner()->face()) return true;
  return find_att_edge_geombuild(edge) ? rq_is_edge_tangential(edge) : stch_check_edge_tangency(edge, tol);
}

bool is_edge_tangential(COEDGE const* coedge, double tol) {
  if (is_seam(coedge)) {
    COEDGE const* const partner = coedge->partner();
    // The two coedges of a seam run opposite ways, so the start of one is compared with the end of
    // the other. Unequal normals are no final answer: the edge test below still decides.
    if (same_vector(coedge_start_norm(coedge), coedge_end_norm(partner)) &&
        same_vector(coedge_mid_norm(coedge), coedge_mid_norm(partner)) &&
        same_vector(coedge_end_norm(coedge), coedge_start_norm(partner))) {
      return true;
    }
  }
  return is_smooth_edge(coedge->edge(), tol);
}

open_ends get_seoc(ATTRIB_BLEND const* att) {
  if (auto const* both = entity_cast<ATTRIB_FFBLEND>(att)) {
    return {both->bl_end_con_at_start() == bl_end_open, both->bl_end_con_at_end() == bl_end_open};
  }
  auto const* const one = entity_cast<ATTRIB_FBLEND>(att);
  return {one && one->bl_end_con_at_start() == bl_end_open, one && one->bl_end_con_at_end() == bl_end_open};
}

// An end is written only if its open state has to change. Anything but bl_end_open counts as
// closed here, so an end that should be closed and is not open keeps the condition it has.
void reset_seoc(ATTRIB_BLEND* att, open_ends wanted) {
  open_ends const present = get_seoc(att);
  auto const reset = [&](auto* blend) {
    if (present.at_start != wanted.at_start)
      blend->set_bl_end_con_at_start(wanted.at_start ? bl_end_open : bl_end_closed);
    if (present.at_end != wanted.at_end) blend->set_bl_end_con_at_end(wanted.at_end ? bl_end_open : bl_end_closed);
  };
  if (auto* const both = entity_cast<ATTRIB_FFBLEND>(att)) reset(both);
  if (auto* const one = entity_cast<ATTRIB_FBLEND>(att)) reset(one);
}

bool is_at_start(QELposition const& position, ATTRIB_BLEND* att) {
  return get_def_plane(att).signed_distance(position) < 0.0;
}

bool is_closed(QELposition const& position, ATTRIB_BLEND* att) { return !get_seoc(att).at(is_at_start(position, att)); }

// An empty result means that a face has no blend; unknown_precedence means that both have one but
// neither rests on the other.
std::optional<prec_rel> find_precedence(FACE const* face, FACE const* adjacent) {
  ATTRIB_BLEND const *const own = get_blend_attrib(face), *const other = get_blend_attrib(adjacent);
  if (!own || !other) return std::nullopt;
  bool const rests = rests_on(own, adjacent), bears = rests_on(other, face);
  prec_rel const found = rests && bears ? neither_precedes
                         : rests        ? adj_precedes_this
                         : bears        ? this_precedes_adj
                                        : unknown_precedence;
  REBLEND_TRACE(30, "\n\tfind_precedence called for ", face, " and ", adjacent, "\n\t\tprecedence found is ",
                prec_rel_map.string(found));
  return found;
}

prec_rel compute_precedence(ATTRIB_BLEND* own, ATTRIB_BLEND* adjacent, double tol) {
  double const size = blend_size(own), other = blend_size(adjacent);
  // Sizes count as alike within `tol` times their mean. With tol 0.01, sizes 5 and 3 give a margin
  // of 0.04, and as 5 > 3.04 the first precedes; 3 and 3.01 lie within their margin of 0.03005, so
  // convexity decides.
  double const margin = 0.5 * tol * (size + other);
  bool const convex = is_convex_blend(own), other_convex = is_convex_blend(adjacent);
  prec_rel const found = size > other + margin    ? this_precedes_adj
                         : size < other - margin  ? adj_precedes_this
                         : convex == other_convex ? equal_precedence
                         : convex                 ? this_precedes_adj
                                                  : adj_precedes_this;
  REBLEND_TRACE(30, "\n\t\tprecedence computed is ", prec_rel_map.string(found));
  return found;
}

void remove_blend_attribute(FACE const* face, ENTITY_LIST& faces, ENTITY_LIST& atts) {
  // The two lists are parallel, so the index found in one serves both, and both entries must go
  // together. The attribute is lost first, as it is reached through its list.
  int const index = faces.lookup(face);
  if (index < 0) return;
  if (auto* const att = entity_cast<ATTRIB_BLEND>(atts[index])) att->lose();
  faces.remove(index);
  atts.remove(index);
}

}  // namespace qel
