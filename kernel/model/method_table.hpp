// Functions that an application adds to an entity class from outside: CLASS::add_method and ENTITY::call_method.
#pragma once

#include <string>
#include <utility>

namespace qel {

class METHOD_ARGS {
 public:
  virtual ~METHOD_ARGS() = default;
  // The name of the argument type.
  virtual char const* id() const = 0;
};

class METHOD_ID {
 public:
  METHOD_ID(std::string name, std::string argument_type)
      : name_(std::move(name)), argument_type_(std::move(argument_type)) {}
  std::string const& name() const { return name_; }
  std::string const& argument_type() const { return argument_type_; }

 private:
  std::string name_;
  std::string argument_type_;
};

}  // namespace qel
