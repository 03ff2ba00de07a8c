// What a face contact tells the Boolean about where the sheet meets the body.
#include <cmath>
#include <utility>

#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// How a curve lies to a surface just before and just after a point. along turns the pair to a
// coedge's direction: {curve_out, curve_in} becomes {curve_in, curve_out} for a reversed coedge.
// The defaults leave both sides unknown.
struct relations {
  curve_surf_rel before = curve_unknown;
  curve_surf_rel after = curve_unknown;

  relations along(COEDGE const* coedge) const { return coedge->sense() == FORWARD ? *this : relations{after, before}; }
};

constexpr relations coincident{curve_coin, curve_coin};

// One coedge of each face of the body at the contact, beginning with the leaving one.
std::vector<COEDGE*> coedges_round(blend_int_face const& contact) {
  COEDGE* leaving = contact.ffi().leaving;
  // At a vertex the faces are found by walking the fan of coedges that starts with the leaving
  // one. Inside an edge the coedges of that edge are enough.
  if (!leaving || at_vertex(&contact)) return fan_from(leaving).coedges;
  std::vector<COEDGE*> ring = partners_of(leaving);
  ring.insert(ring.begin(), leaving);
  return ring;
}

bool touches_tangentially(blend_int_face const& contact) {
  auto const* support = dynamic_cast<support_face const*>(contact.support());
  return support && support->tangent;
}

bl_convexity convexity_at(blend_int_face const& contact, COEDGE const* sheet_coedge, bl_coedge_place place) {
  ATT_BL_SEG const* segment = find_seg_attrib(sheet_coedge);
  // The segment on the sheet's coedge takes precedence over one stored on its vertex for this
  // support. A place within the coedge looks at the end vertex, as does the end itself. With no
  // segment at all the convexity is unknown, which the two relation functions below treat
  // differently.
  if (!segment) {
    segment =
        find_seg_attrib(place == bl_at_coedge_start ? sheet_coedge->start() : sheet_coedge->end(), contact.support());
  }
  return segment ? segment->convexity() : bl_convexity_unknown;
}

// Of the support's boundary against the blend surface.
relations boundary_relations(blend_int_face const& contact, bl_convexity convexity) {
  // A tangential contact stays on one side of the blend surface, so both halves get the same
  // relation. Anything but convex, unknown included, counts as inside.
  if (touches_tangentially(contact)) {
    curve_surf_rel const side = convexity == bl_convex ? curve_out_tangent : curve_in_tangent;
    return {side, side};
  }
  // A reversed support and a concave blend each swap inside and outside, and together they cancel.
  // On an unreversed support, a spring inside the face gives curve_in for a convex blend and
  // curve_out for a concave one.
  bool const exchanged = contact.support()->reversed != (convexity == bl_concave);
  auto const relation = [&](bl_containment spring) { return in_or_on(spring) != exchanged ? curve_in : curve_out; };
  return {relation(contact.before()), relation(contact.after())};
}

// Of an edge of the sheet that ends on the support, against the support's surface.
relations touching_relations(blend_int_face const& contact, bl_convexity convexity, blend_end end) {
  // Without a known convexity nothing is claimed about either side.
  if (convexity == bl_convexity_unknown) return {};
  bool const convex = convexity == bl_convex;
  if (touches_tangentially(contact)) {
    // The tangent sides are opposite to those in boundary_relations, as here the sheet's edge is
    // measured against the body and not the body's edge against the sheet.
    curve_surf_rel const side = convex ? curve_in_tangent : curve_out_tangent;
    return {side, side};
  }
  // Start and convexity each exchange the pair. A convex blend has {curve_out, curve_in} at the
  // start and {curve_in, curve_out} at the end; a concave one has them the other way round.
  return (end == at_start) == convex ? relations{curve_out, curve_in} : relations{curve_in, curve_out};
}

bool capped_beyond(COEDGE const* sheet_coedge, bl_coedge_place place) {
  if (place == bl_within_coedge) return false;
  COEDGE const* neighbour = place == bl_at_coedge_start ? sheet_coedge->previous() : sheet_coedge->next();
  // A neighbour that carries no segment counts as a cap too.
  ATT_BL_SEG const* segment = find_seg_attrib(neighbour);
  return neighbour && (!segment || segment->cap());
}

// Whether the spring meets a new face here, beyond the boundary of its support.
bool meets_neighbour(blend_int_face const& contact, bool at_an_end) {
  face_face_int const& record = contact.ffi();
  if (!record.entering || !record.leaving) return false;
  // While the spring runs along the boundary with the same face across it on both sides, nothing
  // new is met, except at an end of the sheet's coedge, where the contact still has to be
  // recorded.
  bool const runs_along = record.before == cont_on && record.after == cont_on;
  if (runs_along && !at_an_end && face_across(record.entering) == face_across(record.leaving)) return false;
  // Excludes the support meeting itself: entering and leaving are partners, and the face across is
  // the support's own.
  return record.entering != record.leaving->partner() || face_across(record.entering) != contact.support()->entity;
}

}  // namespace

// Records the sheet's face with every face round the contact and a null intersection in each pair.
void blend_int_face::attach_non_ints(COEDGE* sheet_coedge, bl_coedge_place) {
  for (COEDGE const* coedge : coedges_round(*this)) bl_add_faceint(sheet_coedge->face(), coedge->face(), nullptr);
}

void blend_int_face::attach_body_ints(COEDGE* sheet_coedge, bl_coedge_place place) {
  // Both coedges are needed for all that follows; a contact off the boundary adds no records.
  if (!ffi_.entering || !ffi_.leaving) return;
  FACE* sheet_face = sheet_coedge->face();
  QELpar_pos guess;
  QELpar_pos const uv = sheet_face->geometry()->equation().param(point(), blend_uv_guess(guess));
  auto const record = [&](COEDGE* coedge, double t, relations sides) {
    bl_set_efint(point(), sheet_face, coedge, t, uv, sides.before, sides.after);
  };

  bool const vertex = at_vertex(this);
  if (vertex) {
    // Edges at the corner itself are left to the loop at the end, which knows how the spring runs
    // to them. The remaining edges at the vertex are recorded with unknown relations. The
    // comparison is by edge, so a partner coedge of a corner edge is skipped as well.
    std::array const corner{ffi_.entering, ffi_.leaving, ffi_.entering->next(), ffi_.leaving->previous()};
    for (COEDGE* coedge : coedges_round(*this)) {
      if (std::ranges::find(corner, coedge->edge(), &COEDGE::edge) == corner.end()) {
        record(coedge, edge_param_at_start(coedge), {});
      }
    }
  }

  auto const runs_along = [&](contact_side side) {
    return ffi_.tang != tang_cross && (side == leaving_side ? ffi_.along_leaving() : ffi_.along_entering()) == cont_on;
  };
  // A closed sheet coedge on a periodic blend has one vertex for start and end, so the spring
  // passes through there as it does within a coedge.
  bool const passes_through =
      place == bl_within_coedge || (sheet_coedge->start() == sheet_coedge->end() && periodic_blend(support()));
  // The spring merely touches one coedge here: it enters and leaves at the same parameter, runs
  // along the boundary on at least one side, and does not stop. Such a touch adds no record.
  if (ffi_.entering == ffi_.leaving && (runs_along(entering_side) || runs_along(leaving_side)) && passes_through &&
      std::fabs(ffi_.entering_param - ffi_.leaving_param) < QELresnor) {
    return;
  }

  relations const crossing = boundary_relations(*this, convexity_at(*this, sheet_coedge, place));
  for (contact_side const side : both_contact_sides) {
    bool const leaving = side == leaving_side;
    // Inside an edge the entering side has already recorded the only place, and a second pass
    // would repeat it. The break relies on both_contact_sides listing the entering side first.
    if (leaving && !vertex) break;
    auto const [coedge, t] = beside(side);
    // Where two corners were merged into one contact, the spring runs along a coedge of the other corner.
    COEDGE* alongside = leaving ? ffi_.entering->next() : ffi_.leaving->previous();
    // In a simple corner entering->next() is the leaving coedge, so alongside and coedge agree and
    // one coincident record is enough. In a merged corner they differ: the coedge gets its
    // crossing relation, and the one alongside is recorded as coincident after it.
    if (runs_along(side) && (!vertex || alongside == coedge)) {
      record(coedge, t, coincident);
      continue;
    }
    record(coedge, t, crossing.along(coedge));
    if (runs_along(side)) {
      record(alongside, leaving ? edge_param_at_start(alongside) : edge_param_at_end(alongside), coincident);
    }
  }
}

void blend_int_face::attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) {
  blend_end const end = place == bl_at_coedge_start ? at_start : at_end;
  double const t = end == at_start ? edge_param_at_start(sheet_coedge) : edge_param_at_end(sheet_coedge);
  // The position comes from the sheet's vertex, while the parameters on the body are looked up at
  // the contact's point. Any place other than the start is handled as the end.
  QELposition const position = (end == at_start ? sheet_coedge->start() : sheet_coedge->end())->position();
  auto const record_face_of = [&](coedge_place const& body) {
    bl_set_efint(position, body.coedge->face(), sheet_coedge, t, bl_get_face_pars(body.coedge, body.t, point()),
                 curve_unknown, curve_unknown);
  };

  relations const sides = touching_relations(*this, convexity_at(*this, sheet_coedge, place), end);
  bl_set_efint(position, support()->lateral_face(), sheet_coedge, t, support()->param(point(), param()).uv,
               sides.before, sides.after);
  if (!ffi_.entering) return;

  // Picks the half of the spring that lies beyond the sheet's end. On an unreversed support that
  // is the half before the contact at the start and the one after it at the end. If that half runs
  // along the boundary, the face of the coedge beside the opposite half is recorded.
  bool const goes_on_before = (end == at_end) == support()->reversed;
  if ((goes_on_before ? ffi_.before : ffi_.after) == cont_on) {
    record_face_of(goes_on_before ? ffi_.beside_after() : ffi_.beside_before());
  }

  ATT_BL_SEG const* segment = find_seg_attrib(sheet_coedge);
  if (!segment || segment->cap() || capped_beyond(sheet_coedge, place)) return;
  for (COEDGE* coedge : coedges_round(*this)) {
    // The remaining faces are recorded only for a segment that goes on uncapped on both counts. A
    // face that already has a record with this edge is left alone, so the relations set above are
    // not doubled or replaced by unknown ones.
    if (find_efint(sheet_coedge->edge(), coedge->face())) continue;
    record_face_of({coedge, at_vertex(this) ? edge_param_at_start(coedge) : ffi_.leaving_param});
  }
}

void blend_int_face::attach_spring_ints(COEDGE* sheet_coedge, double t, bool coincident_only) {
  EDGE const* edge = sheet_coedge->edge();
  // The comparison is exact, so t has to be the edge's own end parameter for an end to be
  // recognised. At an end the vertex gives the position and the support face is recorded as
  // coincident, since the spring lies on it.
  VERTEX const* vertex = t == edge->start_param() ? edge->start() : t == edge->end_param() ? edge->end() : nullptr;
  QELposition const position = vertex ? vertex->position() : point();
  if (vertex) {
    bl_set_efint(position, support()->lateral_face(), sheet_coedge, t, support()->param(position, param()).uv,
                 curve_coin, curve_coin);
  }
  if (!meets_neighbour(*this, vertex != nullptr)) return;

  for (bool const beyond : {false, true}) {
    coedge_place const body = beyond ? ffi_.beside_after() : ffi_.beside_before();
    bool const along = (beyond ? ffi_.after : ffi_.before) == cont_on;
    COEDGE* across = body.coedge->partner();
    // Each half looks across its own coedge. Free edges have nothing across, and coincident_only
    // keeps just the halves that run along the boundary; a half that does not is recorded as
    // unknown.
    if (!across || (coincident_only && !along)) continue;
    curve_surf_rel const relation = along ? curve_coin : curve_unknown;
    bl_set_efint(position, across->face(), sheet_coedge, t, bl_get_face_pars(across, body.t, position), relation,
                 relation);
  }
}

}  // namespace qel
