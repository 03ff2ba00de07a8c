#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_utilities.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"
#include "blnd/blend_stage1_protoend_capping/src/edge_lines.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

namespace {

// The two coedges that a cap coedge cuts in the face on which it lies: one runs with it, one against it.
struct slit {
  COEDGE* with = nullptr;
  COEDGE* against = nullptr;
};

// Those of a cap coedge that has been stitched already; none if it has not.
slit slit_of(COEDGE const* coedge, bool concave) {
  if (coedge->partner()->partner() == coedge) return {};
  return {coedge->partner()->partner(), cap_coedge_across(coedge, concave)};
}

// How a curve leaves a point: where two have one direction, the curvature tells them apart.
struct departure {
  QELunit_vector direction;
  QELvector curvature;

  static departure at_start_of(COEDGE const* coedge) { return {coedge_start_dir(coedge), coedge_start_curv(coedge)}; }
  static departure back_from_end_of(COEDGE const* coedge) { return {-coedge_end_dir(coedge), coedge_end_curv(coedge)}; }

  bool runs_along(departure const& other) const {
    return parallel(direction, other.direction) && (curvature - other.curvature).len() < QELresnor;
  }
};

// Where the cap only touches the boundary of the face, two of its coedges end in one corner. The first of them parts
// that, and the other one lies in one of the halves.
struct face_corner {
  COEDGE* entering;
  COEDGE* leaving;

  bool is_whole() const { return entering->next() == leaving; }

  bool holds(departure const& inwards) const {
    departure const first = departure::at_start_of(leaving);
    departure const last = departure::back_from_end_of(entering);
    QELunit_vector const normal = sg_get_face_normal(leaving->face(), leaving->start()->position());
    auto const bend = [&](departure const& way) { return way.curvature % (normal * way.direction); };
    auto const turned_by = [&](departure const& way) {
      double const angle = std::atan2(first.direction * way.direction % normal, first.direction % way.direction);
      bool const alongside = std::fabs(angle) < QELresnor;
      return alongside && bend(way) > bend(first) ? 0.0 : alongside || angle < 0.0 ? angle + 2.0 * QEL_PI : angle;
    };
    double const short_of_last = turned_by(last) - turned_by(inwards);
    return std::fabs(short_of_last) < QELresnor ? bend(inwards) < bend(last) : short_of_last > 0.0;
  }
};

// The half that holds the curve; the corner itself if it has been parted in another way, or if a part of the cap runs
// on along the boundary. But it may run on along a `cross_curve`, beyond which the next blend begins.
face_corner half_towards(face_corner const& corner, departure const& inwards, COEDGE const* cross_curve) {
  COEDGE* const cut = corner.entering->next();
  COEDGE* const back = corner.leaving->previous();
  if (cut->edge() != back->edge() || cut->sense() == back->sense()) return corner;
  face_corner const before{corner.entering, cut}, after{back, corner.leaving};
  for (departure const& side : {departure::at_start_of(corner.leaving), departure::back_from_end_of(corner.entering)}) {
    if (departure::at_start_of(cut).runs_along(side)) return corner;
    if (inwards.runs_along(side))
      return cross_curve == corner.entering ? before : cross_curve == corner.leaving ? after : corner;
  }
  return before.holds(inwards) ? before : after;
}

// Whether another blend has been joined to this one there.
bool is_mitre(COEDGE const* coedge) {
  FACE const* const beyond = coedge && !find_seg_attrib(coedge) ? face_across(coedge) : nullptr;
  return beyond && beyond->geometry() && find_expblend_attrib(beyond);
}

// Stitches one coedge of a cap into the face of the sheet on which it lies.
class coedge_stitch {
 public:
  coedge_stitch(COEDGE* coedge, ENTITY_LIST const& along, bool concave)
      : coedge_(coedge),
        partner_(coedge->partner()),
        edge_(coedge->edge()),
        info_(find_cap_att(coedge)),
        along_(along),
        concave_(concave) {}

  void choose_corners() {
    COEDGE const* const coincident = info_->coi_coedge();
    bool const on_cross_curve = segment_kinds::is_cross_edge(find_seg_attrib(coincident)) || is_mitre(coincident);
    for (blend_end const end : {at_start, at_end}) {
      face_face_int* const crossing = info_->ffi(end);
      if (!crossing || !crossing->entering || !crossing->leaving || outside(end)) continue;
      face_corner const corner{crossing->entering, crossing->leaving};
      if (corner.is_whole()) continue;
      face_corner const half =
          half_towards(corner, end == at_start ? departure::at_start_of(coedge_) : departure::back_from_end_of(coedge_),
                       on_cross_curve ? coincident : nullptr);
      crossing->entering = half.entering;
      crossing->leaving = half.leaving;
    }
  }

  // Each end that lies on the boundary of the face must lie in one corner of it. An edge can be stitched only once: the
  // cap may not lie on the sheet with both its sides. Nor may it run to and fro along one edge of the sheet.
  bool possible() const {
    if (partner_->partner() != coedge_) return false;
    COEDGE const* coincident = info_->coi_coedge();
    if (coincident && (!coincident->partner() || coincident->partner()->partner() != coincident)) return false;
    return std::ranges::all_of(std::array{at_start, at_end}, [&](blend_end end) {
      face_face_int const* crossing = info_->ffi(end);
      return !crossing || (crossing->entering && (outside(end) || crossing->entering->next() == crossing->leaving));
    });
  }

  void run(BODY const* sheet, cap_open_faces const* neighbours, ENTITY_LIST* face_ints) {
    COEDGE* const coincident = info_->coi_coedge();
    face_face_int const* start = info_->start_ffi();
    face_face_int const* end = info_->end_ffi();
    if (start) update_tool_vertex(coedge_, start->entering->end(), at_start);
    if (end) update_tool_vertex(coedge_, end->entering->end(), at_end);
    COEDGE* const joined_at_start = start ? find_joined_coedge(start->entering, concave_, true) : nullptr;
    COEDGE* const joined_at_end = end ? find_joined_coedge(end->leaving, concave_, false) : nullptr;

    cut_slit();
    link_slit(at_start);
    link_slit(at_end);
    join_cap_loop(joined_at_start, at_start);
    join_cap_loop(joined_at_end, at_end);

    settle_records(sheet, neighbours);
    // What lies between the slit and the boundary that it runs along is a face of two sides and no area.
    if (coincident && coincident->next()->edge() == edge_) remove_sliver(coincident, face_ints);
    info_->lose();
    new ATT_CAP_INFO(coedge_);
  }

 private:
  VERTEX* vertex(blend_end end) const { return end == at_start ? coedge_->start() : coedge_->end(); }

  // Whether the coedge runs outside the face next to this end.
  bool outside(blend_end end) const {
    face_face_int const* crossing = info_->ffi(end);
    return crossing && ((end == at_start) == info_->sense() ? crossing->after : crossing->before) == cont_out;
  }

  // The cap's edge is drawn into the face on which it lies: first as a slit by itself, a loop that runs to and fro.
  // Then each end is linked in, where it reaches the boundary or the slit of the coedge before. When the slits reach
  // from boundary to boundary, they have cut the face in two.
  //
  //     +-------------+        +-------------+        +------+------+
  //     |             |        |   o=====o   |        |      |      |
  //     |    face     |   ->   |    slit     |   ->   |      |      |
  //     +-------------+        +-------------+        +------+------+
  void cut_slit() {
    slit_ = {cap_new_coedge(edge_, coedge_->sense()), cap_new_coedge(edge_, partner_->sense())};
    cap_link(slit_.with, slit_.against);
    cap_link(slit_.against, slit_.with);
    add_loop(info_->face(), new LOOP(slit_.with));

    if (int const index = info_->pcur_index(); index != 0) {
      slit_.with->set_geometry(new PCURVE(edge_->geometry(), index));
      slit_.against->set_geometry(new PCURVE(edge_->geometry(), -index));
    } else if (auto image = cap_trim_pcurve(cap_copy_pcurve(info_->pcur()), slit_.with->param_range())) {
      slit_.with->set_geometry(new PCURVE(*image));
      slit_.against->set_geometry(new PCURVE(image->negate()));
    }

    if ((coedge_->sense() == REVERSED) != concave_) {
      set_partner_ring(edge_, std::array{slit_.with, slit_.against, coedge_, partner_});
    } else {
      set_partner_ring(edge_, std::array{slit_.with, partner_, coedge_, slit_.against});
    }
  }

  // Links an end of the slit into the corner of the face that it reaches, or to the slit that it continues.
  void link_slit(blend_end end) {
    if (outside(end)) return;
    COEDGE* entering = nullptr;
    COEDGE* leaving = nullptr;
    if (face_face_int const* crossing = info_->ffi(end)) {
      entering = crossing->entering;
      leaving = crossing->leaving;
    } else {
      COEDGE const* neighbour = end == at_start ? coedge_->previous() : coedge_->next();
      slit const continued = neighbour->edge() != edge_ ? slit_of(neighbour, concave_) : slit();
      if (!continued.with) return;
      entering = end == at_start ? continued.with : continued.against;
      leaving = end == at_start ? continued.against : continued.with;
    }
    cap_link(entering, end == at_start ? slit_.with : slit_.against);
    cap_link(end == at_start ? slit_.against : slit_.with, leaving);
    rerecord_edge(end);

    COEDGE* const met = end == at_start ? entering : leaving;
    if (met->loop() == slit_.with->loop()) {
      part_loops(slit_.with, slit_.against);
    } else {
      join_loops(met, slit_.with);
    }
  }

  // Where the cap leaves the sheet's faces, its loop turns onto the loop that runs round the outside of the sheet.
  void join_cap_loop(COEDGE* joined, blend_end end) {
    COEDGE* const own = end == at_start ? coedge_->previous() : coedge_->next();
    if (!joined || along_.contains(own)) return;
    if (end == at_start) {
      cap_link(joined->previous(), coedge_);
      cap_link(own, joined);
    } else {
      cap_link(coedge_, joined->next());
      cap_link(joined, own);
    }
    rerecord_edge(end);

    if (joined->loop() == coedge_->loop()) return part_loops(joined, coedge_);
    FACE* const face = coedge_->face();
    join_loops(joined, coedge_);
    if (!face->loop()) remove_face(face);
  }

  // A loop is marked while it holds a slit that has not cut anything off.
  static void join_loops(COEDGE* kept, COEDGE* joined) {
    LOOP* const loop = cap_join_loops(kept, joined, false);
    if (!find_cap_att(loop)) new ATT_CAP_INFO(loop);
  }

  static void part_loops(COEDGE* kept, COEDGE* moved) {
    cap_split_face(kept, moved, true);
    lose_attribs<ATT_CAP_INFO>(moved->loop());
  }

  void rerecord_edge(blend_end end) const {
    vertex(end)->delete_edge(edge_);
    cap_make_reachable(vertex(end), edge_);
  }

  void settle_records(BODY const* sheet, cap_open_faces const* neighbours) const {
    ATT_CAP_INFO* const beyond = find_cap_att(partner_);
    if (info_->univex() && beyond && !(neighbours && neighbours->is_blend_face(beyond->face()))) {
      beyond->set_univex(false);
      beyond->set_external(true);
    }
    for (VERTEX const* end : {coedge_->start(), coedge_->end()}) {
      while (ATT_CAP_INFO* stale = find_cap_att(end, sheet)) stale->lose();
    }
  }

  // The sheet's own edge takes the place of the cap's, which goes with the sliver.
  void remove_sliver(COEDGE* boundary, ENTITY_LIST* face_ints) {
    COEDGE* const sliver_side = boundary->next();
    COEDGE* const kept_side = sliver_side == slit_.with ? slit_.against : slit_.with;
    COEDGE* const outer = boundary->partner();
    EDGE* const kept_edge = boundary->edge();

    std::vector<COEDGE*> ring = partners_of(sliver_side);
    if (outer->sense() != sliver_side->sense()) std::ranges::reverse(ring);
    ring.insert(ring.begin(), outer);
    for (std::size_t i = 1; i < ring.size(); ++i) {
      ring[i]->set_edge(kept_edge);
      ring[i]->set_sense(!ring[i - 1]->sense());
    }
    set_partner_ring(kept_edge, ring);
    kept_edge->set_convexity(edge_cvty_unknown);  // Two blends may have met smoothly there.
    kept_side->set_geometry(boundary->geometry());
    boundary->set_edge(edge_);
    boundary->set_sense(!sliver_side->sense());
    set_partner_ring(edge_, std::array{boundary, sliver_side});
    for (VERTEX* end : {edge_->start(), edge_->end()}) {
      cap_make_reachable(end, edge_);
      cap_make_reachable(end, kept_edge);
    }

    if (std::unique_ptr<pcurve> const image = pcurve_of(partner_, false)) {
      image->reparam(partner_->start_param(), partner_->end_param());
      partner_->set_geometry(new PCURVE(*image));
    }
    record_contact(outer, face_ints);
    cap_fix_up_vfints(ENTITY_LIST{sliver_side, boundary});

    FACE* const sliver = sliver_side->face();
    for (int i = along_.lookup(coedge_) + 1; i < along_.count(); ++i) {
      ATT_CAP_INFO* const later = find_cap_att(along_[i]);
      if (later->face() == sliver) later->set_face(kept_side->face());
      for (blend_end const end : {at_start, at_end}) {
        face_face_int* const crossing = later->ffi(end);
        if (crossing && crossing->entering == boundary) crossing->entering = kept_side;
        if (crossing && crossing->leaving == boundary) crossing->leaving = kept_side;
      }
    }
    delete_face(sliver);
  }

  // The cap's face now touches the face that lies beyond the shared edge, which no intersector would find.
  void record_contact(COEDGE const* outer, ENTITY_LIST* face_ints) const {
    ATT_CAP_INFO const* beyond = find_cap_att(outer);
    EDGE const* edge = outer->edge();
    if (!beyond || !beyond->face() || !edge->geometry()) return;
    FACE* const face = find_cap_att(partner_->face()) ? cap_face_of(partner_->face()) : partner_->face();
    if (!face) return;
    ATTRIB_FACEINT* known = find_faceint(face, beyond->face());
    if (!known) known = find_faceint(beyond->face(), face);
    if (find_box_att(known)) return;
    if (!known) known = new ATTRIB_FACEINT(face, beyond->face());
    if (face_ints) face_ints->add(known);

    auto line = std::make_unique<surf_surf_int>(edge->oriented_curve());
    terminate_at(*line, edge, at_start);
    terminate_at(*line, edge, at_end);
    line->pcur1 = pcurve_of(partner_, partner_->sense());
    line->pcur2 = cap_copy_pcurve(beyond->pcur());
    if (!line->pcur2 && beyond->pcur_index() != 0)
      line->pcur2 = edge->geometry()->equation().pcur(beyond->pcur_index());
    if (line->pcur2 && outer->sense() == REVERSED) line->pcur2->negate();
    set_tangent_relations(*line);
    if (known->owner() != face) line->transpose();
    insert_records(known->edit_intersect(), std::move(line));
  }

  COEDGE* coedge_;
  COEDGE* partner_;
  EDGE* edge_;
  ATT_CAP_INFO* info_;
  ENTITY_LIST const& along_;
  bool concave_;
  slit slit_;
};

}  // namespace

bool stitch_tool_and_blank(ENTITY_LIST& along, bool concave, BODY* sheet, cap_open_faces const* neighbours,
                           ENTITY_LIST* face_ints) {
  for (ENTITY* coedge : along) {
    coedge_stitch stitch(static_cast<COEDGE*>(coedge), along, concave);
    stitch.choose_corners();
    if (!stitch.possible()) return false;
    stitch.run(sheet, neighbours, face_ints);
  }
  return true;
}

}  // namespace qel
