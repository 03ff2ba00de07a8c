// An argument passed by reference that may be absent.
//
//   void foot(QELposition const& p, opt_ref<QELvector> normal = NULL_REF, opt_ref<double const> guess = NULL_REF) {
//     double t = guess.value_or(0.0);
//     if (normal) *normal = ...;   // or normal.set(...)
//   }
//
// Like a reference it owns nothing: one made from a temporary must not outlive the call.
#pragma once

#include <type_traits>

namespace qel {

struct null_ref_t {};
inline constexpr null_ref_t NULL_REF{};

template <class T>
class opt_ref {
 public:
  using value_type = std::remove_const_t<T>;

  constexpr opt_ref() = default;
  constexpr opt_ref(null_ref_t) {}
  constexpr opt_ref(T& target) : target_(&target) {}
  template <class U>
  requires std::is_convertible_v<U*, T*>
  constexpr opt_ref(opt_ref<U> other) : target_(other.get()) {}

  // Absent when the pointer is null.
  static constexpr opt_ref from_pointer(T* target) { return target ? opt_ref(*target) : opt_ref(); }

  constexpr bool has_value() const { return target_ != nullptr; }
  constexpr explicit operator bool() const { return has_value(); }
  constexpr T& operator*() const { return *target_; }
  constexpr T* operator->() const { return target_; }
  constexpr T* get() const { return target_; }

  template <class U = value_type>
  constexpr auto value_or(U const& fallback) const {
    return target_ ? value_type(*target_) : value_type(fallback);
  }

  // Stores a result if the caller asked for it.
  template <class U = value_type>
  constexpr void set(U&& value) const {
    if (target_) *target_ = static_cast<U&&>(value);
  }

 private:
  T* target_ = nullptr;
};

}  // namespace qel
