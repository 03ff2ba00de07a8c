/*
 * Moves blend faces out of a temporary body into the sheet and sews them to the neighbours they
 * were paired with. Each blend face travels with the surfaceless faces behind it into a lump of
 * its own; join_to_mates then goes round its boundary and follows the mate pointers held by the
 * segment attributes, clearing each as it is used. A joint along an edge goes through
 * stitch_bl_coedges, which prepares a tolerance if needed, merges the two edges and closes the
 * back faces; a joint at a point goes through join_points.
 */
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// A blend face with more back faces than this is not stitched.
constexpr std::size_t max_back_faces = 2;

// A back face is a neighbour across an edge that has neither a surface nor a blend attribute; a
// neighbour with either is left out.
std::vector<FACE*> back_faces_of(FACE const* face) {
  ENTITY_LIST found;
  for (COEDGE const* coedge : coedges_of(face)) {
    FACE* behind = face_across(coedge);
    if (behind && behind != face && !behind->geometry() && !find_expblend_attrib(behind)) found.add(behind);
  }
  return found.array<FACE>();
}

// Each face is extracted from its old shell before the new one takes it.
void move_to_new_lump(std::vector<FACE*> const& faces, BODY* sheet) {
  auto* shell = new SHELL;
  add_lump(sheet, new LUMP(shell));
  for (auto face = faces.rbegin(); face != faces.rend(); ++face) {
    extract_face(*face, true);
    add_face(shell, *face);
  }
}

// The template argument limits what is moved: ATTRIB takes everything, ATTRIB_BLINFO just the
// blend information.
template <class Attribute>
void move_attribs(ENTITY const* from, ENTITY* to) {
  for (Attribute* attribute : attribs_of<Attribute>(from)) attribute->move(to);
}

// Two rounds whose radius has a slope meet in a faint crease where the curvature of their supports jumps, and any two
// where their edges, being springs of such rounds, have a faint kink.
bool meet_without_crease(COEDGE const* joint) {
  auto const is_variable = [](COEDGE const* coedge) {
    SURFACE const* const shape = coedge->face() ? coedge->face()->geometry().get() : nullptr;
    return shape && SUR_is_var_blend(shape->equation());
  };
  // The crease may be deepest within a rounded corner of a chamfer.
  int const samples = is_variable(joint) && is_variable(joint->partner()) ? 21 : 3;
  for (int i = 0; i < samples; ++i) {
    // Samples lie at the middles of equal parts, so three of them fall at 1/6, 1/2 and 5/6 of the
    // range. The ends are left to the caller, which tests them separately.
    double const t = joint->param_range().interpolate((i + 0.5) / samples);
    // The partner runs the other way along the edge, so its parameter for the same point is -t.
    QELunit_vector const own = coedge_param_norm(joint, t), other = coedge_param_norm(joint->partner(), -t);
    // Written as a negation so that an angle that is not a number counts as a crease.
    if (!(angle_between(own, other) <= tangent_mark_angle)) return false;
  }
  return true;
}

// Blends that are tangent to their supports meet tangentially. Those that are not, such as chamfers, may or may not;
// nor need a vertex patch that has a chamfer on another side.
void record_joint_convexity(ATT_BL_SEG const* segment, ATTRIB_BLEND const* blend) {
  COEDGE const* coedge = segment->coedge();
  // Tolerant joints, blends without exactly two supports and segments without a cross curve keep
  // the convexity they have.
  if (is_TCOEDGE(coedge) || blend->supports().size() != 2 || !segment->cross()) return;
  if (!coedge->partner() || coedge->partner()->partner() != coedge) return;

  EDGE* edge = coedge->edge();
  SURFACE const* beyond = coedge->partner()->face()->geometry();
  bool const meets_patch = beyond && SUR_is_vertex_blend(beyond->equation());
  auto const smooth_at = [&](blend_end end) {
    bl_continuity const continuity = blend->continuity(side_from_flag(on_left(segment->contact(end))));
    // The continuity with the support decides by itself unless it is merely positional or a vertex
    // patch lies beyond; then the edge is measured at that end. A REVERSED coedge ends at the
    // start of its edge, hence the comparison of senses.
    if (continuity != position_continuous && !meets_patch) return continuity != unset_continuity;
    return (end == at_end) == (coedge->sense() == REVERSED) ? bl_edge_start_smooth(edge) : bl_edge_end_smooth(edge);
  };
  edge->set_convexity(edge_cvty_unknown);  // Or the provisional mark would excuse a slight crease.
  if (smooth_at(at_start) && smooth_at(at_end) && meet_without_crease(coedge)) edge->set_convexity(edge_cvty_tangent);
}

// A round and a chamfer may share both springs, and yet have nothing else in common.
bool differ_in_shape(EDGE const* own, EDGE const* other) {
  // The question arises just where one edge is straight and the other is not. After the swap own
  // is the curved one, and its middle is measured against the straight one: a quarter circle of
  // radius 10 stands about 2.93 off its chord.
  if (!own->geometry() || !other->geometry() || is_linear_edge(own) == is_linear_edge(other)) return false;
  if (is_linear_edge(own)) std::swap(own, other);
  return closest_point_on_edge(other, own->mid_pos()).distance > QELresfit;
}

// Makes the two start at one vertex, and the back faces pass from the one blend face to the other there.
void join_points(COEDGE const* coedge, COEDGE const* mate) {
  VERTEX *going = coedge->start(), *kept = mate->start();
  if (going == kept) return;
  // back_coedge gives the coedge behind, which runs the opposite way and so arrives at the start
  // of the blend coedge. All four are fetched before any link changes, since next() would answer
  // differently afterwards.
  COEDGE *arriving = back_coedge(coedge), *mate_arriving = back_coedge(mate);
  COEDGE *leaving = arriving->next(), *mate_leaving = mate_arriving->next();

  std::vector<EDGE*> edges = {arriving->edge(), leaving->edge()};
  if (all_edges_move_with_a_joined_vertex()) edges = edges_around(going);
  move_edge_ends(edges, going, kept);
  // Exchanging the successors of two coedges cuts a ring in two if both were in it, and makes one
  // ring of two otherwise. The test of the loops below tells these cases apart.
  link_coedges(arriving, mate_leaving);
  link_coedges(mate_arriving, leaving);
  move_attribs<ATTRIB>(going, kept);
  going->lose();

  if (arriving->loop() == mate_leaving->loop()) {
    cap_split_face(arriving, leaving, false);
  } else {
    cap_join_loops(arriving, mate_leaving, true);
  }
}

// Its replacement.
COEDGE* make_tolerant(COEDGE* coedge) {
  if (is_TEDGE(coedge->edge())) return coedge;
  // Replacing the edge replaces its coedges too, so the old pointer is of no further use. The new
  // one is found by its place: the second coedge of the old ring gives the second of the new.
  std::vector<COEDGE*> const ring = partner_ring_of(coedge->edge());
  auto const place = std::ranges::find(ring, coedge) - ring.begin();
  return partner_ring_of(replace_edge_with_tedge(coedge->edge()))[place];
}

// The segments run in opposite directions, so the start of one is compared with the end of the
// other. The last test turns the angle between the cross directions into an offset: for unit
// directions 0.001 radians apart and a width of 10 it is about 0.01.
bool sections_differ(ATT_BL_SEG const* joining, ATT_BL_SEG const* staying) {
  double const tolerance = 0.5 * QELresabs;
  double const width = distance(staying->start()->point(), staying->cross_spine_pos());
  return distance(staying->start()->point(), joining->end()->point()) > tolerance ||
         (both_ends_of_a_joint_are_compared() &&
          distance(staying->end()->point(), joining->start()->point()) > tolerance) ||
         (staying->cross_dir() * joining->cross_dir()).len() * width > tolerance;
}

// Where both springs end on one edge of the body and overlap along it, the joint takes the point of the joining one.
void snap_along_body_edge(ATT_BL_SEG const* joining, ATT_BL_SEG const* staying) {
  for (blend_end end : {at_start, at_end}) {
    double own_t = 0.0, other_t = 0.0;
    COEDGE const* own = staying->contact(end)->sequence_coed(edge_side_of_spring(end), own_t);
    COEDGE const* other = joining->contact(opposite(end))->sequence_coed(edge_side_of_spring(opposite(end)), other_t);
    if (!own || !other || own->edge() != other->edge()) continue;
    // Negating other_t expresses it in the direction of own. At the end, own_t = 5 and other_t =
    // -4 give 4 < 5, an overlap, so the point is moved; other_t = -6 gives 6 and leaves a gap, so
    // it is not. At the start the comparison is the other way round.
    if (end == at_end ? -other_t >= own_t : other_t >= -own_t) continue;
    VERTEX* vertex = end == at_end ? staying->coedge()->end() : staying->coedge()->start();
    VERTEX const* target = end == at_end ? joining->coedge()->start() : joining->coedge()->end();
    // The vertices of the staying coedge are the ones that survive the merge, so the position has
    // to be copied to them beforehand.
    vertex->geometry()->set_coords(target->position());
  }
}

// Answers whether the joint may need a tolerance, and if so makes ready for one.
bool prepare_tolerant_joint(COEDGE* joining, COEDGE* staying) {
  ATT_BL_SEG const *own = find_seg_attrib(joining), *other = find_seg_attrib(staying);
  bool tolerant = other && other->tolerant();
  if (is_cross_edge(own) && is_cross_edge(other)) {
    bool const near_tangent =
        near_tangent_blends_join_with_tolerance() && own->near_tangent_mate && other->near_tangent_mate;
    // A tolerance is considered here just for a single entry in bl_tol_hot or for two near tangent
    // mates, and then only if the sections really differ.
    if ((bl_tol_hot.count() == 1 || near_tangent) && sections_differ(own, other)) {
      tolerant = true;
      if (joints_slide_along_the_edge_of_the_body()) snap_along_body_edge(own, other);
    }
  }
  if (!tolerant) return false;

  // Pcurves are added while each coedge still has its own edge and segment ends, because the merge
  // leaves one edge for both.
  add_pcurve_to_coedge(other);
  add_pcurve_to_coedge(own);
  for (COEDGE const* coedge : {joining, staying}) {
    replace_vertex_with_tvertex(coedge->start());
    replace_vertex_with_tvertex(coedge->end());
  }
  return true;
}

// Such an edge runs round the wrong side of the ball, and is left to be refused.
bool is_lost_in_its_tolerance(EDGE const* edge, double tolerance) {
  return distance(edge->start_pos(), edge->mid_pos()) < 2.0 * tolerance;
}

// The tolerant vertices were made as a precaution. If neither the edge nor its vertices need more
// than QELresabs they are turned back into plain ones; otherwise the edge becomes tolerant as
// well.
void finish_tolerant_joint(EDGE* edge) {
  double const error = compute_edge_error(edge);
  if (error > QELresabs && is_lost_in_its_tolerance(edge, error)) return;
  if (error > QELresabs || calculate_vertex_tolerance(edge->start()) > QELresabs ||
      calculate_vertex_tolerance(edge->end()) > QELresabs) {
    update_edge_tolerance(replace_edge_with_tedge(edge));
  } else if (!is_TEDGE(edge)) {
    replace_tvertex_with_vertex(edge->start());
    replace_tvertex_with_vertex(edge->end());
  }
}

// The edges that were moved are added to the list.
void merge_vertex(VERTEX* kept, VERTEX* going, ENTITY_LIST& moved) {
  if (kept == going) return;
  merge_attrib(kept, going);
  // The edges have to be collected while they still end at the vertex that goes.
  ENTITY_LIST edges;
  cap_all_edges(going, edges);
  move_edge_ends(edges.array<EDGE>(), going, kept);
  moved.add(edges);
  move_attribs<ATTRIB_BLINFO>(going, kept);
  going->lose();
}

void move_coedge_to_edge(COEDGE* coedge, EDGE* edge, bool flip) {
  // Range and pcurve are read before the edge changes, because the range may depend on the edge.
  QELinterval const old_range = coedge->param_range();
  std::unique_ptr<pcurve> image = coedge->geometry() ? coedge->geometry()->trans_pcurve() : nullptr;
  coedge->set_edge(edge);
  if (flip) coedge->set_sense(!coedge->sense());
  if (auto* tolerant = entity_cast<TCOEDGE>(coedge)) tolerant->set_param_range(NULL_REF);
  if (!image || image->undefined() || !edge->geometry()) return;

  // If the coedge used 2 to 5 of a pcurve that covers 0 to 10, that piece is cut out first.
  // Otherwise reparam would squeeze all of 0 to 10 onto the new range.
  if (old_range.length() > 0.0 && old_range.length() < image->param_range().length() - QELresnor) {
    image->trim(old_range);
  }
  image->reparam(coedge->start_param(), coedge->end_param());
  coedge->set_geometry(new PCURVE(*image));
}

// Takes the two out of the back faces, which are thereby joined, divided or used up.
//
//     before_a -> a -> after_a              before_a --> after_b
//                               becomes
//     before_b -> b -> after_b              before_b --> after_a
void close_back_faces(COEDGE* a, COEDGE* b) {
  // If neither follows the other, they are first relinked so that b follows a. This divides their
  // loop if they shared one and joins the two loops if not.
  if (a->next() != b && b->next() != a) {
    COEDGE* after_a = a->next();
    link_coedges(b->previous(), after_a);
    link_coedges(a, b);
    if (a->loop() == b->loop()) {
      cap_split_face(a, after_a, false);
    } else {
      cap_join_loops(a, b, true);
    }
  }
  // From here on a comes directly before b, and the pair is a slit that runs out and back along
  // the merged edge.
  if (a->next() != b) std::swap(a, b);

  LOOP* loop = a->loop();
  // The loop consists of the pair alone, so nothing of it remains, and a face without another loop
  // goes too.
  if (b->next() == a) {
    FACE* face = loop->face();
    remove_loop(loop);
    if (!face->loop()) remove_face(face);
  } else {
    link_coedges(a->previous(), b->next());
    // The start may have been a or b, both about to be lost, so it is set to a coedge that stays.
    loop->set_start(a->previous());
  }
  a->lose();
  b->lose();
}

void merge_edges(COEDGE* joining, COEDGE* staying) {
  EDGE *const going = joining->edge(), *const kept = staying->edge();
  // Fetched first, because the partner rings through which the back coedges are found are rebuilt
  // below.
  COEDGE *const behind_joining = back_coedge(joining), *const behind_staying = back_coedge(staying);
  if (!behind_joining || !behind_staying) sys_error(BL_INTERNAL_ERR);

  // Two pieces of one proto face already share the edge of the cut between them.
  ENTITY_LIST ring{staying, joining}, moved;
  ring.add(partner_ring_of(kept));
  if (going != kept) {
    merge_attrib(kept, going);
    merge_vertex(staying->start(), joining->end(), moved);
    merge_vertex(staying->end(), joining->start(), moved);
    // The joined coedges must run in opposite directions along the kept edge. If both are FORWARD
    // on their own edges, these edges run opposite ways, and each coedge moved over has its sense
    // reversed. This has to be settled before the loop, which changes the sense of joining.
    bool const flip = joining->sense() == staying->sense();
    for (COEDGE* coedge : partner_ring_of(going)) {
      move_coedge_to_edge(coedge, kept, flip);
      ring.add(coedge);
    }
    move_attribs<ATTRIB_BLINFO>(going, kept);
    for (VERTEX* vertex : {kept->start(), kept->end()}) vertex->replace_edge(going, kept);
    // The list is used again at the end, so the edge about to be lost must not remain in it.
    moved.remove(going);
    going->lose();
  }
  // The back coedges are taken out of the partner ring before close_back_faces destroys them.
  ring.remove(behind_joining);
  ring.remove(behind_staying);
  set_partner_ring(kept, ring.array<COEDGE>());
  close_back_faces(behind_joining, behind_staying);

  // Closing the back faces changes the rings round the two vertices, so each edge that was moved
  // there is made reachable from its vertex again.
  for (EDGE* edge : moved.array<EDGE>()) {
    for (VERTEX* vertex : {kept->start(), kept->end()}) {
      if (edge->start() == vertex || edge->end() == vertex) cap_make_reachable(vertex, edge);
    }
  }
}

// A point on a singular line has no other parameter of its own, so takes that of the far end.
void settle_singular_ends(surface const& sf, QELpar_pos& start, QELpar_pos& end) {
  for (int direction : {u_direction, v_direction}) {
    // Suppose direction 0 is singular at the start, as at the pole of a sphere, and the far end
    // has 1.2 in direction 1. The start takes 1.2 as well, so the line drawn between them keeps
    // that value. If both ends are singular, or neither is, nothing changes.
    bool const start_singular = sf.singular(direction, start[direction]);
    if (start_singular == sf.singular(direction, end[direction])) continue;
    int const other = 1 - direction;
    (start_singular ? start : end)[other] = (start_singular ? end : start)[other];
  }
}

}  // namespace

bool stitch_blend_body_to_sheet(BODY* blend_body, BODY* sheet) {
  bool all_stitched = true;
  for (FACE* face : faces_of(blend_body)) {
    // A face that cannot be stitched makes the answer false but does not stop the others, since
    // the call is made whatever the answer so far.
    if (!face->is_lost() && find_expblend_attrib(face)) all_stitched &= stitch_blend_face_to_sheet(face, sheet);
  }
  // The stitched faces have moved out by now; those that were refused go with the body.
  delete_body(blend_body);
  return all_stitched;
}

bool stitch_blend_face_to_sheet(FACE* face, BODY* sheet) {
  std::vector<FACE*> faces = back_faces_of(face);
  // Decided before anything is moved, so a refused face stays where it was.
  if (faces.empty() || faces.size() > max_back_faces) return false;
  faces.insert(faces.begin(), face);
  move_to_new_lump(faces, sheet);

  join_to_mates(face);
  return true;
}

void join_to_mates(FACE const* face) {
  ATTRIB_EXPBLEND const* marker = find_expblend_attrib(face);
  // Without a marker, or with the option off, this stays null and joints are made but no convexity
  // is recorded.
  ATTRIB_BLEND const* blend = marker && joints_record_whether_they_are_smooth() ? marker->imp_blend() : nullptr;
  for (COEDGE* coedge : coedges_of(face)) {
    // An earlier joint may have replaced or removed coedges of this face.
    if (coedge->is_lost()) continue;
    if (ATT_BL_SEG* segment = find_seg_attrib(coedge); segment && segment->mate) {
      if (differ_in_shape(coedge->edge(), segment->mate->edge()))
        bl_sys_error(BL_BAD_ZERO_BL_ED, nullptr, nullptr, coedge->start_pos());
      // The mate is cleared as it is passed on, so a joint is not made twice. Convexity comes
      // afterwards, because it needs the partner that the merge provides.
      stitch_bl_coedges(coedge, std::exchange(segment->mate, nullptr));
      if (blend) record_joint_convexity(segment, blend);
      continue;
    }
    // No segment with a mate lies along this coedge, but its start may still touch another blend
    // at a single point, which the attributes of the vertex record.
    for (ATT_BL_SEG* at_vertex : attribs_of<ATT_BL_SEG>(coedge->start())) {
      if (at_vertex->mate) join_points(coedge, std::exchange(at_vertex->mate, nullptr));
    }
  }
}

void stitch_bl_coedges(COEDGE* joining, COEDGE* staying) {
  if (!joining || !staying) return;
  // A tolerant and a plain edge cannot be merged as they stand, so both are made tolerant first.
  // If that fails for either, the joint is left open.
  if (is_TEDGE(joining->edge()) != is_TEDGE(staying->edge())) {
    joining = make_tolerant(joining);
    staying = make_tolerant(staying);
    if (!is_TCOEDGE(joining) || !is_TCOEDGE(staying)) return;
  }
  // One edge has a curve and the other has none. The bounds stored for the bare edge and its face
  // are dropped, as they would not allow for the edge it is merged with.
  if (!joining->edge()->geometry() != !staying->edge()->geometry()) {
    COEDGE const* bare = joining->edge()->geometry() ? staying : joining;
    bare->edge()->set_bound(nullptr);
    bare->face()->set_bound(nullptr);
  }

  bool const tolerant = prepare_tolerant_joint(joining, staying);
  merge_edges(joining, staying);
  // The edge is asked for afresh through staying, because the edge that joining had may be gone
  // after the merge.
  if (tolerant) finish_tolerant_joint(staying->edge());
}

// A missing segment, a pcurve that is there already or an edge without a curve ends this quietly.
// Otherwise the face must have a surface, on which a straight line is drawn between the parameters
// of the segment's ends.
void add_pcurve_to_coedge(ATT_BL_SEG const* segment) {
  COEDGE* coedge = segment ? segment->coedge() : nullptr;
  if (!coedge || coedge->geometry() || !coedge->edge()->geometry()) return;

  surface const& sf = coedge->face()->geometry()->equation();
  QELpar_pos start = sf.param(segment->start()->point()), end = sf.param(segment->end()->point());
  if (singular_ends_take_the_far_parameter()) settle_singular_ends(sf, start, end);
  for (int direction : {u_direction, v_direction}) {
    // Moves the start by whole periods until it is nearest to the end. With a period of 2 pi, a
    // start of 6.2 and an end of 0.1, the start becomes about -0.083, and the line does not run
    // the long way round.
    start[direction] = nearest_periodic(start[direction], sf.period(direction), end[direction]);
  }
  coedge->set_geometry(new PCURVE(pcurve(bs2_curve_make_line(start, end, coedge->param_range()), 0.0, sf)));
}

}  // namespace qel
