// ENTITY: anything in the model that rolls back, copies, saves and carries attributes.
//
// Entities are made with `new`, held by plain pointer and ended by lose(). A lost entity stays readable, at its
// address, until the outermost bulletin board closes. After that, is_lost() still answers for the bodies, faces, edges,
// coedges and vertices that were there before the operation, until 50,000 more have gone. Call backup() before changing
// a field.
//
// A subclass needs three lines, a default constructor (private if you like), and only the hooks that it uses:
//
//   class ATTRIB_MARK : public ATTRIB_SYS {
//     QEL_ENTITY_CLASS(ATTRIB_MARK, ATTRIB_SYS, "mark");
//    public:
//     explicit ATTRIB_MARK(ENTITY* owner = nullptr, FACE* face = nullptr) : ATTRIB_SYS(owner), face_(face) {}
//    protected:
//     void save_common() const override { ATTRIB_SYS::save_common(); write_ptr(face_); }
//     void restore_common() override { ATTRIB_SYS::restore_common(); face_ = read_ptr<FACE>(); }
//     void copy_common(ATTRIB_MARK const& source, entity_map const& copies) {
//       ATTRIB_SYS::copy_common(source, copies);
//       face_ = copies(source.face_);
//     }
//    private:
//     FACE* face_;
//   };
//   QEL_ENTITY_NAMES(ATTRIB_MARK);   // in the header: ATTRIB_MARK_TYPE, is_ATTRIB_MARK, ATTRIB_MARK_FORCE_LINK
//   QEL_ENTITY_DEFINE(ATTRIB_MARK);  // in the source
//
// Roll-back uses the C++ copy constructor, so let the members own themselves and write none: values, vectors and shared
// handles as they are, and the wrappers of entity_fields.hpp for the rest. Outside roll-back the same constructor gives
// a new entity with the same fields, no attributes and no owner: `new ATTRIB_MARK(*this)`.
//
// Copying a body and restoring one start from default-constructed objects, so a field that copy_common or
// restore_common does not set keeps its default. Pointers are real from the start, but what they point to may still be
// blank: look through them in fix_common.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

namespace qel {

class ATTRIB;
class ENTITY;
class ENTITY_LIST;
class METHOD_ARGS;
class METHOD_ID;
class QELtransf;
class SizeAccumulator;
class entity_map;
class pattern_holder;

enum BULLETIN_TYPE { NO_BULLETIN = 0, CREATE_BULLETIN = 1, CHANGE_BULLETIN = 2, DELETE_BULLETIN = 3 };

// Why an entity is asked what it leads to.
enum SCAN_TYPE {
  SCAN_DELETE = 1,       // everything connected, to be lost
  SCAN_CONTENTS = 2,     // only what lies below, to be copied
  SCAN_COPY = 3,         // everything connected, to be copied
  SCAN_PATTERN = 5,      // everything connected, for a pattern
  SCAN_PATTERN_DOWN = 6  // only what lies below, for a pattern
};
constexpr bool scans_upward(SCAN_TYPE reason) { return reason != SCAN_CONTENTS && reason != SCAN_PATTERN_DOWN; }

// Whether faces, loops and the like that a pattern stands for are made on demand.
enum PAT_NEXT_TYPE { pattern_may_create = 0, pattern_creates_nothing = 1, pattern_ignored = 2 };

// What is known of a class at compile time.
struct entity_type {
  static constexpr int most_levels = 10;

  char const* identifier;  // in save files
  entity_type const* parent;
  int level;  // ENTITY is 0, its direct subclasses 1
  int number;
  int lineage[most_levels];  // the number of the class at each level down to its own, and -1 below

  // Of ENTITY itself. With the sanitizers on, a test for null is no constant expression.
  constexpr entity_type(char const* identifier, std::nullptr_t, int number)
      : identifier(identifier), parent(nullptr), level(0), number(number), lineage() {
    for (int& each : lineage) each = -1;
    lineage[0] = number;
  }
  constexpr entity_type(char const* identifier, entity_type const* parent, int number)
      : identifier(identifier), parent(parent), level(parent->level + 1), number(number), lineage() {
    for (int i = 0; i < most_levels; ++i) lineage[i] = parent->lineage[i];
    lineage[level] = number;
  }
};

// Type numbers are a hash of the class name, which makes them constants whatever the order of loading.
constexpr int entity_type_number(char const* class_name) {
  std::uint32_t hash = 2166136261u;
  for (; *class_name; ++class_name) hash = (hash ^ static_cast<unsigned char>(*class_name)) * 16777619u;
  return static_cast<int>(hash >> 1) | 1;
}

using method_function = int (*)(void* entity, METHOD_ARGS const& arguments);
void add_entity_method(entity_type const& type, METHOD_ID const& id, method_function function);

class ENTITY {
 public:
  static constexpr entity_type class_type{"entity", nullptr, entity_type_number("ENTITY")};

  virtual ~ENTITY();
  ENTITY& operator=(ENTITY const&) = delete;

  static void* operator new(std::size_t size);  // see entity_memory.cpp
  static void operator delete(void* memory, std::size_t size);

  entity_type const& type() const { return *type_; }
  // The type number of the class at a level: 0 is the most derived, negative levels count up from it, and a level
  // deeper than the class gives -1.
  int identity(int level = 0) const;
  char const* type_name() const { return type().identifier; }
  virtual std::size_t size() const { return sizeof(ENTITY); }
  virtual void full_size(SizeAccumulator& total, bool count_self = true) const;

  // The next entity up: a coedge's loop, an edge's coedge, an attribute's carrier. See also get_owner().
  virtual ENTITY* owner() const { return nullptr; }
  // The first attribute, which is the newest.
  ATTRIB* attrib() const { return attrib_; }

  void backup() const;
  // Loses this entity and its attributes, and gives up its uses of geometry. Neighbours and children are left alone.
  // An override cleans up first and then calls its base.
  virtual void lose();
  bool is_lost() const { return lost_; }

  // Rises whenever the entity is made, backed up, lost or rolled back, so that caches can tell when they are stale.
  std::uint64_t change_stamp() const { return stamp_; }
  static std::uint64_t latest_stamp();
  // Rises with each entity made, so it tells which of two is the older.
  std::uint64_t serial_number() const { return serial_; }

  // What the innermost open board has recorded of this entity, and the copy that a roll-back would restore (or null).
  BULLETIN_TYPE bulletin_type() const;
  ENTITY* backup_copy() const;
  // Called just before a creation, change or deletion is undone. For the last two, `other` holds the fields to come.
  virtual void roll_notify(BULLETIN_TYPE, ENTITY* /*other*/) {}

  // Use counts; only geometry has them.
  virtual void add() {}
  virtual void remove(bool /*lose_if_zero*/ = true) {}
  virtual bool is_use_counted() const { return false; }
  virtual int use_count() const { return 0; }

  // Adds the entities that must be copied or deleted with this one. An override calls its base.
  virtual void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const;
  virtual bool is_deepcopyable() const { return true; }
  virtual bool copyable() const { return true; }
  virtual bool savable() const { return true; }
  // Moves this entity's own geometry, unless `done` lists the entity; then lists it. Shared geometry thus moves once.
  void apply_transform(QELtransf const& transform, ENTITY_LIST& done);

  virtual void debug_ent(FILE* file) const;
  // Calls the function that the nearest class has for the method; 0 when none has, or the arguments are of another
  // type.
  int call_method(METHOD_ID const& id, METHOD_ARGS const& arguments);

  // See pattern.hpp. The index is 0 in a seed, higher in its copies and -1 elsewhere.
  virtual bool pattern_compatible() const { return false; }
  int pattern_index() const;
  pattern_holder* get_pattern_holder() const;
  // Of a body: the copies stay, as ordinary faces.
  void remove_pattern();

 protected:
  ENTITY();
  ENTITY(ENTITY const& source);

  // An override of these calls its base first. The kernel writes the identifiers of the record.
  virtual void save_common() const;
  virtual void restore_common();
  void copy_common(ENTITY const& source, entity_map const& copies);
  // Called once every entity of a restore or a copy has its fields.
  virtual void fix_common() {}
  virtual void transform_geometry(QELtransf const&) {}

  // For a value derived on demand: it must go on roll-back, but storing it is no change.
  void backup_for_cache() const;

  // Backs up and assigns, unless the field has the value already.
  template <class Field, class Value>
  void set_field(Field& field, Value&& value) {
    if (field == value) return;
    backup();
    field = std::forward<Value>(value);
  }

 private:
  friend class ATTRIB;
  friend class face_summaries;
  friend class history;
  friend struct entity_access;

  struct tombstone {};
  constexpr explicit ENTITY(tombstone) : serial_(0), lost_(true), is_record_(true) {}

  virtual ENTITY* make_copy() const { return nullptr; }
  virtual void restore_from(ENTITY&) noexcept {}
  virtual ENTITY* make_blank() const { return nullptr; }
  virtual void copy_data(ENTITY const&, entity_map const&) {}

  entity_type const* type_ = &class_type;  // each class's constructor says that it is at least of that class
  ATTRIB* attrib_ = nullptr;
  static inline std::uint64_t latest_serial_ = 0;
  std::uint64_t serial_ : 61 = ++latest_serial_;
  mutable bool changed_ : 1 = false;  // as its latest bulletin says; but that may say so without it
  bool lost_ : 1 = false;
  bool is_record_ : 1 = false;  // a backup copy, no part of the model
  mutable std::uint64_t stamp_ = 0;
  mutable int bulletin_ = -1;  // index of its latest bulletin
  mutable int summary_ = -1;   // of a face, the index of its summary
};

inline int ENTITY::identity(int level) const {
  int const counted_from_top = level > 0 ? level : type_->level + level;
  return counted_from_top >= 0 && counted_from_top < entity_type::most_levels ? type_->lineage[counted_from_top] : -1;
}

// Null-safe type tests, true for subclasses too.
template <class T>
bool is_a(ENTITY const* entity) {
  return entity && entity->type().lineage[T::class_type.level] == T::class_type.number;
}
template <>
inline bool is_a<ENTITY>(ENTITY const* entity) {
  return entity != nullptr;
}

// The entity as a T, or null when it is none.
template <class T>
T* entity_cast(ENTITY* entity) {
  return is_a<T>(entity) ? static_cast<T*>(entity) : nullptr;
}
template <class T>
T const* entity_cast(ENTITY const* entity) {
  return is_a<T>(entity) ? static_cast<T const*>(entity) : nullptr;
}

// Entities made and not lost, in the whole process.
long live_entity_count();

// True while a board is being undone. The model cannot be changed then.
bool rolling_back();

// To be called by a destructor that changes the model. Should memory run out there, the innermost board fails when it
// closes.
void spoil_open_board() noexcept;
template <class Work>
void clean_up_model(Work&& work) {
  try {
    work();
  } catch (std::bad_alloc const&) {
    spoil_open_board();
  }
}

// Gives the copy of each entity of a copy in progress, and null for one that is not being copied.
class entity_map {
 public:
  entity_map(ENTITY_LIST const& sources, ENTITY_LIST const& copies) : sources_(sources), copies_(copies) {}
  template <class T>
  T* operator()(T* source) const {
    return static_cast<T*>(copy_of(source));
  }

 private:
  ENTITY* copy_of(ENTITY const* source) const;
  ENTITY_LIST const& sources_;
  ENTITY_LIST const& copies_;
};

// Saves the target too. A lost or unsavable target is written as null.
void write_ptr(ENTITY const* entity);
ENTITY* read_entity_ptr(entity_type const& expected);
// Raises when the target is not a T.
template <class T = ENTITY>
T* read_ptr() {
  return static_cast<T*>(read_entity_ptr(T::class_type));
}

// Makes a class known to restore for as long as it lives. An abstract class has no maker.
class restore_def {
 public:
  restore_def(entity_type const& type, ENTITY* (*make_blank)());
  restore_def(restore_def const&) = delete;
  restore_def& operator=(restore_def const&) = delete;
  ~restore_def();

 private:
  entity_type const& type_;
};

// The kernel's way to the protected and private parts of entity classes.
struct entity_access {
  template <class T>
  static ENTITY* make_blank() {
    if constexpr (std::is_abstract_v<T>) {
      return nullptr;
    } else {
      return new T();
    }
  }
  template <class T>
  static ENTITY* make_copy(T const& source) {
    if constexpr (std::is_abstract_v<T>) {
      return nullptr;
    } else {
      return new T(source);
    }
  }
  template <class T>
  static void restore(T& entity, T& backup) noexcept {
    if constexpr (!std::is_abstract_v<T>) {
      entity.T::~T();
      ::new (static_cast<void*>(&entity)) T(std::move(backup));
    }
  }

  static ENTITY* blank_like(ENTITY const& entity) { return entity.make_blank(); }
  static void copy(ENTITY& copy, ENTITY const& source, entity_map const& copies) { copy.copy_data(source, copies); }
  static void save(ENTITY const& entity) { entity.save_common(); }
  static void read(ENTITY& entity) { entity.restore_common(); }
  static void fix(ENTITY& entity) { entity.fix_common(); }

  static ENTITY tombstone;
  static ENTITY lost_mark() { return ENTITY(ENTITY::tombstone{}); }

  // A member of each class, which takes no room. Constructors that copy leave the type as it was copied.
  template <class T>
  struct type_mark {
    explicit type_mark(ENTITY& entity) {
      if (entity.type_->level < T::class_type.level) entity.type_ = &T::class_type;
    }
  };
};

// Stands first in the class body, and leaves the access private.
#define QEL_ENTITY_CLASS(Class, Parent, identifier)                                                     \
 public:                                                                                                \
  static constexpr entity_type class_type{identifier, &Parent::class_type, entity_type_number(#Class)}; \
  std::size_t size() const override;                                                                    \
  static void add_method(METHOD_ID const& id, method_function function) {                               \
    add_entity_method(class_type, id, function);                                                        \
  }                                                                                                     \
                                                                                                        \
 private:                                                                                               \
  ENTITY* make_copy() const override;                                                                   \
  void restore_from(ENTITY& backup) noexcept override;                                                  \
  ENTITY* make_blank() const override;                                                                  \
  void copy_data(ENTITY const& source, entity_map const& copies) override;                              \
  [[no_unique_address]] entity_access::type_mark<Class> type_mark_{*this};                              \
  friend struct entity_access

// Stands after the class, in its header.
#define QEL_ENTITY_NAMES(Class)                                                \
  inline constexpr int Class##_TYPE = Class::class_type.number;                \
  inline bool is_##Class(ENTITY const* entity) { return is_a<Class>(entity); } \
  void Class##_FORCE_LINK()

// Stands in the class's source file.
#define QEL_ENTITY_DEFINE(Class)                                                                                    \
  std::size_t Class::size() const { return sizeof(Class); }                                                         \
  ENTITY* Class::make_copy() const { return entity_access::make_copy(*this); }                                      \
  void Class::restore_from(ENTITY& backup) noexcept { entity_access::restore(*this, static_cast<Class&>(backup)); } \
  ENTITY* Class::make_blank() const { return entity_access::make_blank<Class>(); }                                  \
  void Class::copy_data(ENTITY const& source, entity_map const& copies) {                                           \
    copy_common(static_cast<Class const&>(source), copies);                                                         \
  }                                                                                                                 \
  void Class##_FORCE_LINK() {}                                                                                      \
  static restore_def const Class##_restore_def(Class::class_type, &entity_access::make_blank<Class>)

// Loses an entity that is only needed for a while: a prototype, a protected list.
struct entity_loser {
  void operator()(ENTITY* entity) const {
    if (!entity->is_lost()) clean_up_model([entity] { entity->lose(); });
  }
};
template <class T>
using scoped_entity = std::unique_ptr<T, entity_loser>;

}  // namespace qel
