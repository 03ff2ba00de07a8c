/*
 * Finds the section at which a blend ends against a neighbouring edge or vertex blend. Where the
 * neighbour already has sheet faces, one of them is chosen, and the section is either computed
 * from its two supports or read by section_reader from the markers round that face's loop. Where
 * it has none, the section comes from the vertex-edge geometry. Sections are handed over as owned
 * pointers, and null means that none was found. The same_sense flag is carried down to settle
 * which side is left and which is right.
 */
#include "blnd/blend_stage1/evaluated_ends.hpp"

#include <algorithm>
#include <ranges>

#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/src/vertex_edge_geometry.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_stage1_proto/proto_sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

using segend_ptr = std::unique_ptr<segend>;

// The parameters are stored only when the face has a parametric surface. Otherwise face_pars_set
// is false, and face_pars must not be relied on.
intercept intercept_in_face(FACE* face, QELpar_pos const& uv) {
  intercept end;
  end.si_rel = si_in_face;
  end.si_ent = face;
  end.face_pars_set = face && face->geometry() && face->geometry()->equation().parametric();
  if (end.face_pars_set) end.face_pars = uv;
  return end;
}

// On the coedge that belongs to the face beyond the edge, as seen from the support.
intercept intercept_on_edge(ATTRIB_ADJEDGE const& marker, FACE const* support, QELposition const& point) {
  COEDGE* coedge = marker.edge()->coedge();
  // Without a partner there is no face beyond, so the coedge on the support is kept. A null
  // support matches no coedge with a face, and then the edge's own coedge stands.
  if (coedge->face() == support && coedge->partner()) coedge = coedge->partner();
  intercept end;
  end.si_rel = si_on_edge;
  end.si_ent = coedge;
  end.edge_par = marker.edge_param();
  end.edge_par_set = true;
  if (coedge->geometry()) {
    // The pcurve only supplies a starting guess; the foot search then finds the parameters of the
    // actual point. Without a pcurve no face parameters are set here.
    QELpar_pos const guess = coedge->geometry()->equation().eval_position(by_sense_of(coedge, end.edge_par));
    end.face_pars = coedge->face()->geometry()->equation().find_foot(point, guess).uv;
    end.face_pars_set = true;
  }
  return end;
}

// Reads the section at the start of a blended coedge off the markers of a sheet face.
class section_reader {
 public:
  // A forward coedge starts at its edge's start, a reversed one at its edge's end. With same_sense
  // true, a forward coedge gives direct_ true and a reversed one false; with same_sense false the
  // two answers change places.
  section_reader(COEDGE* blended, bool same_sense)
      : blended_(blended),
        end_(blended->sense() == FORWARD ? at_start : at_end),
        direct_((end_ == at_start) == same_sense) {}

  // The first match round the loop wins. At each coedge a marked cross edge is tried before the
  // markers on the start vertex, which give a section shrunk to a point. Null means that the loop
  // carries no marker for this end.
  segend_ptr read(FACE const* face) const {
    for (COEDGE* coedge : coedges_of(face->loop())) {
      if (ATTRIB_XEDGE const* marker = marker_of_this_end(coedge)) return across(coedge, *marker);
      for (ATTRIB_XVERT const* marker : attribs_of<ATTRIB_XVERT>(coedge->start())) {
        if (marker->vertex() == blended_->start()) return at_vertex(coedge);
      }
      for (ATTRIB_XVERTED const* marker : attribs_of<ATTRIB_XVERTED>(coedge->start())) {
        if (marker->edge() == blended_->edge()) return at_edge_point(coedge, *marker);
      }
    }
    return nullptr;
  }

 private:
  ATTRIB_XEDGE const* marker_of_this_end(COEDGE const* coedge) const {
    ATTRIB_XEDGE const* marker = find_xedge_attrib(coedge->edge(), blended_);
    // The second lookup, made without the blended coedge, may return a marker that names some
    // other coedge. The tests below decide whether that one may still be used.
    if (!marker) marker = find_xedge_attrib(coedge->edge());
    COEDGE const* named = marker ? marker->coedge() : nullptr;
    // A cross edge needs a partner, because across() builds the section from the coedge on the
    // other side.
    if (!named || !coedge->partner()) return nullptr;
    // A seam occurs twice in the loop, once in each sense, so the sense has to tell the two ends
    // apart: the start takes the forward coedge and the end the reversed one. It is enough for the
    // marker to name the same edge.
    if (is_seam(coedge)) {
      return (end_ == at_start) == (coedge->sense() == FORWARD) && named->edge() == blended_->edge() ? marker : nullptr;
    }
    // suspend_passed_blends can put this attribute on a blend that another one covers. The marker
    // may then name a different coedge, which is accepted if it lies in the same loop as the
    // blended one.
    bool const taken_over = find<ATTRIB_PROP_BIBLEND_INFO>(find_ffblend_attrib(blended_->edge())) != nullptr;
    return named == blended_ || (taken_over && named->loop() == blended_->loop()) ? marker : nullptr;
  }

  // The section belongs to the start vertex of the blended coedge, which for a reversed coedge is
  // the end of the edge.
  segend_ptr new_section(COEDGE* cross) const {
    auto section = std::make_unique<segend>();
    section->blend_edge = blended_->edge();
    section->blend_vertex = blended_->start();
    section->cross_sh_coed = cross;
    return section;
  }

  segend_ptr across(COEDGE* cross, ATTRIB_XEDGE const& marker) const {
    QEL_TRACE(blend1_module_header, 40, "\n\tend edge of sheet found");
    COEDGE* back = cross->partner();
    // Either way the result starts where cross starts. The partner runs against cross, so the
    // coedge after it begins there. On a seam the partner lies in the sheet face's own loop, so
    // the coedge is reached through the one before cross instead.
    COEDGE* from_cross_start = is_seam(cross) ? cross->previous()->partner() : back->next();
    segend_ptr section = new_section(back);
    section->rem_cross_cur = marker.rem_xcur();
    for (blend_side const side : {left_side, right_side}) {
      // With direct_ true the left side is at the start of cross and the right side at its end;
      // with direct_ false they are exchanged.
      bool const at_cross_start = (side == left_side) == direct_;
      COEDGE* corner = at_cross_start ? from_cross_start : back;
      intercept& end = section->side_intercept(side);
      // The spring at a corner is the coedge that adjoins cross there: the previous one at its
      // start, the next one at its end. The whole intercept is overwritten, so sheet_coed can only
      // be set afterwards.
      end = read_corner(corner->start(), side, at_cross_start ? cross->previous() : cross->next(), at_cross_start);
      end.sheet_coed = corner;
    }
    return section;
  }

  // Neither blend has a support there.
  static bool is_above_gap(VERTEX const* corner, COEDGE const* spring) {
    ATT_BL_SEG const* const segment = find_seg_attrib(spring);
    return segment && segment->contact(corner != spring->start() ? at_end : at_start)->is_above_gap();
  }

  intercept read_corner(VERTEX const* corner, blend_side side, COEDGE const* spring, bool spring_ends_here) const {
    // This test comes before the markers are read, so a corner above a gap yields an empty
    // intercept whatever is attached to its vertex.
    if (is_above_gap(corner, spring)) return {};
    COEDGE const* key = side_coedge(blended_->edge(), side);
    ATTRIB_SPRING const* spring_marker = find_spring_attrib(spring->edge(), blended_->edge());
    FACE* support = spring_marker ? spring_marker->lateral_face() : nullptr;
    // If the marker has no key coedge, the lateral face of the spring marker takes precedence over
    // the face it names. With a key, or without a spring marker, its own face is used.
    if (ATTRIB_ADJFACE const* in_face = find_adjface_attrib(corner, key)) {
      return intercept_in_face(!in_face->key_coedge() && spring_marker ? support : in_face->face(),
                               in_face->face_param());
    }
    ATTRIB_ADJEDGE const* on_edge = find_adjedge_attrib(corner, key);
    if (!on_edge) return {};

    ATT_BL_SEG const* segment = find_seg_attrib(spring);
    // The contact of the spring's segment is preferred to the vertex marker, but only if the
    // intercept made from it names an entity. Otherwise reading goes on with the marker.
    if (ends_are_read_from_their_contacts() && segment && segment->spring()) {
      intercept from_contact, end;
      segment->contact(corner != spring->start() ? at_end : at_start)
          ->make_intercept(from_contact, spring_ends_here ? at_start : at_end,
                           {.use_partner = true, .use_shadow = true});
      end.copy_blank_info(from_contact);
      if (end.si_ent) return end;
    }
    // A keyed marker with a coedge determines the support itself, in place of the spring's lateral
    // face. It matters because intercept_on_edge steps over to the other side of the edge from
    // this face.
    if (on_edge->key_coedge() && on_edge->coedge()) support = on_edge->coedge()->face();
    return intercept_on_edge(*on_edge, support, corner->position());
  }

  // Left and right receive the same intercept, so the section has no width. The leaving coedge
  // starts at the point, and so does the partner of the coedge before it, which therefore serves
  // as the cross coedge.
  segend_ptr shrunk_to(intercept point, COEDGE const* leaving) const {
    segend_ptr section = new_section(leaving->previous()->partner());
    point.si_ent = blended_;
    point.sheet_coed = section->cross_sh_coed;
    section->left_intercept = section->right_intercept = point;
    return section;
  }

  // Only the relation is set here; a vertex needs no edge parameter, and shrunk_to adds the coedge
  // that starts there.
  segend_ptr at_vertex(COEDGE const* leaving) const {
    QEL_TRACE(blend1_module_header, 40, "\n\tend vertex of sheet found");
    intercept point;
    point.si_rel = si_at_vertex;
    return shrunk_to(point, leaving);
  }

  // The point may lie anywhere along the blended edge, so the marker has to supply its parameter,
  // and the spine position and direction are taken at that point.
  segend_ptr at_edge_point(COEDGE const* leaving, ATTRIB_XVERTED const& marker) const {
    QEL_TRACE(blend1_module_header, 40, "\n\tend vertex of sheet found (for bl edge)");
    intercept point;
    point.si_rel = si_on_edge;
    point.edge_par = marker.edge_param();
    point.face_pars = marker.face_param();
    point.pos = leaving->start()->position();
    point.dir = edge_param_dir(blended_->edge(), point.edge_par);
    segend_ptr section = shrunk_to(point, leaving);
    section->spine_pos = point.pos;
    section->spine_dir = point.dir;
    return section;
  }

  COEDGE* const blended_;
  blend_end const end_;
  bool const direct_;  // The cross coedge of the sheet face runs from the section's left to its right.
};

// Averages over the end vertices of the face's first loop, so corners at distances 2, 4 and 6 give
// 4. A loop without coedges counts as very far away, which also avoids a division by zero.
double mean_distance(FACE const* face, QELposition const& point) {
  std::vector<COEDGE*> const coedges = coedges_of(face->loop());
  double total = 0.0;
  for (COEDGE const* coedge : coedges) total += distance(coedge->end()->position(), point);
  return coedges.empty() ? d3_large_value : total / static_cast<double>(coedges.size());
}

}  // namespace

// The record on the sheet face decides the method: an entity-entity blend has its section computed
// from the two supports, while another kind is read from the markers. Without a record the result
// is null.
segend_ptr ext_segend_of_eval_bl_edge(ATTRIB_FFBLEND* att, COEDGE* coedge, bool same_sense) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\next_segend_of_eval_bl_edge called\n\tsame_sense ", same_sense);
  blend_graph const* graph = current_blend_graph();
  auto const atts = opt_ref<ENTITY_LIST const>::from_pointer(graph ? graph->all_imp_atts() : nullptr);
  FACE* face = sheet_faces_are_found_at_the_end_in_question() && uses_proto_faces()
                   ? bl_find_blend_face_at_end(att, coedge, atts, false)
                   : find_sheet_face_for_mitre(att, coedge->start());
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\next_segend_of_eval_bl_edge: sheet face is ", face);
  ATTRIB_EXPBLEND const* record = find_expblend_attrib(face);
  if (!record) return nullptr;

  auto const* entity_blend = entity_cast<ATT_BL_ENT_ENT>(record->imp_blend());
  if (!entity_blend) return ext_segend_of_eval_bl_edgevert(face, coedge, same_sense);
  support_entity* first = entity_blend->support_chain();
  segend_ptr section = make_one_segend(face, coedge->sense() == FORWARD, first, first->next(), coedge->edge(), true);
  // make_one_segend is not told about same_sense, so the sides are exchanged here. The marker
  // route hands the flag to section_reader instead.
  if (section && !same_sense) std::swap(section->left_intercept, section->right_intercept);
  return section;
}

// Searches from the last sheet face back to the first and stops at one whose record refers to this
// very vertex blend. If that face has no marker for the coedge the answer is null; earlier faces
// are not tried.
segend_ptr ext_segend_of_eval_bl_vertex(ATTRIB_VBLEND* att, COEDGE* coedge) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\next_segend_for_eval_bl_vertex called for v (nf ", att->n_sheet_faces(),
                  ") ", att->owner());
  for (FACE* face : att->sheet_faces() | std::views::reverse) {
    ATTRIB_EXPBLEND const* record = find_expblend_attrib(face);
    if (record && record->imp_blend() == att) return ext_segend_of_eval_bl_edgevert(face, coedge, false);
  }
  return nullptr;
}

segend_ptr ext_segend_of_eval_bl_edgevert(FACE* sheet_face, COEDGE* coedge, bool same_sense) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\next_segend_of_eval_bl_edgevert called\tat_start ",
                  coedge->sense() == FORWARD);
  return section_reader(coedge, same_sense).read(sheet_face);
}

segend_ptr segend_for_uneval_bl_edgevert(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge, bool from_edge) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsegend_for_uneval_bl_edgevert called (from_edge ", from_edge,
                  ") of edge ", coedge->edge());
  segend_ptr section = bl_vertedge_geom(att, atts, coedge);
  if (!section || !section->cross_curve) return section;
  if (!same_point(section->left_intercept.pos, section->right_intercept.pos)) {
    // Only the curve is turned round; the left and right intercepts stay as they are.
    if (!from_edge) section->cross_curve->negate();
    return section;
  }

  QEL_TRACE(blend1_module_header, 40, "\nZero-length cross curve");
  intercept point;
  point.si_rel = si_on_edge;
  point.si_ent = coedge;
  point.pos = section->left_intercept.pos;
  // The parameter at the coedge's start guides the projection, since on a closed curve one
  // position can belong to two parameters.
  point.edge_par = coedge->edge()->oriented_curve()->param(point.pos, edge_param_at_start(coedge));
  section->left_intercept = section->right_intercept = point;
  // Both sides are now the same point on the edge, so the zero-length curve is dropped. Callers
  // must expect a section without a cross curve.
  section->cross_curve.reset();
  return section;
}

FACE* find_sheet_face_for_mitre(ATTRIB_FFBLEND* att, VERTEX const* vertex) {
  // A suspended blend without faces of its own is represented by the active blend that covers it.
  // If there is none, there is no sheet face to find.
  ATTRIB_BLEND const* maker = att->suspended() && !att->sheet_face(0) ? find_active_biblend_attrib(att) : att;
  if (!maker) return nullptr;
  if (maker->n_sheet_faces() < 2 || maker->suspended()) return maker->sheet_face(0);
  // With several faces, the one whose corners are nearest to the vertex on average is taken: means
  // of 4 and 9 choose the first. With equal means the earlier face wins.
  return std::ranges::min(maker->sheet_faces(), {},
                          [&](FACE const* face) { return mean_distance(face, vertex->position()); });
}

}  // namespace qel
