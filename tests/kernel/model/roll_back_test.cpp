/*
 * Changes entities inside bulletin boards that then fail, and checks that saved text, pointers,
 * counts, derived values and attribute data are what they were before. A board fails by an error,
 * by a failed outcome, by an allocation that throws, or by closing without keep. Boards nest: what
 * an inner one keeps passes to the outer one and is still undone if that fails. The fixture
 * compares the number of live entities at the end, so each test must delete what it made outside a
 * failed board.
 */
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_error_info.hpp"
#include "kernel/model/entity_fields.hpp"
#include "kernel/model/geometry_kinds.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/kernel/model/fixtures.hpp"

namespace qel {

// Hands its working data to the backup, as blend attributes do.
class ATTRIB_WORKING : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_WORKING, ATTRIB_SYS, "working");

 public:
  explicit ATTRIB_WORKING(ENTITY* owner = nullptr) : ATTRIB_SYS(owner) {}
  // Records the notice. If it brings another entity along, the working data moves there, since a
  // unique_ptr has one owner; without one the data stays put.
  void roll_notify(BULLETIN_TYPE type, ENTITY* other) override {
    heard.push_back(type);
    if (other) *static_cast<ATTRIB_WORKING*>(other)->data = std::move(*data);
  }

  not_backed_up<std::unique_ptr<int>> data;
  // Shared by all objects of the class, so a test must clear it before the part it wants to
  // observe.
  static inline std::vector<BULLETIN_TYPE> heard;
};
QEL_ENTITY_DEFINE(ATTRIB_WORKING);

namespace {

using RollBack = ModelTest;

class RandomEdits : public ModelTest {
 protected:
  // Notes the state, makes random edits or opens inner boards, and fails in about half the runs.
  // After a failure the text, the pointers and the count must match the notes; after a success the
  // changes stand, unless a board further out fails later.
  void run_board(int depth) {
    std::string const before = save_to_string(live_entities());
    std::vector<ENTITY*> const pointers = live_entities().array();
    long const live = live_entity_count();
    bool const fails = random_below(2) == 0;
    outcome const result = bulletin_block([&] {
      // The counter starts at 0 to 11 and the loop includes 0, so there are 1 to 12 steps. A step
      // opens an inner board one time in six, down to depth 4.
      for (int left = random_below(12); left >= 0; --left) {
        depth < deepest&& random_below(6) == 0 ? run_board(depth + 1) : edit();
      }
      // Failing comes after the last step, so there is a full set of edits to undo.
      if (fails) sys_error(API_FAILED);
      if (depth == 0) cut_links_to_lost();
    });
    ASSERT_EQ(result.ok(), !fails);
    if (!fails) return;
    // The list may have gained entities that went with the failed board, so it is reset to the old
    // pointers before anything looks at them. These must be the same objects, alive again.
    entities_ = ENTITY_LIST(pointers);
    ASSERT_EQ(live_entities().count(), std::ssize(pointers));
    ASSERT_EQ(save_to_string(entities_), before);
    ASSERT_EQ(live_entity_count(), live);
  }

  void adopt(BODY* body) {
    ENTITY_LIST parts{body};
    // The list grows while the loop runs: each part adds what it refers to, and the loop goes on
    // to visit the additions until nothing new turns up.
    for (ENTITY* part : parts) part->copy_scan(parts, SCAN_DELETE);
    entities_.add(parts);
  }

  ENTITY_LIST live_entities() const {
    ENTITY_LIST live;
    for (ENTITY* entity : entities_) live.add(entity->is_lost() ? nullptr : entity);
    return live;
  }

  int edit_count = 0;

 private:
  static constexpr int deepest = 4;

  // Picks among the live entities of the type, or returns null if there are none, which can happen
  // for attributes.
  template <class T>
  T* any() {
    std::vector<T*> choices;
    for (ENTITY* entity : entities_) {
      if (is_a<T>(entity) && !entity->is_lost()) choices.push_back(static_cast<T*>(entity));
    }
    return pick(choices);
  }

  // Makes one random change. The results need not be sound topology, for links are set to whatever
  // was picked; the test compares text and identity and asks nothing geometric of the model.
  void edit() {
    ++edit_count;
    FACE* const face = any<FACE>();
    EDGE* const edge = any<EDGE>();
    COEDGE* const coedge = any<COEDGE>();
    VERTEX* const vertex = any<VERTEX>();
    ATTRIB* const mark = any<ATTRIB>();
    QELposition const point(random_below(100) / 7.0, random_below(100) / 3.0, 0);
    switch (random_below(14)) {
      case 0: {
        auto* const added = new COEDGE(edge, REVERSED, coedge, coedge->next());
        added->set_owner(coedge->owner());
        entities_.add(added);
        return;
      }
      case 1: return void(entities_.add(new ATTRIB_GEN_NAME(any<ENTITY>(), std::to_string(edit_count))));
      case 2: return vertex->geometry()->set_coords(point);
      case 3: return vertex->set_geometry(any<VERTEX>()->geometry());
      case 4: return edge->set_geometry(new STRAIGHT(point, {1, 2, 3}));
      case 5: return face->set_geometry(any<FACE>()->geometry());
      case 6: return void(face->geometry()->equation_for_update().negate());
      case 7: return coedge->set_next(any<COEDGE>());
      case 8: return coedge->set_partner(any<COEDGE>());
      case 9: return edge->set_param_range(edge->param_range() + 1.0);
      case 10: return mark ? mark->move(face) : void();
      case 11: return delete_entity(mark);
      // A coedge that its own edge refers to is kept, because cut_links_to_lost clears the links
      // of loops and coedges but not those of edges.
      case 12: return edge->coedge() == coedge || coedge->edge()->coedge() == coedge ? void() : coedge->lose();
      default: return transform_entity(face, translate_transf(point.from_origin()));
    }
  }

  // Lost entities are freed when the outermost board closes.
  void cut_links_to_lost() {
    auto const lost = [](ENTITY const* entity) { return entity && entity->is_lost(); };
    // Lost entities leave the list first, or it would still hold them after they are freed.
    entities_ = live_entities();
    for (ENTITY* entity : entities_) {
      if (LOOP* loop = entity_cast<LOOP>(entity); loop && lost(loop->start())) loop->set_start(nullptr);
      COEDGE* const coedge = entity_cast<COEDGE>(entity);
      if (coedge && lost(coedge->next())) coedge->set_next(nullptr);
      if (coedge && lost(coedge->previous())) coedge->set_previous(nullptr);
      if (coedge && lost(coedge->partner())) coedge->set_partner(nullptr);
    }
  }

  ENTITY_LIST entities_;
};

// Edits in failed boards count towards the 5000 too. The loop also asks for failures because a
// fatal assertion inside run_board only returns from that function.
TEST_F(RandomEdits, FailedBoardsLeaveTheModelAsItWas) {
  adopt(make_block({0, 0, 0}, {1, 2, 3}));
  while (edit_count < 5000 && !HasFailure()) run_board(0);
  EXPECT_TRUE(api_del_entity_list(live_entities()).ok());
}

TEST_F(RollBack, BringsBackTheKnowledgeThatAMarkExists) {
  ATTRIB_GEN_NAME* mark = nullptr;
  ASSERT_TRUE(bulletin_block([&] { mark = new ATTRIB_GEN_NAME(nullptr, "mark"); }).ok());
  // Losing the only mark makes the class forget that marks exist. The roll back must undo that as
  // well, or code that asks first would overlook the revived mark.
  EXPECT_FALSE(bulletin_block([&] {
                 mark->lose();
                 sys_error(API_FAILED);
               }).ok());
  EXPECT_TRUE(ATTRIB_GEN_NAME::any_may_exist());
  ASSERT_TRUE(bulletin_block([&] { mark->lose(); }).ok());
  EXPECT_FALSE(ATTRIB_GEN_NAME::any_may_exist());
}

TEST_F(RollBack, AnyAllocationMayFail) {
  BODY* const body = make_varied_body();
  std::string const before = save_to_string(body);
  long const live = live_entity_count();
  // Covers creation, copying, an inner roll back, a transform, saving, restoring and deletion in
  // one go, so that the failure can strike in the middle of each, even while the inner board is
  // undone.
  auto const work = [&] {
    scoped_entity<LOP_PROTECTED_LIST> const watched(new LOP_PROTECTED_LIST);
    watched->add_ent(ENTITY_LIST(faces_of(body)));
    geometry_use const held(make_curve(straight({0, 0, 0}, {1, 0, 0})));
    BODY* const copy = copy_body_from_body(body);
    EXPECT_FALSE(bulletin_block([&] {
                   delete_entity(body);
                   return outcome(API_FAILED);
                 }).ok());
    transform_entity(body, reflect_transf({1, 0, 0}));
    check_outcome(api_del_entity(restore_body_from_string(save_to_string(copy))));
    delete_body(copy);
  };
  // Run 0 fails at the first allocation, run 1 at the second, and so on. The loop ends with the
  // first run that needs no more allocations than were granted.
  for (long successes = 0; !HasFailure(); ++successes) {
    try {
      // Lives inside the try block, so the countdown is already off when the handler runs; its
      // checks allocate memory themselves.
      failing_allocation const failure(successes);
      bool const ok = api_frame("api_test", nullptr, work).ok();
      // A run that returns normally although the failure happened has swallowed it, which counts
      // as an error here.
      ASSERT_TRUE(ok && !failure.happened()) << successes;
      break;
    } catch (std::bad_alloc const&) {
      ASSERT_EQ(open_board_count(), 0);
      ASSERT_EQ(live_entity_count(), live) << successes;
      ASSERT_EQ(save_to_string(body), before) << successes;
    }
  }
  delete_entity(body);
}

// Work is counted, not timed: every backup is an allocation, and every entity touched takes a stamp.
TEST_F(RollBack, CollectionsHaveTheirMembersBackWhereTheyWere) {
  scoped_entity<LOP_PROTECTED_LIST> const watched(new LOP_PROTECTED_LIST);
  std::vector<ENTITY*> members;
  for (int i = 0; i < 40; ++i) members.push_back(new VERTEX());
  watched->add_ent(ENTITY_LIST(members));
  auto const fail = [] { sys_error(API_FAILED); };
  auto const lose_and_add = [&](int lost) {
    members[lost]->lose();
    watched->add_ent(new VERTEX());
  };
  EXPECT_FALSE(bulletin_block([&] {
                 members[5]->lose();
                 check_outcome(bulletin_block([&] { lose_and_add(7); }));
                 members[9]->lose();
                 EXPECT_FALSE(bulletin_block([&] {
                                lose_and_add(11);
                                fail();
                              }).ok());
                 // Member 11 is found at its old index even though 5, 7 and 9 before it are lost,
                 // so lost members leave gaps and do not shift the rest.
                 EXPECT_EQ(watched->list().lookup(members[11]), 11);
                 // Of the 40 members 5, 7 and 9 are gone and one was added by the kept inner
                 // board: 40 - 3 + 1 = 38. The failed board's loss and addition do not count.
                 EXPECT_EQ(watched->list().iteration_count(), 38);
                 fail();
               }).ok());
  EXPECT_EQ(watched->list().array(), members);
  EXPECT_EQ(watched->list().lookup(members[7]), 7);
  for (ENTITY* member : members) member->lose();
  EXPECT_TRUE(watched->list().empty());
}

TEST_F(RollBack, CostDoesNotDependOnTheSizeOfTheBody) {
  auto const cost = [](int face_count) {
    FACE* first = nullptr;
    // Each new face takes the former one as its successor, which yields one long chain.
    for (int i = 0; i < face_count; ++i) first = new FACE(nullptr, first);
    auto* const body = new BODY(new LUMP(new SHELL(first)));
    std::vector<FACE*> const faces = faces_of(body);
    bulletin_board().keep();

    long const allocations = allocation_count();
    std::uint64_t const stamp = ENTITY::latest_stamp();
    {
      bulletin_board board;
      // Spreads ten changes over the whole chain: every 10th face of 100, every 10,000th of
      // 100,000. The board closes without keep, so the cost measured includes undoing them.
      for (int i = 0; i < 10; ++i) faces[i * face_count / 10]->set_sense(REVERSED);
    }
    std::pair const spent(allocation_count() - allocations, ENTITY::latest_stamp() - stamp);
    EXPECT_EQ(faces[0]->sense(), FORWARD);
    EXPECT_TRUE(api_del_entity(body).ok());
    return spent;
  };
  cost(100);  // The log gets its memory.
  EXPECT_EQ(cost(100), cost(100'000));
}

TEST_F(RollBack, ALongBoardIsKeptWithWhatTheOuterOneKnewAlready) {
  constexpr int many = 5000;
  scoped_entity<FACE> const known(new FACE), going(new FACE);
  long const live = live_entity_count();
  EXPECT_FALSE(bulletin_block([&] {
                 known->set_sense(REVERSED);
                 std::vector<FACE*> made;
                 check_outcome(bulletin_block([&] {
                   for (int i = 0; i < many; ++i) {
                     made.push_back(new FACE);
                     // The outer board already has a backup of this face from before either
                     // change. When the inner board is kept, that older backup must win, or the
                     // face would come back reversed.
                     if (i == many / 2) known->set_sides(double_sided);
                   }
                   going->lose();
                 }));
                 EXPECT_FALSE(bulletin_block([&] {
                                known->set_sense(FORWARD);
                                made.back()->lose();
                                sys_error(API_FAILED);
                              }).ok());
                 EXPECT_EQ(known->sense(), REVERSED);
                 // The 5000 new faces and the known one. The face that is going is listed as lost
                 // instead, and the loss of the last new face was undone with its board.
                 EXPECT_EQ(entities_changed_in_board().size(), many + 1);
                 EXPECT_EQ(entities_lost_in_board().size(), 1);
                 sys_error(API_FAILED);
               }).ok());
  EXPECT_EQ(known->sense(), FORWARD);
  EXPECT_EQ(known->sides(), single_sided);
  EXPECT_FALSE(going->is_lost());
  EXPECT_EQ(live_entity_count(), live);
}

TEST_F(RollBack, AttributesAreToldOnceAndCanKeepTheirWorkingData) {
  scoped_entity<FACE> const face(new FACE);
  auto* const changed = new ATTRIB_WORKING(face.get());
  auto* const lost = new ATTRIB_WORKING;
  *changed->data = std::make_unique<int>(7);
  // Drops what was heard while the attributes were set up.
  ATTRIB_WORKING::heard.clear();
  {
    bulletin_board outer;
    changed->backup();
    ENTITY const* const backup = changed->backup_copy();
    bulletin_board inner;
    changed->backup();
    lost->lose();
    new ATTRIB_WORKING;
    inner.keep();
    // Keeping the inner board must not replace the backup that the outer one took first.
    EXPECT_EQ(changed->backup_copy(), backup);
  }
  // The outer board closes without keep and undoes the newest event first: creation, then loss,
  // then change. The change is told once although two boards backed it up.
  EXPECT_EQ(ATTRIB_WORKING::heard, (std::vector{CREATE_BULLETIN, DELETE_BULLETIN, CHANGE_BULLETIN}));
  EXPECT_EQ(**changed->data, 7);
  // The roll back revived it, and it has no owner that would take it along.
  lost->lose();
}

TEST_F(RollBack, DerivedValuesOfAFailedBoardGoWithIt) {
  BODY* const body = make_block({0, 0, 0}, {1, 1, 1});
  EDGE* const edge = edges_of(body)[0];
  // Without a stored range the edge has to derive its length from its vertices, which makes the
  // value depend on another entity.
  edge->set_param_range(NULL_REF);
  curve const* const equation = &edge->geometry()->equation();
  {
    bulletin_board board;
    // A parameter of 3 goes past the end point to three times the distance, so the length of 1
    // becomes 3.
    edge->end()->geometry()->set_coords(interpolate(3.0, edge->start_pos(), edge->end_pos()));
    EXPECT_NEAR(edge->length(), 3.0, 1e-12);
    // Reading the length has changed the edge's derived data without a backup, so the roll back
    // cannot simply restore it from one.
    EXPECT_EQ(edge->bulletin_type(), NO_BULLETIN);
    edge->geometry()->equation_for_update().negate();
  }
  EXPECT_NEAR(edge->length(), 1.0, 1e-12);
  // The very same equation object must be back, not just an equal one.
  EXPECT_EQ(&edge->geometry()->equation(), equation);
  delete_entity(body);
}

// Unlike an ordinary error, an interruption is not turned into an outcome by the inner board, so
// the line after it is not reached. The outermost frame reports it, and the next frame must start
// with no interruption pending.
TEST_F(RollBack, AnInterruptionPassesThroughTrialsAndEndsWithTheOutermostFrame) {
  outcome const result = api_frame("api_outer", nullptr, [&] {
    new FACE;
    (void)bulletin_block([] { interrupt_orvo(); });
    ADD_FAILURE();
  });
  EXPECT_EQ(result.error_number(), BASE_INTERRUPTED);
  EXPECT_TRUE(api_frame("api_next", nullptr, [] {}).ok());
}

TEST_F(RollBack, ErrorInformationKeepsOnlyEntitiesThatSurvive) {
  scoped_entity<FACE> const old_face(new FACE);
  outcome const result = api_frame("api_test", nullptr, [&] {
    // The new face goes with the failed frame, so the information must drop it before the caller
    // looks; the face made outside remains.
    sys_error(API_FAILED, new entity_error_info(API_FAILED, QEL_OUTCOME_FATAL, new FACE, old_face.get()));
  });
  EXPECT_EQ(static_cast<entity_error_info*>(result.get_error_info())->entities(), std::vector<ENTITY*>{old_face.get()});
}

}  // namespace

}  // namespace qel
