// Judging the caps that a search finds. The first with the lowest score that is not negative is taken.
#pragma once

namespace qel {

class COEDGE;
class ENTITY_LIST;
class FACE;
class cap_state;

inline constexpr double cap_rejected = -1.0;
inline constexpr double cap_right = 0.0;  // ends the search
inline constexpr double cap_usable = 1.0;

inline constexpr double contact_slack = 1e-5;  // how far a cap may stray past a marched spring

// Takes any cap.
class cap_scorer {
 public:
  virtual ~cap_scorer() = default;
  // `may_delete` says whether the parts of the sheet beyond this cap are to go.
  virtual double score(cap_state* state, ENTITY_LIST const& tool_coedges, bool& may_delete);
};

// For face-face blends: an end cap must lead from one support to the other, a side cap back to its own, and neither may
// leave the part of the blend's surface between its contacts.
class bl_cap_scorer : public cap_scorer {
 public:
  // The edge of the coedge chosen carries an ATTRIB_INTERCEPT.
  // Where it `may_end_on_cap`, an end cap may come to that of the other end before it reaches the other support. Where
  // it `may_run_on`, it may cut off one support all along.
  bl_cap_scorer(COEDGE* first, COEDGE* second, bool use_first, bool may_end_on_cap = false, bool may_run_on = true)
      : open_(use_first || !second ? first : second), may_end_on_cap_(may_end_on_cap), may_run_on_(may_run_on) {}
  double score(cap_state* state, ENTITY_LIST const& tool_coedges, bool& may_delete) override;
  // Whether a cap was rejected only since it may not run on.
  bool has_stopped_one() const { return has_stopped_one_; }

 private:
  COEDGE* open_;
  bool may_end_on_cap_;
  bool may_run_on_;
  bool has_stopped_one_ = false;
};

// For entity-entity blends, where only a closed blend can be capped the wrong way round. A cap must stay between the
// contacts here too, and may not follow an edge on which the ball rests beyond that edge's end.
class tvx_cap_scorer : public cap_scorer {
 public:
  tvx_cap_scorer(COEDGE* open, FACE* blend_face) : open_(open), face_(blend_face) {}
  double score(cap_state* state, ENTITY_LIST const& tool_coedges, bool& may_delete) override;

 private:
  COEDGE* open_;
  FACE* face_;
};

}  // namespace qel
