/*
 * Saves bodies as text and restores them, checking that nothing changes on the way and that
 * damaged text ends in an error rather than a broken model. The fixture makes one body and its
 * text before each test. Some tests compare a second save with the first; others pass altered text
 * to try_restore, which walks, copies, saves and deletes whatever came back. The rest cover
 * unusable paths and the journal, which saves the owner of the entities it names beside its
 * script.
 */
#include "kernel/model/save_restore.hpp"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/journal.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/kernel/model/fixtures.hpp"

namespace qel {

namespace {

class SaveRestore : public ModelTest {
 protected:
  void SetUp() override {
    body = make_varied_body();
    text = save_to_string(body);
  }
  void TearDown() override {
    delete_entity(body);
    ModelTest::TearDown();
  }

  // What does get restored must be safe to walk, copy, save and delete.
  outcome try_restore(std::string const& damaged) {
    long const live = live_entity_count();
    ENTITY_LIST restored;
    // The list is assigned only if the restore finishes. After an error it is still empty, the
    // loop below does nothing, and the two counts show whether the failed restore left entities
    // behind.
    outcome const result = trap_errors([&] { restored = restore_from_string(damaged); });
    for (ENTITY* entity : restored) {
      for (VERTEX* vertex : vertices_of(entity)) faces_around(vertex);
      bulletin_board undone;
      // The copy's address is dropped, so it is left to the board above to take it away.
      copy_entity_from_entity(entity);
      save_to_string(entity);
      delete_entity(entity);
    }
    if (!result.ok()) {
      EXPECT_EQ(live_entity_count(), live);
    }
    return result;
  }

  BODY* body = nullptr;
  // The saved form of body as SetUp made it, used both as the expected text and as raw material
  // for damage.
  std::string text;
};

TEST_F(SaveRestore, RestoredAndCopiedBodiesSaveToTheSameText) {
  for (BODY* twin : {restore_body_from_string(text), copy_body_from_body(body)}) {
    EXPECT_EQ(save_to_string(twin), text);
    ANNOTATION const* const annotation = find_annotation(edges_of(twin)[0], is_TEST_ANNOTATION);
    ASSERT_TRUE(annotation);
    // The face is looked up in the twin, so an annotation still pointing at the original body's
    // face would fail here, although its text might look the same.
    EXPECT_TRUE(annotation->is_entity_by_name("made", faces_of(twin)[2]));
    delete_entity(twin);
  }
}

// Or a request could go one way on a body that was moved here, and another on the same body from a file.
TEST_F(SaveRestore, MovedEdgesHaveTheVeryRangesOfRestoredOnes) {
  BODY* const moved = make_block({0.1, 0.2, 0.3}, {1.4, 2.7, 3.9});
  // The results are dropped on purpose: asking before the move gives an edge the chance to
  // remember its range, and a remembered range must not survive the move in a form that differs
  // from a fresh one.
  for (EDGE const* edge : edges_of(moved)) edge->param_range();
  transform_entity(moved, rotate_transf(0.7, {1, 2, 3}) * translate_transf({345.6, 78.9, -12.3}));
  BODY* const restored = restore_body_from_string(save_to_string(moved));
  // The ends are compared exactly, not within a tolerance, and by position in the list, so both
  // bodies must also give their edges in the same order.
  for (std::size_t i = 0; i < edges_of(moved).size(); ++i)
    EXPECT_EQ(edges_of(moved)[i]->param_range().end_pt(), edges_of(restored)[i]->param_range().end_pt());
  delete_entity(moved);
  delete_entity(restored);
}

TEST_F(SaveRestore, OlderVersionsRestoreAsTheyWereSaved) {
  for (int const version : {oldest_save_version, 400, 700}) {
    // The scope must cover both saves. If the second were written in the current version, it could
    // not be expected to match the older text.
    save_version_scope const scope(version);
    std::string const older = save_to_string(body);
    BODY* twin = restore_body_from_string(older);
    EXPECT_EQ(save_to_string(twin), older) << version;
    delete_entity(twin);
  }
}

TEST_F(SaveRestore, RealsAndStringsRoundTripExactly) {
  // Includes values without an exact binary form, the largest finite double, the smallest normal
  // one and the smallest subnormal one.
  std::vector<double> const reals{0.1, 1.0 / 3.0, -0.0, 1.7976931348623157e308, 2.2250738585072014e-308, 5e-324};
  // The length is given because the string holds a zero character; without it the constructor
  // would stop after six of the eight characters.
  std::string const awkward("# %20\n\0\xff", 8);
  // The write functions take no writer argument, so this object has to exist before they are
  // called; the reader below works the same way for the read functions.
  text_writer writer;
  write_reals(reals);
  write_string(awkward);
  write_string("");
  EXPECT_EQ(trap_errors([] { write_real(NAN); }).error_number(), MODEL_UNSAVABLE_VALUE);
  text_reader reader(writer.text);
  EXPECT_EQ(read_reals(), reals);
  EXPECT_EQ(read_string(), awkward);
  EXPECT_EQ(read_string(), "");
}

TEST_F(SaveRestore, HostileFilesAreRefused) {
  // The third word is the number of records, and $n refers to the record with index n. So $7 leads
  // nowhere when record 0 is the only one, and $0 inside body 0 makes it point to itself.
  constexpr char const* files[] = {
      "",
      "orx 1700 2000000000 1 end",
      "orx 1700 1 2 0 body $-1 $-1 $-1 $-1 # end",
      "orx 1700 1 1 0 body $-1 $7 $-1 $-1 # end",
      "orx 1700 1 1 0 body $-1 $0 $-1 $-1 # end",
      "orx 1700 1 1 0 teapot $-1 # end",
      "orx 1700 1 1 0 curve $-1 # end",
      "orx 1700 1 1 0 point $-1 0 nan 0 # end",
      "orx 1700 1 1 0 vertex $-1 $-1 2000000000 # end",
      "orx 1700 1 1 0 sys-attrib $0 $-1 $0 # end",
      "orx 1700 1 1 0 collected-sys-attrib $-1 $-1 # end",
      "orx 1700 2 1 0 point $1 $1 $-1 0 0 0 # 1 sys-attrib $-1 $0 # end",
      "orx 1700 2 1 0 point $-1 0 0 0 # 1 point $-1 0 0 0 # end",
  };
  for (char const* file : files) EXPECT_EQ(try_restore(file).error_number(), MODEL_DAMAGED_FILE) << file;
  EXPECT_EQ(try_restore("orx 9999 0 0 end").error_number(), MODEL_BAD_SAVE_VERSION);
  // The cuts are 0, 7, 14 and so on. At least two characters are dropped each time, because text
  // that lacks only its last character may still be complete.
  for (std::size_t length = 0; length + 1 < text.size(); length += 7) {
    EXPECT_FALSE(try_restore(text.substr(0, length)).ok()) << length;
  }
}

TEST_F(SaveRestore, MutatedFilesNeitherCrashNorLeak) {
  BODY* const slab = make_slab(0, 0, 3, 3, {2, 2, 2, 2, 2, 3, 3, 2, 2, 3, 4, 2, 2, 2, 2, 2});
  ENTITY_LIST saved{body};
  for (FACE* face : faces_of(slab)) {
    if (!is_SPLINE(face->geometry())) continue;
    scoped_entity<TCOEDGE> const coedge(new TCOEDGE);
    coedge->set_geometry(coedges_of(face)[0]->geometry());
    // Each spline face adds two entries, its surface and a loose curve taken from a tolerant
    // coedge, so the count of three below means the body and exactly one spline face.
    saved.add(face->geometry());
    saved.add(make_curve(coedge->get_3D_curve()->equation()));
  }
  ASSERT_EQ(saved.count(), 3);
  std::istringstream stream(save_to_string(saved));
  // The curve belongs to no body and has to be deleted by itself. The text was taken before this,
  // so the deletions do not affect it.
  delete_entity(saved[2]);
  delete_entity(slab);

  std::vector<std::string> const words(std::istream_iterator<std::string>(stream), {});
  std::vector<std::string> const nasty{"",       "-1",  "0",   "2147483647", "99999999999", "1e308", "-1e308",
                                       "1e-320", "inf", "$-1", "$-2",        "$",           "#",     "@%"};
  int accepted = 0;
  for (int trial = 0; trial < 5000; ++trial) {
    std::vector<std::string> mutant = words;
    // Changes one to three words: a draw of 2 runs the loop for 2, 1 and 0. The same word may be
    // picked twice.
    for (int left = random_below(3); left >= 0; --left) {
      std::string& word = mutant[random_below(mutant.size())];
      bool const relink = word.starts_with('$') && random_below(2) == 0;
      // A relinked pointer still names an existing record, which gives well-formed files with
      // wrong connections. The count comes from the undamaged words, as the mutant's own may
      // already be spoilt.
      word = relink ? '$' + std::to_string(random_below(std::stoi(words[2]))) : pick(random_below(2) ? nasty : words);
    }
    std::string damaged;
    for (std::string const& word : mutant) (damaged += word) += ' ';
    bulletin_board undone;
    accepted += try_restore(damaged).ok();
  }
  // If every mutant were refused, the walking and copying in try_restore would never have run.
  EXPECT_GT(accepted, 0);
}

TEST_F(SaveRestore, FilesThatCannotBeUsedAreErrors) {
  ENTITY_LIST restored;
  // This device opens normally and fails on writing, whereas the missing folder below already
  // fails on opening. Both must be reported alike.
  EXPECT_EQ(api_save_entity_list_file("/dev/full", {body}).error_number(), MODEL_CANNOT_WRITE);
  EXPECT_EQ(api_save_entity_list_file("/no/such/folder.orx", {body}).error_number(), MODEL_CANNOT_WRITE);
  EXPECT_EQ(api_restore_entity_list_file("/no/such/folder.orx", restored).error_number(), MODEL_CANNOT_READ);
}

TEST_F(SaveRestore, AJournalNamesEntitiesInASavedOwner) {
  std::string folder = testing::TempDir() + "journalXXXXXX";
  // mkdtemp replaces the six X characters in place, hence the writable buffer.
  ASSERT_TRUE(mkdtemp(folder.data()));
  std::string const path = folder + "/calls.scm";
  OrvoOptions options;
  options.start_journal(path.c_str());
  OrvoJournal journal = options.get_journal();
  journal.start_api_journal("api_test");
  journal.write_ENTITY_LIST("parts", {edges_of(body)[1], faces_of(body)[2]});
  journal.end_api_journal();

  std::ostringstream written;
  // The journal objects are still alive here, so the finished call must already have reached the
  // file.
  written << std::ifstream(path).rdbuf();
  EXPECT_TRUE(written.str().ends_with(
      "(define parts (list (list-ref (entity:edges owner1) 1) (list-ref (entity:faces owner1) 2)))\n"));
  ENTITY_LIST restored;
  ASSERT_TRUE(api_restore_entity_list_file((path + ".1.orx").c_str(), restored).ok());
  EXPECT_EQ(save_to_string(restored), text);
  delete_entity(restored.first());
  std::filesystem::remove_all(folder);
}

}  // namespace

}  // namespace qel
