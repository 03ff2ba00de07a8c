// Sharing by an intrusive count of uses.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

namespace qel {

// Base of shared objects. A new object, or a copy, has no uses; `remove` deletes it when the last one goes.
class use_counted {
 public:
  void add() const { ++uses_; }
  void remove() const {
    if (--uses_ <= 0) destroy();
  }
  int use_count() const { return uses_; }

 protected:
  use_counted() = default;
  use_counted(use_counted const&) {}
  use_counted& operator=(use_counted const&) { return *this; }
  virtual ~use_counted() = default;

 private:
  [[gnu::noinline]] void destroy() const { delete this; }

  mutable int uses_ = 0;
};

// Holds one use of any object that has `add` and `remove`. Since the count is in the object, a handle can safely be
// made from a plain pointer at any time.
template <class T>
class use_handle {
 public:
  use_handle() = default;
  use_handle(std::nullptr_t) {}
  use_handle(T* object) : object_(object) {
    if (object_) object_->add();
  }
  use_handle(use_handle const& other) : use_handle(other.object_) {}
  use_handle(use_handle&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> use_handle(use_handle<U> const& other) : use_handle(other.get()) {}
  use_handle& operator=(use_handle other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~use_handle() {
    if (object_) object_->remove();
  }

  T* get() const { return object_; }
  T& operator*() const { return *object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }
  void reset(T* object = nullptr) { *this = use_handle(object); }

  friend bool operator==(use_handle const& a, use_handle const& b) { return a.object_ == b.object_; }
  friend bool operator==(use_handle const& a, T* b) { return a.object_ == b; }
  friend bool operator==(use_handle const& a, std::nullptr_t) { return !a.object_; }

 private:
  T* object_ = nullptr;
};

template <class T, class... Args>
use_handle<T> make_handle(Args&&... args) {
  return use_handle<T>(new T(std::forward<Args>(args)...));
}

}  // namespace qel
