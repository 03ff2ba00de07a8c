// The boxes of the loops of a face that has many, or of the coedges of one whose few loops are long.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "kernel/base/box.hpp"

namespace qel {

class COEDGE;
class LOOP;

// A stretch of the boundary.
struct boxed_coedges {
  std::vector<COEDGE*> coedges;
  QELbox box;
};

struct boxed_loop {
  LOOP* loop;
  std::uint64_t serial_number;
  QELbox box;
};

// The loops in the order of the face, from place 0. Each short stretch of them has a box too, so that a search looks at
// few. A list shares most stretches with the one that it was made from, so that a small change costs little.
class boxed_loops {
 public:
  std::size_t count() const { return stretches_.empty() ? 0 : stretches_.back().end; }
  boxed_loop const& operator[](std::size_t place) const;
  // Ascending. Loops that are not listed have none.
  std::vector<std::size_t> places_of(std::span<std::uint64_t const> serial_numbers) const;
  QELbox box() const;

  // The coedges of a face with few loops, in order. No loops are listed then.
  std::vector<boxed_coedges> const& coedges() const { return coedges_; }
  void add(boxed_coedges stretch) { coedges_.push_back(std::move(stretch)); }

  // If that face is a polygon, the corners of its convex hull. They bound it in whatever direction.
  std::vector<QELposition> hull_corners;

  void add(LOOP* loop, QELbox const& box);
  // Adds the loops of another list from one place until another.
  void add(boxed_loops const& from, std::size_t first, std::size_t end);

  // Visits those whose boxes pass a test that larger boxes pass too, with their places.
  template <class Near, class Visit>
  void for_near(Near const& near, Visit const& visit) const {
    std::size_t start = 0;
    for (stretch const& each : stretches_) {
      if (near(each.box)) {
        for (boxed_loop const& loop : *each.loops) {
          if (near(loop.box)) visit(loop, start + (&loop - each.loops->data()));
        }
      }
      start = each.end;
    }
  }

 private:
  struct stretch {
    std::shared_ptr<std::vector<boxed_loop>> loops;  // Changes only while no other list has it.
    std::size_t end = 0;                             // the place after its last
    QELbox box;
    std::uint64_t oldest = 0, newest = 0;  // Loops mostly lie in the order in which they were made.

    void append(std::span<boxed_loop const> more);
  };

  void append(std::span<boxed_loop const> more);

  std::vector<stretch> stretches_;
  std::vector<boxed_coedges> coedges_;
};

}  // namespace qel
