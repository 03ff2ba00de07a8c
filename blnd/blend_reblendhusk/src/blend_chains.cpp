/*
 * Groups recognised round faces into chains and readies the chains for rebuilding. Faces are first
 * joined across their common edges, and the joints then decide which ends of each face are open.
 * After that a chain's radii are evened out and, if the option is on, its faces merged. The steps
 * share one blend_chains, whose lists are read by a common index, so a face and its attribute must
 * be removed together. Sorting comes last, because it moves the chains without renumbering
 * `sequence_of`.
 */
#include "blnd/blend_reblendhusk/src/blend_chains.hpp"

#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/circular_coedge.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_drawing.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

debug_break const blend_sequences_break("Blend Sequences", "Rem");

// Whether two neighbouring rounds are pieces of one, parted by the coedge's edge.
bool runs_on_across(COEDGE const* coedge, ATTRIB_BLEND* own, ATTRIB_BLEND* other, double tol) {
  if (is_spring_coedge(coedge, own) || is_spring_coedge(coedge->partner(), other)) return false;
  QELposition const middle = coedge_mid_pos(coedge);
  // Where both blends are closed the edge need not be smooth, but it must still be circular and
  // the radii alike.
  bool const both_closed = is_closed(middle, own) && is_closed(middle, other);
  return (both_closed || is_smooth_edge(coedge->edge(), tol)) && circular(coedge, tol) &&
         blend_radii_similar(own, other, tol);
}

// The absorbed list is emptied but keeps its place, so that the numbers of the other chains in
// `sequence_of` stay right.
void merge_sequences(blend_chains& chains, int into, int absorbed) {
  std::vector<FACE*> const moved = chains.sequences[absorbed].array<FACE>();
  for (auto face = moved.rbegin(); face != moved.rend(); ++face) {
    chains.sequences[into].add(*face);
    chains.sequence_of[chains.faces.lookup(*face)] = into;
  }
  chains.sequences[absorbed].clear();
}

// Neighbours were compared only in pairs, so the radii may still drift along a chain. Here each
// must be within a share `tol` of the mean: with 0.05, radii of 1.95, 2 and 2.05 all become 2,
// while 2 and 3 stay as they are and `smooth` becomes false. The sequence must not be empty, as
// its count is a divisor.
void smooth_blend_radii_in_sequence(ENTITY_LIST const& sequence, double tol, bool& smooth) {
  double sum = 0.0;
  for (ENTITY const* face : sequence) sum += bl_att_radius(get_blend_attrib(face));
  double const mean = sum / sequence.iteration_count();
  smooth = std::ranges::all_of(sequence.array(), [&](ENTITY const* face) {
    return std::abs(bl_att_radius(get_blend_attrib(face)) - mean) <= tol * mean;
  });
  if (!smooth) return;
  for (ENTITY const* face : sequence) set_bl_att_radius(get_blend_attrib(face), mean);
}

// The edge across which a face can be merged into the next face of its chain, or null.
COEDGE* mergeable_cross_coedge(FACE const* face, blend_chains const& chains) {
  COEDGE* found = nullptr;
  for (COEDGE* coedge : coedges_of(face)) {
    if (!is_cross_coedge(coedge, chains.faces, chains.sequence_of) || face_across(coedge) == face) continue;
    // With three edges at either end, removing this one leaves two there, which can later be
    // merged into one.
    if (num_edges_at_vertex(coedge->start()) != 3 || num_edges_at_vertex(coedge->end()) != 3) continue;
    // Merging across one of two common edges would leave the other as a slit.
    if (found && face_across(coedge) == face_across(found)) return nullptr;
    // The first fitting edge stands. Another that leads to a different face, as in the middle of a
    // chain, does not rule it out.
    if (!found) found = coedge;
  }
  return found;
}

// Each face goes into its neighbour, so an open chain of three can shrink to one face. A ring of
// three stops at two, since those share two edges.
void remove_mergeable_cross_edges_in_sequence(ENTITY_LIST& sequence, blend_chains& chains) {
  for (FACE* face : sequence.array<FACE>()) {
    COEDGE* const coedge = sequence.iteration_count() > 1 ? mergeable_cross_coedge(face, chains) : nullptr;
    if (!coedge) continue;
    REBLEND_TRACE(30, "\n\tmerge face ", face, " across coedge ", coedge);
    // Read before kefl, which takes the coedge away.
    FACE const* const kept = face_across(coedge);
    int const index = chains.faces.lookup(face);
    chains.faces.remove(index);
    chains.atts.remove(index);
    sequence.remove(face);
    kefl(coedge);
    // The kept face has grown, so its old box no longer holds.
    kept->set_bound(nullptr);
  }
}

// Puts a sequence on which another rests before that one.
void sort_blend_chains(std::vector<ENTITY_LIST>& sequences) {
  std::vector<std::vector<ENTITY*>> supports(sequences.size());
  for (std::size_t i = 0; i < sequences.size(); ++i) {
    for (ENTITY const* face : sequences[i]) {
      if (ATTRIB_BLEND const* att = get_blend_attrib(face))
        std::ranges::copy(att->supports(), back_inserter(supports[i]));
    }
  }
  for (std::size_t i = 0; i < sequences.size(); ++i) {
    std::size_t first = i;
    for (std::size_t j = i + 1; j < sequences.size(); ++j) {
      auto const is_in_j = [&](ENTITY const* support) { return sequences[j].contains(support); };
      if (std::ranges::any_of(supports[first], is_in_j)) first = j;
    }
    std::swap(sequences[i], sequences[first]);
    // Keeps `supports[i]` the supports of `sequences[i]`.
    std::swap(supports[i], supports[first]);
  }
}

void show_blend_chain(ENTITY_LIST const& sequence, RenderingObject* drawing) {
  for (FACE const* face : sequence.array<FACE>()) {
    for (COEDGE const* coedge : coedges_of(face)) {
      bool left = false;
      bool const spring = is_spring_coedge(coedge, nullptr, left);
      // What remains is a spring or an edge between faces of the chain; the latter comes up once
      // from either face.
      if (!spring && !sequence.contains(face_across(coedge))) continue;
      show_entity(coedge->edge(), spring ? GREEN : RED, drawing);
      drawing->set_color(color_of_index(WHITE));
      drawing->draw_label(coedge_mid_pos(coedge), !spring ? "C" : left ? "SL" : "SR");
    }
  }
}

void show_blend_chains(std::vector<ENTITY_LIST> const& sequences) {
  for (ENTITY_LIST const& sequence : sequences) {
    if (sequence.empty()) continue;
    show_at_break(blend_sequences_break, [&](RenderingObject* drawing) { show_blend_chain(sequence, drawing); });
  }
}

}  // namespace

blend_chains find_blend_face_sequences(ENTITY_LIST const& atts, double tol) {
  blend_chains chains;
  for (ATTRIB_BLEND* att : atts.array<ATTRIB_BLEND>()) {
    // Filled in step, so that one index serves the attribute, its face and its entry in
    // `sequence_of`, where -1 means no chain yet.
    chains.atts.add(att);
    chains.faces.add(att->owner());
  }
  chains.sequence_of.assign(chains.faces.count(), -1);

  for (int i = 0; i < chains.faces.count(); ++i) {
    // Stays valid through the loop, and sees the changes made by merge_sequences, because
    // `sequence_of` is not resized.
    int& own_sequence = chains.sequence_of[i];
    for (COEDGE const* coedge : coedges_of(chains.faces[i])) {
      int const j = chains.faces.lookup(face_across(coedge));
      if (j < 0 || j == i) continue;
      int& other_sequence = chains.sequence_of[j];
      if (own_sequence == other_sequence && own_sequence >= 0) continue;
      if (!runs_on_across(coedge, static_cast<ATTRIB_BLEND*>(chains.atts[i]),
                          static_cast<ATTRIB_BLEND*>(chains.atts[j]), tol)) {
        continue;
      }
      // Happens when a face links two chains begun apart. With faces 0, 2, 1 in a row, 0 and 1
      // each start a chain; face 2 joins one of them and then draws in the other, whose list is
      // left empty.
      if (own_sequence >= 0 && other_sequence >= 0) {
        merge_sequences(chains, own_sequence, other_sequence);
      } else if (own_sequence >= 0) {
        chains.sequences[own_sequence].add(chains.faces[j]);
        other_sequence = own_sequence;
      } else if (other_sequence >= 0) {
        chains.sequences[other_sequence].add(chains.faces[i]);
        own_sequence = other_sequence;
      }
      // Otherwise the other face joins this one when its turn comes.
    }
    if (own_sequence >= 0) continue;
    own_sequence = static_cast<int>(chains.sequences.size());
    chains.sequences.push_back({chains.faces[i]});
  }
  REBLEND_TRACE(30, "\n\n\t", chains.sequences.size(), " blend sequence", chains.sequences.size() == 1 ? "" : "s",
                " found");
  return chains;
}

void set_end_conditions(blend_chains const& chains, double tol) {
  for (ENTITY_LIST const& sequence : chains.sequences) {
    for (ENTITY const* face : sequence) {
      std::vector<COEDGE const*> joints;
      for (COEDGE const* coedge : coedges_of(face)) {
        // A face that meets itself at a smooth seam counts here, once for each coedge of the seam,
        // and so ends up closed at both ends.
        if (face_across(coedge) && sequence.contains(face_across(coedge)) && is_smooth_edge(coedge->edge(), tol)) {
          joints.push_back(coedge);
        }
      }
      auto* const att = static_cast<ATTRIB_BLEND*>(chains.atts[chains.faces.lookup(face)]);
      if (joints.empty()) {
        reset_seoc(att, {true, true});
      } else if (joints.size() == 1) {
        // The flags say whether the start and the end are open: a joint at the start gives {false,
        // true}.
        bool const at_start = is_at_start(coedge_mid_pos(joints[0]), att);
        reset_seoc(att, {!at_start, at_start});
      } else if (joints.size() == 2) {
        reset_seoc(att, {false, false});
      } else {
        // With three or more joints the end conditions stay as they were.
        REBLEND_TRACE(30, "\n\ttoo-complex sequence found");
      }
    }
  }
}

int process_list_of_blend_faces(BODY* body, ENTITY_LIST const& atts, std::vector<ENTITY_LIST>& sequences, double tol) {
  blend_chains chains = find_blend_face_sequences(atts, tol);
  set_end_conditions(chains, tol);
  // Taken before any merging, so that faces merged away still count; only rejected ones are
  // subtracted.
  int count = atts.iteration_count();
  if (heal_check_bl_atts.on()) count -= reject_risky_blend_chains(chains, tol);

  for (ENTITY_LIST& sequence : chains.sequences) {
    bool smooth = true;
    // A single face has nothing to even out, and an empty chain would divide by zero.
    if (sequence.iteration_count() > 1) smooth_blend_radii_in_sequence(sequence, tol, smooth);
    if (!smooth) REBLEND_TRACE(30, "\n\n***blend radii in sequence are not smooth");
    if (smooth && heal_rem_mergeable_x_edges.on()) remove_mergeable_cross_edges_in_sequence(sequence, chains);
  }
  // Waits until all chains are done, as each merged face leaves vertices where only two edges
  // meet.
  if (heal_rem_mergeable_x_edges.on()) merge_edges_on_same_surfaces(body);
  sort_blend_chains(chains.sequences);
  show_blend_chains(chains.sequences);
  sequences = std::move(chains.sequences);
  REBLEND_TRACE(20, "\n\nnumber of blend faces found finally ", count);
  return count;
}

}  // namespace qel
