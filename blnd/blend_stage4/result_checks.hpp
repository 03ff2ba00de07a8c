// The contract of every operation that changes a body.
//
// Each face, edge and vertex that the operation has made or changed passes the kernel's checker and clashes with
// nothing, or the operation fails. Nothing else may be counted on: the Boolean takes the sheet's word for where it
// meets the blank, and no sign tells all the blends that have gone wrong. So whatever changes a body, by whatever road,
// ends with `reject_faulty_changes`, within the bulletin board that its failure is to undo.
//
// And a success is what was asked: each blend of the request is there, with its size and its stops, and nothing else
// has changed, beyond what its ball or its chamfer can reach; or the operation fails. A blend may be left out, or be
// taken for a part of its neighbour, or run on along another edge, and the body still be sound; nor does an edge that
// is gone prove anything, since another blend may have used it up. So an operation keeps what it is asked for in
// `asked_blends` before its first attempt, which makes each attempt and holds it against that.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class BODY;
class CURVE;
class EDGE;
class ENTITY_LIST;
struct asked_blend;
struct unlisted_neighbour;

// Looks at what the innermost open board has recorded, so its cost follows what has changed. Raises
// BL_BLEND_FACES_INTSECT for faces or edges that cross, BOOL_INCONSISTENT_RELATIONS for a void in what was cut away or
// a lump in what was filled in, and BL_UNFIN_SHEET for other faults, with the place of the first.
void reject_faulty_changes(BODY const* blank);

// What the sizes of a constant chamfer are: the distances of its sides from the edge, or, as an operation that may also
// make it by the extended interface allows, those of a point from the two faces, at whose feet it has its sides.
enum class chamfer_sizes { from_edge, either };

// How far from its edge the marked blend touches the two surfaces; infinite where nothing tells.
double reach_of_blend(EDGE const* edge);
// Where the marked blend touches the two surfaces, beside the place of the edge's curve with that parameter. None where
// nothing tells.
std::optional<left_and_right<QELposition>> contacts_of_blend(EDGE const* edge, double t);

// What the marked edges of a list ask for, in a form that outlives them and their marks.
class asked_blends {
 public:
  enum class parts { may_meet, are_apart };  // the requests that these are made in, where there are several
  explicit asked_blends(ENTITY_LIST const& entities, chamfer_sizes meaning = chamfer_sizes::from_edge,
                        parts made_in = parts::may_meet);
  asked_blends(asked_blends const&) = delete;
  asked_blends& operator=(asked_blends const&) = delete;
  ~asked_blends();

  // The gate for every result: takes the step that makes the blends, and then holds the body against the request. What
  // fails is undone. Gives BL_UNFIN_SHEET with a place on the first edge that lacks its blend. A ball may rest on the
  // far edge of a face that is too narrow for it, and a blend may be covered by another of the request that reaches
  // further; near the ends of an edge, it may be cut back. But a neighbour without a stop may not run on over it, past
  // its own stop. Gives BL_END_TOO_CMPLX for a blend that has run on along the next edge of its smooth chain, up to the
  // far end of that, or has turned off into an edge across its end, though that edge was not listed. Gives
  // BL_BLEND_FACES_INTSECT with a place where a blend has come through a wall from outside. Gives BL_UNFIN_SHEET with a
  // place that has gone from the body though no blend can reach it, not even one of the requests of which this is a
  // part.
  run_record make(api_step step) const;
  // For a part of a request that is made before the others or after them: looks only whether the step has taken away
  // what none of these blends can reach. That others may reach there, too, does not excuse it.
  run_record make_within_reach(api_step step) const;

  // While another request asks for the same blends in place of this one, which must be the innermost. It would take its
  // own blends for others that may reach farther.
  class replacement {
   public:
    explicit replacement(asked_blends const& replaced) : replaced_(innermost_) { innermost_ = replaced.outer_; }
    replacement(replacement const&) = delete;
    replacement& operator=(replacement const&) = delete;
    ~replacement() { innermost_ = replaced_; }

   private:
    asked_blends* replaced_;
  };

  // Lets the requests under way know of blends that are carried on along edges that were not listed.
  static void note_carried(ENTITY_LIST const& edges);
  // The same of edges that are to get no blend, as their walls are made tangent for good.
  static void note_smoothed(ENTITY_LIST const& edges);

 private:
  void reject_unless_made() const;
  std::vector<asked_blend> all_asked() const;  // also by the requests of which this is a part

  static asked_blends* innermost_;

  asked_blends* outer_;  // the request of which this is a part
  std::vector<asked_blend> blends_;
  std::vector<asked_blend> others_;  // that may be made with these: marked beside them before, or carried on
  parts made_in_;
  std::vector<CURVE const*> made_before_;  // under the edges of other networks that were blended in earlier steps
  std::vector<unlisted_neighbour> neighbours_;
  std::vector<asked_blend> turnings_;  // what the blends would be along the unlisted edges across their ends
  std::vector<CURVE const*> smoothed_;
  bool reach_is_known_ = true;  // of all blends that are to be made
};

}  // namespace qel
