/*
 * Turns the intersection graph of sheet and blank into the blended body, by running the later
 * Boolean stages with the blend's own decisions between them. What is needed from the sheet's
 * attributes is read first, because tidying the sheet loses them. New edges come out of stage two
 * and are judged for smoothness at once, but marked only after stage four, when it is known which
 * of them survive. During stage three a callback decides whether the faces that would disappear
 * may go. Merging comes last, and takes the list of new edges apart as it proceeds.
 */
#include "blnd/blend_stage2/stage_three.hpp"

#include <algorithm>
#include <cstdio>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage2/src/sheet_cleanup.hpp"
#include "blnd/blend_stage2/src/swallowed_features.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Below this count of auto_merge nothing is merged. At it, all new edges are tried. Above it,
// those that touch a blend face are left alone.
constexpr int merge_all_edges = 1;

// Does not prompt below debug level 30. The rest of the line is read as well, so that the newline
// after "y" does not answer the next prompt. End of input counts as no.
bool wants_to_stop(char const* prompt) {
  if (!blend3_module_header.at_least(30)) return false;
  orvo_printf("%s", prompt);
  int const answer = orvo_getchar();
  for (int rest = answer; rest != '\n' && rest != EOF;) rest = orvo_getchar();
  return answer == 'y' || answer == 'Y';
}

// Not the plain opposite of check_not_edge_class: a coedge without a record fails both tests.
bool is_edge_class(COEDGE const* coedge) { return find<ATTRIB_INTCOED>(coedge) && !check_not_edge_class(coedge); }

bool has_settled_sides(EDGE* edge, EDGE const* sheet_edge) {
  if (!edges_along_the_body_are_measured()) return check_not_edge_class(sheet_edge) || check_not_edge_class(edge);
  std::vector<COEDGE*> const coedges = coedges_of(edge);
  auto const is_whole = [](COEDGE const* coedge) { return coedge->partner() && coedge->face()->geometry(); };
  // Either no side runs along an edge of the body, or the angle is measured. Measuring is tried
  // only if all coedges have a partner and a surface.
  return std::ranges::none_of(coedges, is_edge_class) ||
         (std::ranges::all_of(coedges, is_whole) && bl_edge_mid_smooth(edge));
}

// Tells a round's spring from a chamfer's.
bool has_smooth_curve(EDGE const* sheet_edge) {
  // A curve that is not an intcurve passes at once, and so does an intcurve made by a blend. Other
  // intcurves pass only on a vertex blend face. The edge must have a curve, which
  // smooth_edges::consider checks beforehand.
  curve const& path = sheet_edge->geometry()->equation();
  if (!CUR_is_intcurve(path) || int_cur_of<blend_int_cur>(path)) return true;
  FACE const* const face = sheet_edge->coedge() ? sheet_edge->coedge()->face() : nullptr;
  return patches_are_smooth_to_their_supports() && face && face->geometry() &&
         SUR_is_vertex_blend(face->geometry()->equation());
}

bool is_smooth_boundary(EDGE const* sheet_edge) {
  ATTRIB_SPRING const* const spring = find<ATTRIB_SPRING>(sheet_edge);
  if (!smoothness_is_told_by_the_blend()) return spring && spring->lateral_face() && has_smooth_curve(sheet_edge);
  // A spring settles the question by its continuity alone, and a capping record on the same edge
  // is then not consulted.
  if (spring) return spring->continuity() >= slope_continuous;
  ATT_CAP_INFO const* const cap = find_cap_att(sheet_edge);
  return cap && cap->int_type() == int_tangent;
}

// Tangent surfaces stay within tolerance of each other for some way. So a spring that overshoots its face by a little
// is drawn along that face's boundary, where the surfaces already meet at an angle.
bool is_faint_crease(EDGE const* edge) {
  // A false result means no proof of a crease, so the caller still marks the edge as tangent.
  // Tolerant and non-manifold edges, and curves other than lines and ellipses, end up here without
  // any comparison of normals.
  COEDGE const* const coedge = edge->coedge();
  if (is_TEDGE(edge) || !is_manifold(coedge) || !(is_linear_edge(edge) || is_elliptical_edge(edge))) return false;
  return !biparallel(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner()), tangent_mark_angle);
}

// The new edges along which the result is expected to be smooth.
class smooth_edges {
 public:
  // Needs the sheet edges named in the records of the new edges, so it is built straight after
  // bool_stage_two and before cleanup_sheet_edges.
  explicit smooth_edges(ENTITY_LIST const& new_edges) {
    for (EDGE* edge : new_edges.array<EDGE>()) consider(edge);
  }

  // The sheet is tangent to its support. Along an edge of the blank that may be the face that goes.
  void mark(ENTITY_LIST const& surviving) const {
    for (auto const& [edge, certain] : candidates_) {
      // Later stages may have deleted an edge, so its pointer is compared with the survivors
      // before anything is read through it.
      if (!surviving.contains(edge)) continue;
      if (certain ? !is_faint_crease(edge) : bl_edge_mid_smooth(edge)) edge->set_convexity(edge_cvty_tangent);
    }
  }

 private:
  struct candidate {
    EDGE* edge;
    // Set for a spring that cuts across a face, where tangency follows from the blend and just a
    // visible crease speaks against it. Otherwise the angle has to be measured.
    bool certain;
  };

  void consider(EDGE* edge) {
    COEDGE* const partner = edge->coedge() ? edge->coedge()->partner() : nullptr;
    // Comes before the tests below, so that edges which turn out to be no candidates get their
    // pcurve too.
    if (partner && !partner->geometry() && is_SPLINE(partner->face()->geometry())) sg_add_pcurve_to_coedge(partner);

    ATTRIB_INTEDGE const* const record = find<ATTRIB_INTEDGE>(edge);
    EDGE const* const sheet_edge = record ? record->tool_edge() : nullptr;
    if (!sheet_edge || !sheet_edge->geometry()) return;
    if (!has_settled_sides(edge, sheet_edge) || !is_smooth_boundary(sheet_edge)) return;
    // The same surface on both sides shows that the edge runs through a face and not along its
    // boundary.
    bool const within_face = partner && partner->face()->geometry() == edge->coedge()->face()->geometry();
    candidates_.push_back({edge, within_face && springs_within_a_face_are_smooth() && find<ATTRIB_SPRING>(sheet_edge)});
  }

  std::vector<candidate> candidates_;
};

void lose_bare_edges(ENTITY_LIST const& edges) {
  for (EDGE* edge : edges.array<EDGE>()) {
    if (!edge->coedge()) edge->lose();
  }
}

// The only vertices of closed edges near the sheet. Where it cuts such an edge, that has others. What is still to be
// blended is followed piece by piece.
ENTITY_LIST ring_vertices_near(BODY const* sheet, BODY const* blank) {
  // Has to run before bool_stage_two cuts the edges. A circle with one vertex that the sheet cuts
  // in two places would afterwards have three, and its original vertex could no longer be told
  // from the cuts.
  ENTITY_LIST vertices;
  if (!blank || !cut_rings_lose_their_own_vertex()) return vertices;
  // Enlarged so that edges which just touch the sheet are found too.
  QELbox const box = enlarge_box(get_entity_box(sheet), QELresabs);
  auto const is_near = [&](QELbox const& other) { return other && box; };
  for (FACE const* face : faces_near(blank, box, 0.0)) {
    for (COEDGE const* coedge : coedges_near(face, is_near)) {
      VERTEX* const vertex = coedge->start();
      if (vertex == coedge->end() && coedge->edge()->geometry() && !find<ATTRIB_BLEND>(coedge->edge()) &&
          edges_around(vertex).size() == 1)
        vertices.add(vertex);
    }
  }
  return vertices;
}

// Moves the edges that it tries to merge out of new_edges, so that the caller is left with those
// passed over.
void merge_new_edges(ENTITY_LIST& new_edges, ENTITY_LIST const& blend_faces, ENTITY_LIST const& ring_vertices) {
  option_scope const always_merge(auto_merge, merge_all_edges, !merging_may_be_turned_off());
  if (auto_merge.count() < merge_all_edges) return;
  if (blend3_module_header.at_least(10)) debug_time("", debug_file_ptr);
  QEL_TRACE(blend3_module_header, 10, "\nMerge edges\n");

  ENTITY_LIST edges, beside_older_faces;
  for (ENTITY* edge : new_edges) {
    auto const is_blend_face = [&](FACE const* face) { return blend_faces.contains(face); };
    if (auto_merge.count() > merge_all_edges && std::ranges::any_of(faces_of(edge), is_blend_face)) continue;
    // One blend face among its sides makes an edge the border between new and older faces. If
    // merging takes such an edge away, the two faces have become one, which is noted below.
    if (std::ranges::count_if(faces_of(edge), is_blend_face) == 1) beside_older_faces.add(edge);
    edges.add(edge);
    new_edges.remove(edge);
  }
  ENTITY_LIST vertices, removed;
  merge_edge_list(edges, vertices);
  // Merged edges can still be read here, without coedges, because lose_bare_edges runs at the end.
  if (std::ranges::any_of(beside_older_faces.array<EDGE>(), [](EDGE const* edge) { return !edge->coedge(); }))
    note_in_record(&run_record::faces_joined);
  vertices.add(ring_vertices);
  merge_vertex_list(vertices, edge_sel, removed);
  // Edges that went with a vertex must leave both lists before lose_bare_edges looks at them, here
  // and in blend_stage_three.
  for (ENTITY const* edge : removed) {
    edges.remove(edge);
    new_edges.remove(edge);
  }
  lose_bare_edges(edges);
}

// Two chamfers that meet in a mitre may lie in one plane, as along the bottom of a groove that turns a corner.
ENTITY_LIST joints_within_planes(ENTITY_LIST const& blend_faces) {
  ENTITY_LIST joints;
  for (FACE const* face : blend_faces.array<FACE>()) {
    if (!is_PLANE(face->geometry())) continue;
    for (COEDGE const* coedge : coedges_of(face)) {
      // Without a partner the face stands in for its own neighbour, and the next test drops the
      // edge.
      FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : face;
      if (beyond != face && blend_faces.contains(beyond) && parts_nothing(coedge->edge())) joints.add(coedge->edge());
    }
  }
  return joints;
}

void normalise_all_supports(BODY const* blank) {
  for (FACE const* face : faces_with_attribs(blank)) {
    for (ATTRIB_BLEND* blend : attribs_of<ATTRIB_BLEND>(face)) blend->normalise_supports();
  }
}

ENTITY_LIST cap_faces_of(BODY const* sheet) {
  ENTITY_LIST caps;
  for (FACE* face : faces_of(sheet)) {
    if (find_cap_att(face)) caps.add(face);
  }
  return caps;
}

// Faces without a blend record do not count, so a sheet without any such record is convex. One
// face of another kind makes the whole sheet not convex.
bool is_convex_sheet(BODY const* sheet) {
  return std::ranges::all_of(faces_of(sheet), [](FACE const* face) {
    ATTRIB_EXPBLEND const* const blend = find_expblend_attrib(face);
    return !blend || is_convex_kind(blend->cvxty());
  });
}

// Without attributes the list is empty, and no face that disappears is then excused as a support.
ENTITY_LIST supports_of(opt_ref<ENTITY_LIST> attributes) {
  ENTITY_LIST supports;
  if (!attributes) return supports;
  for (ATTRIB_BLEND const* blend : attributes->array<ATTRIB_BLEND>()) {
    for (ENTITY* support : blend->supports()) supports.add(support);
  }
  return supports;
}

// A hole that opens in such a face would be covered with it.
bool is_plain_side(FACE const* face, opt_ref<ENTITY_LIST const> blended) {
  return blended && holes_stay_open_below_blends() && std::ranges::none_of(loops_of(face), is_hole_loop) &&
         std::ranges::any_of(*blended, [&](ENTITY const* entity) {
           EDGE const* const edge = entity_cast<EDGE>(entity);
           return edge && std::ranges::count(faces_of(edge), face) > 0;
         });
}

}  // namespace

// Returns false only if a debug prompt was answered with yes, which leaves the work half done. The
// graph must have a wire with a coedge, and is lost after stage three.
bool blend_stage_three(BODY* graph, BODY* sheet, BODY* blank, opt_ref<ENTITY_LIST> attributes,
                       opt_ref<ENTITY_LIST const> blended) {
  QEL_TRACE(blend3_module_header, 10, "blend_stage_three: \n");
  if (!graph || !graph->wire() || !graph->wire()->coedge()) sys_error(BL_EMPTY_INT_GRAPH);
  // Tidying the sheet loses the attributes. A blend between entities may also stand in for those of the listed edges.
  bool const spans_entities = attributes && blended && !std::ranges::all_of(*blended, is_a<EDGE>) &&
                              std::ranges::any_of(*attributes, [](ENTITY const* att) {
                                auto const* const blend = entity_cast<ATT_BL_ENT_ENT>(att);
                                return blend && !blend->parent_seq();
                              });
  ENTITY_LIST const supports = supports_of(attributes);
  ENTITY_LIST const cap_faces = cap_faces_of(sheet);
  bool const is_convex = is_convex_sheet(sheet);
  ENTITY_LIST const end_walls = is_convex && blended ? walls_at_ends_of(*blended) : ENTITY_LIST();
  std::vector<QELposition> places_gone;
  cleanup_blend_sheet(sheet, attributes);
  if (tvx_husk_cleanup_function) tvx_husk_cleanup_function(blank);
  // Brings the sheet into the blank's coordinates, so that the boxes compared in
  // ring_vertices_near refer to the same space.
  change_body_trans(sheet, blank ? blank->transform() : nullptr);

  ENTITY_LIST const ring_vertices = ring_vertices_near(sheet, blank);
  QEL_TRACE(blend3_module_header, 10, "Stage 2\n");
  ENTITY_LIST new_edges = bool_stage_two(graph);
  smooth_edges const smooth(new_edges);
  cleanup_sheet_edges(sheet);
  // Listed while the sheet still has its faces to itself, before the union. Caps are taken out
  // because they extend existing faces, and would otherwise make merge_new_edges take their edges
  // for blend borders.
  ENTITY_LIST blend_faces(faces_of(sheet));
  for (ENTITY const* cap : cap_faces) blend_faces.remove(cap);
  if (wants_to_stop("Stop after stage 2 ? ")) return false;

  ATTRIB_INTGRAPH const* const shells = find<ATTRIB_INTGRAPH>(graph);
  QEL_TRACE(blend3_module_header, 10, "Stage 3\ntestbed/graph_att %s found\n", shells ? "" : "not");
  bool_stage_three(
      sheet, blank, new_edges, shells ? shells->sl_list() : nullptr, UNION, [&](swallowed_faces const& going) {
        // A fillet severs nothing, though it may cover a large part of the body's surface.
        if (is_convex) reject_part_beyond_caps(blank, going, cap_faces);
        if (!is_convex && holes_stay_open_below_blends()) reject_bridged_tunnel(blank, going);
        // A blend may touch its support in a single point, and use it up. A wide fillet may have passed
        // the faces of its own edge, and rest on what lies beyond them.
        if (std::ranges::all_of(going.swallowed, [&](ENTITY* face) {
              // If each face that goes is a support, or a plain side of a blended edge under a
              // blend that is not convex, the callback ends here without a warning. A single other
              // face brings on the checks below.
              return supports.contains(face) || (!is_convex && is_plain_side(static_cast<FACE*>(face), blended));
            }))
          return;
        reject_end_walls(going, end_walls);
        // What lies between two given entities is meant to go, however large.
        if (!spans_entities) {
          reject_severed_part(blank, going);
          reject_part_beyond_far_edges(blank, going, supports);
        }
        // Filled during stage three and read by reject_filled_hole once the body is finished. It
        // stays empty for a sheet that is not convex, or if the callback returned earlier.
        if (is_convex) places_gone = places_on(going);
        if (!is_convex && tunnels_kept::in_force) reject_covered_tunnel(going);
        sys_warning(BL_FEATURE_REMOVED);
      });
  graph->lose();
  if (wants_to_stop("Stop after stage 3 ? ")) return false;

  QEL_TRACE(blend3_module_header, 10, "Stage 4\n");
  bool_stage_four(new_edges, blank);
  // Has to come before merging, which may remove edges that are still to be marked.
  smooth.mark(new_edges);
  new_edges.add(joints_within_planes(blend_faces));
  merge_new_edges(new_edges, blend_faces, ring_vertices);
  // Covers the edges that merge_new_edges left in the list, since it deals with the ones it took
  // out itself.
  lose_bare_edges(new_edges);
  normalise_all_supports(blank);
  reject_filled_hole(blank, places_gone);
  ORVOExceptionCheck();
  return true;
}

// The rim matches if one of the places on record is closer to it than QELresabs. With no scope in
// force, or a rim without a curve, the answer is no.
bool ends_left_filled::lie_behind(EDGE const* rim) {
  return innermost && rim->geometry() && std::ranges::any_of(innermost->on_rims_, [&](QELposition const& place) {
           return closest_point_on_edge(rim, place).distance < QELresabs;
         });
}

// Refuses a single case while edges still to be blended are to stay: the first edge has no blend
// and the second has one. The order of the arguments therefore matters.
bool edge_sel(EDGE* first, EDGE* second) {
  return !edges_still_to_be_blended_stay() || find<ATTRIB_BLEND>(first) || !find<ATTRIB_BLEND>(second);
}

// Also false if there is no record, so a false result does not prove that the coedge is of the
// edge class.
bool check_not_edge_class(COEDGE const* coedge) {
  ATTRIB_INTCOED const* const record = find<ATTRIB_INTCOED>(coedge);
  return record && record->face_conf() != face_body_edge_class;
}

// Looks at the first coedge and its partner, not at further coedges of a non-manifold edge.
bool check_not_edge_class(EDGE const* edge) {
  COEDGE const* const first = edge ? edge->coedge() : nullptr;
  return first && (check_not_edge_class(first) || check_not_edge_class(first->partner()));
}

}  // namespace qel
