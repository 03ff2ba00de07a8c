/*
 * Builds the faces of a reordered blend and joins them to their surroundings. A temporary constant
 * round yields the blend geometry between two sections; create_face then makes the supports, adds
 * contacts at the given boundaries, and cuts a proto face at both sections. The order matters,
 * because each cut looks up its contacts on the supports and finds nothing if they are missing.
 * The resulting piece is known by its two springs, which the stitching functions join to other
 * coedges, while cut_back trims a neighbour's sheet in the same way. Failures come back as null,
 * false or an empty piece.
 */
#include "blnd/blend_stage1_protoend_reorder/src/reordered_faces.hpp"

#include <optional>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/proto_face.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_proto/spring_imprinting.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reorder_sections.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// A point at the coedge's end is left for the next coedge.
std::optional<face_face_int> crossing_on(COEDGE* coedge, QELposition const& point) {
  face_face_int crossing;
  crossing.before = crossing.after = cont_in;
  crossing.leaving = coedge;
  // At a vertex the contact lies between two coedges, each with its own parameter. Taking the
  // start here and refusing the end below means that a vertex is claimed by one coedge of the loop
  // and not by two.
  if (point == coedge->start()->position()) {
    crossing.int_point = coedge->start()->position();
    crossing.entering = coedge->previous();
    crossing.entering_param = edge_param_at_end(crossing.entering);
    crossing.leaving_param = edge_param_at_start(coedge);
    return crossing;
  }

  EDGE const* const edge = coedge->edge();
  if (point == coedge->end()->position() || !edge->geometry()) return std::nullopt;
  curve const& path = edge->geometry()->equation();
  double t = 0.0;
  if (!path.test_point_tol(point, 0.0, NULL_REF, t)) return std::nullopt;
  // A reversed edge runs against its curve, hence the sign. On a curve of period 10, a forward
  // edge with range [8, 12] that is hit at 1 has the parameter 11.
  t = reduce_to_range(edge->param_range(), path.natural_period(), edge->sense() == REVERSED ? -t : t);
  if (t <= edge->start_param() || t >= edge->end_param()) return std::nullopt;

  crossing.int_point = point;
  crossing.entering = coedge;
  crossing.entering_param = crossing.leaving_param = t;
  return crossing;
}

// A section without width has shrunk to a point, where the face needs no cross edge.
// create_and_trim_face uses this to tell an allowed missing cut from a failed one.
bool has_width(segend const* section) { return !same_point(section->left_intercept.pos, section->right_intercept.pos); }

// Makes an untrimmed face and cuts it at one section at a time. It refers to the attribute, the
// geometry and the supports without owning them, so they must outlive it. It does not delete the
// face either: that is left to the caller when a cut fails.
class piece_cutter {
 public:
  piece_cutter(ATTRIB_FFBLEND const* att, ffblend_geom const* geom, support_face* left)
      : att_(att), surface_(*geom->blend_surf), spine_(make_spine_point_curve(geom)), left_(left) {
    // Assigned in the body because it needs the spine, and `face` is declared before `spine_` and
    // would be initialised first.
    face = make_proto_blend_face(left, surface_, att->convex() ? bl_convex : bl_concave, spine_.get(), bl_type_round,
                                 nullptr);
  }

  // Answers the cross coedge, if there is one.
  COEDGE* cut_at(segend const* section, blend_end end) const {
    // The cut runs from the left support to the right one at the start, and back from right to
    // left at the end. The springs therefore swap places around the cross coedge, which
    // create_and_trim_face allows for.
    support_entity* const near = end == at_start ? left_ : left_->next();
    blend_int* from = nullptr;
    blend_int* to = nullptr;
    if (!find_blend_int_pair(section->side_intercept(first_side(end)).pos, near,
                             section->side_intercept(second_side(end)).pos, near->neighbour(), spine_.get(), from, to,
                             /*match_second=*/true, /*force=*/false)) {
      return nullptr;
    }
    COEDGE* const cross = find_split_and_discard(face, from, to, att_->convex());
    if (!cross) return nullptr;
    make_cross_curve(cross, nullptr, surface_, spine_.get(), bl_type_round);
    return as_tolerant_as_edge(cross);
  }

  FACE* face;

 private:
  COEDGE* as_tolerant_as_edge(COEDGE* cross) const {
    EDGE const* const blended = att_->blended_edge();
    if (!is_a<TEDGE>(blended) || !sections_are_as_tolerant_as_the_edge()) return cross;
    // Replacing the edge may replace its coedge too, so the cross is found again through the
    // coedge before it.
    COEDGE const* const before = cross->previous();
    replace_edge_with_tedge(cross->edge(), blended->get_tolerance());
    return before->next();
  }

  ATTRIB_FFBLEND const* att_;
  surface const& surface_;
  std::unique_ptr<bl_point_curve> spine_;
  support_face* left_;
};

reordered_piece create_and_trim_face(ATTRIB_FFBLEND const* att, ffblend_geom const* geom, support_face* left,
                                     segend const* first, segend const* second) {
  piece_cutter const cutter(att, geom, left);
  COEDGE const* const start = cutter.cut_at(first, at_start);
  COEDGE const* const end = cutter.cut_at(second, at_end);
  // One cut is enough if the other section is a mere point, but at least one is needed, as the
  // springs are found from it. A missing cut at a section with width is a failure.
  if ((!start && !end) || (!start && has_width(first)) || (!end && has_width(second))) {
    QEL_TRACE(nblend_module_header, 30, "Failed to make proper face\n");
    delete_body(get_owning_body(cutter.face));
    return {};
  }
  // The first spring runs into the start cross and out of the end cross, so it is the previous
  // coedge of one and the next of the other.
  return start ? reordered_piece{start->previous(), start->next()} : reordered_piece{end->next(), end->previous()};
}

bool add_boundary_contacts(support_face* left, segend const* section, section_boundaries boundaries, char const* side) {
  for (COEDGE* coedge : boundaries) {
    // A null entry asks for nothing and is skipped. A boundary without a partner has no face
    // beyond and counts as a failure.
    if (!coedge || (coedge->partner() && add_coedge_blend_int(left, section, coedge, coedge->partner()->face())))
      continue;
    QEL_TRACE(nblend_module_header, 30, "Failed to make %s intercept blend_int\n", side);
    return false;
  }
  return true;
}

}  // namespace

FACE* reordered_piece::face() const { return first ? first->face() : nullptr; }

double reorder_radius(FACE const* face) {
  double const radius = blend_surface_radius(face->geometry()->equation());
  return face->sense() == REVERSED ? -radius : radius;
}

ffblend_geom_ptr build_one_reordered_geom(double radius, segend* first, segend* second) {
  FACE* const left = first->left_intercept.face();
  FACE* const right = first->right_intercept.face();
  // The back of a sheet has no surface on which a blend could rest.
  if (!left->geometry() || !right->geometry()) return nullptr;
  // Until now the sections know only their faces; this gives them positions there. The second
  // section is also placed on the faces of the first, whatever faces it was made with.
  for (segend* section : {first, second}) {
    section->set_left_incpt(section == first, left->geometry()->equation());
    section->set_right_incpt(section == first, right->geometry()->equation());
  }

  // A round without an owner, needed just to compute the geometry and lost again before the
  // return. It takes the size of the radius, and the sign goes into the convexity: -2 becomes a
  // concave round of 2.
  auto* const round = new ATTRIB_CONST_ROUND(nullptr, std::fabs(radius), {}, {}, left, right);
  round->set_cvxty(radius > 0.0 ? bl_ed_convex : bl_ed_concave);
  round->set_def_plane(
      plane(interpolate(0.5, first->spine_pos, second->spine_pos), second->spine_pos - first->spine_pos));
  // The supports are unfinished sheet faces, whose boxes may miss the spine where it bows out between the sections.
  QELbox const chord(first->spine_pos, second->spine_pos);
  // The box around the chord grows by the chord's own length, so sections 4 apart leave a margin
  // of 4 for a curved spine.
  QELbox const region = round->find_ffblend_region(/*open_at_start=*/false, /*open_at_end=*/false, first, second) |
                        enlarge_box(chord, (second->spine_pos - first->spine_pos).len());
  ffblend_geom_ptr geom =
      round->find_ffblend_geometry(/*open_at_start=*/false, /*open_at_end=*/false, first, second, region, NULL_REF);
  round->lose();
  return geom && geom->blend_surf && !geom->impossible() ? geom : nullptr;
}

reordered_piece create_face(ATTRIB_FFBLEND* att, ffblend_geom* geom, segend const* first, segend const* second,
                            section_boundaries at_first, section_boundaries at_second) {
  std::unique_ptr<support_face> supports = make_support_faces(att, geom, first, second);
  support_face* const left = supports.get();
  if (!left || !left->next()) {
    QEL_TRACE(nblend_module_header, 30, "Failed to make support stack\n");
    return {};
  }
  // Ownership passes to the attribute here, while `left` goes on pointing to the same support. A
  // failure further down leaves the supports on the attribute.
  att->push_supports(std::move(supports));
  if (!add_boundary_contacts(left, first, at_first, "first") ||
      !add_boundary_contacts(left, second, at_second, "second")) {
    return {};
  }
  left->canonicalise_interferences();
  left->next()->canonicalise_interferences();
  return create_and_trim_face(att, geom, left, first, second);
}

bool add_coedge_blend_int(support_face* left, segend const* section, COEDGE* coedge, FACE const* beyond) {
  FACE const* const face = coedge->face();
  intercept const& end = section->side_intercept(section->left_intercept.face() == face ? left_side : right_side);
  support_entity* const support = left->face() == face ? left : left->next();
  // The right side is taken above whenever the left does not match, so this test is what rejects a
  // coedge that lies on neither face.
  if (end.face() != face || support->lateral_face() != face) return false;

  // Two faces may share several edges, so the whole loop is searched for one that borders `beyond`
  // and passes through the section's end. The first hit ends the search.
  for (COEDGE* candidate : ring_of(coedge)) {
    if (!candidate->partner() || candidate->partner()->face() != beyond) continue;
    if (std::optional<face_face_int> crossing = crossing_on(candidate, end.pos)) {
      if (curve const* const spring = support->point_curve->cur()) crossing->param = spring->param(crossing->int_point);
      support->add_int(std::make_unique<blend_int_face>(support, *crossing, nullptr));
      return true;
    }
  }
  return false;
}

void stitch_to_piece(COEDGE*& joining, COEDGE*& staying) {
  // Stitching may lose either coedge. The ones before them are noted first, as a replacement can
  // be reached only from its neighbour, and they must survive the stitching themselves.
  COEDGE const* const before_joining = joining->previous();
  COEDGE const* const before_staying = staying->previous();
  stitch_bl_coedges(joining, staying);
  if (joining->is_lost()) joining = before_joining->next();
  if (staying->is_lost()) staying = before_staying->next();
}

void transfer_pcurve(COEDGE* receiving, COEDGE const* spring) {
  ATT_BL_SEG const* const segment = find_seg_attrib(spring);
  std::unique_ptr<pcurve> image = segment ? spring_on_support(segment->support()) : nullptr;
  if (!image) return;
  // The first negation turns the image to the spring's direction, in which its range is given. The
  // second, after trimming, suits the receiving coedge, which runs the other way: a spring range
  // of [0, 3] becomes [-3, 0].
  if (segment->support()->reversed) image->negate();
  receiving->set_geometry(new PCURVE(cap_trim_pcurve(std::move(image), spring->param_range())->negate()));
}

void stitch_to_spring(COEDGE* joining, COEDGE*& spring) {
  // Comes first, since it may replace the spring and the transfer must read the one that is left.
  // `joining` is passed by value, so a replacement of it is not seen by the caller.
  stitch_to_piece(joining, spring);
  transfer_pcurve(joining, spring);
}

COEDGE* cut_back(ATT_BL_SEG const* open_end, QELposition const& from, QELposition const& to) {
  blend_int* first = nullptr;
  blend_int* second = nullptr;
  if (!find_blend_int_pair(from, open_end->start()->support(), to, open_end->end()->support(), nullptr, first, second,
                           /*match_second=*/false, /*force=*/false)) {
    return nullptr;
  }
  return find_split_and_discard(open_end->coedge()->face(), first, second, false);
}

}  // namespace qel
