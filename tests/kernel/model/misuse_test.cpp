// Calls that no program should make, and that must be refused before they do harm.
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <limits>
#include <sstream>
#include <thread>

#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_error_info.hpp"
#include "kernel/modelling.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// Turns a raised error into its number, and a call that returns normally into 0. Exceptions of
// other types pass through and fail the test.
int code_of(std::function<void()> const& call) {
  try {
    call();
    return 0;
  } catch (orvo_exception const& error) {
    return error.result().error_number();
  }
}

// Each row names a call and the error number it must raise. Most rows work on the same block, so a
// refused call that changed it would spoil the volume checked at the end.
TEST(misuse, raises) {
  owned_body const block = shape_from("block 0 0 0 1 1 1");
  BODY* const body = block.get();
  double const nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
  struct {
    char const* name;
    int code;
    std::function<void()> call;
  } const cases[] = {
      {"volume of null", API_NULL_ENTITY, [] { body_volume(nullptr); }},
      {"area of null", API_NULL_ENTITY, [] { body_area(nullptr); }},
      {"area of no face", API_NULL_ENTITY, [] { face_area(nullptr); }},
      {"middle of null", API_NULL_ENTITY, [] { edge_mid_pos(nullptr); }},
      {"foot on null", API_NULL_ENTITY, [] { closest_point_on_edge(nullptr, {}); }},
      {"null moved", API_NULL_ENTITY, [] { move_body(nullptr, {}); }},
      {"moved by NaN", BASE_BAD_TRANSFORM,
       [&] {
         move_body(body, translate_transf({nan, 0, 0}));
       }},
      {"grid of infinite width", TOPO_BAD_SIZE, [&] { repeat_in_grid(body, 2, 1, infinity, 1); }},
      {"shrunk to nothing", BASE_BAD_TRANSFORM, [&] { move_body(body, scale_transf(1e-12)); }},
      {"hull of no height", TOPO_BAD_SIZE,
       [] {
         // The fourth point lies only 2e-6 above the plane of the other three, so the hull would
         // be practically flat.
         make_hull(
             std::array{QELposition(0, 0, 0), QELposition(9, 0, 0), QELposition(0, 9, 0), QELposition(3, 3, 2e-6)});
       }},
      {"hull to infinity", TOPO_BAD_SIZE,
       [] {
         // The square of 1e160 is 1e320, more than a double can hold (about 1.8e308), so lengths
         // worked out from squares would overflow to infinity.
         make_hull(
             std::array{QELposition(0, 0, 0), QELposition(9, 0, 0), QELposition(0, 1e160, 0), QELposition(3, 3, 5)});
       }},
      {"prism of no width", TOPO_BAD_SIZE,
       [] {
         // The third corner is 2e-6 off the line through the other two: the triangle has a length
         // of 9 but hardly any width.
         make_prism({{{0, 0}}, {{9, 0}}, {{5, 2e-6}}}, 0, 1);
       }},
      {"face in two bodies", TOPO_BAD_EULER_INPUT, [&] { make_sheet_body(faces_of(body).front()); }},
      {"no Boolean", API_OUT_OF_RANGE,
       [&] {
         // The tool belongs to this call, so it is freed when the error leaves the lambda.
         owned_body const tool = shape_from("block 0 0 0 1 1 2");
         check_outcome(api_boolean(tool.get(), body, static_cast<BOOL_TYPE>(9)));
       }},
      {"endless device", MODEL_DAMAGED_FILE,
       [] {
         // This device yields zero bytes without end. The reader must refuse it by its content,
         // for an end of file does not come.
         ENTITY_LIST read;
         check_outcome(api_restore_entity_list_file("/dev/zero", read));
       }},
      {"combined with itself", TOPO_BAD_EULER_INPUT, [&] { combine_bodies(body, body); }},
      {"transformed by infinity", BASE_BAD_TRANSFORM,
       [&] {
         check_outcome(api_apply_transf(body, translate_transf({0, infinity, 0})));
       }},
      {"re-expressed far away", BASE_BAD_TRANSFORM,
       [] {
         // A block of its own, since the first step may take effect before the refusal and must
         // not touch the shared one. The row does not tell which of the two calls raised the
         // error.
         owned_body const own = shape_from("block 0 0 0 1 1 1");
         check_outcome(api_apply_transf(own.get(), translate_transf({1e12, 0, 0})));
         check_outcome(api_change_body_trans(own.get(), nullptr));
       }},
      {"scaled again and again", BASE_BAD_TRANSFORM,
       [] {
         owned_body const own = shape_from("block 0 0 0 1 1 1");
         // Four such scalings would come to 1e400, beyond the range of a double, although each
         // factor alone fits. The first refusal leaves the loop through check_outcome.
         for (int i = 0; i < 4; ++i) check_outcome(api_apply_transf(own.get(), scale_transf(1e100)));
       }},
      {"a face among edges", API_NO_EDGE,
       [&] { check_outcome(api_check_edge_errors({faces_of(body).front()}, 1e-3)); }},
  };
  for (auto const& each : cases) EXPECT_EQ(code_of(each.call), each.code) << each.name;
  expect_solid(body, 1);
}

// The pointers are collected while the body is alive and used after its deletion. Queries that
// have a way to say "unknown" answer undefined, unknown or empty; the two that would have to
// return a position or a normal raise the error for a null entity.
TEST(misuse, lost_entities_count_as_missing) {
  BODY* const body = make_block({0, 0, 0}, {1, 1, 1});
  EDGE* const edge = edges_of(body).front();
  CURVE const* const curve = edge->geometry();
  VERTEX* const vertex = edge->start();
  COEDGE* const coedge = edge->coedge();
  FACE* const face = coedge->face();
  ASSERT_OK(api_del_entity(body));
  EXPECT_TRUE(curve->is_lost());
  EXPECT_EQ(bl_edge_mid_convex(edge), bl_ed_undefined);
  EXPECT_EQ(point_in_face({0, 0, 0}, face), point_unknown_face);
  EXPECT_TRUE(edges_around(vertex).empty());
  EXPECT_TRUE(ring_of(coedge).empty());
  EXPECT_EQ(code_of([&] { edge_start_pos(edge); }), API_NULL_ENTITY);
  EXPECT_EQ(code_of([&] { coedge_mid_norm(coedge); }), API_NULL_ENTITY);
}

// Deleting a transform that a body still refers to reports success but leaves the transform alive.
// This has to hold however the body came by it: by scaling, by copying or by restoring. The volume
// is 2 * 2 * 2 = 8 each time.
TEST(misuse, transform_in_use_is_not_deleted) {
  owned_body const block = shape_from("block 0 0 0 1 1 1");
  ASSERT_OK(api_apply_transf(block.get(), scale_transf(2)));
  BODY* copy = nullptr;
  ASSERT_OK(api_copy_body(block.get(), copy));
  owned_body const copied(copy), restored(restore_body_from_string(save_to_string(copy)));
  for (BODY const* body : {block.get(), copied.get(), restored.get()}) {
    ASSERT_OK(api_del_entity(body->transform()));
    EXPECT_FALSE(body->transform()->is_lost());
    expect_solid(body, 8);
  }
}

TEST(misuse, saves_nothing) {
  owned_body const block = shape_from("block 0 0 0 1 1 1");
  std::string const path = testing::TempDir() + "older.orx";
  ASSERT_OK(api_save_entity_list_file(path.c_str(), {block.get()}));
  // The size of the good file is the reference: both refused saves below must turn back before
  // they touch what is already there.
  auto const size = std::filesystem::file_size(path);
  BODY* const lost = make_block({0, 0, 0}, {1, 1, 1});
  ASSERT_OK(api_del_entity(lost));
  EXPECT_EQ(api_save_entity_list_file(path.c_str(), {}).error_number(), API_EMPTY_LIST);
  // One lost entity spoils the whole list; the sound block next to it is not saved on its own.
  EXPECT_EQ(api_save_entity_list_file(path.c_str(), {block.get(), lost}).error_number(), API_NULL_ENTITY);
  EXPECT_EQ(std::filesystem::file_size(path), size);
  std::filesystem::remove(path);
}

// As callers read them from files of floats. What is off by more than that is refused, and the reason given.
TEST(misuse, transforms_that_are_no_similarities) {
  QELtransf floats = rotate_transf(0.3, {1, 2, 3});
  auto const rounded = [](QELvector const& v) { return QELvector(float(v.x()), float(v.y()), float(v.z())); };
  // Rounding each axis to float leaves it off unit length and off square by roughly 1e-7, an error
  // that must be accepted.
  floats = {rounded(floats.axis_image(0)), rounded(floats.axis_image(1)), rounded(floats.axis_image(2)), 1.0, {}};
  // In the second row the axes have squared length 0.749956 + 0.25 = 0.999956, which still passes.
  // The scale of -2 mirrors and enlarges, giving 6 * 8 = 48. Refused are a shear of 0.01, axes of
  // length 2 that belong in the scale factor, and a scale of 0.
  struct {
    QELtransf transform;
    int times;
    double volume;  // 0 where it is refused.
  } const cases[] = {
      {floats, 100, 6},
      {{{0.866, 0.5, 0}, {-0.5, 0.866, 0}, {0, 0, 1}, 1, {}}, 1, 6},
      {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, -2, {1, 2, 3}}, 1, 48},
      {{{1, 0, 0}, {0.01, 1, 0}, {0, 0, 1}, 1, {}}, 1, 0},
      {{{2, 0, 0}, {0, 2, 0}, {0, 0, 2}, 1, {}}, 1, 0},
      {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 0, {}}, 1, 0},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(&each - cases);
    // The two blocks take the same transform by different routes: one is moved by it, the other
    // only has its coordinates re-expressed in it.
    owned_body const placed = shape_from("block 0 0 0 1 2 3"), framed = shape_from("block 0 0 0 1 2 3");
    TRANSFORM* const frame = new TRANSFORM(each.transform);
    outcome const reframed = api_change_body_trans(framed.get(), frame);
    frame->lose();
    outcome result;
    // Stops at the first refusal so that its outcome is the one examined below. The float rotation
    // is applied 100 times to show that its small errors do not build up into a refusal.
    for (int i = 0; i < each.times && result.ok(); ++i) result = api_apply_transf(placed.get(), each.transform);
    if (each.volume > 0.0) {
      // Going through text makes the reader judge the accumulated transform too. The re-expressed
      // block keeps its volume of 6 in every accepted row, even where the moved one grows to 48.
      expect_solid(owned_body(restore_body_from_string(save_to_string(placed.get()))), each.volume);
      expect_solid(owned_body(restore_body_from_string(save_to_string(framed.get()))), 6);
      continue;
    }
    for (outcome const& refused : {result, reframed}) {
      EXPECT_EQ(refused.error_number(), BASE_BAD_TRANSFORM);
      auto const* const reason = dynamic_cast<text_error_info const*>(refused.get_error_info());
      EXPECT_TRUE(reason && !reason->text().empty());
    }
  }
}

// A limit on the size of files stands in for a disk that is full.
TEST(misuse, full_disk_leaves_the_older_file) {
  namespace fs = std::filesystem;
  fs::path const folder = fs::path(testing::TempDir()) / "full_disk";
  fs::path const file = folder / "older.orx", link = folder / "link.orx", second_name = folder / "second.orx";
  fs::remove_all(folder);
  fs::create_directory(folder);
  // The temporary stream closes at the end of the statement, so these five bytes are on disk
  // before the size is checked.
  std::ofstream(file) << "older";
  fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write | fs::perms::group_read);
  // The target is relative to the folder of the link, so the saver must resolve it from there and
  // not from the working directory.
  fs::create_symlink("older.orx", link);
  owned_body const block = shape_from("block 0 0 0 1 1 1");

  rlimit usual{};
  getrlimit(RLIMIT_FSIZE, &usual);
  // By default this signal ends the process when a write passes the limit. Once ignored, the write
  // fails with an error that the saver can report.
  auto* const handler = std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit drops. Lowering the hard one as well could not be undone by an ordinary
  // process.
  rlimit const scant{1000, usual.rlim_max};
  // The second round gives the file another name. A saver that swaps in a new file under one name
  // would part the two, so a file with two names has to be written in place, and the old five
  // bytes must survive a failure there too.
  for (bool const has_second_name : {false, true}) {
    if (has_second_name) fs::create_hard_link(file, second_name);
    setrlimit(RLIMIT_FSIZE, &scant);
    int const code = api_save_entity_list_file(link.c_str(), {block.get()}).error_number();
    // The limit holds for every file the process writes, so it is lifted before the checks, which
    // may have to print.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(code, MODEL_CANNOT_WRITE);
    EXPECT_EQ(fs::file_size(file), 5);
  }
  std::signal(SIGXFSZ, handler);

  // The old text is once short and once long. Reading through the second name shows that the save
  // reached the shared file, and comparing the whole text shows that no tail of a longer old text
  // remains.
  for (int const old_size : {5, 99'999}) {
    std::ofstream(second_name) << std::string(old_size, 'x');
    ASSERT_OK(api_save_entity_list_file(link.c_str(), {block.get()}));
    std::stringstream text;
    text << std::ifstream(second_name).rdbuf();
    EXPECT_EQ(text.str(), save_to_string(block.get()));
  }
  // From here the file has a single name again, and the save must keep the link a link and the
  // permissions as they were set.
  fs::remove(second_name);

  ASSERT_OK(api_save_entity_list_file(link.c_str(), {block.get()}));
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(fs::file_size(file), save_to_string(block.get()).size());
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write | fs::perms::group_read);
  // Just the file and the link may be left; a forgotten temporary file would make it 3.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
  fs::remove_all(folder);
}

TEST(misuse, second_thread_is_refused) {
  owned_body const block = shape_from("block 0 0 0 1 1 1");
  // Any copy is freed on the thread that made it, before the code is returned. The code is 0 on
  // success.
  auto const copy_fails_with = [&] {
    BODY* copy = nullptr;
    int const code = api_copy_body(block.get(), copy).error_number();
    owned_body const owned(copy);
    return code;
  };
  // Both start at values that the checks below reject, so a thread that did not get as far as the
  // copy cannot pass unnoticed.
  int during = 0, afterwards = -1;
  // The join lies inside the frame, which keeps the frame open for as long as the other thread
  // tries to copy.
  outcome const result = api_frame("test", nullptr, [&] { std::thread([&] { during = copy_fails_with(); }).join(); });
  std::thread([&] { afterwards = copy_fails_with(); }).join();
  EXPECT_TRUE(result.ok());
  EXPECT_EQ(during, API_BUSY);
  EXPECT_EQ(afterwards, 0);
}

// An unfinished body is legal. Whoever comes to the gap says where it is.
TEST(unfinished_bodies, name_what_is_missing) {
  // Each row takes one piece of geometry away and returns the entity that lost it, which the error
  // must then name.
  struct {
    int code;
    std::function<ENTITY*(BODY*)> leave_out;
  } const cases[] = {
      {TOPO_NO_SURFACE,
       [](BODY* body) {
         FACE* const face = faces_of(body).front();
         face->set_geometry(nullptr);
         return face;
       }},
      {MODEL_NO_POINT,
       [](BODY* body) {
         VERTEX* const vertex = vertices_of(body).front();
         vertex->set_geometry(nullptr);
         return vertex;
       }},
  };
  for (auto const& each : cases) {
    owned_body const body = shape_from("block 0 0 0 1 1 1");
    ENTITY* const owner = each.leave_out(body.get());
    try {
      body_volume(body.get());
      // Reached only if the volume was computed in spite of the gap.
      ADD_FAILURE() << each.code;
    } catch (orvo_exception const& error) {
      EXPECT_EQ(error.result().error_number(), each.code);
      auto const* const info = dynamic_cast<entity_error_info const*>(error.result().get_error_info());
      // Ends the test here if the error carries no entity information, as the next line would go
      // through a null pointer.
      ASSERT_TRUE(info);
      EXPECT_EQ(info->entity(), owner);
    }
  }
}

// To go round a circle a billion times would take for ever.
TEST(unfinished_bodies, winding_edge_is_refused) {
  owned_body const body = shape_from("cylinder 0 0 0 0 0 1 1");
  EDGE* const rim = edges_of(body.get()).front();
  rim->set_param_range(QELinterval(0, 1e9));
  std::string const text = save_to_string(body.get());
  // Setting and saving the range go through without complaint; the refusal has to come from
  // reading the text back. The owner frees the body should the restore succeed after all.
  EXPECT_EQ(code_of([&] { owned_body const restored(restore_body_from_string(text)); }), MODEL_DAMAGED_FILE);
}

}  // namespace

}  // namespace qel
