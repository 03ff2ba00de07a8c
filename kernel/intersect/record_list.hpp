// Singly linked lists of intersection records.
//
// A list is a `std::unique_ptr` to its first record, and each record owns the rest through `next`. To drop or keep one
// record alone, take it off first: `auto record = pop_record(link);` where `link` is the head or some record's `next`.
// Copying a record copies that record only.
#pragma once

#include <memory>
#include <utility>

namespace qel {

template <class Record>
class linked_record {
 public:
  std::unique_ptr<Record> next;

 protected:
  linked_record() = default;
  explicit linked_record(std::unique_ptr<Record> rest) : next(std::move(rest)) {}
  linked_record(linked_record const&) {}
  linked_record& operator=(linked_record const&) { return *this; }
  ~linked_record() {
    while (next) next = std::move(next->next);
  }
};

// Takes the record at this link out of its list.
template <class Record>
std::unique_ptr<Record> pop_record(std::unique_ptr<Record>& link) {
  std::unique_ptr<Record> record = std::move(link);
  if (record) link = std::move(record->next);
  return record;
}

// Puts a record, or a list of them, at the end of a list.
template <class Record>
void append_records(std::unique_ptr<Record>& list, std::unique_ptr<Record> more) {
  std::unique_ptr<Record>* link = &list;
  while (*link) link = &(*link)->next;
  *link = std::move(more);
}

// Puts a record, or a list of them, in at this link.
template <class Record>
void insert_records(std::unique_ptr<Record>& link, std::unique_ptr<Record> more) {
  append_records(more, std::move(link));
  link = std::move(more);
}

template <class Record, class Predicate>
void erase_records_if(std::unique_ptr<Record>& list, Predicate unwanted) {
  for (std::unique_ptr<Record>* link = &list; *link;) {
    if (unwanted(**link)) {
      pop_record(*link);
    } else {
      link = &(*link)->next;
    }
  }
}

// For `for (curve_surf_int& hit : records_of(list))`. The list must outlive the loop.
template <class Record>
class record_range {
 public:
  struct iterator {
    Record* record;
    Record& operator*() const { return *record; }
    iterator& operator++() {
      record = record->next.get();
      return *this;
    }
    bool operator==(iterator const&) const = default;
  };

  explicit record_range(Record* first) : first_(first) {}
  iterator begin() const { return {first_}; }
  iterator end() const { return {nullptr}; }
  int size() const {
    int count = 0;
    for (iterator at = begin(); at != end(); ++at) ++count;
    return count;
  }

 private:
  Record* first_;
};

template <class Record>
record_range<Record> records_of(Record* first) {
  return record_range<Record>(first);
}
template <class Record>
record_range<Record> records_of(std::unique_ptr<Record> const& list) {
  return record_range<Record>(list.get());
}
template <class Record>
void records_of(std::unique_ptr<Record>&& list) = delete;

template <class Record>
std::unique_ptr<Record> copy_records(Record const* first) {
  std::unique_ptr<Record> list;
  std::unique_ptr<Record>* link = &list;
  for (Record const& record : records_of(first)) {
    *link = std::make_unique<Record>(record);
    link = &(*link)->next;
  }
  return list;
}

}  // namespace qel
