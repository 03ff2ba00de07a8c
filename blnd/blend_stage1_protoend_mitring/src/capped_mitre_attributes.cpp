/*
 * Helpers for mitring two blends by way of capped faces. One group finds the two blend ends at a
 * vertex and their sections; another measures how far the springs of a face end from the edges
 * around the blended coedges. The rest look after the marks on cross edges and caps.
 * generate_xedge_attr_list has to run while the marked edges still exist, and its carriers are
 * then handed to generate_post_xedge_merge, which puts the marks back on the edges that remain.
 */
#include "blnd/blend_stage1_protoend_mitring/src/capped_mitre_attributes.hpp"

#include <algorithm>

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Stands for the distance when there is no edge to measure to, so an empty list reads as very far
// and not as a hit.
constexpr double no_edge_distance = 1.0e20;

struct blend_end {
  COEDGE* coedge = nullptr;
  ATTRIB_FFBLEND* blend = nullptr;

  std::unique_ptr<segend> section() const { return coedge ? ext_segend_of_eval_bl_edge(blend, coedge, true) : nullptr; }
};

// Gives the end of the blend itself or, without `own`, that of its neighbour. Unless both ends are
// found the result is empty, from which the callers get a null section or blend.
blend_end end_at_mitre(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend, bool own) {
  blend_end first;
  blend_end second;
  find_mitre_atts(vertex, atts, &first.coedge, &second.coedge, &first.blend, &second.blend);
  if (!first.coedge || !second.coedge) return {};
  return (first.blend == blend) == own ? first : second;
}

void copy_cross_mark(ATTRIB_XEDGE const* mark, EDGE* onto) {
  (new ATTRIB_XEDGE(onto, mark->coedge()))->set_rem_xcur(mark->rem_xcur());
}

// Compares positions and not vertices, because the carriers have vertices of their own.
bool share_an_end(EDGE const* a, EDGE const* b) {
  auto const ends_at = [a](QELposition const& point) { return a->start_pos() == point || a->end_pos() == point; };
  return ends_at(b->start_pos()) || ends_at(b->end_pos());
}

}  // namespace

std::unique_ptr<segend> get_this_segend(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend) {
  return end_at_mitre(vertex, atts, blend, true).section();
}

std::unique_ptr<segend> get_other_segend(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend) {
  return end_at_mitre(vertex, atts, blend, false).section();
}

ATTRIB_FFBLEND* get_other_blend_att(VERTEX* vertex, ENTITY_LIST const& atts, ATTRIB_FFBLEND const* blend) {
  return end_at_mitre(vertex, atts, blend, false).blend;
}

// The largest gap between an end of a spring of the face and the nearest edge at the given
// coedges. It is 0 for a face without springs, and 1.0e20 when there is a spring but both coedges
// are null.
double capping_useful_tol(COEDGE* first, COEDGE* second, FACE const* face) {
  ENTITY_LIST at_ends;
  for (COEDGE* coedge : {first, second}) {
    if (coedge) add_edges_to_list(coedge, at_ends);
  }
  double value = 0.0;
  for (EDGE const* edge : edges_of(face)) {
    if (!find<ATTRIB_SPRING>(edge)) continue;
    value = std::max({value, vertex_on_edge(edge->start(), at_ends), vertex_on_edge(edge->end(), at_ends)});
  }
  return value;
}

double vertex_on_edge(VERTEX const* vertex, ENTITY_LIST const& edges) {
  double least = no_edge_distance;
  for (ENTITY* edge : edges) {
    least = std::min(least, tolerance_to_edge(vertex->position(), static_cast<EDGE*>(edge), false));
    // Within the resolution a nearer edge would make no difference, so the result is then small
    // but not necessarily the least.
    if (least < QELresabs) break;
  }
  return least;
}

double tolerance_to_edge(QELposition const& position, EDGE const* edge, bool unbounded, QELparameter* foot) {
  if (!edge->geometry()) sys_error(BL_MITRE_AWRY);
  curve const& bounded = edge->geometry()->equation();
  // With `unbounded` the foot may fall beyond the ends of the edge, as the limits of a subsetted
  // curve are taken off. Otherwise the distance is to the curve as bounded.
  std::unique_ptr<curve> const whole = unbounded && bounded.subsetted() ? bounded.unsubset() : nullptr;
  QELposition nearest;
  double const t = (whole ? *whole : bounded).point_perp(position, nearest);
  if (foot) *foot = t;
  return distance(position, nearest);
}

void add_edges_to_list(COEDGE* coedge, ENTITY_LIST& edges) {
  for (COEDGE const* leaving : fan_from(coedge, false).coedges) edges.add(leaving->edge());
}

void generate_xedge_attr_list(ENTITY const* entity, ENTITY_LIST& carriers) {
  for (EDGE const* edge : edges_of(entity)) {
    ATTRIB_XEDGE const* const mark = find<ATTRIB_XEDGE>(edge);
    if (!mark) continue;
    // The carrier is an edge without a curve that keeps only the end positions and the mark, with
    // new vertices and points, so it does not depend on the edge that it stands for.
    auto* const carrier = new EDGE(new VERTEX(new APOINT(edge->start_pos())), new VERTEX(new APOINT(edge->end_pos())));
    copy_cross_mark(mark, carrier);
    carriers.add(carrier);
  }
}

void generate_post_xedge_merge(ENTITY_LIST const& carriers, ENTITY const* entity) {
  for (EDGE* edge : edges_of(entity)) {
    // Springs must not become cross edges, and an edge that has kept its mark needs no second one.
    if (find<ATTRIB_XEDGE>(edge) || find<ATTRIB_SPRING>(edge)) continue;
    for (ENTITY* carrier : carriers) {
      // One common end is enough, since a merged edge may keep only one end of the marked one. The
      // first carrier that fits decides.
      if (!share_an_end(static_cast<EDGE*>(carrier), edge)) continue;
      copy_cross_mark(find<ATTRIB_XEDGE>(carrier), edge);
      break;
    }
  }
}

// The first coedge of the edge that has a segment supplies it. Without one the edge is left
// unchanged.
void munge_endcap_atts(EDGE* edge) {
  for (COEDGE const* coedge : coedges_of(edge)) {
    if (ATT_BL_SEG const* const segment = find_seg_attrib(coedge)) {
      attach_endcap_atts(segment, edge, nullptr, nullptr, nullptr, bl_end_open, bl_end_open, true);
      return;
    }
  }
}

void remove_capping_attributes(ENTITY const* entity) {
  for (EDGE const* edge : edges_of(entity)) {
    if (find<ATTRIB_XEDGE>(edge)) lose_attribs<ATTRIB_INTERCEPT>(edge);
  }
}

// Goes out from the coedge both ways round the loop and clears the marks up to the first spring on
// each side. The coedge itself is not among those reached. In a loop without springs all the
// others are cleared.
void detach_bad_xedge_attributes(COEDGE* coedge) {
  for (bool forward : {true, false}) {
    for (COEDGE const* reached : coedges_after(coedge, forward)) {
      if (isSpring(reached)) break;
      lose_attribs<ATTRIB_XEDGE>(reached->edge());
    }
  }
}

bool isSpring(COEDGE const* coedge) { return find<ATTRIB_SPRING>(coedge->edge()) != nullptr; }

// The other coedges of the loop in the order met. From a in the ring a, b, c, d that is b, c, d
// forwards and d, c, b backwards.
std::vector<COEDGE*> coedges_after(COEDGE const* coedge, bool forward) {
  std::vector<COEDGE*> others = ring_of(coedge);
  // The ring begins with the coedge itself, which is not wanted.
  others.erase(others.begin());
  if (!forward) std::ranges::reverse(others);
  return others;
}

}  // namespace qel
