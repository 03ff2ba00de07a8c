// Files with one pointer or number changed. Some are refused; whatever does restore may fail in any operation, but not
// crash it or keep it busy for ever.
#include <sys/resource.h>

#include <cstring>
#include <functional>
#include <random>

#include "blnd/blending.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/modelling.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/isolation.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// Every record counts as a top-level one, or restore would refuse what nothing leads to after the damage.
std::string file_of(BODY const* body) {
  // Only the first line is rewritten, with its record count given twice: 40 records become "40
  // 40". The text from the line break onwards is kept as it was.
  std::string const text = save_to_string(body);
  std::size_t const line_end = text.find('\n');
  int version = 0, records = 0;
  std::sscanf(text.c_str(), "orx %d %d", &version, &records);
  return "orx " + std::to_string(version) + " " + std::to_string(records) + " " + std::to_string(records) +
         text.substr(line_end);
}

owned_body marked_block(std::initializer_list<QELposition> edges) {
  owned_body block = shape_from("block 0 0 0 10 10 10");
  for (QELposition const& each : edges) check_outcome(api_set_const_rounds({sharp_edge_at(block.get(), each)}, 1));
  return block;
}

std::vector<std::string> sound_files() {
  owned_body const rounded = shape_from("block 0 0 0 10 10 10"), marked = marked_block({{5, 0, 10}});
  check_outcome(api_blend_edges({sharp_edge_at(rounded.get(), {5, 0, 10})}, 1));
  owned_body const cylinder = shape_from("cylinder 0 0 0 0 0 10 5"), cone = shape_from("cone 0 0 0 0 0 10 5 0");
  return {file_of(rounded.get()), file_of(marked.get()), file_of(cylinder.get()), file_of(cone.get())};
}

// Each lacks the geometry of one face, edge or vertex.
std::vector<std::string> unfinished_files() {
  owned_body const block = marked_block({{5, 0, 10}, {5, 10, 10}, {0, 5, 10}});
  std::vector<std::string> files;
  auto const strip = [&](auto const& entities) {
    for (auto* entity : entities) {
      // Takes back the removal at the end of each pass, so that each file lacks one geometry only.
      // The file has to be written before that. A block gives 6 + 12 + 8 = 26 files.
      bulletin_board const undone_at_the_end;
      entity->set_geometry(nullptr);
      files.push_back(file_of(block.get()));
    }
  };
  strip(faces_of(block.get()));
  strip(edges_of(block.get()));
  strip(vertices_of(block.get()));
  return files;
}

// Pointers mostly become null, since restore itself refuses nearly all that lead elsewhere.
std::string damaged(std::string text, std::mt19937& random) {
  // A plain remainder gives the same choices with any standard library, which the standard
  // distributions do not promise. The count must not be 0.
  auto const below = [&](std::size_t count) { return random() % count; };
  std::vector<std::pair<std::size_t, std::size_t>> words;
  // Starts after the first line, which is thus left undamaged. A word that follows a line break is
  // the record's own number and is passed over; of the others, those that begin like a pointer or
  // a number may be changed.
  for (std::size_t start = text.find('\n') + 1, end; (end = text.find_first_of(" \n", start)) != text.npos;
       start = end + 1) {
    bool const is_record_number = text[start - 1] == '\n';
    if (!is_record_number && std::strchr("$-0123456789", text[start])) words.emplace_back(start, end - start);
  }
  auto const [start, length] = words[below(words.size())];
  if (text[start] == '$') {
    // The line breaks less two: the first line is not a record, nor is one other. Two pointers in
    // three become null, and the rest lead to a record numbered from 0 to one less than this
    // count.
    std::size_t const records = std::ranges::count(text, '\n') - 2;
    return text.replace(start, length, below(3) > 0 ? "$-1" : "$" + std::to_string(below(records)));
  }
  constexpr char const* numbers[] = {"0", "1", "-1", "1e-9", "3.7", "-250", "1e9", "1e300"};
  // The new value may happen to equal the old one, so a few files can stay undamaged.
  return text.replace(start, length, numbers[below(std::size(numbers))]);
}

struct operation {
  char const* name;
  std::function<void(BODY*, EDGE*)> call;
};

operation const operations[] = {
    {"volume", [](BODY* body, EDGE*) { body_volume(body); }},
    {"check", [](BODY* body, EDGE*) { check_body_validity(body); }},
    {"round", [](BODY*, EDGE* edge) { std::ignore = api_blend_edges({edge}, 1); }},
    {"chamfer", [](BODY*, EDGE* edge) { std::ignore = api_chamfer_edges({edge}, 1); }},
    {"fix", [](BODY* body, EDGE*) { std::ignore = api_fix_blends(ENTITY_LIST(edges_of(body))); }},
    {"chamfer a vertex", [](BODY*, EDGE* edge) { std::ignore = api_chamfer_vertices({edge->start()}, 1); }},
    {"preview",
     [](BODY* body, EDGE*) {
       BODY* preview = nullptr;
       ENTITY_LIST failed;
       std::ignore = api_preview_blends(body, preview, ENTITY_LIST(edges_of(body)), failed);
     }},
    {"re-blend", [](BODY* body, EDGE*) { std::ignore = api_rq_reblend_auto(body); }},
    {"unite",
     [](BODY* body, EDGE*) {
       // The new block overlaps the corner of the original one at (10, 10, 10), so the two
       // boundaries really cross.
       std::ignore = api_unite(make_block({5, 5, 5}, {15, 15, 15}), body);
     }},
    {"copy",
     [](BODY* body, EDGE*) {
       BODY* copy = nullptr;
       std::ignore = api_copy_body(body, copy);
     }},
    {"save", [](BODY* body, EDGE*) { save_to_string(body); }},
};

void try_operation(operation const& tried, std::string const& text, std::mt19937 random) {
  // Stands outside the try block, so whatever was restored or made is undone on a normal end and
  // after an exception alike. Nothing else here owns the body.
  bulletin_board const undone_at_the_end;
  try {
    auto* const body = static_cast<BODY*>(restore_from_string(text).first());
    std::vector<EDGE*> const edges = edges_of(body);
    if (!edges.empty()) tried.call(body, edges[random() % edges.size()]);
  } catch (orvo_exception const&) {
  }
}

TEST(damaged_files, neither_crash_nor_hang) {
  constexpr int damaged_count = 600, batch_size = 20;
  constexpr rlim_t most_seconds = 60;
  scenarios::started_library const library;
  std::vector<std::string> const sound = sound_files();
  std::vector<std::string> files = unfinished_files();
  for (int seed = 0; seed < damaged_count; ++seed) {
    // Seeded with the loop's index, so the same files arise in every run and a failure can be
    // repeated.
    std::mt19937 random(seed);
    std::string const& original = sound[random() % sound.size()];
    files.push_back(damaged(original, random));
  }
  int const count = static_cast<int>(files.size());
  auto const try_batch = [&](int batch, std::FILE* out) {
    // The limit is on processor time and covers a whole batch, not one operation. At 60 seconds
    // the system sends a signal that ends the process by default; at 61 it kills it outright.
    rlimit const limit{most_seconds, most_seconds + 1};
    setrlimit(RLIMIT_CPU, &limit);
    for (int file = batch * batch_size; file < std::min((batch + 1) * batch_size, count); ++file) {
      for (operation const& each : operations) {
        std::fprintf(out, "%s, file %d\n", each.name, file);
        // Written out before the attempt, since a crash would lose what is still in the buffer,
        // and with it the name of the culprit.
        std::fflush(out);
        // A fresh generator with the same seed for each operation, so that the operations on one
        // file draw the same number when they choose an edge.
        try_operation(each, files[file], std::mt19937(file));
      }
    }
  };
  // Rounded up, so that the last batch may be short: 626 files make 32 batches, the last of 6.
  int const batches = (count + batch_size - 1) / batch_size;
  scenarios::work_isolated(batches, 4, try_batch, [&](int, std::string const& tried, std::string const& bad_end) {
    if (bad_end.empty()) return;
    // The output ends in a line break, so the search for the one before it starts a character
    // earlier. With a single line nothing is found, and npos + 1 wraps to 0, its start. The file's
    // number follows the last space, since an operation's name may hold spaces itself.
    std::string const last = tried.substr(tried.rfind('\n', tried.size() - 2) + 1);
    ADD_FAILURE() << bad_end << " in: " << last << files[std::stoi(last.substr(last.rfind(' ')))];
  });
}

}  // namespace

}  // namespace qel
