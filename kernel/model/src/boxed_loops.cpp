/*
 * A list of loops with their boxes, cut into stretches that several lists can share. Each stretch
 * knows its joint box, its lowest and highest serial number, and the place where it ends in this
 * list, so lookups can pass over whole stretches. Shared entries are never written to: append
 * first copies a stretch that another list also holds.
 */
#include "kernel/model/boxed_loops.hpp"

#include <algorithm>

#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr std::size_t longest_stretch = 64;
// A stretch that has become shorter than this is put together with the one before it.
constexpr std::size_t shortest_shared = 16;
constexpr std::size_t usual_growth = 8;

// With room for more.
std::shared_ptr<std::vector<boxed_loop>> copy_of(std::span<boxed_loop const> loops) {
  auto const copy = std::make_shared<std::vector<boxed_loop>>();
  copy->reserve(longest_stretch);
  copy->assign(loops.begin(), loops.end());
  return copy;
}

}  // namespace

boxed_loop const& boxed_loops::operator[](std::size_t place) const {
  // The first stretch that ends beyond the place holds it. With ends 64 and 100, place 70 falls in
  // the second, which has 36 entries: 70 + 36 - 100 = 6. The place must be below the count.
  auto const holder = std::ranges::upper_bound(stretches_, place, {}, &stretch::end);
  return (*holder->loops)[place + holder->loops->size() - holder->end];
}

// Places come out ascending, since stretches are walked in order and sorted within. Numbers that
// are not found are left out.
std::vector<std::size_t> boxed_loops::places_of(std::span<std::uint64_t const> serial_numbers) const {
  std::vector<std::size_t> places;
  for (stretch const& each : stretches_) {
    std::size_t const found_before = places.size();
    for (std::uint64_t const wanted : serial_numbers) {
      if (wanted < each.oldest || wanted > each.newest) continue;
      auto const found = std::ranges::find(*each.loops, wanted, &boxed_loop::serial_number);
      if (found != each.loops->end()) places.push_back(each.end - (each.loops->end() - found));
    }
    std::sort(places.begin() + found_before, places.end());
  }
  return places;
}

QELbox boxed_loops::box() const {
  QELbox box;
  for (stretch const& each : stretches_) box |= each.box;
  return box;
}

void boxed_loops::stretch::append(std::span<boxed_loop const> more) {
  // Seeded from the first entry, or the starting value could win the minimum. An empty stretch
  // must therefore not be given an empty span.
  if (loops->empty()) oldest = more.front().serial_number;
  for (boxed_loop const& next : more) {
    oldest = std::min(oldest, next.serial_number);
    newest = std::max(newest, next.serial_number);
    box |= next.box;
  }
  loops->insert(loops->end(), more.begin(), more.end());
  end += more.size();
}

void boxed_loops::append(std::span<boxed_loop const> more) {
  if (stretches_.empty() || stretches_.back().loops->size() + more.size() > longest_stretch) {
    std::size_t const start = count();
    stretches_.emplace_back();
    stretches_.back().loops = copy_of({});
    stretches_.back().end = start;
  } else if (stretches_.back().loops.use_count() > 1) {
    stretches_.back().loops = copy_of(*stretches_.back().loops);
  }
  stretches_.back().append(more);
}

void boxed_loops::add(LOOP* loop, QELbox const& box) {
  boxed_loop const next{loop, loop->serial_number(), box};
  append({&next, 1});
}

void boxed_loops::add(boxed_loops const& from, std::size_t first, std::size_t end) {
  // Rounded, so that the memory of the last list but one serves again.
  stretches_.reserve((from.stretches_.size() / usual_growth + 2) * usual_growth);
  auto source = std::ranges::upper_bound(from.stretches_, first, {}, &stretch::end);
  for (; first < end; first = source->end, ++source) {
    std::span<boxed_loop const> const all = *source->loops;
    std::size_t const start = source->end - all.size();
    auto const part = all.subspan(first - start, std::min(end, source->end) - first);
    // Whole stretches of 16 or more are shared, the rest is copied. Taking places 10 to 99 from
    // stretches ending at 64 and 100 into an empty list copies 54 entries, then shares the second
    // stretch with its end set to 54 + 36 = 90.
    if (part.size() < all.size() || all.size() < shortest_shared) {
      append(part);
    } else {
      std::size_t const before = count();
      stretches_.push_back(*source);
      stretches_.back().end = before + all.size();
    }
  }
}

}  // namespace qel
