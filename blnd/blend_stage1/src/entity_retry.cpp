/*
 * Decides whether a set of failed or unfinished edge blends can be made instead by one ball rolled
 * along their whole smooth chain, and carries out that second attempt. The caller first asks
 * whether a retry may help; the retry then checks the chain again, places roll-on instructions on
 * edges of the blank, converts one of the blends into an entity-entity blend to start from, and
 * runs stage one with that alone. The sheet that comes back is compared with the chain, because a
 * ball can succeed and still have gone somewhere else. Control passes between the steps largely
 * through attributes on the edges and through n_failed.
 */
#include "blnd/blend_stage1/entity_retry.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/ridge_caps.hpp"
#include "blnd/blend_stage1/src/remote_deletion.hpp"
#include "blnd/blend_stage1/src/ridge_rolling.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Nothing when a blend sits on something that rules a retry out.
std::optional<ENTITY_LIST> blended_entities(ENTITY_LIST const& ents, ENTITY_LIST const& atts, bool failed) {
  ENTITY_LIST found;
  // After a failure the entries are attributes and their owners are collected; otherwise the
  // entities are taken as given.
  for (ENTITY* entry : failed ? atts : ents) {
    if (entry->is_lost()) continue;
    if (!failed) {
      found.add(entry);
    } else if (is_EDGE(entry->owner())) {
      found.add(entry->owner());
    } else if (entry->owner() && !is_VERTEX(entry->owner())) {
      // Reached for an owner that is neither edge nor vertex, such as a face. It ends the search
      // with an empty optional, not an empty list, unless the switch is on and the attribute is a
      // converted blend with a parent sequence, which is passed over. Attributes on vertices, or
      // without an owner, add nothing and do no harm.
      auto const* entity_blend = entity_cast<ATT_BL_ENT_ENT>(entry);
      if (!retries_pass_over_converted_blends() || !entity_blend || !entity_blend->parent_seq()) return {};
    }
  }
  return found;
}

// Serves both as a test and as a getter: null for anything but an edge, for an edge without a
// blend, and for a blend that is variable, has a stop or has no entity-entity form.
ATTRIB_FFBLEND* convertible_blend(ENTITY const* entity) {
  ATTRIB_FFBLEND* blend = is_EDGE(entity) ? find_ffblend_attrib(entity) : nullptr;
  bool const can_change = blend && blend->ent_ent_blend_implemented() && !has_stop(*blend);
  return can_change && !is_ATTRIB_VAR_BLEND(blend) ? blend : nullptr;
}

// A free edge of the sheet that runs straight across the blend and was never capped.
bool is_open_end(COEDGE const* coedge) {
  // A coedge with a partner gets a null record here, so inner edges of the sheet drop out together
  // with edges that have no cap record.
  ATT_CAP_INFO const* record = coedge->partner() ? nullptr : find_cap_att(coedge->edge());
  if (!record || record->face()) return false;
  if (!coedge->loop()) sys_error(BL_INTERNAL_ERR);
  if (!coedge->face()->geometry()) return false;

  surface const& shape = coedge->face()->geometry()->equation();
  // Both ends are mapped to the parameters of the face's surface, and the difference tells which
  // way the edge runs. Which parameter goes across the blend depends on the kind of surface, hence
  // the separate cases below.
  QELpar_vec const span =
      shape.find_foot(coedge->end()->position()).uv - shape.find_foot(coedge->start()->position()).uv;
  double const du = std::abs(span.du);
  double const dv = std::abs(span.dv);
  if (is_torus(&shape)) return dv < QELresabs && dv < du;
  if (is_cone(&shape)) return du < QELresabs && du < dv;
  if (is_sphere(&shape)) return true;  // The ball stands still, and its sections are great circles of any direction.
  // On other surfaces u has to change by one from end to end: 0 to 1 passes in either direction,
  // 0.2 to 1 gives 0.8 and fails.
  return std::abs(1.0 - du) < QELresabs;
}

// Has a side effect: it raises the global record that approximate curves were used whenever they
// are switched on and the end qualifies. Callers should ask it last, as is_unfinished does, so
// that the flag is not raised for edges that are no open ends.
bool lies_in_face_of_blank(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (!ends_in_a_face_of_the_blank_are_closed() || !is_ELLIPSE(coedge->edge()->geometry()) || !segment ||
      !segment->coi_face())
    return false;
  QELblnd_approx_curves_used |= QELblnd_use_approx_curves;
  return QELblnd_use_approx_curves;
}

SHELL const* first_shell(BODY const* sheet) { return sheet && sheet->lump() ? sheet->lump()->shell() : nullptr; }

// A missing sheet, or one without a shell, counts as unfinished. Open ends are held against the
// sheet only when the blank is solid; missing edges or curves are held against it in either case.
bool is_unfinished(BODY const* sheet, bool solid_blank) {
  SHELL const* shell = first_shell(sheet);
  if (!shell) return true;
  // A sheet that is a single cone face is taken as finished without a look at its edges, unless
  // the switch says otherwise.
  bool const one_cone = shell->face() && !shell->face()->next() && is_CONE(shell->face()->geometry());
  if (one_cone && !lone_cones_may_be_unfinished()) return false;
  return std::ranges::any_of(coedges_of(sheet), [&](COEDGE const* coedge) {
    if (!coedge->edge()) return true;
    if (!coedge->edge()->geometry()) return coedge->next() != coedge;  // Alone in its loop, it is an apex.
    return solid_blank && is_open_end(coedge) && !lies_in_face_of_blank(coedge);
  });
}

// The coedge of the blank across which a spring leaves its face at an end of this edge of the sheet. Contacts of
// earlier runs may still name coedges that other blends have taken away since.
COEDGE* coedge_run_out_at(ATTRIB_FFBLEND const* blend, EDGE const* open_end) {
  for (support_entity_stack const* node = blend->support_stack(); node; node = node->next()) {
    for (support_entity const* support = node->supports(); support; support = support->next()) {
      for (blend_int const* contact : support->contacts()) {
        if (!as_face_contact(contact)) continue;
        face_face_int const& crossing = as_face_contact(contact)->ffi();
        // The spring may go from inside to outside or the reverse, depending on the direction in
        // which it is followed. Touching without a change of side does not count.
        bool const crosses = (crossing.before == cont_in && crossing.after == cont_out) ||
                             (crossing.before == cont_out && crossing.after == cont_in);
        bool const here = crossing.int_point == open_end->start_pos() || crossing.int_point == open_end->end_pos();
        COEDGE* const crossed = crossing.entering;
        // Entering and leaving have to name the same coedge, so a contact that passes from one
        // coedge to another is skipped. The search goes on after a lost coedge, since a later
        // contact may still name a live one.
        if (crosses && here && crossed && crossed == crossing.leaving && !crossed->is_lost()) return crossed;
      }
    }
  }
  return nullptr;
}

// Next to the blended edge, or parted from it only by one whose blend came to nothing.
bool is_beside(COEDGE const* coedge, EDGE const* blended) {
  // A blend without a first sheet face left nothing between the two edges, so the edge carrying it
  // can be looked past.
  auto const unmade = [](COEDGE const* between) {
    ATTRIB_FFBLEND const* blend = find_ffblend_attrib(between->edge());
    return blend && !blend->sheet_face(0);
  };
  // In a loop that runs A, B, C with A blended, C is beside A only if the blend on B is unmade; B
  // itself is beside A in any case.
  return coedge->previous()->edge() == blended || coedge->next()->edge() == blended ||
         (coedge->previous()->previous()->edge() == blended && unmade(coedge->previous())) ||
         (coedge->next()->next()->edge() == blended && unmade(coedge->next()));
}

// The first two entities of the support chain; places for which the chain is too short stay null,
// which callers have to allow for.
std::array<ENTITY*, 2> supports_of(ATT_BL_ENT const* blend) {
  support_entity const* first = blend->support_chain();
  return {first ? first->entity : nullptr, first && first->next() ? first->next()->entity : nullptr};
}

// Where the one blend that continues this one has failed, it has to want the same edge.
bool next_blend_objects(COEDGE* blended, EDGE const* rolled_on) {
  std::vector<ATTRIB_FFBLEND*> continuations;
  edge_tangency_cache cache;
  // Only the start of the blended coedge is searched, so the direction in which the coedge is
  // passed matters.
  for (EDGE* edge : edges_around(blended->start())) {
    ATTRIB_FFBLEND* blend = edge == blended->edge() ? nullptr : find_ffblend_attrib(edge);
    if (blend && smooth_blnd_tan_edges(blended->edge(), blended->start(), cache, edge)) continuations.push_back(blend);
  }
  // With no continuation, with several, or with one that has not failed, there is no objection.
  if (continuations.size() != 1 || continuations.front()->error_mess() == 0) return false;
  // The conversion is made just to learn which supports the neighbour would use. It creates a real
  // attribute, which has to be lost again before returning, or it would stay behind on the model.
  ATT_BL_ENT_ENT* converted = continuations.front()->make_ent_ent_blend();
  // A failed neighbour that cannot be converted cannot be shown to want the same edge, so it
  // counts as objecting.
  if (!converted) return true;
  auto const [first, second] = supports_of(converted);
  converted->lose();
  return first != rolled_on && second != rolled_on;
}

void ask_to_roll_on_at_open_ends(BODY const* sheet) {
  for (COEDGE const* coedge : coedges_of(sheet)) {
    // The marker on the sheet's edge leads back to the coedge of the blank that was blended there,
    // and from it to the blend whose contacts are searched.
    ATTRIB_XEDGE const* marker = coedge->edge() && is_open_end(coedge) ? find_xedge_attrib(coedge->edge()) : nullptr;
    COEDGE* blended = marker ? marker->coedge() : nullptr;
    ATTRIB_FFBLEND const* blend = blended ? find_ffblend_attrib(blended->edge()) : nullptr;
    // A blend that was already told how to behave keeps that choice; only the default is open to
    // change.
    if (!blend || blend->bl_how() != bl_how_default) continue;
    COEDGE const* crossed = coedge_run_out_at(blend, coedge->edge());
    if (!crossed || is_beside(crossed, blended->edge())) continue;
    if (next_blend_may_object_to_rolling_on() && next_blend_objects(blended, crossed->edge())) continue;
    // An edge can be reached from more than one open end, and an instruction that is already there
    // is left as it is.
    if (!find<ATT_BL_INST>(crossed->edge())) new ATT_BL_INST(crossed->edge(), blend_rollon);
  }
}

// These may start at the end of the blended edge, unlike those above. They concern this one run, and are to be lost
// after it.
ENTITY_LIST ask_to_roll_on_over_ridges(ENTITY_LIST const& chain) {
  ENTITY_LIST instructions;
  for (ENTITY const* entity : chain) {
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(entity);
    std::vector<COEDGE*> ridges = ridges_rolled_over(blend);
    std::vector<COEDGE*> const tight = ridges_without_room(blend);
    if (!tight.empty()) ridge_caps::note_one();
    // Ridges without room are counted above in any case, but are rolled over only while caps on
    // ridges are forbidden.
    if (ridge_caps::forbidden()) ridges.insert(ridges.end(), tight.begin(), tight.end());
    for (COEDGE const* ridge : ridges) {
      // Edges that already carry an instruction are left out of the list, so that the caller, who
      // loses everything in it, removes nothing that was placed by others.
      if (!find<ATT_BL_INST>(ridge->edge())) instructions.add(new ATT_BL_INST(ridge->edge(), blend_rollon));
    }
  }
  return instructions;
}

// There are two signs of a narrow support, the error on the blend and the mark on its support
// stack, and each counts only while its own switch is on.
bool is_narrow(ATTRIB_FFBLEND const* blend) {
  return (narrow_supports_end_the_attempt() && blend->error_mess() == BL_NARROW_SUPPORT) ||
         (narrow_supports_show_in_the_proto_face() && blend->support_stack() &&
          blend->support_stack()->narrow_support());
}

bool share_a_vertex(EDGE const* a, EDGE const* b) {
  return a->start() == b->start() || a->start() == b->end() || a->end() == b->start() || a->end() == b->end();
}

// A face-face blend converted, as a place for the retry to start.
struct starting_candidate {
  ATTRIB_FFBLEND* source;
  // Not owned by this struct: find_best_starting_EE_pair either returns it or loses it.
  ATT_BL_ENT_ENT* blend;
  std::array<ENTITY*, 2> supports;

  EDGE* edge() const { return source->blended_edge(); }
  bool rests_on_edge() const { return is_EDGE(supports[0]) || is_EDGE(supports[1]); }

  bool starts_within_edge_on_faces(bool last_chance) const {
    if (!blend->help_pos()) return false;
    QELvector const chord = edge()->end_pos() - edge()->start_pos();
    QELposition const& start = *blend->help_pos();
    // The two products have opposite signs just when the start projects between the ends. On an
    // edge from 0 to 10 a start at 4 gives 40 and -60, so it is within; one at 12 gives 120 and
    // 20, so it is not. A start level with an end gives zero and is refused.
    bool const within = dot(chord, start - edge()->start_pos()) * dot(chord, start - edge()->end_pos()) < 0.0;
    // The supports may come in either order, so they are compared as a set with the two faces of
    // the source blend.
    bool const own_faces = std::ranges::is_permutation(supports, std::array{source->left_face(), source->right_face()});
    bool const any_faces =
        last_chance && retries_may_start_between_any_faces() && is_FACE(supports[0]) && is_FACE(supports[1]);
    return within && (own_faces || any_faces);
  }

  bool was_named_at_end_of_sequence() const {
    if (!retries_prefer_to_start_inside_the_sequence() || !find_named_attrib(edge(), "BLENDENT")) return false;
    blend_edge const* member = current_blend_edge(edge());
    // True when exactly one neighbour is missing, or when there is no record at all. An edge with
    // neighbours on both sides is inside the sequence, and one with none is a sequence by itself;
    // both give false.
    return !member || !member->prev != !member->next;
  }

  // Two different supports are needed in every case. After that a plain blend has to start within
  // its edge, while a narrow one is judged by the edge it rolls on.
  bool suits(bool have_one, bool is_last) const {
    if (!supports[0] || !supports[1] || supports[0] == supports[1]) return false;
    auto const smooth_edge = [](ENTITY* support) {
      return is_EDGE(support) && bl_edge_mid_smooth(static_cast<EDGE*>(support));
    };
    if (retries_start_clear_of_smooth_edges() && std::ranges::any_of(supports, smooth_edge)) return false;
    // The looser rule that admits any pair of faces is open only to the last entity, and only if
    // nothing has been found before it.
    bool const plainly = starts_within_edge_on_faces(!have_one && is_last);
    if (!is_narrow(source) || (have_one && was_named_at_end_of_sequence())) return plainly;
    for (int const side : {0, 1}) {
      EDGE const* rolled_on = entity_cast<EDGE>(supports[side]);
      // For an edge paired with a face this alone decides: the edge rolled on must not touch the
      // blended one at a vertex.
      if (rolled_on && is_FACE(supports[1 - side])) return !share_a_vertex(rolled_on, edge());
    }
    return plainly && retries_may_start_between_any_faces();
  }
};

// The flags are filled in by single_smooth_edge_sequence and mean nothing until it has returned
// true.
struct edge_chain {
  ENTITY_LIST entities;
  bool closed = false, all_rollon = false, narrow = false;

  bool is_on_solid() const {
    std::vector<ENTITY*> const all = entities.array();
    // The list has to hold an edge, as the result of the search is used directly. The zero asks
    // for the whole ring of coedges to be examined.
    return is_blank_body_solid(static_cast<EDGE const*>(*std::ranges::find_if(all, is_EDGE)), 0);
  }
};

// The curvature that tells how far the edges of a smooth chain may be off each other's tangents.
constexpr double curvature_allowed = 0.7;

// Whether the chain goes on past an edge between walls that are only almost tangent. One ball would end there.
bool has_almost_tangent_joint(ENTITY_LIST const& chain) {
  ENTITY_LIST ends;
  for (EDGE const* edge : chain.array<EDGE>()) ends.add(vertices_of(edge));
  return std::ranges::any_of(ends.array<VERTEX>(), [&](VERTEX const* joint) {
    std::vector<EDGE*> others = edges_around(joint);
    // This both counts the chain's edges at the vertex and removes them, leaving the other edges
    // in the list. A count of two marks a joint inside the chain; its open ends have one and are
    // not examined.
    std::size_t const meeting = std::erase_if(others, [&](EDGE const* edge) { return chain.contains(edge); });
    return meeting == 2 && std::ranges::any_of(others, [](EDGE* edge) {
             // The edge fails the strict smoothness test, yet the normals of its two faces agree
             // within the wider tolerance of same_direc.
             return !bl_edge_mid_smooth(edge) &&
                    same_direc(coedge_mid_norm(edge->coedge()), coedge_mid_norm(edge->coedge()->partner()),
                               curvature_allowed);
           });
  });
}

// Nothing unless the blends lie on one smooth chain, along which one ball could make them all.
std::optional<edge_chain> chain_for_one_ball(ENTITY_LIST const& ents, ENTITY_LIST const& atts, bool failed) {
  std::optional<ENTITY_LIST> const found = blended_entities(ents, atts, failed);
  if (!found) return std::nullopt;
  edge_chain chain{*found};
  if (!single_smooth_edge_sequence(*found, chain.closed, chain.all_rollon, chain.narrow)) return std::nullopt;
  // With the switch on, blends that cannot be converted may be part of the chain;
  // find_best_starting_EE_pair then passes over them when it looks for a start.
  if (!retries_take_any_blends() && !are_smooth_edges_with_ConstR_FFBLEND(*found)) return std::nullopt;
  if (walls_may_be_made_tangent() && has_almost_tangent_joint(*found)) return std::nullopt;
  return one_ball_serves(*found) ? std::optional(chain) : std::nullopt;
}

// Constant rounds are only suspended, so they remain on the model, whereas other blends are lost
// for good. Afterwards the list holds the replacement alone.
void replace_blends(ENTITY_LIST& atts, ATTRIB_BLEND* replacement) {
  for (ATTRIB_BLEND* att : atts.array<ATTRIB_BLEND>()) {
    if (is_ATTRIB_CONST_ROUND(att)) {
      att->suspend();
    } else {
      att->lose();
    }
  }
  atts = {replacement};
}

// How far above a plane the edge lies.
QELinterval heights_above(plane const& section, EDGE const* edge) {
  // Sixteen steps give seventeen points, both ends included. The heights are signed, so an edge
  // that passes through the plane gives an interval with values on both sides of zero.
  constexpr int samples = 16;
  QELinterval heights;
  for (int i = 0; i <= samples; ++i) {
    QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(static_cast<double>(i) / samples));
    heights |= QELinterval(dot(point - section.root_point, section.normal));
  }
  return heights;
}

// Heights from -2 to 3 reach zero, those from 1 to 4 do not. No crossing point is looked for: a
// change of sign between two samples is enough.
bool reach_zero(QELinterval const& heights) { return heights.start_pt() < QELresfit && heights.end_pt() > -QELresfit; }

// Whether a plane meets the edge between its ends, or in them.
bool crosses(plane const& section, EDGE const* edge) { return reach_zero(heights_above(section, edge)); }

// Whether some section of a blend with this spring meets the edge. It need not be the middle one: where a wall beyond
// the edge leans outwards the blend goes on past its end, and by far if older rounds have left only a short piece of
// it.
bool runs_beside(EDGE const* spring, EDGE const* edge) {
  QELinterval heights;
  for (double const share : {0.02, 0.25, 0.5, 0.75, 0.98}) {
    double const param = spring->param_range().interpolate(share);
    // The heights from all five sections are joined before the test. If the edge lies 5 to 8 above
    // one section and 1 to 3 below another, the union runs from -3 to 8 and reaches zero, although
    // neither section meets the edge: one in between has to.
    heights |= heights_above(plane(edge_param_pos(spring, param), edge_param_dir(spring, param)), edge);
  }
  return reach_zero(heights);
}

bool is_told_to_roll_on(ENTITY_LIST const& chain) {
  return std::ranges::any_of(chain, [](ENTITY const* entity) {
    ATTRIB_FFBLEND const* blend = find_ffblend_attrib(entity);
    return blend && blend->bl_how() == bl_how_roll_on;
  });
}

// Its edges, and those into which it runs on between older rounds.
ENTITY_LIST continued(ENTITY_LIST const& chain) {
  ENTITY_LIST edges;
  // The loop goes over the chain and not over the growing result, so the continuation is followed
  // by one edge at either end and no further.
  for (ENTITY* entity : chain) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    edges.add(edge);
    for (bool const at_end : {false, true}) {
      if (EDGE* const next = find_next_edge_between_other_faces(edge, at_end)) edges.add(next);
    }
  }
  return edges;
}

// The curve is checked here so that callers can evaluate the edge without a test of their own.
bool is_spring(COEDGE const* coedge) {
  ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
  return segment && segment->spring() && !segment->outside() && coedge->edge()->geometry();
}

// One spring that runs beside no edge of the chain is enough to condemn a face. Spheres are passed
// over, as are faces without geometry.
bool has_face_away_from(ENTITY_LIST const& chain, BODY const* sheet) {
  auto const is_away = [&](COEDGE const* coedge) {
    return is_spring(coedge) && std::ranges::none_of(chain.array<EDGE>(), [&](EDGE const* edge) {
             return runs_beside(coedge->edge(), edge);
           });
  };
  return std::ranges::any_of(faces_of(sheet), [&](FACE const* face) {
    return face->geometry() && !is_SPHERE(face->geometry()) && std::ranges::any_of(coedges_of(face), is_away);
  });
}

// One ball may leave the chain, and roll on over an earlier round and down another wall.
bool leaves(ENTITY_LIST const& chain, BODY const* sheet) {
  // A chain told to roll on is exempt, because leaving its own edges is then what was asked for.
  return !is_told_to_roll_on(chain) && has_face_away_from(continued(chain), sheet);
}

// One ball may also run straight on where the chain turns back, as in a slot that is narrower than it. The blends on
// the two sides of such a turn never meet, so nothing could stand in for its own.
bool misses_a_turn_of(ENTITY_LIST const& chain, BODY const* sheet) {
  return std::ranges::any_of(chain, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    // Only an open edge whose end tangents are opposite, such as a half circle, is a turn in this
    // sense.
    if (!edge || edge->closed() || !antiparallel(edge_start_dir(edge), edge_end_dir(edge), QELresfit)) return false;
    // The section stands across the middle of the turn. A ball that followed the turn leaves a
    // spring through it; one that ran straight on does not.
    plane const section(edge_mid_pos(edge), edge_mid_dir(edge));
    return std::ranges::none_of(
        coedges_of(sheet), [&](COEDGE const* coedge) { return is_spring(coedge) && crosses(section, coedge->edge()); });
  });
}

// Whether the sheet ends before an edge into which the chain runs on between older rounds: it does not touch these.
bool stops_short(ENTITY_LIST const& chain, BODY const* sheet) {
  auto const is_touched = [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(sheet), [&](COEDGE const* coedge) {
      // The middle of the spring is tested against the surface and not against the bounds of the
      // face, so a spring on the surface's extension counts as touching too.
      return is_spring(coedge) && face->geometry() &&
             face->geometry()->equation().test_point_tol(coedge->edge()->mid_pos());
    });
  };
  return std::ranges::any_of(continued(chain).array<EDGE>(), [&](EDGE const* edge) {
    // Edges of the chain itself are not asked about, only those that continued has added to it.
    return !chain.contains(edge) && std::ranges::none_of(faces_of(edge), is_touched);
  });
}

QELpar_vec travel_on(surface const& support, std::vector<COEDGE const*> const& coedges) {
  QELpar_vec sum(0.0, 0.0);
  for (COEDGE const* coedge : coedges) {
    // Reversed coedges count negatively, so that pieces of one loop add up head to tail whichever
    // way their edges run: an edge that travels 2 in u gives -2 if its coedge is reversed.
    sum = sum + (coedge->sense() == REVERSED ? -1.0 : 1.0) * travel_on(support, coedge->edge());
  }
  return sum;
}

// One ball may also run into another opening of the same faces. Its springs then go round a tube where the ring of
// edges does not, or the reverse.
bool winds_unlike_ring(edge_chain const& ring, BODY const* sheet) {
  EDGE const* const first = entity_cast<EDGE>(ring.entities.first());
  if (!ring.closed || !first) return false;
  // The first edge stands for the ring: a face that the whole ring bounds has to lie beside this
  // edge as well.
  return std::ranges::any_of(coedges_of(first), [&](COEDGE const* beside) {
    FACE const* const face = beside->face();
    if (!face || !face->geometry() || !counts_turns(face->geometry()->equation())) return false;
    surface const& support = face->geometry()->equation();
    std::vector<COEDGE const*> edges, springs;
    for (COEDGE const* coedge : coedges_of(face)) {
      if (ring.entities.contains(coedge->edge())) edges.push_back(coedge);
    }
    QELvector gap;
    for (COEDGE const* coedge : coedges_of(sheet)) {
      if (!coedge->face() || !coedge->face()->geometry() || !is_spring(coedge) ||
          !support.test_point_tol(coedge->edge()->mid_pos()))
        continue;
      springs.push_back(coedge);
      // The steps of a closed run of springs add up to zero, so whatever remains here shows that
      // the springs do not close.
      gap += coedge->end()->position() - coedge->start()->position();
    }
    // Without the whole ring on this face, or without a closed run of springs on its surface, the
    // two cannot be compared and the face raises no objection.
    if (std::ssize(edges) != ring.entities.count() || springs.empty() || !gap.is_zero(QELresfit)) return false;
    QELpar_vec const of_ring = travel_on(support, edges), of_springs = travel_on(support, springs);
    return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int d) {
      double const half_turn = 0.5 * support.period(d);
      // A closed loop travels about nothing or about a full period, and half a period tells these
      // apart. With a period of 360, a ring travelling 360 and springs travelling 0 fall on
      // different sides of 180, so the ball took another opening. A direction without a period is
      // skipped.
      return half_turn > 0.0 && (std::abs(of_springs[d]) > half_turn) != (std::abs(of_ring[d]) > half_turn);
    });
  });
}

}  // namespace

// Any value of n_failed other than zero is a failure, negative ones included, since error codes
// arrive negated. Without a failure, a missing or unfinished sheet is what calls for the retry.
bool one_entity_blend_may_help(ENTITY_LIST const& ents, ENTITY_LIST const& atts, BODY const* sheet, int n_failed) {
  std::optional<edge_chain> const chain = chain_for_one_ball(ents, atts, n_failed != 0);
  return chain && (!sheet || n_failed != 0 || is_unfinished(sheet, chain->is_on_solid()));
}

// Both signs are required: a sphere face somewhere in the sheet, where the ball turned about a
// point, and a spring that has left the chain.
bool ball_has_turned_off(ENTITY_LIST const& edges, BODY const* sheet) {
  auto const is_round_a_point = [](FACE const* face) { return face->geometry() && is_SPHERE(face->geometry()); };
  return std::ranges::any_of(faces_of(sheet), is_round_a_point) && leaves(edges, sheet);
}

bool leaves_part_of_rim(ENTITY_LIST const& chain, BODY const* sheet) {
  constexpr int places = 32;
  constexpr double widest_gap = 0.25;
  EDGE const* const rim = chain.count() == 1 ? entity_cast<EDGE>(chain.first()) : nullptr;
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(rim);
  // The check is meant for one closed edge with a convex constant round; anything else is reported
  // as covered.
  if (!rim || !rim->closed() || !rim->periodic() || !is_ATTRIB_CONST_ROUND(blend) || !blend->convex()) return false;
  auto const is_open_end = [](COEDGE const* coedge) { return !is_spring(coedge) && !coedge->partner(); };
  // Without a free edge across the blend the sheet does not stop anywhere along the rim, and the
  // sampling can be spared.
  if (std::ranges::none_of(coedges_of(sheet), is_open_end)) return false;
  double const turn = rim->param_range().length();
  std::vector<double> feet;
  for (COEDGE const* coedge : coedges_of(sheet)) {
    if (!is_spring(coedge)) continue;
    EDGE const* const spring = coedge->edge();
    for (int i = 0; i <= places; ++i) {
      QELposition const point = edge_param_pos(spring, spring->param_range().interpolate(1.0 * i / places));
      // Points along the springs are projected onto the rim, so the sorted parameters show which
      // stretches of it the sheet accompanies.
      feet.push_back(closest_point_on_edge(rim, point).param);
    }
  }
  if (feet.empty()) return false;
  std::ranges::sort(feet);
  // The first foot is repeated one turn later to measure the gap across the seam as well. With a
  // turn of 1 and feet spread from 0.1 to 0.7, the last step goes from 0.7 to 1.1, and 0.4 exceeds
  // the quarter allowed.
  feet.push_back(feet.front() + turn);
  return std::ranges::adjacent_find(feet, [&](double a, double b) { return b - a > widest_gap * turn; }) != feet.end();
}

// Returns the given sheet untouched if there is no suitable chain or no place to start. Otherwise
// that sheet is deleted and the new one returned, so the caller must go on with the result and
// drop the old pointer; atts, n_failed and used_entent are changed with it.
BODY* blend_stage_one_entent(ENTITY_LIST const& ents, ENTITY_LIST& atts, BODY* sheet, int& n_failed, bool& used_entent,
                             double tol) {
  std::optional<edge_chain> const chain = chain_for_one_ball(ents, atts, n_failed != 0);
  if (!chain) return sheet;
  bool const solid = chain->is_on_solid();

  // Set before the steps below, as the search for open ends and the choice of a start both compare
  // against this global tolerance.
  QELresabs = tol;
  // Has to come while the first sheet and the old blends still exist, because it walks from the
  // one to the other.
  if (retries_roll_on_at_open_ends() && solid && first_shell(sheet)) ask_to_roll_on_at_open_ends(sheet);
  ENTITY_LIST const over_ridges =
      n_failed == -BL_CAP_COMPLEX && solid ? ask_to_roll_on_over_ridges(chain->entities) : ENTITY_LIST();
  ATT_BL_ENT_ENT* replacement = find_best_starting_EE_pair(chain->entities);
  if (!replacement) return sheet;

  used_entent = true;
  replace_blends(atts, replacement);
  delete_entity(sheet);
  // Passes on what was learnt about the whole chain, as the replacement comes from a single edge
  // and cannot show whether the chain closes.
  if (chain->narrow) replacement->set_parent_seq(bl_parent_seq_info(chain->closed, chain->all_rollon, true));
  BODY* second_sheet = blend_stage_one(atts, false, &n_failed);
  if (second_sheet && n_failed == 0 &&
      (leaves(chain->entities, second_sheet) || misses_a_turn_of(chain->entities, second_sheet) ||
       winds_unlike_ring(*chain, second_sheet) || leaves_part_of_rim(chain->entities, second_sheet)))
    n_failed = 1;
  // Stopping short is merely noted in the record and does not make the attempt a failure.
  if (second_sheet && n_failed == 0 && stops_short(chain->entities, second_sheet))
    note_in_record(&run_record::stopped_short);
  for (ENTITY* instruction : over_ridges) instruction->lose();
  return second_sheet;
}

bool single_smooth_edge_sequence(ENTITY_LIST const& ents, bool& closed, bool& all_rollon, bool& narrow) {
  closed = narrow = false;
  all_rollon = true;
  ENTITY_LIST waiting;
  for (ENTITY* entity : ents) waiting.add(entity_cast<EDGE>(entity));
  if (waiting.empty()) return false;

  struct chain_end {
    EDGE const* edge;
    VERTEX const* vertex;
    QELunit_vector direction() const { return vertex == edge->start() ? edge_start_dir(edge) : edge_end_dir(edge); }
  };
  auto const* first = static_cast<EDGE const*>(waiting.first());
  // The chain grows from both ends of its first edge, and for an edge that closes on itself the
  // two ends share a vertex from the start.
  chain_end ends[] = {{first, first->start()}, {first, first->end()}};
  waiting.remove(first);

  // The edges may come in any order, so passes are repeated until one adds nothing. For a chain A,
  // B, C listed as A, C, B the first pass can only attach B, and the second attaches C.
  for (bool grown = true; grown && !waiting.empty();) {
    grown = false;
    for (EDGE const* edge : waiting.array<EDGE>()) {
      // An edge that meets this end at an angle may still follow the other, in a chain that closes at a corner.
      chain_end* end = std::ranges::find_if(ends, [&](chain_end const& e) {
        return (e.vertex == edge->start() || e.vertex == edge->end()) &&
               same_direc(e.direction(), chain_end{edge, e.vertex}.direction(), curvature_allowed);
      });
      if (end == std::end(ends)) continue;
      *end = {edge, edge->other_vertex(end->vertex)};
      waiting.remove(edge);
      grown = true;
      ATTRIB_FFBLEND const* blend = find_ffblend_attrib(edge);
      if (!all_rollon || !blend) continue;
      all_rollon = blend->bl_how() == bl_how_roll_on;
      narrow = narrow || blend->error_mess() == BL_NARROW_SUPPORT;
    }
  }
  // Closed means that the two ends have arrived at the same vertex. Their directions are not
  // compared, so a chain that closes at a corner counts.
  closed = waiting.empty() && ends[0].vertex == ends[1].vertex;
  return waiting.empty();
}

bool same_direc(QELunit_vector const& a, QELunit_vector const& b, double curvature) {
  // The length of the cross product is the sine of the angle and ignores sign, so opposite
  // directions pass too. The chain search needs this, since neighbouring edges may run towards
  // each other. If QELresfit were 0.001, a curvature of 0.7 would allow a sine of about 0.037.
  return cross(a, b).len() < std::max(QELresnor, std::sqrt(2.0 * QELresfit * std::abs(curvature)));
}

// Asks only whether each entity carries a blend that can be converted; whether the edges join
// smoothly is left to single_smooth_edge_sequence.
bool are_smooth_edges_with_ConstR_FFBLEND(ENTITY_LIST const& ents) {
  return std::ranges::all_of(ents.array(), convertible_blend);
}

bool one_ball_serves(ENTITY_LIST const& ents) {
  std::optional<double> radius;
  for (ENTITY const* entity : ents) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(entity);
    if (blend && has_stop(*blend)) return false;
    auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend);
    if (!round) continue;
    // A radius is compared with that of the constant round before it. Blends of other kinds have
    // no say in the radius, but a stop on any of them still rules the ball out.
    if (radius && std::abs(*radius - round->radius()) > QELresabs) return false;
    radius = round->radius();
  }
  return true;
}

bool is_blank_body_solid(EDGE const* edge, int n) {
  auto const closed_in = [&](COEDGE const* start) {
    if (!start || !start->face() || start->face()->sides() != single_sided) return false;
    std::vector<COEDGE*> ring = ring_of(start);
    // With n above zero only the first coedges of the ring are examined, for n = 2 the first five;
    // zero examines them all.
    if (n > 0 && std::ssize(ring) > 2 * n + 1) ring.resize(2 * n + 1);
    return std::ranges::all_of(ring, &COEDGE::partner);
  };
  // Both sides of the edge are tested, so an edge without a partner is never on a solid. A face
  // that is not single-sided fails as well.
  return edge && closed_in(edge->coedge()) && closed_in(edge->coedge()->partner());
}

// Converts the blends one after another and keeps at most one, losing the rest, so a single new
// attribute survives and passes to the caller. Null means that none was suitable.
ATT_BL_ENT_ENT* find_best_starting_EE_pair(ENTITY_LIST const& ents) {
  ATT_BL_ENT_ENT* best = nullptr;
  double best_length = 0.0;
  std::vector<ENTITY*> const entities = ents.array();
  for (ENTITY const* entity : entities) {
    ATTRIB_FFBLEND* source = convertible_blend(entity);
    ATT_BL_ENT_ENT* converted = source ? source->make_ent_ent_blend() : nullptr;
    if (!converted) continue;
    starting_candidate const candidate{source, converted, supports_of(converted)};
    bool const narrow = is_narrow(source);
    if (!candidate.suits(best != nullptr, entity == entities.back()) ||
        (!narrow && !(candidate.edge()->length() > best_length + QELresabs))) {
      converted->lose();
      continue;
    }
    if (best) best->lose();
    best = converted;
    if (!narrow) best_length = candidate.edge()->length();
    // A narrow candidate normally ends the search. With the switch on, the search ends only at one
    // that rests on an edge, and a later candidate may still replace this one.
    if (narrow && (!retries_look_on_for_an_edge_to_start_on() || candidate.rests_on_edge())) break;
  }
  return best;
}

}  // namespace qel
