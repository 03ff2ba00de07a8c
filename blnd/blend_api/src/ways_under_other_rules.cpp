#include "blnd/blend_api/src/ways_under_other_rules.hpp"

#include <algorithm>
#include <tuple>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/any_starts_and_caps.hpp"
#include "blnd/blend_api/src/fixing_at_once.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/narrow_blends.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/ways_in_turn.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "blnd/blend_stage1_proto/far_edge_follow_ons.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/caps_past_cusps.hpp"
#include "blnd/blend_stage1_protoend_mitring/side_caps.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Whether a plane beside a blended edge runs on over a smooth edge into one that is not quite the same.
bool walls_bend_slightly(ENTITY_LIST const& entities) {
  auto const bends_at = [](COEDGE const* coedge) {
    FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
    return beyond && is_PLANE(beyond->geometry()) && blend_edge_convexity(coedge->edge()) == smooth_edge_class &&
           !parallel(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()), QELresnor);
  };
  return std::ranges::any_of(entities, [&](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
             return is_PLANE(face->geometry()) && std::ranges::any_of(coedges_of(face), bends_at);
           });
  });
}

// Whether these are chamfers and constant rounds, and none a tenth as wide can be made either.
bool narrow_blends_fail(marked_blends const& blends) {
  for (ENTITY const* entity : blends.entities) {
    if (is_EDGE(entity) && !find<ATTRIB_CONST_CHAMFER>(entity) && !find<ATTRIB_CONST_ROUND>(entity) &&
        !find_extended_chamfer(entity))
      return false;
  }
  return !edges_with_narrow_blends(blends.entities, [&] { fix_at_once(blends.body, blends.entities); });
}

bool can_be_made_alone(marked_blends const& blends, edge_convexity_class convexity) {
  ENTITY_LIST alike;
  for (ENTITY* entity : blends.entities) {
    if (EDGE* const edge = entity_cast<EDGE>(entity); edge && blend_edge_convexity(edge) == convexity) alike.add(edge);
  }
  bool made = false;
  std::ignore = bulletin_block([&] {
    int stage = 0;
    fix_blends(alike, stage);
    made = true;
    bl_sys_error(BL_UNFIN_SHEET);  // to undo them
  });
  return made;
}

}  // namespace

// Where caps are sought in less room, another may be the first, and let the blend go on to the end of its edge.
bool were_cut_short(marked_blends const& blends) { return blends.tried.latest.cut_short; }

run_record run_with_near_caps(marked_blends& blends) {
  cap_region::confinement const close_by;
  run_record const made = blends.run_at_once();
  if (made.result.ok() || !caps_are_sought_right_beside_blends()) return made;
  option_scope const right_beside{bl_cap_box_factor, 1.0};
  return blends.run_at_once();
}

// The fix has succeeded, and so has not tried that itself.
bool have_followed_an_edge(marked_blends const& blends) {
  return blends.tried.told.cut_short && blends.tried.told.edge_followed;
}

run_record run_straight_on(marked_blends& blends) {
  far_edge_follow_ons const none;
  return blends.run_at_once();
}

// That makes another body, and would do so from some size on.
bool would_change_corners(marked_blends const& blends) {
  return request_under_way::is_outermost() && corners_may_change::times_refused() > blends.corners_refused_before;
}

run_record run_with_changed_corners(marked_blends& blends) {
  corners_may_change const other;
  retry_allowance::give_back_since(blends.spent_before);
  return blends.run_anew();
}

bool have_hit_limits(marked_blends const& blends) { return blends.tried.told.limits_hit; }

run_record run_without_limits(marked_blends& blends) {
  widening_limits::relaxation const further;
  return blends.run_at_once();
}

bool have_missed_cusps(marked_blends const& blends) {
  return blends.tried.told.cusps_missed && !blends.tried.told.result.ok();
}

run_record run_past_cusps(marked_blends& blends) {
  caps_past_cusps const any;
  return blends.run_at_once();
}

// The first blends may have left an edge hardly longer than the resolution, which a later one does not pass.
bool have_caps_beside_edges(marked_blends const& blends) {
  return blends.tried.told.caps_beside_edges && !blends.tried.told.result.ok();
}

run_record run_with_caps_on_edges(marked_blends& blends) {
  caps_on_nearby_edges const laid;
  return blends.run_at_once();
}

// That makes another body. Where all blends have one size, it would be needed from some size on, and the volume would
// jump there. But along an edge that goes on as a foot, the first blend runs on at any size if the other is to come,
// and at a sharp corner no ball rolls on over the end of an equal one.
bool may_change_places(marked_blends const& blends) {
  if (!blend_mix_convexity.on() || !edges_mix_blends(blends.entities)) return false;
  bool const keep_their_order = convexities_keep_their_order() && have_one_size(blends.entities) &&
                                !come_to_feet(blends.entities) && !meet_at_sharp_corners(blends.entities);
  return !keep_their_order || narrow_blends_fail(blends);
}

run_record run_other_convexity_first(marked_blends& blends) {
  other_convexity_first const reversed;
  if (convexities_keep_their_order() && (have_one_size(blends.entities) || fade_out_at_corners(blends.entities))) {
    // Each corner then has the shape that it has by itself.
    other_corners_as_usual const elsewhere;
    run_record run = blends.run_at_once();
    if (run.result.ok() || !blends.tried.allowance.left()) return run;
  }
  return blends.run_at_once();
}

// The corner may stay sharp where its own blend would have no place even without the others. That is only for radii
// that vary. A constant one that is too large for its corner is refused, as it is where it uses nothing up yet.
bool are_partly_without_place(marked_blends const& blends) {
  auto const varies = [](ENTITY const* entity) { return find<ATTRIB_VAR_BLEND>(entity) != nullptr; };
  return blends.tried.told.edges_used_up && std::ranges::any_of(blends.entities, varies) &&
         !(can_be_made_alone(blends, convex_edge_class) && can_be_made_alone(blends, concave_edge_class));
}

run_record run_with_edges_used_up(marked_blends& blends) {
  used_up_edges_allowed const loss;
  return blends.run_at_once();
}

bool have_bulging_patches(marked_blends const& blends) {
  return patches_may_be_flat() && blends.tried.told.code() == BL_BLEND_FACES_INTSECT &&
         blends.entities.iteration_count() > 2;
}

run_record run_with_flat_patches(marked_blends& blends) {
  flat_patches const flat;
  return blends.run_at_once();
}

// A feature in the strip that a blend replaces is not found from its springs. An older blend may be one, and then the
// new ones do not reach each other.
bool contradict_the_body(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  bool const may_miss_a_feature =
      code == BOOL_INCONSISTENT_RELATIONS || code == BL_BAD_VBL_BNDRY || code == BL_CANNOT_REORDER;
  return may_retry() && !retry_allowance::single_try::any() && may_miss_a_feature && !remote_ints.on();
}

run_record run_with_remote_features(marked_blends& blends) {
  option_scope const sought(remote_ints, 1);
  auto const pieces = [&] {
    int count = 0;
    for (LUMP const* lump = blends.body->lump(); lump; lump = lump->next()) ++count;
    return count;
  };
  double const own_way = blends.all_are(convex_edge_class) ? -1.0 : blends.all_are(concave_edge_class) ? 1.0 : 0.0;
  bool const can_tell = blends.lie_on_solid() && own_way != 0.0;
  auto const volume = [&] { return can_tell ? body_mass_properties(blends.body, QELresfit).volume : 0.0; };
  return blends.attempt([&] {
    int const pieces_before = pieces();
    double const volume_before = volume();
    fix_in_any_way(blends.body, blends.entities, blends.may_reshape);
    // Beside a feature, it may also have broken through a wall, or closed a pocket.
    if (pieces() > pieces_before || own_way * (volume() - volume_before) < -QELresfit * volume_before)
      bl_sys_error(BL_UNFIN_SHEET);
  });
}

// A hole that opens at the end of a blended edge. A wider blend comes to its mouth there, but a narrower one only to
// its bottom. Any other hole has a wall that must not be broken.
bool cut_into_a_hole(marked_blends const& blends) {
  return may_retry() && !retry_allowance::single_try::any() && blends.tried.told.code() == BL_BLEND_FACES_INTSECT &&
         !remote_ints.on() && blends.lie_on_solid() && blends.entities.iteration_count() == 1 &&
         is_EDGE(blends.entities.first());
}

run_record run_into_holes(marked_blends& blends) {
  auto const* const edge = static_cast<EDGE const*>(blends.entities.first());
  ENTITY_LIST const old_faces(faces_of(blends.body));
  ENTITY_LIST ends;  // with the edge's own faces, which a notch may open in
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    for (EDGE const* next : edges_around(vertex)) {
      for (COEDGE const* coedge : coedges_of(next)) ends.add(coedge->face());
    }
  }
  auto const opens_at_end = [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
      return coedge->partner() && ends.contains(coedge->partner()->face());
    });
  };
  option_scope const sought(remote_ints, 1);
  return blends.attempt([&] {
    fix_in_any_way(blends.body, blends.entities, blends.may_reshape);
    for (FACE const* face : faces_of(blends.body)) {
      if (old_faces.contains(face)) continue;
      for (COEDGE const* coedge : coedges_of(face)) {
        FACE const* const cut = coedge->partner() ? coedge->partner()->face() : nullptr;
        if (cut && old_faces.contains(cut) && !ends.contains(cut) && !opens_at_end(cut))
          bl_sys_error(BL_BLEND_FACES_INTSECT);
      }
    }
  });
}

// A ball that rolls on over such a face finds no edge where the plane between the two has just been used up, and no
// end.
bool have_joined_older_faces(marked_blends const& blends) {
  return blends.tried.told.faces_joined && blends.may_reshape && convexities_keep_their_order() &&
         edges_mix_blends(blends.entities);
}

run_record run_with_faces_apart(marked_blends& blends) {
  constexpr int all_but_those_of_blends = 2;
  return blends.attempt([&] {
    auto const find_joints = [&] {
      ENTITY_LIST joints;
      for (EDGE* edge : edges_of(blends.body)) {
        if (parts_nothing(edge)) joints.add(edge);
      }
      return joints;
    };
    ENTITY_LIST const old_joints = find_joints();
    {
      option_scope const apart(auto_merge, all_but_those_of_blends);
      fix_at_once(blends.body, blends.entities);
    }
    ENTITY_LIST joints = find_joints(), ends, removed;
    for (ENTITY* joint : old_joints) joints.remove(joint);
    merge_edge_list(joints, ends);
    for (EDGE* joint : joints.array<EDGE>()) {
      if (!joint->coedge()) joint->lose();
    }
    merge_vertex_list(ends, nullptr, removed);
  });
}

// Where a wall bends by so little that the edge there counts as smooth, a blend cannot go on over that without a gap.
bool lie_on_bent_walls(marked_blends const& blends) {
  return blends.may_reshape && walls_bend_slightly(blends.entities);
}

run_record run_with_bends_as_edges(marked_blends& blends) {
  option_scope const exact(res_near_tangent, 0.0);
  return blends.run_at_once();
}

// Where two blends end on one edge, hardly farther apart than the resolution, the Boolean may find them in one place
// and stage one in two. Each fix then tries a coarser resolution.
bool may_all_but_coincide(marked_blends const& blends) {
  constexpr int undecided = -1;
  return blends.may_reshape && are_several(blends) && blends.tried.told.code() == BOOL_INCONSISTENT_RELATIONS &&
         bl_tol_hot.count() == undecided && !remote_ints.on();
}

run_record run_coarsely(marked_blends& blends) {
  option_scope const tolerant(bl_tol_hot, 1);
  return blends.run_at_once();
}

// A call for a list of edges has such a way of its own.
bool have_found_no_cap(marked_blends const& blends) {
  return request_under_way::is_outermost() && !ends_below_arms_come_last::any() &&
         any_starts_and_caps::may_help(blends.tried.told);
}

run_record run_with_any_starts_and_caps(marked_blends& blends) {
  any_starts_and_caps const taken;
  return blends.attempt([&] { fix_in_any_way(blends.body, blends.entities, blends.may_reshape); });
}

}  // namespace qel
