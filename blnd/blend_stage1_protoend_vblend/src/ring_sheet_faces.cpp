/*
 * Builds the sheet face of a vertex blend from its ring of sections and marks its edges and
 * corners. Each section that is kept gives the face two sides, the cross curve and then the
 * spring, so the end at index i has the sides 2i and 2i + 1 throughout. The sections are sifted,
 * matched to coedges of the body and turned into side descriptions, from which the face is built.
 * The build supplies the coedges that the sides still lack, and the extra faces and the marks
 * depend on them.
 */
#include "blnd/blend_stage1_protoend_vblend/src/ring_sheet_faces.hpp"

#include <algorithm>
#include <deque>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/extra_vertex_faces.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/segment_ring.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

ATTRIB_BLEND* blend_on(COEDGE const* coedge) { return find<ATTRIB_BLEND>(coedge->edge()); }

// An edge on a periodic curve takes its range from its vertices, and may choose another turn than the pcurve has.
void match_pcurve_turn(COEDGE* coedge) {
  CURVE const* const shape = coedge->edge()->geometry();
  double const period = shape ? shape->equation().natural_period() : 0.0;
  if (!coedge->geometry() || period == 0.0) return;
  pcurve path = coedge->geometry()->equation();
  QELinterval const range = path.param_range();
  // Only whole periods are made up. With a period of 6, a coedge over 6 to 8 and a pcurve over 0
  // to 2 have middles 7 and 1, so the pcurve is shifted by 6; a difference of less than half a
  // period leaves it alone.
  double const shift = period * std::round((coedge->param_range().mid_pt() - range.mid_pt()) / period);
  if (shift == 0.0) return;
  path.reparam(range.start_pt() + shift, range.end_pt() + shift);
  coedge->set_geometry(new PCURVE(path));
}

bool smooth_throughout(EDGE* edge) {
  return bl_edge_start_smooth(edge) && bl_edge_mid_smooth(edge) && bl_edge_end_smooth(edge);
}

// A seam has both its coedges in one loop. Comparing with the edge's own coedge lists it once, and
// the list is complete before an edge is killed because that changes the loop being walked. A
// parametric surface keeps its seams.
void remove_seams(FACE* face) {
  if (face->geometry() && face->geometry()->equation().parametric()) return;
  std::vector<EDGE*> seams;
  for (COEDGE const* coedge : coedges_of(face)) {
    COEDGE const* const partner = coedge->partner();
    if (partner && partner->loop() == coedge->loop() && coedge == coedge->edge()->coedge()) {
      seams.push_back(coedge->edge());
    }
  }
  for (EDGE* seam : seams) ke(seam);
}

// A section that gives the face two sides: one across it, and the spring that follows.
struct kept_end {
  segend const* section;
  bool after_gap;             // Sections without any side were dropped just before it.
  COEDGE* leaving = nullptr;  // Of the body, from the vertex.
  FACE* cusp_face = nullptr;  // Along which the section runs, where its edge has no blend.
};

// The state of one build. `ends_` points into the sections of `ring_`, and `sides_` borrows their
// curves and the PCURVEs held in `lent_`, so the kept sections must outlive the build.
class vertex_face_builder {
 public:
  // The ring's vertex blend attribute must be owned by a vertex, since the cast is unchecked.
  vertex_face_builder(vsegment& ring, BODY* sheet, ENTITY_LIST& del_list)
      : ring_(ring), vertex_(static_cast<VERTEX*>(ring.vbl_attrib->owner())), sheet_(sheet), del_list_(del_list) {}

  std::vector<FACE*> build() {
    int const ring_size = drop_degenerate_sections();
    QEL_TRACE(blend1_module_header, 20, "\nn_sides is %d", count());
    sides_.resize(2 * ends_.size());
    for (int i = 0; i < count(); ++i) {
      locate_on_body(i);
      describe_sides(i);
    }
    FACE* const face =
        ends_.empty() ? nullptr : build_new_face(sides_, ring_.vbl_geom->blend_surf.get(), sheet_, del_list_);
    if (!face) bl_sys_error(BL_NOT_IMPLEM, vertex_);
    for (COEDGE* coedge : coedges_of(face)) {
      match_pcurve_turn(coedge);
      match_pcurve_turn(coedge->partner());
    }
    record_smooth_edges(face);

    std::vector<FACE*> faces{face};
    // The size counts dropped sections too, so a ring of three that lost one still qualifies.
    if (ring_size == 3 && edges_around(vertex_).size() == 3 && small_corners_get_faces_of_their_own())
      add_extra_faces(faces);
    mark_scaffolding(face);
    QEL_TRACE_ITEMS(blend1_module_header, 10, "\nnew face made for vertex blend is ", face);
    for (int i = 0; i < count(); ++i) {
      cross_side(i).side_coedge ? mark_cross_edge(i) : mark_zero_radius_end(i);
      mark_spring(i);
    }
    // Killing edges may take coedges to which `sides_` still refers, so this follows the last use
    // of them.
    remove_seams(face);
    return faces;
  }

 private:
  int count() const { return static_cast<int>(ends_.size()); }
  kept_end const& end_after(int i) const { return ends_[(i + 1) % count()]; }
  sheet_face_side& cross_side(int i) { return sides_[2 * i]; }
  sheet_face_side& spring_side(int i) { return sides_[2 * i + 1]; }

  // Answers how many there were.
  int drop_degenerate_sections() {
    int seen = 0;
    bool gap = false;
    // `link` is the pointer that holds the current section. Dropping a section puts its successor
    // into the same pointer, so `link` moves on only past those that are kept.
    for (std::unique_ptr<segend>* link = &ring_.sections; *link; ++seen) {
      segend& section = **link;
      if (section.is_external() || section.spring_curve) {
        ends_.push_back({&section, std::exchange(gap, false)});
        link = &section.next;
      } else {
        *link = std::move(section.next);
        gap = true;
      }
    }
    // The ring is closed, so sections dropped at its tail precede the first end. For A, x, B, y
    // with x and y dropped, both A and B follow a gap, and the answer is still 4.
    if (!ends_.empty() && gap) ends_.front().after_gap = true;
    return seen;
  }

  void locate_on_body(int i) {
    kept_end& end = ends_[i];
    COEDGE* const leaving = end.leaving = section_coedge(*end.section, *end_after(i).section, vertex_);
    if (blend_on(leaving) || !cuspate(vertex_)) return;
    if (!blend_on(leaving->previous()) || !blend_on(clockwise_neighbour(leaving))) bl_sys_error(BL_NOT_IMPLEM, vertex_);
    end.cusp_face = (reflex(leaving->previous(), leaving, true) ? leaving : leaving->partner())->face();
  }

  // Lost again at the end, unless a coedge has taken it.
  PCURVE* lend(std::unique_ptr<pcurve> const& path) {
    return path ? lent_.emplace_back(new PCURVE(*path)).get() : nullptr;
  }

  void describe_sides(int i) {
    kept_end const& end = ends_[i];
    segend const& section = *end.section;
    bool const forward = end.leaving->sense() == FORWARD;
    // The cross side runs from this corner to the opposite one, where the spring side starts. A
    // forward coedge puts the first on the right and a reversed one on the left, but at a cusp it
    // is on the right in both cases.
    bool const starts_on_right = forward || end.cusp_face;

    sheet_face_side& across = cross_side(i);
    across.corner = section.side_intercept(starts_on_right ? right_side : left_side).pos;
    across.vertex_coedge = section.side_intercept(forward ? right_side : left_side).sheet_coed;
    across.side_coedge = section.cross_sh_coed;
    if (!across.side_coedge) across.cur = section.cross_curve.get();
    if (!replace_cross_geometry(section)) {
      across.pcur = lend(section.vbl_cross_pcurve);
      across.other_pcur = lend(section.cross_pcurve);
    }

    sheet_face_side& spring = spring_side(i);
    spring.corner = section.side_intercept(starts_on_right ? left_side : right_side).pos;
    spring.vertex_coedge = section.side_intercept(forward ? left_side : right_side).sheet_coed;
    spring.cur = section.spring_curve.get();
    spring.pcur = lend(section.vbl_spring_pcurve);
    spring.other_pcur = lend(section.spring_pcurve);
  }

  // The edge blend on which a ball rolls was closed only provisionally, until the ball's path was known.
  static bool replace_cross_geometry(segend const& section) {
    COEDGE* const coedge = section.cross_sh_coed;
    if (!coedge || !section.cross_curve) return false;
    EDGE* const edge = coedge->edge();
    ATTRIB_XEDGE const* const marker = find_xedge_attrib(edge);
    if (!marker || !marker->rem_xcur()) return false;

    edge->set_geometry(make_curve(*section.cross_curve));
    // The new curve runs along the coedge. With the edge given the coedge's sense, the two
    // reversals of a reversed coedge cancel.
    edge->set_sense(coedge->sense());
    if (section.vbl_cross_pcurve) coedge->set_geometry(new PCURVE(*section.vbl_cross_pcurve));
    if (section.cross_pcurve) coedge->partner()->set_geometry(new PCURVE(*section.cross_pcurve));
    QEL_TRACE(blend1_module_header, 40, "\nsetting cross geometry into edge & coeds %g %g", edge->start_param(),
              edge->end_param());
    return true;
  }

  // Edges without a blend do not stand in the way. A variable blend does, as does one that meets
  // its left support at an angle.
  bool smooth_all_round() const {
    return count() >= 3 && patches_may_be_smooth_all_round() && std::ranges::none_of(ends_, [](kept_end const& end) {
             ATTRIB_BLEND const* const blend = blend_on(end.leaving);
             return blend && (blend->continuity(left_side) == position_continuous || is_ATTRIB_VAR_BLEND(blend));
           });
  }

  void record_smooth_edges(FACE const* face) const {
    bool const smooth = smooth_all_round();
    for (EDGE* edge : edges_of(face->loop())) {
      if (smooth) {
        edge->set_convexity(edge_cvty_tangent);
      } else if (is_tangent_cvty(edge->get_convexity())) {
        // An edge blend takes its cross edges to be smooth until it knows what lies beyond them. The mark would excuse
        // a slight crease, so it goes before the test.
        edge->set_convexity(edge_cvty_unknown);
        if (smooth_throughout(edge)) edge->set_convexity(edge_cvty_tangent);
      }
    }
  }

  // Towards a blend that meets the support at an angle, the patch must do so too.
  bl_continuity spring_continuity(int i) const {
    auto const on_support = [](COEDGE const* coedge) {
      ATTRIB_BLEND const* const blend = blend_on(coedge);
      return blend ? blend->continuity(side_from_flag(coedge->sense() == FORWARD)) : slope_continuous;
    };
    COEDGE const* const leaving = ends_[i].leaving;
    // An angle at either edge decides: if the previous one is smooth and the leaving one angled,
    // the second call returns the angle. Otherwise the leaving edge's continuity is used, whatever
    // the previous one has.
    return on_support(leaving->previous()) == position_continuous ? position_continuous : on_support(leaving);
  }

  void add_extra_faces(std::vector<FACE*>& faces) {
    for (int i = 0; i < count(); ++i) {
      COEDGE* const spring = spring_side(i).side_coedge;
      if (!spring || !ends_[i].section->spring_curve) continue;
      // This cuts the spring's coedge short, and mark_spring later marks the stretch that it still
      // covers.
      FACE* const extra =
          make_extra_vertex_face(spring, ends_[i].leaving, *ends_[i].section, spring_continuity(i), sheet_);
      if (extra) faces.push_back(extra);
    }
  }

  void mark_scaffolding(FACE* face) {
    remove_del_att(face, &del_list_);
    for (COEDGE const* coedge : coedges_of(face->loop())) {
      FACE* const beyond = coedge->partner()->face();
      // Seams are still present here, so the partner may lie in the new face itself, which must
      // not be listed. A face met along several edges is listed once.
      if (beyond == face || find<ATTRIB_EXPBLEND>(beyond) || find_del_att(beyond, &del_list_)) continue;
      add_del_att(beyond, &del_list_);
    }
  }

  // Without an edge on the cross side the record goes on a vertex: the start of the spring's
  // coedge or, if the spring has none either, of the coedge given for its corner.
  void mark_zero_radius_end(int i) {
    segend const& section = *ends_[i].section;
    COEDGE const* const next = spring_side(i).side_coedge ? spring_side(i).side_coedge : spring_side(i).vertex_coedge;
    if (!next) bl_sys_error(BL_BAD_VBL_BNDRY, vertex_);
    pcurve const* const side = section.vbl_cross_pcurve.get();
    surface const* const sf = ring_.vbl_geom->blend_surf.get();
    QELpar_pos uv;
    // The middle of the cross pcurve is preferred to the vertex's parameters on the blend surface;
    // with neither, `uv` stays as constructed.
    if (side || sf) uv = side ? side->eval_position(side->param_range().mid_pt()) : sf->param(next->start_pos());
    new ATTRIB_XVERTED(next->start(), section.blend_edge, section.left_intercept.edge_par, uv);
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nRecording zero radius blend on edge ", section.blend_edge);
  }

  void mark_cross_edge(int i) {
    kept_end const& end = ends_[i];
    COEDGE const* const across = cross_side(i).side_coedge;
    EDGE* const edge = across->edge();
    if (!find_xedge_attrib(edge, end.leaving)) {
      if (end.cusp_face) {
        QEL_TRACE(blend1_module_header, 40, "\nadding tan_x att to smooth x edge");
        std::unique_ptr<surface> const wall =
            cross_surface(edge->geometry()->equation(), end.cusp_face->geometry()->equation());
        // The wall is made from the bare surface equation, so a face reversed on its surface needs
        // it turned round.
        if (wall && end.cusp_face->sense() == REVERSED) wall->negate();
        new ATTRIB_TAN_XEDGE(edge, end.leaving, end.cusp_face, wall.get());
      } else {
        (new ATTRIB_XEDGE(edge, end.leaving))->set_rem_xcur(!end.section->cross_sh_coed && end.section->rem_cross_cur);
      }
    }

    auto const mark_corner = [](VERTEX* corner, FACE* support) {
      if (!find_adjface_attrib(corner)) new ATTRIB_ADJFACE(corner, support, QELpar_pos());
    };
    // Corners beside a gap are passed over: for A, x, B with x dropped, neither the end of A nor
    // the start of B is marked.
    if (!end.after_gap) mark_corner(across->start(), end.leaving->partner()->face());
    if (!end_after(i).after_gap) mark_corner(across->end(), end.leaving->face());
  }

  void mark_spring(int i) {
    // A spring without a coedge leaves no edge to carry the mark.
    COEDGE const* const spring = spring_side(i).side_coedge;
    if (!spring) return;
    segend const& section = *ends_[i].section;
    new ATTRIB_SPRING(spring_continuity(i), spring->edge(), ends_[i].leaving->face(), section.spring_aux_surf.get(),
                      section.spring_pcurve.get());
  }

  vsegment& ring_;
  VERTEX* vertex_;
  BODY* sheet_;
  ENTITY_LIST& del_list_;
  std::vector<kept_end> ends_;
  std::vector<sheet_face_side> sides_;
  std::deque<geometry_use<PCURVE>> lent_;
};

}  // namespace

// The builder serves for this one call. Afterwards the ring has lost its sections without sides,
// and `del_list` may have gained faces around the new one.
std::vector<FACE*> build_sheet_faces_from_vsegment(vsegment& ring, BODY* sheet, ENTITY_LIST& del_list) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nbuild_sheet_faces_from_vsegment called", ring);
  return vertex_face_builder(ring, sheet, del_list).build();
}

}  // namespace qel
