#include "blnd/blend_stage1_protoend_capping/corner_capping.hpp"

#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The cap is sought within this many widths of the blend from its end.
constexpr double reach_in_widths = 5.0;
// Of the diagonal of the box, where the edges are tolerant.
constexpr double tolerant_box_margin = 0.1;
// The value of the option that allows only springs that stop on their edges.
constexpr int on_edges_only = 1;

// One of the two edges of the corner, and where the spring stops on it or on its continuation.
struct wing {
  intercept stop;
  COEDGE* coedge = nullptr;  // on the face that the blend runs into
  bool on_edge = false;

  wing(COEDGE const* open, blend_end end) : stop(intercept_of(open, end)) {
    coedge = stop.coedge() ? stop.coedge()->partner() : nullptr;
    on_edge = coedge && pt_on_edge(stop.pos, stop.edge_par, coedge->edge());
  }
};

class corner_capper {
 public:
  corner_capper(COEDGE* open, bool convex)
      : open_(open), convex_(convex), start_(open, at_start), end_(open, at_end), base_(find_base()) {}

  bool fits() const {
    if (cap_spcl_case.count() == on_edges_only && !(start_.on_edge && end_.on_edge)) return false;
    return base_ && valid_convexity_relation();
  }

  bool build(BODY* sheet) {
    std::unique_ptr<surface> const extrapolation = take_extrapolation();
    if (extrapolation && continued_faces_are_left_to_the_search()) {
      stop_blend_at(*extrapolation);
      return false;
    }
    base_surface_ = extrapolation ? extrapolation->copy_surf() : working_surface(base_);
    surf_surf_list const section = section_of_blend();
    std::optional<rim_edge> first = section ? rim_along(start_) : std::nullopt;
    std::optional<rim_edge> second = first ? rim_along(end_) : std::nullopt;
    if (!second) return false;

    set_edge_geom(open_, *section, convex_);
    VERTEX* const corner = vertex_like(start_.coedge->start());
    first->make(open_->start(), corner, convex_);
    second->make(corner, open_->end(), convex_);
    FACE* const cap = add_cap_face(sheet, base_, {open_->partner()}, {&*first, &*second}, extrapolation.get());

    first->record_from_corner(at_start, start_.stop.pos);
    second->record_from_corner(at_end, end_.stop.pos);
    first->record_intersection(cap, convex_, !extrapolation && start_.coedge->face() == base_);
    second->record_intersection(cap, convex_, !extrapolation && end_.coedge->face() == base_);
    propagate_vertex_blend();
    find_intercept_att(open_->edge())->lose();
    first->match_tolerance(start_.coedge);
    second->match_tolerance(end_.coedge);
    return true;
  }

 private:
  // The wings follow one another round one face, and only the blended edge joins them at their vertex. Or one of them
  // is the edge of an older round, as of a foot below a ledge, and the other one belongs to the wall above that.
  FACE* find_base() const {
    if (!start_.coedge || !end_.coedge || !only_blended_edge_between()) return nullptr;
    if (start_.coedge->previous() == end_.coedge || touch_in_one_plane()) return start_.coedge->face();
    if (!ledges_are_blended_up_to_their_tips()) return nullptr;
    COEDGE const* const between = start_.coedge->previous()->partner();
    if (!between || between->previous() != end_.coedge) return nullptr;
    FACE* const wall = wall_above_older_round(start_.coedge, end_.coedge->face());
    return wall ? wall : wall_above_older_round(end_.coedge, start_.coedge->face());
  }

  // Something that stands just on the corner may have parted the face that goes round that.
  bool touch_in_one_plane() const {
    FACE const *const first = start_.coedge->face(), *const second = end_.coedge->face();
    return first != second && start_.coedge->start() == end_.coedge->end() && is_PLANE(first->geometry()) &&
           is_PLANE(second->geometry()) &&
           same_surfaces(first->geometry()->equation(), first->sense() == REVERSED, second->geometry()->equation(),
                         second->sense() == REVERSED);
  }

  bool only_blended_edge_between() const {
    if (start_.coedge->partner()->face() == end_.coedge->partner()->face()) return false;
    COEDGE const* beyond = start_.coedge->partner()->next()->partner();
    return beyond && beyond->next()->partner() == end_.coedge;
  }

  // A face has to be added only where at least one wing turns the other way from the blend.
  bool valid_convexity_relation() const {
    int const opposite = convex_ ? cvty_concave : cvty_convex;
    int const first = cap_edge_convexity(start_.coedge->edge());
    int const second = cap_edge_convexity(end_.coedge->edge());
    if ((first & opposite) && !(first & cvty_tangent)) {
      if (second & cvty_tangent) return true;
      return end_.on_edge ? (second & opposite) != 0 : !(second & opposite) || start_.on_edge;
    }
    if (!(second & opposite) || (second & cvty_tangent)) return false;
    return (first & cvty_tangent) || !start_.on_edge;
  }

  std::unique_ptr<surface> take_extrapolation() const {
    ATT_CAP_EXTRAPOLATION* const record = find_cap_extrapolation(start_.on_edge ? start_.coedge : end_.coedge);
    if (!record) return nullptr;
    std::unique_ptr<surface> surf = copy_surf(record->surf());
    record->lose();
    return surf;
  }

  // Leaves it to the search to cap the blend with this surface.
  void stop_blend_at(surface const& stop) const {
    ATT_BL_SEG* segment = find_seg_attrib(open_);
    ATT_BL_SEG const* start = find_seg_attrib(open_->start());
    ATT_BL_SEG const* end = find_seg_attrib(open_->end());
    if (!segment && start && end)
      segment = new ATT_BL_SEG(open_, start->start(), end->start(), convex_ ? bl_convex : bl_concave);
    if (segment) segment->set_stop_surface(stop);
  }

  QELbox near_the_end() const {
    return enlarge_box(QELbox(start_.stop.pos, end_.stop.pos),
                       reach_in_widths * distance(start_.stop.pos, end_.stop.pos));
  }

  surf_surf_list section_of_blend() const {
    std::unique_ptr<surface> const blend = working_surface(open_->face());
    QELbox const blend_box =
        (SUR_is_torus(*blend) ? blend->bound() : get_face_box(open_->face())) | start_.coedge->start()->position();
    QELbox const box = (near_the_end() & blend_box) | get_face_box(base_);
    return get_required_ssi(int_surf_surf(*blend, *base_surface_, box), [&](surf_surf_int& line) {
      if (line.int_type != int_normal) return false;
      reset_curve_limits(line);
      return line.cur->test_point_tol(start_.stop.pos, get_tolerance(start_.coedge)) &&
             line.cur->test_point_tol(end_.stop.pos, get_tolerance(end_.coedge));
    });
  }

  std::optional<rim_edge> rim_along(wing const& side) const {
    if (side.on_edge) return rim_edge(side.coedge);
    FACE* const support = side.coedge->partner()->face();
    double const tolerance = get_tolerance(side.coedge);
    QELbox box = get_face_box(support) & near_the_end();
    if (tolerance > QELresabs && tolerant_caps_are_sought_in_a_larger_box())
      box = enlarge_box(box, tolerant_box_margin * box.diagonal());
    surf_surf_list line =
        get_required_ssi(int_surf_surf(*base_surface_, *working_surface(support), box),
                         [&](surf_surf_int const& each) { return each.cur->test_point_tol(side.stop.pos, tolerance); });
    if (!line) return std::nullopt;
    return rim_edge(std::move(line), support, side.coedge);
  }

  // Equal blends that wait on both wings are to run on round the end of this one.
  void propagate_vertex_blend() const {
    if (!start_.on_edge || !end_.on_edge || !find<ATTRIB_VBLEND>(find_intercept_att(open_->edge())->vertex())) return;
    ATTRIB_BLEND const* first = find<ATTRIB_BLEND>(start_.coedge->edge());
    ATTRIB_BLEND const* second = find<ATTRIB_BLEND>(end_.coedge->edge());
    if (first && second && *first == *second) first->copy()->move(open_->edge());
  }

  COEDGE* open_;
  bool convex_;
  wing start_;
  wing end_;
  FACE* base_;  // null if the end is of another kind
  std::unique_ptr<surface> base_surface_;
};

}  // namespace

bool cap_special_case(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  return cap_at_plain_corner(open, blend->convex(), sheet, capped_face);
}

bool cap_at_plain_corner(COEDGE* open, bool convex, BODY* sheet, FACE*& capped_face) {
  ATT_BL_SEG const* segment = find_seg_attrib(open);
  bool const stops_at_angle = segment && segment->stop_kind() == bl_stop_at_angle && segment->stop_angle() > 0.0;
  if (!cap_spcl_case.on() || stops_at_angle || !find_intercept_att(open->edge())) return false;

  FACE* const face = open->face();
  corner_capper capper(open, convex);
  if (!capper.fits() || !capper.build(sheet)) return false;
  capped_face = face;
  return true;
}

}  // namespace qel
