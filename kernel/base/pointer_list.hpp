// A short list of pointers. It is no larger than a vector, and one or two entries need no memory besides.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace qel {

// Keeps up to two pointers inside the object and moves them to allocated memory when a third
// arrives. room_ says which member of the union is in use: above room_inside it is the outside
// pointer, otherwise the inside array. The list frees its own memory but not what the entries
// point to.
template <class T>
class pointer_list {
 public:
  pointer_list() = default;
  pointer_list(pointer_list const& source) {
    if (source.size_ > room_inside) make_room(source.size_);
    std::copy(source.begin(), source.end(), begin());
    size_ = source.size_;
  }
  // Swaps with a freshly made empty list, so the source ends up empty.
  pointer_list(pointer_list&& source) noexcept { swap(source); }
  pointer_list& operator=(pointer_list source) noexcept {
    swap(source);
    return *this;
  }
  ~pointer_list() {
    if (room_ > room_inside) std::allocator<T*>().deallocate(at_.outside, room_);
  }

  T** begin() { return room_ > room_inside ? at_.outside : at_.inside; }
  T** end() { return begin() + size_; }
  T* const* begin() const { return room_ > room_inside ? at_.outside : at_.inside; }
  T* const* end() const { return begin() + size_; }
  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T* front() const { return *begin(); }
  T* operator[](std::size_t index) const { return begin()[index]; }
  explicit operator std::vector<T*>() const { return {begin(), end()}; }

  void push_back(T* entry) {
    if (size_ == room_) make_room(2 * std::size_t{room_});
    begin()[size_++] = entry;
  }
  // Removes all entries equal to the pointer and keeps the order of the rest. The room does not
  // shrink.
  void erase(T const* entry) { size_ = static_cast<std::uint32_t>(std::remove(begin(), end(), entry) - begin()); }
  void clear() { size_ = 0; }

 private:
  static constexpr std::uint32_t room_inside = 2;

  void swap(pointer_list& other) noexcept {
    std::swap(at_, other.at_);
    std::swap(size_, other.size_);
    std::swap(room_, other.room_);
  }

  [[gnu::noinline]] void make_room(std::size_t room) {
    T** const roomier = std::allocator<T*>().allocate(room);
    // Must come before at_.outside is set, because that shares its bytes with the inside entries.
    std::copy(begin(), end(), roomier);
    if (room_ > room_inside) std::allocator<T*>().deallocate(at_.outside, room_);
    at_.outside = roomier;
    room_ = static_cast<std::uint32_t>(room);
  }

  union {
    T* inside[room_inside];
    T** outside;
  } at_{};
  std::uint32_t size_ = 0;
  std::uint32_t room_ = room_inside;
};

}  // namespace qel
