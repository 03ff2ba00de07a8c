/*
 * Rebuilds the shells and lumps of a body after faces have been cut away or sewn on. If a single
 * cut shell still hangs together, the adopted faces simply join it. Otherwise the faces are sorted
 * into connected parts, each part becomes a shell, and the shells are then shared out among lumps,
 * voids going with the solid shell around them. Old shells and lumps are used again where they can
 * be, and the rest are lost.
 */
#include "kernel/boolean/src/shell_grouping.hpp"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/src/disjoint_sets.hpp"
#include "kernel/boolean/src/face_relations.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

namespace {

// Only the sign and the rough size of a volume matter here.
constexpr double rough_accuracy = 1e-3;

// Whatever is left of a cut shell reaches a seam, so if the faces at the seams hang together, everything does.
bool hangs_together(std::span<FACE* const> adopted, std::span<EDGE* const> seams) {
  ENTITY_LIST faces;
  std::vector<std::pair<int, int>> links;
  auto const link_across = [&](COEDGE const* coedge) {
    int const index = faces.add(coedge->face());
    if (coedge->partner()) links.emplace_back(index, faces.add(coedge->partner()->face()));
  };
  for (EDGE const* edge : seams) link_across(edge->coedge());
  // Each adopted face is added on its own account, so one without partners still counts as a
  // separate class.
  for (FACE* face : adopted) {
    faces.add(face);
    for (COEDGE const* coedge : coedges_of(face)) link_across(coedge);
  }
  disjoint_sets joined(faces.count());
  for (auto const& [first, second] : links) joined.join(first, second);
  return joined.classes().size() == 1;
}

std::vector<std::vector<FACE*>> connected_parts(ENTITY_LIST const& faces) {
  disjoint_sets joined(faces.count());
  for (int index = 0; index < faces.count(); ++index) {
    for (COEDGE const* coedge : coedges_of(faces[index])) {
      // The partner's face must be in the list too, since its index is used unchecked; faces met
      // around a vertex are checked first.
      if (coedge->partner()) joined.join(index, faces.lookup(coedge->partner()->face()));
      // Faces that share no more than a vertex are still of one shell.
      if (coedge->start()->count_edges() < 2) continue;
      for (FACE const* other : faces_around(coedge->start())) {
        if (faces.contains(other)) joined.join(index, faces.lookup(other));
      }
    }
  }
  std::vector<std::vector<FACE*>> parts;
  for (std::vector<int> const& indices : joined.classes()) {
    std::vector<FACE*>& part = parts.emplace_back();
    for (int const index : indices) part.push_back(static_cast<FACE*>(faces[index]));
  }
  return parts;
}

// Links the members in order, overwriting old links, and lets `claim` set each one's owner. For a,
// b, c the links are a to b, b to c and c to null, and a is returned. No members give null.
template <class Member, class Claim>
Member* chain(std::vector<Member*> const& members, Claim claim) {
  for (std::size_t i = 0; i < members.size(); ++i) {
    members[i]->set_next(i + 1 < members.size() ? members[i + 1] : nullptr);
    claim(members[i]);
  }
  return members.empty() ? nullptr : members.front();
}

// For each shell, the index of the one that bounds its lump from outside.
std::vector<int> outer_shells(std::vector<SHELL*> const& shells, bool solid) {
  std::vector<int> outer(shells.size());
  std::iota(outer.begin(), outer.end(), 0);
  if (!solid || shells.size() < 2) return outer;

  std::vector<QELbox> boxes;
  for (SHELL const* shell : shells) boxes.push_back(get_shell_box(shell));
  box_tree const tree(boxes);
  for (int index = 0; index < std::ssize(shells); ++index) {
    std::vector<int> around = tree.overlapping(boxes[index]);
    // Boxes are not tight, so that of a void may well stick out of its lump's.
    std::erase(around, index);
    // A shell of positive volume keeps its own index, as does one whose box meets no other.
    if (around.empty() || shell_volume(shells[index], rough_accuracy) > 0.0) continue;
    // The smallest box comes first, so that a void goes to the innermost solid around it. If A has
    // a void B, and in B lies a solid C with a void D, numbered 0 to 3, then D tries C before A
    // and the result is 0, 0, 2, 2.
    std::ranges::stable_sort(around, {}, [&](int other) { return boxes[other].diagonal(); });
    auto const holder = std::ranges::find_if(around, [&](int other) {
      return shell_volume(shells[other], rough_accuracy) > 0.0 &&
             shell_locator(shells[other]).relation_of(shells[index]) == face_body_inside;
    });
    if (holder == around.end()) sys_error(BOOL_UNDECIDED);
    outer[index] = *holder;
  }
  return outer;
}

bool is_closed(SHELL const* shell) {
  return shell->face() && shell->face()->sides() == single_sided &&
         std::ranges::all_of(coedges_of(shell),
                             [](COEDGE const* coedge) { return coedge->partner() || !coedge->edge()->geometry(); });
}

void regroup_lumps(BODY* body, std::vector<SHELL*> const& shells, ENTITY_LIST spare_lumps) {
  std::vector<int> const outer = outer_shells(shells, std::ranges::all_of(shells, is_closed));
  std::vector<std::vector<SHELL*>> groups(shells.size());
  for (std::size_t i = 0; i < shells.size(); ++i) {
    std::vector<SHELL*>& group = groups[outer[i]];
    // The outer shell goes to the front even if its voids were met earlier, because the group's
    // first shell decides which lump is used again.
    group.insert(std::cmp_equal(outer[i], i) ? group.begin() : group.end(), shells[i]);
  }
  std::vector<LUMP*> lumps;
  for (std::vector<SHELL*> const& group : groups) {
    if (group.empty()) continue;
    // A lump can be struck off only once, so of two groups from the same lump the first keeps it
    // and the second gets a new one.
    LUMP* const lump = spare_lumps.remove(group.front()->lump()) >= 0 ? group.front()->lump() : new LUMP();
    lump->set_shell(chain(group, [&](SHELL* shell) { shell->set_lump(lump); }));
    lumps.push_back(lump);
  }
  for (ENTITY* lump : spare_lumps) lump->lose();
  body->set_lump(chain(lumps, [&](LUMP* lump) { lump->set_body(body); }));
}

}  // namespace

void regroup_shells(BODY* body, ENTITY_LIST const& cut_shells, std::span<FACE* const> adopted,
                    std::span<EDGE* const> seams, bool whole_shells, bool pinched) {
  if (!whole_shells && !pinched && cut_shells.iteration_count() == 1 && hangs_together(adopted, seams)) {
    for (FACE* face : adopted) add_face(static_cast<SHELL*>(cut_shells.first()), face);
    return;
  }

  ENTITY_LIST faces;
  for (ENTITY const* shell : cut_shells) faces.add(faces_of(shell));
  for (FACE* face : adopted) faces.add(face);
  // Both lists are taken before any relinking. New shells hang on no lump yet, so they have to be
  // added to `shells` by hand.
  ENTITY_LIST const lumps(lumps_of(body));
  ENTITY_LIST shells(shells_of(body));
  ENTITY_LIST spare_shells = cut_shells;
  bool same_shells = !whole_shells;
  for (std::vector<FACE*> const& part : connected_parts(faces)) {
    SHELL* shell = part.front()->shell();
    // When a shell falls in two, the first part keeps it and the second gets a new one. When two
    // are sewn into one, the shell not chosen stays spare and is lost below.
    if (!shell || spare_shells.remove(shell) < 0) {
      shells.add(shell = new SHELL());
      same_shells = false;
    }
    shell->set_face(chain(part, [&](FACE* face) { face->set_shell(shell); }));
  }
  // With no shell made, lost or changed elsewhere, the lumps are still right.
  if (same_shells && spare_shells.empty()) return;
  for (ENTITY* shell : spare_shells) {
    shells.remove(shell);
    shell->lose();
  }
  regroup_lumps(body, shells.array<SHELL>(), lumps);
}

}  // namespace qel
