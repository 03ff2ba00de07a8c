/*
 * Builds the ring of sections that bounds a vertex blend, together with the geometry that fills
 * it. ring_builder walks the edges round the vertex, gets a section for each, and rejects
 * unblended edges that it cannot deal with. It then describes the same ring as a chain of vsegend
 * objects, gives that to the vertex blend's geometry search, and moves the resulting curves back
 * into the sections by position, so the walk order has to be kept throughout. The free functions
 * at the end work out directions, corners and coedges of single sections, partly for the builder
 * itself.
 */
#include "blnd/blend_stage1_protoend_vblend/src/segment_ring.hpp"

#include <algorithm>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1/cusp_mates.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

template <class T>
opt_ref<T const> if_any(std::unique_ptr<T> const& held) {
  return opt_ref<T const>::from_pointer(held.get());
}

// A null result leaves what the section already had.
template <class T>
void take_if_set(std::unique_ptr<T>& place, std::unique_ptr<T>& made) {
  if (made) place = std::move(made);
}

// `forward` says that the vertex is at the start of the section's edge.
QELposition corner_of(segend const& section, bool forward, blend_end end) {
  // Without a sheet coedge the side depends on the edge's direction. For a forward edge the
  // section starts at its right intercept and ends at its left one; for a reversed edge it is the
  // other way round.
  if (COEDGE const* across = section.cross_sh_coed)
    return (end == at_end ? across->end() : across->start())->position();
  return section.side_intercept(forward == (end == at_end) ? left_side : right_side).pos;
}

// A section that is one point of the sheet borrows the coedge that starts there.
bool at_one_vertex(segend const& section) {
  return section.cross_sh_coed && section.left_intercept.si_rel == si_at_vertex &&
         section.left_intercept.si_ent == section.right_intercept.si_ent;
}

QELunit_vector spring_direction(ffblend_geom const* geom, segend const& section, blend_side side, bool by_parameter) {
  if (!geom) return null_unitvec;
  // With no blend surface and a spring shrunk to a point, or with both intercepts in one place,
  // the spring gives no usable direction. The edge's own direction stands in, negated on the left
  // because the left spring runs against the edge.
  bool const collapsed = !geom->blend_surf && (geom->left_spring.is_point() || geom->right_spring.is_point());
  if (collapsed || same_point(section.left_intercept.pos, section.right_intercept.pos)) {
    QELunit_vector const along = edge_param_dir(section.blend_edge, section.spine_par);
    return side == left_side ? -along : along;
  }
  curve const& spring = *geom->spring(side).cur();
  // The left spring is parametrised backwards: a spine parameter of 0.3 is looked for at -0.3 on
  // the left spring and at 0.3 on the right. By parameter, the direction is evaluated right there;
  // otherwise the value just starts the search for the intercept's position.
  double const guess = side == left_side ? -section.spine_par : section.spine_par;
  return by_parameter ? spring.eval_direction(guess) : spring.point_direction(section.side_intercept(side).pos, guess);
}

// The coedge at which the section's blend has a face. Where that has needed none, its coedge is that of the patch
// beyond, but the patch is to suit the blend nevertheless.
COEDGE const* coedge_of_blend(segend const& section) {
  return section.cross_ffbl_geom ? nullptr : section.cross_sh_coed;
}

// Runs round the vertex blend, and so against the edge blend's own coedge.
std::unique_ptr<pcurve> pcurve_on_neighbour(segend const& section, curve const* across, surface const* neighbour) {
  // The sources are tried in order: the section's own pcurve, then that of the sheet coedge's
  // partner, then those kept by an intersection curve.
  if (section.cross_pcurve) return std::make_unique<pcurve>(-*section.cross_pcurve);
  if (COEDGE const* coedge = coedge_of_blend(section); coedge && coedge->partner()->geometry()) {
    return coedge->partner()->geometry()->trans_pcurve(NULL_REF, true);
  }
  if (!is_intcurve(across) || !neighbour) return nullptr;
  intcurve const& traced = as<intcurve>(*across);
  for (int const index : {2, 1}) {
    surface const* const carrier = index == 1 ? traced.surf1() : traced.surf2();
    // The carrier may be the neighbour's surface with either sense, so both are compared.
    if (carrier && (same_surfaces(*carrier, /*first_reversed=*/false, *neighbour, /*second_reversed=*/false) ||
                    same_surfaces(*carrier, /*first_reversed=*/true, *neighbour, /*second_reversed=*/false))) {
      return traced.pcur(index, true);
    }
  }
  return nullptr;
}

class ring_builder {
 public:
  ring_builder(ATTRIB_VBLEND* att, std::span<std::unique_ptr<segend>> mates)
      : att_(att),
        vertex_(static_cast<VERTEX*>(att->owner())),
        atts_(*current_blend_graph()->all_imp_atts()),
        mates_(mates),
        cuspate_(cuspate(vertex_)) {}

  // The order is fixed: the geometry search needs the corners noted before it, and the sections
  // must stay in sections_ until take_results() has filled them. Linking from the last to the
  // first then gives a chain in walk order.
  std::unique_ptr<vsegment> build() {
    gather_sections();
    require_blends_all_round();
    note_corners();
    vblend_geom_ptr geom = make_geometry();
    take_results(*geom);
    geom->vseg_chain.reset();

    std::unique_ptr<segend> chain;
    for (int i = count() - 1; i >= 0; --i) {
      sections_[i]->next = std::move(chain);
      chain = std::move(sections_[i]);
    }
    return std::make_unique<vsegment>(att_, std::move(geom), std::move(chain));
  }

 private:
  int count() const { return static_cast<int>(walk_.size()); }
  // Adding count() keeps a step back from going negative: with three edges, one step back from 0
  // gives (0 - 1 + 3) % 3 = 2.
  int turned(int i, int steps) const { return (i + steps + count()) % count(); }
  COEDGE* walk(int i, int steps) const { return walk_[turned(i, steps)]; }
  bool blended(COEDGE const* coedge) const { return blended_in_list(coedge->edge(), atts_) != nullptr; }

  void gather_sections() {
    coedge_fan fan = fan_round(vertex_->edge(), vertex_, false);
    // A fan that does not close means that the vertex lies on the boundary of a sheet, where no
    // ring can be formed.
    if (fan.open) bl_sys_error(BL_ON_SH_BNDRY, vertex_);
    walk_ = std::move(fan.coedges);
    for (int i = 0; i < count(); ++i) {
      // A null section stands for an unblended edge just at a vertex that is not cuspate. At a
      // cuspate one a real section is needed, and a null result from either search ends in
      // BL_NO_MATE.
      std::unique_ptr<segend> section = blended(walk_[i]) ? blend_section(i)
                                        : cuspate_        ? cusp_section(i)
                                                          : null_section(i);
      if (!section) bl_sys_error(BL_NO_MATE, vertex_);
      // The section may come with a link to others; build() links the ring afresh.
      section->next.reset();
      QEL_TRACE_ITEMS(blend1_module_header, 30, "\ncoedge ", walk_[i], *section);
      sections_.push_back(std::move(section));
    }
  }

  std::unique_ptr<segend> null_section(int i) {
    QEL_TRACE(blend1_module_header, 30, "\nnull seg made (edge not blended)");
    auto section = std::make_unique<segend>();
    section->blend_edge = walk_[i]->edge();
    section->blend_vertex = vertex_;
    // require_blends_all_round() and note_corners() go by these places.
    sharp_.push_back(i);
    return section;
  }

  std::unique_ptr<segend> cusp_section(int i) const {
    COEDGE* const coedge = walk_[i];
    COEDGE* const before = walk(i, -1);
    COEDGE* const after = walk(i, 1);
    // The edge before must be blended, so of two unblended edges side by side the second gets no
    // section here.
    if (att_->concurrent() || !blended(before)) return nullptr;
    if (!blended(after)) {
      QEL_TRACE(blend1_module_header, 30, "\ncuspate vtx with 2 unbl edges");
      return find_cuspate_vertex_mate(att_, atts_, coedge, after);
    }
    QEL_TRACE(blend1_module_header, 30, "\ncuspate vtx with 1 unbl edge");
    // With blends on both sides, a section along the cusp needs a reflex corner towards at least
    // one of them.
    if (!reflex(after->partner(), coedge, true) && !reflex(coedge->partner(), before, true)) return nullptr;
    return find_cuspate_vertex_mate(att_, atts_, coedge);
  }

  std::unique_ptr<segend> blend_section(int i) const {
    COEDGE* const coedge = walk_[i];
    if (att_->concurrent() || !mates_.empty()) {
      // The section is moved out of the caller's span. For an edge that meets the vertex twice,
      // the entry already taken is null, so the second visit finds the other one.
      auto const mate =
          std::ranges::find_if(mates_, [&](auto const& given) { return given && given->blend_edge == coedge->edge(); });
      return mate == mates_.end() ? nullptr : std::move(*mate);
    }
    std::unique_ptr<segend> section = find_vertex_mate(att_, atts_, coedge);
    if (cuspate_ && opens_reflex_corner(coedge, walk(i, 1))) bl_sys_error(BL_CUSP_GEOM_TOO_CMPLX, vertex_);
    return section;
  }

  bool opens_reflex_corner(COEDGE const* coedge, COEDGE const* next) const {
    ATTRIB_FFBLEND const* const blend = entity_cast<ATTRIB_FFBLEND>(blended_in_list(next->edge(), atts_));
    if (!blend) return false;
    // The turn is weighed by the blend's size, so an angle counts as a corner just when it shows
    // over that length. A turn of 0.001 on a blend of size 10 gives 0.01, to be compared with
    // QELresabs.
    double const turn = triple_product(coedge_start_dir(next), coedge_start_dir(coedge), coedge_start_norm(coedge));
    return std::fabs(turn) * blend->blend_size(true) > QELresabs && reflex(next->partner(), coedge, true);
  }

  // The ball of two blends can pivot on a sharp edge that stands square to the plane between them.
  bool pivots_on_sharp_edge(int i) const {
    // Called for a vertex of three edges, so one and two steps on are the two blended edges. They
    // must agree in convexity, while the vertex as a whole must not be univex.
    EDGE const* const sharp = walk_[i]->edge();
    SURFACE const* const between = walk(i, 1)->face()->geometry();
    bl_ed_convexity const convexity = bl_edge_mid_convex(sharp);
    return !vertex_univex(vertex_) && is_linear_edge(sharp) &&
           (convexity == bl_ed_convex || convexity == bl_ed_concave) &&
           bl_edge_mid_convex(walk(i, 1)->edge()) == bl_edge_mid_convex(walk(i, 2)->edge()) && is_PLANE(between) &&
           biparallel(as<plane>(between->equation()).normal, edge_mid_dir(sharp));
  }

  void require_blends_all_round() const {
    // Cuspate vertices pass, since they get no null sections. Otherwise a single sharp edge among
    // three is allowed, and just if the ball can pivot on it.
    if (sharp_.empty() || (count() == 3 && sharp_.size() == 1 && pivots_on_sharp_edge(sharp_.front()))) return;
    bl_sys_error(BL_VTX_EDGE_UNBL, vertex_);
  }

  bool ring_closes() const {
    segend const& last = *sections_.back();
    // A section that is one point of the sheet borrows a coedge that leads away from that point,
    // so its start is taken instead of its end.
    QELposition const end = corner_of(last, walk_.back()->sense() == FORWARD, at_one_vertex(last) ? at_start : at_end);
    return distance(end, corner_of(*sections_.front(), walk_.front()->sense() == FORWARD, at_start)) <= QELresabs;
  }

  // The rolling-ball fit needs the face on which there is a gap, and the edge blend on which the ball rolls.
  void note_corners() {
    for (int i = 0; i < count(); ++i) {
      segend const& section = *sections_[i];
      bool const last = i == count() - 1;
      // The place before a null section is passed over, because make_boundary() sets the null
      // section's ends from its neighbours and no gap can show there.
      if (!last && std::ranges::count(sharp_, i + 1)) continue;
      bool const meets =
          last ? ring_closes()
               : !section.is_external() || corners_coinc(section, *sections_[i + 1], walk_[i], walk(i, 1));
      // The first gap and the first suitable blend in the walk are kept. Either coedge stays null
      // if nothing is found, and is passed to the geometry search like that.
      if (!meets && !gap_coedge_) gap_coedge_ = walk_[i];
      if (meets && !rolled_on_coedge_ && section.cross_sh_coed && section.rem_cross_cur) {
        rolled_on_coedge_ = section.cross_sh_coed->partner();
      }
    }
  }

  ATTRIB_BLEND* edge_blend(int i) const {
    EDGE const* const edge = sections_[i]->blend_edge;
    if (att_->concurrent()) return find<ATTRIB_CONC_BLEND>(edge);
    return find<ATTRIB_FFBLEND>(edge);
  }

  QELunit_vector corner_direction(int i, bool forward, blend_end end) const {
    segend const& section = *sections_[i];
    ATTRIB_BLEND* const blend = edge_blend(i);
    if (COEDGE const* const made = coedge_of_blend(section)) {
      // The partner runs the opposite way, so the section's end is the partner's start, where the
      // partner's previous coedge comes in. At the section's start it is the partner's next coedge
      // that goes out.
      COEDGE const* const in_blend = made->partner();
      COEDGE const* const spring = end == at_end ? in_blend->previous() : in_blend->next();
      // A spring edge without a curve means that the sheet face is not finished, so no direction
      // can be read from it.
      if (!spring->edge()->geometry()) bl_sys_error(BL_UNFIN_SHEET, blend ? blend->owner() : nullptr);
      return end == at_end ? coedge_end_dir(spring) : coedge_start_dir(spring);
    }
    blend_side const side = forward == (end == at_end) ? left_side : right_side;
    // A section on an unblended edge has no spring, so the direction stored on the intercept is
    // used.
    if (!blend) return section.side_intercept(side).dir;
    return att_->concurrent() ? cb_dir_from_ffbl_segend(static_cast<ATTRIB_CONC_BLEND*>(blend), section, side)
                              : dir_from_ffbl_segend(static_cast<ATTRIB_FFBLEND*>(blend), section, side);
  }

  std::unique_ptr<vsegend> make_section_end(int i) const {
    segend const& section = *sections_[i];
    ATTRIB_BLEND const* const blend = edge_blend(i);
    // The section after this one settles which coedge is meant if the edge is closed.
    COEDGE const* const coedge = section_coedge(section, *sections_[turned(i, 1)], vertex_);
    bool const along_cusp = cuspate_ && !blend;
    bool const forward = along_cusp || coedge->sense() == FORWARD;

    FACE const* support = coedge->face();
    // A cusp section does not follow its edge's coedge. Its support comes from the left intercept:
    // the face beside the edge it ends on, or the face that it ends in.
    if (along_cusp) {
      intercept const& left = section.left_intercept;
      support = left.coedge() ? left.coedge()->face() : left.face();
    }

    std::unique_ptr<curve> across;
    std::unique_ptr<surface> neighbour;
    // The curve of the sheet coedge comes before the section's own. It has to be settled before
    // the pcurve is looked for, as that may be read from it.
    if (section.cross_sh_coed) across = section.cross_sh_coed->oriented_curve();
    if (COEDGE const* const made = coedge_of_blend(section)) {
      neighbour = outward_surface(made->partner()->face());
    } else if (section.cross_ffbl_geom) {
      neighbour = copy_surf(section.cross_ffbl_geom->blend_surf.get());
    }
    if (!across) across = copy_curve(section.cross_curve.get());

    bl_continuity const continuity = cuspate_ ? slope_continuous
                                     : blend  ? blend->continuity(left_side)
                                              : unset_continuity;
    auto end = std::make_unique<vsegend>(
        corner_of(section, forward, at_start), corner_of(section, forward, at_end),
        corner_direction(i, forward, at_start), corner_direction(i, forward, at_end), if_any(across), NULL_REF,
        if_any(pcurve_on_neighbour(section, across.get(), neighbour.get())), if_any(neighbour), NULL_REF, continuity,
        NULL_REF, if_any(outward_surface(support)), if_any(section.spring_aux_surf));
    end->rem_cross_cur = section.rem_cross_cur;
    return end;
  }

  std::unique_ptr<vsegend> make_boundary() const {
    std::vector<std::unique_ptr<vsegend>> ends;
    for (int i = 0; i < count(); ++i) ends.push_back(make_section_end(i));
    for (int i = 0; i < count(); ++i) {
      // An unblended edge has no corners of its own, so its null section runs from the end of the
      // section before to the start of the one after. With a null section at 1 of three, it starts
      // at the end of 0 and ends at the start of 2.
      if (cuspate_ || edge_blend(i)) continue;
      ends[i]->start_pos = ends[turned(i, -1)]->end_pos;
      ends[i]->end_pos = ends[turned(i, 1)]->start_pos;
    }

    std::unique_ptr<vsegend> chain;
    for (int i = count() - 1; i >= 0; --i) {
      vsegend& end = *ends[i];
      QEL_TRACE_ITEMS(blend1_module_header, 40, end);
      // A section without a curve must be a point; otherwise the boundary would have a piece with
      // nothing to follow.
      if (!end.cross_cur && distance(end.start_pos, end.end_pos) > QELresabs) bl_sys_error(BL_BAD_VBL_BNDRY, vertex_);
      end.next = std::move(chain);
      chain = std::move(ends[i]);
    }
    return chain;
  }

  vblend_geom_ptr make_geometry() const {
    vblend_geom_ptr geom = make_handle<vblend_geom>(nullptr, make_boundary());
    // The handle passed in holds just the boundary and is replaced by what the search returns.
    geom = att_->find_vblend_geometry(geom.get(), gap_coedge_, rolled_on_coedge_, atts_);
    // No geometry at all is an error. Geometry without a surface is one just when the option is
    // on; otherwise it gives a warning and the ring is still built.
    if (!geom || (!geom->blend_surf && v_blend_opt.on())) bl_sys_error(BL_NO_VTX_GEOM, vertex_);
    if (!geom->blend_surf) sys_warning(BL_NO_VTX_GEOM);
    QEL_TRACE_ITEMS(blend1_module_header, 30, *geom);
    return geom;
  }

  void take_results(vblend_geom& geom) {
    // The chain was linked in walk order, so its entries match the sections by position. The loop
    // stops early if the chain is shorter.
    vsegend* end = geom.vseg_chain.get();
    for (int i = 0; i < count() && end; ++i, end = end->next.get()) {
      segend& section = *sections_[i];
      // pcurve_on_neighbour() gave this curve running against the edge blend's coedge; negating it
      // turns it back before the section takes it.
      if (end->cross_other_pcur) end->cross_other_pcur->negate();
      take_if_set(section.spring_curve, end->spring_cur);
      take_if_set(section.spring_aux_surf, end->spring_aux_surf);
      take_if_set(section.vbl_spring_pcurve, end->spring_bl_pcur);
      take_if_set(section.spring_pcurve, end->spring_other_pcur);
      take_if_set(section.vbl_cross_pcurve, end->cross_bl_pcur);
      take_if_set(section.cross_pcurve, end->cross_other_pcur);
      // The cross curve is replaced just where the section is marked for it and has a sheet
      // coedge.
      if (section.cross_sh_coed && section.rem_cross_cur) take_if_set(section.cross_curve, end->cross_cur);
    }
  }

  ATTRIB_VBLEND* att_;
  VERTEX* vertex_;
  ENTITY_LIST const& atts_;
  std::span<std::unique_ptr<segend>> mates_;
  bool const cuspate_;
  std::vector<COEDGE*> walk_;
  std::vector<std::unique_ptr<segend>> sections_;
  std::vector<int> sharp_;  // The places of the null sections.
  // The first place in the walk where two sections do not meet, or null.
  COEDGE* gap_coedge_ = nullptr;
  COEDGE* rolled_on_coedge_ = nullptr;
};

}  // namespace

std::unique_ptr<vsegment> vertex_blend_vsegment(ATTRIB_VBLEND* att, std::span<std::unique_ptr<segend>> mates) {
  EDGE const* const edge = static_cast<VERTEX*>(att->owner())->edge();
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nvertex_blend_vsegment called for ", att, " at ", att->owner());
  // Null, without an error, for a vertex that has no edge, or whose edge has neither a second
  // coedge nor a curve.
  if (!edge || (!edge->coedge()->partner() && !edge->geometry())) return nullptr;
  // Checked before the builder is made, as its constructor reads the graph.
  if (!current_blend_graph()) sys_error(BL_NO_INIT);
  return ring_builder(att, mates).build();
}

bool sections_can_be_joined(ATTRIB_VBLEND* att, std::span<std::unique_ptr<segend>> sections) {
  // A trial build: the ring is thrown away and any trapped error means no. Matching sections are
  // moved out of the span on the way, so a caller that still needs them has to pass copies.
  return trap_errors([&] { ring_builder(att, sections).build(); }).ok();
}

QELunit_vector dir_from_ffbl_segend(ATTRIB_FFBLEND* att, segend const& section, blend_side side) {
  if (!att) return null_unitvec;
  // For a variable blend the direction is read at the spine parameter, not searched for from the
  // intercept's position.
  return spring_direction(get_ffblend_geometry(att).get(), section, side, is_ATTRIB_VAR_BLEND(att));
}

QELunit_vector cb_dir_from_ffbl_segend(ATTRIB_CONC_BLEND* att, segend const& section, blend_side side) {
  // This uses the geometry cached on the attribute; without it the result is the null direction.
  return spring_direction(att ? att->cached_geom() : nullptr, section, side, false);
}

bool corners_coinc(segend const& first, segend const& second, COEDGE const* first_coedge, COEDGE const* second_coedge) {
  // Compares the end of the first with the start of the second, so the order of the arguments has
  // to be that of the ring.
  return first.is_external() && second.is_external() &&
         same_point(corner_of(first, first_coedge->sense() == FORWARD, at_end),
                    corner_of(second, second_coedge->sense() == FORWARD, at_start));
}

COEDGE* section_coedge(segend const& section, segend const& next, VERTEX const* vertex) {
  COEDGE* const coedge = section.blend_edge->coedge();
  // An edge with two different ends leaves the vertex by just one of its coedges.
  if (coedge->start() != coedge->end()) return coedge->start() == vertex ? coedge : coedge->partner();
  bool const next_is_other_edge = next.blend_edge != section.blend_edge;
  // A closed edge leaves its vertex by both coedges, so the section that follows decides. If that
  // is on another edge, the coedge that goes on to something other than itself is wanted. For
  // example, when coedge->next() is the coedge itself and the next section is on another edge, the
  // comparison is true == false and the partner is taken.
  return next_is_other_edge == (coedge->next() != coedge) ? coedge : coedge->partner();
}

}  // namespace qel
