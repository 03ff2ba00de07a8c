/*
 * Reorders a blend that has a neighbour at one end and runs out at a vertex with a third face at
 * the other. A survey first collects the small rounds, their radii, the neighbour's contacts and
 * the third face, and refuses layouts that do not fit. Equal rounds need one face along the third
 * face; otherwise the smaller ball rolls on below the larger round, which takes one face or two.
 * The faces are then sewn to the neighbour, and at last the supports and attributes are set.
 */
#include "blnd/blend_stage1_protoend_reorder/open_reorder.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/open_reorder_sections.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reordered_faces.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reordered_supports.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Returns false so that it can end a condition with || and report the reason on the way.
bool give_up(char const* reason) {
  QEL_TRACE(nblend_module_header, 20, "%s - returning\n", reason);
  return false;
}

// Good for one call of build(). The survey fills blend_, the rolling step fills pieces_, and later
// steps read both without testing them again.
class open_reorder_builder {
 public:
  open_reorder_builder(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* neighbour, blend_end end)
      : edge_(edge), att_(att), blend_{neighbour, end, neighbour->coedge()->face(), nullptr, {}} {}

  bool build() {
    if (!survey()) return false;
    // Compares signed radii. Rounds of 2 and -2 differ by 4, so they count as unequal although
    // their sizes match.
    bool const equal_rounds = std::fabs(blend_.on(left_side).radius - blend_.on(right_side).radius) < QELresabs / 3.0;
    return (equal_rounds ? roll_along_third_face() : roll_over_big_round()) &&
           (munge_attributes() || give_up("Failed to munge attributes"));
  }

 private:
  // The end of the neighbour's cross edge that lies on that side.
  blend_end end_of_neighbour(blend_side side) const {
    // The neighbour's cross edge is met from opposite directions at the two ends of the edge. With
    // the neighbour at_end, left is its at_start contact and right its at_end; with the neighbour
    // at_start they swap.
    return (side == left_side) == (blend_.end == at_end) ? at_start : at_end;
  }

  bool survey() {
    for (blend_side which_side : {left_side, right_side}) {
      open_reorder::side& side = blend_.sides[which_side];
      // Swaps the attribute's sides when the edge runs against the sequence, as they are stored
      // along the edge.
      side.face = att_->side_face((which_side == left_side) != edge_->sense ? left_side : right_side);
      side.radius = reorder_radius(side.face);
      if (side.radius == 0.0) return give_up("Zero blend radii");
      side.contact = blend_.neighbour->contact(end_of_neighbour(which_side));
      side.boundary = side.contact->sequence_coed(edge_side_of_cross(end_of_neighbour(which_side)));
      // The neighbour must end directly on the small round, so the coedge at the contact needs a
      // partner in that very face. Later steps use this partner without a test.
      if (!side.boundary || !side.boundary->partner() || side.boundary->partner()->face() != side.face) {
        return give_up("Intercepted faces do not agree");
      }
    }

    // A node at the end of the sequence means that the neighbour is there, so the open vertex is
    // the one at the start.
    std::vector<COEDGE*> others = coedges_leaving(edge_->vertex(edge_->seq->end_node ? at_start : at_end));
    std::erase_if(others, [&](COEDGE const* coedge) {
      return coedge->face() == blend_.on(left_side).face || coedge->face() == blend_.on(right_side).face;
    });
    // Exactly one face besides the two rounds may meet at the vertex; a second one would leave two
    // coedges here. Both coedges of the third face at the vertex need partners, because the
    // boundary with the larger round is followed on the partner's side.
    if (others.size() != 1 || !others[0]->partner() || !others[0]->previous()->partner()) {
      return give_up("Problem with third face");
    }
    blend_.third = others[0];
    return true;
  }

  // The coedge of the third face, at the vertex, that borders on the round of that side.
  COEDGE* third_beside(blend_side side) const {
    // The third coedge leaves the vertex and the one before it arrives there, each bordering on
    // one round. With the neighbour at_end the leaving one belongs to the left; with it at_start,
    // to the right.
    return (side == left_side) == (blend_.end == at_end) ? blend_.third : blend_.third->previous();
  }

  std::unique_ptr<segend> section_at(blend_side side, double radius, FACE* other) const {
    // The neighbour's face comes first in order only when it lies at_end, which makes it the
    // section's left face. near_spring relies on the same rule.
    return make_segend(blend_.on(side).contact, radius, blend_.existing, other, blend_.end == at_end);
  }

  // The sections must come in rolling order, from the left of the sequence to the right, with
  // their boundaries in the same order. A null section, geometry or face ends the attempt, so
  // callers need not test the sections themselves.
  bool make_piece(blend_side side, double radius, section_pair const& sections, section_boundaries at_first,
                  section_boundaries at_second) {
    if (!sections.first || !sections.second) return give_up("Could not find segends");
    QEL_TRACE_ITEMS(nblend_module_header, 30, "Segends found are:", *sections.first, *sections.second, "\n");
    ffblend_geom_ptr const geom = build_one_reordered_geom(radius, sections.first.get(), sections.second.get());
    if (!geom) return give_up("Geometry no good");
    pieces_[side] = create_face(att_, geom.get(), sections.first.get(), sections.second.get(), at_first, at_second);
    return pieces_[side] || give_up("No face returned");
  }

  // The spring of a piece on the side of the neighbour.
  COEDGE*& near_spring(blend_side side) { return blend_.end == at_end ? pieces_[side].first : pieces_[side].second; }

  void move_into_sheet(blend_side side) const {
    move_faces_to_shell(pieces_[side].face()->shell(), blend_.existing->shell());
  }

  bool roll_along_third_face() {
    double const radius = blend_.on(left_side).radius;
    FACE* const third = blend_.third->face();
    // Both sections sit at the neighbour's own contacts, so the spring spans its whole cross edge.
    // That is why the face is stitched on below without cutting the neighbour back.
    section_pair const sections{section_at(left_side, radius, third),
                                section_at(right_side, blend_.on(right_side).radius, third)};
    if (!make_piece(left_side, radius, sections, {third_beside(left_side)}, {third_beside(right_side)})) return false;
    move_into_sheet(left_side);
    stitch_to_spring(blend_.neighbour->coedge(), near_spring(left_side));
    return true;
  }

  // How far the neighbour reaches along the smaller round, against the vertex where the edge ends.
  enum class neighbour_reach { to_vertex, beyond_vertex, short_of_vertex };

  neighbour_reach reach_along(blend_side small_side) const {
    open_reorder::side const& small = blend_.on(small_side);
    blend_end const neighbour_end = end_of_neighbour(small_side);
    double t = 0.0;
    COEDGE const* const boundary = small.contact->sequence_coed(edge_side_of_cross(neighbour_end), t);
    QELunit_vector const along = coedge_param_dir(boundary, t);
    // Compares positions of the ball's centre, both offset from the smaller round by its radius:
    // one at the neighbour's contact, one at the vertex.
    QELvector const lead = ball_centre(small.face, small.contact->point(), small.radius) -
                           ball_centre(small.face, blend_.third->start()->position(), small.radius);
    if (lead.len() <= QELresabs) return neighbour_reach::to_vertex;
    // The boundary's direction is turned for an at_start contact so that it means the same for
    // both contacts. A lead along it puts the neighbour beyond the vertex, a lead against it short
    // of it.
    return dot(lead, neighbour_end == at_start ? -along : along) > 0.0 ? neighbour_reach::beyond_vertex
                                                                       : neighbour_reach::short_of_vertex;
  }

  // The smaller ball rolls on from the end of the smaller round, until it has passed below the larger one.
  bool roll_over_big_round() {
    // Sizes are compared without sign here, and a tie goes to the left. Rounds of 2 and -2 thus
    // make the left one the smaller.
    blend_side const small_side =
        std::fabs(blend_.on(left_side).radius) <= std::fabs(blend_.on(right_side).radius) ? left_side : right_side;
    neighbour_reach const reach = reach_along(small_side);
    if (!make_pieces(small_side, reach)) return false;
    // With to_vertex there is one piece only, and nothing to stitch.
    if (reach != neighbour_reach::to_vertex) stitch_pieces();
    // The piece on the larger side exists in all three cases. Where there are two, they share a
    // shell by now, so this moves both.
    move_into_sheet(opposite(small_side));
    return join_to_neighbour(small_side, reach == neighbour_reach::beyond_vertex);
  }

  // One face or two, from the smaller round S to the point where the larger one B ends. Each lies between the two faces
  // on which the ball rolls: the neighbour N, the third face T, and the wall W on which both N and S end.
  //
  //       to_vertex             beyond_vertex             short_of_vertex
  //
  //           B                    T      B                   B      B
  //    S +---------.        S +--------+-----.         S +--------+-----.
  //      |          >         |        |      >          |        |      >
  //      +---------'          +--------+-----'           +--------+-----'
  //           N                    N      N                   W      N
  bool make_pieces(blend_side small_side, neighbour_reach reach) {
    blend_side const big_side = opposite(small_side);
    FACE* const big_face = blend_.on(big_side).face;
    double const radius = blend_.on(small_side).radius;
    COEDGE* const third_to_small = third_beside(small_side);
    COEDGE* const third_to_big = third_beside(big_side);
    COEDGE* const big_to_third = third_to_big->partner();
    // Looks for the coedge of the larger round that leaves the vertex. If the third face's coedge
    // leaves it, its partner arrives there and the next one is wanted; if it arrives, the partner
    // itself leaves.
    COEDGE* const big_from_vertex = third_to_big == blend_.third ? big_to_third->next() : big_to_third;
    COEDGE* const beyond_big = blend_.on(big_side).boundary->partner();

    // The sections run from the smaller round to the larger one, with the boundaries that each of them meets.
    auto const make = [&](blend_side side, section_pair sections, section_boundaries at_first,
                          section_boundaries at_second) {
      // make_piece wants the left end first. If the smaller round is on the right, the run from
      // small to large goes from right to left, so sections and boundaries are exchanged together.
      if (small_side == left_side) return make_piece(side, radius, sections, at_first, at_second);
      std::swap(sections.first, sections.second);
      return make_piece(side, radius, sections, at_second, at_first);
    };
    auto const end_at_big = [&] { return section_at(big_side, radius, big_face); };

    if (reach == neighbour_reach::to_vertex) {
      // The smaller ball touches the larger round from the outset, so a single face between the
      // neighbour and that round is enough. It is filed under the larger side.
      return make(big_side, {section_at(small_side, radius, big_face), end_at_big()}, {big_from_vertex}, {beyond_big});
    }
    bool const beyond = reach == neighbour_reach::beyond_vertex;
    section_pair sections = make_non_term_segends(blend_, small_side, beyond);
    // Same ball position as the end of the first face, but with the neighbour and the larger round
    // as its faces, in the order that section_at would use. It must be derived before the sections
    // are moved away.
    std::unique_ptr<segend> junction =
        section_on_faces(sections.second.get(), blend_.end == at_end ? blend_.existing : big_face,
                         blend_.end == at_end ? big_face : blend_.existing);
    if (beyond) {
      return make(small_side, std::move(sections), {third_to_small}, {third_to_big}) &&
             make(big_side, {std::move(junction), end_at_big()}, {big_to_third}, {beyond_big});
    }
    // Here the first face touches the smaller round's other support and the larger round. At the
    // junction it borders only on the second face, so neither of them gets a boundary there.
    return make(small_side, std::move(sections), {blend_.on(small_side).boundary, big_from_vertex}, {}) &&
           make(big_side, {std::move(junction), end_at_big()}, {}, {beyond_big});
  }

  void stitch_pieces() const {
    move_faces_to_shell(pieces_.right.face()->shell(), pieces_.left.face()->shell());
    // With the ball rolling from left to right, next() of the first spring is the section where a
    // piece begins and previous() the one where it ends. The right piece thus begins where the
    // left one ends.
    stitch_bl_coedges(pieces_.right.first->next(), pieces_.left.first->previous());
  }

  bool join_to_neighbour(blend_side small_side, bool both_touch) {
    // The cut starts on the left when the neighbour follows the edge.
    bool const first = both_touch ? blend_.end == at_end : small_side == right_side;
    bool const last = both_touch ? !first : first;
    // The cut runs against the springs: from the end of the first to the start of the last.
    COEDGE* cut = cut_back(blend_.neighbour, near_spring(first ? left_side : right_side)->end()->position(),
                           near_spring(last ? left_side : right_side)->start()->position());
    if (!cut) {
      QEL_TRACE(nblend_module_header, 30, "Failed to trim existing face\n");
      return give_up("Failed to stitch faces");
    }
    if (both_touch) {
      COEDGE* const rest = cap_split_coedge(cut, near_spring(first ? left_side : right_side)->start()->position());
      // The split has shortened the cut to the length of the first spring. That part is stitched
      // now, while cut moves on to the rest for the last spring.
      stitch_to_spring(std::exchange(cut, rest), near_spring(first ? left_side : right_side));
    }
    stitch_to_spring(cut, near_spring(last ? left_side : right_side));
    return true;
  }

  bool munge_attributes() const {
    BODY const* const blank = get_owning_body(blend_.on(left_side).face);
    for (blend_side const side : {right_side, left_side}) clean_non_blank_atts(pieces_[side].first, blank);

    // Where one side has no piece, the other piece stands for both sides.
    auto const outermost = [&](blend_side side) { return pieces_[pieces_[side] ? side : opposite(side)]; };
    support_face* const supports = push_bare_supports(att_, blend_.on(left_side).face, blend_.on(right_side).face);
    // A piece that comes to a point on the right takes its spring there last.
    blend_side const first_side =
        outermost(right_side).second->next() == outermost(right_side).first ? left_side : right_side;
    for (blend_side side : {first_side, opposite(first_side)}) {
      // The springs are passed second before first, the reverse of a blend between two neighbours,
      // because the ball rolls the opposite way here.
      if (!add_geometry_and_atts(side == left_side ? supports : static_cast<support_face*>(supports->next()), side,
                                 edge_->sense, outermost(side).second, outermost(side).first,
                                 att_->convex() ? bl_convex : bl_concave)) {
        QEL_TRACE(nblend_module_header, 30, "Failed to add geometry and attributes to %s side of blend\n",
                  side == left_side ? "left" : "right");
        return false;
      }
    }
    adopt_reordered_faces(att_, edge_, {pieces_.right.face(), pieces_.left.face()});
    return true;
  }

  blend_edge const* edge_;
  ATTRIB_FFBLEND* att_;
  open_reorder blend_;
  left_and_right<reordered_piece> pieces_;  // A lone one between equal rounds counts as the left.
};

}  // namespace

bool compute_open_reordered_blend_faces(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* start_seg,
                                        ATT_BL_SEG* end_seg) {
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nReordering blend ", att, " of ", att->owner(), " at an open end\n");
  // At least one segment is needed. If both are given, the one at the end is used.
  return open_reorder_builder(edge, att, end_seg ? end_seg : start_seg, end_seg != nullptr ? at_end : at_start).build();
}

}  // namespace qel
