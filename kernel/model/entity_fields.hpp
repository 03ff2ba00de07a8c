// Members for entity classes that keep the default copy constructor right for roll-back.
#pragma once

#include <memory>
#include <utility>

#include "kernel/model/entity.hpp"

namespace qel {

// An owned object, possibly absent, that is copied with its holder: by clone(), copy_surf() or copy_curve() if it has
// one, else by its copy constructor.
template <class T>
class clone_ptr : public std::unique_ptr<T> {
 public:
  using std::unique_ptr<T>::unique_ptr;
  clone_ptr() = default;
  clone_ptr(std::unique_ptr<T>&& object) : std::unique_ptr<T>(std::move(object)) {}
  clone_ptr(clone_ptr const& source) : std::unique_ptr<T>(source ? copy_of(*source) : nullptr) {}
  clone_ptr(clone_ptr&&) noexcept = default;
  clone_ptr& operator=(clone_ptr source) noexcept {
    this->swap(source);
    return *this;
  }

 private:
  template <class U>
  static T* released(std::unique_ptr<U> copy) {
    return static_cast<T*>(copy.release());
  }
  static T* copy_of(T const& object) {
    if constexpr (requires { object.clone(); }) {
      return released(object.clone());
    } else if constexpr (requires { object.copy_surf(); }) {
      return released(object.copy_surf());
    } else if constexpr (requires { object.copy_curve(); }) {
      return released(object.copy_curve());
    } else {
      return new T(object);
    }
  }
};

// Working data that no backup or duplicate holds (T need not be copyable). A roll-back leaves the entity with what the
// backup has: nothing, unless roll_notify or lose has moved the data there.
template <class T>
class not_backed_up {
 public:
  not_backed_up() = default;
  not_backed_up(not_backed_up const& source) : value_(rolling_back() ? std::move(source.value_) : T()) {}
  not_backed_up& operator=(not_backed_up const&) = delete;

  T& operator*() { return value_; }
  T const& operator*() const { return value_; }
  T* operator->() { return &value_; }
  T const* operator->() const { return &value_; }

 private:
  mutable T value_{};
};

}  // namespace qel
