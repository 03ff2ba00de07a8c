#include "blnd/blend_stage1_proto/src/small_end_faces.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_stage1_proto/proto_start.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

constexpr double square_stop = 90.0;

bool only_touches(curve_surf_int const& hit) {
  return hit.low_rel == hit.high_rel && (hit.low_rel == curve_in_tangent || hit.low_rel == curve_out_tangent);
}

// The end of a blended edge, from one of its two faces.
class end_side {
 public:
  end_side(support_entity* support, EDGE const* edge, blend_end end)
      : support_(support), end_(end), vertex_(end == at_start ? edge->start() : edge->end()) {
    FACE* const face = entity_cast<FACE>(support->entity);
    COEDGE* const own = face ? edge->coedge(face) : nullptr;
    if (!own) return;
    forwards_ = own->end() == vertex_;
    wing_ = neighbour(own);
  }

  support_entity* support() const { return support_; }
  // Null if the face there goes on smoothly.
  FACE* end_face() const {
    bool const ends = wing_ && wing_->partner() && !(cap_edge_convexity(wing_->edge()) & cvty_tangent);
    return ends ? wing_->partner()->face() : nullptr;
  }

  // Where the spring leaves its face at the end face itself.
  blend_int* contact_on_wing() const {
    for (blend_int* contact : support_->contacts()) {
      if (leaves(contact) && crosses(contact, wing_)) return contact;
    }
    return nullptr;
  }

  // Where the spring goes on along another side of what the end face belongs to.
  blend_int* contact_at_far_end() const {
    for (blend_int* contact : support_->contacts()) {
      if (is_at_far_end(contact) && (end_ == at_start ? contact->before() : contact->after()) == bl_cont_on)
        return contact;
    }
    return nullptr;
  }

  bool is_at_far_end(blend_int const* contact) const {
    return same_point(contact->point(), wing_->edge()->other_vertex(vertex_)->position());
  }

  struct crossing {
    double param;
    bool past_wing;
  };
  // Where the spring would meet the end face if that went on, and whether that is past the far end of the wing.
  std::optional<crossing> crossing_beside(double param) const {
    curve const* const spring = support_->point_curve ? support_->point_curve->cur() : nullptr;
    if (!spring || !wing_->edge()->geometry()) return std::nullopt;
    curve_surf_list const hits =
        int_cur_sur(*spring, end_face()->geometry()->equation(), curve_bounds(support_->point_curve->param_range()));
    curve_surf_int const* nearest = nullptr;
    for (curve_surf_int const& hit : records_of(hits)) {
      if (only_touches(hit)) continue;
      if (!nearest || std::fabs(hit.param - param) < std::fabs(nearest->param - param)) nearest = &hit;
    }
    if (!nearest) return std::nullopt;
    edge_foot const foot = closest_point_on_edge(wing_->edge(), nearest->int_point);
    VERTEX const* const far_end = wing_->edge()->other_vertex(vertex_);
    return crossing{nearest->param, foot.distance > QELresabs && same_point(foot.position, far_end->position())};
  }

  // Whether the face ends at the end face, and then turns off from there to where the spring leaves it.
  bool turns_away() const {
    auto const ends_at = [](COEDGE const* boundary) {
      int const convexity = cap_edge_convexity(boundary->edge());
      return (convexity & cvty_convex) && !(convexity & cvty_tangent);
    };
    COEDGE const* const next = neighbour(wing_);
    return ends_at(wing_) && ends_at(next) && std::ranges::any_of(support_->contacts(), [&](blend_int const* contact) {
             return leaves(contact) && crosses(contact, next);
           });
  }

  // Whether a wall that faces the blend goes on from the end face to where the spring leaves its face.
  bool runs_into_wall(double from, QELunit_vector const& onwards) const {
    blend_int const* stop = nullptr;
    for (blend_int const* contact : support_->contacts()) {
      bool const ahead = end_ == at_start ? contact->param() < from - QELresnor : contact->param() > from + QELresnor;
      if (ahead && leaves(contact) && (!stop || end_ == at_start)) stop = contact;
    }
    if (!stop) return true;
    COEDGE const* beside = wing_;
    for (std::size_t left = coedges_of(wing_->loop()).size(); left > 0; --left, beside = neighbour(beside)) {
      if (!rises_ahead(beside, onwards)) return false;
      if (crosses(stop, beside)) return true;
    }
    return false;
  }

 private:
  // Also over a smooth edge, as where the wall has a fillet at its foot. But one that leads to the end face itself ends
  // with that.
  bool rises_ahead(COEDGE const* border, QELunit_vector const& onwards) const {
    int const convexity = cap_edge_convexity(border->edge());
    if (!(convexity & cvty_concave) || !border->partner()) return false;
    if (convexity & cvty_tangent)
      return border != neighbour(wing_) && dot(coedge_mid_dir(border) * coedge_mid_norm(border), onwards) > QELresnor;
    return dot(coedge_mid_norm(border->partner()), onwards) < -QELresnor;
  }

  COEDGE* neighbour(COEDGE const* coedge) const { return forwards_ ? coedge->next() : coedge->previous(); }
  bool leaves(blend_int const* contact) const {
    return contact->change() && !in_or_on(end_ == at_start ? contact->before() : contact->after());
  }
  static bool crosses(blend_int const* contact, COEDGE const* boundary) {
    return std::ranges::any_of(both_contact_sides, [&](contact_side side) {
      COEDGE const* const crossed = contact->capping_coed(side);
      return crossed && crossed->edge() == boundary->edge();
    });
  }

  support_entity* support_;
  blend_end end_;
  VERTEX* vertex_;
  COEDGE* wing_ = nullptr;  // between the support and the end face
  bool forwards_ = false;   // along the loop, away from the blended edge
};

std::vector<EDGE*> other_edges_between_faces_of(EDGE const* edge) {
  COEDGE const* const own = edge->coedge();
  std::vector<EDGE*> found;
  for (COEDGE const* coedge : coedges_of(own->face())) {
    if (coedge != own && coedge->partner() && coedge->partner()->face() == own->partner()->face())
      found.push_back(coedge->edge());
  }
  return found;
}

void cut_at_surface(surface const& stop, FACE* proto_face, std::array<blend_int*, 2> const& ends,
                    bl_point_curve const* spine, surface const& blend_surface, bool convex) {
  auto const [near, far] = ends;
  contact_corner const from = corner_in(proto_face, near), to = corner_in(proto_face, far);
  if (!from.in || !to.in || !is_spring_edge(find_seg_attrib(from.in)) ||
      !is_spring_edge(find_seg_attrib(to.out ? to.out : to.in)))
    return;
  COEDGE* const cut = cut_and_discard(from, to, convex);
  if (!cut) return;
  disconnect_face_atts(cut);

  QELposition const centre = near->spine_P(blend_surface, spine);
  ATT_BL_SEG* const segment = segment_of(cut);
  segment->set_cross_info(near->ref_P(blend_surface, spine), centre,
                          normalise(cross(near->point() - centre, far->point() - centre)));
  segment->set_cross_curve(false);
  segment->set_stop_surface(stop);
}

// The first contact from there on at which the spring leaves its face.
blend_int* first_way_out(support_entity const* support, double from, blend_end end) {
  blend_int* found = nullptr;
  for (blend_int* contact : support->contacts()) {
    bool const ahead = end == at_start ? contact->param() < from : contact->param() > from;
    bool const leaves = contact->change() && !in_or_on(end == at_start ? contact->before() : contact->after());
    if (ahead && leaves && (!found || end == at_start)) found = contact;
  }
  return found;
}

bool comes_back(blend_int const* way_out, blend_end end) {
  return std::ranges::any_of(way_out->support()->contacts(), [&](blend_int const* contact) {
    bool const ahead = end == at_start ? contact->param() < way_out->param() : contact->param() > way_out->param();
    return ahead && contact->change() && in_or_on(end == at_start ? contact->before() : contact->after());
  });
}

// The coedge of the next face over which the spring leaves its own.
COEDGE const* border_beyond(blend_int const* way_out) {
  for (contact_side const side : both_contact_sides) {
    COEDGE const* const crossed = way_out->capping_coed(side);
    if (crossed && crossed->partner())
      return crossed->face() == way_out->support()->entity ? crossed->partner() : crossed;
  }
  return nullptr;
}

bool carries(FACE const* face, EDGE const* edge) {
  return face->geometry() && std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
           return face->geometry()->equation().test_point_tol(
               edge_param_pos(edge, edge->param_range().interpolate(share)));
         });
}

}  // namespace

void cut_at_small_end_face(EDGE const* edge, blend_end end, FACE* proto_face, support_entity* near_support,
                           support_entity* far_support, bl_point_curve const* spine, surface const& blend_surface) {
  end_side const near_side(near_support, edge, end), far_side(far_support, edge, end);
  FACE const* const end_face = near_side.end_face();
  if (!end_face || end_face != far_side.end_face() || !end_face->geometry()) return;
  blend_int* near = near_side.contact_on_wing();
  blend_int* far = far_side.contact_on_wing();
  if (near && far) return;
  // One that is just as wide or high as the end face still ends there. Before, it was past it, too.
  if (springs_end_at_thin_walls()) {
    if (!near) near = near_side.contact_at_far_end();
    if (!far) far = far_side.contact_at_far_end();
    if (near && far) return;
  } else {
    if (near && near_side.is_at_far_end(near)) near = nullptr;
    if (far && far_side.is_at_far_end(far)) far = nullptr;
    if (!near && !far && near_side.contact_at_far_end() && far_side.contact_at_far_end()) return;
  }
  std::vector<EDGE*> const beyond = other_edges_between_faces_of(edge);
  auto const stop_square = [&] {
    make_stopped_endcap(edge, end, 0.0, 0.0, square_stop, proto_face, near_support, far_support, spine,
                        /*convex=*/false, blend_surface);
  };
  if (!near && !far) {
    // The blend is both wider and higher than a bump, which it would swallow to go on along the edge behind that.
    if (!beyond.empty() && std::ranges::none_of(beyond, find_ffblend_attrib)) stop_square();
    return;
  }

  QELunit_vector const onwards = end == at_start ? -edge_start_dir(edge) : edge_end_dir(edge);
  end_side const& open_side = near ? far_side : near_side;
  if (open_side.turns_away()) return;
  double const beside = (near ? near : far)->param();
  auto const crossing = open_side.crossing_beside(beside);
  if ((crossing && !crossing->past_wing) || open_side.runs_into_wall(crossing ? crossing->param : beside, onwards))
    return;
  if (!crossing) {
    // The blend is wider than a post, and nothing of that could close it. Behind a post in a corner, there is a wall.
    if (!beyond.empty()) stop_square();
    return;
  }
  (near ? far : near) = open_side.support()->request_int(crossing->param);

  bool const faces_blend =
      dot(sg_get_face_normal(end_face, edge_param_pos(edge, end == at_start ? edge->start_param() : edge->end_param())),
          onwards) < 0.0;
  cut_at_surface(*end_face->geometry()->trans_surface(NULL_REF, faces_blend != (end_face->sense() == REVERSED)),
                 proto_face, {near, far}, spine, blend_surface, /*convex=*/false);
}

void cut_at_floor_of_next_edge(EDGE* edge, blend_end end, FACE* proto_face, support_entity* near_support,
                               support_entity* far_support, bl_point_curve const* spine, surface const& blend_surface,
                               bool convex) {
  ENTITY_LIST chain;
  find_smooth_edge_seq_internal(edge, convex, end == at_end, chain, /*single=*/false);
  if (chain.iteration_count() < 2) return;
  auto const* const next = static_cast<EDGE const*>(chain[1]);
  if (!next->geometry() || find_ffblend_attrib(next)) return;
  bool const is_near_left = end == at_start;
  double const beside = process_proto_start(edge, blend_surface, spine, is_near_left ? near_support : far_support,
                                            is_near_left ? far_support : near_support)
                            .edge_to_spring_param(end == at_start ? edge->end_param() : edge->start_param());
  std::array const ways_out{first_way_out(near_support, beside, end), first_way_out(far_support, beside, end)};
  if (!ways_out[0] || !ways_out[1]) return;
  for (blend_int const* way_out : ways_out) {
    COEDGE const* const border = comes_back(way_out, end) ? border_beyond(way_out) : nullptr;
    if (!border || chain.contains(border->edge()) || bl_edge_mid_smooth(border->edge())) continue;
    FACE const* const floor = border->face();
    if (!carries(floor, next) || carries(floor, edge)) continue;
    surface const& shape = floor->geometry()->equation();
    auto const is_on_floor = [&](blend_int const* each) { return shape.test_point_tol(each->point()); };
    if (!std::ranges::all_of(ways_out, is_on_floor)) continue;
    cut_at_surface(*floor->geometry()->trans_surface(NULL_REF, floor->sense() == REVERSED), proto_face, ways_out, spine,
                   blend_surface, convex);
    return;
  }
}

}  // namespace qel
